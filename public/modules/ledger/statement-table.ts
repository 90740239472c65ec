import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { validators } from '../../services/response-validators.ts';
import { ApiError } from '../../shared/api-error.ts';

/** What the tables of the statements share. A figure is written as `reportMoney` gave it. */

/** The answer of the ledger, with the fields that the statement can't do without. */
export function readStatement(answer: unknown, name: string, title: string, ...fields: string[]): Fields {
  const statement = needFields(answer, name, ...fields);
  if (statement.source === 'ledger') return statement;
  throw new ApiError(`${title} did not identify the canonical ledger as its source`, { code: 'INVALID_RESPONSE' });
}

export const needFields = (value: unknown, name: string, ...fields: string[]): Fields =>
  validators.object(value, name, Object.fromEntries(fields.map((field) => [field, null])));

export const rowsIn = (list: unknown): Fields[] => (isList(list) ? list.map(fieldsOf) : []);

export const isZero = (amount: unknown): boolean => !/[1-9]/.test(String(amount ?? ''));
export const isNegative = (amount: unknown): boolean => String(amount).startsWith('-') && !isZero(amount);

/** The account, which leads to all that was posted to it. */
export function accountCell({ id, account_id, code, name }: Fields): TrustedMarkup {
  const address = `#/ledger?tab=gl&acc=${encodeURIComponent(String(id ?? account_id))}`;
  const title = say("View this account's General Ledger");
  const text = code ? accountTitle({ code, name }) : String(name);
  return safeHtml(html`<th scope="row"><a href="${address}" title="${title}">${ownText(text)}</a></th>`);
}

export type Tone = 'gain' | 'loss';

export const figureCell = (figure: string, tone?: Tone): TrustedMarkup =>
  safeHtml(html`<td class="num ${tone ? `stmt-${tone}` : ''}" data-no-i18n>${figure}</td>`);

export const totalRow = (label: TrustedMarkup, ...figures: TrustedMarkup[]): string =>
  html`<tr><th scope="row">${label}</th>${safeHtml(figures.map(({ markup }) => markup).join(''))}</tr>`;

export interface Section {
  readonly title: string;
  /** Markup of rows. */
  readonly rows: readonly string[];
  /** All its accounts are empty. */
  readonly isZero?: boolean;
}

interface StatementTable {
  /** Its name for who hears the page. */
  readonly label: string;
  readonly columns: readonly Phrase[];
  readonly sections: readonly Section[];
  /** Rows that stay in sight. */
  readonly footer: string;
}

/** It stays a table on a phone: two or three columns fit. */
export function statementTable({ label, columns, sections, footer }: StatementTable): string {
  const [first = '', ...figures] = columns;
  const body = sections.map(
    ({ title, rows, isZero: isEmpty = false }) => html`<tbody ${safeHtml(isEmpty ? 'data-zero' : '')}>
      <tr class="statement__section"><th scope="rowgroup" colspan="${columns.length}">${inMarkup(title)}</th></tr>
      ${safeHtml(rows.join(''))}
    </tbody>`,
  );
  return html`<div role="region" aria-label="${say(label)}">
    <table class="table statement" data-keep-table>
      <thead><tr><th scope="col">${inMarkup(first)}</th>${safeHtml(
        figures.map((title) => html`<th scope="col" class="num">${inMarkup(title)}</th>`).join(''),
      )}</tr></thead>
      ${safeHtml(body.join(''))}
      <tfoot>${safeHtml(footer)}</tfoot>
    </table>
  </div>`;
}

/** The row of an account. One without an amount is marked, so that it can be left out. */
export const accountRow = (account: Fields, cells: readonly TrustedMarkup[], isEmpty = false): string =>
  html`<tr ${safeHtml(isEmpty ? 'data-zero' : '')}>${accountCell(account)}${safeHtml(cells.map(({ markup }) => markup).join(''))}</tr>`;

/** Offers to show the accounts that hold nothing. `serveZeroRows` serves it. */
export const zeroRowsOption = (count: number): string => html`<div class="stmt-options">
    <label class="check"><input type="checkbox" data-show-zero> ${inMarkup('Show zero-balance accounts')}</label>
    <span class="muted" data-zero-note>${hiddenRows(count)}</span>
  </div>`;

function hiddenRows(count: number): TrustedMarkup | '' {
  if (count === 0) return '';
  return inMarkup(count === 1 ? '1 zero-balance account hidden' : ['{count} zero-balance accounts hidden', { count }]);
}

/** Gives what is called after each drawing: the person's choice holds as long as the tab is open. */
export function serveZeroRows(host: HTMLElement): () => void {
  let isShown = false;
  const paint = () => {
    part<HTMLInputElement>(host, '[data-show-zero]').checked = isShown;
    part(host, '[data-zero-note]').hidden = isShown;
    for (const row of host.querySelectorAll<HTMLElement>('[data-zero]')) row.hidden = !isShown;
  };
  host.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches('[data-show-zero]')) return;
    isShown = target.checked;
    paint();
  });
  return paint;
}

/** Calls back with what the person chose in a field of the statement. */
export function onChoice(host: HTMLElement, choose: (fieldId: string, value: string) => unknown): void {
  host.addEventListener('change', ({ target }) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLSelectElement;
    if (isField && target.closest('[data-statement-controls]')) choose(target.id, target.value);
  });
}

export const dateField = (id: string, label: string, name: string, value: string): string =>
  html`<label class="f">${inMarkup(label)}<input type="date" id="${id}" aria-label="${say(name)}" value="${value}"></label>`;
