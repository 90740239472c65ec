// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { editCT } from '../../../public/services/uk/ct-editor.ts';
import type { CTDraft } from '../../../public/shared/uk/ct-data.ts';
import { ctDraft } from '../../../server/ledger/uk/ct-draft.ts';
import { openEditor } from './open-editor.ts';

const ID = (last: number) => `00000000-0000-4000-8000-${String(last).padStart(12, '0')}`;
const PROOF = { reviewer: 'A. Baker', source_reference: 'File 7', evidence_sha256: 'ab'.repeat(32) };
/**
 * The same proof with its review state added. Some parts of the draft nest this object while
 * others spread PROOF beside their own fields, so the two are not interchangeable.
 */
const evidence = { ...PROOF, review_state: 'reviewed' as const };
const [YEAR, YEAR_BEFORE, CHARGE, OWED, LUNCHES] = [ID(1), ID(2), ID(3), ID(4), ID(5)];
const [MIXER, MIXER_LINE, VAN, VAN_LINE] = [ID(11), ID(12), ID(13), ID(14)];
const [LOSS, LUNCH, LUNCH_LINE] = [ID(15), ID(16), ID(17)];
const year = { id: YEAR, label: 'Year 2026', start: '2025-04-01', end: '2026-03-31' };

/**
 * The spread comes last, so whatever is passed in more overrides the defaults.
 */
const account = (id: string, code: string, type: string, more = {}) => ({
  id,
  code,
  name: type,
  type,
  active: true,
  isControl: false,
  ...more,
});
/**
 * There are two expense accounts, but only CHARGE is dedicated to the tax charge; LUNCHES serves
 * for the posted cost. Mixer and Van each have one line of their own, which shows whether lines
 * follow their journal.
 */
const CONTEXT = {
  foundation_revision: 3,
  periods: [year, { id: YEAR_BEFORE, label: '', start: '2024-04-01', end: '2025-03-31' }],
  accounts_periods: [{ id: ID(9), label: 'Accounts 2026', start: '2025-04-01', end: '2026-03-31' }],
  accounts: [
    account(CHARGE, '6950', 'Expense'),
    account(LUNCHES, '6900', 'Expense'),
    account(OWED, '2400', 'Liability'),
  ],
  dedicated_accounts: { expense: [CHARGE], payable: [OWED] },
  source_entries: [
    { id: MIXER, label: 'Mixer', lines: [{ id: MIXER_LINE, label: 'Ovens' }] },
    { id: VAN, label: 'Van', lines: [{ id: VAN_LINE, label: 'Vans' }] },
  ],
  source_events: [{ id: LOSS, label: 'Loss of 2025' }],
};
/**
 * The first line is a debit of 80000 pence on LUNCHES, the cost that DRAFT adds back and that a
 * later test picks from the list.
 */
const SOURCES = {
  entries: [
    {
      id: LUNCH,
      entry_date: '2026-03-31',
      lines: [
        { id: LUNCH_LINE, account_id: LUNCHES, debit_minor: '80000', credit_minor: '0' },
        { id: ID(18), account_id: OWED, debit_minor: '0', credit_minor: '80000' },
      ],
    },
  ],
};

const register = {
  id: ID(31),
  origin_period_id: YEAR_BEFORE,
  opening_minor: '500000',
  used_minor: '0',
  closing_minor: '500000',
  statutory_basis: 'CTA 2010',
  transaction_reference: 'Loss 2025',
  status: 'reviewed_unsupported' as const,
  ...PROOF,
};
/**
 * Shared by both reliefs, and it adds up: of 500000 originally, nothing was used before and 500000
 * is applied now, so 0 remains.
 */
const relief = {
  origin_period_id: YEAR_BEFORE,
  origin_amount_minor: '500000',
  external_previous_use_minor: '0',
  previously_used_minor: '0',
  applied_minor: '500000',
  remaining_minor: '0',
  eligibility_basis: 'Assessed',
  statutory_basis: 'CTA 2010',
  review_state: 'reviewed' as const,
  ...PROOF,
};
/**
 * The CTDraft type lets the compiler catch a field that has gone astray. The adjustment points to
 * its journal and line by the ids in SOURCES. The loss applied, 500000, stays below both the
 * qualifying profit and the restriction limit of 600000.
 */
const DRAFT: CTDraft = {
  period_id: YEAR,
  foundation_revision: 3,
  tax_expense_account_id: CHARGE,
  ct_payable_account_id: OWED,
  company: { residence: 'UK', regime: 'ordinary_trading', evidence },
  period_evidence: { trade_commenced_on: '2022-04-01', evidence },
  exempt_distributions_minor: '0',
  profits_evidence: evidence,
  associated_companies: {
    count: '1',
    basis: 'distinct_companies_in_period',
    unchanged_throughout_period: true,
    evidence,
  },
  adjustments: [
    {
      id: ID(30),
      adjustment_code: 'disallowable_expense',
      sign: 'add',
      amount_minor: '80000',
      statutory_basis: 'CTA 2009',
      transaction_reference: LUNCH,
      source_line_id: LUNCH_LINE,
      period_start: year.start,
      period_end: year.end,
      evidence,
    },
  ],
  losses: { state: 'reviewed_external', evidence },
  capital_allowances: { state: 'reviewed_external', evidence },
  loss_register: [register],
  allowance_register: [],
  relief_applications: [
    {
      ...relief,
      id: ID(32),
      kind: 'capital_allowance',
      source_entry_id: MIXER,
      source_line_id: MIXER_LINE,
      asset_reference: 'Mixer',
      pool_reference: 'AIA',
      method: 'externally_assessed',
      opening_twdv_minor: '500000',
      closing_twdv_minor: '0',
    },
    {
      ...relief,
      id: ID(33),
      kind: 'loss_brought_forward',
      origin_event_id: LOSS,
      trade_reference: 'Bakery',
      loss_vintage: 'post_2017_04_01',
      qualifying_profit_minor: '600000',
      restriction_limit_minor: '600000',
      same_trade_continues: true,
      ownership_change: false,
      group_relief: false,
    },
  ],
  accounts_allocation: {
    accounts_period_id: ID(9),
    method: 'time_apportioned_days',
    statutory_basis: 'CTA 2009',
    pre_trading_treatment: 'reviewed_nil_no_chargeable_activity',
    review_state: 'reviewed',
    ...PROOF,
    period_ids: [YEAR],
  },
  ...PROOF,
};

const ATTESTED = 'Reviewed evidence covers the company, period, associates, distributions and each declared adjustment';

/**
 * The second argument replaces whole keys of CONTEXT, so an empty source_entries leaves no
 * journals at all.
 */
function openTax(saved: object = {}, context: object = {}) {
  const editor = openEditor(editCT, {
    kind: 'ct',
    period: year,
    saved,
    answer: () => SOURCES,
    context: { ...CONTEXT, ...context },
  });
  // The attestation is ticked for each editor opened here, so an invalid form further down has
  // some other cause.
  editor.control(ATTESTED).checked = true;
  return editor;
}

test('a saved draft is read again as it was, and the server takes it so', () => {
  // The draft can be read at once: this editor does not make read() wait for its sources, as the
  // accounts editor does.
  const { read } = openTax(DRAFT);
  expect(read()).toEqual(DRAFT);
  expect(ctDraft(read())).toEqual(DRAFT);
});

test('a first draft has nothing reviewed, and no allocation', () => {
  const { read, el, control } = openTax();
  // The distributions are empty text and not 0, so an unanswered question is not mistaken for a
  // reviewed nil.
  expect(read()).toMatchObject({
    company: { residence: 'unknown', regime: 'unknown' },
    exempt_distributions_minor: '',
    losses: { state: 'unknown' },
    capital_allowances: { state: 'unknown' },
    relief_applications: [],
  });
  // toMatchObject says nothing about extra keys, so the missing allocation is checked on its own.
  expect(read()).not.toHaveProperty('accounts_allocation');
  // The fields of the allocation exist but are disabled, as their whole fieldset is, until an
  // allocation is wanted.
  expect(control('Original accounts period').closest('fieldset')?.disabled).toBe(true);
  const offered = (label: string) => [...(control(label) as unknown as HTMLSelectElement).options].length;
  // Two options are the blank one and the single dedicated account. Offering every expense account
  // would make three.
  expect(offered('Dedicated Corporation Tax expense account')).toBe(2);
  expect(offered('Dedicated Corporation Tax payable account')).toBe(2);
  expect(el.checkValidity()).toBe(false);
});

test('what is no longer offered stays chosen and is saved again', () => {
  const [allowance, loss] = DRAFT.relief_applications;
  // None of these ids is in CONTEXT, and neither the method nor the loss vintage is on offer. Each
  // has to come back unchanged, since opening an old draft and saving it must not alter what was
  // reviewed.
  const old = {
    relief_applications: [
      { ...allowance, method: 'pooled', origin_period_id: ID(90), source_entry_id: ID(91), source_line_id: ID(92) },
      { ...loss, loss_vintage: 'pre_2017_04_01' },
    ],
    accounts_allocation: { ...DRAFT.accounts_allocation, period_ids: [YEAR, ID(93)] },
  };
  const { read, text } = openTax({ ...DRAFT, ...old });
  expect(read()).toMatchObject(old);
  expect(text()).toContain('Retained original: pooled');
  // Nothing is known of the retained period but its id, so both its dates are shown as unknown.
  expect(text()).toContain(`Include Retained original ${ID(93)} · unknown to unknown`);
});

test('another journal brings its own lines; without any, ids are typed', async () => {
  const { read, choose, control } = openTax(DRAFT);
  await choose('Original asset journal UUID', VAN);
  // The mixer's line does not belong to the van's journal, so changing the journal clears it
  // rather than leaving a mismatched pair.
  expect(control('Original asset journal line UUID').value).toBe('');
  await choose('Original asset journal line UUID', VAN_LINE);
  // The empty object accepts whatever the second relief holds, but it has to be there:
  // toMatchObject compares the length of an array.
  expect(read()).toMatchObject({ relief_applications: [{ source_entry_id: VAN, source_line_id: VAN_LINE }, {}] });

  // With no journals to choose from, a list would leave no way to enter an id, so both controls
  // become text fields.
  const { control: bare } = openTax(DRAFT, { source_entries: [] });
  for (const label of ['Original asset journal UUID', 'Original asset journal line UUID']) {
    expect(bare(label).type).toBe('text');
  }
});

test('a posted cost fills its adjustment in', async () => {
  const { read, press, control, choose } = openTax();
  press('Add tax adjustment row');
  // The list of posted costs depends on sources that arrive later, so the control is awaited.
  await vi.waitFor(() => expect(control('Posted cost or income')).toBeTruthy());
  // Its options are filled on first focus; without this the text below would not be there.
  control('Posted cost or income').dispatchEvent(new Event('focus'));
  expect((control('Posted cost or income') as unknown as HTMLSelectElement).textContent).toContain('GBP 800.00');
  await choose('Posted cost or income', LUNCH_LINE);
  // One choice fills four fields. The debit of 80000 on an expense account becomes an addition of
  // the same amount, and the line id leads back to its journal.
  expect(read()).toMatchObject({
    adjustments: [
      { sign: 'add', amount_minor: '80000', transaction_reference: LUNCH, source_line_id: LUNCH_LINE, evidence: {} },
    ],
  });
});

test('a declared period is found for what is left of a relief', async () => {
  const { read, press, choose, control } = openTax();
  press('Add loss register row');
  await choose('Declared origin period', YEAR_BEFORE);
  // The period chosen from the list supplies the origin id, and the new row starts with the status
  // reviewed_unsupported.
  expect(read()).toMatchObject({ loss_register: [{ origin_period_id: YEAR_BEFORE, status: 'reviewed_unsupported' }] });
  await choose('Origin period UUID', ID(94));
  // The list and the id field follow each other. An id that matches no declared period leaves the
  // list blank instead of showing the former period.
  expect(control('Declared origin period').value).toBe('');
});

// Each wrong value is one that a person might well type: a journal number for a UUID, pounds with
// a comma, a leading zero, a negative. The right ones include 0, so nil is allowed for an original
// amount.
test.each([
  ['Original journal UUID', 'JV-000002', LUNCH],
  ['Opening unused amount (GBP pence)', '1,200.00', '120000'],
  ['Original relief amount (GBP pence)', '0120', '0'],
  ['Remaining original relief (GBP pence)', '-1', '1'],
])('the field "%s" refuses %s itself', async (label, wrong, right) => {
  // The full draft is used so that the register and both reliefs have their fields on the page.
  const { control, choose } = openTax(DRAFT);
  await choose(label, wrong);
  expect(control(label).checkValidity()).toBe(false);
  await choose(label, right);
  expect(control(label).checkValidity()).toBe(true);
});

test('reliefs end at a hundred, and with their workspace', () => {
  const { el, press, read, end } = openTax();
  // One press more than the limit; the last adds no row.
  for (let count = 0; count < 101; count += 1) press('Add brought-forward loss application');
  expect(el.querySelectorAll('[data-uk-ct-relief-kind="loss_brought_forward"]')).toHaveLength(100);
  end();
  // Once the workspace has ended, read() throws instead of returning a draft that could be saved
  // to another business.
  expect(read).toThrow('Reopen CT evidence in the current business.');
  // An unknown kind of relief is refused on opening, not on reading, so the call itself is
  // wrapped. Dropping the row silently would lose it at the next save.
  expect(() => openTax({ relief_applications: [{ kind: 'group_relief' }] })).toThrow(
    'The retained relief type is unavailable.',
  );
});
