/*
 * Checks the cash flow statement, which sorts the cash moved by each journal into Operating,
 * Investing and Financing. The band comes from the accounts on the other side of the journal,
 * found by cashFlowBand. Receivables and payables have no band of their own, so a payment that
 * settles them takes its purpose from the documents listed in flowSources. If the purpose can't be
 * proven, the statement is refused with an error; in review mode the journals in question are
 * returned instead. Amounts are whole minor units throughout.
 */
import { describe, expect, test } from 'vitest';
import { type CashFlowOptions, type CashFlowRow, cashFlowFromRows } from '../../public/shared/cash-flow.ts';
import { cashFlowBand } from '../../public/shared/cash-flow-band.ts';
import { fakePlatform } from '../fakes/platform.ts';

const ACCOUNTS = {
  cash: { code: '1000', name: 'Cash in Hand', type: 'Asset' },
  bank: { code: '1010', name: 'Bank Account', type: 'Asset' },
  receivable: { code: '1100', name: 'Accounts Receivable', type: 'Asset' },
  equipment: { code: '1500', name: 'Equipment', type: 'Asset' },
  tax: { code: '2100', name: 'Sales tax payable', type: 'Liability' },
  loan: { code: '2500', name: 'Bank loan', type: 'Liability' },
  sales: { code: '4000', name: 'Sales Revenue', type: 'Income' },
  rent: { code: '6000', name: 'Rent', type: 'Expense' },
};

type Amounts = Partial<Record<keyof typeof ACCOUNTS, number>>;

/** The lines of one journal: debits above zero, credits below. */
function journal(entryId: string, amounts: Amounts, more: Partial<CashFlowRow> = {}): CashFlowRow[] {
  // Debits are given as numbers and credits as text, so both forms are read in nearly every test.
  // What is passed as more is spread last and onto each line of the journal, so it can overwrite
  // date or debitMinor everywhere at once.
  return Object.entries(amounts).map(([name, net]) => ({
    entryId,
    date: '2026-03-02',
    ...ACCOUNTS[name as keyof typeof ACCOUNTS],
    debitMinor: Math.max(net, 0),
    creditMinor: String(Math.max(-net, 0)),
    ...more,
  }));
}

const flows = (rows: CashFlowRow[], options?: CashFlowOptions) => {
  const { Operating, Investing, Financing } = cashFlowFromRows(rows, options);
  // The sums come back as bigint; they are small here, so turning the net into a number loses
  // nothing and keeps the expected values short.
  return [Operating, Investing, Financing].map(({ inflowMinor, outflowMinor }) => Number(inflowMinor - outflowMinor));
};
const settles = (...sources: object[]) => ({ flowSources: { sources } }) as Partial<CashFlowRow>;
const forSales = { band: 'Operating', weightMinor: '4000' };

// Name, code and type all have a say. An account called accounts payable has no band even with the
// code of the cash account, and a loan is known by its name where the code doesn't tell. Words
// must match whole: the Urdu word for salon contains the letters of the word for loan, yet rent
// for a salon stays Operating. A vehicle is Investing as an asset, but its repairs are an expense
// and so Operating.
test.each([
  [{ ...ACCOUNTS.cash, name: 'Trade accounts  payable' }, undefined],
  [{ ...ACCOUNTS.sales, control: true }, undefined],
  [ACCOUNTS.receivable, undefined],
  [{ code: '3000', name: 'Owner Capital', type: 'EQUITY' }, 'Financing'],
  [{ ...ACCOUNTS.loan, code: '2300' }, 'Financing'],
  [{ code: '2300', name: 'Qarz from brother', type: 'Liability' }, 'Financing'],
  [{ code: '2300', name: 'بینک کا قرضہ', type: 'Liability' }, 'Financing'],
  [{ code: '2300', name: 'میزان بینک لون', type: 'Liability' }, 'Financing'],
  [{ code: '2300', name: 'سیلون کا کرایہ', type: 'Liability' }, 'Operating'],
  [{ code: '1210', name: 'Delivery vehicle', type: 'asset' }, 'Investing'],
  [{ code: '1210', name: 'ڈلیوری کی گاڑی', type: 'asset' }, 'Investing'],
  [{ code: '6350', name: 'Vehicle repairs', type: 'Expense' }, 'Operating'],
  [ACCOUNTS.tax, 'Operating'],
])('%j is for %s', (account, band) => {
  expect(cashFlowBand(account)).toBe(band);
});

describe('the cash of a journal goes to the other side', () => {
  // Only the side facing the cash shares it. In the second case 1000 is paid out against debits of
  // 1000 for rent and 500 for equipment, so rent takes two thirds, cut to 666, and equipment the
  // remaining 334. The loan stands on the same side as the cash and gets nothing. Moving money
  // between cash and bank nets to zero.
  test.each<[string, Amounts, number[]]>([
    ['a cash sale', { cash: 11_700, sales: -10_000, tax: -1700 }, [11_700, 0, 0]],
    [
      'rent and equipment, the odd unit to the later',
      { cash: -1000, rent: 1000, equipment: 500, loan: -500 },
      [-666, -334, 0],
    ],
    ['equipment bought partly on a loan', { cash: -40_000, equipment: 100_000, loan: -60_000 }, [0, -40_000, 0]],
    ['a transfer to the bank', { cash: -500, bank: 500 }, [0, 0, 0]],
    ['no cash', { receivable: 500, sales: -500 }, [0, 0, 0]],
  ])('%s', (_, amounts, bands) => {
    expect(flows(journal('one', amounts))).toEqual(bands);
  });

  test('or to what the settled documents were for', () => {
    // The weights are 4000 for sales and 1000 for equipment, so four fifths of the cash are
    // Operating and one fifth Investing.
    const documents = [
      { allocationMinor: '5000', components: [forSales, { account: ACCOUNTS.equipment, weightMinor: 1000 }] },
    ];
    const receipt = journal('receipt', { cash: 5000, receivable: -5000 }, settles(...documents));
    expect(flows(receipt)).toEqual([4000, 1000, 0]);
    // Here 4500 arrives although the documents allocate 5000, and controlAmounts states that same
    // 5000 for account 1100. The cash that came in is divided in the old proportion: 3600 and 900.
    const withheld = { flowSources: { sources: documents, controlAmounts: { 1100: '5000' } } };
    expect(flows(journal('receipt', { cash: 4500, receivable: -4500 }, withheld))).toEqual([3600, 900, 0]);
  });
});

test('opening and closing count all cash up to the last day, the bands only the period', () => {
  // The last journal lies after the period and carries a debit of 1.5, which would raise an error
  // if it were read. It also proves that later rows are skipped before their amounts are looked
  // at.
  const rows = [
    ...journal('before', { cash: 100, sales: -100 }, { date: '2026-02-28' }),
    ...journal('within', { bank: 10, sales: -10 }, { date: '2026-03-01' }),
    ...journal('after', { cash: 1, sales: -1 }, { date: '2026-04-01', debitMinor: 1.5 }),
  ];
  const march = { from: '2026-03-01', to: '2026-03-31' };
  expect(cashFlowFromRows(rows, march)).toMatchObject({ openingMinor: 100n, closingMinor: 110n });
  expect(flows(rows, march)).toEqual([10, 0, 0]);
  // With cashCodes given, only the bank counts as cash, so the 100 in the cash account drops out
  // and 10 remains.
  expect(cashFlowFromRows(rows, { ...march, cashCodes: ['1010'] }).closingMinor).toBe(10n);
});

test('every minor unit lands in exactly one band', () => {
  const { random } = fakePlatform();
  const below = (limit: number) => Math.floor(random.fraction() * limit);
  for (let run = 0; run < 500; run += 1) {
    const [sales, equipment, loan, settled] = [below(1000), below(1000), below(1000), 1 + below(1000)];
    // The allocations are drawn without regard to the settled amount, so the shares rarely divide
    // evenly and rounding is put to the test. Both start at 1, as an allocation must be positive.
    // The first weight is at least 1 too, so the weights never add up to zero.
    const parts = [1 + below(settled * 2), 1 + below(9)].map((allocationMinor) => ({
      allocationMinor,
      components: [
        { band: 'Operating', weightMinor: 1 + below(99) },
        { account: ACCOUNTS.loan, weightMinor: below(99) },
      ],
    }));
    // The control amount is set to the sum of the allocations, so the documents account for it in
    // full and the journal is not refused.
    const controlAmounts = { 1100: parts.reduce((sum, { allocationMinor }) => sum + allocationMinor, 0) };
    const cash = sales + equipment + loan + settled;
    const amounts = { cash, sales: -sales, equipment: -equipment, loan: -loan, receivable: -settled };
    const total = flows(journal('one', amounts, { flowSources: { sources: parts, controlAmounts } }));
    expect(total.reduce((sum, part) => sum + part)).toBe(cash);
  }
});

describe('a purpose that is not proven refuses the statement', () => {
  const unproven =
    'Cash settlement has no original economic allocation evidence. Review the payment and source documents.';
  const receipt = { cash: 5000, receivable: -5000 };
  const source = { allocationMinor: 5000, components: [forSales] };

  // Each row spoils one thing. An allocation of 4999 leaves one unit of 5000 unexplained, a weight
  // of -1 works against the others, and a source without components tells no purpose. A component
  // that points to the receivable only leads back to an account without a band. The last two need
  // no documents to fail: cash comes in and goes out within one journal, or has nothing facing it.
  test.each<[string, Amounts, Partial<CashFlowRow>]>([
    [unproven, receipt, {}],
    [unproven, receipt, settles()],
    [
      'Cash settlement includes an unclassified advance or allocation. Review its original purpose.',
      receipt,
      settles({ ...source, allocationMinor: 4999 }),
    ],
    [
      'The source has offsetting economic purposes that require classification.',
      receipt,
      settles({ ...source, components: [forSales, { band: 'Investing', weightMinor: -1 }] }),
    ],
    [
      'The original document purpose is unavailable or uses an unsupported currency.',
      receipt,
      settles({ allocationMinor: 5000 }),
    ],
    [
      'The original economic account requires classification.',
      receipt,
      settles({ ...source, components: [{ account: ACCOUNTS.receivable, weightMinor: 1 }] }),
    ],
    [
      'A journal combines cash receipts and payments without separate economic evidence. Split or review the cash movements.',
      { cash: 700, bank: -200, sales: -500 },
      {},
    ],
    ['Cash movement has no economic counterpart. Review its source journal.', { cash: 500 }, {}],
  ])('%s', (reason, amounts, more) => {
    const rows = journal('odd', amounts, more);
    const review = [{ entryId: 'odd', reason }];
    // The error carries the same review list that review mode returns, so a caller can show the
    // journals either way.
    expect(() => cashFlowFromRows(rows)).toThrow(
      expect.objectContaining({ message: reason, code: 'CASH_FLOW_CLASSIFICATION_REQUIRED', status: 409, review }),
    );
    expect(cashFlowFromRows(rows, { review: true })).toEqual({ review });
  });

  test('and says how many more there are', () => {
    // The message names the reason of the first journal and adds the count; with a single journal,
    // as above, the reason stands alone.
    expect(() => cashFlowFromRows([...journal('one', receipt), ...journal('two', receipt)])).toThrow(
      `${unproven} (2 journals need review)`,
    );
  });

  test('unless its exact reversal cancels it', () => {
    const back = { cash: -5000, receivable: 5000 };
    // Both journals drop out only if party and amounts match in full. With another party, or 4000
    // instead of 5000, neither cancels and both need review.
    const ids = (amounts: Amounts, more: Partial<CashFlowRow> = {}) =>
      cashFlowFromRows(
        [
          ...journal('receipt', receipt, { partyId: 'ali' }),
          ...journal('reversal', amounts, { partyId: 'ali', reversalOf: 'receipt', ...more }),
        ],
        { review: true },
      ).review.map(({ entryId }) => entryId);
    expect(ids(back)).toEqual([]);
    expect(ids(back, { partyId: 'sara' })).toEqual(['receipt', 'reversal']);
    expect(ids({ cash: -4000, receivable: 4000 })).toEqual(['receipt', 'reversal']);
  });

  // Such input is an error in the data and not an open question, so review mode throws as well.
  // The allocations 5001 and -1 add up to the right 5000, which shows that each one is checked and
  // not just their sum.
  test.each<[string, Partial<CashFlowRow>]>([
    ['Cash flow requires exact minor amounts', { debitMinor: 1.5 }],
    [
      'Cash flow allocation must be positive',
      settles({ ...source, allocationMinor: 5001 }, { ...source, allocationMinor: -1 }),
    ],
  ])('a damaged record ends the review too: %s', (message, more) => {
    expect(() => cashFlowFromRows(journal('odd', receipt, more), { review: true })).toThrow(
      expect.objectContaining({ message, code: 'CASH_FLOW_SOURCE_INVALID' }),
    );
  });
});
