import { redrawRow, writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { isNarrow } from '../../../core/widths.ts';
import { writeList } from '../../../core/write-list.ts';
import { frontOf, makerOf } from '../../../shared/put-off.ts';
import { textFinder } from '../../../shared/search-text.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import { categoryMarkup } from '../../stock/category-name.ts';
import { goodsTile, hidesMaterial, isSoldOut } from '../goods-tile.ts';
import { attempt, type CounterValues } from './values.ts';

export const posCatOf = ({ g }: Pick<StockItem, 'g'>): string => g || 'General';

/**
 * Of a book that was opened this moment, a phone shows those of the first goods until the others are read, too. Elsewhere they may
 * take a second line, which would push the goods away from under a finger.
 */
export function posCats({ $, COUNTER_STATE, D }: CounterValues): void {
  const own = new Set<string>();
  (isNarrow() ? frontOf(D, 'items') : D.items).forEach((item) => {
    if (!item.arch) own.add(posCatOf(item));
  });
  const chip = (category: string, text: unknown) => {
    const isOn = category === COUNTER_STATE.cat;
    return html`<button type="button" class="tab${isOn ? ' on' : ''}" aria-pressed="${isOn}" data-pcat="${category}">${text}</button>`;
  };
  const chips = [...own].map((name) => chip(name, categoryMarkup(name, D.categories)));
  writeList($('#posCats'), [chip('All', inMarkup('All')), ...chips]);
}

/**
 * The goods that the person looks for, in the order of the book. What has no price, such as material, comes last. Right
 * after the PIN `forEach` is through all goods in a third of the time that `for` takes. The first ones stand there before the
 * others are read, and stay where they are when these come.
 */
function goodsOnShow({ COUNTER_STATE: { cat, q }, D }: CounterValues): StockItem[] {
  const wanted = q.trim();
  // Whoever looks for something has it looked for among all.
  const isFirst = !wanted && cat === 'All' && makerOf(D, 'items') !== undefined;
  const first = isFirst ? frontOf(D, 'items').filter((item) => !item.arch && !hasNoPrice(item)) : [];
  return first.length > 0 ? first : goodsAmong(D.items, cat, wanted);
}

function goodsAmong(items: readonly StockItem[], cat: string, wanted: string): StockItem[] {
  const finds = textFinder(wanted);
  const holds = (text: string | undefined) => text !== undefined && finds(text);
  const [priced, priceless]: [StockItem[], StockItem[]] = [[], []];
  items.forEach((item) => {
    if (item.arch || (cat !== 'All' && posCatOf(item) !== cat)) return;
    if (wanted && !holds(item.n) && !holds(item.c) && !holds(item.bc)) return;
    (hasNoPrice(item) ? priceless : priced).push(item);
  });
  const isWhole = !wanted && cat === 'All';
  if (priceless.length === 0 || (isWhole && priced.length > 0 && hidesMaterial())) return priced;
  return [...priced, ...priceless];
}

/** Each drawing asks this of all goods, and reading a number takes ten times as long as its first digit. */
const hasNoPrice = ({ p }: StockItem): boolean => !(typeof p === 'string' && p >= '1') && Number(p) === 0;

export function posGrid(values: CounterValues): void {
  const { $, COUNTER_STATE, D } = values;
  const grid = $('#posGrid');
  const goods = goodsOnShow(values);
  values.offerNewItem(goods.length === 0);
  if (goods.length === 0) {
    const isEmptyShop = !COUNTER_STATE.q && COUNTER_STATE.cat === 'All';
    const nothing = isEmptyShop ? 'No stock items yet.' : 'No item matches that search.';
    writeRows(grid, [html`<p class="mt">${inMarkup(nothing)}</p>`], String);
    return;
  }
  // Only what tells goods apart: the code where two have one name, the tax where others pay it.
  const areTaxed = values.rateFor({ t: 1 }) > 0;
  let names: NamesByLength | undefined;
  const tileOf = (item: StockItem) => {
    names ??= byLength(goods);
    const code = isTwice(item.n, names) ? [html`<bdi>${item.c}</bdi>`] : [];
    return tile(values, item, areTaxed && item.t === 0 ? [...code, inMarkup('Zero-rated').markup] : code);
  };
  writeRows(grid, goods, tileOf, { isSearched: true, isLong: makerOf(D, 'items') !== undefined });
}

type NamesByLength = ReadonlyMap<number, readonly string[]>;

/** To look for a name among 20,000 takes a phone 4 ms for each tile, and a set of them longer still: few have one length. */
function byLength(goods: readonly StockItem[]): NamesByLength {
  const names = new Map<number, string[]>();
  goods.forEach(({ n }) => {
    const alike = names.get(n.length);
    if (alike) alike.push(n);
    else names.set(n.length, [n]);
  });
  return names;
}

function isTwice(name: string, names: NamesByLength): boolean {
  const alike = names.get(name.length) ?? [];
  return alike.indexOf(name) !== alike.lastIndexOf(name);
}

export const posTile = ({ $, item }: CounterValues, code: string): boolean => redrawRow($('#posGrid'), item(code));

function tile(
  { inCart, posPrice, mayReceive, stockForSale }: CounterValues,
  item: StockItem,
  notes: readonly string[],
): string {
  const { c: code, n: name, neg } = item;
  const stock = attempt(() => stockForSale(item));
  const isFree = Boolean(neg);
  const price = attempt(() => posPrice(item.p));
  const mark = safeHtml(html`data-add="${code}"`);
  const product = goodsTile({ name, price, stock, isFree, onBill: inCart(code)?.q, notes, mark });
  if (!isSoldOut({ stock, isFree }) || stock === undefined || !mayReceive()) return product;
  return html`<div class="prod-out">${safeHtml(product)}
    <button type="button" class="link" data-sheet="grn" data-record="${code}">${inMarkup('New Purchase')} <bdi class="sr-only" data-no-i18n>${name}</bdi></button>
  </div>`;
}
