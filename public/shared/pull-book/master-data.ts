import { TAX_CLASSES, toldTaxClass } from '../../../packages/accounting-core/offline-sales-context.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { CLS_TO_SERVER_TYPE } from '../account-classes.ts';
import { isOtherAccount, isOtherItem, nextOwnCode } from '../own-codes.ts';
import type { AccountClass, Party, SharedItem, SharedParty, StockItem, SyncMarks } from '../shell-records.ts';
import { currencyOf, minorIfExact, money, moneyAuthority, type Payload, wholeMinor } from './amounts.ts';
import type { HeldRows } from './held-rows.ts';
import { type Incoming, putParty, type Whole } from './merge.ts';
import { mark, type PulledBook, type PulledKind, recordsIn, removeFrom, text } from './pulled-book.ts';
import { onHand } from './stock.ts';

/**
 * Whether a record here with the same code is the same record, made by another device first. The server has only one live
 * record for each code, but an archived record has given its code away.
 */
const isTwin = ({ arch }: SyncMarks) => !arch;

/** The accounts, goods, people and places that documents name. */
export const MASTER_DATA = {
  account: {
    merge(account, book) {
      if (account.active === false) return retire(account, book);
      // It was deleted here, and the server doesn't know yet.
      if (book.lists.acctTombs?.some(({ uid }) => uid === account.id)) return;
      makeRoom(book.rows('accounts'), text(account, 'code'), account, ({ c, n, b, sy, srv }, name) =>
        // An unsent account with a balance is never the same account, even under the same name.
        isOtherAccount(c, !sy && !srv && Number(b) ? null : n, name),
      );
      ACCOUNT.merge(account, book);
    },
    remove: retire,
  },

  fiscal_period: recordsIn('periods', 'c', (period) => ({
    c: text(period, 'id'),
    n: text(period, 'name'),
    from: text(period, 'start_date'),
    to: text(period, 'end_date'),
    st: text(period, 'status') ?? 'open',
  })),

  product: {
    merge(product, book) {
      const [held] = book.rows('items').find('uid', product.id);
      if (held && knowsLater(held, book)) return;
      makeRoom(book.rows('items'), text(product, 'sku'), product, ({ c, n }, name) => isOtherItem(c, n, name));
      PRODUCT.merge(product, book);
    },
    remove: removeFrom('items'),
  },

  category: {
    merge(category, book) {
      const before = book.rows('categories').find('c', category.id)[0]?.n;
      CATEGORY.merge(category, book);
      renameGroup(book, before, text(category, 'name'));
    },
    remove: removeFrom('categories'),
  },

  warehouse: recordsIn('warehouses', 'c', (place) => ({
    c: text(place, 'id'),
    n: text(place, 'name'),
    code: text(place, 'code'),
    def: mark(place.is_default),
    arch: mark(place.active === false),
  })),

  bank_account: recordsIn('banks', 'c', (bank) => ({
    c: text(bank, 'id'),
    n: text(bank, 'name'),
    x: text(bank, 'account_code', 'institution') ?? '',
    t: text(bank, 'institution') ? 'Bank' : 'Cash',
  })),

  party: {
    merge(party, book) {
      const list = party.party_type === 'supplier' ? 'suppliers' : 'customers';
      const arch = mark(text(party, 'archived_at', 'erased_at'));
      book.count(list, putParty(book.rows(list), { arch, ...partyRow(party, book.at) }));
    },
    remove: removeFrom('customers', 'suppliers'),
  },

  employee: recordsIn('employees', 'c', (employee) => ({
    c: text(employee, 'employee_no'),
    n: text(employee, 'name'),
    d: text(employee, 'job_title') ?? 'Staff',
    dt: text(employee, 'hire_date'),
    end: text(employee, 'termination_date') ?? '',
    ...payOf(employee),
    ag: Array.isArray(employee.compensation)
      ? employee.compensation.filter(isRecord).map((agreed) => ({
          from: text(agreed, 'effective_from') ?? '',
          to: text(agreed, 'effective_to') ?? null,
          ...payOf(agreed),
        }))
      : undefined,
  })),

  // A day that is marked again replaces what was marked before.
  attendance: recordsIn(
    'attendance',
    'c',
    (day) => ({
      c: `${text(day, 'employee_id') ?? ''}|${text(day, 'work_date') ?? ''}`,
      eid: text(day, 'employee_id'),
      en: text(day, 'employee_name', 'employee_no') ?? '—',
      d: text(day, 'work_date'),
      mins: count(day.regular_minutes),
      ot: count(day.overtime_minutes),
      st: text(day, 'status') ?? 'present',
    }),
    { isTwin },
  ),

  fixed_asset: recordsIn('assets', 'c', (asset) => ({
    c: text(asset, 'asset_code'),
    n: text(asset, 'name'),
    k: text(asset, 'category') ?? 'Equipment',
    dt: text(asset, 'acquisition_date'),
    cur: currencyOf(asset),
    cost: money(asset, asset.cost_minor),
    costm: minorIfExact(asset.cost_minor),
    salv: money(asset, asset.residual_minor, true),
    life: count(asset.useful_life_months) / 12,
    acc: money(asset, asset.accumulated_minor, true),
    accm: minorIfExact(asset.accumulated_minor, true),
    r: 'Straight line',
    arch: mark(asset.status === 'disposed'),
  })),
} satisfies Record<string, PulledKind>;

/** What somebody earns, by an agreement. */
function payOf(agreed: Payload) {
  const { base_salary_minor: salary, allowance_defaults, deduction_defaults } = agreed;
  const [allowance, deduction] = [totalOf(allowance_defaults), totalOf(deduction_defaults)];
  return {
    cur: currencyOf(agreed),
    pb: text(agreed, 'pay_basis'),
    b: money(agreed, salary, true),
    bm: minorIfExact(salary, true),
    al: money(agreed, allowance, true),
    alm: minorIfExact(allowance, true),
    de: money(agreed, deduction, true),
    dem: minorIfExact(deduction, true),
  };
}

/** A customer or supplier, as the server or the device book tells them, in the words of the lists. */
export const partyRow = (party: Payload, at: string): Incoming<Party> & Whole<SharedParty> => ({
  c: text(party, 'id'),
  n: text(party, 'display_name', 'name'),
  p: text(party, 'phone') ?? '—',
  ad: text(party, 'address') ?? '',
  tn: text(party, 'tax_number') ?? '',
  em: text(party, 'email') ?? '',
  dd: typeof party.payment_terms_days === 'number' ? party.payment_terms_days : null,
  lim: moneyAuthority().format(String(wholeMinor(party.credit_limit_minor)), currencyOf(party)),
  clm: minorIfExact(party.credit_limit_minor) ?? null,
  obm: String(wholeMinor(party.opening_balance_minor)),
  sy: at,
});

const CATEGORY = recordsIn('categories', 'c', (category) => ({
  c: text(category, 'id'),
  n: text(category, 'name'),
  parent: text(category, 'parent_id') ?? null,
  arch: mark(category.active === false),
}));

/** The category of items without one. */
const UNSORTED = 'General';

/**
 * Items hold the name of their category, and the server doesn't send them again when only that changes. Items under `UNSORTED`
 * stay as they are: those of a category with that name can't be told from the others.
 */
function renameGroup(book: PulledBook, before: string | undefined, name: string | undefined): void {
  if (!before || !name || before === name || before === UNSORTED) return;
  const items = book.rows('items');
  const isInIt = (item: StockItem) => item.g === before && !knowsLater(item, book);
  for (const item of book.lists.items.filter(isInIt)) items.update(item, { g: name });
}

/** Whether the item has a later state already: a first download brings goods as they are now, and then their old changes. */
const knowsLater = ({ asOf }: StockItem, { seq }: PulledBook) => asOf !== undefined && seq <= asOf;

const PRODUCT = recordsIn('items', 'c', readProduct, {
  isTwin,
  // Only a new item starts like this. Afterwards its stock and its tax are known better here.
  seed({ qty_on_hand, track_stock }) {
    const s = quantityText(onHand(qty_on_hand));
    return { g: UNSORTED, s, ...(track_stock !== false && { fed: s }), t: 1 as const, so: 'server' };
  },
});

/** A product of which this device has nothing yet. */
export function newItem(product: Payload, book: PulledBook): StockItem {
  const { c = '', n = '', g = UNSORTED, t = 1, p = 0, k = 0, arch = 0, bc = '', neg } = termsOf(product, book);
  const item: StockItem = { g, t, so: 'server', c, n, p, k, arch, bc, uid: String(product.id), sy: book.at };
  if (neg) item.neg = neg;
  return item;
}

const ACCOUNT = recordsIn(
  'accounts',
  'c',
  (account) => ({
    c: text(account, 'code'),
    n: text(account, 'name'),
    s: text(account, 'sub_classification'),
    k: CLASSES.find((name) => CLS_TO_SERVER_TYPE[name] === account.type) ?? 'asset',
    arch: mark(false),
  }),
  { isTwin, seed: () => ({ s: '', b: 0 }) },
);

const CLASSES = Object.keys(CLS_TO_SERVER_TYPE) as AccountClass[];

/** Gives the next free code to another record that got the same code here. The server does so, too, once it has that record. */
export function makeRoom<Row extends SyncMarks & { c: string; n: string }>(
  rows: HeldRows<Row>,
  code: string | undefined,
  { id, name }: Payload,
  isOther: (held: Row, name: unknown) => boolean,
): void {
  for (const held of rows.find('c', code).filter((row) => row.uid !== id && !row.arch && isOther(row, name))) {
    rows.update(held, { c: nextOwnCode(held.c, (next) => rows.find('c', next).length > 0) });
  }
}

/** Archives an account that the server has retired. The server has nothing on it, but this device may have unsent entries. */
function retire(account: Payload, book: PulledBook): void {
  const accounts = book.rows('accounts');
  const code = text(account, 'code') ?? accounts.find('uid', account.id)[0]?.c;
  const live = accounts.find('c', code).filter(({ fresh, arch }) => !fresh && !arch);
  for (const one of live) accounts.update(one, { arch: 1 });
  if (!code || !book.accountInUse(code)) return;
  book.counts.skipped += 1;
  // The server doesn't send this again, so the mark has to be saved with the book.
  book.count('accounts', live.length);
}

/** Takes retired accounts out as soon as nothing on this device needs them. */
export function dropRetiredAccounts(book: PulledBook): void {
  const isDone = ({ arch, fresh, c }: SyncMarks & { c: string }) => arch && !fresh && !book.accountInUse(c);
  for (const account of book.lists.accounts.filter(isDone)) {
    book.rows('accounts').remove(account);
    book.count('accounts', 1);
  }
}

function readProduct(product: Payload, book: PulledBook): Incoming<StockItem> {
  return termsOf(product, book, book.rows('items').find('uid', product.id)[0]);
}

/**
 * The fields of a product that the server and the device book have in common, named as in the lists. Spread it behind other
 * fields: before them it takes ten times as long.
 */
export const productRow = (product: Payload) => ({
  c: text(product, 'sku'),
  n: text(product, 'name'),
  bc: Object.hasOwn(product, 'barcode') ? (text(product, 'barcode') ?? '') : undefined,
  p: money(product, product.selling_price_minor, true),
  neg: product.negative_stock === 'allow' ? mark(true) : undefined,
});

function termsOf(product: Payload, book: PulledBook, held?: StockItem): Incoming<StockItem> & Whole<SharedItem> {
  return {
    // The device's own book knows what was paid last; the product's record may say nothing.
    k: Number(held?.k ?? 0) > 0 ? undefined : money(product, product.cost_price_minor, true),
    arch: mark(product.active === false || text(product, 'archived_at')),
    g: book.rows('categories').find('c', product.category_id)[0]?.n || undefined,
    t: taxOf(toldTaxClass(product)),
    ...productRow(product),
  };
}

/** The number of a tax class in these lists. */
export const taxOf = (taxClass: unknown): StockItem['t'] => TAXES.get(taxClass);

const TAXES: ReadonlyMap<unknown, StockItem['t']> = new Map(
  ([0, 1, 2] as const).map((number) => [TAX_CLASSES[number], number]),
);

const totalOf = (defaults: unknown): unknown => (isRecord(defaults) ? defaults.total_minor : undefined);

const count = (value: unknown): number => Number(value ?? 0) || 0;
