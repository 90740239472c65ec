/*
 * Opens the form that invoices delivered goods of a customer's purchase order and works out the
 * total before anything is sent. The order, the tax rates and the lines are shared by the
 * functions inside the modal: `preview` shows a total from them, `request` sends that total as the
 * expected one, and `reread` brings them up to date after a refusal. A request that isn't settled
 * is held with its order and lines, so a reopened form shows what was sent. The arithmetic runs on
 * bigint minor units and scaled quantities.
 */
import { type OrderPart, orderPart } from '../../../packages/accounting-core/calculators/order-part.ts';
import { invoicedOrderTax, invoicedTerms, type OrderTaxRules } from '../../../packages/accounting-core/order-tax.ts';
import { type Rows, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import type { TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { wordOptions } from '../../components/filters.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html } from '../../core.ts';
import { type Fields, isIdentityText } from '../../services/answers/answer-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { amountMinor, financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { fulfilmentQuantity, quantityTotal, validateCartReceipt } from '../../services/pos-cart-values.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { pageMoney } from '../../shared/money.ts';
import { openInvoice } from './invoice-view.ts';
import { orderLine, typedAgain } from './order-line.ts';
import { whyNotInvoiced } from './order-states.ts';

/** A line of the order of which something was delivered and not invoiced. */
interface Line {
  readonly line_id: string;
  readonly product_id: string;
  readonly name: string;
  readonly ordered: string;
  readonly delivered: string;
  readonly invoiced: string;
  /**
   * What may still be invoiced, and so the upper limit of `qty`.
   */
  readonly available: string;
  readonly price: string;
  readonly discount: string;
  readonly tax: string;
  readonly isZeroRated: boolean;
  /**
   * The only field that isn't readonly, since the editor writes to it. `reread` replaces the
   * others through `Object.assign`.
   */
  qty: string;
}

interface InvoiceRequest extends ReviewedRequest {
  /** As it was when the person sent the request. */
  readonly order: Fields;
  /**
   * All the lines of the form with their typed quantities, including those that were left out of
   * the items sent.
   */
  readonly lines: readonly Line[];
}

/**
 * `satisfies` checks the values against `TenderMethod` while keeping the exact pairs. The first
 * entry, Cash, is what a new form starts with.
 */
const METHODS = [
  ['Cash', 'Cash'],
  ['Bank', 'Bank Transfer'],
  ['Credit', 'Leave unpaid'],
] as const satisfies readonly (readonly [TenderMethod, string])[];

/**
 * Being a `Record` over `TenderMethod`, this fails to compile if a method is added without its
 * sentence.
 */
const SETTLEMENTS: Readonly<Record<TenderMethod, string>> = {
  Cash: 'Cash records the receipt in the Cash account.',
  Bank: 'Bank transfer records the receipt in the general Bank account.',
  Credit: 'Leave unpaid records no receipt. Set Amount Received to zero.',
};

/** Bills what was delivered of a customer's order, as one sale. `order` is the order as the server has it. */
export async function openPartialInvoiceModal(page: Place, given: Fields, invoiced: () => unknown): Promise<void> {
  const held = heldRecord<InvoiceRequest>(`order-invoice:${given.id}`);
  // While a save is running its outcome is open, so a second form for the same order isn't
  // started.
  if (held.busy) {
    page.toast('One moment: this invoice is being saved.', 'warn');
    return;
  }
  // The held order comes before the given one, so the form shows the terms under which it was
  // sent. It can change because `reread` puts a newer order here, which the functions below then
  // use.
  let order = held.intent?.order ?? given;
  const currency = String(order.currency ?? '');
  const obstacle = whyNotInvoiced(currency);
  if (obstacle) {
    page.toast(obstacle, 'warn');
    return;
  }
  // The order's own day, not the invoice date, governs how its prices and total are read and
  // formatted.
  const ordered = financialDate(order.order_date ?? order.po_date);
  if (!currency || !ordered) throw new Error('Order currency and date are unavailable');
  // A separately typed constant, because TypeScript doesn't carry the check above into the hoisted
  // functions `totalOf` and `shownTotal`.
  const orderDay: string = ordered;
  const all = Array.isArray(order.items) ? order.items.filter(isRecord).map(readLine) : [];
  // Held lines are used as they are, even if nothing is available any longer, so that a request
  // can be repeated. Otherwise only lines with something to invoice are offered.
  const open = held.intent?.lines ?? all.filter(({ available }) => available !== '0');
  if (open.length === 0) {
    const nothing =
      'No delivered uninvoiced items available for partial invoicing. Please issue a delivery challan first!';
    page.toast(nothing, 'warn');
    return;
  }
  const dialog = page.dialog();
  // A failed read becomes an empty list, so missing rates neither stop the form from opening nor
  // interrupt `reread`.
  const readRates = (): Promise<unknown> => dialog.get('/tax/rates').catch(() => []);
  let rates = await readRates();
  // The dialog may have been closed while the rates were loading; the same check follows the wait
  // for the draft.
  if (!dialog.active()) return;
  let lines: LineEditor<Line>;
  const draft = await keepForm('trade:order-invoices', {
    of: String(order.id),
    isSent: held.intent !== null,
    lines: () => lines.all(),
  });
  if (!dialog.active()) return;
  /** What the server said that this very invoice comes to. */
  let told: { readonly of: string; readonly total: string } | undefined;

  openHeldForm<InvoiceRequest>(dialog, held, {
    title: ['Partial Sales Invoice — CPO {number}', { number: String(order.po_no) }],
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Customer')}<input readonly dir="auto" value="${order.customer_name || 'Walk-in customer'}"></label>
        <label class="f">${inMarkup('Invoice / Sale Date *')}<input type="date" name="sale_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Payment Method')}<select name="payment_method">
          ${wordOptions(METHODS)}
        </select></label>
        <label class="f">${inMarkup(['Amount Received ({currency})', { currency }])}<input name="amount_received" inputmode="decimal" value="0"></label>
        <label class="f">${inMarkup(['Discount Amount ({currency})', { currency }])}<input name="discount" inputmode="decimal" value="0"></label>
      </div>
      <p class="muted" data-settlement></p>
      <label class="f">${inMarkup('Notes / Reference')}<input name="notes" maxlength="2000" dir="auto" placeholder="Invoice reference or payment terms"></label>
      <h3>${inMarkup('Delivered Items to Invoice Now')}</h3>
      <div data-lines></div>
      <p class="totals__row totals__row--total" role="status">${inMarkup('Total')} <b class="num" data-total></b></p>`,
    draft,
    texts: {
      send: 'Generate Sales Invoice',
      offline: 'Reconnect before saving to the book.',
      retry: 'Retry same sale',
      failed: 'Failed to generate sales invoice:',
      held: 'It isn’t known whether this sale was saved. The bill is kept: tap Retry. Don’t enter it again.',
      unconfirmed: 'Document confirmation is incomplete; keep this form and retry',
    },
    ready(form) {
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Product Description', isText: true, show: ({ name }) => name },
          { label: 'Delivered', show: (line) => line.delivered },
          { label: 'Invoiced', show: (line) => line.invoiced },
          { label: 'Available', show: ({ available }) => available },
          { label: 'Unit Price', show: ({ price }) => fmt.amount(price, currency, orderDay) },
          {
            label: 'Qty to Invoice *',
            field: 'qty',
            check: ({ qty, available }) => fulfilmentQuantity(qty, available),
          },
        ],
        lines: typedAgain(open, draft.before?.lines),
      });
    },
    preview(form) {
      // Runs on the form as it stands, so the explanation follows the chosen payment method and
      // the total follows the typed terms.
      tell(part(form, '[data-settlement]'), SETTLEMENTS[entered(form, 'payment_method') as TenderMethod]);
      part(form, '[data-total]').textContent = shownTotal(form);
      // The form isn't blocked when the total shows a dash. `request` computes the total again
      // without hiding the error, so the person gets the reason on sending.
      return true;
    },
    // Brings the order, the rates and the lines up to date after a refusal, while keeping what the
    // person typed.
    async reread(form, refused) {
      const present = await dialog.get(`/customer-pos/${encodeURIComponent(String(order.id))}`);
      rates = await readRates();
      // If the answer isn't a record, the order already in use stays.
      order = isRecord(present) ? present : order;
      const items = Array.isArray(order.items) ? order.items.filter(isRecord).map(readLine) : [];
      for (const line of lines.all()) {
        // `qty` is taken out of the fresh line so that it can't overwrite the typed one. If 5 was
        // typed and only 3 are available now, the line shows 3 available and still 5 to invoice,
        // which its check then judges. A line no longer in the order falls back to itself and
        // stays unchanged.
        const { qty: _, ...now } = items.find(({ line_id }) => line_id === line.line_id) ?? line;
        Object.assign(line, now);
      }
      // The lines were changed in place, so the editor has to be told to show them again.
      lines.refresh();
      const { body } = isRecord(refused) ? refused : {};
      // The server's amount is remembered together with the terms it belongs to. Once the day, the
      // discount or a quantity changes, it no longer matches and the total is computed again.
      if (isRecord(body) && body.amount) told = { of: termsIn(typedIn(form)), total: String(body.amount) };
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const [method, day] = [typed('payment_method'), typed('sale_date')];
      const [received, discount] = [typedNumber(typed('amount_received')), typedNumber(typed('discount'))];
      // `isZero` doesn't take empty text for zero, so an unpaid invoice needs an actual 0 in the
      // field.
      if (method === 'Credit' && !isZero(received)) {
        throw new WrongField('amount_received', 'An unpaid invoice must have zero Amount Received.');
      }
      // Lines without a quantity are skipped, and one line above its limit stops the whole
      // request.
      const items = lines.all().flatMap(({ line_id, product_id, qty, available }) => {
        const now = quantityNow(qty, available);
        return now ? [{ line_id, product_id, qty: now }] : [];
      });
      if (items.length === 0) throw new Error('Please enter quantity > 0 for at least one delivered item to invoice');
      // Compared as bigint minor units of the invoice's currency and day, so zero passes and any
      // amount below it is refused.
      if ([received, discount].some((amount) => amountMinor(amount, currency, day) < 0n)) {
        throw new Error('Invoice amounts cannot be negative');
      }
      // `order` and `lines` stay with the request for reopening the form. `expected_total` comes
      // from the same function as the total on the screen, so the person and the server are given
      // the same figure.
      return {
        path: `/customer-pos/${encodeURIComponent(String(order.id))}/invoice`,
        order,
        lines: lines.all(),
        body: {
          id: newDocumentId(),
          sale_date: day,
          payment_method: method,
          amount_received: received,
          discount,
          expected_total: totalOf({ day, discount: typed('discount') }),
          notes: typed('notes'),
          items,
        },
      };
    },
    // The id and the invoice number are checked first. The result of `validateCartReceipt` isn't
    // used, so it can turn an answer down only by throwing.
    accepts(answer, { body }) {
      if (!isRecord(answer) || answer.id !== body.id || !isIdentityText(answer.invoice_no)) return false;
      validateCartReceipt(answer, String(body.id), currency, String(body.sale_date));
      return true;
    },
    saved(answer, { body }) {
      const { invoice_no: number, total } = isRecord(answer) ? answer : {};
      const amount = fmt.money(String(total), currency, String(body.sale_date));
      return {
        notice: ['Sales Invoice {number} generated! Total: {amount}', { number: String(number), amount }],
        // The caller's view is refreshed before the invoice opens, and the same callback goes
        // along for later changes to that invoice.
        async after() {
          await invoiced();
          await openInvoice(page, String(body.id), { changed: invoiced });
        },
      };
    },
  });

  // Makes a key of everything that the person can change about the total. `JSON.stringify` follows
  // the order of properties, so callers must build the terms with `day` before `discount`, or
  // equal terms give different keys.
  function termsIn(typed: TypedTerms): string {
    return JSON.stringify([typed, lines.all().map(({ qty }) => qty)]);
  }

  /** As the server will price it. */
  function totalOf(typed: TypedTerms): string {
    if (told?.of === termsIn(typed)) return told.total;
    // An empty discount counts as zero. The typed sale date plays no part in this conversion; it
    // only selects the tax rules below.
    const further = amountMinor(typedNumber(typed.discount) || '0', currency, orderDay);
    // Two sets of rules go into the calculation: those stored with the order, and those in force
    // on the invoice date.
    const agreed = Array.isArray(order.tax_rules) ? order.tax_rules : [];
    const [present] = taxRulesOn(rates as Rows<TaxRateRow>, 'STD', typed.day);
    const { total } = partOf(order, lines.all(), further, { currency, day: orderDay, rules: { agreed, present } });
    return pageMoney().format(total, currency, orderDay);
  }

  // Formats the computed total for the screen, and is called again with each preview.
  function shownTotal(form: HTMLFormElement): string {
    try {
      return fmt.money(totalOf(typedIn(form)), currency, orderDay);
    } catch {
      // A half-typed amount or a quantity above the limit is normal during editing, so it shows a
      // dash instead of an error.
      return '—';
    }
  }
}

/** What the total depends on, beside the quantities. */
interface TypedTerms {
  readonly day: string;
  readonly discount: string;
}

/**
 * Trimmed just as `request` trims its values; otherwise a total remembered under these terms
 * wouldn't be found again on sending.
 */
const typedIn = (form: HTMLFormElement): TypedTerms => ({
  day: entered(form, 'sale_date').trim(),
  discount: entered(form, 'discount').trim(),
});

/**
 * Converts the order and its lines into what `orderPart` calculates with: money as minor units,
 * quantities as scaled bigints. `further` is the discount typed on this invoice, apart from the
 * discount already in the order.
 */
function partOf(
  order: Fields,
  lines: readonly Line[],
  further: bigint,
  { currency, day, rules }: { readonly currency: string; readonly day: string; readonly rules: OrderTaxRules },
): OrderPart {
  const minor = (amount: unknown) => amountMinor(amount, currency, day);
  const terms = {
    net: minor(order.net),
    invoicedNet: minor(order.invoiced_net),
    discount: minor(order.discount),
    tax: minor(order.tax_amount),
  };
  // Lines with nothing typed take part too, with zero for `now`. For 2.5 ordered, `ordered` is
  // 25000n. The result of `invoicedTerms` is spread last, so its values win over any of the same
  // name.
  const parts = lines.map(({ qty, available, invoiced, isZeroRated, ...line }) => {
    const ordered = scaled(line.ordered);
    const [price, discount, tax] = [minor(line.price), minor(line.discount), minor(line.tax)];
    return {
      ordered,
      invoiced: scaled(invoiced),
      now: scaled(fulfilmentQuantity(qty, available) ?? '0'),
      ...invoicedTerms({ ordered, price, discount, tax, isZeroRated }, rules),
    };
  });
  // The order's tax is replaced by what `invoicedOrderTax` makes of it under the same rules that
  // the lines were given.
  return orderPart(parts, { ...terms, tax: invoicedOrderTax(terms, rules) }, further);
}

/** In ten-thousandths, as the calculators take it. */
const scaled = (quantity: string): bigint => pageMoney().timesQtyExact(10_000n, quantity);

/**
 * Works on the text: '0', '0.00' and '.0' are zero, while '0.01' and empty text aren't.
 */
const isZero = (amount: string) => /^0*(\.0*)?$/.test(amount) && amount !== '';

/**
 * A field that isn't in the form reads as empty text.
 */
const entered = (form: HTMLFormElement, name: string) =>
  form.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';

/**
 * Used for sending, where the person needs a plain reason. `partOf` calls `fulfilmentQuantity`
 * directly, since the preview hides its errors.
 */
function quantityNow(qty: string, available: string): string | undefined {
  try {
    return fulfilmentQuantity(qty, available);
  } catch {
    throw new Error('Invoice no more of each item than was delivered.');
  }
}

/**
 * Takes the server's uninvoiced quantity as it is, without subtracting here. With 10 delivered and
 * 4 invoiced, an `uninvoiced_qty` of 6 becomes both the limit and the quantity offered first.
 */
function readLine(item: Fields): Line {
  const available = quantityTotal([item.uninvoiced_qty]);
  return {
    ...orderLine(item, available),
    invoiced: quantityTotal([item.invoiced_qty]),
    available,
    price: String(item.unit_price),
    discount: String(item.discount),
    tax: String(item.tax_amount),
    isZeroRated: item.tax_class === 'zero',
  };
}
