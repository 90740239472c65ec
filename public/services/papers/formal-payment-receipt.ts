/*
 * Compares the answer to a sent payment with the request, then shows it in a dialog from which it
 * can be printed or downloaded as text. The list on the screen and the text file share one set of
 * facts, while the paper is built separately from the same record. One lease, taken before the
 * dialog opens, is handed to the document actions and asked again before a download.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { saveFile } from '../../core/save-file.ts';
import { ui } from '../../core/ui.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Fields } from '../answers/answer-reading.ts';
import { documentLease } from '../document-delivery.ts';
import { amountMinor } from '../financial-summary.ts';
import {
  bindReviewedDocumentActions,
  type DocumentContent,
  reviewedDocumentActions,
} from '../merchant-document-actions.ts';
import { paymentLines } from './payment-history-document.ts';

/** The payment that was posted against an invoice or a bill. */
export interface PaymentRequest {
  readonly id: string;
  readonly payment_date: string;
  /**
   * Compared by its value in minor units, unlike the other fields here, which must be equal as
   * they stand.
   */
  readonly amount: string;
  readonly cash_account_id: string;
  /**
   * Null when the person gave none; the receipt must then have null as well.
   */
  readonly reference: string | null;
}

/**
 * Shows the saved payment as a receipt, which the customer gets on paper. Fails, and shows nothing, unless it is the very payment
 * that was sent.
 */
export function showFormalPaymentReceipt(
  receipt: unknown,
  body: PaymentRequest,
  getSettings: () => Promise<unknown>,
): void {
  // The match is tested before the lease. A wrong answer therefore throws in any case, while a
  // right one whose lease no longer holds is silently not shown.
  if (!isRecord(receipt) || !isPaymentReceipt(receipt, body)) {
    throw new Error('It isn’t known whether this payment was saved. Look for it before you enter another');
  }
  const isCurrent = documentLease();
  if (!isCurrent()) return;

  const facts = factsOf(receipt);
  const list = facts.map(([name, value]) => html`<div><dt>${inMarkup(name)}</dt><dd data-no-i18n>${value}</dd></div>`);
  const { el } = ui.modal(html`<div class="dialog">
    <div class="dialog__head">
      <h2>${inMarkup('Payment receipt')}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <dl class="record-fields">${safeHtml(list.join(''))}</dl>
    ${safeHtml(reviewedDocumentActions('Print'))}
    <div class="dialog__actions">
      <button type="button" class="btn" data-download>${inMarkup('Download receipt text')}</button>
    </div>
  </div>`);
  bindReviewedDocumentActions(el, {
    isCurrent,
    getSettings,
    // Hands back the record that was checked above instead of reading it again, so the paper is
    // about the same payment as the dialog.
    getSource: async () => receipt,
    getContent: paperOf,
  });

  part(el, '[data-download]').addEventListener('click', async () => {
    // The dialog can outlive its lease; a click after that saves nothing.
    if (!isCurrent()) return;
    // The labels are said at the click, but the values were formatted when the dialog opened.
    const lines = [say('Payment receipt'), ...facts.map(([name, value]) => `${say(name)}: ${value}`)];
    const file = new Blob([lines.join('\n')], { type: 'text/plain;charset=utf-8' });
    try {
      await saveFile(file, `payment-receipt-${body.id}.txt`);
    } catch (error) {
      ui.toast(reasonOf(error), 'error');
    }
  });
}

/** Whether what the server shows is the very payment that was sent. */
export function isPaymentReceipt(receipt: Fields, body: PaymentRequest): boolean {
  const { currency, amount } = receipt;
  // The request carries no currency, so both amounts are read in the receipt's currency and on the
  // day that was sent. Comparing minor units keeps the result from hanging on how each side writes
  // its decimals.
  const minor = (value: unknown) => amountMinor(value, currency, body.payment_date);
  // Strict equality: a field that the answer leaves out is undefined, and that doesn't match a
  // null reference.
  const isSame = (['id', 'payment_date', 'cash_account_id', 'reference'] as const).every(
    (name) => receipt[name] === body[name],
  );
  // The entry and the name of the account must be there too, as the dialog and the paper both
  // print that name without a substitute.
  return (
    isSame &&
    receipt.status === 'posted' &&
    Boolean(receipt.posted_entry_id && receipt.cash_account_name) &&
    minor(amount) === minor(body.amount)
  );
}

/**
 * Amounts go onto the paper as they were saved, whereas the dialog formats them. The only row is
 * also the total. A missing reference leaves the notes empty here, though the dialog says that
 * none was supplied.
 */
const paperOf = (receipt: Fields): DocumentContent => ({
  kind: 'voucher',
  title: say('Payment receipt'),
  party: String(receipt.party_name ?? '—'),
  partyLines: paymentLines(receipt),
  currency: String(receipt.currency),
  date: String(receipt.payment_date),
  columns: ['Document', 'Source / received into', 'Amount'],
  columnWidths: [200, 203, 120],
  amountColumns: [2],
  rows: [[receipt.document_number, receipt.cash_account_name, String(receipt.amount)]],
  totals: [['Total', String(receipt.amount)]],
  notes: receipt.reference ? `${say('Reference')}: ${receipt.reference}` : '',
});

const factsOf = (receipt: Fields): (readonly [name: string, value: unknown])[] => [
  ['Document', receipt.document_number ?? ''],
  ['Party', receipt.party_name ?? ''],
  ['Amount', fmt.money(String(receipt.amount), String(receipt.currency))],
  ['Date', fmt.date(String(receipt.payment_date))],
  ['Source / received into', receipt.cash_account_name],
  ['Reference', receipt.reference ?? say('None supplied')],
  ['Receipt ID', receipt.id],
];
