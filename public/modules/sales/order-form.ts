/*
 * Runs the form in which a customer's order is typed, for any kind that an OrderForm describes. It
 * first loads customers, products, the dispatch field and tax rates, then brings back an
 * unfinished request or a kept draft, and only then opens the form. The line editor holds the
 * lines; the preview, the draft and the request all read them from there. A request carries its
 * own new id, and the answer counts as a confirmation only when it is checked against that id.
 */
import type { Rows, TaxRateRow } from '../../../packages/accounting-core/tax-review.ts';
import { type Choice, choicesOf, findAmong, findNamed, offered, recordChoice } from '../../components/choices.ts';
import { type LineColumn, type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { type OrderLine, orderConfirmation, orderPreviewLine } from '../../services/order-preview.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { type FormTexts, heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type KeptForm, keepForm } from '../../services/reviews/kept-form.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { taxRateOn } from '../trade/trade-line.ts';
import { dispatchField } from './dispatch-field.ts';
import { firstTerms } from './first-terms.ts';
import { whyNotInvoiced } from './order-states.ts';
import { orderTotals, renderOrderTotals } from './order-totals.ts';

/** Texts as typed. */
export interface TypedLine extends OrderLine {
  product_id: string;
  qty: string;
  discount: string;
  tax_percent: string;
}

/** Its product may not be among those that are read with the form. */
interface KeptLine extends TypedLine {
  /**
   * Undefined where the product is not among the loaded choices.
   */
  readonly name: string | undefined;
}

interface OrderRequest extends ReviewedRequest {
  /** As they stood in the form, with their products. */
  readonly lines: readonly TypedLine[];
  /**
   * Kept with the request so that its lines can still show their products when a later reading no
   * longer lists them.
   */
  readonly products: readonly Choice[];
}

/** A form in which an order of a customer is written down. */
export interface OrderForm {
  /**
   * Names both the held request and the kept draft, so each kind of form needs its own.
   */
  readonly kind: 'customer-order' | 'sales-order';
  readonly title: string;
  readonly path: string;
  /** Begins the ids of its totals. */
  readonly prefix: string;
  /**
   * Must be the name of a date input in head: prices, rates and totals go by the day found there.
   */
  readonly dateField: string;
  /** Markup above the lines, after the customer, with the field for the place that the goods leave from; and below them. */
  readonly head: (home: string, place: string) => string;
  readonly foot: string;
  /** What is entered on each line besides product, quantity and price. */
  readonly columns?: readonly LineColumn<TypedLine>[];
  readonly texts: FormTexts;
  /** Says that the order with this `{number}` is saved. */
  readonly saved: string;
  /** Said when somebody wants to take the last line away, which has to stay. */
  readonly keepsOne: string;
  /** Why the form can't be opened goes after this. */
  readonly unopened: string;
  /**
   * Its result is spread last into the body, so a key such as currency replaces the value the form
   * would send by itself.
   */
  bodyOf(typed: (name: string) => string, lines: readonly TypedLine[]): Readonly<Record<string, unknown>>;
}

/** Opens such a form. It moves no goods and no money. */
export async function openOrderForm(page: Page, order: OrderForm, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const held = heldRecord<OrderRequest>(order.kind);
  const { title, path, prefix, dateField, columns = [], texts } = order;
  let customers: readonly Choice[];
  let products: Choice[];
  let place: string;
  let rates: Rows<TaxRateRow>;
  let draft: KeptForm<KeptLine>;
  let lines: LineEditor<TypedLine>;
  const named = (line: TypedLine) => ({ ...line, name: products.find(({ id }) => id === line.product_id)?.name });
  try {
    // Any failure here keeps the form from opening, except that of the tax rates: without them the
    // list is empty and the form goes on.
    const [people, read, ...others] = await Promise.all([
      unlessWithheld('/customers', () => choicesOf(dialog, 'customers')),
      choicesOf(dialog, 'products'),
      dispatchField(dialog),
      dialog.get('/tax/rates').catch(() => []),
    ]);
    // Customers withheld from this role come back as nothing. Throwing leads to the same toast as
    // a failed reading.
    if (!people) throw new Error(say('Not available for your role'));
    customers = people;
    place = others[0];
    rates = isList(others[1]) ? (others[1] as Rows<TaxRateRow>) : [];
    // Adds what only the held request knows. If it has products a and b, and a and c were read,
    // the choices become a, c, b.
    const missing = held.intent?.products.filter(({ id }) => !read.some((one) => one.id === id)) ?? [];
    products = [...read, ...missing];
    draft = await keepForm(`${order.kind}-form`, {
      isSent: held.intent !== null,
      // The editor exists only from ready on, so this may not be called before the form is open.
      lines: () => lines.all().map(named),
    });
    await findNamed(dialog, (draft.before?.lines ?? []).map(fieldsOf), products);
  } catch (error) {
    dialog.toast([order.unopened, { reason: reasonOf(error) }], 'error');
    return;
  }
  // A new line starts with the first product, so without any product there is no line to begin
  // with.
  const [first] = products;
  if (!first) {
    dialog.toast('Please add active products to inventory before creating a purchase order', 'warn');
    return;
  }
  const home = summaryCurrency() ?? '';
  // The columns decide this: only a form with a field for the tax percent takes its first price
  // and rate from the tax rules. Others take the plain selling price and '0'.
  const isTaxed = columns.some(({ field }) => field === 'tax_percent');
  const holdsTax = isTaxed && taxRateOn(rates, 'STD', fiscalToday())?.mode === 'inclusive';
  const termsOf = (product: Choice, day = fiscalToday()) =>
    isTaxed ? firstTerms(product, rates, day) : { unit_price: priceOf(product), tax_percent: '0' };
  const newLine = (day?: string): TypedLine => ({
    product_id: first.id,
    qty: '1',
    discount: '0',
    ...termsOf(first, day),
  });
  // The currency falls back to the home currency, but the day may be an empty text. Callers that
  // need a day turn that into undefined, so that the default, today, applies.
  const termsIn = (form: HTMLFormElement) => [entered(form, 'currency') || home, entered(form, dateField)] as const;

  openHeldForm<OrderRequest>(dialog, held, {
    title,
    fields: html`<div class="grid2">
        ${safeHtml(recordChoice('customer_id', 'Customer *', customers, { none: 'Walk-in Customer', isRequired: true, textOf: ({ name, phone }) => (phone ? `${name} (${phone})` : name) }))}
        ${safeHtml(order.head(home, place))}
      </div>
      ${safeHtml(holdsTax ? html`<p class="muted">${inMarkup('Prices include tax')}</p>` : '')}
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('+ Add Item Line')}</button>
      ${safeHtml(order.foot + orderTotals(prefix))}`,
    texts,
    draft,
    ready(form) {
      lines = lineEditor<TypedLine>(part(form, '[data-lines]'), {
        columns: [
          {
            label: 'Product Item',
            field: 'product_id',
            // The product already on the line is passed along, so that it stays among the choices
            // offered.
            choices: ({ product_id: id }) => offered(products, { saved: { id }, textOf }),
            find: findAmong(dialog, 'products', products, { textOf }),
          },
          { label: 'Ordered Qty', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
          { label: 'Unit Price', field: 'unit_price' },
          ...columns,
          {
            label: 'Line Total',
            show(line) {
              const [currency, day] = termsIn(form);
              return fmt.amount(orderPreviewLine(line, currency, day).display, currency, day);
            },
          },
        ],
        lines: held.intent?.lines ?? draft.before?.lines ?? [newLine()],
        remove: 'Remove line',
        keepsOne: order.keepsOne,
        // Choosing another product replaces the price and the tax percent, even if they were typed
        // by hand; quantity and discount stay. Changes to other fields leave the line alone.
        entered(line, field) {
          const product = products.find(({ id }) => id === line.product_id);
          if (product && field === 'product_id') Object.assign(line, termsOf(product, termsIn(form)[1] || undefined));
        },
      });
      form
        .querySelector('[data-add]')
        ?.addEventListener('click', () => lines.add(newLine(termsIn(form)[1] || undefined)));
    },
    preview(form) {
      // Line totals depend on the currency and the day in the form, so they are drawn again before
      // the totals of the order.
      lines.refresh();
      const obstacle = whyNotInvoiced(termsIn(form)[0]);
      tell(form.querySelector('[data-obstacle]'), ...(obstacle ? [obstacle] : []));
      return renderOrderTotals(form, lines.all(), prefix, dateField, termsIn(form)[0]);
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const terms = order.bodyOf(typed, lines.all());
      const customer_id = typed('customer_id') || null;
      // Lines and products are for filling the form again; what describes the order to the server
      // is the body. Its id is made once per request, and accepts and saved look for that same id
      // in the answer.
      return {
        path,
        lines: lines.all(),
        products: products.filter(({ id }) => lines.all().some((line) => line.product_id === id)),
        body: { id: newDocumentId(), customer_id, currency: home, ...terms },
      };
    },
    // An empty text from orderConfirmation means that the answer does not confirm this order.
    accepts: (answer, { body }) => orderConfirmation(answer, String(body.id)) !== '',
    saved: (answer, { body }) => ({
      notice: [order.saved, { number: orderConfirmation(answer, String(body.id)) }],
      after: saved,
    }),
  });
}

/**
 * Gives an empty text when the form has no such field, as with the currency of a sales order.
 */
const entered = (form: HTMLFormElement, name: string) =>
  form.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';

/**
 * Only a missing exact price falls back to the other one; an exact price of '0' is kept.
 */
const priceOf = ({ selling_price_exact: exact, selling_price: price }: Choice) => String(exact ?? price);

const textOf = (product: Choice) => `${product.name} (${fmt.money(priceOf(product))} / ${product.unit})`;
