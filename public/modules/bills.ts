/*
 * Lists supplier bills with filters and pages, and opens the dialogs in which a bill is written,
 * posted or paid. A row is only a summary, so its actions first read the bill again through
 * `current` and decide by that answer. The dialogs are handed `bills.reload`, so the list can
 * follow what was done in them. An action whose outcome is still open is recognised by `isHeld`
 * and stays on offer as a retry, whatever the status says. A bill can also be opened from the
 * page's `id` parameter, or from an instruction while another page is shown.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { anyPlace, definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { openRegister, type Register } from '../components/register.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { tell } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { type Bill, type BillDetail, readBillSummary } from '../services/bill-values.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { heldIntent } from '../services/live-sale-review.ts';
import { pagedList } from '../services/response-validators.ts';
import { tradesIn } from '../services/session/enabled-modules.ts';
import { signedIn } from '../shared/owner-snapshot.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { billModal, readBill } from './bills/bill-editor.ts';
import { BILL, BILL_STATES, stateBadge } from './bills/bill-kind.ts';
import { BOUGHT_AT_ONCE, failureOf, PAGE_SIZE } from './purchases/list.ts';
import { openTradePayment } from './trade/trade-payment.ts';
import { openTradePosting } from './trade/trade-posting.ts';

/** What suppliers have billed: written as a draft, posted once it is right, and paid. */
export const billsPage = definePage(async (page) => {
  const { root, params } = page;
  root.innerHTML = pageMarkup();

  // The callback names `bills`, which is declared just below. That works as long as it runs only
  // after this setup, when a filter changes.
  const filters = watchFilters(part(root, 'form'), () => bills.load());
  const bills: Register = openRegister(page, part(root, '[data-list]'), {
    async read(number) {
      const { q = '', status = '' } = filters();
      const asked = new URLSearchParams({ status, q, page: String(number), pageSize: PAGE_SIZE });
      // Empty filters are left out of the query: with status `draft` and no search text,
      // `status=draft` is sent and `q` is not. The loop goes over a fixed list, not over the
      // parameters it deletes from.
      for (const name of ['status', 'q']) if (!asked.get(name)) asked.delete(name);
      return pagedList(await page.get(`/bills?${asked}`), 'GET /bills', (row) => readBillSummary(row));
    },
    draw: table.draw,
    // The pointer to purchases is added only where inventory is traded; spreading `false` adds
    // nothing.
    empty: () => ({
      icon: 'file',
      title: 'No bills in this view',
      hint: 'Change the filters or create a bill',
      ...(tradesIn('inventory') && { elsewhere: BOUGHT_AT_ONCE }),
    }),
    failure: failureOf('file', 'Bills unavailable'),
    // Without a list `tell` gets no phrase, so the note does not claim loaded data.
    about: (list) => tell(part(root, '[data-source]'), ...(list ? [LOADED] : [])),
    actions: {
      open: async (row) => billModal(page, { bill: await current(page, row) }, bills.reload),
      async post(row) {
        const bill = await current(page, row);
        // The row may still say draft although the bill has been posted since. A bill now
        // `received` with no held posting gets the message and a reload, while one with a held
        // posting still opens the dialog so that it can be sent again.
        const isPosted = bill.status !== 'draft' && bill.status !== 'void';
        if (!isPosted || isHeld('post', bill)) return openTradePosting(page, BILL, bill, bills.reload);
        page.toast('This bill is already posted. Nothing more was changed.');
        return bills.reload();
      },
      async pay(row) {
        const bill = await current(page, row);
        // Checked on the bill just read, since the row's button may be older than a payment made
        // elsewhere. A held payment passes even if the status no longer allows a new one.
        if (!isPayable(bill) && !isHeld('payment', bill)) {
          throw new Error('This bill is no longer available for payment; refresh the list');
        }
        await openTradePayment(page, BILL, bill, bills.reload);
      },
    },
  });
  serveActions(page, root, {
    new: () => billModal(page, {}, bills.reload),
    goods: () => location.assign('#/purchases?action=new'),
  });
  showOfflineChanges(page, { 'supplier bill': 'new' }, bills.reload);
  await bills.load();

  const id = params.get('id');
  // Taken out before the bill is opened, so that later readers of these parameters don't find it
  // again.
  params.delete('id');
  if (!id || !page.active()) return;
  // The list is there, whatever becomes of the bill that was asked for besides.
  try {
    await billModal(page, { bill: await readBill(page, id) }, bills.reload);
  } catch (error) {
    page.toast(reasonOf(error), 'error');
  }
}, fromServer);

const LOADED = 'Last loaded server data. Refresh for current status.';

/** Opens the bill that an instruction came to, over whatever page is shown. */
export async function openBillCommandDraft(instruction: CommandDraft): Promise<void> {
  const { currency, party_id, lines } = instruction;
  // Refused before any dialog opens unless the currency equals the summary currency, a party is
  // named and there is at least one line. What the lines contain is not checked here.
  if (currency !== summaryCurrency() || !party_id || !Array.isArray(lines) || lines.length === 0) {
    throw new Error('The reviewed supplier bill is unavailable.');
  }
  // There may be no bill list on the screen to reload, so the callback goes to the bills page
  // instead. With an id in the address, that page opens the bill once its list has loaded.
  await billModal(anyPlace(fromServer()), { instruction }, (id) =>
    location.assign(id ? `#/bills?id=${encodeURIComponent(id)}` : '#/bills'),
  );
}

/**
 * Used for the row's button and again in `pay` on the bill just read, so both follow the same
 * rule. A draft doesn't pass; it has to be posted first.
 */
const isPayable = ({ status }: Bill) => status === 'received' || status === 'partial';

/** The outcome of the action is open: it can only be sent again as it was. */
const isHeld = (action: 'post' | 'payment', { id }: Bill): boolean =>
  heldIntent(window, BILL.heldAs(action, id), signedIn()) !== null;

const table = recordTable<Bill>('Bills', [
  { title: 'Bill', cell: ({ bill_number: number }) => number, isCode: true },
  { title: 'Supplier', cell: ({ supplier_name: name }) => name },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Amount', cell: ({ total, currency, date }) => fmt.money(total, currency, date), isFigure: true },
  { title: 'Status', cell: ({ status }) => stateBadge(status) },
  {
    title: 'Actions',
    cell(bill) {
      // Looked up whenever a row is drawn, so a redraw picks up a changed state. A draft with
      // nothing held offers Open and Post; a `received` bill with a held posting offers Open,
      // Retry same posting and Payment.
      const [posts, pays] = [isHeld('post', bill), isHeld('payment', bill)];
      const post = rowAction('post', posts ? 'Retry same posting' : 'Post', {
        ...(!posts && { hint: 'Post bill' }),
        posts: '/bills/:id/post',
      });
      const pay = rowAction('pay', pays ? 'Retry same payment' : 'Payment', {
        ...(!pays && { hint: 'Apply Payment' }),
        posts: '/bills/:id/payment',
      });
      return rowActions(
        rowAction('open', 'Open', { icon: 'eye', hint: 'Open bill' }),
        bill.status === 'draft' || posts ? post : '',
        isPayable(bill) || pays ? pay : '',
      );
    },
  },
]);

/** The very bill that the row shows. */
async function current(page: Page, { id, bill_number }: Bill): Promise<BillDetail> {
  const bill = await readBill(page.dialog(), id);
  // Stops the action when the id leads to a bill with another number than the row shows, so nobody
  // posts or pays a bill they didn't pick.
  if (bill.bill_number !== bill_number) throw new Error('The selected bill reference does not match');
  return bill;
}

function pageMarkup(): string {
  const head = pageHead({
    title: pageName('billsserver'),
    about: 'Purchase bills and supplier payables',
    buttons:
      actionButton('new', 'Create Bill', { icon: 'plus', isMain: true, posts: '/bills' }) +
      // Whoever has bought goods looks for them here too.
      (tradesIn('inventory')
        ? actionButton('goods', 'Buy goods for the stock', { icon: 'box', posts: '/purchases' })
        : ''),
  });
  // The first choice has an empty value, which the list's `read` drops from the query, so bills of
  // every status are asked for.
  const filters = filterBar(
    searchField('Search bills', 'Search supplier or reference…'),
    filterChoice('status', 'Bill status', [['', 'All statuses'], ...BILL_STATES]),
  );
  // The page setup looks up the form, `data-list` and `data-source` in this markup, so it has to
  // be in place before the filters and the register are set up.
  return html`${safeHtml(head)}<div data-offline></div>${safeHtml(filters)}<section class="card" data-list></section>
    <p class="muted" role="status" data-source></p>`;
}
