/*
 * Turns party records that are already read into markup: a page of a list, a single payment, and a
 * printed invoice or bill. It makes no requests; its buttons carry an action name and a value, and
 * the sections that registered those actions do the work. Which buttons appear depends on the kind
 * of record, its status, the role and whether the device is a phone. Conditions that don't hold
 * leave false or undefined among the buttons, and `joined` drops those at the end.
 */
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../../core/phrases.ts';
import { isFilledText } from '../../../services/answers/answer-reading.ts';
import type { TradePaper, TradeSelection } from '../../../services/papers/trade-document.ts';
import { isSettlement } from '../../../services/parties/party-context.ts';
import type { PartyList, PartyRecord, PartyRecords } from '../../../services/parties/party-records.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { Shell } from '../context.ts';
import type { ListedPayment } from './party-documents.ts';
import { amountMarkup, cardMarkup, noteMarkup } from './party-markup.ts';

export interface ShownList {
  readonly name: string;
  readonly list: PartyList;
  readonly page: number;
}

export interface ShownPaper extends TradePaper {
  readonly selection: TradeSelection;
}

/** The lists whose records are shown whole on the page itself. */
const OPENS: Readonly<Record<string, string>> = { documents: 'document-detail', payments: 'payment-detail' };
/** Those whose records have a screen of their own. */
const ON_SCREENS = ['sales', 'purchases'];

/**
 * Wide enough for `condition && button`, so button lists can be written without filtering;
 * `joined` skips what isn't a button.
 */
type Button = TrustedMarkup | false | undefined;

/** A page of a list, and the ways to the others. */
export function listMarkup(shell: Shell, { name, list, page }: ShownList, { rows, hasMore }: PartyRecords): string {
  const { dailyButton } = shell;
  const records = say(list.title).toLowerCase();
  // An empty later page doesn't mean that the party has no records, so it gets words of its own.
  const none: Phrase = [page > 1 ? 'No {records} on this page.' : 'No {records} for this party.', { records }];
  // The value is the list's name and a page: on page 2 of "payments", "Newer" asks for
  // "payments:1" and "Older" for "payments:3". An empty list can point to another one instead,
  // through `goods`.
  const others = [
    rows.length === 0 && list.goods && dailyButton(list.goods[0], 'documents', list.goods[1]),
    page > 1 && dailyButton('Newer', 'documents', `${name}:${page - 1}`),
    hasMore && dailyButton('Older', 'documents', `${name}:${page + 1}`),
  ];
  return html`<h3>${inMarkup(list.title)}</h3>
    ${safeHtml(latestMarkup(shell, list, rows.length))}
    ${safeHtml(
      cardMarkup(
        rows.map((row) => rowMarkup(shell, row, linkOf(name, row))),
        none,
      ),
    )}
    ${safeHtml(others.some(Boolean) ? html`<div class="daily-actions">${joined(others)}</div>` : '')}`;
}

/** Says that only the latest records are shown, where a list may go on. */
function latestMarkup(shell: Shell, { latest }: PartyList, count: number): string {
  // A full answer is the only sign that there may be more. If `most` were 50, 49 rows would bring
  // no note and 50 would, even when exactly 50 exist.
  if (!latest || count < latest.most) return '';
  const all = shell.hasScreen(latest.page) && shell.dailyButton('Open full list', 'go', latest.page);
  return html`<div class="daily-head">
    ${safeHtml(noteMarkup(['Showing the most recent {count} records.', { count }]))}${all}</div>`;
}

/**
 * A settlement shows its method where other records show their status. A record without an amount
 * leaves that place empty rather than showing a zero.
 */
const rowMarkup = (
  { dailyDate }: Shell,
  { date, status, currency, amount, source }: PartyRecord,
  link: TrustedMarkup,
) =>
  html`<div class="daily-row">
    <span class="daily-grow">${link}
      <small>${dailyDate(date)} · ${inMarkup(isSettlement(source) ? String(source.method) : status)}</small></span>
    ${amount === undefined ? '' : amountMarkup(`${currency} ${documentMoney.amount(amount)}`)}
  </div>`;

/**
 * The list decides what a reference does: documents and payments open on the page by id, sales and
 * purchases through a value such as "sales/17", and in any other list the reference is plain bold
 * text.
 */
function linkOf(list: string, { id, reference }: PartyRecord): TrustedMarkup {
  const name = ownText(reference);
  const opens = OPENS[list]
    ? safeHtml(html`data-daily="${OPENS[list]}" data-value="${id}"`)
    : ON_SCREENS.includes(list) && safeHtml(html`data-document="${list}/${id}"`);
  return safeHtml(
    opens
      ? html`<button type="button" class="link" ${opens} title="${say('View document')}" data-i18n-title="View document">${name}</button>`
      : html`<b>${name}</b>`,
  );
}

/** One payment, with what can be done with it. */
export function paymentMarkup(shell: Shell, payment: ListedPayment): string {
  const { id, reference, date, status, currency, amount, source, open, isSettlement } = payment;
  // A confirmation is offered only for a posted payment that isn't a settlement; a draft or a
  // credit gets none.
  const isMoney = status === 'posted' && !isSettlement;
  const isDesk = !shell.platform.phone;
  // The part after the colon tells the one voucher action what to do. Printing and downloading are
  // left out on a phone, while sharing stays.
  const buttons = [
    buttonFor(shell, 'Voucher PDF', 'payment-voucher', `${id}:share`),
    isDesk && buttonFor(shell, 'Print voucher', 'payment-voucher', `${id}:print`),
    isDesk && buttonFor(shell, 'Download', 'payment-voucher', `${id}:download`),
    isMoney && buttonFor(shell, 'Share confirmation', 'payment-message', id),
    // A credit can be taken off its document like money; tax that was withheld goes with its payment.
    status === 'posted' &&
      !source.withheld_from &&
      shell.dailyMayCreate(open.isSupplier ? 'pay' : 'rcpt') &&
      buttonFor(shell, 'Review advance', 'advance-review', id),
    shell.dailyButton('Back to payments', 'documents', 'payments'),
  ];
  // The payment has a `reference` of its own, so the one in its source is renamed. The account's
  // name is preferred, and the method stands in where that name is empty.
  const { cash_account_name: account, method, reference: theirs } = source;
  return html`<h3>${ownText(reference)}</h3>
    <div class="card"><div class="daily-row">
      <span class="daily-grow"><b>${isFilledText(account) ? inMarkup(account) : inMarkup(String(method ?? ''))}</b>
        ${safeHtml(isFilledText(theirs) ? html`<small>${ownText(theirs)}</small>` : '')}
        <small>${shell.dailyDate(date)} · ${inMarkup(status)}</small></span>
      ${amountMarkup(`${currency} ${documentMoney.amount(amount)}`)}
    </div></div>
    <div class="daily-actions">${joined(buttons)}</div>`;
}

/** An invoice or bill as it is printed, with what can be done with it. */
export function paperMarkup(
  shell: Shell,
  { selection, notes, due, body }: ShownPaper & { readonly body: string },
): string {
  const { platform, dailyButton } = shell;
  const { kind, id } = selection;
  // An unknown `due` counts as not unpaid, so no payment is requested for a document whose open
  // amount wasn't given.
  const isUnpaid = due !== undefined && shell.dailySortMinor(due) > 0n;
  const buttons = [
    !platform.phone && dailyButton('Print', 'document-paper', 'print'),
    !platform.phone && dailyButton('Download PDF', 'document-paper', 'download'),
    dailyButton('Share PDF', 'document-paper', 'share'),
    kind === 'invoice' &&
      isUnpaid &&
      shell.dailyMayCreate('rcpt') &&
      buttonFor(shell, 'Request payment', 'request-invoice', id),
    dailyButton('Back to documents', 'documents', 'documents'),
  ];
  // `body` goes in as finished markup, so the caller must pass markup and not plain text. The
  // notes are the user's own words: they are kept out of translation and find their own writing
  // direction.
  return html`<div class="card daily-paper">${safeHtml(body)}
      ${safeHtml(notes && html`<p dir="auto" data-no-i18n>${notes}</p>`)}
    </div>
    <div class="daily-actions">${joined(buttons)}</div>`;
}

/** A button for an action; nothing where no section brings that action. */
const buttonFor = (shell: Shell, label: string, action: string, value: string): Button =>
  action in shell.DAILY_ACTIONS_STATE && shell.dailyButton(label, action, value);

/**
 * Takes the markup out of each button and puts nothing for false or undefined, so the order of the
 * list is the order on the page.
 */
const joined = (buttons: readonly Button[]): TrustedMarkup =>
  safeHtml(buttons.map((one) => (one ? one.markup : '')).join(''));
