// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { Fields } from '../../../public/services/answers/answer-reading.ts';
import { showJournal } from '../../../public/services/uk/vat-journals.ts';
import { penceOf, poundsOf, ppmOf, profileForm } from '../../../public/services/uk/vat-profile.ts';
import { workingForm } from '../../../public/services/uk/vat-working.ts';
import { openView } from './open-vat-view.ts';

/**
 * The closing journal test sends this same digest in upper case and expects the journal to be
 * reported as unverifiable, so the lower case here matters.
 */
const DIGEST = 'a'.repeat(64);
/**
 * The number is padded to twelve digits, so ID(7) ends in 000000000007 and the whole keeps the
 * shape of a UUID.
 */
const ID = (last: number) => `00000000-0000-4000-8000-${String(last).padStart(12, '0')}`;

// A null in the second column means the text must be refused. Commas pass where they group
// thousands, so "85,000" becomes 8500000 pence, while "2,50" is refused and not read as 2.50 or
// 250. A third decimal is refused too, never rounded, and spaces around the amount are ignored.
test.each([
  ['2.5', '250'],
  ['85,000', '8500000'],
  [' 1,234,567.89 ', '123456789'],
  ['0', '0'],
  ['2,50', null],
  ['1.234', null],
  ['12345678901234', null],
  ['-1', null],
  ['', null],
])('pounds typed as "%s"', (typed, pence) => {
  if (pence === null) expect(() => penceOf(typed)).toThrow('Enter the expected turnover in pounds');
  else expect(penceOf(typed)).toBe(pence);
});

test('pence are shown as they are typed, and a flat rate has at most one decimal', () => {
  // Pence are padded to two decimals, so 7 reads 0.07. An amount that is not there gives an empty
  // field, not 0.00.
  expect([poundsOf('250'), poundsOf('7'), poundsOf(undefined)]).toEqual(['2.50', '0.07', '']);
  // One percent is 10,000 parts per million, so 14.5 becomes 145000. The results are strings, as
  // pence are.
  expect([ppmOf('14.5'), ppmOf('9'), ppmOf('0')]).toEqual(['145000', '90000', '0']);
  for (const typed of ['14.55', '100', '14,5']) expect(() => ppmOf(typed)).toThrow('Enter the flat rate');
});

test('a profile sends the terms of its own scheme alone', () => {
  const { view, control, enter, sends } = openView();
  profileForm(view);
  // The label is found even while it is hidden; the hiding sits on the element around the control.
  expect(control('Expected taxable turnover, next 12 months (GBP)').parentElement?.hidden).toBe(true);
  enter('VAT accounting scheme', 'annual');
  // Choosing the scheme also moves the filing frequency, here to annual and further down back to
  // quarterly, without anyone touching that control.
  expect(control('VAT filing frequency').value).toBe('annual');
  enter('Expected taxable turnover, next 12 months (GBP)', '85,000');
  enter('Estimated VAT for the year (GBP), from last year’s return or HMRC', '9000');
  control('Reviewed: partial exemption does not apply').checked = true;
  expect(sends()).toMatchObject({
    scheme: 'annual',
    effective_to: null,
    partial_exemption: false,
    expected_taxable_turnover_minor: '8500000',
    annual_estimated_liability_minor: '900000',
  });
  // Turnover and estimate were typed above and are not cleared by hand. Going back to the standard
  // scheme must still leave them out of what is sent, or terms of another scheme would reach the
  // server.
  enter('VAT accounting scheme', 'standard_accrual');
  expect(control('VAT filing frequency').value).toBe('quarterly');
  // Key names are matched, not values, so an excluded field may not be sent even as null.
  expect(Object.keys(sends()).join()).not.toMatch(/turnover|annual|flat/);
});

/**
 * The figures agree with each other: box 3 is 20000 + 0, and box 5 is 20000 - 21250 = -1250, hence
 * "to reclaim". The drilldown holds positions in the list of sources, so box 1 points at source 0.
 * Change one part and the others must follow, or the working counts as incomplete.
 */
const WORKING = {
  currency: 'GBP',
  filing_ready: false,
  direction: 'to reclaim',
  working_digest: DIGEST,
  boxes_minor: Object.fromEntries(
    [20000, 0, 20000, 21250, -1250, 100000, 90000, 0, 0].map((n, i) => [`box${i + 1}`, String(n)]),
  ),
  exceptions: [] as Fields[],
  sources: [
    { entry_id: ID(1), treatment: 'standard_20', tax_point: '2026-05-02', net_minor: '100000', tax_minor: '20000' },
  ],
  drilldown: Object.fromEntries(Array.from({ length: 9 }, (_, i) => [`box${i + 1}`, i === 0 ? [0] : []])),
  coverage: [{ entry_id: ID(1) }, { entry_id: ID(2) }],
  accounting: { ledger: { outputTaxMinor: '20000', inputTaxMinor: '21250' } },
  timing_difference_minor: { output: '0', input: '0' },
};

/**
 * Submits the form and waits until something has been announced. Both a shown working and a failed
 * one announce a sentence, so the helper serves the good and the bad cases alike.
 */
async function prepare(working: object) {
  const opened = openView({ '/compliance/uk-vat/working': working });
  workingForm(opened.view, { from: '2026-04-01', to: '2026-06-30' });
  // Dispatching the event by hand runs the submit handler without a button, and being cancelable
  // lets that handler stop the page from navigating.
  document.querySelector('form')?.dispatchEvent(new Event('submit', { cancelable: true }));
  await vi.waitFor(() => expect(opened.said).not.toEqual([]));
  return opened;
}

test('a working opens each box into its sources, and is reviewed only without exceptions', async () => {
  const whole = await prepare(WORKING);
  // The label and the amount sit in separate elements, so their texts join without a space. The
  // minus sign stays although the label already says "to reclaim".
  expect(document.querySelector('[data-vat-box="box5"]')?.textContent).toBe('5 · Net VAT to reclaimGBP -12.50');
  whole.press(`Review source ${ID(1)}`);
  expect(whole.view.showSource).toHaveBeenCalledWith(ID(1), []);
  // The review carries the digest of the working that was shown, which ties it to those exact
  // figures and dates.
  expect(whole.sends()).toMatchObject({ from: '2026-04-01', to: '2026-06-30', working_digest: DIGEST });

  const code = 'UK_VAT_JOURNAL_EVIDENCE_REQUIRED';
  // One exception is enough to take the review form away. Its code is shown with spaces for
  // underscores, and its entry gets a button that opens the journal evidence instead of the
  // source.
  const open = await prepare({ ...WORKING, exceptions: [{ code, accounting_date: '2026-06-30', entry_id: ID(2) }] });
  expect(open.text()).toContain(`UK VAT JOURNAL EVIDENCE REQUIRED · 2026-06-30 · journal ${ID(2)}`);
  expect(open.text()).not.toContain('Record period review');
  open.press(`Review journal evidence ${ID(2)}`);
  expect(open.view.showJournal).toHaveBeenCalledWith(ID(2));
});

// Each row replaces whole top-level parts of a good working. In the last one the drilldown of box
// 1 still points at source 0 while the list is empty. In the first, box 7 is the number 90000
// instead of the string, which is refused because amounts must arrive as exact text.
test.each<[string, object, string]>([
  [
    'an amount that is a number',
    { boxes_minor: { ...WORKING.boxes_minor, box7: 90000 } },
    'The exact GBP source amount',
  ],
  ['a box too many', { boxes_minor: { ...WORKING.boxes_minor, box10: '0' } }, 'The server working is incomplete'],
  ['another currency', { currency: 'EUR' }, 'The server working is incomplete'],
  ['a source that is missing', { sources: [] }, 'The server working is incomplete'],
])('a working shows nothing at all with %s', async (_case, change, reason) => {
  const { text, said } = await prepare({ ...WORKING, ...change });
  expect(text()).toContain(`VAT working unavailable. ${reason}`);
  // One bad part withholds the complete table, so nobody reads the remaining boxes as if they were
  // sound.
  expect(document.querySelector('table')).toBeNull();
  expect(said).toEqual(['VAT working unavailable. No zero balances have been substituted.']);
});

const journalPath = `/compliance/uk-vat/journals/${ID(5)}`;
/**
 * The list of adjustment policies decides what can be reviewed. A policy outside it, such as the
 * one in the closing test, can only be kept as a draft.
 */
const JOURNAL = {
  entry: {
    id: ID(5),
    entry_date: '2026-06-30',
    reversal_of: null,
    lines: [{ account_id: 'input', debit_minor: '2000', credit_minor: '0' }],
  },
  exclusion_policies: [],
  adjustment_policies: ['partial_exemption', 'reverse_charge', 'bad_debt_relief', 'capital_goods_adjustment'],
  revision: 2,
  source_digest: DIGEST,
  currency_verified: true,
  reversed: false,
  filing_ready: false,
  external_submission_performed: false,
};
/**
 * The three original fields must match the supply below: its entry ID(7), its evidence ID(8) and
 * its line "line-1". Change them together.
 */
const KEPT = {
  source_kind: 'adjustment',
  policy: 'reverse_charge',
  status: 'reviewed',
  reason: 'Import of services',
  original_entry_id: ID(7),
  original_evidence_id: ID(8),
  original_line_key: 'line-1',
  replacement_rate_review_id: ID(9),
};
const SUPPLY = {
  event: { entry_id: ID(7) },
  evidence: {
    id: ID(8),
    payload: {
      status: 'reviewed',
      lines: [
        { line_key: 'line-1', treatment: 'reverse_charge', net_minor: '10000', tax_minor: '2000', side: 'input' },
      ],
    },
  },
};

test('evidence of a journal keeps its original supply, also while that cannot be read', async () => {
  // No answer is given here for the source of ID(7), so reading the original supply fails while
  // the journal itself opens.
  const answers = { [journalPath]: { ...JOURNAL, evidence: { payload: KEPT } }, '/journal': [{ id: ID(7) }] };
  const lost = openView(answers);
  await showJournal(lost.view, ID(5));
  expect(lost.said).toEqual(['Original supply evidence is unresolved. Your journal draft is retained.']);
  // All kept fields are still sent, the original ids included. Dropping them because one read
  // failed would cut the evidence from its supply at the next save.
  expect(lost.sends()).toMatchObject(KEPT);

  const read = openView({ ...answers, [`/compliance/uk-vat/sources/${ID(7)}`]: SUPPLY });
  await showJournal(read.view, ID(5));
  // The line’s tax of 2000 pence reads GBP 20.00, which shows that the supply was really loaded
  // this time.
  expect(read.text()).toContain('Original VAT GBP 20.00');
  expect(read.sends()).toMatchObject(KEPT);
  // Partial exemption has no original supply, so the ids that were loaded a moment ago must vanish
  // from the request.
  read.enter('Journal evidence policy', 'partial_exemption');
  expect(Object.keys(read.sends()).join()).not.toMatch(/original|replacement/);
  // Bad debt relief does need one. With the journal emptied the form throws on sending instead of
  // posting evidence without its supply.
  read.enter('Journal evidence policy', 'bad_debt_relief');
  read.enter('Original supply journal', '');
  expect(read.sends).toThrow('Load the original reviewed sale or invoice');
});

test('a journal that cannot be reviewed is kept as a draft', async () => {
  const policy = 'unpaid_supplier_repayment';
  // The stored status is "reviewed", yet the policy is not in the journal’s list, so the form must
  // open as a draft and mark the option accordingly.
  const evidence = { payload: { ...KEPT, policy, source_kind: 'adjustment' } };
  const { view, control } = openView({ [journalPath]: { ...JOURNAL, evidence }, '/journal': [] });
  await showJournal(view, ID(5));
  const chosen = control('Journal evidence policy') as unknown as HTMLSelectElement;
  expect(chosen.selectedOptions[0]?.textContent).toBe('unpaid supplier repayment — draft only');
  expect(control('Journal evidence state').value).toBe('draft');

  // The digest keeps its length and letters and changes only in case.
  const unverified = openView({ [journalPath]: { ...JOURNAL, source_digest: DIGEST.toUpperCase() } });
  await showJournal(unverified.view, ID(5));
  expect(unverified.text()).toContain('The original journal evidence cannot be verified.');
});
