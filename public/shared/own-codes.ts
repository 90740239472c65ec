import { DEFAULT_CHART } from '../../packages/accounting-core/chart.ts';

/**
 * Codes that a device gives out by itself, to items and accounts without a typed one. Two devices may give the same one to two
 * things: then their names tell them apart, and the second gets the next free code. Any other code means one thing.
 */
const OWN_ITEM = /^(?:ITM|SKU)-\d+$/;
const OWN_ACCOUNT = /^\d{3}0$/;
/** The codes with which every device begins. */
const SHARED_ACCOUNTS = new Set(DEFAULT_CHART.map(({ code }) => code));

const ACCOUNT_STEP = 10;
const ACCOUNT_SERIES = 1_000;

/** How names are compared: letter case and spacing never tell two apart. */
export const nameKey = (name: unknown): string =>
  String(name ?? '')
    .trim()
    .toLowerCase()
    .replace(/\s+/g, ' ');

/** Whether these names stand for two items, though both have that code. */
export const isOtherItem = (code: unknown, one: unknown, other: unknown): boolean =>
  OWN_ITEM.test(String(code)) && nameKey(one) !== nameKey(other);

/** Whether these names stand for two accounts, though both have that code. */
export const isOtherAccount = (code: unknown, one: unknown, other: unknown): boolean =>
  OWN_ACCOUNT.test(String(code)) && !SHARED_ACCOUNTS.has(String(code)) && nameKey(one) !== nameKey(other);

/**
 * The account of another book that an account of the shell stands for. Until both have heard of all devices, they may have
 * one code for two accounts.
 */
export const accountMeant = <
  Account extends { readonly id?: unknown; readonly code?: unknown; readonly name?: unknown },
>(
  accounts: readonly Account[],
  code: string,
  known: { readonly n: string; readonly uid?: string | undefined } | null,
  named = known?.uid,
): Account | undefined =>
  accounts.find(({ id }) => named && id === named) ??
  accounts.find((account) => String(account.code) === code && !(known && isOtherAccount(code, known.n, account.name)));

/** The next free code of the series that this one belongs to; undefined when an account's class is full. */
export function nextOwnCode(code: string, isTaken: (code: string) => boolean): string | undefined {
  const [, series = '', digits = ''] = /^(.*?)(\d+)$/.exec(code) ?? [];
  const number = Number(digits);
  const [step, end] = series
    ? [1, Number.MAX_SAFE_INTEGER]
    : [ACCOUNT_STEP, number - (number % ACCOUNT_SERIES) + ACCOUNT_SERIES];
  for (let next = number + step; next < end; next += step) {
    const free = series + String(next).padStart(digits.length, '0');
    if (!isTaken(free)) return free;
  }
  return undefined;
}

/** The length of the longest number on a package. */
const LONGEST_NUMBER = 14;
/** Tells the number under printed bars from a shop's own code. */
const isPrinted = (code: string) => /^\d{8,14}$/.test(code);

/** Whether a device or the server gave this code to an item for which nobody chose one. */
export const isGivenCode = (code: string): boolean => /^(?:ITM|SKU|ITEM)-\d+$/.test(code);

/** An item that a till may have sold by its name alone. */
export interface SoldItem {
  readonly code: string;
  readonly name: string;
  readonly barcode: string | undefined;
}

/**
 * Finds the item that a till has sold by its name alone, when somebody now enters it with its codes: the one with one of these
 * codes, else the one with this name. If that has another code of the same sort, they are two items.
 */
export function soldAs<Item extends SoldItem>(
  sold: readonly Item[],
  { name, codes }: { readonly name: string; readonly codes: readonly (string | null | undefined)[] },
): Item | undefined {
  const entered = codes.flatMap((code) => code || []);
  const isOther = (own: string) => entered.some((code) => isPrinted(code) === isPrinted(own));
  const uncoded = sold.filter(({ code }) => isGivenCode(code));
  return (
    uncoded.find(({ barcode }) => barcode && entered.includes(barcode)) ??
    uncoded.find((item) => nameKey(item.name) === nameKey(name) && !(item.barcode && isOther(item.barcode)))
  );
}

/**
 * The item that a list means by a code of digits. Spreadsheets take it for a number and save 007 as 7: with the same name, that
 * is the same item.
 */
export function itemWithZeros<Item>(
  { code, name }: { readonly code: string; readonly name: string },
  { itemOf, nameOf }: { itemOf(code: string): Item | undefined; nameOf(item: Item): unknown },
): Item | undefined {
  if (!/^\d+$/.test(code)) return undefined;
  for (let longer = `0${code}`; longer.length <= LONGEST_NUMBER; longer = `0${longer}`) {
    const item = itemOf(longer);
    if (item && nameKey(nameOf(item)) === nameKey(name)) return item;
  }
  return undefined;
}

/** Whether a list says what the book holds, but for the zeros or the plus before it, which a spreadsheet has left out. */
export const lostZeros = (written: string, held: unknown): boolean =>
  /^\d+$/.test(written) && new RegExp(`^\\+?0*${written}$`).test(String(held ?? ''));
