/*
 * Builds the elements that describe one draft: a paragraph with party and day, a list of its
 * goods, and a tax line when the body has a rate. Names are looked up by id in the local book,
 * while quantities, rate and prices are read from the draft's own body. A part that is missing is
 * left out by `joined`.
 */
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { element } from '../../core/element.ts';
import { fmt } from '../../core/fmt.ts';
import { percentOf } from '../taxes/shell-tax-state.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { type Body, linesIn, offlineMoney, pickAmount, pickText } from './offline-body-map-values.ts';
import type { OfflineStockDraft } from './offline-stock-policy-drafts.ts';

/** What a stock draft asks for, a sale or purchase that was refused for its stock: in the names and amounts that people know. */
export function draftTerms(book: LocalBook, { body }: Pick<OfflineStockDraft, 'body'>): HTMLElement[] {
  const { tenantId, functionalCurrency } = book.identity;
  // Table and column become part of the SQL text, so pass only fixed words here; id and tenant are
  // bound as parameters.
  const nameIn = (table: 'parties' | 'products', column: string, id: string | undefined) => {
    const sql = `SELECT ${column} AS name FROM ${table} WHERE id = ? AND tenant_id = ?`;
    return id && book.raw().get(sql, [id, tenantId])?.name;
  };
  const party = nameIn('parties', 'display_name', pickText(body, 'supplier_id', 'customer_id'));
  const day = pickText(body, 'purchase_date', 'order_date', 'sale_date');
  const rate = pickText(body, 'tax_rate_ppm');
  const items = linesIn(body.items).map((item) => {
    const id = pickText(item, 'product_id', 'productId');
    // A product that the book doesn't find is shown by its id: quantity 3 of an unknown `p7` reads
    // "3 × p7".
    const goods = `${pickText(item, 'qty')} × ${nameIn('products', 'name', id) ?? id}`;
    return element('li', {}, joined(goods, priceOf(item, functionalCurrency)));
  });
  return [
    element('p', { 'data-no-i18n': '' }, joined(party, day && fmt.date(day))),
    element('ul', { 'data-no-i18n': '' }, ...items),
    ...(rate ? [element('p', {}, element('span', {}, 'Tax'), ' ', element('bdi', {}, `${percentOf(rate)}%`))] : []),
  ];
}

const joined = (...parts: unknown[]) => parts.filter(Boolean).join(' · ');

function priceOf(item: Body, currency: string): string | undefined {
  try {
    // Cost goes before price, and `??` keeps a cost of zero instead of moving on to the price.
    const minor =
      pickAmount(item, currency, 'unit_cost_minor', 'cost', 'unit_cost') ??
      pickAmount(item, currency, 'unit_price_minor', 'unit_price', 'rate', 'price');
    return minor === undefined ? undefined : documentMoney.amount(offlineMoney().format(minor, currency));
  } catch {
    // The original request shows what was typed.
    return undefined;
  }
}
