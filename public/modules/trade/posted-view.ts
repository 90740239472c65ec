/*
 * Shows a posted bill or invoice with its lines, totals and print actions, and offers its reversal
 * where that is possible. One drawing function fills the body in both cases: a plain record view,
 * or a held form whose terms contain the document. Whether the form opens depends on the
 * document's state, the person's permission, the caller's block, and a reversal that is still held
 * from before. The caller's callback runs only after a reversal was accepted.
 */
import type { Place } from '../../components/page.ts';
import { mayReadJournal } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { TradeDocument } from '../../services/answers/trade-document-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../../services/merchant-document-actions.ts';
import { tradePaper } from '../../services/papers/trade-document.ts';
import { reportSources } from '../../services/report-document-access.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { TradeKind } from './trade-kind.ts';

/** A line as it was posted. */
export interface PostedLine {
  readonly description: string;
  readonly quantity: string;
  readonly unit_price_exact: string;
  readonly amount_exact?: unknown;
  readonly discountPercent: string | number;
  readonly taxPercent: string | number;
  /**
   * A dash is shown where this is null or missing; an empty text would stay empty.
   */
  readonly account_name?: unknown;
  /**
   * Only the value "inclusive" has an effect here: it counts towards the note that prices include
   * tax.
   */
  readonly price_mode?: unknown;
}

/** How what is paid can still be put right. */
export const PAID_NOTE =
  'Is it wrong? On the page of its customer or supplier, take the payment back or off this document first.';

/**
 * What the caller words for its own kind of document; the rest is taken from the document and its
 * kind. The blocking flag hides a new reversal, but not one that is already held.
 */
export interface PostedView {
  readonly title: Phrase;
  readonly state: TrustedMarkup;
  /** What only this kind of document says, after its party and its days. */
  readonly facts: Parameters<typeof factList>[0];
  readonly total: Phrase;
  /** Below it: what can still be done. */
  readonly note: string;
  /** Something else that was begun with it has to be settled before it is taken back. */
  readonly isBlocked?: boolean;
}

/**
 * Shows a bill or an invoice that is posted, with its paper. As long as nothing is paid on it, it can be taken back here, by a reversing
 * entry.
 */
export function openPostedDocument<Document extends TradeDocument & { readonly lines: readonly PostedLine[] }>(
  place: Place,
  kind: TradeKind<Document>,
  document: Document,
  { title, state, facts, total, note, isBlocked = false }: PostedView,
  reversed: () => unknown,
): void {
  const { id, currency, date, posted_entry_id: entry } = document;
  const { texts } = kind;
  const dialog = place.dialog();
  // Found by action and document, so a reversal begun earlier is met again when the same document
  // is opened.
  const held = heldRecord(kind.heldAs('reversal', id));
  // Every amount is formatted for the document's own date, not for today.
  const money = (amount: unknown) => fmt.money(String(amount), currency, date);
  const lines = recordTable<PostedLine & { readonly id: string }>('Lines', [
    {
      title: 'Description',
      cell: ({ description }) => description,
      below: { title: 'Account', cell: ({ account_name }) => String(account_name ?? '—') },
    },
    { title: 'Quantity', cell: ({ quantity }) => quantity, isFigure: true },
    { title: 'Quoted unit price', cell: ({ unit_price_exact }) => money(unit_price_exact), isFigure: true },
    { title: 'Discount (%)', cell: ({ discountPercent }) => String(discountPercent), isFigure: true },
    { title: 'Tax rate (%)', cell: ({ taxPercent }) => String(taxPercent), isFigure: true },
    { title: 'Amount', cell: ({ amount_exact }) => money(amount_exact), isFigure: true },
  ]);

  // Used by the record view and by the form's ready step, so it must rely on nothing but the
  // element it is given.
  const draw = (body: HTMLElement) => {
    const all = factList([
      ['Party', kind.partyOf(document)],
      ['Issue Date', dateMarkup(date)],
      ...facts,
      ['Amount paid', money(document.amount_paid)],
      ['Amount due', money(document.amount_due)],
    ]);
    // This replaces whatever the body holds, so it has to come before the lines are drawn; what
    // follows them is appended and leaves them in place.
    body.innerHTML = html`${safeHtml(all)}`;
    // The position serves as id, which the table's rows need and posted lines lack. Two lines with
    // the same content thus stay distinct.
    lines.draw(body, { rows: document.lines.map((line, at) => ({ ...line, id: String(at) })) });
    // A line at a rate of 0 doesn't count, even if its price is marked inclusive. Of three
    // inclusive lines at 18, 18 and 0, two count, so the note says that some prices include tax.
    // Without any lines both lengths are 0 and the wording for all is chosen, but the note is left
    // out below because nothing is included.
    const included = document.lines.filter((line) => line.price_mode === 'inclusive' && Number(line.taxPercent) > 0);
    const taxNote = included.length === document.lines.length ? 'Prices include tax' : 'Some prices include tax';
    // Built in any case, but inserted only if there is an entry and the person may read the
    // journal.
    const journal = html`<p><a href="#/journal?id=${String(entry)}">${inMarkup('Open posted journal')}</a></p>`;
    body.insertAdjacentHTML(
      'beforeend',
      html`<p><b>${inMarkup(total)}</b></p>${safeHtml(included.length > 0 ? html`<p>${inMarkup(taxNote)}</p>` : '')}${safeHtml(entry && mayReadJournal() ? journal : '')}<p class="muted">${inMarkup(note)}</p>
        ${safeHtml(reviewedDocumentActions('Print'))}`,
    );
    const noun = kind.path === '/bills' ? 'bill' : 'invoice';
    // Comes after the markup above, which puts the action buttons into the body.
    bindReviewedDocumentActions(body, {
      isCurrent: dialog.active,
      getSource: () => dialog.get(`${kind.path}/${encodeURIComponent(id)}`),
      // The paper is made from the document that is handed in here, as read by getSource, and not
      // from the one on the screen. Its id, party and currency are still those of the opened
      // document.
      getContent: (now) =>
        tradePaper(now, { kind: noun, id, partyId: document.party_id, party: kind.partyOf(document), currency })
          .content,
      getSettings: () => dialog.get('/settings'),
      reportPaths: reportSources(noun === 'bill' ? 'pur-sum' : 'sale-sum'),
    });
  };

  // Only an explicit false takes the reversal away. Where the access object is absent, the
  // optional call gives undefined, and the reversal is offered. The path is the route's pattern,
  // with a literal :id.
  const mayReverse = globalThis.ZarlenBusinessAccess?.may('POST', `${kind.path}/:id/reverse`) !== false;
  // A held reversal opens the form whatever the document says now. If its answer was lost, the
  // document may already be reversed and fail the first test, yet the person must be able to retry
  // and learn the outcome.
  const isReversible = (canBeReversed(document) && mayReverse && !isBlocked) || held.intent !== null;
  if (!isReversible) return void openRecordView(dialog, { title, state, draw });

  openHeldForm(dialog, held, {
    title,
    terms: html`<div>${state}</div><div class="dialog" data-posted></div>`,
    danger: true,
    takesBack: { day: date, id },
    texts: {
      send: 'Reverse',
      retry: 'Retry same reversal',
      offline: texts.offline,
      held: texts.heldReversal,
      unconfirmed: 'It isn’t known whether this was taken back. Look under Pending submissions before you try again.',
    },
    ready(form) {
      // Fills the empty element from the terms, which exists only once the form does.
      draw(part(form, '[data-posted]'));
      // "Close" and not "Cancel": most people only look at the document.
      tell(part(form, '[data-close]'), 'Close');
    },
    // The new id names this reversal. The checks below take it from the request's body, so that
    // the answer is compared with what was sent.
    request: () => ({ path: `${kind.path}/${encodeURIComponent(id)}/reverse`, body: { id: newDocumentId() } }),
    question: () => ({ title: texts.reverse, confirmText: 'Reverse' }),
    // The kind's reader fails on an answer that doesn't prove this reversal, so the conversion
    // only turns its result into a yes.
    accepts: (answer, { body }) => Boolean(kind.reversed(answer, document, String(body.id))),
    // An answer that the document was already reversed is a success too: only the notice differs,
    // and the callback runs either way.
    saved: (answer, { body }) => ({
      notice: kind.reversed(answer, document, String(body.id)).already_reversed
        ? 'This was already reversed. Nothing more was changed.'
        : texts.reversed,
      after: reversed,
    }),
  });
}

/** Posted, and nothing is paid on it. */
const canBeReversed = ({ status, amount_paid, currency, date }: TradeDocument) =>
  (status === 'received' || status === 'sent') && amountMinor(amount_paid, currency, date) === 0n;
