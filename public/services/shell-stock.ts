import { isCostingMethod } from '../../packages/accounting-core/costing-methods.ts';
import { decimalsIn, isSignedDecimal } from '../../packages/shared/exact-text.ts';
import { writeRows } from '../core/long-list.ts';
import { html } from '../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { idleTurn } from '../platform/when-idle.ts';
import { groupThousands } from '../shared/group-thousands.ts';
import type { ExactMoney } from '../shared/money.ts';
import { publish } from '../shared/publish.ts';
import type { ItemCategory, StockItem } from '../shared/shell-records.ts';
import { readValuedItem, type ValuedItem } from '../shared/stock-lines.ts';
import { COSTS_WAIT, costsWait } from './reports/costs-waiting.ts';
import { categoryMarkup } from './stock/category-name.ts';
import { LOW } from './till/goods-tile.ts';
import { NO_FIGURE } from './till/shell-pos/values.ts';
import { documentMoney } from './values/shell-document-money.ts';

/** What the server's cost records say of the stock. */
export interface StockValuation {
  /** When it came, as hours and minutes. */
  readonly at: string;
  /** Exact texts, like the items' own. */
  readonly total: unknown;
  readonly units: unknown;
  /** By product, each as `readValuedItem` reads it. */
  readonly items: ReadonlyMap<string, string>;
  readonly reconciliation?: { readonly difference?: unknown };
}

/** How far the reading of the valuation has come. */
export interface ValuationRead {
  readonly state: 'idle' | 'offline' | 'loading' | 'ready' | 'error';
  readonly message?: string;
}

export interface StockPage {
  $(selector: string): HTMLElement | null;
  readonly items: readonly StockItem[];
  readonly categories?: readonly ItemCategory[] | undefined;
  readonly currency: string;
  readonly money: Pick<
    ExactMoney,
    'currencyExponent' | 'toMinorExact' | 'timesQtyExact' | 'divideByQtyExact' | 'format'
  >;
  readonly valuation?: StockValuation | null | undefined;
  readonly read?: ValuationRead | null | undefined;
}

/** The register of the stock: what is there, and what it is worth. */
export interface StockRegister {
  render(page: StockPage): void;
}

declare global {
  var DodevaVhellStock: StockRegister | undefined;
}

const { compare: compareNames } = new Intl.Collator();

export const installStock = () => publish('DodevaVhellStock', { render });

interface Row {
  item: StockItem;
  quantity: bigint | undefined;
  value: bigint | undefined;
  /** Worked out only for those that are shown. */
  unitCost: (() => bigint) | undefined;
  method: string;
  layers: string;
}

function render(page: StockPage): void {
  const body = page.$('#stkTable tbody');
  if (!body) return;
  const valuation = page.read?.state === 'ready' ? page.valuation : null;
  const order = orderOf(page.items);
  const { sorted } = order;
  const finder = valuation && valuedItems(valuation);
  // Made anew for what is shown: kept for all goods, they take longer than the list.
  const rowOf = (item: StockItem) => (finder ? valued(page, item, finder(item)) : estimated(page, item));
  const none = html`<tr><td colspan="7" class="mt">${inMarkup('No stock items yet.')}</td></tr>`;
  const write = () => writeRows(body, order.sorted, (item) => rowMarkup(page, rowOf(item)), { textOf });
  if (sorted.length === 0) writeRows(body, [none], String);
  else write();
  const line = page.$('#stockSub');
  const note = costsWait() ? [COSTS_WAIT] : [];
  const tellTotals = (totals: Totals) =>
    tell(line, ...summary(page, sorted.length, totals, valuation ?? null), ...note);
  newest += 1;
  const own = newest;
  // In a turn of its own: the last step of putting them in order has just held up whoever scrolls.
  void order.rest?.then(() => browserPlatform().timers.after(0, () => own === newest && write()));
  if (sorted.length <= TOGETHER) {
    tellTotals(totalsOf(sorted, rowOf));
    isOfFew = true;
    return;
  }
  if (!line?.textContent || isOfFew) tell(line, ['{count} items', { count: sorted.length }]);
  isOfFew = false;
  void addUp(sorted, rowOf, tellTotals);
}

/** So few goods are added up at once; of more, a phone takes some and answers whoever taps in between. */
const TOGETHER = 500;
const STEP = 150;
/** The line above the list speaks of no or few goods. Once a download or a list has brought many, it must not stay until they are added up. */
let isOfFew = false;
/** Counts the drawings: only the last one says its totals. */
let newest = 0;

async function addUp(items: readonly StockItem[], rowOf: (item: StockItem) => Row, done: (totals: Totals) => void) {
  const { timers } = browserPlatform();
  const own = newest;
  let totals = NOTHING;
  for (let at = 0; at < items.length; at += STEP) {
    await idleTurn(timers);
    if (own !== newest) return;
    totals = totalsOf(items.slice(at, at + STEP), rowOf, totals);
  }
  done(totals);
}

interface Order {
  readonly items: readonly StockItem[];
  readonly names: readonly string[];
  sorted: readonly StockItem[];
  /** Until then only the first ones are in their place. */
  rest?: Promise<void> | undefined;
}

let known: Order | undefined;

const byName = (one: StockItem, other: StockItem) => compareNames(one.n, other.n);

/** Names seldom change, and putting those of a large shop in order takes a phone longer than drawing them. */
function orderOf(items: readonly StockItem[]): Order {
  const isKnown = ({ n: name }: StockItem, at: number) => known?.items[at] === items[at] && known?.names[at] === name;
  if (known?.items.length !== items.length || !items.every(isKnown)) {
    known = { items: [...items], names: items.map(({ n }) => n), sorted: [] };
    putInOrder(known);
  }
  return known;
}

/** So many goods are put in order in one go: more hold up whoever scrolls a slow phone. */
const SORTED_TOGETHER = 2_000;
/** Far more than stand on the page when it opens: how many it will be is guessed from one of so many goods. */
const FIRST = 400;
const ONE_OF = 40;

/** Of a large shop the first goods at once, and the others behind them while the page is already there. */
function putInOrder(order: Order): void {
  const { items } = order;
  if (items.length <= SORTED_TOGETHER) {
    order.sorted = items.toSorted(byName);
    return;
  }
  const [first, others] = partedAfter(FIRST, items);
  first.sort(byName);
  order.sorted = [...first, ...others];
  order.rest = sortInSteps(others).then((rest) => {
    order.sorted = [...first, ...rest];
    order.rest = undefined;
  });
}

/** About so many goods that come first by their names, and the others. */
function partedAfter(count: number, items: readonly StockItem[]): [StockItem[], StockItem[]] {
  const some = items.filter((_, at) => at % ONE_OF === 0).sort(byName);
  const border = some[Math.floor(count / ONE_OF)] as StockItem;
  const [first, others]: [StockItem[], StockItem[]] = [[], []];
  for (const item of items) (byName(item, border) <= 0 ? first : others).push(item);
  return [first, others];
}

/** Halves them until few enough are left: whole parts would have to be put together in one long step. */
async function sortInSteps(items: readonly StockItem[]): Promise<StockItem[]> {
  await browserPlatform().timers.wait(0);
  if (items.length <= SORTED_TOGETHER) return items.toSorted(byName);
  const [first, others] = partedAfter(items.length / 2, items);
  // Most of them have one name.
  if (others.length === 0) return first.sort(byName);
  return [...(await sortInSteps(first)), ...(await sortInSteps(others))];
}

// What each item has

function valuedItems({ items }: StockValuation): (item: StockItem) => ValuedItem | undefined {
  // Only goods that the server hasn't named yet are looked for by it.
  let byCode: ReadonlyMap<string | null, ValuedItem> | undefined;
  return ({ uid, c }) => {
    if (uid) return items.has(uid) ? readValuedItem(items.get(uid) ?? '') : undefined;
    byCode ??= new Map([...items.values()].map(readValuedItem).map((row) => [row.sku, row]));
    return byCode.get(c);
  };
}

function valued(page: StockPage, item: StockItem, row: ValuedItem | undefined): Row {
  const quantity = readQuantity(row?.units);
  const value = readAmount(page, row?.cost_value);
  const isProven = isCostingMethod(row?.costing_method) && Number(row?.layer_count) >= 0;
  if (!row || value === undefined || !isProven || !Number.isInteger(row.layer_count)) return unverified(item, quantity);
  return {
    item,
    quantity,
    value,
    unitCost: quantity ? () => page.money.divideByQtyExact(value, documentMoney.quantityText(quantity)) : undefined,
    method: String(row.costing_method),
    layers: String(row.layer_count),
  };
}

/** At the last cost; only while nobody has asked the server, or nobody can. */
function estimated(page: StockPage, item: StockItem): Row {
  const quantity = readQuantity(item.s);
  const mayEstimate = !page.read || ['idle', 'offline'].includes(page.read.state);
  // The list keeps prices as numbers, whose shortest text is the very price.
  const cost = readAmount(page, typeof item.k === 'number' ? String(item.k) : item.k);
  if (!mayEstimate || quantity === undefined || cost === undefined || cost < 0n || (cost === 0n && quantity !== 0n)) {
    return unverified(item, quantity);
  }
  const value = page.money.timesQtyExact(cost, documentMoney.quantityText(quantity));
  return unverified(item, quantity, value, () => cost);
}

const unverified = (item: StockItem, quantity: bigint | undefined, value?: bigint, unitCost?: () => bigint): Row => ({
  item,
  quantity,
  value,
  unitCost,
  method: 'Not known yet',
  layers: NO_FIGURE,
});

function readQuantity(value: unknown): bigint | undefined {
  const [whole, decimals = ''] = exactText(value)?.split('.') ?? [];
  if (whole === undefined || /[1-9]/.test(decimals.slice(4))) return undefined;
  return BigInt(whole + decimals.slice(0, 4).padEnd(4, '0'));
}

function readAmount({ money, currency }: StockPage, value: unknown): bigint | undefined {
  const text = exactText(value);
  if (!text || decimalsIn(text) > money.currencyExponent(currency)) return undefined;
  return money.toMinorExact(text, currency);
}

function exactText(value: unknown): string | undefined {
  const text = typeof value === 'string' || Number.isSafeInteger(value) ? String(value) : '';
  return isSignedDecimal(text) ? text : undefined;
}

// What is written

const textOf = ({ n: name, c: code, bc: barcode, g: category }: StockItem): string =>
  [name, code, barcode, category].join(' ');

function rowMarkup(
  { categories, money, currency }: StockPage,
  { item, quantity, value, unitCost, method, layers }: Row,
): string {
  const { c: code, n: name, g: category } = item;
  const onHand = quantity === undefined ? NO_FIGURE : units(quantity);
  const isLow = quantity !== undefined && quantity <= LOW;
  const amount = (minor: bigint | undefined) =>
    minor === undefined ? NO_FIGURE : groupThousands(money.format(minor, currency));
  return html`<tr>
    <td class="named"><button type="button" class="link" data-edit="item" data-code="${code}" aria-label="${say(['Edit {name}', { name }])}"><b><bdi data-no-i18n>${name}</bdi></b></button></td>
    <td class="nowrap">${categoryMarkup(category || undefined, categories)}</td>
    <td class="num sum${isLow ? ' low' : ''}">${onHand}</td>
    <td class="num">${amount(unitCost?.())}</td>
    <td class="num" data-side="${say('Value')}">${amount(value)}</td>
    <td>${layers}</td>
    <td class="nowrap">${inMarkup(method)}</td>
  </tr>`;
}

function summary(
  page: StockPage,
  count: number,
  { quantity: total, value: worth }: Totals,
  valuation: StockValuation | null,
): Phrase[] {
  const { money, currency, read } = page;
  const isEstimate = !read || read.state === 'idle' || read.state === 'offline';
  const phrases: Phrase[] = [];
  if (count === 0) {
    phrases.push('No items yet');
  } else {
    phrases.push(count === 1 ? '1 item' : ['{count} items', { count }], '·');
    phrases.push(
      total === undefined ? 'Quantity unavailable for some items' : unitsOf(units(total), valuation !== null),
      '·',
    );
    phrases.push(
      worth === undefined
        ? 'Value unavailable for some items'
        : [
            valuation ? '{amount} at cost' : '{amount} estimated value',
            { amount: groupThousands(money.format(worth, currency)) },
          ],
    );
  }
  phrases.push('·');
  if (valuation) {
    phrases.push('What your stock has cost you. The average cost of one is rounded.');
    const difference = readAmount(page, valuation.reconciliation?.difference ?? '0');
    if (difference === undefined) phrases.push('Ledger reconciliation is unavailable.');
    else if (difference !== 0n)
      phrases.push(
        'Stock and books don’t agree on its value. Ask your accountant to look at the Stock Valuation report.',
      );
  } else if (isEstimate) {
    phrases.push('An estimate, from what each item cost last.');
  } else {
    phrases.push(read?.message || 'The value of your stock can’t be shown now. Open Stock again.');
  }
  return phrases;
}

/** Undefined where one item has none. */
type Totals = Readonly<Record<'quantity' | 'value', bigint | undefined>>;
const NOTHING: Totals = { quantity: 0n, value: 0n };

function totalsOf(items: readonly StockItem[], rowOf: (item: StockItem) => Row, before = NOTHING): Totals {
  let { quantity, value } = before;
  for (const item of items) {
    const row = rowOf(item);
    quantity = quantity === undefined || row.quantity === undefined ? undefined : quantity + row.quantity;
    value = value === undefined || row.value === undefined ? undefined : value + row.value;
  }
  return { quantity, value };
}

const units = (scaled: bigint): string => groupThousands(documentMoney.quantityText(scaled));

function unitsOf(quantity: string, isCurrent: boolean): Phrase {
  if (quantity === '1') return isCurrent ? '1 unit' : '1 unit, as last known';
  return [isCurrent ? '{quantity} units' : '{quantity} units, as last known', { quantity }];
}
