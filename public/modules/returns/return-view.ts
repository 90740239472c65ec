/*
 * Fetches one return and shows it in a dialog, with its facts on top, the returned lines below
 * them and the totals last. `openReturn` loads the document by id and hands it to `viewReturn`,
 * which can also be called directly with a document already read. The dialog belongs to the place
 * it was opened from, and both printing and the settings request go through it.
 */
import { WAY_NAMES } from '../../../packages/accounting-core/ways-to-pay.ts';
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { readReturnDocument } from '../../services/answers/return-values.ts';
import { printReviewedReport } from '../../services/reviewed-report-print.ts';
import { reasonMarkup, SPOILT } from './return-reasons.ts';

type StoredReturn = ReturnType<typeof readReturnDocument>;

export async function openReturn(place: Place, id: string): Promise<void> {
  // The id is encoded so that a slash or question mark in it can't change the path. If the request
  // fails, the promise rejects before a dialog is opened.
  viewReturn(place, readReturnDocument(await place.get(`/returns/${encodeURIComponent(id)}`), id));
}

/** Shows what came back, and at which prices, and prints it. */
export function viewReturn(place: Place, goods: StoredReturn): void {
  const { type, status, date, currency, return_no: number, credit_note_no: creditNote, items, tax, total } = goods;
  // Every amount is shown in the return's own currency and as of its own date.
  const money = (amount: string) => fmt.money(amount, currency, date);
  // A way of refunding that has no label gives undefined, and the "Refund" fact is then left out.
  const refund = REFUNDS[goods.refund ?? ''];
  const lines = recordTable<StoredReturn['items'][number] & { readonly id: string }>('Returned goods', [
    { title: 'Product', cell: ({ product_name: name }) => name },
    { title: 'Qty', cell: ({ qty }) => qty, isFigure: true },
    { title: 'Price', cell: ({ unit_price: price }) => money(price), isFigure: true },
    { title: 'Line total', cell: ({ line_total: amount }) => money(amount), isFigure: true },
  ]);
  const dialog = place.dialog();
  const { el } = openRecordView(dialog, {
    title: ['Goods return {number}', { number }],
    // Drawing uses the `body` it is given and not `el`, which has no value until `openRecordView`
    // has returned.
    draw(body) {
      const facts = factList([
        ['Kind', inMarkup(type === 'customer' ? 'Customer return' : 'Supplier return')],
        ['Status', status === 'posted' ? badge('Posted', 'ok') : badge('Voided')],
        ['Party', goods.party_name || '—'],
        ['Date', dateMarkup(date)],
        ['Currency', currency],
        ['Reason', reasonMarkup(goods.reason || '—')],
        ...(goods.isSpoilt ? [['Can it be sold again?', inMarkup(SPOILT)] as const] : []),
        ...(refund ? [['Refund', inMarkup(refund)] as const] : []),
        ...(creditNote ? [['Credit note', creditNote] as const] : []),
      ]);
      // The facts go in first, since setting `innerHTML` wipes whatever the body held. The totals
      // are appended later without disturbing the table.
      body.innerHTML = html`${safeHtml(facts)}`;
      // The table's rows need an `id`, which the lines lack, so the product's id serves. Two lines
      // for the same product therefore share one.
      lines.draw(body, { rows: items.map((item) => ({ ...item, id: item.product_id })) });
      // Tax gets a row only if its text holds a digit from 1 to 9: "0.50" does, while "0.00" and a
      // missing tax don't.
      body.insertAdjacentHTML(
        'beforeend',
        // The lines are without tax, so it stands below them.
        (/[1-9]/.test(tax ?? '') ? sum('Tax', money(String(tax))) : '') +
          sum('Total', money(total)) +
          html`<p class="muted">${inMarkup(NO_PAYOUT)}</p>`,
      );
    },
    buttons: actionButton('print', 'Print', { icon: 'printer' }),
    actions: {
      print: () =>
        printReviewedReport(part(el, '.dialog'), {
          ready: true,
          isCurrent: dialog.active,
          // The settings are asked for through a function, so nothing is fetched just by opening
          // the view.
          getSettings: () => dialog.get('/settings'),
          offline: isOffline(),
        }),
    },
  });
}

/**
 * This constant and those below it are set up when the module loads, before `viewReturn` is
 * called, so they can stand after it.
 */
const sum = (label: string, amount: string) =>
  html`<p class="totals__row"><b>${inMarkup(label)}</b> <span class="num">${amount}</span></p>`;

/** Where the money goes. Older returns don't say it. */
const REFUNDS: Readonly<Record<string, string>> = {
  ...WAY_NAMES,
  account: 'On account',
  write_off: 'Against what was written off',
};

const NO_PAYOUT = 'This is a goods return record. It does not confirm a cash payout or credit-note redemption.';
