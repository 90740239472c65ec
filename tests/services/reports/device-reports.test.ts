/*
 * Makes whole reports from a fixed reader of the book and the lists held on the device, and
 * compares the drawn rows as text. The reader gives the same answers in all cases, so what differs
 * between them comes from the lists, the report key and the stock valuation. Money is a page
 * global here and has to be in place before a report is made. The cases fix how the two sources
 * are joined, how totals are kept exact and when a report says why it can't be shown.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import type { GoodsSold } from '../../../packages/database/reads/trade.ts';
import type { CanonicalReader } from '../../../public/local/canonical-reads.ts';
import type { ReportNeeds } from '../../../public/services/reports/report.ts';
import type { ReportKey } from '../../../public/services/reports/report-cards.ts';
import { makeReport } from '../../../public/services/reports/report-makers.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { ShellBook } from '../../../public/shared/shell-records.ts';
import { writeValuedItem } from '../../../public/shared/stock-lines.ts';
import { cellsOf } from './cells-of.ts';

beforeEach(() => {
  // Set anew for each test, because the cleanup below removes all stubbed globals, including the
  // sign-in stub of the last test.
  vi.stubGlobal('Money', createMoney({ engine: () => offlineEngine, identities: () => [{ currency: 'PKR' }] }));
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * Quantities are in ten-thousandths of a unit: 20000 is drawn as 2 in the stock movement report.
 */
const sums = { quantity: 20_000n, revenue: 0n, cost: 0n };
/**
 * No item list in these cases holds the id of this item, so the movement report has to show it as
 * pending. Its closing stock is unknown, which also leaves the total of that column open instead
 * of counting it as zero.
 */
const sold: GoodsSold = {
  revenue: 0n,
  items: [{ id: 'gone', name: 'Tea', isService: false, ...sums }],
  total: sums,
};
const owed500 = { debitMinor: 0, creditMinor: 500, balanceMinor: -500 };
const reader = {
  goodsSold: () => sold,
  quantitiesSold: () => new Map([['gone', 20_000n]]),
  // A positive amount is owed to the supplier, a negative one is owed by them. 500 and -500 are
  // drawn as 5.00 and -5.00 and cancel to 0.00 in the total of the purchase report.
  owedToSuppliers: () =>
    new Map([
      ['mill', 500n],
      ['ahead', -500n],
    ]),
  agingOfParties: () => new Map([['mill', ['-500', '0', '0', '0']]]),
  partyStatement: () => [
    { entryId: 'e', memo: null, sourceType: 'bill', date: '2026-03-02', reference: 'B-1', ...owed500 },
  ],
  // The gross includes the tax: 118.00 less 18.00 gives the 100.00 of the last column.
  salesByDay: () => [{ day: '2026-03-02', count: 1, gross: 11_800n, tax: 1_800n }],
  // Ties an invoice id to the day it was taken back. That invoice then counts as 1 and 7.00 on its
  // own day, 2026-02-27, and as -1 and -7.00 on 2026-03-09, so the earlier day keeps its figures.
  invoicesTakenBackOn: () => new Map([['late', '2026-03-09']]),
};

/**
 * Drops the kind of each row and joins the rest, so an empty cell shows as nothing between two
 * bars and differs from a dash.
 */
const rowsOf = (...asked: Parameters<typeof reportOf>) =>
  cellsOf(reportOf(...asked)).map(([, ...cells]) => cells.join(' | '));

function reportOf(key: ReportKey, lists: Partial<ShellBook>, stock?: ReportNeeds['stock']) {
  // Every list starts empty, so a case names just the lists it is about.
  const none = { invoices: [], bills: [], customers: [], suppliers: [], items: [], assets: [], employees: [] };
  const needs: ReportNeeds = {
    // The reader has only the methods these reports call. The casts hide that from the type
    // checker, so a report that begins to use another method needs it added above.
    read: () => reader as Partial<CanonicalReader> as CanonicalReader,
    D: { ...none, ...lists } as ShellBook,
    heads: [],
    currency: 'PKR',
    day: '2026-03-10',
    month: 'March 2026',
    taxRates: [18],
    stock,
  };
  return makeReport(key, needs);
}

/**
 * Here s is the quantity in stock and k the unit cost as a decimal text. In the reorder case 12 is
 * at the level and listed with 0 to order, 12.5 is above it and left out, and -2 needs 12 + 2 =
 * 14.
 */
const item = (n: string, s: string, k = '10') => ({ c: n, n, s, k });
/**
 * Cost and depreciation are in minor units: 10000 less 2500 gives the 75.00 of the last amount
 * column.
 */
const asset = (n: string, cur: string) => ({ c: n, n, k: 'Vehicles', cur, costm: '10000', accm: '2500' });
/**
 * An invoice with no sy still waits to be sent. With v6 set, the book already counts it: the
 * warning names its 118.00, but the day stays at one sale of 118.00 and isn't raised to two.
 */
const unsent = { no: '1', dt: '2026-03-02', amtm: '11800', taxm: '1800', v6: true };
const sale = { ...unsent, sy: 'now' };
const rice = { product_id: 'r', sku: 'R', name: 'Rice', units: '3', costing_method: 'FIFO', layer_count: 1 };
/**
 * Three units at a cost of 30.00. The case that gives a server total of 30.01 is refused for that
 * one minor unit.
 */
const valued = new Map([['r', writeValuedItem({ ...rice, cost_value: '30.00' })]]);

test.each<[string, ReportKey, Partial<ShellBook>, string[], ReportNeeds['stock']?]>([
  [
    'currencies are never added up, and what was sold counts no more',
    'fa-sch',
    { assets: [asset('Van', 'PKR'), { ...asset('Oven', 'PKR'), arch: 1 }, asset('Truck', 'USD')] },
    [
      'Van | Van | Vehicles | PKR 100.00 | PKR 25.00 | PKR 75.00 | —',
      'Truck | Truck | Vehicles | USD 100.00 | USD 25.00 | USD 75.00 | —',
      ' | Total PKR |  | PKR 100.00 | PKR 25.00 | PKR 75.00 | ',
      ' | Total USD |  | USD 100.00 | USD 25.00 | USD 75.00 | ',
    ],
  ],
  [
    'sums are exact beyond what a number holds',
    'sale-cust',
    { invoices: ['9007199254740993', '9007199254740993', '-1', '5'].map((amtm) => ({ ...sale, amtm })) },
    ['Walk-in | 4 | 180,143,985,094,819.90 | 100.0%', 'Total | 4 | 180,143,985,094,819.90 | 100%'],
  ],
  [
    'what is needed most stands first',
    'reorder',
    { items: [item('A', '12'), item('B', '-2'), item('C', '12.5')] },
    ['B | -2 | 12 | 14 | —', 'A | 12 | 12 | 0 | —', 'Total | 10 |  | 14 | '],
  ],
  [
    'one cost that can’t be read leaves no total',
    'stk-val',
    { items: [item('A', '1'), item('B', '1', '10.005')] },
    ['This report can’t be shown: Document amount exceeds its currency precision'],
  ],
  [
    'the server’s total must be that of its rows',
    'stk-val',
    {},
    ['This report can’t be shown: Server stock totals do not reconcile to their rows'],
    { valuation: { at: '10:00', total: '30.01', units: '3', items: valued } },
  ],
  [
    'an item that isn’t here yet leaves the closing stock open',
    'stk-move',
    { items: [item('A', '3')] },
    ['A | — | — | 0 | 3', 'Tea · item pending sync | — | — | 2 | —', 'Total | — | — | 2 | —'],
  ],
  [
    'a bill finds its supplier by id and by code; one for cash has none',
    'pur-sum',
    {
      suppliers: [
        { c: 'SUP-1', n: 'Mill', uid: 'mill' },
        { c: 'SUP-2', n: 'Dairy', uid: 'ahead' },
      ],
      bills: [
        { no: '1', sup: 'mill', amtm: '700', sy: 'now' },
        { no: '2', sup: 'SUP-1', amt: '3.00', sy: 'now' },
        { no: '3', party: '—', amtm: '50', sy: 'now' },
        { no: '4', sup: 'mill', amtm: '900', st: 'void' },
      ],
    },
    [
      'Mill | 2 | 10.00 | 5.00',
      'Dairy · Supplier owes you | 0 | — | -5.00',
      'No supplier | 1 | 0.50 | —',
      'Total | 3 | 10.50 | 0.00',
    ],
  ],
  ...(
    [
      ['ar-age', 'customers', ['Mill · Customer credit | -5.00 | 0.00 | 0.00 | 0.00 | -5.00']],
      ['ap-age', 'suppliers', ['Mill · Supplier owes you | -5.00 | 0.00 | 0.00 | 0.00 | -5.00']],
    ] as const
  ).map(([key, list, rows]): [string, ReportKey, Partial<ShellBook>, string[]] => [
    `a minus has words beside it: ${key}`,
    key,
    { [list]: [{ c: 'M-1', n: 'Mill', uid: 'mill' }] },
    [...rows, 'Total | -5.00 | 0.00 | 0.00 | 0.00 | -5.00'],
  ]),
  [
    'two customers of one name are two, by whichever mark a sale names them',
    'sale-cust',
    {
      customers: [
        { c: 'CUST-1', n: 'Ali', uid: 'ali', p: '0300-1' },
        { c: 'CUST-2', n: 'Ali', uid: 'other', p: '—' },
      ],
      invoices: [
        { no: '1', party: 'Ali', cust: 'ali', amtm: '500', sy: 'now' },
        { no: '2', party: 'Ali', cust: 'CUST-1', amtm: '100', sy: 'now' },
        { no: '3', party: 'Ali', cust: 'other', amtm: '300', sy: 'now' },
        { no: '4', amtm: '100', sy: 'now' },
      ],
    },
    [
      'Ali · 0300-1 | 2 | 6.00 | 60.0%',
      'Ali · CUST-2 | 1 | 3.00 | 30.0%',
      'Walk-in | 1 | 1.00 | 10.0%',
      'Total | 4 | 10.00 | 100%',
    ],
  ],
  [
    'the book’s sales are joined by what it doesn’t hold; what was taken back is no sale, but still waits to be sent',
    'sale-sum',
    {
      invoices: [
        sale,
        { no: '2', dt: '2026-03-01', amtm: '500', taxm: '0' },
        { no: '3', dt: '2026-03-01', amtm: '250', taxm: '0', st: 'VOID' },
        { ...sale, no: '4', amt: '9.00', tax: '1.00', amtm: null, taxm: null, res: 'invoice', st: 'draft' },
        { no: '5', dt: '2026-03-02', amt: '2.00', tax: '0.50', sy: 'now', res: 'invoice' },
        // Its month was closed when it was taken back.
        { no: '6', uid: 'late', dt: '2026-02-27', amtm: '700', taxm: '0', sy: 'now', res: 'invoice', st: 'void' },
      ],
    },
    [
      '⚠ includes 2 unsynced invoices (7.50) not yet on your server books -- some may never sync |  |  |  | ',
      '2026-02-27 | 1 | 7.00 | 0.00 | 7.00',
      '2026-03-01 | 1 | 5.00 | 0.00 | 5.00',
      '2026-03-02 | 2 | 120.00 | 18.50 | 101.50',
      '2026-03-09 | -1 | -7.00 | 0.00 | -7.00',
      'Total | 3 | 125.00 | 18.50 | 106.50',
    ],
  ],
  [
    'a sale that still waits to be sent is in the book already',
    'sale-sum',
    { invoices: [unsent] },
    [
      '⚠ includes 1 unsynced invoice (118.00) not yet on your server books -- some may never sync |  |  |  | ',
      '2026-03-02 | 1 | 118.00 | 18.00 | 100.00',
      'Total | 1 | 118.00 | 18.00 | 100.00',
    ],
  ],
])('%s', (_, key, lists, rows, stock) => {
  // The order of the rows is compared too, which is what proves the sorting of the reorder list
  // and the places of warnings and totals.
  expect(rowsOf(key, lists, stock)).toEqual(rows);
});

// Both statements get the same posting with a balance of -500. The minus means credit for a
// customer but a debt of the business to a supplier, so the words have to follow the kind of
// party.
test.each([
  ['cstmt', 'customers', 'Customer credit'],
  ['vstmt', 'suppliers', 'You owe supplier'],
] as const)('%s has the balances of the book, and says who owes whom', (key, list, word) => {
  const asked = [key, { [list]: [{ c: 'M-1', n: 'Mill', uid: 'mill' }] }] as const;
  expect(reportOf(...asked).sub).toBe(`Mill · all dates · as at 2026-03-10 · ${word}`);
  expect(rowsOf(...asked)).toEqual(['2026-03-02 | B-1 | — | 5.00 | -5.00', ' | Closing | 0.00 | 5.00 | -5.00']);
});

test('while the stock is valued anew after a sale, nobody who is signed in is asked to sign in', () => {
  // A function, since the report must be made again after the sign-in stub is set; the valuation
  // stays idle in both calls.
  const ask = () => rowsOf('stk-val', {}, { read: { state: 'idle' } });
  expect(ask()).toEqual(['Connect and sign in, then open this report again.']);
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true });
  expect(ask()).toEqual(['Loading current server cost layers…']);
});
