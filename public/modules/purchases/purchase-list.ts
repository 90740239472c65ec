/*
 * Sets up the paged register of purchases: a page is fetched, its rows are read by `readRow`, and
 * `table` draws them. The filters are asked for again at every read, so a page follows their
 * values of that moment. The columns work on the fields that `readRow` makes, not on the names the
 * server uses. Viewing a row moves to the address of that purchase.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import {
  dayOr,
  fieldsOf,
  isCurrencyCode,
  isIdentityText,
  must,
  readFields,
} from '../../services/answers/answer-reading.ts';
import { pagedList } from '../../services/response-validators.ts';
import { failureOf, PAGE_SIZE } from './list.ts';

type Purchase = ReturnType<typeof readRow>;

/** What was bought and is here: at once, or by an order whose goods came. */
export const purchaseList = (page: Page, host: HTMLElement, filters: () => Filters): Register =>
  openRegister(page, host, {
    async read(number) {
      const { q = '' } = filters();
      // Built as parameters so that typed text is encoded: `a&b` goes out as `q=a%26b`. Without a
      // filter, `q` is sent empty.
      const asked = new URLSearchParams({ q, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/purchases?${asked}`), 'GET /purchases', readRow);
    },
    draw: table.draw,
    empty: () => ({
      icon: 'truck',
      title: 'Nothing bought yet',
      hint: 'What you buy from suppliers stands here',
    }),
    failure: failureOf('truck', 'Purchases unavailable'),
    actions: {
      view: ({ id }) => location.assign(`#/purchases?id=${id}`),
    },
  });

const table = recordTable<Purchase>('Purchases', [
  {
    title: 'Bill',
    cell: ({ bill_no: number, status }) =>
      status === 'void' ? safeHtml(html`${number}<div class="cell-below">${badge('Reversed')}</div>`) : number,
    isCode: true,
  },
  { title: 'Supplier', cell: ({ supplier }) => supplier || '—' },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Total', cell: ({ total, currency, date }) => fmt.money(total, currency, date), isFigure: true },
  {
    title: 'Still to pay',
    // A reversed purchase gets a dash here, whatever amount its row still carries, while the total
    // column keeps its figure.
    cell: ({ status, due, currency, date }) => (status === 'void' ? '—' : fmt.money(due, currency, date)),
    isFigure: true,
  },
  { title: 'Actions', cell: () => rowActions(rowAction('view', 'View')) },
]);

const UNNAMED = 'Purchase identity or currency is unavailable';
const text = must(isIdentityText, UNNAMED);

/**
 * The identity texts and the currency are held to their checks under one message; a missing
 * supplier becomes an empty text, which the table shows as a dash.
 */
function readRow(row: unknown) {
  const purchase = fieldsOf(row);
  return {
    ...readFields(purchase, { id: text, bill_no: text, currency: must(isCurrencyCode, UNNAMED) }),
    status: purchase.status,
    date: dayOr(UNNAMED)(purchase.purchase_date),
    supplier: String(purchase.supplier_name ?? ''),
    total: String(purchase.total),
    due: String(purchase.outstanding),
  };
}
