/*
 * Supplies the columns, reader and row buttons of the sales invoices, which `openDeskList`
 * searches and pages like the desk's other lists. `readInvoice` settles the shape of a row before
 * the cells or badges see it. All three buttons pass the list's `reload` on, because each opens a
 * dialog that may change what the row shows.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import type { Register } from '../../components/register.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { fmt } from '../../core.ts';
import { isIdentityText, must } from '../../services/answers/answer-reading.ts';
import { validators } from '../../services/response-validators.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { customerOf, type Desk, openDeskList } from './desk.ts';
import { openInvoice } from './invoice-view.ts';
import { openNewDeliveryChallanModal } from './new-challan.ts';
import { dueBadge, methodBadge } from './sale-states.ts';

type Invoice = ReturnType<typeof readInvoice>;

/**
 * The amount due has no column of its own: `dueBadge` works it into the status, from the same row.
 */
const table = recordTable<Invoice>('Sales Invoices', [
  {
    title: 'Invoice #',
    cell: ({ number }) => number,
    isCode: true,
    below: { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  },
  { title: 'Customer', cell: customerOf },
  { title: 'Items', cell: ({ items }) => fmt.num(items), isFigure: true, isExtra: true },
  { title: 'Method', cell: methodBadge, isExtra: true },
  { title: 'Total', cell: ({ total, currency }) => fmt.money(total, currency), isFigure: true },
  { title: 'Status', cell: dueBadge },
  {
    title: 'Actions',
    isCode: true,
    // A void invoice can still be viewed and printed, but its challan button is switched off.
    cell: ({ status }) =>
      rowActions(
        rowAction('view', 'View'),
        rowAction('print', 'Print', { icon: 'printer', hint: 'Print Invoice' }),
        rowAction('challan', 'DC', {
          hint: 'Generate Delivery Challan (DC)',
          isOff: status === 'void',
          posts: '/delivery-challans',
        }),
      ),
  },
]);

/** What was sold, at the till and here. */
export const invoiceList = (desk: Desk, host: HTMLElement): Register =>
  openDeskList<Invoice>(desk, host, {
    path: '/sales',
    read: readInvoice,
    table,
    empty: { icon: 'receipt', title: 'No sales invoices found', hint: 'Create a sale invoice to list here' },
    count: ['{count} invoice', '{count} invoices'],
    actions: {
      // The invoice can be paid, returned or reversed from its own dialog, hence the `reload`.
      view: ({ id }, reload) => openInvoice(desk.page, id, { changed: reload }),
      // Opens the same dialog and prints from there. It stays usable afterwards, so it needs
      // `reload` just as the view does.
      print: ({ id }, reload) => openInvoice(desk.page, id, { changed: reload, print: true }),
      // `sale_id` ties the new challan to this sale; the desk's own button passes no such tie.
      challan: ({ id }, reload) => openNewDeliveryChallanModal(desk.page, { sale_id: id }, reload),
    },
  });

/**
 * Used for the currency as well, since no total can be written without one.
 */
const identity = must(isIdentityText, 'Invoice identity is unavailable');

function readInvoice(row: unknown) {
  // The two amounts are required along with the identity, and they stay texts: a total sent as
  // `1200.50` keeps its last zero, which a number would lose. The notes go into the shown number,
  // so that may differ from `invoice_no`.
  const invoice = validators.requiredObject(row, 'GET /sales', ['id', 'invoice_no', 'total', 'balance_due']);
  return {
    id: identity(invoice.id),
    number: calledSale(identity(invoice.invoice_no), invoice.notes),
    status: invoice.status,
    date: invoice.sale_date,
    customer: String(invoice.customer_name ?? ''),
    items: invoice.item_count,
    method: invoice.payment_method,
    currency: identity(invoice.currency),
    total: String(invoice.total),
    due: String(invoice.balance_due),
  };
}
