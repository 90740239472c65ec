/*
 * Turns a served order into a reviewed payment form. The current till and the payment fields are
 * fetched first; without an open till the cashier session dialog comes instead and leads back
 * here. The form then builds a body from what was typed, describes it for review and sends it to
 * the settle path of the order. The order's version and the session go along, so the payment names
 * the state and the till it was made for.
 */
import { wayName } from '../../../packages/accounting-core/ways-to-pay.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { heldBody, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText } from '../../services/answers/answer-reading.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { openCashierSession } from '../pos/cashier-session.ts';
import type { OrderChange } from './order-view.ts';
import { paymentFields } from './payment-fields.ts';
import { whereOf } from './rows.ts';

/**
 * Both the form and isCheckoutOpen use this key. If they differed, a payment with an unknown
 * outcome would no longer be found.
 */
const keyOf = (id: string) => `restaurant-settle:${id}`;

/** Whether a payment was sent from here whose outcome nobody knows yet. */
export const isCheckoutOpen = (id: string): boolean => heldBody(keyOf(id)) !== undefined;

/** Takes the payment of a served order, into the till that the person has open. */
export async function openCheckout(change: OrderChange): Promise<void> {
  const { page, order, saved } = change;
  const { id, title, table, version, currency, net_minor: net, also_open: others } = order;
  const dialog = page.dialog();
  // Neither depends on the other, so both are asked for at once. If one fails, no form opens.
  const [till, payment] = await Promise.all([
    dialog.get('/cashier-sessions/current'),
    paymentFields(dialog, order, order.terms),
  ]);
  // No usable id here means that no till is open. The number is only for show, and the id stands
  // in where it is missing.
  const { id: session, session_no: number } = fieldsOf(till);
  if (!isIdentityText(session)) {
    dialog.toast('Open a cashier session in POS before checkout.', 'warn');
    // Where it is missing, it can be opened, and the guests needn't wait.
    const goOn = () => openCheckout(change).catch((error: unknown) => page.toast(reasonOf(error), 'warn'));
    // Once the session is open, goOn starts openCheckout from the beginning, so the till is read
    // again rather than assumed.
    return openCashierSession(page.dialog(), goOn);
  }
  const { day, bill, fields, preview, changeOf, paymentOf } = payment;
  return reviewedOperationForm(dialog, {
    title: 'Review restaurant checkout',
    key: keyOf(id),
    path: `/orders/${id}/settle`,
    terms: html`<p>${safeHtml(whereOf(title, table?.name))} · ${ownText(minorMoney(net, currency, day))}</p>
      ${safeHtml(others.length > 0 ? html`<p class="note">${inMarkup(['Also to be paid at this table: {names}', { names: others.join(', ') }])}</p>` : '')}
      <p>${inMarkup(['Current till {number} · {date}', { number: String(number ?? session), date: fmt.date(day) }])}</p>`,
    fields,
    note: html`<p class="note">${inMarkup('Post one till sale and issue the stocked products at their actual cost. Cash may return change; bank must equal the total. No automatic ingredient issue, tip, service charge or split bill.')}</p>`,
    preview,
    // Among pending submissions two tables may owe the same.
    body: (typed) => ({ title, expected_version: version, session_id: session, ...paymentOf(typed) }),
    // Works from the body and not from the fields, so the words tell what is sent. The line about
    // change is left out when changeOf gives nothing.
    describe: (body) => [
      title,
      bill.phraseOf({ ...body, invoice_date: body.sale_date }),
      [
        '{method} · tendered {amount} · till {number}',
        {
          method: say(wayName(body.payment_method)),
          amount: body.tendered,
          number: String(number ?? session),
        },
      ],
      ...(changeOf(body) ? [['Change due {amount}', { amount: changeOf(body) }] as const] : []),
      'Post one sale with its receipt, stock issue and cost of goods.',
    ],
    saved,
  });
}
