/*
 * Lists goods returns a page at a time in a register, for customers and suppliers alike. Each read
 * takes the current filters, asks the server for one page, has the amounts checked and turns the
 * raw rows into the records that the table draws. Opening or reversing a row is handed to other
 * modules, and a reversal also gets the register's reload. The caller receives the register, and
 * `about` the figures for the whole list.
 */
import { rowAction, rowActions } from '../../components/actions.ts';
import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { type Listed, openRegister, type Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { ONWARD } from '../../core/onward.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import type { ReturnType as Kind } from '../../services/answers/return-values.ts';
import { renderReportFailure } from '../../services/report-state.ts';
import { validators } from '../../services/response-validators.ts';
import { reverseReturn } from './corrections.ts';
import { listAmounts, PAGE_SIZE } from './list-amounts.ts';
import { openReturn } from './return-view.ts';

type GoodsReturn = ReturnType<typeof readRow>;

/**
 * One page of rows with the two figures that `read` adds to it.
 */
export interface ReturnsListed extends Listed<GoodsReturn> {
  /** What the posted ones are worth, on all pages. */
  readonly value: string;
  /** How many of those came back from customers. */
  readonly customers: unknown;
}

/** Who paid at once needn't be known. */
const NOBODY = { customer: 'Walk-in customer', supplier: 'No supplier' } as const satisfies Record<Kind, string>;

const table = recordTable<GoodsReturn>('Returns', [
  {
    title: 'Return',
    // A return without a credit note has an empty string here, which counts as false, so the
    // number stands alone.
    cell: ({ number, creditNote }) => (creditNote ? safeHtml(html`${number}${ONWARD}${creditNote}`) : number),
    isCode: true,
  },
  { title: 'Kind', cell: ({ type }) => badge(type === 'customer' ? 'Customer' : 'Supplier') },
  { title: 'Party', cell: ({ type, party }) => party || inMarkup(NOBODY[type]) },
  { title: 'Date', cell: ({ date }) => dateMarkup(date), isExtra: true },
  { title: 'Total', cell: ({ total, date }) => fmt.money(total, undefined, date), isFigure: true },
  { title: 'Status', cell: ({ isPosted }) => (isPosted ? badge('Posted', 'ok') : badge('Voided')) },
  {
    title: 'Actions',
    cell: ({ isPosted, type }) => {
      // The path depends on the kind: a supplier's return gives `/purchase-returns/:id/reverse`, a
      // customer's `/returns/:id/reverse`. `:id` stays in the text as a placeholder.
      const posts = `${type === 'supplier' ? '/purchase-returns' : '/returns'}/:id/reverse`;
      // A return that isn't posted can only be opened.
      return rowActions(rowAction('open', 'Open'), isPosted ? rowAction('reverse', 'Reverse', { posts }) : '');
    },
  },
]);

/** Goods that came back from customers and went back to suppliers. */
export function returnList(
  page: Page,
  host: HTMLElement,
  { filters, about }: { filters(): Filters; about(list?: ReturnsListed): void },
): Register {
  // The type is written out because the `reverse` action refers to `returns` inside its own
  // initializer, where TypeScript could not infer it.
  const returns: Register = openRegister<ReturnsListed>(page, host, {
    async read(number) {
      const { type = 'all', q = '' } = filters();
      // With no filters set, page 2 is asked for as `type=all&q=&page=2`, followed by the page
      // size.
      const asked = new URLSearchParams({ type, q, page: String(number), pageSize: PAGE_SIZE });
      const answer = await page.get(`/returns?${asked}`);
      const { rows, ...list } = validators.paginated(answer, 'GET /returns');
      // This must come before `readRow`, which turns whatever it finds into text: a missing total
      // would become the word "undefined".
      const value = listAmounts(rows, 'total');
      const returns = rows.map(readRow);
      const { posted_value, customer_returns } = fieldsOf(answer);
      // The server's figures come first, and `??` keeps a count of 0. Only null or undefined falls
      // back to what these rows give.
      return {
        ...list,
        rows: returns,
        value: String(posted_value ?? value),
        customers: customer_returns ?? returns.filter(({ isPosted, type }) => isPosted && type === 'customer').length,
      };
    },
    draw: table.draw,
    empty: () => ({
      icon: 'receipt',
      title: 'No returns yet',
      hint: 'When a customer brings something back, process it here',
    }),
    failure: renderReportFailure,
    about,
    actions: {
      open: ({ id }) => openReturn(page, id),
      reverse: (goods) => reverseReturn(page, goods, returns.reload),
    },
  });
  return returns;
}

/** `listAmounts` has found the row whole. */
function readRow(row: unknown) {
  const { id, type, status, return_no, credit_note_no, party_name, return_date, total } = fieldsOf(row);
  // Any type but `supplier` is taken as a customer's, and any status but `posted` as not posted. A
  // null credit note or party becomes an empty string, which the cells test for.
  return {
    id: String(id),
    type: (type === 'supplier' ? 'supplier' : 'customer') satisfies Kind as Kind,
    isPosted: status === 'posted',
    number: String(return_no),
    creditNote: String(credit_note_no ?? ''),
    party: String(party_name ?? ''),
    date: String(return_date),
    total: String(total),
  };
}
