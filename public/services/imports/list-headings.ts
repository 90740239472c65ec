import type { Phrase } from '../../core/phrases.ts';
import { type Side, sideReader } from '../../shared/ledger-sides.ts';
import { normalizeSearch, plainNumber } from '../../shared/search-text.ts';
import { BALANCE, headsBothSides, markedAmount, sidesInBalances } from './owed-sides.ts';

/** By which headings each column of a list is known, the surest first. They are compared by their letters and digits alone. */
export type Headings<Field extends string> = Readonly<Record<Field, readonly string[]>>;

const headings = <Field extends string>(names: Readonly<Record<Field, string>>): Headings<Field> =>
  Object.fromEntries(
    Object.entries<string>(names).map(([field, list]) => [field, list.split(', ').map(folded)]),
  ) as unknown as Headings<Field>;

/**
 * The columns of a list of goods as forms and templates call them, as other programs do, and as shops write them themselves.
 * Of a list of a month, what is there at its end counts, not at its beginning. For a further column, the compiler names the
 * server's `stock-list.ts`, which takes what the staff's page reads. An owner's list says that it isn't imported, until it is among
 * `READ` in `shell-import/items.ts` and in the server's `items.ts`.
 */
export const GOODS = headings({
  name: 'name, item name, product name, product, item, products, items, narration, description, item description, particulars, article, نام, آئٹم کا نام, چیز کا نام, آئٹم, چیز, پروڈکٹ, اشیاء, سامان, تفصیل',
  sku: 'sku, code, item code, product code, item no, کوڈ',
  barcode: 'barcode, upc, ean, bar code no, بارکوڈ',
  category_name: 'category, category name, item category, group, item group, کیٹیگری, قسم, زمرہ',
  brand: 'brand, manufacturer, company, company name, برانڈ, کمپنی',
  purchase_price:
    'purchase price, cost, buy price, unit cost, cost price, purchase cost, purchase rate, purchase, cost rate, buying price, buying rate, trade price, tp, قیمت خرید, خرید قیمت, خرید ریٹ, خریداری ریٹ, خرید, لاگت, rate, ریٹ, نرخ',
  selling_price:
    'selling price, price, selling, sell price, sale price, sale rate, sales price, sales rate, selling rate, retail price, retail rate, retail, mrp, rp, rate, unit price, wholesale price, wholesale rate, قیمت فروخت, فروخت قیمت, فروخت ریٹ, سیل ریٹ, فروخت, قیمت, ریٹ, نرخ',
  total_value: 'total value, stock value, total cost',
  opening_qty:
    'closing qty, closing quantity, closing stock, opening qty, opening stock, opening quantity, stock qty, stock, quantity, qty, stock in hand, current stock, stock on hand, qty on hand, quantity on hand, qty in hand, quantity in hand, available qty, available quantity, balance qty, in stock, on hand, available, تعداد, مقدار, اسٹاک, سٹاک',
  opening_date: 'opening date, opening stock date',
  min_stock:
    'min stock, min, minimum stock, minimum qty, minimum quantity, minimum, min qty, low stock level, low stock alert, alert qty, reorder level, reorder point, کم از کم اسٹاک',
  unit: 'unit, uom, units, یونٹ, اکائی',
  tax_rate: 'tax rate, gst, gst rate, sales tax, tax, vat, vat rate',
});

export type GoodsColumn = keyof typeof GOODS;

const PARTY = {
  code: 'code, account no, account code, کوڈ',
  phone:
    'phone, phone no, phone number, mobile, mobile no, mobile number, cell, cell no, contact, contact no, contact number, telephone, whatsapp, فون, فون نمبر, موبائل, موبائل نمبر, رابطہ',
  opening_balance:
    'closing balance, opening balance, balance, old balance, previous balance, outstanding, due, dues, amount due, balance due, open balance, outstanding balance, outstanding amount, total balance, balance total, old debt, current balance, net balance, remaining balance, remaining, total due, baqaya, baqi, baki, بقایا, بقایا رقم, پرانا بقایا, باقی, باقی رقم, بیلنس, udhar, udhaar, ادھار',
};

/** What else is kept of customers and suppliers. */
const DETAILS = {
  email: 'email, e mail, email address, mail, ای میل',
  address: 'address, full address, پتہ, ایڈریس',
  tax_number: 'tax number, tax no, tax id, ntn, ntn no, ntn number, vat number, vat no, trn, ٹیکس نمبر',
  // Under "Terms", other programs write "Net 30" or "COD".
  payment_terms_days: 'payment terms days, credit days, days to pay',
};

const ANY_PARTY =
  'customer name, customer, customers, گاہک, گاہک کا نام, کسٹمر, supplier name, supplier, suppliers, vendor, سپلائر';
const PERSON = 'name, party name, party, account name, full name, narration, نام, پارٹی, پارٹی کا نام';

export const CUSTOMERS = headings({
  ...PARTY,
  ...DETAILS,
  name: `${PERSON}, customer name, customer, customers, گاہک, گاہک کا نام, کسٹمر`,
  code: `${PARTY.code}, customer code`,
  opening_balance: `${PARTY.opening_balance}, receivable, to receive, لینا ہے`,
  credit_limit: 'credit limit, limit, ادھار کی حد, حد',
});

export const SUPPLIERS = headings({
  ...PARTY,
  ...DETAILS,
  name: `${PERSON}, supplier name, supplier, suppliers, vendor, vendor name, سپلائر, سپلائر کا نام`,
  code: `${PARTY.code}, supplier code`,
  opening_balance: `${PARTY.opening_balance}, payable, to pay, دینا ہے`,
});

export const OPENINGS = headings({ ...PARTY, name: `${PERSON}, ${ANY_PARTY}`, type: 'type, kind, قسم' });

export const ACCOUNTS = headings({
  code: PARTY.code,
  name: PERSON,
  classification: 'classification, class, type, account type',
  sub_classification: 'sub classification, sub class, sub type',
  opening_balance: PARTY.opening_balance,
});

/** Of a list that hardly any program has, the columns are called as in our template: "Debit account" is "debit_account". */
export const asInTemplate = (columns: readonly string[]): Headings<string> =>
  headings(Object.fromEntries(columns.map((column) => [column, [column, ...(ALSO[column] ?? [])].join(', ')])));

const ALSO: Readonly<Record<string, readonly string[]>> = {
  name: ['narration'],
  narration: ['name'],
  tax_code: ['code'],
  employee_no: ['code'],
  rate_percent: ['rate'],
};

/** "Sale Rate (Rs.)" and "sale_rate" are one heading. */
function folded(heading: string): string {
  const named = normalizeSearch(heading).replace(/(?<=.)\([^()]*\)|(?<=.)\b(?:rs|pkr)\b/g, '');
  return named.replace(/[^\p{L}\p{N}]/gu, '');
}

/** The words of Urdu in Latin letters, which everybody spells as they like, with the English that the columns are known by. */
const ROMAN_URDU: readonly (readonly [RegExp, string])[] = [
  [/^n+aa?m$/, 'name'],
  [/^(?:m+aa?l|che+i*z(?:ein|en|e)?|saa?maa?n|ash?ya)$/, 'item'],
  [/^(?:[qk]+[ei]+m+a*t(?:ein|en)?|bh?aa?o|daa?m|re+t)$/, 'price'],
  [/^(?:kh?a?ree?d|kh?a?ri+d)(?:i|aa?ri|na|ne|nay|a|e)?$/, 'purchase'],
  [/^(?:be+ch(?:na|ne|nay|ni|i)?|fa?ro+kh?a?t)$/, 'selling'],
  [/^(?:ta+da+d|te+da+d|mi[qk]da+r|ginti|kitn(?:a|e|ay|i)|m(?:o|au|ou)ju+da?|m(?:o|au|ou)joo?da?)$/, 'quantity'],
  [/^(?:gaa?ha?k|khareedaa?r)$/, 'customer'],
  // "of", "for", "is".
  [/^(?:k[aei]|kay|e|wal[aei]|walay|hai|hain|mein)$/, ''],
];

/** "Qeemat-e-farokht" as "selling price", and "Maal ki tadaad" as "quantity". */
function fromRomanUrdu(heading: string): string {
  const words = normalizeSearch(heading)
    .split(/[^\p{L}\p{N}]+/u)
    .map((word) => ROMAN_URDU.find(([spelling]) => spelling.test(word))?.[1] ?? word)
    .filter(Boolean);
  const said = words.length > 1 ? words.filter((word) => word !== 'item') : words;
  return said.sort((one, other) => Number(one === 'price') - Number(other === 'price')).join(' ');
}

/** "Item / آئٹم" says one thing in two languages. */
const inEachScript = (heading: string): readonly string[] =>
  [
    heading,
    heading.replace(/\p{Script=Arabic}+/gu, ' '),
    heading.replace(/\p{Script=Latin}+/gu, ' '),
    fromRomanUrdu(heading),
  ].map(folded);

/** How many rows are searched for headings: titles and addresses may stand above them. */
const DEEPEST = 20;

export interface FoundHeadings<Field extends string> {
  /** The row in which the headings stand. */
  readonly at: number;
  /** The place of each column; -1 for what the list doesn't have. */
  readonly columns: Readonly<Record<Field, number>>;
}

/** Finds the row that heads the list: of the first ones, that which names most columns. */
export function findHeadings<Field extends string>(
  rows: readonly (readonly string[])[],
  known: Headings<Field>,
): FoundHeadings<Field> {
  const found = rows.slice(0, DEEPEST).map((row, at) => {
    const cells = row.map(inEachScript);
    const place = (names: readonly string[]) =>
      names.map((name) => cells.findIndex((cell) => cell.includes(name))).find((column) => column >= 0) ?? -1;
    const places = Object.values<readonly string[]>(known).map(place);
    // Beside a sale rate, "Rate" is what the goods cost; alone it is what they are sold for.
    const columns = Object.fromEntries(
      Object.keys(known).map((field, one) => [
        field,
        places.indexOf(places[one] ?? -1, one + 1) < 0 ? places[one] : -1,
      ]),
    ) as Record<Field, number>;
    // Above "Dr" and "Cr", "Balance" may stand in a row of its own.
    const sides = BALANCE in known && headsBothSides(row) ? 2 : 0;
    return { at, columns, count: sides + Object.values<number>(columns).filter((column) => column >= 0).length };
  });
  const most = Math.max(...found.map(({ count }) => count));
  return found.find(({ count }) => count === most) ?? { at: 0, columns: {} as Record<Field, number> };
}

const TOTAL =
  /^(?:grand|sub|net)?totals?(?:items?|products?|qty|quantity|amount|value|stock|balance)*$|^(?:ٹوٹل|میزان|مجموعہ|کل|کلرقم)$/;
const FIGURE = /^(?:rs\.?|pkr|[₨£$€])?[-\d.,()/=%\s]+(?:rs\.?|pkr|روپے)?$/i;

const isFigure = (cell: string): boolean => FIGURE.test(plainNumber(cell.trim()));

/** The line that adds up the others is nothing of the list itself. */
export function isTotal(row: readonly string[]): boolean {
  // "Dr" may stand behind its amount, or in a column of its own.
  const cells = row
    .map((cell) => markedAmount(cell).amount)
    .filter((cell) => cell !== '' && !isFigure(cell) && !sideReader([cell]));
  return cells.length > 0 && cells.every((cell) => TOTAL.test(folded(cell).replace(/\d/g, '')));
}

/**
 * The list as our own template has it: with our names for its headings, and nothing above them. `usual` is the side of those who
 * are in it.
 */
export function likeTemplate(rows: string[][], known: Headings<string>, usual?: Side): string[][] {
  const { at, columns } = findHeadings(rows, known);
  const [first, ...list] = rows.slice(at);
  if (!first) return rows;
  const names = new Map(Object.entries(columns).map(([field, column]) => [column, field]));
  const named = [first.map((heading, column) => names.get(column) ?? heading), ...list];
  return BALANCE in known ? sidesInBalances(named, first, usual) : named;
}

/**
 * Why a list of goods isn't taken of which nobody knows what they are sold at: a column without a known heading holds figures,
 * which may be just that, or one could count goods as well. One that only numbers the rows doesn't matter.
 */
export function unknownPrice(rows: readonly (readonly string[])[]): Phrase | undefined {
  const { at, columns: found } = findHeadings(rows, GOODS);
  const names = rows[at]?.map(folded) ?? [];
  if (names.includes('purchase') && names.includes('sale')) return PRICE_OR_COUNT;
  // Below "Price" may stand "Cost" and "Sale".
  const below = rows[at + 1]?.filter((cell) => cell.trim()) ?? [];
  const prices = [...GOODS.purchase_price, ...GOODS.selling_price, 'sale'];
  if (below.length > 1 && below.every((cell) => prices.includes(folded(cell)))) return TWO_ROWS;
  if (found.selling_price >= 0) return undefined;
  const known = Object.values(found);
  const [head = [], ...list] = rows.slice(at);
  const unknown = head.flatMap((heading, place) => {
    const cells = list.map((row) => plainNumber(row[place]?.trim() ?? '')).filter(Boolean);
    const isNumbering = cells.every((cell, row) => Number(cell) === (cells.length > 1 ? Number(cells[0]) : 1) + row);
    const isUnknown = !known.includes(place) && cells.length > 0 && cells.every(isFigure) && !isNumbering;
    return isUnknown ? [heading.trim() || String(place + 1)] : [];
  });
  const [column, ...more] = unknown;
  if (column === undefined) return undefined;
  const columns = unknown.map((one) => `"${one}"`).join(', ');
  return more.length === 0 ? [PRICE_UNKNOWN, { column }] : [PRICE_AMONG, { columns }];
}

const TWO_ROWS =
  'The headings of this list stand in two rows. Write them in one, with "Purchase price" and "Sale price" above the prices, and choose the file again.';
const PRICE_OR_COUNT =
  'Are "Purchase" and "Sale" prices? Then write "Purchase price" and "Sale price" above them. If they count goods, take both columns out.';
const PRICE_UNKNOWN =
  'No column is known as the price at which the goods are sold. If it is "{column}", write "Price" above it and choose the file again.';
const PRICE_AMONG =
  'No column is known as the price at which the goods are sold. Is it one of these: {columns}? Write "Price" above that one, "Purchase price" above what you pay, and choose the file again.';
