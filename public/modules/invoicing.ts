/*
 * Shows the invoices page by page under a filter, and leads from a row to its editor, its posting
 * or its payment. Each row action first reads the invoice again through `current`, since the row
 * may be older than what the server holds, and gets `invoices.reload` to call afterwards. An id in
 * the page's parameters opens that invoice once the list is loaded. `openInvoiceCommandDraft`
 * works without this page and comes back to it through the address when the draft is saved.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { anyPlace, definePage, fromServer, type Place } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { openRegister, type Register } from '../components/register.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { isFilledList } from '../services/answers/answer-reading.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { type Invoice, type InvoiceDetail, readInvoiceSummary } from '../services/invoice-values.ts';
import { pagedList } from '../services/response-validators.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { invoiceModal, readInvoice } from './invoicing/invoice-editor.ts';
import { INVOICE, INVOICE_STATES, isBlocked, isHeld, needUnblocked, stateBadge } from './invoicing/invoice-kind.ts';
import { failureOf, PAGE_SIZE } from './purchases/list.ts';
import { openTradePayment } from './trade/trade-payment.ts';
import { openTradePosting } from './trade/trade-posting.ts';

/** Invoices that are written against accounts: as drafts, posted once they are right, and paid. They move no stock. */
export const invoicingPage = definePage(async (page) => {
  const { root, params } = page;
  // Without a connection the list may be a copy. What is changed is the server's.
  const desk: Place = { ...page, dialog: (calls = fromServer()) => page.dialog(calls) };
  root.innerHTML = pageMarkup();

  // The callback names `invoices`, which is set by the next statement. That works because it is
  // looked up when the filters change, not here.
  const filters = watchFilters(part(root, 'form'), () => invoices.load());
  const invoices: Register = openRegister(page, part(root, '[data-list]'), {
    async read(number) {
      const { q = '', status = '' } = filters();
      const asked = new URLSearchParams({ status, q, page: String(number), pageSize: PAGE_SIZE });
      // An empty filter is left out of the query instead of being sent as an empty value. With
      // status "draft", no search text and page 1, the query begins `status=draft&page=1`.
      for (const name of ['status', 'q']) if (!asked.get(name)) asked.delete(name);
      return pagedList(await page.get(`/invoices?${asked}`), 'GET /invoices', (row) => readInvoiceSummary(row));
    },
    draw: table.draw,
    empty: () => ({
      icon: 'file',
      title: 'No invoices in this view',
      hint: 'Change the filters or create an invoice',
      elsewhere: {
        href: '#/sales?tab=invoices',
        text: 'Invoices of the counter and of New Sale are under Sales Invoices',
      },
    }),
    failure: failureOf('file', 'Invoices unavailable'),
    actions: {
      open: async (row) => invoiceModal(desk, { invoice: await current(desk, row) }, invoices.reload),
      // The block is tested before the invoice is read, so a blocked posting stops without a
      // request.
      async post(row) {
        needUnblocked('post', row.id);
        openTradePosting(desk, INVOICE, await current(desk, row), invoices.reload);
      },
      async pay(row) {
        needUnblocked('payment', row.id);
        const invoice = await current(desk, row);
        // A held payment goes through whatever the status is now. The first try may have paid the
        // invoice in full, and its retry must still be possible then.
        if (!isPayable(invoice) && !isHeld('payment', row.id)) {
          throw new Error('This invoice is no longer available for payment; refresh the list');
        }
        await openTradePayment(desk, INVOICE, invoice, invoices.reload);
      },
    },
  });
  serveActions(page, root, { new: () => location.assign('#/sales/new') });
  await invoices.load();

  const id = params.get('id');
  // Taken out as soon as it is read, so the parameters no longer ask for this invoice.
  params.delete('id');
  // Loading the list takes time, and the page may have been left meanwhile.
  if (!id || !page.active()) return;
  // The list is there, whatever becomes of the invoice that was asked for besides.
  try {
    await invoiceModal(desk, { invoice: await readInvoice(desk.dialog(), id) }, invoices.reload);
  } catch (error) {
    page.toast(reasonOf(error), 'error');
  }
});

/** Opens the draft that an instruction came to, over whatever page is shown. */
export async function openInvoiceCommandDraft(instruction: CommandDraft): Promise<void> {
  const { currency, party_id, lines } = instruction;
  // The draft goes on in the currency of the summary, so an instruction in another one is refused,
  // as is one without a customer or without lines.
  if (currency !== summaryCurrency() || !party_id || !isFilledList(lines)) {
    throw new Error('This invoice isn’t there any more. Say or write it again.');
  }
  // With an id the address makes the invoicing page open that invoice after its list; without one
  // it leads to the list alone.
  await invoiceModal(anyPlace(fromServer()), { instruction }, (id) =>
    location.assign(id ? `#/invoicing?id=${encodeURIComponent(id)}` : '#/invoicing'),
  );
}

/**
 * A draft has to be posted first, and a paid invoice has nothing left to pay.
 */
const isPayable = ({ status }: Invoice) => status === 'sent' || status === 'partial';

/** The very invoice that the row shows. */
async function current(place: Place, { id, invoice_number }: Invoice): Promise<InvoiceDetail> {
  // The id finds the invoice and the number confirms it: if they don't belong together, the action
  // stops before a dialog shows another invoice than the one chosen.
  const invoice = await readInvoice(place.dialog(), id);
  if (invoice.invoice_number !== invoice_number) throw new Error('The selected invoice reference does not match');
  return invoice;
}

const table = recordTable<Invoice>('Invoices', [
  { title: 'Invoice', cell: ({ invoice_number: number }) => number, isCode: true },
  { title: 'Customer', cell: ({ customer_name: name }) => name },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Amount', cell: ({ total, currency, date }) => fmt.money(total, currency, date), isFigure: true },
  { title: 'Status', cell: ({ status }) => stateBadge(status) },
  {
    title: 'Actions',
    // A button appears when the status allows its action or when a try of it is held. An invoice
    // that is already "sent" while its posting is held thus shows both "Retry same posting" and
    // "Payment".
    cell(invoice) {
      const { id, status } = invoice;
      const [posts, pays] = [isHeld('post', id), isHeld('payment', id)];
      // A held action drops the hint, which would describe a first try and not a repeated one.
      const post = rowAction('post', posts ? 'Retry same posting' : 'Post', {
        ...(!posts && { hint: 'Post invoice' }),
        posts: '/invoices/:id/post',
        isOff: isBlocked('post', id),
      });
      const pay = rowAction('pay', pays ? 'Retry same payment' : 'Payment', {
        ...(!pays && { hint: 'Apply Payment' }),
        posts: '/invoices/:id/payment',
        isOff: isBlocked('payment', id),
      });
      return rowActions(
        rowAction('open', 'Open', { icon: 'eye', hint: 'Open invoice' }),
        status === 'draft' || posts ? post : '',
        isPayable(invoice) || pays ? pay : '',
      );
    },
  },
]);

/**
 * The form that `watchFilters` looks for has to come from the filter bar, and `data-list` is where
 * the register draws.
 */
function pageMarkup(): string {
  const head = pageHead({
    title: pageName('invoicing'),
    about: 'Sales invoices and customer receivables',
    buttons: actionButton('new', 'Create Product / Service Invoice', { icon: 'plus', isMain: true, posts: '/sales' }),
  });
  const filters = filterBar(
    searchField('Search invoices', 'Search customer or reference…'),
    filterChoice('status', 'Invoice status', [['', 'All statuses'], ...INVOICE_STATES]),
  );
  return html`${safeHtml(head)}${safeHtml(filters)}<section class="card" data-list></section>`;
}
