import { rowAction, rowActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { fmt } from '../../core.ts';
import { pagedList, validators } from '../../services/response-validators.ts';
import { isIdentityText, must } from '../../services/values/answer-reading.ts';
import { customerOf, type Desk, PAGE_SIZE } from './desk.ts';
import { openInvoice, openNewDeliveryChallanModal, printInvoice } from './hand-offs.ts';

type Invoice = ReturnType<typeof readInvoice>;

const table = recordTable<Invoice>('Sales Invoices', [
  { title: 'Invoice #', cell: ({ number }) => number, isCode: true },
  { title: 'Date', cell: ({ date }) => `${fmt.date(date)} ${fmt.time(date)}` },
  { title: 'Customer', cell: customerOf },
  { title: 'Items', cell: ({ items }) => fmt.num(items), isFigure: true, isExtra: true },
  { title: 'Method', cell: ({ method }) => badge(method), isExtra: true },
  { title: 'Total', cell: ({ total }) => fmt.money(total), isFigure: true },
  {
    title: 'Status',
    cell: ({ due }) =>
      Number(due) > 0 ? badge(['Due {amount}', { amount: fmt.money(due) }], 'warn') : badge('Paid', 'ok'),
  },
  {
    title: 'Actions',
    cell: () =>
      rowActions(
        rowAction('view', 'View'),
        rowAction('print', '', { icon: 'printer', hint: 'Print Invoice' }),
        rowAction('challan', 'DC', { hint: 'Generate Delivery Challan' }),
      ),
  },
]);

/** What was sold, at the till and here. */
export function invoiceList({ page, filters, tellCount }: Desk, host: HTMLElement): Register {
  const invoices: Register = openRegister(page, host, {
    async read(number) {
      const { q = '', from = '', to = '' } = filters();
      const asked = new URLSearchParams({ q, from, to, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/sales?${asked}`), 'GET /sales', readInvoice);
    },
    draw: table.draw,
    empty: () => ({
      icon: 'receipt',
      title: 'No sales invoices found',
      hint: 'Create a sale invoice to list here',
    }),
    failure: unavailable('receipt', 'Sales data unavailable'),
    about: (list) => tellCount(list, '{count} invoice', '{count} invoices'),
    actions: {
      view: ({ id }) => openInvoice(page, id, invoices.reload),
      print: ({ id }) => printInvoice(page, id, invoices.reload),
      challan: ({ id }) => openNewDeliveryChallanModal(page, id, invoices.reload),
    },
  });
  return invoices;
}

const identity = must(isIdentityText, 'Invoice identity is unavailable');

function readInvoice(row: unknown) {
  const invoice = validators.requiredObject(row, 'GET /sales', ['id', 'invoice_no', 'total', 'balance_due']);
  return {
    id: identity(invoice.id),
    number: identity(invoice.invoice_no),
    date: String(invoice.sale_date),
    customer: String(invoice.customer_name ?? ''),
    items: invoice.item_count,
    method: String(invoice.payment_method ?? ''),
    total: String(invoice.total),
    due: String(invoice.balance_due),
  };
}
