/*
 * Takes a company's corporation tax from posted journals through a saved working, its review, the
 * provision and the payments, and checks the results to the penny. `save` makes a draft from the
 * books as they stand, and `step` moves it on, so a change in the ledger calls for a new save and
 * review before the next step. Whatever is missing or contradictory appears as a blocker and
 * leaves the calculation null. Amounts given to `post` are in pounds, while fields ending in
 * `_minor` are in pence. Each test starts its own company, whose books carry over from one step to
 * the next.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { drawCTWorking } from '../../public/services/uk/ct-working-view.ts';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import type { CTContext, CTDraft, ReliefApplication, TaxAdjustment } from '../../public/shared/uk/ct-data.ts';
import { drawnLines } from '../services/uk/drawn-lines.ts';
import { type Answer, test } from './harness.ts';
import { balances } from './proved.ts';
import { evidence, proof, startCompany, YEAR, YEAR_BEFORE } from './taxed-company.ts';

/**
 * Ties an amount in pence to one journal line, which also limits how much may be adjusted. The
 * sign is fixed to 'add' and the days to YEAR; a test that needs another period spreads its own
 * dates over the result.
 */
const adjustment = (
  { entry, line }: { entry: string; line: string },
  adjustment_code: TaxAdjustment['adjustment_code'],
  amount_minor: string,
): TaxAdjustment => ({
  id: randomUUID(),
  adjustment_code,
  sign: 'add',
  amount_minor,
  statutory_basis: 'CTA 2009',
  transaction_reference: entry,
  source_line_id: line,
  period_start: YEAR[0],
  period_end: YEAR[1],
  evidence,
});

/**
 * The liability is the full tax of the period, even where part of it is already provided; the
 * server posts the difference. The date defaults to the last day of YEAR, so another period has to
 * pass its own.
 */
const provision = (approved_liability_minor: string, posting_date: string = YEAR[1]) => ({
  approved_liability_minor,
  rounding_policy: 'exact_minor_no_rounding',
  posting_date,
});

test('the tax of a year is worked out, provided and paid; a late cost brings a correction and no second charge', async ({
  server,
}) => {
  const company = await startCompany(server, [YEAR, YEAR_BEFORE]);
  const { owner, post, save, step, at } = company;

  // The year before lost 5,000: there is nothing to provide, and the loss goes on.
  await post('2024-10-01', '1010', '4000', '1000');
  // 1,000 less 6,000 is a loss of 5,000, or 500000 pence. Taxable profit stops at 0 and does not
  // go negative; the loss is kept in its own field for the relief further down.
  await post('2024-10-01', '6000', '1010', '6000');
  const lost = await save(YEAR_BEFORE);
  expect(lost.payload).toMatchObject({
    blockers: [],
    bridge: { taxable_total_profits_minor: '0', loss_minor: '500000' },
    calculation: { exact_tax_minor: '0' },
  });
  await step(YEAR_BEFORE, 'review');
  // A reviewed working with no tax has nothing to post, so even a provision of exactly 0 is
  // refused.
  await expect(step(YEAR_BEFORE, 'post-provision', provision('0'))).rejects.toMatchObject({ code: 'UK_CT_NIL' });

  // 60,000 - 12,000 - 1,200 - 800 = 46,000
  await post('2025-09-30', '1010', '4000', '60000');
  await post('2025-09-30', '6000', '1010', '12000');
  // The mixer's 2,400 go to 1500 and do not lower the profit. Of the three postings here, the sum
  // above takes in just the 1,200 of wear and the 800 of lunch.
  const mixer = await post('2025-10-01', '1500', '1010', '2400');
  const wear = await post('2026-03-31', '6400', '1590', '1200');
  const lunch = await post('2026-03-31', '6900', '1010', '800');
  const context: CTContext = await owner.get('/compliance/uk-ct/context');
  // Matching an array also checks its length, so the mixer has to be the one entry offered as a
  // source. The single source event is used below as the origin of the loss.
  expect(context.source_entries).toMatchObject([{ id: mixer.entry, lines: [{ id: mixer.line }] }]);
  expect(context.source_events).toHaveLength(1);
  // The path that `at` returns ends in the period's id, and an id in UUID form has 36 characters.
  const [yearBefore, year] = [YEAR_BEFORE, YEAR].map((days) => at(days).slice(-36)) as [string, string];
  const relief = {
    external_previous_use_minor: '0',
    previously_used_minor: '0',
    remaining_minor: '0',
    ...{
      eligibility_basis: 'Assessed by the accountant',
      statutory_basis: 'CTA 2010',
      review_state: 'reviewed' as const,
    },
    ...proof,
  };
  // The loss is listed first but deducted last. Its qualifying profit is what remains after the
  // other steps: 46,000 + 1,200 + 800 - 2,400 = 45,600, or 4560000 pence. The mixer's allowance
  // uses up its whole cost, which leaves a closing value of 0.
  const reliefs: ReliefApplication[] = [
    {
      ...relief,
      id: randomUUID(),
      kind: 'loss_brought_forward',
      origin_period_id: yearBefore,
      ...{
        origin_amount_minor: '500000',
        applied_minor: '500000',
        origin_event_id: String(context.source_events[0]?.id),
      },
      trade_reference: 'Bakery',
      loss_vintage: 'post_2017_04_01',
      qualifying_profit_minor: '4560000',
      restriction_limit_minor: '4560000',
      same_trade_continues: true,
      ownership_change: false,
      group_relief: false,
    },
    {
      ...relief,
      id: randomUUID(),
      kind: 'capital_allowance',
      origin_period_id: year,
      ...{
        origin_amount_minor: '240000',
        applied_minor: '240000',
        opening_twdv_minor: '240000',
        closing_twdv_minor: '0',
      },
      source_entry_id: mixer.entry,
      source_line_id: mixer.line,
      asset_reference: 'Mixer',
      pool_reference: 'AIA',
      method: 'externally_assessed',
    },
  ];
  const reviewed = {
    adjustments: [
      adjustment(wear, 'accounting_depreciation', '120000'),
      adjustment(lunch, 'disallowable_expense', '80000'),
    ],
    relief_applications: reliefs,
    losses: { state: 'reviewed_external' as const, evidence },
    capital_allowances: { state: 'reviewed_external' as const, evidence },
  };
  const saved = await save(YEAR, reviewed);
  expect(saved.payload).toMatchObject({
    blockers: [],
    accounting_net_profit_minor: '4600000',
    current_tax_expense_minor: '0',
    pbt_minor: '4600000',
    bridge: { taxable_total_profits_minor: '4060000' },
    // 40,600 x 19%
    calculation: { exact_tax_minor: '771400' },
  });
  // From 46,000 the running profit goes to 47,200 and 48,000 with the two costs added back, to
  // 45,600 after the allowance and to 40,600 after the loss. The order matters, because the loss
  // is measured against the profit before it.
  expect(
    saved.payload.bridge.steps.map((one: Answer) => `${one.sign} ${one.amount_minor} ${one.running_profit_minor}`),
  ).toEqual(['add 120000 4720000', 'add 80000 4800000', 'deduct 240000 4560000', 'deduct 500000 4060000']);

  await step(YEAR, 'review');
  // The approved amount has to equal the calculated tax; a single penny more is refused.
  await expect(step(YEAR, 'post-provision', provision('771401'))).rejects.toMatchObject({ code: 'UK_CT_LIABILITY' });
  const provided = await step(YEAR, 'post-provision', provision('771400'));
  expect(provided.payload).toMatchObject({ provided_minor: '771400', paid_minor: '0', balance_minor: '771400' });
  // Debits count as positive and credits as negative, so the charge shows on 6950 and the debt on
  // 2400 with opposite signs.
  expect(await balances(owner, '6950', '2400')).toEqual(['7714.00', '-7714.00']);

  const bank = context.accounts.find(({ code }) => code === '1010')?.id;
  const payment = (amount_minor: string) => ({ amount_minor, cash_account_id: bank, posting_date: '2026-05-01' });
  // Paid from the wrong account, it is taken back and recorded anew.
  const wrong = await step(YEAR, 'settlements', payment('771400'));
  // Reversing the journal makes the full 7,714 payable again. Without it, the 7,000 that follow
  // would already be too much.
  await owner.post(`/journal/${wrong.source_entry_id}/reverse`, {});
  await step(YEAR, 'settlements', payment('700000'));
  // 7,714 less 7,000 leaves 714.00, so 714.01 is one penny over.
  await expect(step(YEAR, 'settlements', payment('71401'))).rejects.toMatchObject({ code: 'UK_CT_OVERPAID' });
  // The provision and the payments are themselves postings in the ledger, yet the working stays
  // current: what its own steps post does not make it stale.
  expect(await owner.get(at(YEAR))).toMatchObject({
    stage: 'settled',
    current: true,
    current_working: { provided_minor: '771400', paid_minor: '700000', payable_control: { balance_minor: '71400' } },
  });

  // The drawn page shows pounds where the data hold pence, and it names a relief's kind in words.
  expect(drawnLines(drawCTWorking, await owner.get(at(YEAR)))).toEqual(
    expect.arrayContaining([
      'Exact tax result: GBP 7714.00',
      'Current case balance: GBP 714.00',
      'capital allowance · deduct GBP 2400.00 · included · running profit GBP 45600.00',
      '== Retained brought-forward loss application',
      'Same trade continues: Yes — reviewed',
      'Assessment: Applied as assessed outside',
    ]),
  );

  // The same tax in a new draft is paid on, not charged again.
  await save(YEAR, reviewed);
  await step(YEAR, 'review');
  await expect(step(YEAR, 'post-provision', provision('771400'))).rejects.toMatchObject({ status: 409 });
  // A new draft finds the tax already provided, so its provision is refused, but it can be paid on
  // once it is reviewed. These 4.00 bring the total paid to 7,004.
  await step(YEAR, 'settlements', payment('400'));

  // The cost is dated inside the year, after the working was prepared, and that is enough to make
  // the working stale.
  await post('2026-03-31', '6000', '1010', '100');
  const stale = await owner.get(at(YEAR));
  expect(stale).toMatchObject({
    current: false,
    current_error: { message: 'The ledger from 2025-04-01 to 2026-03-31 changed since this working was prepared.' },
  });
  // 710 are still owed, so the amount is not the obstacle: a stale working takes no payments
  // either.
  await expect(step(YEAR, 'settlements', payment('100'))).rejects.toMatchObject({ status: 409 });
  // 100 less profit: 19 less tax. The charge stands apart from the profit that it is worked out from.
  const [loss, allowance] = reliefs as [Answer, Answer];
  // The qualifying profit has to follow the books: 100 less profit makes it 45,500. The loss
  // applied and the mixer's allowance stay as they were.
  const corrected = await save(YEAR, {
    ...reviewed,
    relief_applications: [{ ...loss, qualifying_profit_minor: '4550000' }, allowance],
  });
  // The charge of 7,714 is now in the books, so net profit is 45,900 - 7,714 = 38,186. Adding it
  // back gives 45,900 before tax, and taxable profit is 40,500, of which 19% is 7,695. Without the
  // adding back, the tax would lower its own base.
  expect(corrected.payload).toMatchObject({
    accounting_net_profit_minor: '3818600',
    current_tax_expense_minor: '771400',
    pbt_minor: '4590000',
    calculation: { exact_tax_minor: '769500' },
  });
  await step(YEAR, 'review');
  const correction = await step(YEAR, 'post-provision', provision('769500', '2026-05-01'));
  // The correction posts the difference of -19 and not the whole 7,695. The expense falls from
  // 7,714 to 7,695, and the debt is 7,695 less the 7,004 paid, which is 691.
  expect(await balances(owner, '6950', '2400')).toEqual(['7695.00', '-691.00']);

  // Undoing a provision makes the working stale with a message of its own, distinct from the one
  // for changed books.
  await owner.post(`/journal/${correction.source_entry_id}/reverse`, {});
  expect(await owner.get(at(YEAR))).toMatchObject({
    current_error: { message: 'What is provided for this tax changed since this working was prepared.' },
  });
});

test('profits of long accounts are shared among their tax periods in whole pence; the tax is rounded down to the penny', async ({
  server,
}) => {
  // One set of accounts covers 547 days, which is more than a tax period may have, so two tax
  // periods divide it without a gap: 366 days in 2024 and 181 in 2025.
  const accounts = ['2024-01-01', '2025-06-30'] as const;
  const [first, second] = [['2024-01-01', '2024-12-31'] as const, ['2025-01-01', '2025-06-30'] as const];
  const { owner, post, save, step, at } = await startCompany(server, [accounts], [first, second]);
  // 100 a day, for 366 and 181 days
  await post('2025-03-01', '1010', '4000', '54700');
  expect((await save(first)).payload).toMatchObject({
    blockers: ['accounts_allocation_is_missing'],
    calculation: null,
    bridge: { taxable_total_profits_minor: null },
  });

  const { accounts_periods }: CTContext = await owner.get('/compliance/uk-ct/context');
  // One allocation names both periods and is passed unchanged to the working of either, so that
  // the two are worked out from the same split.
  const allocation = {
    accounts_period_id: String(accounts_periods[0]?.id),
    method: 'time_apportioned_days' as const,
    pre_trading_treatment: 'reviewed_nil_no_chargeable_activity' as const,
    statutory_basis: 'CTA 2009',
    review_state: 'reviewed' as const,
    ...proof,
    period_ids: [first, second].map((days) => at(days).slice(-36)),
  };
  const { payload } = await save(first, { accounts_allocation: allocation });
  expect(drawnLines(drawCTWorking, await owner.get(at(first)))).toContain(
    'Whole-penny allocated profit before tax: GBP 36600.00',
  );
  // The bridge starts from the profit of the whole accounts and deducts what belongs to the other
  // period: 54,700 - 18,100 = 36,600. At 19% that is 6,954.
  expect(payload).toMatchObject({
    pbt_minor: '5470000',
    accounts_allocation: { reconciled: true, allocations: [{ days: 366, pbt_minor: '3660000' }, { days: 181 }] },
    bridge: { steps: [{ sign: 'deduct', amount_minor: '1810000' }], taxable_total_profits_minor: '3660000' },
    calculation: { exact_tax_minor: '695400' },
  });
  // What the first period has taken of a cost is not there for the second.
  const gifts = await post('2025-03-01', '6900', '1010', '547');
  await post('2025-03-01', '1010', '4000', '547');
  const addBack = ([period_start, period_end]: readonly [string, string], amount: string) => ({
    accounts_allocation: allocation,
    adjustments: [{ ...adjustment(gifts, 'disallowable_expense', amount), period_start, period_end }],
  });
  expect((await save(first, addBack(first, '36600'))).payload.blockers).toEqual([]);
  // The first period took 36,600 of the line's 54,700 pence, and a saved draft is enough for that
  // to count. 18,100 are left, so 18,101 is one too many.
  expect((await save(second, addBack(second, '18101'))).payload.blockers).toEqual([
    'tax_adjustment_1_exceeds_its_journal_line',
  ]);
  expect((await save(second, addBack(second, '18100'))).payload.blockers).toEqual([]);

  // With the second period left out, 181 days of the accounts belong to no tax period, and the
  // split cannot add up to the whole profit.
  const half = { ...allocation, period_ids: allocation.period_ids.slice(0, 1) };
  expect((await save(first, { accounts_allocation: half })).payload.blockers).toEqual([
    'accounts_allocation_is_not_reconciled',
  ]);

  // 18,100 and a penny for each day: 19% of 18,101.81 are 3,439.3439.
  await post('2025-03-01', '1010', '4000', '5.47');
  await save(second, { accounts_allocation: allocation });
  // The fraction is 343934.39 pence. Rounding down gives 343934, which is the figure that the
  // provision below has to name.
  expect(drawnLines(drawCTWorking, await owner.get(at(second)))).toContain(
    'Exact tax result: GBP 3439.34 — rounded down from 34393439/100 pence',
  );
  await step(second, 'review');
  await step(second, 'post-provision', provision('343934', '2025-06-30'));
  expect(await balances(owner, '6950', '2400')).toEqual(['3439.34', '-3439.34']);

  // 0.50 more: 54,705.97 x 366 / 547 are 36,603.9945…, and the rest belongs to the second period.
  await post('2025-03-01', '1010', '4000', '0.50');
  // Exact shares in pence would be 3660399.45 and 1810197.55. Rounding both down would lose a
  // penny, so the second takes the remainder: 5470597 - 3660399 = 1810198. The charge posted just
  // before does not disturb this, since the split is of the profit before tax.
  const { accounts_allocation: shared } = (await save(second, { accounts_allocation: allocation })).payload;
  expect(shared.allocations.map(({ pbt_minor }: Answer) => pbt_minor)).toEqual(['3660399', '1810198']);
});

// In the first case a sale of 1 in December does not prove that the months before the January
// opening were entered. In the second the balances come in on the first and third day of the year,
// with the sale between them, and that counts as no gap.
test.for<[what: string, openings: [string, string][], sold: string, blockers: unknown[]]>([
  [
    'of which only the end is in the book, but for one small sale',
    [['2026-01-01', '5000']],
    '2025-12-20',
    [expect.stringMatching(/^income_and_costs_from_2025-04-01_until_.*2026-01-01_are_not_complete/)],
  ],
  [
    'whose balances are completed after the first sale',
    [
      ['2025-04-01', '100'],
      ['2025-04-03', '5000'],
    ],
    '2025-04-02',
    [],
  ],
])('the tax of a year %s', async ([, openings, sold, blockers], { server }) => {
  const { owner, post, save } = await startCompany(server, [YEAR]);
  const { accounts }: CTContext = await owner.get('/compliance/uk-ct/context');
  const idOf = (wanted: string) => accounts.find(({ code }) => code === wanted)?.id;
  for (const [entry_date, amount] of openings) {
    // Both sides are balance accounts, so an opening adds nothing to the income or costs of the
    // year.
    const lines = [
      { account_id: idOf('1010'), debit: amount },
      { account_id: idOf('3900'), credit: amount },
    ];
    await owner.post('/opening-balances', { entry_date, lines });
  }
  await post(sold, '1010', '4000', '1');
  await post('2026-02-01', '1010', '4000', '10000');
  const { payload } = await save(YEAR);
  expect(payload.blockers).toEqual(blockers);
  // The calculation is missing exactly when something blocks it, so both cases are covered by one
  // comparison.
  expect(payload.calculation === null).toBe(blockers.length > 0);
});

test('tax that somebody charged by a journal is not charged again', async ({ server }) => {
  const { owner, post, save, step } = await startCompany(server, [YEAR]);
  await post('2026-03-31', '1010', '4000', '10000.37');
  // Dated after the year has ended, this is still recognised as the tax of that year, because it
  // stands in the way of the provision below.
  const { entry } = await post('2026-04-10', '6950', '2400', '1900.07');
  // That of the year before, which the accountant worked out.
  await post('2025-12-20', '6950', '2400', '500');
  await save(YEAR);
  await step(YEAR, 'review');
  // 19% of 10,000.37 are 1,900.0703.
  const provide = () => step(YEAR, 'post-provision', provision('190007'));
  await expect(provide()).rejects.toThrow('posted by a journal which has to be reversed first');
  await owner.post(`/journal/${entry}/reverse`, {});
  await provide();
  // The 500 stay in the books and did not hinder the provision, though they are dated within this
  // year: 500 + 1,900.07 = 2,400.07.
  expect(await balances(owner, '6950', '2400')).toEqual(['2400.07', '-2400.07']);
});

const BY_HAND = 'tax_of_this_period_is_posted_by_a_journal_which_has_to_be_reversed_first';

test('what is not reviewed or does not agree with the books leaves the tax unknown', async ({ server }) => {
  const { owner, post, save, draft } = await startCompany(server, [YEAR]);
  const rent = await post('2025-09-30', '6000', '1010', '1000');
  // This posting serves twice: it puts BY_HAND among the blockers throughout, and it is the line
  // on which an adjustment of the tax itself is tried.
  const charge = await post('2026-03-31', '6950', '2400', '10');
  const { accounts }: CTContext = await owner.get('/compliance/uk-ct/context');
  const vat = String(accounts.find(({ code }) => code === '2100')?.id);
  // A change replaces a whole top-level field of the draft, so the cases spread these defaults and
  // alter one value inside.
  const { company, period_evidence, associated_companies } = draft(YEAR);
  // A case has one thing wrong and expects one blocker of its own. The rent is 1,000, so 100001
  // pence is one penny above its line, and exempt income is refused because `adjustment` adds
  // where it would have to be deducted.
  const cases: readonly (readonly [Partial<CTDraft>, string])[] = [
    [{ company: { ...company, residence: 'unknown' } }, 'tax_residence_is_not_reviewed'],
    [{ company: { ...company, regime: 'special' } }, 'special_company_regimes_are_not_supported'],
    [
      { period_evidence: { ...period_evidence, trade_commenced_on: '2025-05-01' } },
      'trade_began_after_the_start_of_the_period',
    ],
    [
      { associated_companies: { ...associated_companies, evidence: { ...evidence, review_state: 'unreviewed' } } },
      'evidence_is_not_reviewed',
    ],
    [{ losses: { state: 'unknown', evidence } }, 'losses_are_not_assessed'],
    [{ capital_allowances: { state: 'reviewed_external', evidence } }, 'capital_allowances_have_no_application'],
    [{ ct_payable_account_id: vat }, 'tax_payable_account_is_not_dedicated'],
    [
      { adjustments: [adjustment(rent, 'disallowable_expense', '100001')] },
      'tax_adjustment_1_exceeds_its_journal_line',
    ],
    [{ adjustments: [adjustment(charge, 'disallowable_expense', '1000')] }, 'tax_adjustment_1_names_the_tax_itself'],
    [{ adjustments: [adjustment(rent, 'exempt_income', '1')] }, 'tax_adjustment_1_goes_in_the_wrong_direction'],
  ];
  for (const [changes, blocker] of cases) {
    const { payload } = await save(YEAR, changes);
    // The comparison is exact in content and order, so a further blocker caused by the same change
    // would fail the test.
    expect(payload.blockers).toEqual([blocker, BY_HAND]);
    expect(payload.calculation).toBeNull();
  }
  // Somebody pays the tax office as an expense, and takes that back.
  const wrong = await owner.post('/expenses', { amount: '19', account_code: '6950', payment_method: 'cash' });
  expect((await save(YEAR)).payload.blockers).toContain('tax_expense_account_is_not_dedicated');
  await owner.post(`/expenses/${wrong.id}/reverse`, { reason: 'It was the tax' });
  expect((await save(YEAR)).payload.blockers).toEqual([BY_HAND]);
  // An amount in pence has to be whole. A malformed one is refused when saving and does not become
  // a blocker in a saved working.
  await expect(save(YEAR, { exempt_distributions_minor: '1.50' })).rejects.toMatchObject({ status: 422 });
});

test('a period keeps its tax: it cannot be declared anew, and charged again, nor become another year', async ({
  server,
}) => {
  const { owner, post, save, step } = await startCompany(server, [YEAR]);
  await post('2025-10-01', '1010', '4000', '10000');
  await save(YEAR);
  await step(YEAR, 'review');
  const { source_entry_id: charge } = await step(YEAR, 'post-provision', provision('190000'));
  const { revision: expected_revision, profile } = await owner.get('/compliance/uk-company');
  // The callback returns a list, so a tax period can be changed or, with an empty list, dropped,
  // while the other periods pass through. The revision is read once beforehand: refused attempts
  // do not raise it, so it still holds for the last call.
  const declare = (change: (period: Answer) => Answer[]) =>
    owner.put('/compliance/uk-company', {
      id: randomUUID(),
      expected_revision,
      effective_from: '2026-05-01',
      reason: 'Tidied',
      section: 'reporting',
      data: {
        ...profile.reporting,
        periods: profile.reporting.periods.flatMap((one: Answer) =>
          one.kind === 'corporation_tax' ? change(one) : [one],
        ),
      },
    });
  const isTaxed = { code: 'UK_PERIOD_TAXED' };
  // The same days under a new id would be a period with no tax recorded against it, open to a
  // second charge.
  await expect(declare((period) => [{ ...period, id: randomUUID() }])).rejects.toMatchObject(isTaxed);
  await expect(declare((period) => [{ ...period, start: '2026-04-01', end: '2027-03-31' }])).rejects.toMatchObject(
    isTaxed,
  );
  // With the charge reversed nothing is provided for the period any more, and it can be removed.
  await owner.post(`/journal/${charge}/reverse`, {});
  await declare(() => []);
});

test('whoever starts fresh loses the tax of the old books, and no declaration of the company', async ({ server }) => {
  const { owner, post, save, at } = await startCompany(server, [YEAR]);
  await post('2025-10-01', '1010', '4000', '10000');
  await save(YEAR);
  const declared = await owner.get('/compliance/uk-company');
  await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  // Equality covers the revision too: the reset neither alters the declaration nor adds a revision
  // to it, while the tax case returns to revision 0.
  expect(await owner.get('/compliance/uk-company')).toEqual(declared);
  expect(await owner.get(at(YEAR))).toMatchObject({ configured: false, revision: 0 });
});

test('what a business earned before it opened this book is missed, not left untaxed', async ({ server }) => {
  const { owner, post, save } = await startCompany(server, [YEAR]);
  const accounts = await owner.get('/accounts');
  const line = (code: string, side: 'debit' | 'credit', amount: string) => ({
    account_id: accounts.find((account: Answer) => account.code === code).id,
    [side]: amount,
  });
  // The openings in this test share the date 2025-12-01, which splits the year into months before
  // and after the book was opened.
  const open = (...lines: object[]) => owner.post('/opening-balances', { entry_date: '2025-12-01', lines });
  const blockers = async () => (await save(YEAR)).payload.blockers;
  await open(line('1010', 'debit', '40000'), line('3900', 'credit', '40000'));
  await post('2026-01-05', '1010', '4000', '10000');
  expect(await blockers()).toEqual([
    'no_income_or_cost_is_posted_from_2025-04-01_until_balances_were_brought_in_on_2025-12-01',
  ]);
  // The months before are entered as what they were.
  await post('2025-11-30', '3900', '4000', '40000');
  expect(await blockers()).toEqual([]);
  // Here 4900 itself is credited by an opening balance. That is income which the profit does not
  // contain, so it blocks the tax.
  await open(line('1000', 'debit', '50'), line('4900', 'credit', '50'));
  expect(await blockers()).toEqual([
    'income_or_costs_came_in_as_opening_balances_on_2025-12-01_and_are_missing_in_the_profit',
  ]);
});

test('a company that tried the book out before it moved here is taxed on its whole year', async ({ server }) => {
  const { owner, post, save } = await startCompany(server, [YEAR]);
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  // Ten days in November are far more than a trial sale of 1, yet the size of what was posted
  // before the opening does not show that the months since April are complete.
  await post('2025-11-10', '1010', '4000', '10000');
  const lines = [
    { account_id: idOf('1000'), debit: '5000' },
    { account_id: idOf('3900'), credit: '5000' },
  ];
  await owner.post('/opening-balances', { entry_date: '2025-12-01', lines });
  expect((await save(YEAR)).payload.blockers).toEqual([
    expect.stringMatching(/^income_and_costs_from_2025-04-01_until_.*2025-12-01_are_not_complete/),
  ]);
});

test('what a business brings in during the first days of a year is no late opening, where it earned something just before', async ({
  server,
}) => {
  const { owner, post, save } = await startCompany(server, [YEAR]);
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  // One sale falls before the year and one inside it, with the opening of 3 April between them.
  // The earlier one is not part of this year's profit.
  for (const day of ['2025-03-28', '2025-04-20']) await post(day, '1010', '4000', '500');
  const lines = [
    { account_id: idOf('1000'), debit: '40' },
    { account_id: idOf('3900'), credit: '40' },
  ];
  await owner.post('/opening-balances', { entry_date: '2025-04-03', lines });
  expect((await save(YEAR)).payload.blockers).toEqual([]);
});
