import { NONE } from './histories.ts';
import { type History, NEVER, type Slip } from './live.ts';
import { CLOSED, MADE, MATERIAL, OPENING, ORDER, type Terms } from './steps.ts';

/** Told as they happened: a kind, its day and its terms. */
const historyOf = (method: string, ...steps: (readonly [string, string, Terms?])[]): History => ({
  method,
  steps: steps.map(([kind, day, terms = {}], at) => ({ no: at + 1, kind, day: `2026-${day}`, terms })),
});

const TEA = { goods: 'Tea', place: 'Shop' };
const FLOUR = { goods: 'Flour', place: 'Shop' };
const SOLD = { few: '3', price: '50', customer: 'Bilal', paid: 'later' };
const BOUGHT = { qty: '10', supplier: 'Mills', paid: 'later' };

/** Histories that chance seldom brings, and that had left costs in the books which nobody had paid. */
export const ONCE_WRONG: readonly (readonly [History, Slip])[] = ['FIFO', 'LIFO', 'WAC'].flatMap((method) => [
  // The cost price of today was taken for that of the past.
  [
    historyOf(
      method,
      ['cost price typed', '03-11', { ...TEA, cost: '10' }],
      ['sale', '03-12', { ...TEA, ...SOLD }],
      ['cost price typed', '03-14', { ...TEA, cost: '38' }],
      ['counted', '03-15', { ...TEA, seen: 'all' }],
    ),
    NONE,
  ],
  // What was found before its cost was known never got one.
  [
    historyOf(
      method,
      ['sale', '03-12', { ...TEA, ...SOLD }],
      ['counted', '03-13', { ...TEA, seen: 'all' }],
      ['purchase', '03-15', { goods: 'Tea', ...BOUGHT, cost: '30', place: 'Godown' }],
    ),
    NONE,
  ],
  // The delivery of another day was taken for what replaces a wrong purchase.
  [
    historyOf(
      method,
      ['purchase', '03-11', { ...FLOUR, ...BOUGHT, cost: '11' }],
      ['sale', '03-12', { ...FLOUR, ...SOLD }],
      [CLOSED, '04-02'],
      ['sale', '04-02', { ...FLOUR, ...SOLD }],
      ['purchase', '04-02', { ...FLOUR, ...BOUGHT, cost: '17' }],
    ),
    { no: 1, field: 'cost', anewAfter: 4, backAfter: 5, anewFirst: true },
  ],
  // What was sold of an opening stock that was typed too high kept its cost, and what was left bore the difference.
  [
    historyOf(
      method,
      [OPENING, '03-02', { goods: 'Flour', qty: '4', cost: '11' }],
      ['purchase', '03-11', { ...FLOUR, ...BOUGHT, cost: '17' }],
      ['sale', '03-12', { ...FLOUR, ...SOLD, few: '9' }],
    ),
    { no: 1, field: 'qty', backAfter: 3, anewAfter: 3, anewFirst: false },
  ],
  // Material that waited for further goods filled the gap of labour that was taken back.
  [
    historyOf(
      method,
      ['purchase', '03-11', { ...FLOUR, ...BOUGHT, cost: '11' }],
      [ORDER, '03-12', { planned: '6', place: 'Shop' }],
      [MATERIAL, '03-13', { order: '2', few: '2' }],
      ['labour on an order', '03-14', { order: '2', money: '11' }],
      [MADE, '03-15', { order: '2', few: '1' }],
    ),
    { no: 4, field: 'money', backAfter: 5, anewAfter: 5, anewFirst: false },
  ],
  // The right labour stood already when the wrong one was taken back, and the next one was borne in its place.
  [
    historyOf(
      method,
      [ORDER, '03-02', { planned: '4', place: 'Shop' }],
      ['labour on an order', '03-11', { order: '1', money: '11' }],
      [MADE, '03-20', { order: '1', few: '2' }],
      ['labour on an order', '03-20', { order: '1', money: '44' }],
    ),
    { no: 2, field: 'day', backAfter: 3, anewAfter: 3, anewFirst: true },
  ],
  // While a count had missed all goods, others went back to the supplier, for more than they had cost.
  [
    historyOf(
      method,
      ['purchase', '03-10', { ...TEA, ...BOUGHT, cost: '34' }],
      ['counted', '03-20', { ...TEA, seen: 'all' }],
      ['purchase', '03-23', { ...TEA, ...BOUGHT, qty: '4', cost: '26' }],
      ['supplier return', '03-25', { purchase: '1', few: '3' }],
    ),
    { no: 2, field: 'seen', backAfter: 4, anewAfter: 4, anewFirst: false },
  ],
  // What had come back before anybody knew its cost had been sold for nothing.
  [
    historyOf(
      method,
      ['sale', '03-06', { ...TEA, ...SOLD }],
      ['customer return', '03-14', { sale: '1', state: 'whole' }],
      ['customer return', '03-14', { sale: '1', state: 'whole' }],
      ['customer return', '03-14', { sale: '1', state: 'whole' }],
      ['purchase', '03-15', { ...TEA, ...BOUGHT, cost: '40' }],
    ),
    NONE,
  ],
  // What had been typed for another day was taken for a new sale, as it was entered rightly on the day of a count.
  [
    historyOf(
      method,
      ['purchase', '03-02', { ...FLOUR, ...BOUGHT, cost: '10' }],
      ['sale', '03-06', { ...FLOUR, ...SOLD }],
      ['counted', '03-06', { ...FLOUR, seen: 'all' }],
    ),
    { no: 2, field: 'day', backAfter: 3, anewAfter: 3, anewFirst: false },
  ],
  // The cost that was typed of what was found was forgotten, as a purchase that was a mistake had given another one.
  [
    historyOf(
      method,
      ['purchase', '03-06', { ...TEA, ...BOUGHT, cost: '40' }],
      ['found', '03-12', { ...TEA, few: '1', said: '30' }],
      ['sale', '03-16', { ...TEA, ...SOLD, few: '1', place: 'Godown' }],
    ),
    { no: 1, field: NEVER, backAfter: 2, anewAfter: 2, anewFirst: false },
  ],
  // Its month was closed meanwhile, so it was entered rightly for the first open day, and seemed to have left after the count.
  [
    historyOf(
      method,
      ['purchase', '03-10', { ...FLOUR, ...BOUGHT, cost: '11' }],
      ['sale', '03-17', { ...FLOUR, ...SOLD }],
      ['counted', '03-25', { ...FLOUR, seen: 'all' }],
      [CLOSED, '04-02'],
    ),
    { no: 2, field: 'few', backAfter: 4, anewAfter: 4, anewFirst: false },
  ],
  // Nobody asked whether what was taken back before a count, and entered rightly after it on that day, had been counted.
  [
    historyOf(
      method,
      ['purchase', '03-10', { ...FLOUR, ...BOUGHT, cost: '11' }],
      ['sale', '03-17', { ...FLOUR, ...SOLD }],
      ['counted', '03-17', { ...FLOUR, seen: 'all' }],
    ),
    { no: 2, field: 'customer', backAfter: 2, anewAfter: 3, anewFirst: true },
  ],
  // Nor did anybody where the count was weeks ago, or where something had been found.
  [
    historyOf(
      method,
      ['found', '03-14', { ...FLOUR, few: '3', said: '13' }],
      ['counted', '03-20', { ...FLOUR, seen: 'all' }],
      [CLOSED, '04-02'],
    ),
    { no: 1, field: 'few', backAfter: 3, anewAfter: 3, anewFirst: false },
  ],
  // Money that had lowered a loss paid a later invoice, as another payment turned out never to have come.
  [
    historyOf(
      method,
      ['invoice', '03-02', { customer: 'Bilal', money: '55' }],
      ['write-off', '03-05', { customer: 'Bilal', money: '44' }],
      ['receipt', '03-10', { customer: 'Bilal', money: '20', by: 'cash' }],
      ['receipt', '03-11', { customer: 'Bilal', money: '20', by: 'cash' }],
      ['invoice', '03-12', { customer: 'Bilal', money: '44' }],
    ),
    { no: 3, field: NEVER, backAfter: 5, anewAfter: 5, anewFirst: false },
  ],
  // The right payment paid a later invoice, as the wrong one still stood for what had been given up.
  [
    historyOf(
      method,
      ['invoice', '03-02', { customer: 'Bilal', money: '55' }],
      ['write-off', '03-05', { customer: 'Bilal', money: '44' }],
      ['receipt', '03-10', { customer: 'Bilal', money: '44', by: 'cash' }],
      ['invoice', '03-12', { customer: 'Bilal', money: '44' }],
    ),
    { no: 3, field: 'money', backAfter: 4, anewAfter: 4, anewFirst: true },
  ],
]);
