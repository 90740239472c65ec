/*
 * Turns the ledger's answer for a period into the dashboard's markup. Tiles and account rows are
 * checked and built as strings first, and what fails a check throws one coded error through a
 * shared function. The page element is written in a single assignment at the end, so a refused
 * answer leaves standing what was shown before. Amounts stay text in minor units until the money
 * formatter takes them.
 */
import { CodedError } from '../../packages/shared/coded-error.ts';
import { actionButton } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { pageHead } from '../components/page-head.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { type Fields, fieldsOf, isIdentityText } from '../services/answers/answer-reading.ts';
import { fiscalMoment } from '../services/fiscal-date.ts';
import { costsWaitNote } from '../services/reports/costs-waiting.ts';
import { unknownCostsNote } from '../services/reports/unknown-costs.ts';
import { roleMayOpen } from '../services/staff/hosted-menu.ts';
import { pageMoney } from '../shared/money.ts';

/** Days, both ends included. */
export interface Range {
  readonly from: string;
  readonly to: string;
}

/**
 * A name added here becomes a required field: an answer without it is refused whole.
 */
const FIGURES = [
  ['Revenue', 'sales_minor'],
  ['Cost of sales', 'cogs_minor'],
  ['Gross profit', 'gross_profit_minor'],
  ['Expenses', 'expenses_minor'],
  ['Other income', 'other_income_minor'],
  ['Net income', 'net_profit_minor'],
] as const;

/**
 * The paths stand in order of preference: the first that the role may open is the tile's link, and
 * with none the path is undefined.
 */
const COUNTS = [
  ['Products', 'product_count', ['/inventory']],
  ['Sales', 'sales_count', ['/reports']],
  // People who may not order goods are led to the list of what runs low.
  ['Low Stock', 'low_stock_count', ['/reorder', '/low-stock']],
] as const;

/**
 * Passes "0", "125" and "-40", but not "007", "-0", "1.50" or an empty text. As text, an amount
 * beyond 2^53 loses no digit.
 */
const MINOR = /^(0|-?[1-9]\d*)$/;

/**
 * Shows what the ledger says of a period. An answer that lacks anything is refused before any of it is shown. `banks`: undefined
 * for who doesn't see them.
 */
export function renderCanonicalDashboard(root: HTMLElement, answer: Fields, banks: unknown, range: Range): void {
  const { source, currency } = answer;
  if (source !== 'ledger' || typeof currency !== 'string') refuse();
  const money = pageMoney('Exact money formatter is unavailable');
  const figures = FIGURES.map(([label, name]) => {
    const minor = answer[name];
    if (typeof minor !== 'string' || !MINOR.test(minor)) refuse();
    // Checked before it is dropped: a malformed other income still refuses the answer.
    if (name === 'other_income_minor' && minor === '0') return '';
    return keyFigure(label, fmt.money(money.format(minor, currency), currency));
  });
  const counts = COUNTS.map(([label, name, paths]) => {
    const count = answer[name];
    // Counts come as numbers, unlike the amounts: 0 passes, but 1.5, -1 and the text "12" don't.
    if (typeof count !== 'number' || !Number.isSafeInteger(count) || count < 0) refuse();
    const path = paths.find(roleMayOpen);
    return keyFigure(label, fmt.num(count), { path });
  });
  // Only undefined leaves the section out; null goes on to the array check and is refused.
  const accounts = banks === undefined ? '' : accountsMarkup(banks);

  const head = pageHead({
    title: 'Dashboard',
    about: ['From your books · {currency} · {from} → {to}', { currency, ...range }],
    buttons: html`<a class="btn" href="#/reports">${inMarkup('Detailed Reports')}</a>`,
  });
  root.innerHTML = html`${safeHtml(head)}
    <div class="kpis">${safeHtml(figures.join(''))}</div>
    ${unknownCostsNote(Number(answer.uncosted_goods ?? 0), roleMayOpen('/inventory'))}${costsWaitNote()}
    <div class="kpis">${safeHtml(counts.join(''))}</div>
    <div data-today data-coming></div>
    ${safeHtml(accounts)}
    <p class="muted">${inMarkup('Server snapshot')} · <span data-no-i18n>${fiscalMoment()}</span>.
      ${accounts && inMarkup('Open the register for bank balances and matching.')}</p>`;
}

function accountsMarkup(banks: unknown): string {
  if (!Array.isArray(banks)) refuse();
  // An empty list joins to an empty string, and then this line takes its place.
  const none = html`<p class="muted">${inMarkup('No bank accounts yet.')}</p>`;
  return html`<section class="card">
    <div class="page-head">
      <h2>${inMarkup('Bank & Cash Accounts')}</h2>
      ${safeHtml(actionButton('add-bank', 'Add Bank Account', { icon: 'plus', posts: '/bank-accounts' }))}
    </div>
    ${safeHtml(banks.map((bank) => accountMarkup(fieldsOf(bank))).join('') || none)}
  </section>`;
}

function accountMarkup({ id, name, currency, account_code: code, institution }: Fields): string {
  // One incomplete account refuses the whole dashboard, figures included. Only the institution may
  // be missing.
  const isComplete = isIdentityText(id) && [name, currency, code].every((text) => typeof text === 'string');
  if (!isComplete) refuse();
  return html`<div class="totals__row">
    <span><b>${ownText(String(name))}</b><br>
      <small class="muted" data-no-i18n>${String(institution ?? '')} · ${String(currency)} · GL: ${String(code)}</small></span>
    <a class="btn" href="#/reconciliation?bank_account_id=${encodeURIComponent(id)}">${inMarkup('Open register')}</a>
  </div>`;
}

/**
 * The return type `never` lets the compiler narrow the checked values after a call.
 */
function refuse(): never {
  throw new CodedError('INVALID_RESPONSE', 'The dashboard ledger response is incomplete');
}
