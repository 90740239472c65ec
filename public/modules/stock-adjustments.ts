/*
 * Draws the register of stock adjustments and opens the forms that add to it. A typed search or a
 * turned page leads to `read`, which fetches one page of rows and two totals; `readRow` checks and
 * converts each row, `table` draws them, and `about` puts the totals into the figures above the
 * list. The forms and the reversal are handed `list.reload`, so that the register can catch up
 * with what they change. `openStockAdjustmentCommandDraft` stands apart from the register and has
 * no list to refresh.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { laterFigure } from '../components/key-figures.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { anyPlace, definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { sayNote } from '../core/entry-note.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { fieldsOf, isIdentityText, must, readFields } from '../services/answers/answer-reading.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { movementQuantity } from '../services/inventory-values.ts';
import { validators } from '../services/response-validators.ts';
import { adjustmentModal } from './stock-adjustments/new-adjustment.ts';
import { reverseAdjustment } from './stock-adjustments/reversal.ts';

/**
 * Follows what `readRow` returns, so a field changed there shows up as a type error in the columns
 * and row actions that use it.
 */
type Adjustment = ReturnType<typeof readRow>;

interface Adjustments extends Listed<Adjustment> {
  /** Those that stand, on all pages, and what they moved. */
  readonly recorded: string;
  /**
   * Already carries its sign, unlike the `moved` of a row, which gets one only when its cell is
   * drawn.
   */
  readonly moved: string;
}

const PAGE_SIZE = '50';

/** Stock that was counted, found, broken or lost. */
export const stockAdjustmentsPage = definePage(async (page) => {
  const { root } = page;
  // Has to come first: each `part` lookup below searches for elements that this markup creates.
  root.innerHTML = pageMarkup();
  const tell = (name: string, text = '—') => {
    part(root, `[data-figure="${name}"]`).textContent = text;
  };

  // `filters` is declared further down, and the callbacks here use it only once they run. Nothing
  // may load the list before that declaration is reached.
  const list: Register = openRegister<Adjustments>(page, part(root, '[data-list]'), {
    async read(number) {
      const asked = new URLSearchParams({ q: filters().q ?? '', page: String(number), pageSize: PAGE_SIZE });
      const answer = await page.get(`/stock-adjustments?${asked}`);
      const { rows, ...counted } = validators.paginated(answer, 'GET /stock-adjustments');
      // The two totals are taken from the raw answer, beside the rows and counts that the
      // validator hands back.
      const { recorded, net_qty } = fieldsOf(answer);
      return {
        ...counted,
        rows: rows.map(readRow),
        recorded: fmt.num(recorded),
        moved: signed(movementQuantity(net_qty)),
      };
    },
    draw: table.draw,
    empty: () =>
      filters().q
        ? { icon: 'adjust', title: 'No adjustments found', hint: 'Try clearing the filters' }
        : {
            icon: 'adjust',
            title: 'No adjustments yet',
            hint: 'Count your stock, or write off what is spoilt or lost',
          },
    failure: unavailable('adjust', 'Stock adjustments unavailable'),
    // Without a result both texts are undefined, and the default of `tell` puts a dash in place of
    // an old figure.
    about(found) {
      tell('recorded', found?.recorded);
      tell('moved', found?.moved);
    },
    actions: {
      // The same form as for a new adjustment, but given the id of the one whose place it takes.
      rightly: ({ id }) => adjustmentModal(page, { isCount: false, replaces: id }, list.reload),
      reverse: (adjustment) => reverseAdjustment(page, adjustment, list.reload),
    },
  });
  const filters = watchFilters(part(root, 'form'), () => list.load());
  const number = page.params.get('q');
  // Setting a value by script fires no input event, so the number from the address has to be in
  // the field before the first load below, which then searches for it.
  if (number) part<HTMLInputElement>(root, '[name="q"]').value = number;
  serveActions(page, root, {
    new: () => adjustmentModal(page, { isCount: false }, list.reload),
    count: () => adjustmentModal(page, { isCount: true }, list.reload),
  });
  showOfflineChanges(page, { 'stock adjustment': 'new' }, list.reload);
  await list.load();
});

/** Opens the adjustment that a reviewed instruction came to, over whatever page is shown. */
export function openStockAdjustmentCommandDraft(draft: CommandDraft): Promise<void> {
  // The form gets a copy of its own, so later changes to the caller's draft don't reach it.
  const instruction = structuredClone(draft);
  return adjustmentModal(anyPlace(fromServer()), { isCount: draft.mode === 'count', instruction }, () => {});
}

function pageMarkup(): string {
  const head = pageHead({
    title: 'Stock Adjustments',
    about: 'Count your stock, or write off what is spoilt or lost. Each can be taken back',
    buttons:
      actionButton('new', 'New Adjustment', { icon: 'plus', isMain: true, posts: '/stock-adjustments' }) +
      actionButton('count', 'Count stock', { icon: 'check', posts: '/stock-counts' }),
  });
  return html`${safeHtml(head)}<div data-offline></div>
    ${sumsLine([laterFigure('recorded', 'Adjustments recorded'), laterFigure('moved', 'Net quantity moved')])}
    ${safeHtml(filterBar(searchField('Search adjustments', 'Search number or reason…')))}
    <section class="card"><h2>${inMarkup('Adjustments')}</h2><div data-list></div></section>`;
}

/**
 * Puts a plus before a gain: '5' becomes '+5' and '0.5' becomes '+0.5', while '-3' and a bare '0'
 * stay as they are. The `$` matters: without it '0.5' would count as zero and lose its plus.
 */
const signed = (quantity: string) => (/^(?:-|0$)/.test(quantity) ? quantity : `+${quantity}`);

const table = recordTable<Adjustment>('Adjustments', [
  { title: 'No.', cell: ({ number }) => safeHtml(html`<b>${number}</b>`), isCode: true },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Reason', cell: ({ reason }) => sayNote(reason) || '—' },
  { title: 'Lines', cell: ({ lines }) => fmt.num(lines), isFigure: true },
  {
    title: 'Net qty',
    cell: ({ moved }) =>
      moved.startsWith('-')
        ? safeHtml(html`<span class="badge badge--danger" data-no-i18n>${moved}</span>`)
        : signed(moved),
    isFigure: true,
  },
  { title: 'Status', cell: ({ status }) => statusBadge(status) },
  {
    title: 'Actions',
    // A void adjustment offers nothing. Any other can be reversed, and 'Enter it rightly' joins in
    // only where the row stands alone.
    cell: ({ status, standsAlone }) => {
      const way = { posts: '/stock-adjustments/:id/reverse' };
      const rightly = standsAlone ? rowAction('rightly', 'Enter it rightly', way) : '';
      return status === 'void' ? '' : rowActions(rightly, rowAction('reverse', 'Reverse', way));
    },
  },
]);

function statusBadge(status: unknown) {
  if (status === 'void') return badge('void');
  if (status === 'posted') return badge('posted', 'ok');
  // Whatever is not void, posted or committed ends here, a missing status included, so a new
  // status would show as a draft until it gets its own line above.
  if (status !== 'committed') return badge('draft', 'warn');
  return safeHtml(html`<span title="The quantity changed, not the value">${badge('committed', 'info')}</span>`);
}

const text = must(isIdentityText, 'Stock adjustment identity is unavailable');

/**
 * Only the id and number must pass the identity check. The rest is converted: a null reason
 * becomes '', which the table shows as a dash, and `standsAlone` needs a literal true.
 */
function readRow(row: unknown) {
  const adjustment = fieldsOf(row);
  const { id, adjustment_no: number } = readFields(adjustment, { id: text, adjustment_no: text });
  const { date, reason, line_count, net_qty, status, stands_alone } = adjustment;
  return {
    id,
    number,
    date: String(date),
    status,
    reason: String(reason ?? ''),
    lines: Number(line_count),
    standsAlone: stands_alone === true,
    moved: movementQuantity(net_qty),
  };
}
