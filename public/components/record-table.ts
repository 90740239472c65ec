import type { ListView, RowsOptions } from '../core/long-list.ts';
import type { TrustedMarkup } from '../core/markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { drawRows, type Identified } from './draw-rows.ts';

export interface Column<Row> {
  readonly title: Phrase;
  /** A text is the business's own, and is never translated. Anything else comes as `inMarkup`, `badge` or `dateMarkup`. */
  readonly cell: (row: Row) => string | TrustedMarkup;
  /** An amount or a quantity: its last digits stand below each other. */
  readonly isFigure?: boolean;
  /** The number of a document, or any code: it stays on one line. */
  readonly isCode?: boolean;
  /** Gives way where the screen is narrow. */
  readonly isExtra?: boolean;
  /** Stands below it in the same column, in smaller letters; a phone gives it a line of its own. */
  readonly below?: Pick<Column<Row>, 'title' | 'cell' | 'isFigure'>;
}

interface Drawn<Row> extends Pick<RowsOptions<Row>, 'isSearched'> {
  readonly rows: readonly Row[];
}

/**
 * A table of records. The first column names the record: a phone shows it with what the record comes to, and the rest below.
 *
 *   const bills = recordTable<Bill>('Bills', [
 *     { title: 'Bill', cell: ({ number }) => number, isCode: true },
 *     { title: 'Date', cell: ({ date }) => dateMarkup(date) },
 *     { title: 'Amount', cell: ({ total, currency }) => fmt.money(total, currency), isFigure: true },
 *     { title: 'Actions', cell: () => rowActions(rowAction('open', 'Open')) },
 *   ]);
 *   bills.draw(card, { rows });
 */
export function recordTable<Row extends Identified>(label: string, columns: readonly Column<Row>[]) {
  const figures = columns.filter(({ isFigure }) => isFigure);
  /** Texts wrap, and amounts don't: several of them take the place of one column more. */
  const room = columns.length + Number(figures.length > 3);
  /** What a record comes to: a phone shows it beside its name, where nothing has to say what it is. */
  const sum = figures.find(({ title, isExtra }) => !isExtra && isClear(title));
  /** People look for a name, not for the number of a document: a phone begins with it. */
  const named = columns[0]?.isCode ? columns.find(({ title }) => NAMES.has(keyOf(title))) : undefined;

  const headings = () =>
    columns
      .map((column) => {
        const below = safeHtml(column.below && html`<div class="cell-below">${inMarkup(column.below.title)}</div>`);
        return html`<th scope="col" ${classOf(column)}>${inMarkup(column.title)}${below}</th>`;
      })
      .join('');

  const cellOf = (row: Row, column: Column<Row>) =>
    html`<td ${classOf(column, column === sum ? 'sum' : column === named && 'named')}>${labelOf(column)}${contentOf(row, column)}${belowOf(row, column)}</td>`;

  const belowOf = (row: Row, { below }: Column<Row>) =>
    safeHtml(below && html`<div class="cell-below">${labelOf(below)}${contentOf(row, below)}</div>`);

  const rowOf = (row: Row) => {
    const [name, ...others] = columns;
    return html`<tr data-record="${row.id}">
      <th scope="row" ${name && classOf(name, named && 'aside')}>${name && contentOf(row, name)}${name && belowOf(row, name)}</th>
      ${safeHtml(others.map((column) => cellOf(row, column)).join(''))}
    </tr>`;
  };

  /** Gives the part for the records. */
  function add(host: HTMLElement): HTMLElement {
    host.insertAdjacentHTML(
      'beforeend',
      html`<div class="table-wrap" data-columns="${room}" role="region" tabindex="0" aria-label="${label}">
        <table class="table mobile-report-table">
          <thead><tr>${safeHtml(headings())}</tr></thead>
          <tbody></tbody>
        </table>
      </div>`,
    );
    return part(host, '.table-wrap:last-child > table > tbody');
  }

  const view: ListView = {};
  return {
    /** Adds the table to what the host holds. */
    draw(host: HTMLElement, { rows, ...options }: Drawn<Row>): void {
      drawRows(add(host), rows, rowOf, { ...options, view });
    },
    /** The same with a message in place of the records. */
    drawMessage(host: HTMLElement, markup: string): void {
      add(host).innerHTML = html`<tr><td colspan="${columns.length}">${safeHtml(markup)}</td></tr>`;
    },
  };
}

/** What says by itself what it is, also without the heading of its column. */
const CLEAR: ReadonlySet<unknown> = new Set([
  'Account',
  'Action',
  'Actions',
  'Amount',
  'Balance',
  'Category',
  'Customer',
  'Date',
  'Description',
  'Dispatch Date',
  'Entity',
  'Memo',
  'Net',
  'Order Date',
  'Ordered Amount',
  'PO Date',
  'Party',
  'Product',
  'Revenue',
  'Selling',
  'Sold for',
  'Source',
  'Status',
  'Supplier',
  'Timestamp',
  'Total',
  'Total Amount',
  'Total outstanding',
  'Type',
  'What',
  'Who',
]);

/** Columns that say whom or what a record is about. */
const NAMES: ReadonlySet<unknown> = new Set(['Account', 'Customer', 'Party', 'Product', 'Supplier']);

const keyOf = (title: Phrase) => [title].flat()[0];
const isClear = (title: Phrase) => CLEAR.has(keyOf(title));

const labelOf = ({ title }: Pick<Column<never>, 'title'>) =>
  safeHtml(isClear(title) ? '' : html`<span class="report-cell-label" aria-hidden="true">${inMarkup(title)}</span> `);

/** Marks what is missing: a phone leaves it out. */
export const NONE = safeHtml('<span class="none">—</span>');

/** A figure runs from the left in every language. */
function contentOf<Row>(row: Row, { cell, isFigure }: Column<Row>) {
  const content = cell(row);
  if (content === '—') return NONE;
  return isFigure ? content || ownText('') : ownText(content);
}

function classOf({ isFigure, isCode, isExtra }: Column<never>, place?: string | false) {
  const classes = [place, isFigure && 'num', isCode && 'nowrap', isExtra && 'wide-only'].filter(Boolean).join(' ');
  return safeHtml(classes && html`class="${classes}"`);
}
