// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { buildStatementDocument } from '../../../public/services/papers/statement-document.ts';
import {
  minorToMajor,
  type NotesChecklist,
  type PeriodStatements,
  type StatementNote,
  type StatementsPackage,
} from '../../../public/services/papers/statement-package.ts';

/**
 * The id doubles as the name, and the code is the same for all accounts, so rows are found by
 * labels such as "1000 Cash".
 */
const account = (account_id: string, amount: string) => ({ account_id, code: '1000', name: account_id, amount });
/**
 * Only the dates and the assets vary; the totals are fixed and not summed from the assets. The
 * balance sheet and the profit and loss hold decimal text, while equity changes and cash flow hold
 * minor units, so 7000 there is the 70.00 here.
 */
const period = (from: string, to: string, assets: PeriodStatements['balance_sheet']['assets']): PeriodStatements => ({
  from,
  to,
  balance_sheet: {
    assets,
    liabilities: [],
    equity: [],
    total_assets: '70.00',
    total_liabilities: '0.00',
    retained_for_period: '70.00',
    total_equity: '70.00',
  },
  profit_and_loss: { income: [], expenses: [], total_income: '70.00', total_expense: '0.00', net_profit: '70.00' },
  equity_changes: { opening_minor: '0', net_profit_minor: '7000', direct_movement_minor: '-5', closing_minor: '6995' },
  cash_flow: {
    opening_minor: '0',
    net_change_minor: '7000',
    closing_minor: '7000',
    operating: { inflowMinor: '22000', outflowMinor: '15000' },
    investing: { inflowMinor: '0', outflowMinor: '0' },
    financing: { inflowMinor: '0', outflowMinor: '0' },
  },
});
/**
 * A note is missing unless the change says otherwise.
 */
const note = (key: string, change: Partial<StatementNote> = {}): StatementNote => ({
  key,
  title: `About ${key}`,
  paragraphs: '8.1',
  state: 'missing',
  ...change,
});
/**
 * Cash exists only in this period and Van only in the earlier one. Empty is zero in both, once
 * written as -0.00.
 */
const current = period('2026-01-01', '2026-12-31', [account('Cash', '70.00'), account('Empty', '0.00')]);
const earlier = period('2025-01-01', '2025-12-31', [account('Van', '9.00'), account('Empty', '-0.00')]);
const statements: StatementsPackage = { review_digest: 'd1', currency: 'PKR', minor_exponent: 2, current };
/**
 * The digest and the period match those of the statements, without which nothing is built. Notes
 * are numbered by their place in the list: basis is 1, cash is 2, more is 3.
 */
const notes: NotesChecklist = {
  review_digest: 'd1',
  period: current,
  ready_for_review: false,
  issues: ['No policy'],
  standard: { name: 'IFRS for SMEs', issuer: 'IASB', confirmation: 'Confirmed by the accountant.' },
  notes: [
    note('basis', { issues: ['Too short'] }),
    note('cash', { state: 'generated', content: { text: 'Cash in hand.', accounts: ['Cash'] } }),
    note('more', {
      state: 'entered',
      entry: { body: '<b>Ours</b>' },
      content: { text: '', accounts: ['Cash', 'Van'] },
    }),
  ],
};

/**
 * Gives undefined for an absent element, so a test can tell "not there" from "there but empty".
 */
const textOf = (element: Element | null | undefined) => element?.textContent?.replace(/\s+/g, ' ').trim();
/**
 * Builds the document from the good fixtures with a few fields replaced. The changes are shallow,
 * so a replaced notes list stands in for the whole list.
 */
function build(change: Partial<StatementsPackage> = {}, checklist: Partial<NotesChecklist> = {}) {
  const article = buildStatementDocument(document, {
    statements: { ...statements, ...change },
    notes: { ...notes, ...checklist },
    printedAt: '2026-12-19T16:03:20Z',
  });
  const rows = [...article.querySelectorAll('tr')].map((row) => [...row.cells].map(textOf));
  // Searches the rows of all tables in the article and gives the first whose first cell is exactly
  // the label.
  const rowOf = (label: string) => rows.find(([first]) => first === label);
  return { article, rowOf, text: (selector: string) => textOf(article.querySelector(selector)) };
}

test('accounts stand beside the earlier period, and point to the first note that explains them', () => {
  const { rowOf } = build({ comparative: earlier });
  // Notes 2 and 3 both list Cash, and the row points to 2, the first. The earlier period has no
  // such account, which counts as 0.00.
  expect(rowOf('1000 Cash')).toEqual(['1000 Cash', '2', '70.00', '0.00']);
  expect(rowOf('1000 Van')).toEqual(['1000 Van', '3', '0.00', '9.00']);
  // Zero in both periods leaves the account out, and -0.00 counts as zero.
  expect(rowOf('1000 Empty')).toBeUndefined();
  // The slice skips the label and the note number. An outflow of 15000 minor units is shown as
  // -150.00.
  expect(rowOf('Operating activities: paid')?.slice(2)).toEqual(['-150.00', '-150.00']);
  // Negating an outflow of zero must not print -0.00.
  expect(rowOf('Investing activities: paid')?.[2]).toBe('0.00');
  const alone = build();
  // With no earlier period its column is blank, since 0.00 would claim a figure that nobody gave.
  expect(alone.rowOf('1000 Cash')).toEqual(['1000 Cash', '2', '70.00', '']);
  expect(alone.text('.statement-document__cover')).toContain('for no earlier period. Amounts in PKR.');
});

test('a draft says so on every sheet, and what it lacks', () => {
  const draft = build();
  expect(draft.text('.statement-document__watermark')).toBe('DRAFT — not ready for review');
  // The printing time is cut to the minute: 16:03:20 becomes 16:03.
  expect(draft.text('footer')).toBe('Statements digest d1 · Printed 2026-12-19 16:03 UTC · DRAFT');
  // The missing note is listed first, then the general issues, then the issues of single notes,
  // which carry the number and title of their note.
  expect(draft.text('.statement-document__cover')).toMatch(
    /Notes still to be written ?1\. About basis ?Problems to resolve ?No policy ?1\. About basis: Too short/,
  );
  // Written by people, and never markup.
  expect(draft.text('.statement-document__written')).toBe('<b>Ours</b>');

  // The flag alone decides here: the checklist still holds its issues and a missing note, yet the
  // cover no longer speaks of problems.
  const ready = build({}, { ready_for_review: true });
  expect(ready.article.dataset.ready).toBe('true');
  expect(ready.text('.statement-document__watermark')).toBeUndefined();
  expect(ready.text('footer')).toMatch(/Ready for review, not approved$/);
  expect(ready.text('.statement-document__cover')).not.toContain('Problems');
});

test('a wide schedule is turned on its side', () => {
  // Takes the first fields of a list to make a schedule of that width, with two lines. The second
  // line has null for a_b, to show how a gap is printed.
  const schedule = (count: number) => {
    const fields = ['class', 'additions', 'cost_closing', 'a_b', 'c', 'd', 'e'].slice(0, count);
    const line = Object.fromEntries(fields.map((key) => [key, key === 'class' ? 'Vans' : '(5.00)']));
    const one = note('assets', { state: 'generated', content: { text: '', lines: [line, { ...line, a_b: null }] } });
    const { article } = build({}, { notes: [one] });
    return [...article.querySelectorAll('.statement-document__schedule tr')].map((row) => textOf(row));
  };
  // Four columns stay upright, with one row for each line. The key cost_closing has a wording of
  // its own, a_b just loses its underscore, and null becomes a dash.
  expect(schedule(4)).toEqual(['ClassAdditionsCost at enda b', 'Vans(5.00)(5.00)(5.00)', 'Vans(5.00)(5.00)—']);
  // With seven, each field becomes a row and each line a column, so the header cell "Class" is
  // followed by both vans.
  expect(schedule(7).slice(0, 4)).toEqual([
    'ClassVansVans',
    'Additions(5.00)(5.00)',
    'Cost at end(5.00)(5.00)',
    'a b(5.00)—',
  ]);
});

// The first case has digest d2 against d1; the second ends in June while the statements run to
// December.
test.each([
  ['The books changed between reading', { review_digest: 'd2' }],
  ['for different periods', { period: { from: '2026-01-01', to: '2026-06-30' } }],
])('sources that don’t belong together are refused: %s', (refusal, checklist) => {
  expect(() => build({}, checklist)).toThrow(refusal);
});

test('minor units become decimal text', () => {
  // Short amounts are padded with zeros up to the exponent, so 5 with two places is 0.05 and 7
  // with three is 0.007. With no places there is no decimal point, and minus zero loses its sign.
  const cases = [
    ['-12345', 2],
    ['5', 2],
    ['-0', 2],
    ['7', 3],
    ['12', 0],
  ] as const;
  expect(cases.map(([minor, exponent]) => minorToMajor(minor, exponent))).toEqual([
    ...['-123.45', '0.05', '0.00', '0.007', '12'],
  ]);
  // Minor units must be whole, so a fraction is refused and not rounded.
  expect(() => minorToMajor('12.5', 2)).toThrow('A statement amount is unavailable.');
  expect(() => minorToMajor('12', 5)).toThrow('The currency’s minor unit is unavailable.');
});
