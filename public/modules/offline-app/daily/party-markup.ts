import { keyFigure } from '../../../components/key-figures.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../../core/phrases.ts';
import { sumsLine } from '../../../core/sums-line.ts';
import { write } from '../../../core/write-list.ts';
import { UPDATING } from '../../../services/book/whole-book.ts';
import { statementReference } from '../../../services/papers/party-statement.ts';
import { type CollectionReport, owedTotal, undatedTotal } from '../../../services/parties/collection-report.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { BALANCE_WORDS } from '../../../shared/owed.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** An amount at the end of a row: it is read from the left in every language. */
export const amountMarkup = (amount: string): TrustedMarkup =>
  safeHtml(html`<b class="daily-amount" dir="ltr" data-no-i18n>${amount}</b>`);

/** What stands in a customer's or supplier's books opens: it says what was bought, or how it was paid. */
export const entryLink = (entryId: string, reference: string | null): TrustedMarkup =>
  safeHtml(
    html`<button type="button" class="link" data-entry="${entryId}">${reference ? ownText(statementReference(reference)) : inMarkup('Journal')}</button>`,
  );

export const noteMarkup = (phrase: Phrase): string => html`<p class="daily-note">${inMarkup(phrase)}</p>`;

/** Stands beside balances of the device's book where it can't say them, or lacks the latest of them. */
export function bookNoteMarkup(shell: Shell): string {
  const extent = shell.bookExtent();
  if (extent === 'whole') return '';
  if (extent === 'partial') return noteMarkup(UPDATING);
  return noteMarkup(shell.canonicalFiguresReady() ? INCOMPLETE : openingOr(NO_BOOK));
}

const NO_BOOK = 'The books on this device aren’t open. Connect to see what is owed.';
const INCOMPLETE = 'This device doesn’t have all your books yet. Until then only the server knows what is owed.';

/** The rows of a list, or what is said where there are none. */
export const cardMarkup = (rows: readonly string[], none: Phrase): string =>
  rows.length > 0 ? html`<div class="card">${safeHtml(rows.join(''))}</div>` : noteMarkup(none);

/** What can be done with a row. */
export const rowActions = (buttons: readonly TrustedMarkup[]): TrustedMarkup =>
  safeHtml(
    buttons.length > 0
      ? html`<div class="daily-row-actions">${safeHtml(buttons.map(({ markup }) => markup).join(''))}</div>`
      : '',
  );

const RECORD_ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** The server's ids are too long to be read. Their end is enough to tell two apart. */
export const codeMarkup = (code: string) =>
  safeHtml(RECORD_ID.test(code) ? html`<span title="${code}">${code.slice(-6).toUpperCase()}</span>` : html`${code}`);

/** Stands beside the name of somebody whom no choice offers any more. */
export const archivedMarkup = ({ arch }: Party): TrustedMarkup | '' =>
  arch ? safeHtml(html`<span class="pill">${inMarkup('Archived')}</span>`) : '';

/** Tells people of one name apart: the telephone, or else the code. */
export const knownByMarkup = ({ p: phone, c: code }: Party): TrustedMarkup =>
  safeHtml(html`<small>${phone && phone !== '—' ? ownText(phone) : codeMarkup(code)}</small>`);

/** Stands beside a name that another customer or supplier has, too. */
export function namesakeMarkup(isSupplier: boolean): TrustedMarkup {
  const hint = isSupplier ? 'Another supplier has the same name' : 'Another customer has the same name';
  return safeHtml(
    html`<span class="pill" title="${say(hint)}" data-i18n-title="${hint}">${inMarkup('Same name')}</span>`,
  );
}

/** Stands beside a name whose balance has a minus: nobody reads from a sign who owes whom. */
export const aheadMarkup = (isSupplier: boolean): TrustedMarkup =>
  safeHtml(html`<span class="pill p4">${inMarkup(BALANCE_WORDS[isSupplier ? 'supplier' : 'customer'].ahead)}</span>`);

interface DuesWords {
  readonly total: string;
  /** A text that explains the line further. */
  readonly more?: Phrase;
  /** The button that leads on from the line. */
  readonly way?: readonly [string, string];
}

const UNDATED =
  'Not in the dated totals above: {undated} with no due date, and {others} from opening balances and other entries.';

const LATER_LESS =
  '{amount} dated after today, such as post-dated cheques, is taken off already. Accounts and reports count it from its day.';
const LATER_MORE = '{amount} dated after today is added already. Accounts and reports count it from its day.';

/** Writes what all of them owe and what of it is late, in one line above them; opened, it tells the rest, and stays open. */
export function writeDues(place: Element | null, shell: Shell, report: CollectionReport, words: DuesWords): void {
  const fold = () => place?.querySelector('details');
  const isOpen = fold()?.open === true;
  write(place, duesMarkup(shell, report, words));
  fold()?.toggleAttribute('open', isOpen);
}

function duesMarkup(shell: Shell, report: CollectionReport, { total, more, way }: DuesWords): string {
  const { amount } = documentMoney;
  const values = { undated: amount(report.no_due_date), others: amount(report.unclassified) };
  const link =
    way && html`<button type="button" class="link" data-daily="go" data-value="${way[1]}">${inMarkup(way[0])}</button>`;
  const ahead = report.dated_ahead;
  const later = /[1-9]/.test(ahead)
    ? noteMarkup([ahead.startsWith('-') ? LATER_LESS : LATER_MORE, { amount: amount(ahead.replace('-', '')) }])
    : '';
  const asOf = html`<p class="daily-note">${inMarkup('As of')} ${shell.dailyDate(report.as_of)} · ${report.currency}</p>`;
  const told = later + noteMarkup([UNDATED, values]) + (more ? noteMarkup(more) : '') + asOf;
  return html`<div class="dues-line">${sumsLine(duesFigures(total, report), told)}${safeHtml(link)}</div>`;
}

function duesFigures(total: string, report?: CollectionReport): string[] {
  const figures: [string, string | undefined][] = [
    [total, report && owedTotal(report)],
    ['Overdue', report?.overdue],
    ['Due today', report?.due_today],
    ['Upcoming', report?.upcoming],
    ['No due date', report && undatedTotal(report)],
  ];
  return figures.map(([label, sum]) => keyFigure(label, sum && documentMoney.amount(sum)));
}

/** The place of the dues, with what is said there until the server has told them. */
export const duesToCome = (total: string, note: TrustedMarkup): string =>
  html`<div class="to-come">
    <div class="dues-line">${sumsLine(duesFigures(total))}<span class="link">&nbsp;</span></div>
    <div>${note}</div>
  </div>`;
