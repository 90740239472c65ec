import { type Choice, choicesOf, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { decimalString, quantityString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { type OrderLine, orderConfirmation, orderPreviewLine } from '../../services/order-preview.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { pageMoney } from '../../shared/money.ts';
import { orderTotals, renderOrderTotals } from './order-totals.ts';

/** Texts as typed. */
interface Line extends OrderLine {
  product_id: string;
  qty: string;
  discount: string;
  tax_percent: string;
}

interface OrderRequest extends ReviewedRequest {
  /** As they stood in the form. */
  lines: readonly Line[];
}

const CURRENCIES = ['PKR', 'USD', 'EUR', 'GBP', 'AED'];

/** Takes down what a customer commits to buy. It moves no goods and no money. */
export async function openNewCustomerPOModal(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const held = heldRecord<OrderRequest>('customer-order');
  const customers = await choicesOf(dialog, 'customers');
  const products = await choicesOf(dialog, 'products');
  const [first] = products;
  if (!first) {
    dialog.toast('Please add active products to inventory before creating a purchase order', 'warn');
    return;
  }
  const home = summaryCurrency() ?? '';
  const newLine = (): Line => ({
    product_id: first.id,
    qty: '1',
    unit_price: priceOf(first),
    discount: '0',
    tax_percent: '0',
  });
  let lines: LineEditor<Line>;

  openHeldForm<OrderRequest>(dialog, held, {
    title: 'Create Customer Purchase Order',
    fields: html`<div class="fields">
        ${safeHtml(recordChoice('customer_id', 'Customer *', customers, { none: 'Walk-in Customer', textOf: ({ name, phone }) => (phone ? `${name} (${phone})` : name) }))}
        <label class="f">${inMarkup('PO Date *')}<input type="date" name="po_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Delivery Date')}<input type="date" name="delivery_date"></label>
        <label class="f">${inMarkup('Currency')}<select name="currency">
          ${options([...new Set([home, ...CURRENCIES])].map((code) => [code, code]))}
        </select></label>
        <label class="f">${inMarkup('PO / Order # (Auto if blank)')}<input name="po_no" placeholder="e.g. CPO-0001"></label>
        <label class="f">${inMarkup('Dispatch Warehouse')}<input name="warehouse" value="Main Warehouse"></label>
        <label class="f">${inMarkup('Salesperson / Agent')}<input name="salesperson"></label>
      </div>
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('+ Add Item Line')}</button>
      <div class="fields">
        <label class="f">${inMarkup('Order discount (amount)')}<input name="discount" inputmode="decimal" value="0"></label>
        <label class="f">${inMarkup('Order tax (amount)')}<input name="tax_amount" inputmode="decimal" value="0"></label>
      </div>
      <label class="f">${inMarkup('PO Remarks / Special Instructions')}
        <textarea name="remarks" rows="2" placeholder="Delivery instructions or terms reference"></textarea></label>
      ${safeHtml(orderTotals('cpo'))}`,
    texts: {
      send: 'Save Customer Purchase Order',
      retry: 'Retry same order',
      failed: 'Failed to create purchase order:',
      unconfirmed: 'Order confirmation is incomplete; keep the form and retry',
    },
    ready(form) {
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          {
            label: 'Product Item',
            field: 'product_id',
            choices: ({ product_id: id }) => offered(products, { saved: { id }, textOf }),
          },
          { label: 'Ordered Qty', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
          { label: 'Unit Price', field: 'unit_price' },
          { label: 'Discount', field: 'discount' },
          { label: 'Tax %', field: 'tax_percent' },
          {
            label: 'Line Total',
            show(line) {
              const [currency, day] = [entered(form, 'currency'), entered(form, 'po_date')];
              return fmt.money(orderPreviewLine(line, currency, day).display, currency, day);
            },
          },
        ],
        lines: held.intent?.lines ?? [newLine()],
        remove: 'Remove line',
        keepsOne: 'At least one item line is required',
        entered(line, field) {
          const product = products.find(({ id }) => id === line.product_id);
          if (product && field === 'product_id') line.unit_price = priceOf(product);
        },
      });
      form.querySelector('[data-add]')?.addEventListener('click', () => lines.add(newLine()));
    },
    preview(form) {
      lines.refresh();
      return renderOrderTotals(form, lines.all(), 'cpo', 'po_date', entered(form, 'currency'));
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const [currency, day] = [typed('currency'), typed('po_date')];
      return {
        path: '/customer-pos',
        lines: lines.all(),
        body: {
          id: newDocumentId(),
          po_no: typed('po_no'),
          customer_id: typed('customer_id') || null,
          po_date: day,
          delivery_date: typed('delivery_date') || null,
          currency,
          warehouse: typed('warehouse') || 'Main Warehouse',
          salesperson: typed('salesperson') || null,
          discount: decimalString(typed('discount')),
          tax_amount: decimalString(typed('tax_amount')),
          remarks: typed('remarks') || null,
          items: lines.all().map(({ product_id, qty, unit_price, discount, tax_percent }) => ({
            product_id,
            ordered_qty: quantityString(qty),
            unit_price: decimalString(unit_price),
            discount: lineDiscountTotal(qty, discount, currency, day),
            tax_percent: decimalString(tax_percent),
            remarks: null,
          })),
        },
      };
    },
    accepts: (answer, { body }) => orderConfirmation(answer, String(body.id)) !== '',
    saved: (answer, { body }) => ({
      notice: ['Customer Purchase Order {number} saved!', { number: orderConfirmation(answer, String(body.id)) }],
      after: saved,
    }),
  });
}

/** What comes off a whole line where the form asks for the discount of one unit. */
export function lineDiscountTotal(quantity: string, discount: string, currency: string, day: string): string {
  const money = pageMoney();
  const unit = money.toMinorExact(decimalString(discount), currency, day);
  return money.format(money.timesQtyExact(unit, quantityString(quantity)), currency, day);
}

const entered = (form: HTMLFormElement, name: string) =>
  form.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';

const priceOf = ({ selling_price_exact: exact, selling_price: price }: Choice) => String(exact ?? price);

const textOf = (product: Choice) => `${product.name} (${fmt.money(priceOf(product))} / ${product.unit})`;

const options = (choices: readonly (readonly [unknown, unknown])[]) =>
  safeHtml(choices.map(([value, text]) => html`<option value="${value}" data-no-i18n>${text}</option>`).join(''));
