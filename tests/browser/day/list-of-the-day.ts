/** What happened at the shop on one day, as its owner would write it down. Amounts are rupees. */

export const OWNER = { name: 'Ayesha Khan', email: 'ayesha@karachi.example', password: 'two donkeys carry the rice' };
export const CASHIER = { email: 'karim@karachi.example', password: 'three goats on the roof' };
export const SHOP = 'Khan Kiryana Store';
export const PIN = '482916';

/**
 * Price and cost are text, so that no amount passes through a floating-point number. `stock` has
 * to be a whole number, as `keepBooks` keeps one cost for each piece.
 */
export interface Goods {
  readonly sku: string;
  readonly name: string;
  readonly price: string;
  readonly cost: string;
  readonly stock: number;
}

/**
 * `owes` is the debt brought into the day and enters the opening balances; `mayOwe` plays no part
 * in `keepBooks`.
 */
export interface Customer {
  readonly name: string;
  readonly owes: string;
  readonly mayOwe: string;
}

const STAPLES: readonly Goods[] = [
  { sku: 'RICE', name: 'Basmati rice 5 kg', price: '1750.50', cost: '1480.25', stock: 6 },
  { sku: 'SUGAR', name: 'Sugar 1 kg', price: '152.50', cost: '139.25', stock: 60 },
  { sku: 'TEA', name: 'Black tea 950 g', price: '1850', cost: '1640', stock: 24 },
  { sku: 'OIL', name: 'Cooking oil 5 l', price: '2690', cost: '2455.75', stock: 18 },
  { sku: 'MILK', name: 'Milk 1 l', price: '285', cost: '258.10', stock: 48 },
  { sku: 'EGGS', name: 'Eggs, one dozen', price: '340', cost: '312', stock: 20 },
  { sku: 'FLOUR', name: 'Wheat flour 10 kg', price: '1290', cost: '1175.40', stock: 30 },
];

/**
 * The filler brings the list to 2,000. Item 95, for example, costs 50.25, sells at 65.50 and has
 * 11 pieces; each twelfth, from 0 on, has none. `sku` must be unique, because the books find goods
 * by it.
 */
export const GOODS: readonly Goods[] = [
  ...STAPLES,
  ...Array.from({ length: 2_000 - STAPLES.length }, (_, at) => ({
    sku: `SHELF-${at}`,
    name: `Shelf item ${at}`,
    price: `${60 + (at % 90)}.50`,
    cost: `${45 + (at % 90)}.25`,
    stock: at % 12,
  })),
];

/**
 * Bilal pays 5000.50 during the day and is left with 7500.00. Nasreen starts with nothing and
 * takes oil for 5380, within her 10000.
 */
const REGULARS: readonly Customer[] = [
  { name: 'Bilal Tandoor', owes: '12500.50', mayOwe: '40000' },
  { name: 'Nasreen Bibi', owes: '0', mayOwe: '10000' },
];

/**
 * Three in four of the others bring a debt: `Customer 5` owes 255.75, `Customer 8` nothing.
 */
export const CUSTOMERS: readonly Customer[] = [
  ...REGULARS,
  ...Array.from({ length: 300 - REGULARS.length }, (_, at) => ({
    name: `Customer ${at}`,
    owes: at % 4 === 0 ? '0' : `${250 + at}.75`,
    mayOwe: '0',
  })),
];

/**
 * `what` decides which fields there are and how `keepBooks` posts them. Goods that come back name
 * the sale they were part of.
 */
export type Happening =
  | { readonly what: 'owner brings cash'; readonly amount: string }
  | {
      readonly what: 'goods arrive';
      readonly from: string;
      readonly sku: string;
      readonly qty: number;
      readonly cost: string;
    }
  | { readonly what: 'supplier is paid'; readonly name: string; readonly amount: string }
  | Sale
  | { readonly what: 'customer pays'; readonly name: string; readonly amount: string }
  | { readonly what: 'goods come back'; readonly of: Sale; readonly sku: string; readonly qty: number };

export interface Sale {
  readonly what: 'sale';
  readonly goods: readonly (readonly [sku: string, qty: number])[];
  /** Who pays later. Everybody else pays cash. */
  readonly owedBy?: string;
}

const SUPPLIER = 'Jodia Bazaar Traders';

/**
 * Without a name the field is left out altogether, and the sale counts as paid in cash.
 */
const sale = (goods: Sale['goods'], owedBy?: string): Sale => ({ what: 'sale', goods, ...(owedBy && { owedBy }) });

/**
 * Ten at 1525 make 15250; after the 6000 the supplier is still owed 9250.
 */
export const MORNING: readonly Happening[] = [
  { what: 'owner brings cash', amount: '20000' },
  // Dearer than what stands on the shelf: what is sold first had cost less.
  { what: 'goods arrive', from: SUPPLIER, sku: 'RICE', qty: 10, cost: '1525' },
  { what: 'supplier is paid', name: SUPPLIER, amount: '6000' },
];

/** Its answer is lost: the server has posted it, and the till doesn't know. */
export const UNANSWERED = sale([['TEA', 1]]);

/**
 * Four of the six older bags go here, at 1480.25 each. The three sold later on the phone therefore
 * cost 2 × 1480.25 + 1525 = 4485.50, so the order of the list changes the profit.
 */
const FOR_A_FEAST = sale([
  ['RICE', 4],
  ['SUGAR', 5],
]);
export const FORENOON: readonly Happening[] = [FOR_A_FEAST];

/** At the phone, from eleven to three. */
export const WITHOUT_CONNECTION: readonly Happening[] = [
  sale([['OIL', 2]], 'Nasreen Bibi'),
  sale([['RICE', 3]]),
  { what: 'customer pays', name: 'Bilal Tandoor', amount: '5000.50' },
];
/**
 * The two come back at their price, 305.00, and three of the five stay sold.
 */
export const AFTERNOON: readonly Happening[] = [{ what: 'goods come back', of: FOR_A_FEAST, sku: 'SUGAR', qty: 2 }];
export const POWER_CUT = sale([['EGGS', 2]]);
/**
 * Comes to 2 × 285 + 152.50 = 722.50 in cash.
 */
export const BY_THE_CASHIER = sale([
  ['MILK', 2],
  ['SUGAR', 1],
]);

/** What lies in the drawers in the evening. */
export const COUNTED_CASH = '34964.00';

/**
 * Paid after the drawers were counted, so its 1290 isn't part of `COUNTED_CASH`.
 */
export const AT_MIDNIGHT = sale([['FLOUR', 1]]);
