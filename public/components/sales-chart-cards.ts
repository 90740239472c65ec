/*
 * Turns one day's sales figures into two cards of markup: a breakdown that can be seen as bars or
 * as a ring, and a list of products. The frame, the figures above the breakdown and the products
 * are written once per call, and then the breakdown alone is drawn again whenever one of its two
 * buttons is clicked. Lengths pass through `sizeOf` and `shareOf`, which make them percentages,
 * while the written amounts are formatted from the values as given. Nothing is kept between calls,
 * so new figures need a new call, which begins with the bars again.
 */
import { addStyle } from '../core/add-style.ts';
import { wantsStillness } from '../core/counters.ts';
import type { Amount } from '../core/fmt.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import look from '../styles/sales-chart-cards.css';

/** What was sold today. A figure that is missing is drawn as nothing. */
export interface SalesOfToday {
  readonly todaySales: Readonly<Partial<Record<'revenue' | 'count' | 'profit' | 'received' | 'due', Amount>>>;
  /** In the order in which they are to stand. */
  readonly topProducts: readonly {
    readonly product_id: string;
    readonly product_name?: string | null;
    readonly revenue?: Amount;
    readonly qty?: Amount;
  }[];
}

type Chart = 'bar' | 'donut';

const MOST_PRODUCTS = 5;
const BARS = [
  ['Revenue', 'revenue'],
  ['Profit', 'profit'],
  ['Received', 'received'],
  ['Amount due', 'due'],
] as const;
/**
 * Revenue isn't a slice: it stands in the middle of the ring. The order here is the order around
 * the ring and in its list of names.
 */
const SLICES = [
  ['Received', 'received'],
  ['Amount due', 'due'],
  ['Profit', 'profit'],
] as const;

/** How long a bar is. The figure beside it is the exact one. */
const sizeOf = (value: Amount): number => Math.max(0, Number(value ?? 0) || 0);
/**
 * Gives a percentage: 30 of 120 is 25. A whole of 0 gives 0, where dividing would put NaN into the
 * styles.
 */
const shareOf = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : 0);
const money = (value: Amount) => safeHtml(html`<b class="num" dir="ltr" data-no-i18n>${fmt.money(value ?? 0)}</b>`);

/** Draws today's sales as two cards. Each bar and slice has its name and amount in words, so that nobody needs its colour. */
export function renderSalesChartCards(container: HTMLElement | null, sales: SalesOfToday): void {
  if (!container) return;
  addStyle(look);
  const { revenue, count, profit } = sales.todaySales;
  // The value goes in as markup, unescaped, so it has to be finished markup already. `money` gives
  // an object, hence its `.markup` at the calls.
  const figure = (label: string, value: unknown) =>
    html`<div><small>${inMarkup(label)}</small>${safeHtml(String(value))}</div>`;
  const tab = (chart: Chart, label: string) =>
    html`<button type="button" class="btn" data-chart="${chart}" aria-pressed="${String(chart === 'bar')}">${inMarkup(label)}</button>`;
  container.innerHTML = html`<div class="sales-charts" data-still="${String(wantsStillness())}">
    <section class="card">
      <div class="page-head"><h2>${inMarkup("Today's Sales Breakdown")}</h2>
        <div class="row-actions">${safeHtml(tab('bar', 'Bars') + tab('donut', 'Donut'))}</div></div>
      <div class="sales-charts__figures">${safeHtml(
        figure('Revenue', money(revenue).markup) +
          figure('Invoices', html`<b class="num" data-no-i18n>${fmt.num(count ?? 0)}</b>`) +
          figure('Est. Profit', money(profit).markup),
      )}</div>
      <div data-breakdown></div>
    </section>
    <section class="card"><h2>${inMarkup('Top-Performing Products')}</h2>${safeHtml(productsMarkup(sales))}</section>
  </div>`;

  // The buttons stay in place and only change their pressed state, so the focus remains on the one
  // that was clicked.
  const draw = (chart: Chart) => {
    for (const button of container.querySelectorAll<HTMLElement>('[data-chart]')) {
      button.setAttribute('aria-pressed', String(button.dataset.chart === chart));
    }
    const place = container.querySelector('[data-breakdown]');
    if (place) place.innerHTML = (chart === 'bar' ? barsMarkup : ringMarkup)(sales);
  };
  for (const button of container.querySelectorAll<HTMLElement>('[data-chart]')) {
    button.addEventListener('click', () => draw(button.dataset.chart === 'donut' ? 'donut' : 'bar'));
  }
  draw('bar');
}

function barsMarkup({ todaySales }: SalesOfToday): string {
  // The highest bar fills its column and the others are measured against it. A loss counts as 0
  // here: its bar has no height, but its amount is still written.
  const highest = Math.max(...BARS.map(([, name]) => sizeOf(todaySales[name])));
  const bars = BARS.map(([label, name]) => {
    const height = shareOf(sizeOf(todaySales[name]), highest);
    return html`<li data-figure="${name}">${money(todaySales[name])}
      <span class="sales-charts__column"><i style="height: ${height}%"></i></span>${inMarkup(label)}</li>`;
  });
  return html`<ul class="sales-charts__bars">${safeHtml(bars.join(''))}</ul>`;
}

/** A loss has no place in a ring. */
function ringMarkup({ todaySales }: SalesOfToday): string {
  const slices = SLICES.filter(([, name]) => sizeOf(todaySales[name]) > 0);
  if (slices.length === 0) return html`<p class="muted">${inMarkup('No metric data to display in donut chart')}</p>`;
  // The sum of the slices, not the revenue, so that the arcs close the ring. Received 60, due 40
  // and profit 25 make 125, with shares of 48, 32 and 20.
  const whole = slices.reduce((sum, [, name]) => sum + sizeOf(todaySales[name]), 0);
  let start = 0;
  const arcs = slices.map(([, name]) => {
    const share = shareOf(sizeOf(todaySales[name]), whole);
    // `pathLength` makes the dashes count in percent. The gap of 100 keeps a second dash from
    // showing, and the negative offset moves an arc on to where the one before ended: 0, 48 and 80
    // for the shares above.
    const arc = html`<circle data-figure="${name}" cx="50" cy="50" r="36" pathLength="100" stroke-dasharray="${share} 100" stroke-dashoffset="${-start}" />`;
    start += share;
    return arc;
  });
  const names = slices.map(
    ([label, name]) =>
      html`<li data-figure="${name}"><i class="sales-charts__key"></i>${inMarkup(label)} ${money(todaySales[name])}</li>`,
  );
  return html`<div class="sales-charts__ring">
    <svg viewBox="0 0 100 100" aria-hidden="true">${safeHtml(arcs.join(''))}</svg>
    <div><small>${inMarkup('TOTAL SALES')}</small>${money(todaySales.revenue)}<ul>${safeHtml(names.join(''))}</ul></div>
  </div>`;
}

function productsMarkup({ topProducts }: SalesOfToday): string {
  // Keeps the order given and sorts nothing, so the longest line needn't be the first. Products
  // beyond the limit don't affect the lengths either.
  const first = topProducts.slice(0, MOST_PRODUCTS);
  if (first.length === 0) return html`<p class="muted">${inMarkup('No product sales recorded today')}</p>`;
  const highest = Math.max(...first.map(({ revenue }) => sizeOf(revenue)));
  const rows = first.map(({ product_id: id, product_name: name, revenue, qty }) => {
    const width = shareOf(sizeOf(revenue), highest);
    return html`<li>${name ? ownText(name) : inMarkup(['Product {id}', { id }])}
      <span>${money(revenue)} <small class="num" dir="ltr" data-no-i18n>× ${fmt.qty(qty ?? 0)}</small></span>
      <span class="sales-charts__line"><i style="width: ${width}%"></i></span></li>`;
  });
  return html`<ol class="sales-charts__products">${safeHtml(rows.join(''))}</ol>`;
}
