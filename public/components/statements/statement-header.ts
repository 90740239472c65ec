import { addStyle } from '../../core/add-style.ts';
import type { Amount } from '../../core/fmt.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fiscalTime, fiscalToday } from '../../services/fiscal-date.ts';
import { shownCopyTime } from '../../services/offline/offline-copies-label.ts';
import { costsWaitNote } from '../../services/reports/costs-waiting.ts';
import look from '../../styles/statement.css';

/**
 * How every financial statement presents itself. A screen draws, around a table of the classes `table statement`:
 *
 *   view.innerHTML = statementHeader({ title: inMarkup('Trial Balance'), currency, asOf, controls, status }) + table;
 *   pinStatementEdges(view);
 *
 * A whole statement is known by the header's class `stmt-head`: without it nothing is printed.
 */
export interface StatementHeader {
  readonly title: TrustedMarkup;
  readonly currency: string;
  /** The one day of a position. A period has `from` and `to`, each of which may be open. */
  readonly asOf?: string | null | undefined;
  readonly from?: string | null | undefined;
  readonly to?: string | null | undefined;
  /** What is said at the end of the line below the title, such as that the books balance. */
  readonly status?: TrustedMarkup | undefined;
  /** The fields by which the person chooses days. */
  readonly controls?: TrustedMarkup | undefined;
  readonly sub?: TrustedMarkup | undefined;
  /** The figures come from the book on this device. */
  readonly device?: boolean | undefined;
  /** The page says the title already: only paper repeats it. */
  readonly isTitled?: boolean;
}

export function statementHeader(statement: StatementHeader): string {
  const { title, currency, status, controls, sub, device = false, isTitled = false } = statement;
  addStyle(look);
  // On paper nothing else says that the figures are those of an earlier day.
  const copied = device ? undefined : shownCopyTime();
  const made = copied ?? new Date();
  const business = businessName();
  const source = device
    ? html`${inMarkup('from the books on this device')} · ${inMarkup('Review pending sync before sharing.')}`
    : html`${inMarkup('from the ledger')}${safeHtml(copied ? html` · ${inMarkup('Offline copy')}` : '')}`;
  return html`<header class="stmt-header stmt-head" data-statement-header>
    <div class="stmt-header__title ${isTitled && 'is-titled'}">
      <h2>${title}</h2>
      ${safeHtml(business && html`<p class="stmt-header__business">${ownText(business)}</p>`)}
      ${safeHtml(sub && html`<p class="stmt-header__sub">${sub}</p>`)}
    </div>
    ${safeHtml(controls && html`<div class="stmt-header__controls" data-statement-controls>${controls}</div>`)}
    <p class="stmt-header__meta">
      <span data-statement-scope>${safeHtml(scopeOf(statement))}</span> ${DOT}
      <span>${inMarkup('Generated')} <time datetime="${made.toISOString()}">${ownText(generatedTime(made))}</time></span> ${DOT}
      <span data-statement-source>${safeHtml(source)}</span>
      ${status}
    </p>
    <p class="stmt-header__currency" data-statement-currency>${inMarkup('Amounts in')} ${ownText(currency)}</p>
    ${costsWaitNote()}
  </header>`;
}

const DOT = safeHtml('<span aria-hidden="true">·</span>');

function scopeOf({ asOf, from, to }: StatementHeader): string {
  if (asOf) return html`${inMarkup('As of')} ${ownText(fmt.date(asOf))}`;
  if (!from && !to) return html`${inMarkup('All posted dates')}`;
  const first = from ? ownText(fmt.date(from)) : inMarkup('From beginning');
  const last = to ? ownText(fmt.date(to)) : inMarkup('Through latest posting');
  return html`${first} – ${last}`;
}

/** The moment in the business's calendar and on its clock: 25 Nov 2026, 16:58. */
export function generatedTime(at = new Date()): string {
  return say(['{day}, {time}', { day: fmt.date(fiscalToday(at)), time: fiscalTime(at) }]);
}

/** How a button names its days. "This Year" is the calendar's, whenever the business's own year begins. */
export const presetName = (name: string): TrustedMarkup =>
  name === 'This Year' ? safeHtml(html`${inMarkup(name)} ${ownText(fiscalToday().slice(0, 4))}`) : inMarkup(name);

/** Whose book it is; empty when nobody says. */
export function businessName(): string {
  const { businessName: name } = globalThis.ZarlenTenantSession?.context() ?? {};
  if (typeof name === 'string' && name.trim()) return name.trim();
  return document.querySelector('#zarlenRoot .workspace-business')?.textContent?.trim() ?? '';
}

/** The figure of a cell. Its currency is named once, by the header. */
export const cellAmount = (value: Amount, currency?: string, asOf?: string): string =>
  fmt.amount(value, currency, asOf);
