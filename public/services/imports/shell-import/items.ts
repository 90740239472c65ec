import { TAX_CLASSES } from '../../../../packages/accounting-core/offline-sales-context.ts';
import { divRound, powerOfTen } from '../../../../packages/shared/decimal.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { isOtherItem, itemWithZeros, lostZeros, soldAs } from '../../../shared/own-codes.ts';
import type { ShellSettings, StockItem } from '../../../shared/shell-records.ts';
import { hasOwnRates } from '../../taxes/shell-tax-state.ts';
import { documentMoney } from '../../values/shell-document-money.ts';
import { GOODS, type GoodsColumn, unknownPrice } from '../list-headings.ts';
import { writtenQuantity } from '../written-amount.ts';
import {
  archivedLeft,
  codeKeeper,
  type ImportFile,
  type ImportGround,
  type ImportKind,
  type Kept,
  leftOut,
  type Rename,
  readAmount,
  refuseCell,
  refuseRepeat,
  refuseRow,
} from './kind.ts';
import { countRepeats, stableId } from './stable-id.ts';

/** What is taken from a list. People are told that any other column isn't imported. */
const READ: readonly string[] = [
  ...(['name', 'sku', 'barcode', 'category_name', 'purchase_price', 'selling_price'] satisfies GoodsColumn[]),
  ...(['total_value', 'opening_qty', 'tax_rate'] satisfies GoodsColumn[]),
];
/** What only the server keeps. */
const ONLINE: readonly string[] = ['brand', 'min_stock', 'unit'] satisfies GoodsColumn[];

export const items: ImportKind = {
  file: 'items.csv',
  columns: ['name', 'sku', 'category', 'sale_price', 'unit_cost', 'total_value', 'opening_qty', 'tax_rate'],
  examples: [
    ['Sugar 50kg Bag', 'SKU-1001', 'Grocery', '4800', '3744', '', '25', '0'],
    // Its stock is valued as a whole.
    ['Example Item', 'SKU-1004', 'General', '2450', '', '76440', '40', '18'],
  ],
  path: '/products/bulk-import',
  bodyKey: 'products',
  headings: GOODS,
  unread: Object.keys(GOODS).filter((column) => ![...READ, ...ONLINE].includes(column)),
  online: ONLINE,
  refusal: unknownPrice,
  open: itemFile,
};

/** What a row says. A blank cell says nothing, and leaves an item that is there already as it is. */
interface ItemRow {
  sku: string;
  /** Whether the row had no code, so that it has one that nobody typed. */
  readonly isCodeless: boolean;
  name: string;
  readonly category: string;
  barcode: string;
  readonly price: number | undefined;
  readonly cost: number | undefined;
  /** How many lie there, in ten-thousandths. */
  readonly quantity: bigint | undefined;
  readonly taxClass: StockItem['t'];
  /** What only the server keeps. */
  readonly more: Readonly<Record<string, string>>;
  item: StockItem | undefined;
  /** Why its barcode can't be its own. */
  problem?: Phrase;
  /** The id of the item that the row begins. By it, one without a code is known again after it was given another name. */
  id: string;
}

const ONE_THING = powerOfTen(4);
const QUANTITY = /^\d+(?:\.\d{1,4}0*)?$/;
const PERCENT = /^(\d+(?:\.\d*)?)\s*%?$/;

function itemFile(ground: ImportGround): ImportFile {
  const { D, importMoneyText } = ground;
  const codes = codeKeeper('sku');
  const rows: ItemRow[] = [];
  let openingsLeft = 0;
  let opened: ReadonlyMap<string, readonly bigint[]> | undefined;
  /** The names of items that people have put away: a list doesn't bring them back. */
  const archived: string[] = [];

  function toRequest({
    id,
    sku,
    name,
    category,
    barcode,
    price,
    cost,
    quantity = 0n,
    taxClass,
    more,
    item,
  }: ItemRow): object {
    const amount = (minor: number | undefined) => (minor === undefined ? null : importMoneyText(minor));
    // A new item has a price and a cost, if only of zero; one that is there keeps its own.
    const given = (minor: number | undefined) => amount(item ? minor : (minor ?? 0));
    return {
      sku,
      name,
      selling_price: given(price),
      purchase_price: given(cost),
      opening_qty: documentMoney.quantityText(quantity),
      category_name: category && category !== 'General' ? category : null,
      ...(barcode && { barcode }),
      ...more,
      id: (isOnServer(item) ? item.uid : !item && id) || null,
      tax_class: taxClass === undefined && item ? null : TAX_CLASSES[taxClass ?? 0],
    };
  }

  function add({ id, sku, name, category, barcode, price = 0, cost = 0, quantity = 0n, taxClass = 0 }: ItemRow): Kept {
    const stock = documentMoney.quantityText(quantity);
    D.items.push({
      c: sku,
      n: name,
      g: category || 'General',
      t: taxClass,
      p: importMoneyText(price),
      k: importMoneyText(cost),
      s: stock,
      oq: stock,
      ...(id && { uid: id }),
      ...(barcode && { bc: barcode }),
    });
    return 'created';
  }

  /** Whether the device book, where there is one, has that count of an item: the list that brought it may come again. */
  function isOpenedWith({ uid = '' }: StockItem, quantity: bigint): boolean {
    const book = globalThis.__ZarlenCanonicalRead;
    opened ??= (book?.available?.() && book.openedStock()) || new Map();
    return opened.get(uid)?.includes(quantity) === true;
  }

  function change(item: StockItem, { name, category, barcode, price, cost, quantity, taxClass }: ItemRow): Kept {
    if (item.arch) {
      archived.push(item.n);
      return 'skipped';
    }
    const terms: Partial<StockItem> = { n: name };
    if (category) terms.g = category;
    if (barcode && !lostZeros(barcode, item.bc)) terms.bc = barcode;
    if (taxClass !== undefined) terms.t = taxClass;
    if (price !== undefined) terms.p = importMoneyText(price);
    // What the server knows of an item's cost and stock comes from its documents.
    if (isOnServer(item)) openingsLeft += quantity && !isOpenedWith(item, quantity) ? 1 : 0;
    else {
      if (cost) terms.k = importMoneyText(cost);
      // The server may have posted what was on its way before.
      const isSent = Boolean(item.so || item.oso_id);
      if (isSent && quantity && quantity !== documentMoney.signedQuantity(item.oq ?? 0)) openingsLeft += 1;
      else if (quantity !== undefined && !isSent) Object.assign(terms, openingOf(item, quantity));
    }
    return ground.editRecord(item, terms) ? 'updated' : 'skipped';
  }

  return {
    read(row, at) {
      const name = row.cell('name');
      const typed = row.cell('sku');
      const sku = typed || `SKU-${1001 + at}`;
      if (typed) codes.add(sku);
      // In messages, an item without a code is called by its name. The code that was made up for it says nothing to anybody.
      const item = { sku: typed || name };
      const quantityText = writtenQuantity(row.figure('opening_qty')).quantity;
      if (quantityText && !QUANTITY.test(quantityText)) {
        const isTooFine = /^\d+\.\d+$/.test(quantityText);
        const problem = isTooFine ? TOO_FINE : 'the quantity of {sku} is not a number';
        refuseCell([problem, item], quantityText, 'quantity');
      }
      const quantity = quantityText ? documentMoney.quantity(withoutZeros(quantityText)) : undefined;
      const amountOf = (text: string, problem: string) =>
        text ? readAmount(ground, text, [problem, item]) : undefined;
      const unitCost = amountOf(row.figure('purchase_price'), '{sku} unit cost is not a valid amount');
      const total = amountOf(row.figure('total_value'), '{sku} total value is not a number or valid amount');
      const price = amountOf(row.figure('selling_price'), '{sku} sale price is not a valid amount');
      if ([price, unitCost, total].some((amount) => Number(amount) < 0)) {
        refuseRow(['{sku} prices and stock value cannot be negative', item]);
      }
      const cost = costOf(ground, item.sku, { quantity: quantity ?? 0n, unitCost, total });
      const least = writtenQuantity(row.figure('min_stock')).quantity;
      if (least && !QUANTITY.test(least))
        refuseCell(['the minimum stock of {sku} is not a number', item], least, 'quantity');
      const more = Object.entries({ brand: row.cell('brand'), unit: row.cell('unit'), min_stock: least });
      const read: ItemRow = {
        sku,
        isCodeless: !typed,
        name,
        category: row.cell('category_name'),
        price,
        cost,
        quantity,
        barcode: row.figure('barcode'),
        taxClass: taxClassOf(row.figure('tax_rate'), item.sku, ground.S),
        more: Object.fromEntries(more.filter(([, text]) => text)),
        item: undefined,
        id: '',
      };
      rows.push(read);
      return {
        needsServer: Boolean(quantity) || Object.keys(read.more).length > 0,
        check: () => read.problem && refuseRepeat(read.problem),
        toRequest: () => toRequest(read),
        keep: () => (read.item ? change(read.item, read) : add(read)),
      };
    },

    remark() {
      const count = rows.filter(({ item, price }) => !item && !price).length;
      // A list without that column would sell everything untaxed, and nobody would notice before the tax return.
      const untaxed = ground.S.gst ? rows.filter(({ item, taxClass }) => !item && taxClass === undefined).length : 0;
      return (
        archivedLeft(archived) ??
        leftOut(openingsLeft) ??
        (untaxed > 0 ? ['{count} new item(s) have no tax_rate: sold without tax', { count: untaxed }] : undefined) ??
        (count > 0 ? ['{count} new item(s) have no selling price', { count }] : undefined)
      );
    },

    match: () => matchItems(rows, ground),
  };
}

/** Finds for which item each row stands: by its code, else by its name. Gives those that get another name. */
async function matchItems(rows: readonly ItemRow[], { D, business, normName }: ImportGround): Promise<Rename[]> {
  const live = D.items.filter(({ arch }) => !arch);
  const byCode = new Map(live.map((item) => [item.c, item]));
  const byOldCode = new Map(D.items.map((item) => [item.c, item]));
  // Two items of one name are two items, also when their list comes again. An archived one is meant last.
  const byName = new Map<string, StockItem[]>();
  for (const item of [...live, ...D.items.filter(({ arch }) => arch)])
    byName.set(normName(item.n), [...(byName.get(normName(item.n)) ?? []), item]);
  const taken = new Set([...byOldCode.keys(), ...rows.filter(({ isCodeless }) => !isCodeless).map(({ sku }) => sku)]);
  const byId = new Map(D.items.map((item) => [item.uid, item]));
  const repeats = countRepeats();
  await Promise.all(
    rows.map(async (row) => {
      if (!row.isCodeless) return;
      const terms = [business, 'items', normName(row.name)];
      row.id = await stableId(...terms, repeats(...terms));
    }),
  );
  const found = new Set<StockItem>();
  const find = (row: ItemRow, item: StockItem | undefined) => {
    if (!item || found.has(item)) return;
    Object.assign(row, { item, sku: item.c });
    found.add(item);
  };
  for (const row of rows) {
    if (row.isCodeless) continue;
    const old = byOldCode.get(row.sku);
    find(row, byCode.get(row.sku) ?? (old && !isOtherItem(row.sku, old.n, row.name) ? old : undefined));
  }
  for (const row of rows) {
    if (row.isCodeless || row.item || byOldCode.has(row.sku)) continue;
    const terms = { itemOf: (code: string) => byCode.get(code), nameOf: ({ n }: StockItem) => n };
    find(row, itemWithZeros({ code: row.sku, name: row.name }, terms));
  }
  const sold = live.filter(({ neg }) => neg).map((item) => ({ item, code: item.c, name: item.n, barcode: item.bc }));
  for (const row of rows) {
    if (row.isCodeless || row.item) continue;
    const left = sold.filter(({ item }) => !found.has(item));
    const item = soldAs(left, { name: row.name, codes: [row.sku, row.barcode] })?.item;
    // From now on it is found by this code, too.
    if (item && !item.bc) row.barcode ||= row.sku;
    find(row, item);
  }
  const named = ({ name }: ItemRow) => byName.get(normName(name))?.filter((item) => !found.has(item)) ?? [];
  const codeless = rows.filter(({ isCodeless }) => isCodeless);
  const settle = (itemOf: (row: ItemRow) => StockItem | undefined) => {
    for (const row of codeless) if (!row.item) find(row, itemOf(row));
  };
  // Whatever an item was called before, its name now belongs to it alone.
  settle((row) => named(row).find(({ uid }) => uid === row.id));
  settle((row) => named(row).find(({ arch }) => !arch));
  settle(({ id }) => byId.get(id));
  settle((row) => named(row)[0]);
  const renamed = new Set<ItemRow>();
  const scan = scanner(live, normName);
  for (const row of rows) {
    const item = scan(row, found);
    if (item) renamed.add(row);
    find(row, item);
  }
  for (const row of codeless) {
    if (!row.item) row.sku = nextFree(row.sku, taken);
    else if (!renamed.has(row) && normName(row.item.n) !== normName(row.name)) row.name = row.item.n;
    // The item that had this name stands for another row, and mustn't be overwritten.
    if (!row.item && byId.has(row.id)) row.id = '';
  }
  return rows.flatMap(({ item, name }) =>
    item && !item.arch && normName(item.n) !== normName(name) ? [{ from: item.n, to: name }] : [],
  );
}

const CODE_TAKEN = 'The code {code} belongs to {name}. Write that name in the file, or give this item another code.';
const BARCODE_TAKEN = 'The barcode {code} belongs to {name}. Write that name in the file, or leave the barcode out.';
const BARCODE_TWICE =
  'The barcode {code} stands in this file twice, first for {name}. If both rows are one item, make them one row; else leave the barcode out of one.';

/** Finds items by what is printed on them, whatever they are called. A row that would give one barcode to two things gets its `problem`. */
function scanner(live: readonly StockItem[], normName: ImportGround['normName']) {
  const owners = new Map(live.flatMap((item) => [item.c, item.bc].map((code) => [code, item] as const)));
  const brought = new Map<string, string>();
  return (row: ItemRow, found: ReadonlySet<StockItem>): StockItem | undefined => {
    const { item, isCodeless, sku, barcode, name } = row;
    const code = barcode || (isCodeless ? '' : sku);
    if (!code || item?.bc === code || item?.c === code) return undefined;
    const owner = owners.get(code);
    const isFree = owner && !item && !found.has(owner);
    // A list that has codes of its own may have one barcode for two things.
    if (isFree && (isCodeless || normName(owner.n) === normName(name))) return owner;
    const before = brought.get(code);
    if (owner) row.problem = [barcode ? BARCODE_TAKEN : CODE_TAKEN, { code, name: owner.n }];
    else if (before !== undefined) row.problem = [BARCODE_TWICE, { code, name: before }];
    else brought.set(code, name);
    return undefined;
  };
}

/** A new opening quantity moves what is on hand by as much: some may have been sold since. */
function openingOf({ s, oq }: StockItem, quantity: bigint): Partial<StockItem> {
  const opened = documentMoney.signedQuantity(oq ?? s ?? 0);
  const onHand = documentMoney.signedQuantity(s ?? 0) + quantity - opened;
  return { oq: documentMoney.quantityText(quantity), s: documentMoney.quantityText(onHand) };
}

interface Valuation {
  readonly quantity: bigint;
  readonly unitCost: number | undefined;
  readonly total: number | undefined;
}

/** The cost of one unit, from whichever figure the row has. Of two that disagree neither is believed. */
function costOf(ground: ImportGround, sku: string, { quantity, unitCost, total }: Valuation): number | undefined {
  if (total === undefined) {
    // Opening stock without a cost would book its first sale wholly as profit.
    if (unitCost !== undefined || quantity === 0n || !ground.S.online) return unitCost;
    refuseRow(['{sku} has a quantity, but not what it cost', { sku }]);
  }
  if (unitCost === undefined) {
    if (quantity === 0n) refuseRow(['{sku} has a value, but no quantity', { sku }]);
    return Number(divRound(BigInt(total) * ONE_THING, quantity));
  }
  const computed = divRound(BigInt(unitCost) * quantity, ONE_THING);
  const distance = computed > BigInt(total) ? computed - BigInt(total) : BigInt(total) - computed;
  // A rounded unit cost is off by up to a minor unit for each piece.
  if (quantity > 0n && distance > (quantity + ONE_THING - 1n) / ONE_THING + 1n) {
    const figures = { computed: ground.importMoneyText(computed), total: ground.importMoneyText(total) };
    refuseRow(['{sku}: cost times quantity is {computed}, but the total says {total}', { sku, ...figures }]);
  }
  return unitCost;
}

const TOO_FINE = 'the quantity of {sku} has more than four decimals';

/**
 * Any rate makes an item taxable; which rate applies is the tax rules' matter. Where goods can have a rate of their own, one that
 * isn't the usual rate says so.
 */
function taxClassOf(
  text: string,
  sku: string,
  { cur, gst = 0 }: Partial<Pick<ShellSettings, 'cur' | 'gst'>>,
): StockItem['t'] {
  if (!text) return undefined;
  // An exported list has the class: the rate may be another one by now.
  const told = (TAX_CLASSES as readonly string[]).indexOf(text.toLowerCase());
  if (told >= 0) return told as StockItem['t'];
  const [, rate] = PERCENT.exec(text) ?? [];
  if (rate === undefined) refuseCell(['{sku} tax rate is not a number', { sku }], text, 'rate');
  if (Number(rate) === 0) return 0;
  return hasOwnRates(cur) && gst > 0 && Number(rate) !== gst ? 2 : 1;
}

const withoutZeros = (text: string) => (text.includes('.') ? text.replace(/0+$/, '').replace(/\.$/, '') : text);

function nextFree(code: string, taken: Set<string>): string {
  let number = Number(code.slice('SKU-'.length));
  while (taken.has(`SKU-${number}`)) number += 1;
  taken.add(`SKU-${number}`);
  return `SKU-${number}`;
}
