/*
 * Lists delivery notes page by page and opens one on demand. `read` asks the server with the
 * current filters, `readRow` turns each raw row into the fields that the columns need, and `table`
 * draws them; a row's action passes its id to `viewDNModal`. `table` and `text` are constants set
 * below `deliveryList`, which works because they are read only once a list is opened, after the
 * module has run.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import type { Filters } from '../../components/filters.ts';
import { unitsOf } from '../../components/goods-note.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { openRegister, type Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, must, readFields } from '../../services/answers/answer-reading.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { pagedList } from '../../services/response-validators.ts';
import { viewDNModal } from './delivery-view.ts';
import { failureOf, PAGE_SIZE } from './list.ts';

type Delivery = ReturnType<typeof readRow>;

/** What has come, delivery by delivery. */
export const deliveryList = (page: Page, host: HTMLElement, filters: () => Filters): Register =>
  openRegister(page, host, {
    async read(number) {
      // Filters are asked for on each read, so turning a page uses what stands in the form now.
      const { q = '' } = filters();
      const asked = new URLSearchParams({ q, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`/delivery-notes?${asked}`), 'GET /delivery-notes', readRow);
    },
    draw: table.draw,
    empty: () => ({
      icon: 'file',
      title: 'No delivery notes',
      hint: 'They say what of a purchase has come, and when',
    }),
    failure: failureOf('file', 'Delivery notes unavailable'),
    actions: { 'view-dn': ({ id }) => viewDNModal(page, id) },
  });

const table = recordTable<Delivery>('Delivery Notes', [
  { title: 'DN #', cell: noteNumber, isCode: true },
  { title: 'PO Reference', cell: ({ order }) => order || '—', isCode: true },
  { title: 'Supplier', cell: ({ supplier }) => supplier || '—' },
  { title: 'Received Date', cell: ({ date }) => dateMarkup(date) },
  {
    title: 'Carrier & Tracking',
    cell: ({ carrier }) => carrier || '—',
    isExtra: true,
    below: {
      title: 'Tracking #',
      cell: ({ tracking }) => (tracking ? inMarkup(['Trk: {number}', { number: tracking }]) : inMarkup('No tracking')),
    },
  },
  {
    title: 'Items Received',
    cell: ({ items }) => inMarkup([items === 1 ? '{count} item' : '{count} items', { count: fmt.num(items) }]),
    isExtra: true,
  },
  { title: 'Total Qty', cell: ({ quantity }) => unitsOf(quantity), isFigure: true },
  { title: 'Actions', cell: () => rowActions(rowAction('view-dn', 'View / Print')) },
]);

/** What was taken back is no longer here. */
export function noteNumber({ dn_no: number, status }: { readonly dn_no: string; readonly status: unknown }) {
  // A reversed note keeps its number and gets a badge under it, so this cell may hold markup or
  // plain text.
  return status === 'void' ? safeHtml(html`${number}<div class="cell-below">${badge('Reversed')}</div>`) : number;
}

/**
 * Id and number are what a row is opened and told apart by, so these two are required.
 */
const text = must(isIdentityText, 'Delivery note identity is unavailable');

function readRow(row: unknown) {
  const note = fieldsOf(row);
  // A missing order, supplier, carrier or tracking number becomes empty text, which the columns
  // show as a dash or, for tracking, as `No tracking`. `status` stays as it came, for `noteNumber`
  // to compare.
  return {
    ...readFields(note, { id: text, dn_no: text }),
    order: String(note.order_no ?? ''),
    supplier: String(note.supplier_name ?? ''),
    status: note.status,
    date: note.delivery_date,
    carrier: String(note.carrier_name ?? ''),
    tracking: String(note.tracking_no ?? ''),
    items: Number(note.item_count),
    quantity: quantityTotal([note.total_qty]),
  };
}
