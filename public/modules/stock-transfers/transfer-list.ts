/*
 * Lists stock transfers and lets a posted one be reversed or replaced by a corrected one. Rows
 * from the server pass through readRow, which also works out whether a transfer was reversed or is
 * itself a reversal; the status badge and the buttons both follow from those two flags. Both
 * actions get the caller's changed callback, the reversal running it once it is saved.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { rowAction, rowActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { sayNote } from '../../core/entry-note.ts';
import { ONWARD } from '../../core/onward.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, must, readFields } from '../../services/answers/answer-reading.ts';
import { pagedList } from '../../services/response-validators.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { openNewTransfer } from './new-transfer.ts';

type Transfer = ReturnType<typeof readRow>;

const PAGE_SIZE = '50';

/** What went from one place to another. */
export const transferList = (page: Page, host: HTMLElement, changed: () => unknown): Register =>
  openRegister(page, host, {
    async read(number) {
      // A link to one transfer names it.
      const q = page.params.get('q') ?? '';
      // Without a q in the page's address the search text is sent empty.
      const asked = new URLSearchParams({ q, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/stock-transfers?${asked}`), 'GET /stock-transfers', readRow);
    },
    draw: table.draw,
    empty: () => ({ icon: 'truck', title: 'No transfers yet.' }),
    failure: unavailable('truck', 'Transfers unavailable'),
    actions: {
      // The names rightly and reverse must match those given to rowAction in the Actions column,
      // which is how a pressed button finds its handler. This one opens the form for a new
      // transfer and passes the id of the one it replaces.
      rightly: ({ id }) => openNewTransfer(page, { replaces: id }, changed),
      reverse: (transfer) => reverseTransfer(page, transfer, changed),
    },
  });

const table = recordTable<Transfer>('Transfers', [
  { title: 'No.', cell: ({ number }) => safeHtml(html`<b>${number}</b>`), isCode: true },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'From → To', cell: (transfer) => wayOf(transfer) },
  { title: 'Reason', cell: ({ reason }) => sayNote(reason) || '—' },
  { title: 'Value', cell: ({ value, date }) => fmt.money(value, undefined, date), isFigure: true },
  {
    title: 'Status',
    // Reversed is tested first, so a transfer that carries both flags shows as Reversed.
    cell: ({ isReversed, isReversal }) => {
      if (isReversed) return badge('Reversed');
      return isReversal ? badge('Reversal', 'info') : badge('Posted', 'ok');
    },
  },
  {
    title: 'Actions',
    // A reversed transfer and a reversal both get an empty cell, so neither can be reversed from
    // this list.
    cell: ({ isReversed, isReversal }) => {
      const way = { posts: '/stock-transfers/:id/reverse' };
      if (isReversed || isReversal) return '';
      return rowActions(rowAction('rightly', 'Enter it rightly', way), rowAction('reverse', 'Reverse', way));
    },
  },
]);

const wayOf = ({ from, to }: Transfer) => safeHtml(html`${ownText(from)}${ONWARD}${ownText(to)}`);

/** The goods go back at their cost, by a transfer of their own. */
function reverseTransfer(page: Page, transfer: Transfer, changed: () => unknown): void {
  const { id, number, date } = transfer;
  // The held record is keyed by the transfer's id, so a reversal begun for one transfer isn't
  // mixed up with that of another.
  openHeldForm(page.dialog(), heldRecord(`transfer-reversal:${id}`), {
    title: ['Reverse transfer {number}?', { number }],
    terms: html`<p>${wayOf(transfer)}</p>
      <p>${inMarkup('The goods go back to where they came from. Both transfers stay in the list.')}</p>`,
    danger: true,
    takesBack: { day: date, id },
    texts: {
      send: 'Reverse transfer',
      retry: 'Retry same reversal',
      unconfirmed: 'It isn’t known whether it was taken back. Look at the list before you try again.',
    },
    // The new id goes out in the body and is the one that accepts looks for in the answer. The
    // transfer's own id is encoded because it becomes part of the path.
    request: () => ({ path: `/stock-transfers/${encodeURIComponent(id)}/reverse`, body: { id: newRequestId() } }),
    // An answer counts as this reversal only if it repeats the id that was sent and carries a
    // usable transfer number, which the notice in saved needs.
    accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id && isIdentityText(answer.transfer_no),
    saved(answer) {
      const reversal = String(fieldsOf(answer).transfer_no);
      return { notice: ['{number} reversed by {reversal}', { number, reversal }], after: changed };
    },
  });
}

/**
 * Used for the id and the number, without which a row could be neither named nor reversed.
 */
const text = must(isIdentityText, 'Stock transfer identity is unavailable');

/**
 * Id and number are required, while the names of the places fall back to a dash. A missing reason
 * becomes empty text, which the Reason column turns into its own dash. A status of void marks a
 * reversed transfer, and a filled reverses_id marks the transfer that did the reversing.
 */
function readRow(row: unknown) {
  const transfer = fieldsOf(row);
  const { id, transfer_no: number } = readFields(transfer, { id: text, transfer_no: text });
  const { transfer_date, from_name, to_name, reason, value, status, reverses_id } = transfer;
  return {
    id,
    number,
    date: String(transfer_date),
    from: String(from_name ?? '—'),
    to: String(to_name ?? '—'),
    reason: String(reason ?? ''),
    value: String(value),
    isReversed: status === 'void',
    isReversal: Boolean(reverses_id),
  };
}
