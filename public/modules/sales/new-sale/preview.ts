/*
 * Turns the open bill into the shape of a saved sale and hands it to the same print area that
 * papers use. The bill is read first, then the letterhead, and only then is the area filled and
 * printed.
 */
import type { SaleColumns } from '../../../../packages/database/posting/sale-terms.ts';
import { printArea } from '../../../services/papers/print-area.ts';
import { reviewedDocumentIdentity } from '../../../services/papers/reviewed-letterhead.ts';
import { fillPrintArea } from '../../../services/papers/sale-print.ts';
import type { SavedSale } from '../../../services/papers/sale-reading.ts';
import { cartPaymentAmount, saleQuantity } from '../../../services/pos-cart-values.ts';
import type { Bill } from '../../pos/bill.ts';
import type { TillPage } from '../../pos/page.ts';
import { lineTotal } from '../../pos/ticket.ts';

/** Prints what the sale would say, marked as a draft. Nothing is posted. */
export async function previewDraft(page: TillPage, bill: Bill, customer: string | undefined): Promise<void> {
  // Taken before the wait for the letterhead, so that what is typed meanwhile doesn't get into
  // this print. If the bill can't be computed, as with a half typed price, it fails here and
  // nothing is printed.
  const draft = draftOf(bill, customer);
  const { identity, note } = await reviewedDocumentIdentity({
    isCurrent: page.active,
    getSettings: () => page.get('/settings'),
  });
  if (note) page.toast(note);
  fillPrintArea(draft, undefined, { identity });
  printArea();
}

/**
 * The lines, the date and the tender come from the ticket, the sums from the computed preview. An
 * empty customer id becomes null.
 */
function draftOf(bill: Bill, customer: string | undefined): SavedSale {
  const { cart, customerId, date, method, tender } = bill.ticket();
  const { currency, subtotal, discount, tax, total } = bill.preview();
  return {
    invoice_no: 'DRAFT',
    sale_date: date,
    currency,
    customer_id: customerId || null,
    customer_name: customer,
    items: cart.map((line) => ({
      product_name: line.name,
      qty: saleQuantity(line.qty),
      rate_exact: line.unit_price,
      amount: lineTotal(line, date),
    })),
    subtotal_exact: subtotal,
    discount_exact: discount,
    tax_amount_exact: tax,
    total_exact: total,
    paid_exact: cartPaymentAmount(total, tender, method, currency, date),
  } satisfies SaleColumns<'id' | 'warehouseId' | 'notes' | 'dueDate' | 'discountMinor' | 'taxMinor'>;
}
