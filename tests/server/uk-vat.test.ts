/*
 * Takes a business through UK VAT returns over the server's API and compares the nine boxes, the
 * open exceptions and some derived values with sums done by hand. Documents and journals are
 * posted first; review then gives the lines of an entry a VAT treatment, or explain declares the
 * entry an adjustment or an exclusion, and working answers the boxes of a period, by default April
 * to June 2026. An entry that still lacks such evidence shows up as an exception. Ids of entries
 * and evidence and the revisions of the VAT profile pass from step to step, so the order inside a
 * test matters. Only the capital goods test calls a ledger function directly, without a server.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { capitalGoodsOf } from '../../server/ledger/uk/vat-adjustments.ts';
import { type Answer, test } from './harness.ts';
import { proved } from './proved.ts';
import { boxesOf, codesOf, drilled, openBusiness, PROOF, QUARTER, record, STANDARD } from './uk-vat-business.ts';

/**
 * The quarter as it is worked out by hand: VAT in box 1 or 4, prices without it in box 6 or 7. Services from abroad and postponed
 * import VAT are due and claimed back at once; only the former count as sales too.
 */
const BY_HAND = [
  // What happened                                         box 1   box 4    box 6    box 7
  ['4 April, invoice: repairs at 20%', /*             */ 200.0, 0, 1000.0, 0],
  ['… insulation at 5%', /*                           */ 15.0, 0, 300.0, 0],
  ['… books, zero-rated', /*                          */ 0, 0, 150.0, 0],
  ['10 May, invoice: a course, exempt', /*            */ 0, 0, 80.0, 0],
  ['20 May, at the till: 3 lamps at 20%', /*          */ 12.0, 0, 60.0, 0],
  ['15 April: 5 lamps of 20 March come back', /*      */ -20.0, 0, -100.0, 0],
  ['1 April, invoice: work that was paid on 28 March', 0, 0, 0, 0],
  ['5 May, bill: materials at 20%', /*                */ 0, 80.0, 0, 400.0],
  ['… energy at 5%', /*                               */ 0, 5.0, 0, 100.0],
  ['… a map, zero-rated', /*                          */ 0, 0, 0, 40.0],
  ['… insurance, exempt', /*                          */ 0, 0, 0, 90.0],
  ['6 May, bill: design from abroad', /*              */ 50.0, 50.0, 250.0, 250.0],
  ['7 May, bill: imported goods, postponed VAT', /*   */ 120.0, 120.0, 0, 600.0],
  ['1 June: 240 of 360 unpaid since 14 November', /*  */ 0, 40.0, 0, 0],
] as const;

// Posts the events of the table above, then asks for the working at four stages: with nearly
// nothing reviewed, with the two foreign bills still waiting for a journal, with two refused
// relief claims, and complete. The complete one is reviewed and must stay the same through the
// summer events at the end.
test('a VAT quarter comes to the nine boxes that are worked out by hand', async ({ server }) => {
  const books = await openBusiness(server);
  const { owner, post, review, journal, explain, working, goods, customer, idOf } = books;
  // Without a customer in the last argument this is a sale at the till. The argument is spread
  // last, so it could also replace the fields before it.
  const sell = async (sale_date: string, qty: string, price: string, more = {}) => {
    const items = [{ product_id: goods, qty, unit_price: price, tax_percent: '20', tax_code: 'STD' }];
    const { id } = await owner.post('/sales', { sale_date, items, tax_rate_percent: '20', ...more });
    return id;
  };
  // Finds the journal entry that a document made, by the id of the document. Only the first 100
  // entries of the type are read, and if none of them matches, reading its id throws.
  const entryOf = async (source_id: string, type: string) => {
    const entries = await owner.get(`/journal?source_type=${type}&limit=100`);
    return entries.find((one: Answer) => one.source_id === source_id).id;
  };

  // Before the quarter: goods that come back in it, and a customer who never paid the whole bill.
  const sold = await sell('2026-03-20', '10', '20', { customer_id: customer });
  // 300 with 20% is 360, due on 14 November. The payment of 120 leaves 240 open, which is two
  // thirds of the bill and so carries 40 of its 60 VAT.
  const debt = await post('invoices', '2025-10-15', [['300', '20']], '2025-11-14');
  // The evidence is kept because the claim for relief, and later its repayment, must name the id
  // of it.
  const debtEvidence = await review(debt.entry, ['standard_20']);
  const payment = { payment_date: '2025-12-01', amount: '120', cash_account_id: idOf('1010'), reference: null };
  await owner.post(`/invoices/${debt.id}/payment`, { id: randomUUID(), ...payment });

  const april = await post('invoices', '2026-04-04', [
    ['1000', '20'],
    ['300', '5'],
    ['150', '0'],
  ]);
  const course = await post('invoices', '2026-05-10', [['80', '0']]);
  const till = await entryOf(await sell('2026-05-20', '3', '20'), 'sale');
  // This sale belongs to the quarter before. It is reviewed at once, so that later only the return
  // of its goods shows in the boxes.
  await review(await entryOf(sold, 'sale'), ['standard_20'], { supply_nature: 'goods' });
  const { lines: context } = await owner.get(`/compliance/uk-vat/sales/${sold}/return-context`);
  const returned = randomUUID();
  // The return goes through the VAT route, which takes the document and its evidence together.
  // That is why it counts in the first working without a review of its own.
  await proved(owner, '/compliance/uk-vat/returns', {
    id: randomUUID(),
    document: {
      id: returned,
      sale_id: sold,
      return_date: '2026-04-15',
      items: [{ original_line_id: context[0].original_line_id, quantity: '5' }],
    },
    data: { tax_point: '2026-04-15', reason: 'Too dark', ...PROOF },
  });
  // Dated inside the quarter, but its review below gives it a tax point of 28 March, and that
  // keeps its 500 and the VAT out of the boxes.
  const early = await post('invoices', '2026-04-01', [['500', '20']]);
  const may = await post('bills', '2026-05-05', [
    ['400', '20'],
    ['100', '5'],
    ['40', '0'],
    ['90', '0'],
  ]);
  const design = await post('bills', '2026-05-06', [['250', '0']]);
  const imported = await post('bills', '2026-05-07', [['600', '0']]);
  // Money from one own account to another. It has no VAT, but it is a plain journal, so it stays
  // an exception until it is explained.
  const transfer = await journal('2026-05-08', [
    ['1010', '50', '0'],
    ['1000', '0', '50'],
  ]);

  // Nobody has said yet what it is, but for the goods that came back: each entry is named, and none is counted.
  const untouched = await working();
  // Five lamps at 20 are 100 without VAT and 20 of VAT, both negative. Box 5 is the difference
  // between boxes 3 and 4 without its sign, hence 20 and not -20; the direction is a field of its
  // own.
  expect(boxesOf(untouched)).toEqual([-20, 0, -20, 0, 20, -100, 0, 0, 0]);
  // The eight are the three other invoices of the quarter, the till sale, the three bills and the
  // transfer. The old debt, the March sale and the return have their evidence already.
  expect(untouched.exceptions).toHaveLength(8);
  expect(untouched.exceptions).toContainEqual({
    code: 'UK_VAT_SOURCE_EVIDENCE_REQUIRED',
    accounting_date: '2026-05-20',
    entry_id: till,
  });

  // Treatments go by position: the first belongs to the first line of the document, and so on.
  // They have to be in the order in which the lines were posted.
  await review(april.entry, ['standard_20', 'reduced_5', 'zero_rated']);
  await review(course.entry, ['exempt']);
  await review(till, ['standard_20'], { supply_nature: 'goods' });
  // The tax point wins over the date of the invoice when the period is chosen.
  await review(early.entry, ['standard_20'], { tax_point: '2026-03-28' });
  // The last two lines both have a rate of 0, so the rate alone cannot tell zero-rated from
  // exempt. The treatment has to say it.
  await review(may.entry, ['standard_20', 'reduced_5', 'zero_rated', 'exempt']);
  const abroad = { supply_country: 'US', territory: 'international' };
  const designed = await review(design.entry, ['reverse_charge'], abroad);
  // Differs from the design bill in treatment and in being goods. Both put the same VAT in boxes 1
  // and 4, but the price of these goods is not in box 6.
  const shipped = await review(imported.entry, ['import_postponed'], { ...abroad, supply_nature: 'goods' });
  await explain(transfer, 'exclusion', 'transfer_between_own_accounts');
  // The treatment alone is not enough for the two foreign bills: the VAT that the business charges
  // itself must also be in the books. The helper gives the codes without their UK_VAT_ prefix.
  expect(codesOf(await working())).toEqual(['REVERSE_CHARGE_JOURNAL_REQUIRED', 'REVERSE_CHARGE_JOURNAL_REQUIRED']);

  // 20% of 250 is 50 and 20% of 600 is 120. One journal for each bill puts the amount on both VAT
  // accounts, so the two sides cancel in box 5.
  for (const [bill, day, vat] of [
    [designed, '2026-05-06', '50'],
    [shipped, '2026-05-07', '120'],
  ]) {
    const entry = await journal(day, [
      ['1300', vat, '0'],
      ['2100', '0', vat],
    ]);
    // The adjustment is tied to one line of one bill by its entry, its evidence and its line key.
    // The bill itself was posted at a rate of 0, so the rate of this VAT has to come from the rule
    // that is named here.
    await explain(entry, 'adjustment', 'reverse_charge', {
      original_entry_id: bill.source_entry_id,
      original_evidence_id: bill.id,
      original_line_key: bill.payload.lines[0].line_key,
      replacement_rate_review_id: books.ruleOf('STDP'),
    });
  }
  // Debits the account of VAT that is claimed back, which is why the relief ends in box 4 and does
  // not lower box 1.
  const relief = (day: string, amount: string) =>
    journal(day, [
      ['1300', amount, '0'],
      ['6500', '0', amount],
    ]);
  // Used for the claim and again for the repayment in July: both refer to the same invoice and the
  // same evidence.
  const original = { original_entry_id: debt.entry, original_evidence_id: debtEvidence.id };
  const claim = (entry: string) => explain(entry, 'adjustment', 'bad_debt_relief', original);
  // Six months after the due date of 14 November is 14 May, so 13 May is one day too soon. The 60
  // of the other journal is the VAT of the whole invoice, while only 240 of 360 is unpaid: 60 ×
  // 240 / 360 = 40.
  const [tooEarly, tooMuch] = [await relief('2026-05-13', '40'), await relief('2026-06-01', '60')];
  await expect(claim(tooEarly)).rejects.toMatchObject({ code: 'UK_VAT_DEBT_TOO_EARLY' });
  await expect(claim(tooMuch)).rejects.toThrow('exactly GBP 40.00; the journal moves GBP 60.00');
  const open = await working();
  // A refused claim does not remove its journal. Both are in the books without an explanation and
  // keep the quarter open.
  expect(codesOf(open)).toEqual(Array(2).fill('NON_DOCUMENT_SOURCE_REVIEW_REQUIRED'));
  // Taking both back is what clears these exceptions; without it the check for an empty list
  // further down would fail.
  for (const entry of [tooEarly, tooMuch]) await owner.post(`/journal/${entry}/reverse`, {});
  await claim(await relief('2026-06-01', '40'));

  const whole = await working();
  // Column 0 holds the description, so the type admits only the four columns with numbers.
  const sumOf = (column: 1 | 2 | 3 | 4) => BY_HAND.reduce((sum, row) => sum + row[column], 0);
  const [box1, box4, box6, box7] = [sumOf(1), sumOf(2), sumOf(3), sumOf(4)];
  // The sums are also written out, so that a slip in the table fails here and is not mistaken for
  // a difference in what the server answers.
  expect([box1, box4, box6, box7]).toEqual([377, 295, 1740, 1480]);
  expect(whole.exceptions).toEqual([]);
  // Box 3 is box 1 plus box 2, which is 0 here, and box 5 is 377 - 295 = 82. The last two boxes
  // stay 0 in this test.
  expect(boxesOf(whole)).toEqual([box1, 0, box1, box4, box1 - box4, box6, box7, 0, 0]);
  expect(whole.direction).toBe('payable to HMRC');
  // Boxes 1, 4, 6 and 7 once more, in pence and as bigint: 377.00 is 37_700n.
  expect(drilled(whole)).toEqual([37_700n, 29_500n, 174_000n, 148_000n]);
  expect(whole.bad_debt_relief).toMatchObject({
    box4_minor: '4000',
    documents: [{ document_id: debt.id, outstanding_at_claim_minor: '24000', relief_minor: '4000' }],
  });

  // The review is of exactly this working, and of no other.
  const signed = (working_digest: string) => ({
    ...QUARTER,
    working_digest,
    reviewer: 'Mo',
    qualification: 'ACA',
    ...PROOF,
  });
  // A review names the digest of the working that it is about. The server can compare it with the
  // current one and refuse when something has changed since.
  const file = (digest: string) => record(owner, '/compliance/uk-vat/reviews', signed(digest));
  // This digest is from before the entries were reviewed. The two refused attempts leave nothing
  // behind: the review that is accepted next is revision 1.
  await expect(file(untouched.working_digest)).rejects.toMatchObject({ code: 'UK_VAT_WORKING_CHANGED' });
  await expect(file(untouched.working_digest)).rejects.toMatchObject({ status: 409 });
  await file(whole.working_digest);
  // Apart from the note that it was reviewed, the working is the same as before, so recording a
  // review moves no figure.
  expect(await working()).toEqual({ ...whole, recorded_review: { current: true, revision: 1 } });

  // The customer pays half of the rest after all: half of the relief goes back. What was reviewed stays, also for a payment of June.
  const rest = { payment_date: '2026-06-20', amount: '120', cash_account_id: idOf('1010'), reference: null };
  // 120 of the 240 that were open is half, so 20 of the 40 relief is due again. The payment is
  // dated in June, but that quarter is reviewed, and the demand appears in the summer quarter.
  await owner.post(`/invoices/${debt.id}/payment`, { id: randomUUID(), ...rest });
  const summer = { from: '2026-07-01', to: '2026-09-30' };
  expect(codesOf(await working(summer))).toEqual(['BAD_DEBT_REPAYMENT_REQUIRED']);
  // The repayment is not the relief turned round: the credit goes to 2100, the VAT that is owed,
  // and so it raises box 1 and does not lower box 4.
  const repayment = await journal('2026-07-02', [
    ['6500', '20', '0'],
    ['2100', '0', '20'],
  ]);
  await explain(repayment, 'adjustment', 'bad_debt_relief_repayment', original);
  const repaid = await working(summer);
  expect([boxesOf(repaid).slice(0, 6), repaid.exceptions]).toEqual([[20, 0, 20, 0, 20, 0], []]);

  // The lamps stay sold after all: their credit is taken back in the next quarter, by the evidence that it had.
  const reversal = randomUUID();
  // No date is sent along. The evidence below has a tax point of 5 July, which puts the reversal
  // in the summer quarter.
  await owner.post(`/returns/${returned}/reverse`, { id: reversal });
  const next = await working(summer);
  // The 20 of relief that was repaid and the 20 of VAT on the lamps make 40. The repayment has no
  // price with it, so box 6 holds only the 100 of the lamps.
  expect([boxesOf(next).slice(0, 6), next.exceptions]).toEqual([[40, 0, 40, 0, 40, 100], []]);
  // Nobody reviewed the reversal. It takes its evidence from the return that it undoes, and the
  // source says so.
  expect(next.sources).toContainEqual(
    expect.objectContaining({ entry_id: reversal, derived_reversal_of: expect.any(String) }),
  );
  // Five lamps at 20 again, this time positive: 10000 pence without VAT and 2000 of VAT.
  expect((await owner.get(`/compliance/uk-vat/sources/${reversal}`)).derived_evidence).toMatchObject({
    kind: 'return_reversal',
    tax_point: '2026-07-05',
    lines: [{ treatment: 'standard_20', net_minor: '10000', tax_minor: '2000' }],
  });
  // The same comparison as after the review: neither the late payment nor the reversal of the
  // return has touched the reviewed quarter, its digest included.
  expect(await working()).toEqual({ ...whole, recorded_review: { current: true, revision: 1 } });
});

/**
 * What the server answers when somebody tries to exclude an entry that may be a supply.
 */
const IS_SUPPLY = { code: 'UK_VAT_SUPPLY_DOCUMENT' };
/**
 * In pence, so 90,000 pounds. It goes with the cash, flat rate and annual schemes in the tests
 * below; plain accrual is declared without it.
 */
const TURNOVER = { expected_taxable_turnover_minor: '9000000' };

// One invoice is paid in three equal parts over three quarters, which shows the rounding. Then
// come money ahead of its document, a return of unpaid goods, a credit note and a payment that is
// taken back.
test('under cash accounting VAT counts as it is paid', async ({ server }) => {
  const books = await openBusiness(server, { scheme: 'cash', ...TURNOVER });
  const { owner, post, review, working, report, idOf, goods, customer } = books;
  const invoice = await post('invoices', '2026-03-01', [['1000', '20']]);
  // This bill is not paid at all in the test, so its 40 of VAT and its price stay out of boxes 4
  // and 7.
  const bill = await post('bills', '2026-04-02', [['200', '20']]);
  await review(invoice.entry, ['standard_20']);
  await review(bill.entry, ['standard_20']);
  const pay = (payment_date: string, amount: string) =>
    owner.post(`/invoices/${invoice.id}/payment`, {
      id: randomUUID(),
      payment_date,
      amount,
      cash_account_id: idOf('1010'),
      reference: null,
    });
  await pay('2026-03-20', '400');
  await pay('2026-05-01', '400');
  await pay('2026-07-01', '400');

  const [first, second, third] = [
    await working({ from: '2026-01-01', to: '2026-03-31' }),
    await working(),
    await working({ from: '2026-07-01', to: '2026-09-30' }),
  ];
  expect(second.exceptions).toEqual([]);
  // VAT is rounded on the running total and not on each part. 400 of 1,200 carry 66.67, 800 carry
  // 133.33, so the second part brings 66.66. The price runs the same way: 666.67 - 333.33 =
  // 333.34.
  expect(boxesOf(second)).toEqual([66.66, 0, 66.66, 0, 66.66, 333.34, 0, 0, 0]);
  const total = (box: string) => [first, second, third].reduce((sum, one) => sum + Number(one.boxes_minor[box]), 0);
  // The parts must add up to the whole invoice, 200.00 and 1,000.00, with no penny lost or gained
  // between the quarters.
  expect([total('box1'), total('box6')]).toEqual([20_000, 100_000]);

  // Money that is set against no document has VAT too. Goods that come back unpaid take none back.
  const onAccount = { id: randomUUID(), party_id: customer, direction: 'receipt', allocation_policy: 'on_account' };
  // Nothing says yet what the 24 is for, so it is an exception until it is set against a sale.
  await owner.post('/payments', {
    ...onAccount,
    payment_date: '2026-05-02',
    amount: '24',
    cash_account_id: idOf('1010'),
  });
  const items = [{ product_id: goods, qty: '3', unit_price: '20', tax_percent: '20', tax_code: 'STD' }];
  const sale = await owner.post('/sales', {
    customer_id: customer,
    sale_date: '2026-05-02',
    items,
    tax_rate_percent: '20',
  });
  const returned = {
    sale_id: sale.id,
    return_date: '2026-05-03',
    reason: 'Broken',
    items: [{ product_id: goods, qty: '1' }],
  };
  // Made by the ordinary route, without VAT evidence, so unlike a return by the VAT route it has
  // to be reviewed.
  await owner.post('/returns', { id: randomUUID(), ...returned });
  // The sale and its return come first in the list and the payment last. The slice leaves out the
  // payment, which needs a document and not a review.
  for (const { entry_id } of (await working()).exceptions.slice(0, 2)) await review(entry_id, ['standard_20']);
  expect(codesOf(await working())).toEqual(['PAYMENT_WITHOUT_DOCUMENT']);
  const use = { id: randomUUID(), kind: 'sale', document_id: sale.id, amount: '24' };
  await owner.post(`/payments/${onAccount.id}/apply-advance`, use);
  const settled = await working();
  // Applied to the sale, the 24 counts as 4 of VAT and 20 of price: 66.66 + 4 = 70.66 and 333.34 +
  // 20 = 353.34. The rest of the sale is unpaid and adds nothing.
  expect([settled.exceptions, boxesOf(settled)[0], boxesOf(settled)[5]]).toEqual([[], 70.66, 353.34]);

  // A credit for something else leaves the VAT to what is paid.
  const note = await owner.post('/credit-notes', { party_id: customer, amount: '5', issued_at: '2026-05-04' });
  await review(note.journal_entry_id, ['exempt']);
  expect((await working()).exceptions).toEqual([]);

  // Money that turns out not to have come takes its VAT back on that day; the quarter that was reported stays as it was.
  await report();
  // The dates at both ends pick out the middle payment of 400, which was reported with the June
  // quarter.
  const [bounced] = await owner.get('/payments?from=2026-05-01&to=2026-05-01');
  await owner.post(`/payments/${bounced.id}/reverse`, {});
  // Compared with the working from before the credit note, so this shows as well that the note
  // moved no box.
  expect((await working()).boxes_minor).toEqual(settled.boxes_minor);
  const later = await working({ from: '2026-07-01', to: '2026-09-30' });
  // In July the last 400 brings 66.67, and the payment that did not come takes the same amount
  // off. What is left, 800 of 1,200, is the 133.33 that was already reported, so the quarter comes
  // to 0.
  expect([boxesOf(third)[0], boxesOf(later)[0], later.exceptions]).toEqual([66.67, 0, []]);
});

// The business is on accrual until the end of April, on cash in May and June, and on accrual again
// from July. One invoice crosses the first change and one the second.
test('where the scheme changes a supply counts once, and what is unpaid counts when the business stops waiting for it', async ({
  server,
}) => {
  const { owner, post, review, working, idOf } = await openBusiness(server);
  for (const scheme of [
    { scheme: 'cash', effective_from: '2026-05-01', ...TURNOVER },
    { scheme: 'standard_accrual', effective_from: '2026-07-01' },
  ]) {
    // The revision is read afresh for each change, because the record has to name the one that it
    // follows. The two declarations therefore cannot be sent side by side.
    const { revision } = await owner.get('/compliance/uk-vat/profile');
    await record(owner, '/compliance/uk-vat/profile', { ...STANDARD, ...PROOF, ...scheme }, revision);
  }
  const [april, may] = [
    await post('invoices', '2026-04-10', [['1000', '20']]),
    await post('invoices', '2026-05-10', [['500', '20']]),
  ];
  for (const { entry } of [april, may]) await review(entry, ['standard_20']);
  const pay = ({ id }: { id: string }, payment_date: string, amount: string) =>
    owner.post(`/invoices/${id}/payment`, {
      id: randomUUID(),
      payment_date,
      amount,
      cash_account_id: idOf('1010'),
      reference: null,
    });
  // Paid in full under the cash scheme, but its VAT of 200 was due in April by the date of the
  // invoice. May must not count it again.
  await pay(april, '2026-05-05', '1200');
  await pay(may, '2026-05-20', '240');
  // Paid after the return to accrual, so this money no longer decides anything.
  await pay(may, '2026-07-03', '360');
  const months = await Promise.all(
    [
      { from: '2026-04-01', to: '2026-04-30' },
      { from: '2026-05-01', to: '2026-05-31' },
      { from: '2026-07-01', to: '2026-07-31' },
    ].map(working),
  );
  // May has 240 of 600, which carries 40 of the 100 VAT. The other 60 falls due on 1 July as the
  // cash scheme ends; had the payment of 3 July counted too, it would be 120.
  expect(months.map((month) => [boxesOf(month)[0], month.exceptions])).toEqual([
    [200, []],
    [40, []],
    [60, []],
  ]);
});

// Leaving the cash scheme makes unpaid invoices count. One of the two here was reversed before
// that day, so only the other may appear.
test('what was taken back unpaid under cash accounting never counts, also once the business leaves the scheme', async ({
  server,
}) => {
  const { owner, post, review, working, idOf, supplier } = await openBusiness(server, { scheme: 'cash', ...TURNOVER });
  const leaving = { ...STANDARD, ...PROOF, scheme: 'standard_accrual', effective_from: '2026-07-06' };
  // The last argument is the revision that this change follows. Opening the business leaves the
  // profile at revision 1.
  await record(owner, '/compliance/uk-vat/profile', leaving, 1);
  const [mistake, kept] = [
    await post('invoices', '2026-05-10', [['500', '20']]),
    await post('invoices', '2026-05-11', [['100', '20']]),
  ];
  for (const { entry } of [mistake, kept]) await review(entry, ['standard_20']);
  const reversal = randomUUID();
  await owner.post(`/invoices/${mistake.id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20']);
  const ahead = { party_id: supplier, direction: 'disbursement', allocation_policy: 'on_account', amount: '24' };
  const money = { payment_date: '2026-06-02', cash_account_id: idOf('1010') };
  // A payment to a supplier with no bill behind it. It is named in the quarter in which it was
  // paid, and the period after the change does not name it again.
  await owner.post('/payments', { id: randomUUID(), ...ahead, ...money });
  expect(codesOf(await working())).toEqual(['PAYMENT_WITHOUT_DOCUMENT']);
  const after = await working({ from: '2026-07-06', to: '2026-07-31' });
  // 20 is the VAT of the invoice of 100. The 100 of VAT on the reversed invoice is missing, as it
  // was neither paid nor still owed when the scheme changed.
  expect([boxesOf(after)[0], after.exceptions]).toEqual([20, []]);
});

/** Both with their VAT evidence; answers the id of the return. */
async function sellThreeAndTakeOneBack(
  { owner, review, working, goods, customer }: Awaited<ReturnType<typeof openBusiness>>,
  unit_price: string,
  sale_date: string,
  return_date: string,
  meanwhile: () => unknown = () => {},
) {
  const items = [{ product_id: goods, qty: '3', unit_price, tax_percent: '20', tax_code: 'STD' }];
  const terms = { customer_id: customer, sale_date, items, tax_rate_percent: '20' };
  const { id: sale_id } = await owner.post('/sales', terms);
  // Takes the first exception for the sale that was just made. The caller must have reviewed
  // whatever else is open in the quarter, or another entry would get this evidence.
  const [{ entry_id }] = (await working()).exceptions;
  await review(entry_id, ['standard_20'], { supply_nature: 'goods' });
  // Runs after the sale has its evidence and before the goods come back, so that a caller can have
  // the sale paid in between.
  await meanwhile();
  const { lines } = await owner.get(`/compliance/uk-vat/sales/${sale_id}/return-context`);
  const document = { id: randomUUID(), sale_id, return_date };
  // One of the three comes back on a tax point equal to the day of the return. Its evidence goes
  // along, so the caller has nothing left to review.
  await proved(owner, '/compliance/uk-vat/returns', {
    id: randomUUID(),
    document: { ...document, items: [{ original_line_id: lines[0].original_line_id, quantity: '1' }] },
    data: { tax_point: return_date, reason: 'Too dark', ...PROOF },
  });
  // The id of the document and not that of the request around it: the callers reverse the return
  // by it.
  return document.id;
}

// Three lamps with VAT are 72. The return of one and its reversal happen while nothing is paid, so
// neither has VAT to move.
test('goods that came back unpaid under cash accounting, and stay sold after all, count once: as they are paid', async ({
  server,
}) => {
  const business = await openBusiness(server, { scheme: 'cash', ...TURNOVER });
  const { owner, working, customer } = business;
  const returned = await sellThreeAndTakeOneBack(business, '20', '2026-05-02', '2026-05-03');
  await owner.post(`/returns/${returned}/reverse`, { id: randomUUID() });
  // Sent without an allocation; it is set against what the customer owes. 72 covers the whole
  // sale, so no exception is left.
  await owner.post('/payments', { id: randomUUID(), party_id: customer, amount: '72', payment_date: '2026-07-05' });
  const periods = [await working(), await working({ from: '2026-07-01', to: '2026-09-30' })];
  // The 12 of VAT appears in the quarter of the payment and only once. Had the reversal counted by
  // itself, there would be 4 more.
  expect(periods.map((period) => [boxesOf(period)[0], period.exceptions])).toEqual([
    [0, []],
    [12, []],
  ]);
});

// The money comes before the goods go back, so part of the credit belongs to the customer. Its VAT
// stays counted until that part is paid out.
test('goods that come back after they were paid under cash accounting take their VAT back with the money', async ({
  server,
}) => {
  const business = await openBusiness(server, { scheme: 'cash', ...TURNOVER });
  const { owner, working, customer, idOf } = business;
  const pay = (amount: string, payment_date: string) =>
    owner.post('/payments', { id: randomUUID(), party_id: customer, amount, payment_date });
  // The payment is passed in as a step, because it has to be booked before the return.
  const returned = await sellThreeAndTakeOneBack(business, '20', '2026-05-02', '2026-05-20', () =>
    pay('60', '2026-05-05'),
  );
  // Reads both quarters anew each time and insists that neither has an exception, so the later
  // steps need no checks of their own for that.
  const quarters = async () => {
    const both = [await working(), await working({ from: '2026-07-01', to: '2026-09-30' })];
    expect(both.map(codesOf)).toEqual([[], []]);
    return both.map((quarter) => boxesOf(quarter)[0]);
  };
  // 60 of 72 were paid. Of the 24 that came back, 12 were still owed, and the other 12 are the customer's.
  expect(await quarters()).toEqual([10, 0]);
  const refund = (amount: string, date: string) =>
    owner.post(`/customers/${customer}/refund`, {
      id: randomUUID(),
      amount,
      date,
      reason: 'Too dark',
      method: 'bank',
      cash_account_id: idOf('1010'),
    });
  // The 12 that is the customer's is paid out in two parts, one in each quarter. 3 carries 0.50
  // and 9 carries 1.50.
  await refund('3', '2026-06-30');
  const rest = await refund('9', '2026-07-02');
  expect(await quarters()).toEqual([9.5, -1.5]);
  // The bank sends it back, and the goods stay sold.
  await owner.post(`/refunds/${rest.id}/reverse`, { id: randomUUID() });
  expect(await quarters()).toEqual([9.5, 0]);
  await business.report();
  await owner.post(`/returns/${returned}/reverse`, { id: randomUUID() });
  // The return is undone after June was reported, so the 0.50 that the June refund had taken comes
  // back in the summer. Together the quarters hold 10 again, the VAT in the 60 that was paid.
  expect(await quarters()).toEqual([9.5, 0.5]);
});

// Money to a supplier without a named expense goes to the oldest open one first. The steps follow
// what happens to box 4 as money is added, sent back and reversed, and as one of the expenses is
// taken back.
test('under cash accounting an expense on account counts with the money that its supplier gets', async ({ server }) => {
  const { owner, review, working, report, supplier, idOf } = await openBusiness(server, {
    scheme: 'cash',
    ...TURNOVER,
  });
  for (const [date, amount] of [
    ['2026-04-10', '100'],
    ['2026-05-10', '50'],
  ]) {
    // The amount is without VAT, so a fifth of it is the tax on top: 100 and 20, then 50 and 10,
    // or 180 owed in all.
    const terms = { amount, tax_amount: String(Number(amount) / 5), tax_code: 'STDP', account_code: '6900' };
    await owner.post('/expenses', { ...terms, expense_date: date, payment_method: 'ap', party_id: supplier });
  }
  for (const { entry_id } of (await working()).exceptions) await review(entry_id, ['standard_20']);
  const money = { party_id: supplier, direction: 'disbursement', allocation_policy: 'on_account' };
  const pay = (payment_date: string, amount: string) =>
    owner.post('/payments', { id: randomUUID(), ...money, payment_date, amount, cash_account_id: idOf('1010') });
  const quarters = async () => {
    const both = [await working(), await working({ from: '2026-07-01', to: '2026-09-30' })];
    return both.map((quarter) => [boxesOf(quarter)[3], codesOf(quarter)]);
  };
  // Both expenses are reviewed and there is still nothing to claim: under this scheme the evidence
  // only prepares them for the money.
  expect(await quarters()).toEqual([
    [0, []],
    [0, []],
  ]);
  await pay('2026-06-01', '150');
  await pay('2026-07-01', '30');
  // 150 pays the first expense of 120 and 30 of the second one: 20 + 5 = 25. The 30 of July brings
  // the other 5.
  expect(await quarters()).toEqual([
    [25, []],
    [5, []],
  ]);
  await pay('2026-07-02', '6');
  // The 180 is settled, so the 6 on top finds no expense and has no VAT to bring.
  expect(await quarters()).toEqual([
    [25, []],
    [5, ['PAYMENT_WITHOUT_DOCUMENT']],
  ]);

  // What the supplier sends back has paid for nothing, also not for what comes later.
  const back = { amount: '6', date: '2026-07-02', reason: 'Too much', method: 'bank', cash_account_id: idOf('1010') };
  // The refund uses up the 6, so the expense of 3 July, also 6 with its VAT, stays unpaid. Box 4
  // keeps its 5 and does not go to 6.
  await owner.post(`/suppliers/${supplier}/refund`, { id: randomUUID(), ...back });
  const later = { amount: '5', tax_amount: '1', tax_code: 'STDP', account_code: '6900', payment_method: 'ap' };
  await owner.post('/expenses', { ...later, expense_date: '2026-07-03', party_id: supplier });
  const july = { from: '2026-07-01', to: '2026-09-30' };
  for (const { entry_id } of (await working(july)).exceptions) await review(entry_id, ['standard_20']);
  expect(await quarters()).toEqual([
    [25, []],
    [5, []],
  ]);
  // What was reported for June stays so: whatever is taken back later counts then.
  await report();
  // The payment of 150 stands third in the list, after the two of July. The expectation below
  // depends on getting this one.
  const [, , june] = await owner.get('/payments');
  await owner.post(`/payments/${june.id}/reverse`, {});
  // The 25 stays in the reported quarter and is taken off in the next one, so box 4 goes below
  // zero there.
  expect(await quarters()).toEqual([
    [25, []],
    [5 - 25, []],
  ]);
  const expenses = await owner.get('/expenses');
  const april = expenses.find(({ expense_date }: Answer) => expense_date === '2026-04-10');
  const reversal = randomUUID();
  // What is left of the money, 30, had moved to this expense as the oldest one. With it gone, the
  // 30 goes to the expense of May, where it carries 5 as well, and the total stands.
  await owner.post(`/expenses/${april.id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20']);
  // The other expense gets its money.
  expect(await quarters()).toEqual([
    [25, []],
    [5 - 25, []],
  ]);
});

// A payment can name its expense and so pass over an older one. Once it is reversed, money without
// a name goes to the oldest again.
test('under cash accounting a payment that names an expense on account brings the VAT of that one', async ({
  server,
}) => {
  const { owner, review, working, report, supplier, idOf } = await openBusiness(server, {
    scheme: 'cash',
    ...TURNOVER,
  });
  const owe = (amount: string, tax_amount: string, expense_date: string) =>
    owner.post('/expenses', {
      amount,
      tax_amount,
      expense_date,
      tax_code: 'STDP',
      account_code: '6900',
      payment_method: 'ap',
      party_id: supplier,
    });
  await owe('100', '20', '2026-04-10');
  const { id: document_id } = await owe('50', '10', '2026-05-10');
  for (const { entry_id } of (await working()).exceptions) await review(entry_id, ['standard_20']);
  const pay = (payment_date: string, more: object) =>
    owner.post('/payments', {
      party_id: supplier,
      direction: 'disbursement',
      payment_date,
      amount: '60',
      cash_account_id: idOf('1010'),
      ...more,
    });
  const quarters = async () => {
    const both = [await working(), await working({ from: '2026-07-01', to: '2026-09-30' })];
    expect(both.map(codesOf)).toEqual([[], []]);
    return both.map((quarter) => boxesOf(quarter)[3]);
  };
  const allocations = [{ kind: 'bill', document_id, amount: '60' }];
  // The allocation covers the second expense in full, 50 and 10, though the first one is older and
  // still open.
  const { id } = await pay('2026-06-01', { allocation_policy: 'selected', allocations });
  expect(await quarters()).toEqual([10, 0]);
  await report();
  await owner.post(`/payments/${id}/reverse`, {});
  // The reversal comes after the report, so the claim of 10 stays in June and is undone in the
  // summer.
  expect(await quarters()).toEqual([10, -10]);
  // Half of the older one.
  await pay('2026-07-03', { allocation_policy: 'on_account' });
  // 60 is half of the 120 of the first expense and brings 10 of its 20. With the -10 of the
  // reversal the quarter comes to 0.
  expect(await quarters()).toEqual([10, 0]);
});

// Two equal invoices are paid on the same day under the flat rate, but one is from before the
// scheme. The date of the supply, not of the payment, decides how the VAT is worked out.
test('what was supplied before the flat rate, and is paid under it, has its own VAT', async ({ server }) => {
  const { owner, post, review, working, idOf } = await openBusiness(server, { scheme: 'cash', ...TURNOVER });
  // Parts per million: 145000 is 14.5%.
  const flat = { flat_rate_ppm: '145000', flat_rate_category: 'Design', turnover_basis: 'cash' };
  const profile = { ...STANDARD, ...PROOF, ...TURNOVER, ...flat, scheme: 'flat_rate', effective_from: '2026-07-01' };
  await record(owner, '/compliance/uk-vat/profile', profile, 1);
  for (const day of ['2026-06-10', '2026-07-02']) {
    const invoice = await post('invoices', day, [['1000', '20']]);
    await review(invoice.entry, ['standard_20']);
    const payment = { payment_date: '2026-07-03', amount: '1200', cash_account_id: idOf('1010'), reference: null };
    await owner.post(`/invoices/${invoice.id}/payment`, { id: randomUUID(), ...payment });
  }
  const july = await working({ from: '2026-07-01', to: '2026-07-31' });
  // The June invoice keeps its 200 of VAT on a price of 1,000. The July one counts with all that
  // was paid: 14.5% of 1,200 is 174, and box 6 takes the 1,200 with the VAT in it.
  expect([boxesOf(july)[0], boxesOf(july)[5]]).toEqual([200 + 174, 1000 + 1200]);
});

// An invoice and one of three goods from June are both taken back in July, after the flat rate
// began. Neither is worked out at 14.5%.
test('what was supplied before the flat rate, and is taken back under it, gives back the VAT that it had', async ({
  server,
}) => {
  const business = await openBusiness(server);
  const { owner, post, review, working } = business;
  const flat = { flat_rate_ppm: '145000', flat_rate_category: 'Design', turnover_basis: 'invoice' };
  const profile = { ...STANDARD, ...PROOF, ...TURNOVER, ...flat, scheme: 'flat_rate', effective_from: '2026-07-01' };
  await record(owner, '/compliance/uk-vat/profile', profile, 1);
  const invoice = await post('invoices', '2026-06-10', [['1000', '20']]);
  // Reviewed before the sale is made, because the helper below takes the first open entry for its
  // own sale.
  await review(invoice.entry, ['standard_20']);
  await sellThreeAndTakeOneBack(business, '100', '2026-06-12', '2026-07-03');
  const reversal = randomUUID();
  // June is reported before the invoice is reversed, and the reversal then counts in July.
  await business.report();
  await owner.post(`/invoices/${invoice.id}/reverse`, { id: reversal });
  await review(reversal, ['standard_20']);
  const july = await working({ from: '2026-07-01', to: '2026-07-31' });
  // The invoice gives back 200 on 1,000 and the returned item 20 on 100. At the flat rate the
  // amounts would be other ones, with the VAT inside box 6.
  expect([july.exceptions, boxesOf(july)[0], boxesOf(july)[5]]).toEqual([[], -220, -1100]);
});

// Such a bill has two entries, the bill itself and the journal with the VAT. Reversing the first
// leaves the second, and the return stays open until both are taken back.
test('a bill from abroad can be taken back with the VAT that the business charged itself', async ({ server }) => {
  const { owner, post, review, journal, explain, working, report, ruleOf } = await openBusiness(server);
  const bill = await post('bills', '2026-06-10', [['250', '0']]);
  const abroad = { supply_country: 'US', territory: 'international' };
  const { id: original_evidence_id, payload } = await review(bill.entry, ['reverse_charge'], abroad);
  const charged = await journal('2026-06-10', [
    ['1300', '50', '0'],
    ['2100', '0', '50'],
  ]);
  await explain(charged, 'adjustment', 'reverse_charge', {
    original_entry_id: bill.entry,
    original_evidence_id,
    original_line_key: payload.lines[0].line_key,
    replacement_rate_review_id: ruleOf('STDP'),
  });
  const reversal = randomUUID();
  // With June reported, the bill stays in that quarter and its reversal has to show up in July.
  await report();
  await owner.post(`/bills/${bill.id}/reverse`, { id: reversal });
  await review(reversal, ['reverse_charge'], abroad);
  const july = { from: '2026-07-01', to: '2026-07-31' };
  // The reversed bill now asks for -50.00 of self-charged VAT, which no journal has yet moved.
  expect((await working(july)).exceptions).toMatchObject([{ entry_id: reversal, required_minor: '-5000' }]);
  // Reversing the journal supplies the -50. It needs no explanation of its own, as the empty lists
  // below show.
  await owner.post(`/journal/${charged}/reverse`, {});
  // The third period spans both events, where the bill and its reversal must cancel out in the
  // boxes.
  const periods = [await working(), await working(july), await working({ ...july, from: '2026-06-01' })];
  expect(periods.map((period) => [period.exceptions, boxesOf(period).slice(0, 7)])).toEqual([
    [[], [50, 0, 50, 50, 0, 250, 250]],
    [[], [-50, 0, -50, -50, 0, -250, -250]],
    [[], [0, 0, 0, 0, 0, 0, 0]],
  ]);
});

// The lines that are not money each need a treatment; the cash or bank line needs none. Since the
// journal moves the money itself, it counts at once, also under cash accounting.
test('money that went for a cost, or came as income, without a document is reviewed like one', async ({ server }) => {
  const { review, journal, working } = await openBusiness(server, { ...TURNOVER, scheme: 'cash' });
  const taxi = await journal('2026-06-10', [
    ['6300', '12.50', '0'],
    ['6900', '7.50', '0'],
    ['1000', '0', '20'],
  ]);
  const grant = await journal('2026-06-11', [
    ['1010', '300', '0'],
    ['4900', '0', '300'],
  ]);
  expect((await working()).exceptions.map(({ code }: Answer) => code)).toEqual([
    'UK_VAT_SOURCE_EVIDENCE_REQUIRED',
    'UK_VAT_SOURCE_EVIDENCE_REQUIRED',
  ]);
  // Two treatments for the lines of 12.50 and 7.50. Both have no VAT, and together they make the
  // 20 in box 7.
  await review(taxi, ['zero_rated', 'exempt']);
  await review(grant, ['exempt']);
  const whole = await working();
  expect([whole.exceptions, boxesOf(whole)]).toEqual([[], [0, 0, 0, 0, 0, 300, 20, 0, 0]]);
});

// The opening balance has no document that could be reviewed, so its payment is excluded. The
// exclusion is checked against what was owed, which here is 600.
test('under cash accounting the payment of an opening balance can be left out of the return, and no more than that', async ({
  server,
}) => {
  const { owner, explain, working, idOf } = await openBusiness(server, { ...TURNOVER, scheme: 'cash' });
  const { id: party_id } = await owner.post('/customers', { name: 'Old friend', opening_balance: '600' });
  const pay = (amount: string) =>
    owner.post('/payments', {
      id: randomUUID(),
      party_id,
      direction: 'receipt',
      payment_date: '2026-06-02',
      amount,
      cash_account_id: idOf('1010'),
    });
  await pay('600');
  const { exceptions } = await working();
  expect(codesOf({ exceptions })).toEqual(['PAYMENT_WITHOUT_DOCUMENT']);
  // Accepted because 600 was received against an opening balance of the same amount.
  await explain(exceptions[0].entry_id, 'exclusion', 'payment_of_documents');
  expect((await working()).exceptions).toEqual([]);
  await pay('10');
  // With 10 more, the receipts exceed what was owed. Both payments are open again, also the one
  // that was already excluded, since the balance no longer covers them together.
  expect(codesOf(await working())).toEqual(['PAYMENT_WITHOUT_DOCUMENT', 'PAYMENT_WITHOUT_DOCUMENT']);
});

// One payment of 700 covers an opening balance of 600 and an expense of 100. Only the second part
// has anything to do with the return.
test('under cash accounting one payment can settle what a supplier was owed before and an expense on account', async ({
  server,
}) => {
  const { owner, explain, review, working, idOf } = await openBusiness(server, { ...TURNOVER, scheme: 'cash' });
  const { id: party_id } = await owner.post('/suppliers', { name: 'Old mill', opening_balance: '600' });
  const terms = { date: '2026-06-01', account_code: '6000', payment_method: 'ap', party_id };
  await owner.post('/expenses', { ...terms, amount: '100' });
  await owner.post('/payments', {
    id: randomUUID(),
    party_id,
    direction: 'disbursement',
    payment_date: '2026-06-02',
    amount: '700',
    cash_account_id: idOf('1010'),
  });
  // Relies on the order of the list: the expense of 1 June comes before the payment of 2 June.
  const [rent, payment] = (await working()).exceptions;
  await review(rent.entry_id, ['exempt']);
  // Reviewing the expense does not close the payment, as 600 of it still has no document behind
  // it.
  expect(codesOf(await working())).toEqual(['PAYMENT_WITHOUT_DOCUMENT']);
  await explain(payment.entry_id, 'exclusion', 'payment_of_documents');
  const whole = await working();
  // The exclusion covers the payment and not the expense: its 100 still counts in box 7.
  expect([whole.exceptions, boxesOf(whole)[6]]).toEqual([[], 100]);
});

// Each sort of bank movement is posted once. At the end only the charge and the interest may stand
// in the boxes, and no exception may be left.
test('what a bank charges is reviewed like a bill; a loan, a refund and money that changes its place leave nothing open', async ({
  server,
}) => {
  const { owner, review, journal, explain, working, idOf, customer } = await openBusiness(server);
  const bank = { bank_account_id: idOf('1010'), date: '2026-06-01' };
  for (const type of ['charge', 'interest', 'deposit']) {
    await owner.post('/cashbook/transaction', { ...bank, type, amount: type === 'charge' ? '8' : '3' });
  }
  const deposit = { party_id: customer, direction: 'receipt', accounting_treatment: 'advance', amount: '60' };
  const money = { cash_account_id: idOf('1010') };
  await owner.post('/payments', { id: randomUUID(), ...deposit, ...money, payment_date: '2026-06-02' });
  const { exceptions } = await working();
  // Charge and interest want evidence, while the bank deposit raises nothing. The third exception
  // is the 60 that the customer paid ahead.
  expect(exceptions.map(({ code }: Answer) => code)).toEqual([
    'UK_VAT_SOURCE_EVIDENCE_REQUIRED',
    'UK_VAT_SOURCE_EVIDENCE_REQUIRED',
    'UK_VAT_DEPOSIT_TAX_POINT_UNSUPPORTED',
  ]);
  for (const { entry_id } of exceptions.slice(0, 2)) await review(entry_id, ['exempt']);
  const refund = { id: randomUUID(), amount: '60', date: '2026-06-03', reason: 'Called off', method: 'bank', ...money };
  // Paying the 60 back in the same quarter removes the exception for the deposit; it is not
  // reviewed or explained.
  await owner.post(`/customers/${customer}/refund`, refund);

  const { id: loan } = await owner.post('/accounts', { code: '2500', name: 'Bank loan', type: 'Liability' });
  const lines = [
    { account_id: idOf('1010'), debit: '5000', credit: '0' },
    { account_id: loan, debit: '0', credit: '5000' },
  ];
  const borrowed = await owner.post('/journal', { date: '2026-06-04', lines });
  await explain(borrowed.id, 'exclusion', 'loan_or_repayment');
  const accrued = await journal('2026-06-05', [
    ['2200', '20', '0'],
    ['1010', '0', '20'],
  ]);
  // Paying off an accrued cost looks like a loan repayment, as it also debits a liability. It is
  // refused, because a supply may stand behind an accrual.
  await expect(explain(accrued, 'exclusion', 'loan_or_repayment')).rejects.toMatchObject(IS_SUPPLY);
  await owner.post(`/journal/${accrued}/reverse`, {});
  const quarter = await working();
  // Interest of 3 is in box 6 and the charge of 8 in box 7, both without VAT.
  expect([quarter.exceptions, boxesOf(quarter)]).toEqual([[], [0, 0, 0, 0, 0, 3, 8, 0, 0]]);
});

// The boxes follow the flat rate, but the documents posted VAT at the ordinary rates. Two journals
// bring the VAT accounts to what the boxes say, and neither may change a box.
test('the flat rate is due on all that customers pay, and the books are brought to it', async ({ server }) => {
  const scheme = {
    scheme: 'flat_rate',
    flat_rate_ppm: '145000',
    flat_rate_category: 'Design',
    turnover_basis: 'invoice',
  };
  const { owner, post, review, journal, explain, working } = await openBusiness(server, { ...scheme, ...TURNOVER });
  const sales = await post('invoices', '2026-04-04', [
    ['1000', '20'],
    ['100', '0'],
  ]);
  const paper = await post('bills', '2026-04-05', [['50', '20']]);
  // The third value of the line is the account, so the van goes to 1500 as an asset. Its VAT of
  // 400 is claimed despite the flat rate, while the 10 on the paper is not.
  const van = await post('bills', '2026-04-06', [['2000', '20', '1500']]);
  await review(sales.entry, ['standard_20', 'zero_rated']);
  await review(paper.entry, ['standard_20']);
  await review(van.entry, ['standard_20'], { supply_nature: 'goods' });

  const open = await working();
  // 14.5% of 1,300 are 188.50.
  expect(boxesOf(open)).toEqual([188.5, 0, 188.5, 400, 211.5, 1300, 2000, 0, 0]);
  expect(open.direction).toBe('reclaimable from HMRC');
  expect(drilled(open)).toEqual([18_850n, 40_000n, 130_000n, 200_000n]);
  // The invoices posted 200 of output VAT against 188.50 that is due, which is 11.50 too much. The
  // bills posted 410 of input VAT against the 400 of the van, which is 10 too much.
  expect(open.exceptions).toMatchObject([
    { code: 'UK_VAT_FLAT_RATE_JOURNAL_REQUIRED', required_minor: '-1150', posted_minor: '0' },
    { code: 'UK_VAT_FLAT_RATE_INPUT_COST_JOURNAL_REQUIRED', required_minor: '-1000' },
  ]);
  const surplus = await journal('2026-06-30', [
    ['2100', '11.50', '0'],
    ['4900', '0', '11.50'],
  ]);
  const cost = await journal('2026-06-30', [
    ['6900', '10', '0'],
    ['1300', '0', '10'],
  ]);
  await explain(surplus, 'adjustment', 'flat_rate');
  await explain(cost, 'adjustment', 'flat_rate_input_cost');
  const settled = await working();
  expect([settled.exceptions, settled.boxes_minor]).toEqual([[], open.boxes_minor]);
  // With both journals the VAT accounts hold what the boxes say.
  expect(settled.timing_difference_minor).toEqual({ output: '0', input: '0' });

  // Who grows may stay in the scheme for longer than it could be joined.
  const { event } = await owner.get('/compliance/uk-vat/profile');
  for (const [at, turnover] of ['16000000', '20000000'].entries()) {
    const data = { ...event.payload, expected_taxable_turnover_minor: turnover };
    // The loop starts at 0 and the profile at revision 1, so the record follows revision 1 and
    // then 2. The payload is the first one each time, with only the turnover replaced.
    await record(owner, '/compliance/uk-vat/profile', data, at + 1);
    // In pounds the two turnovers are 160,000, which may stay, and 200,000, which is past the
    // limit.
    expect(codesOf(await working())).toEqual(at === 0 ? [] : ['SCHEME_TURNOVER_EXCEEDED']);
  }
});

// The purchase serves both sorts of sales, so its VAT is divided by the share of taxable turnover.
// The part for exempt sales has to leave the VAT account by a journal.
test('VAT for exempt sales is lost once it is more than a little', async ({ server }) => {
  const { post, review, journal, explain, working } = await openBusiness(server);
  const sales = await post('invoices', '2026-04-04', [
    ['4000', '20'],
    ['6100', '0'],
  ]);
  const bill = await post('bills', '2026-04-05', [['20000', '20']]);
  await review(sales.entry, ['standard_20', 'exempt']);
  await review(bill.entry, ['standard_20']);
  // 4,000 of 10,100 are 39.6%, so 40%: 2,400 of 4,000 are lost.
  expect((await working()).exceptions).toEqual([
    {
      code: 'UK_VAT_PARTIAL_EXEMPTION_JOURNAL_REQUIRED',
      accounting_date: '2026-06-30',
      required_minor: '-240000',
      posted_minor: '0',
    },
  ]);
  // Moves the 2,400 from the VAT account to a cost, which is what the exception asks for as
  // -240000 pence.
  const lost = await journal('2026-06-30', [
    ['6900', '2400', '0'],
    ['1300', '0', '2400'],
  ]);
  await explain(lost, 'adjustment', 'partial_exemption');
  const settled = await working();
  expect(settled.exceptions).toEqual([]);
  // Box 4 is 4,000 - 2,400 = 1,600, and box 7 keeps the full 20,000: the lost VAT does not change
  // the price of what was bought. Box 5 is 800 - 1,600 without the sign.
  expect(boxesOf(settled)).toEqual([800, 0, 800, 1600, 800, 10_100, 20_000, 0, 0]);
});

test('a year of annual accounting ends with what the interim payments leave', async ({ server }) => {
  const terms = { annual_payment_frequency: 'quarterly', annual_estimated_liability_minor: '100000' };
  const { post, review, working } = await openBusiness(server, { scheme: 'annual', ...TURNOVER, ...terms });
  const sales = await post('invoices', '2026-04-04', [['3000', '20']]);
  await review(sales.entry, ['standard_20']);
  // A quarter is no valid period for this scheme, so it is named as an exception even though the
  // sale in it is reviewed.
  expect(codesOf(await working())).toContain('ANNUAL_PERIOD_REQUIRED');
  const year = await working({ from: '2025-07-01', to: '2026-06-30' });
  // Three payments of a quarter of the estimate make 750. 20% of 3,000 is 600, so the balance is
  // 600 - 750 = -150, which the business gets back. The return is due two months after the end of
  // the year.
  expect(year.annual_accounting).toEqual({
    year_start: '2025-07-01',
    year_end: '2026-06-30',
    estimated_liability_minor: '100000',
    payment_frequency: 'quarterly',
    interim_payments: ['2025-10-31', '2026-01-31', '2026-04-30'].map((due_date) => ({
      due_date,
      amount_minor: '25000',
    })),
    interim_total_minor: '75000',
    balancing_minor: '-15000',
    return_due: '2026-08-31',
  });
});

// 500 with VAT is 600, due on 1 December, so on 1 June it has been unpaid for six months. The two
// adjustments both refer to the same bill and its evidence.
test('VAT of a bill that stays unpaid for six months is repaid, and claimed again with the money', async ({
  server,
}) => {
  const { owner, post, review, journal, explain, working, idOf } = await openBusiness(server);
  const bill = await post('bills', '2025-11-01', [['500', '20']], '2025-12-01');
  const { id: original_evidence_id } = await review(bill.entry, ['standard_20']);
  const original = { original_entry_id: bill.entry, original_evidence_id };
  expect((await working()).exceptions).toMatchObject([
    { code: 'UK_VAT_UNPAID_SUPPLIER_REPAYMENT_REQUIRED', entry_id: bill.entry },
  ]);
  const repaid = await journal('2026-06-01', [
    ['6900', '100', '0'],
    ['1300', '0', '100'],
  ]);
  await explain(repaid, 'adjustment', 'unpaid_supplier_repayment', original);
  await owner.post(`/bills/${bill.id}/payment`, {
    id: randomUUID(),
    payment_date: '2026-06-10',
    amount: '150',
    cash_account_id: idOf('1010'),
    reference: null,
  });
  // 150 of 600 was paid, a quarter, so 25 of the 100 VAT can be claimed again. The journal has the
  // day of the payment.
  const claimed = await journal('2026-06-10', [
    ['1300', '25', '0'],
    ['6900', '0', '25'],
  ]);
  await explain(claimed, 'adjustment', 'unpaid_supplier_reclaim', original);
  const settled = await working();
  expect(settled.exceptions).toEqual([]);
  // Box 4 holds -100 and +25. As box 1 is 0, the -75 turns into 75 to pay in box 5.
  expect(boxesOf(settled).slice(0, 5)).toEqual([0, 0, 0, -75, 75]);
});

// Tries evidence that must be refused, then saves some of the same as drafts. A draft is kept and
// named as an exception, but it puts nothing in the boxes.
test('what is not supported, unfinished or taken back is named and never counted', async ({ server }) => {
  const { owner, post, review, journal, explain, working } = await openBusiness(server);
  const northern = await post('invoices', '2026-04-04', [['100', '20']]);
  const unsure = await post('invoices', '2026-04-05', [['100', '20']]);
  const vat = await journal('2026-04-06', [
    ['1300', '5', '0'],
    ['1010', '0', '5'],
  ]);
  // Hands back the promise of the check, so a call has to be awaited for the check to count. The
  // prefix is added here to keep the calls short.
  const refuse = (work: Promise<unknown>, code: string) =>
    expect(work).rejects.toMatchObject({ code: `UK_VAT_${code}` });

  await refuse(review(northern.entry, ['standard_20'], { territory: 'NI' }), 'NORTHERN_IRELAND_UNSUPPORTED');
  // The invoice shows 20 of VAT, which a zero-rated line cannot have.
  await refuse(review(northern.entry, ['zero_rated']), 'TAX_DIFFERS');
  await refuse(review(northern.entry, ['standard_20'], { tax_point: '2024-12-31' }), 'RULE_NOT_IN_FORCE');
  await refuse(explain(vat, 'exclusion', 'settlement_of_vat_return'), 'EXCLUSION_PROOF_REQUIRED');
  // The same territory that was refused above is accepted as a draft, so unfinished work can be
  // stored without entering the return.
  await review(northern.entry, ['standard_20'], { territory: 'NI', status: 'draft' });
  const path = `/compliance/uk-vat/sources/${unsure.entry}`;
  const { payload } = await review(unsure.entry, ['unknown'], { status: 'draft' });
  // The reason keeps its spaces at both ends, and the unresolved treatment is written into the
  // stored evidence itself.
  expect(payload).toMatchObject({ reason: ' As agreed ', exceptions: ['UK_VAT_TREATMENT_UNRESOLVED'] });
  await explain(vat, 'adjustment', 'unsupported_adjustment', { status: 'draft' });
  const open = await working();
  expect(boxesOf(open)).toEqual([0, 0, 0, 0, 0, 0, 0, 0, 0]);
  expect(codesOf(open)).toEqual([
    'NORTHERN_IRELAND_UNSUPPORTED',
    'TREATMENT_UNRESOLVED',
    'ADJUSTMENT_POLICY_UNSUPPORTED',
  ]);

  // Two people at once: the second sees the first one's evidence before anything is saved.
  await refuse(record(owner, path, payload), 'STALE');
  // One row with the first payload shows that the refused record saved nothing. The null means
  // that no older page follows.
  const { rows, next_revision } = await owner.get(`/compliance/uk-vat/history?stream=source:${unsure.entry}`);
  expect([rows.length, rows[0].payload, next_revision]).toEqual([1, payload, null]);

  // A sale that is taken back in the next quarter counts there, once it is reviewed.
  await review(unsure.entry, ['standard_20'], { status: 'reviewed' });
  const reversal = randomUUID();
  await owner.post(`/invoices/${unsure.id}/reverse`, { id: reversal });
  // The reversal gets the same treatment as the invoice and a tax point in July. The June quarter
  // therefore keeps its 20, and the summer quarter takes it back.
  await review(reversal, ['standard_20'], { tax_point: '2026-07-05' });
  expect(boxesOf(await working()).slice(0, 6)).toEqual([20, 0, 20, 0, 20, 100]);
  expect(boxesOf(await working({ from: '2026-07-01', to: '2026-09-30' })).slice(0, 6)).toEqual([
    -20, 0, -20, 0, 20, -100,
  ]);

  // Two separate gates: the role of the user within a business, and the country of the business
  // itself.
  const accountant = await server.hire(owner, 'accountant');
  await expect(accountant.get('/compliance/uk-vat/profile')).rejects.toMatchObject({ status: 403 });
  const elsewhere = await server.signUp({ country_code: 'PK' });
  await expect(elsewhere.get('/compliance/uk-vat/profile')).rejects.toMatchObject({ code: 'UK_COUNTRY_REQUIRED' });
});

// The VAT on the item is spread evenly over its intervals, ten for a building and five for a
// computer. Each interval is adjusted by the difference between its use and the original use.
// Amounts are in pence and use is in parts per million.
test('a capital item gives back or takes VAT by the change of its use', () => {
  const building = {
    kind: 'land_building',
    cost_minor: '30000000',
    input_vat_minor: '6000000',
    original_use_ppm: '1000000',
  };
  const computer = { kind: 'computer', cost_minor: '5000000', input_vat_minor: '1000000', original_use_ppm: '400000' };
  // The adjustment is read from inside a larger payload, so the item is wrapped here. Without a
  // disposal the field is there but undefined.
  const of = (item: object, interval_number: number, use: string, disposal?: string) =>
    capitalGoodsOf({
      capital_goods: { asset_reference: 'A', ...item, interval_number, interval_use_ppm: use, disposal },
    });
  // 60,000 over ten intervals are 6,000 a year; 10,000 over five are 2,000.
  expect(of(building, 2, '750000')).toBe(-150_000n);
  // Use in interval 9 has not changed, so that one adds nothing. The exempt sale counts as no
  // taxable use for interval 10, the only one left, and takes back its whole 6,000.
  expect(of(building, 9, '1000000', 'exempt')).toBe(-600_000n);
  // Use rose from 40% to 50%, and 10% of 2,000 is 200 in favour of the business.
  expect(of(computer, 3, '500000')).toBe(20_000n);
  // A taxable sale counts as full use for the intervals 4 and 5. Each gives 60% of 2,000, or
  // 1,200, on top of the 200 for interval 3.
  expect(of(computer, 3, '500000', 'taxable')).toBe(20_000n + 2n * 120_000n);
  // The first interval sets the original use and has nothing to be compared with, so it is refused
  // like the one after the last.
  expect(() => of(computer, 1, '500000')).toThrow('Only the intervals 2 to 5');
  expect(() => of(computer, 6, '500000')).toThrow('Only the intervals 2 to 5');
  // One penny less than the 50,000 of the computer above, which is accepted.
  expect(() => of({ ...computer, cost_minor: '4999999' }, 2, '500000')).toThrow('costs too little');
});

// Each declaration adds a revision, and one may correct an earlier one by its number. The VAT due
// on one invoice, 200 on accrual or 144 at the flat rate, shows which scheme rules the quarter.
test('a scheme that was declared from a wrong day and put right leaves no trace, until a quarter was reviewed by it', async ({
  server,
}) => {
  const { owner, post, review, working, report } = await openBusiness(server);
  const { entry } = await post('invoices', '2026-04-10', [['1000', '20']]);
  await review(entry, ['standard_20']);
  const vatDue = async () => boxesOf(await working())[0];
  const path = '/compliance/uk-vat/profile';
  // Builds on the latest payload, so a call names only what changes. The reference to a corrected
  // revision is reset to null, or else a correction would be carried into the next declaration.
  const declare = async (more: object) => {
    const { revision, event } = await owner.get(path);
    const { scheme, ...common } = event.payload;
    return record(owner, path, { ...common, scheme, corrects_revision: null, ...more }, revision);
  };
  const flat = { scheme: 'flat_rate', flat_rate_ppm: '120000', flat_rate_category: 'Other', turnover_basis: 'invoice' };
  // Revision 2. 12% of 1,200 is 144, so the flat rate now rules the April quarter.
  await declare({ ...flat, ...TURNOVER, effective_from: '2026-01-01' });
  expect(await vatDue()).toBe(144);
  // Revision 3 moves the start of revision 2 to July. The quarter returns to 200 as if the flat
  // rate had not been declared for January.
  await declare({ effective_from: '2026-07-01', corrects_revision: 2 });
  expect(await vatDue()).toBe(200);
  // What is declared for an older time rules over no newer scheme.
  await declare({ effective_from: '2025-06-01' });
  await declare({ scheme: 'standard_accrual', effective_from: '2026-02-01' });
  expect(await vatDue()).toBe(200);
  await report();
  // Once the quarter is reported, neither a correction of the scheme that it was worked out by nor
  // a new one that starts inside it is accepted.
  for (const wrong of [{ corrects_revision: 5 }, { effective_from: '2026-04-01' }]) {
    await expect(declare({ ...flat, ...TURNOVER, ...wrong })).rejects.toMatchObject({ code: 'UK_VAT_SCHEME_USED' });
  }
  // Still allowed, as neither the scheme nor its start changes. The refused attempts used up no
  // number, so this is revision 6.
  await declare({ source_reference: 'Folder 8' });
  // Revision 7 begins after the reported quarter, so it can be declared and, in the next call,
  // corrected.
  await declare({ ...flat, ...TURNOVER, effective_from: '2026-07-01' });
  await declare({ effective_from: '2026-10-01', corrects_revision: 7 });
});

// Three journals without a document behind them, each explained by its own policy. The first two
// put VAT in the boxes and the last one must leave them alone.
test('a quarter is finished with import VAT, a fuel scale charge, and VAT that was paid together with PAYE', async ({
  server,
}) => {
  const { journal, explain, working } = await openBusiness(server);
  const entries = [
    [
      'adjustment',
      'import_vat',
      [
        ['1300', '200', '0'],
        ['6900', '30', '0'],
        ['1010', '0', '230'],
      ],
    ],
    [
      'adjustment',
      'fuel_scale_charge',
      [
        ['6300', '25', '0'],
        ['2100', '0', '25'],
      ],
    ],
    [
      'exclusion',
      'settlement_of_vat_return',
      [
        ['2100', '500', '0'],
        ['2110', '300', '0'],
        ['1010', '0', '800'],
      ],
    ],
  ] as const;
  // Posted and explained one after the other, all on the same day inside the quarter.
  for (const [kind, policy, lines] of entries) await explain(await journal('2026-05-07', lines), kind, policy);
  const quarter = await working();
  // The import VAT of 200 is in box 4, and neither it nor the 30 beside it adds to box 7. The fuel
  // charge of 25 is the VAT on 125, which stands in box 6 although the journal shows no price.
  expect([boxesOf(quarter), quarter.exceptions]).toEqual([[25, 0, 25, 200, 175, 125, 0, 0, 0], []]);
});

// The levy has its own liability account and a tax type that is not VAT. Its credit of 10 must not
// appear as a difference between the VAT accounts and the boxes.
test('a levy that is no VAT stays out of the VAT of the books', async ({ server }) => {
  const { owner, idOf, working } = await openBusiness(server);
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2191', name: 'Levy', type: 'Liability' });
  await owner.post('/tax/codes', { code: 'LEVY', name: 'Levy', tax_type: 'other', payable_account_id });
  const lines = [
    { account_id: idOf('6900'), debit: '10', credit: '0' },
    { account_id: payable_account_id, debit: '0', credit: '10' },
  ];
  await owner.post('/journal', { date: '2026-04-10', lines });
  expect((await working()).timing_difference_minor).toEqual({ output: '0', input: '0' });
});

// Follows a purchase with VAT, a dinner whose VAT is not claimed and a train ticket without any,
// then two disposals, and in July the journals for HMRC, wages and accruals. The first quarter
// must not change by what comes in July.
test('VAT on purchases counts as far as it was claimed, and money between the business and HMRC is no supply', async ({
  server,
}) => {
  const books = await openBusiness(server);
  const { owner, review, journal, explain, working, goods, supplier, customer, idOf } = books;
  const purchase = await owner.post('/purchases', {
    supplier_id: supplier,
    purchase_date: '2026-04-10',
    tax_code: 'STDP',
    tax_rate_percent: '20',
    items: [{ product_id: goods, qty: '10', unit_cost: '9.99' }],
  });
  const dinner = { expense_date: '2026-04-11', account_code: '6900', amount: '50', tax_amount: '10', tax_code: 'FUN' };
  const train = { expense_date: '2026-04-12', account_code: '6300', amount: '30' };
  for (const expense of [dinner, train]) await owner.post('/expenses', { payment_method: 'cash', ...expense });
  const entries = async () => (await owner.get('/journal?from=2026-04-01&to=2026-06-30&limit=100')) as Answer[];
  // The date tells the train ticket from the other two entries. The check on the source type also
  // makes sure that no unexpected entry was reviewed along with them.
  for (const { id, source_type, date } of await entries()) {
    await review(id, [date === '2026-04-12' ? 'zero_rated' : 'standard_20'], { supply_nature: 'goods' });
    expect(['purchase', 'expense']).toContain(source_type);
  }
  expect(purchase.total).toBe('119.88');
  const quarter = await working();
  // Box 4 has only the 19.98 of the purchase, not the 10 of the dinner. Box 7 has the prices
  // without VAT: 99.90 + 50 + 30 = 179.90.
  expect([boxesOf(quarter), quarter.exceptions]).toEqual([[0, 0, 0, 19.98, 19.98, 0, 179.9, 0, 0], []]);
  expect(quarter.timing_difference_minor).toEqual({ output: '0', input: '0' });

  // A car on whose price no VAT was claimed is sold exempt; what is thrown away is no sale.
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const oldBank = { code: '1018', name: 'Old bank', type: 'Asset', parent_id: idOf('1010') };
  const { id: proceeds_account_id } = await owner.post('/accounts', oldBank);
  // Two equal cars, one sold for 500 and one given up for nothing. The answers keep the order of
  // the list, so the first entry is the sale.
  const disposed = await Promise.all(
    ['500', '0'].map(async (proceeds) => {
      const terms = { name: 'Car', purchase_date: '2025-06-01', cost: '900', useful_life_months: 60 };
      const { id } = await owner.post('/fixed-assets', terms);
      const disposal = { disposal_date: '2026-04-20', proceeds, proceeds_account_id };
      return (await owner.post(`/fixed-assets/${id}/dispose`, disposal)).entry_id;
    }),
  );
  // The sale stays one when that account is closed.
  await owner.put(`/accounts/${proceeds_account_id}`, { ...oldBank, active: false });
  // Only the sale asks for evidence. The list would be longer if the disposal without proceeds
  // counted as a supply.
  expect((await working()).exceptions).toMatchObject([
    { code: 'UK_VAT_SOURCE_EVIDENCE_REQUIRED', entry_id: disposed[0] },
  ]);
  // The disposal was posted without VAT, so a standard-rated sale does not agree with it.
  await expect(review(disposed[0], ['standard_20'])).rejects.toMatchObject({ code: 'UK_VAT_TAX_DIFFERS' });
  await review(disposed[0], ['exempt'], { supply_nature: 'goods' });
  const whole = await working();
  expect([boxesOf(whole).slice(5, 7), whole.exceptions]).toEqual([[500, 179.9], []]);

  // HMRC pays it back, and a customer pays ahead.
  const refund = await journal('2026-07-02', [
    ['1010', '19.98', '0'],
    ['1300', '0', '19.98'],
  ]);
  await owner.post('/payments', {
    id: randomUUID(),
    party_id: customer,
    direction: 'receipt',
    payment_date: '2026-07-03',
    amount: '60',
    cash_account_id: idOf('1010'),
    accounting_treatment: 'advance',
  });
  const july = { from: '2026-07-01', to: '2026-07-31' };
  expect(codesOf(await working(july))).toEqual([
    'NON_DOCUMENT_SOURCE_REVIEW_REQUIRED',
    'DEPOSIT_TAX_POINT_UNSUPPORTED',
  ]);
  // The 19.98 is a credit on the VAT account but no change of what was bought. Excluded as a
  // settlement, it stays out of the ledger figures that are checked further down.
  await explain(refund, 'exclusion', 'settlement_of_vat_return');
  const wages = await journal('2026-07-04', [
    ['6100', '900', '0'],
    ['2110', '0', '100'],
    ['1010', '0', '800'],
  ]);
  // The policy has to fit the accounts that the entry touches; the same entry is accepted as wages
  // right after.
  await expect(explain(wages, 'exclusion', 'depreciation')).rejects.toMatchObject({ status: 422 });
  await explain(wages, 'exclusion', 'wages');
  // Production had counted some of them already.
  await owner.post('/accounts', { code: '2210', name: 'Production Wages Payable', type: 'Liability' });
  const account_id = (await owner.get('/accounts')).find(({ code }: Answer) => code === '2210').id;
  const lines = [
    { account_id, debit: '300' },
    { account_id: idOf('6100'), credit: '300' },
  ];
  const { id: counted } = await owner.post('/journal', { date: '2026-07-04', lines });
  // Moves 300 from wages to a wages liability without any money. It is still accepted under the
  // policy for wages.
  await explain(counted, 'exclusion', 'wages');
  const accrual = await journal('2026-07-04', [
    ['6900', '150', '0'],
    ['2200', '0', '150'],
  ]);
  await explain(accrual, 'exclusion', 'accrual_or_prepayment');
  // An asset that was taken out of the business may have been a supply.
  const givenAway = await journal('2026-07-04', [
    ['6900', '150', '0'],
    ['1500', '0', '150'],
  ]);
  // Differs from the accrual before it only in the account that is credited, 1500 in place of
  // 2200. That is enough for the exclusion to be refused.
  await expect(explain(givenAway, 'exclusion', 'accrual_or_prepayment')).rejects.toMatchObject(IS_SUPPLY);
  await owner.post(`/journal/${givenAway}/reverse`, {});
  const next = await working(july);
  expect(codesOf(next)).toEqual(['DEPOSIT_TAX_POINT_UNSUPPORTED']);
  // After the exclusions and the reversal nothing in July counts as VAT of a supply, on either
  // side.
  expect(next.accounting.ledger).toEqual({ outputTaxMinor: '0', inputTaxMinor: '0' });

  // Another scheme from July on leaves the quarter before it as it was.
  const { revision, event } = await owner.get('/compliance/uk-vat/profile');
  const cash = { ...event.payload, scheme: 'cash', effective_from: '2026-07-01', ...TURNOVER };
  await record(owner, '/compliance/uk-vat/profile', cash, revision);
  // Equal digests mean that the earlier quarter is the same in everything that the digest covers,
  // although a new scheme was declared.
  expect((await working()).working_digest).toBe(whole.working_digest);
  // A period with 1 July inside it would mix two schemes, so it is named as an exception.
  expect(codesOf(await working({ from: '2026-06-01', to: '2026-08-31' }))).toContain('SCHEME_CHANGES_IN_PERIOD');
});

// Each case posts a journal, checks how many of its lines want a treatment, and reviews them. The
// boxes are compared once at the end with the sums of the two last columns.
test('ordinary journals can be reviewed, whatever they are', async ({ server }) => {
  const { owner, review, explain, working } = await openBusiness(server);
  for (const [code, name, type] of [
    ['2400', 'Corporation Tax Payable', 'Liability'],
    ['2500', 'Van loan', 'Liability'],
    ['2600', "Director's loan", 'Liability'],
    ['6360', 'Loan interest', 'Expense'],
    ['6950', 'Corporation Tax', 'Expense'],
  ]) {
    await owner.post('/accounts', { code, name, type });
  }
  const accounts = await owner.get('/accounts');
  // A line may leave out its credit, which is then 0. The code of an account must exist, or
  // looking up its id throws.
  const write = async (lines: Answer) => {
    const rows = lines.map(([code, debit, credit = '0']: string[]) => ({
      account_id: accounts.find((one: Answer) => one.code === code).id,
      debit,
      credit,
    }));
    return (await owner.post('/journal', { date: '2026-06-01', lines: rows })).id;
  };
  // Of each, what its lines without money are. Box 4 and 7: what they add.
  const cases: readonly (readonly [what: string, lines: Answer, treatments: string[], box4: number, box7: number])[] = [
    [
      'Corporation Tax',
      [
        ['6950', '1900'],
        ['2400', '0', '1900'],
      ],
      ['outside_scope'],
      0,
      0,
    ],
    [
      'a loan paid back with interest',
      [
        ['2500', '90'],
        ['6360', '10'],
        ['1010', '0', '100'],
      ],
      ['exempt'],
      0,
      10,
    ],
    [
      'interest added to a loan',
      [
        ['6360', '5'],
        ['2500', '0', '5'],
      ],
      ['exempt'],
      0,
      5,
    ],
    [
      'a used van for cash',
      [
        ['1500', '600'],
        ['1010', '0', '600'],
      ],
      ['zero_rated'],
      0,
      600,
    ],
    [
      'a van on hire purchase, its VAT not claimed',
      [
        ['1500', '1200'],
        ['2500', '0', '1200'],
      ],
      ['standard_20'],
      0,
      1200,
    ],
    [
      "a salary on the director's loan",
      [
        ['6100', '300'],
        ['2600', '0', '300'],
      ],
      ['outside_scope'],
      0,
      0,
    ],
    [
      'VAT paid with a penalty',
      [
        ['2100', '80'],
        ['6900', '5'],
        ['1010', '0', '85'],
      ],
      ['outside_scope'],
      0,
      0,
    ],
    [
      'paper with its VAT',
      [
        ['6900', '100'],
        ['1300', '20'],
        ['1010', '0', '120'],
      ],
      ['standard_20'],
      20,
      100,
    ],
    [
      'an old desk sold less a fee',
      [
        ['1010', '47'],
        ['6350', '3'],
        ['1500', '0', '50'],
      ],
      ['exempt', 'exempt'],
      0,
      3,
    ],
  ];
  for (const [what, lines, treatments] of cases) {
    const entry = await write(lines);
    const { line_keys } = await owner.get(`/compliance/uk-vat/sources/${entry}`);
    // Money, loans and tax accounts want no treatment, so the loan paid back with interest has
    // three lines but one key. The description is compared as well, so that a failure names its
    // case.
    expect([what, line_keys.length]).toEqual([what, treatments.length]);
    await review(entry, treatments);
  }
  // A dividend owed to the director moves only equity and a debt. It is excluded as a whole and
  // has no share in the sums.
  const dividend = await write([
    ['3100', '50'],
    ['2600', '0', '50'],
  ]);
  await explain(dividend, 'exclusion', 'movement_of_debts_and_equity');
  const quarter = await working();
  const total = (column: 3 | 4) => cases.reduce((sum, one) => sum + one[column], 0);
  // Box 4 has the 20 of the paper. Box 6 has the desk at its full 50, not the 47 received, with
  // the fee of 3 in box 7. Box 7 comes to 10 + 5 + 600 + 1,200 + 100 + 3 = 1,918.
  expect([quarter.exceptions, boxesOf(quarter)]).toEqual([[], [0, 0, 0, total(3), 20, 50, total(4), 0, 0]]);
  expect(quarter.timing_difference_minor).toEqual({ output: '0', input: '0' });
});

// On a purchase the VAT may be less than 20% of the price, and what is on the receipt counts. On a
// sale it has to agree with the treatment.
test('a receipt with goods of several rates counts with the VAT that is on it; a wrong invoice leaves no quarter open', async ({
  server,
}) => {
  const { owner, post, review, working } = await openBusiness(server);
  const terms = { tax_code: 'STDP', account_code: '6900', payment_method: 'cash' };
  // Some of it was food; of the car lease half the VAT is claimed.
  for (const [amount, tax_amount] of [
    ['50', '4'],
    ['110', '10'],
  ]) {
    await owner.post('/expenses', { ...terms, expense_date: '2026-06-03', amount, tax_amount });
  }
  for (const { entry_id } of (await working()).exceptions) await review(entry_id, ['standard_20']);
  const wrong = await post('invoices', '2026-06-10', [['100', '10']]);
  // The invoice was posted at 10%, so it has 10 of VAT where the standard rate asks for 20.
  await expect(review(wrong.entry, ['standard_20'])).rejects.toMatchObject({ code: 'UK_VAT_TAX_DIFFERS' });
  expect(codesOf(await working())).toEqual(['SOURCE_EVIDENCE_REQUIRED']);
  // Once reversed, neither the invoice nor its reversal needs evidence, and both quarters close
  // without them.
  await owner.post(`/invoices/${wrong.id}/reverse`, { id: randomUUID() });
  const quarters = [await working(), await working({ from: '2026-07-01', to: '2026-09-30' })];
  // Box 4 is 4 + 10 = 14, not 20% of the 160 in box 7.
  expect(quarters.map((quarter) => [quarter.exceptions, boxesOf(quarter)[3], boxesOf(quarter)[6]])).toEqual([
    [[], 14, 160],
    [[], 0, 0],
  ]);
});

// A discount that does not divide evenly makes the VAT of a part differ by a penny from 20% of its
// price. The review has to accept such a part.
test('what comes back of a sale in parts can be reviewed, though each part has its own rounding', async ({
  server,
}) => {
  const { owner, review, working, goods, customer } = await openBusiness(server);
  const items = [{ product_id: goods, qty: '10', unit_price: '7.07' }];
  const sold = { sale_date: '2026-05-02', customer_id: customer, items, discount: '33.23' };
  const { id: sale_id } = await owner.post('/sales', sold);
  // Two returns and not one, so that the second carries the rounding of the first: 20% of 3.76 is
  // 0.75, but 0.74 is left for it.
  for (const qty of ['5', '1']) {
    await owner.post('/returns', { sale_id, return_date: '2026-05-03', items: [{ product_id: goods, qty }] });
  }
  for (const { entry_id } of (await working()).exceptions) {
    await review(entry_id, ['standard_20'], { supply_nature: 'goods' });
  }
  // 37.47 were sold with 7.49 of VAT; 18.73 and 3.76 came back, the latter with 0.74.
  const whole = await working();
  // 37.47 - 18.73 - 3.76 = 14.98 in box 6, and 7.49 less 3.75 and 0.74 leaves 3.00 in box 1.
  expect([boxesOf(whole).slice(0, 6), whole.exceptions]).toEqual([[3, 0, 3, 0, 3, 14.98], []]);
});

// Here the discount lowers the price but not the VAT, so the two are not in the proportion of 20%.
// The treatment is accepted all the same, for the sale and for the return.
test('an order whose tax was worked out before its discount counts with the VAT and the price on its invoice', async ({
  server,
}) => {
  const { owner, review, working, goods, customer } = await openBusiness(server);
  const line = { product_id: goods, ordered_qty: '10', unit_price: '20', tax_percent: '20' };
  const order = await owner.post('/customer-pos', { customer_id: customer, discount: '20', items: [line] });
  const path = `/customer-pos/${order.id}`;
  await owner.post(`${path}/deliver`, { items: [{ product_id: goods, qty: '10' }] });
  // The invoice refers to the line of the order, while the delivery before it names the product.
  const items = [{ line_id: order.items[0].id, qty: '10' }];
  const { id: sale_id } = await owner.post(`${path}/invoice`, { payment_method: 'Credit', items });
  await owner.post('/returns', { sale_id, items: [{ product_id: goods, qty: '1' }] });
  // No dates are sent with the invoice and the return, and their entries are found in the summer
  // quarter.
  const summer = { from: '2026-07-01', to: '2026-09-30' };
  for (const { entry_id } of (await working(summer)).exceptions) {
    await review(entry_id, ['standard_20'], { supply_nature: 'goods' });
  }
  // 200 less 20, with the VAT on 200; one lamp of ten came back.
  const whole = await working(summer);
  // The sale has 40 of VAT on 180. A tenth of it comes back, 4 and 18, which leaves 36 and 162;
  // 20% of 162 would be only 32.40.
  expect([boxesOf(whole).slice(0, 6), whole.exceptions]).toEqual([[36, 0, 36, 0, 36, 162], []]);
});
