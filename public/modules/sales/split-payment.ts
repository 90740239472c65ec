/*
 * Records a customer's payment on a posted sale, split over cash, bank transfer and single bank
 * accounts. The sale is checked and its balance worked out first, then the bank accounts are
 * loaded, and then the form opens. The line editor made when the form is ready feeds both the
 * running totals and the request. A request keeps its typed lines beside its body, so a held
 * payment can be shown again as it was entered. The answer is checked against the id, amount and
 * date that were sent before the payment counts as recorded.
 */
import { isWayToPay, WAYS_TO_PAY, type WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { anyPlace, type Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { receivedOf } from '../../services/papers/receipt-share.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import {
  type BankSource,
  invoicePaymentDue,
  type PaymentSplit,
  paymentBankSources,
  paymentConfirmation,
  reviewedSalePayment,
  splitPaymentSummary,
} from '../../services/split-payment.ts';
import { send } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** Where nobody says to which account money came. */
const WAYS: Readonly<Record<WayToPay, string>> = { cash: 'Cash', bank: 'Bank Transfer' };

/** Where money came from: one of these ways, or the id of a bank account. */
interface Line {
  source: string;
  amount: string;
}

/**
 * The lines are kept as they were typed, because the body holds them in another shape and the
 * editor needs these to show a held payment again.
 */
interface PaymentRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
}

const MOST_SOURCES = 20;

/** Opens over any page. The page is told at the end, because it may list the sale as unpaid. */
export const openSalePayment = (sale: Fields): Promise<void> =>
  openSplitPaymentModal(anyPlace(), sale, () => send(window, 'zarlen:request-recovered'));

/** Records money that a customer has paid on one posted sale, from one source or from several. */
export async function openSplitPaymentModal(page: Place, sale: Fields, paid: () => unknown): Promise<void> {
  const currency = String(sale.currency);
  const day = financialDate(sale.sale_date);
  // This and the test for a balance below throw before a dialog is made, so the caller has to
  // handle the rejected promise.
  if (sale.status !== 'posted') throw new Error('Select a posted sale with a balance due');
  const { total, paid: settled, due } = invoicePaymentDue(sale, currency);
  // The settled amount comes after the spread and so replaces any `paid_exact` that the sale
  // itself carries.
  const { paid: before, credited } = receivedOf({ ...sale, paid_exact: settled });
  if (amountMinor(due, currency, day) === 0n) throw new Error('This sale has no balance due');
  const owed = owedInAll(sale, due, currency);
  const dialog = page.dialog();
  // The sale's id is part of the key, so a payment held for one sale doesn't turn up in the form
  // of another.
  const held = heldRecord<PaymentRequest>(`sale-payment:${sale.id}`);
  // Failing to load the accounts doesn't stop the form. The reason is kept and shown, the list
  // stays empty, and the sources below shrink to cash.
  let banks: BankSource[] = [];
  let bankProblem = '';
  try {
    banks = paymentBankSources(await dialog.get('/bank-accounts'), currency, summaryCurrency() ?? currency);
  } catch (error) {
    bankProblem = reasonOf(error);
  }
  // Checked after the wait, because the dialog may have stopped being active while the accounts
  // were loading.
  dialog.assertActive();
  // The first value of each pair becomes the line's `source`: a way to pay, or the id of a bank
  // account. The request tells the two apart again.
  const sources: SearchedChoice[] = [
    ...WAYS_TO_PAY.filter((way) => way === 'cash' || !bankProblem).map((way) => [way, say(WAYS[way])] as const),
    ...banks.map(({ id, name, currency: code }) => [id, `${name} (${code})`] as const),
  ];
  // Set in `ready`, so neither `preview` nor `request` may run before that.
  let lines: LineEditor<Line>;
  const amounts = () => lines.all().map(({ amount }) => typedNumber(amount));
  const money = (amount: string) => fmt.money(amount, currency, day);
  // `kind` goes into the tag as an attribute, such as data-total, by which `preview` finds the
  // figure to fill in.
  const row = (label: string, amount: string, kind = '') =>
    html`<p class="totals__row">${inMarkup(label)} <b class="num" ${safeHtml(kind)}>${amount}</b></p>`;

  openHeldForm<PaymentRequest>(dialog, held, {
    title: 'Record customer payment',
    terms: html`<p><b data-no-i18n>${sale.invoice_no}</b> <span dir="auto" data-no-i18n>${sale.customer_name}</span></p>
      <div>${safeHtml(row('Invoice Total', money(total)) + row('Already Paid', money(before)) + (credited ? row('Returns and credits', money(credited)) : '') + row('Balance Due', money(due)))}</div>
      ${safeHtml(
        owed &&
          row('Customer owes you', money(owed)) +
            html`<p class="note">${inMarkup(HAS_CREDIT)}</p>
        <p data-posts="/payments/:id/apply-advance"><a href="#/customers?id=${sale.customer_id}">${inMarkup(HAS_ADVANCE)}</a></p>`,
      )}
      <p class="muted">${inMarkup('Write down money that you have received. No money is collected by this.')}</p>`,
    fields: html`<label class="f">${inMarkup('Payment date')}<input type="date" name="payment_date" required value="${fiscalToday()}"></label>
      ${safeHtml(bankProblem && html`<p>${bankProblem} ${inMarkup('Cash receipts remain available.')}</p>`)}
      <h3>${inMarkup('Payment sources')}</h3>
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('Add Source')}</button>
      <div role="status">${safeHtml(row('Total Entered:', '', 'data-total') + row('Remaining Balance:', '', 'data-rest'))}</div>`,
    note: html`<p class="muted">${inMarkup("Invoice payments settle this sale. Record an advance from the customer's payment screen.")}</p>`,
    texts: {
      send: 'Record payment',
      retry: 'Retry same payment',
      held: 'Retry sends the same payment. Before you enter another, see whether it is on the list.',
      unconfirmed: 'Payment confirmation is incomplete; keep this payment and retry',
    },
    ready(form) {
      // A held payment brings its own lines back. Otherwise there is one cash line with what the
      // customer still owes: with 100.00 due and a balance of 60.00 it starts at 60.00, and
      // without such a balance at 100.00.
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          { label: ['Source', { meaning: 'of money' }], field: 'source', choices: () => sources },
          { label: 'Amount', field: 'amount' },
        ],
        lines: held.intent?.lines ?? [{ source: 'cash', amount: owed ?? due }],
        remove: 'Remove source',
      });
      form.querySelector('[data-add]')?.addEventListener('click', () => {
        // At 20 lines a press adds nothing. A new line starts as a bank transfer, or as cash where
        // the accounts failed to load, since the bank is then not among the sources.
        if (lines.all().length < MOST_SOURCES) lines.add({ source: bankProblem ? 'cash' : 'bank', amount: '' });
      });
    },
    // Fills in the two figures and tells whether the total is above zero and no more than the
    // balance due. With 100.00 due, a total of 100.00 passes, while 0.00 and 100.01 don't. Amounts
    // that can't be added up show dashes and don't pass either.
    preview(form) {
      const [sum, rest] = [part(form, '[data-total]'), part(form, '[data-rest]')];
      try {
        const entered = splitPaymentSummary(amounts(), due, currency, day);
        [sum.textContent, rest.textContent] = [money(entered.total), money(entered.remaining)];
        return entered.totalMinor > 0n && entered.totalMinor <= amountMinor(due, currency, day);
      } catch {
        [sum.textContent, rest.textContent] = ['—', '—'];
        return false;
      }
    },
    request(fields) {
      // A line with `cash` or `bank` gives that method and no account. Any other source is taken
      // as an account id and gives the method `bank` with that id. An empty amount is sent as 0.
      const splits = lines.all().map(({ source, amount }): PaymentSplit => {
        const way = isWayToPay(source) ? source : undefined;
        return {
          amount: typedNumber(amount) || '0',
          payment_method: way ?? 'bank',
          bank_account_id: way ? null : source,
        };
      });
      const date = String(fields.get('payment_date'));
      // The new id goes into the request here, and `accepts` later looks for the same id in the
      // answer.
      const body = reviewedSalePayment({ id: newDocumentId(), sale, date, splits, banks, bankProblem });
      // Lines and body are copied, so typing on in the editor doesn't change a request that was
      // already made.
      return {
        path: `/sales/${encodeURIComponent(String(sale.id))}/pay`,
        lines: lines.all().map((line) => ({ ...line })),
        body: { ...body },
      };
    },
    // Reaches true unless `paymentConfirmation` throws over a difference between the answer and
    // what was sent.
    accepts(answer, { body }) {
      paymentConfirmation(answer, String(body.id), String(body.amount), currency, String(body.payment_date));
      return true;
    },
    saved: (answer, { body }) => ({
      notice: [
        'Payment recorded: {number} · {amount}',
        { number: String(isRecord(answer) && answer.payment_no), amount: money(String(body.amount)) },
      ],
      after: paid,
    }),
  });
}

const HAS_CREDIT =
  'This customer has credit with you, such as money paid ahead or goods returned. Take only what they still owe.';
const HAS_ADVANCE = 'To use money that the customer has paid ahead, choose “Apply advance” on their page.';

/** What is left to take from a customer whose money is here already in part; nothing where the whole sale is still owed. */
export function owedInAll(
  { customer_balance_exact: balance }: Fields,
  due: string,
  currency: string,
): string | undefined {
  // Gives nothing where the balance is unknown or covers the whole amount due. With 100.00 due, a
  // balance of 60.00 goes on to the next line, and one of 100.00 or 250.00 ends here.
  if (balance === undefined || amountMinor(balance, currency) >= amountMinor(due, currency)) return undefined;
  // A balance of -20.00 or zero gives the text 0. That is a non-empty string and so still counts
  // as true, which keeps the note about the customer's credit in the form.
  return amountMinor(balance, currency) > 0n ? String(balance) : '0';
}
