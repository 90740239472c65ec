/*
 * Shows the goods to buy again and sends the ticked ones as purchase orders. The register reads
 * and draws the list, and its `about` callback hands the same row objects to `rows`. The input
 * handlers change those objects in place and the order action reads them, so what was typed lives
 * in the rows and a reload replaces it. The supplier names sit in one Map shared by reading,
 * drawing and sending.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { laterFigure } from '../components/key-figures.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { openRegister, type Register, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { tell } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { sumAmounts, summaryCurrency } from '../services/financial-summary.ts';
import { compareStockQuantities } from '../services/inventory-values.ts';
import { validators } from '../services/response-validators.ts';
import { costOf, offerSuppliers, type ReorderRow, readRow, reorderTable } from './reorder/reorder-row.ts';
import { ordersOf, sendOrders, settleArrived, unconfirmed } from './reorder/send-orders.ts';

/** Everything that runs out, ready to be ordered where it was bought last. */
export const reorderPage = definePage(async (page) => {
  const { root } = page;
  const currency = summaryCurrency() ?? '';
  // The table and the handlers hold on to this very Map, so each read clears and refills it
  // instead of making a new one.
  const suppliers = new Map<string, string>();
  let rows: readonly ReorderRow[] = [];
  root.innerHTML = pageMarkup();
  const host = part(root, '[data-list]');
  const button = part<HTMLButtonElement>(root, '[data-act="order"]');
  const figure = (name: string, text: string) => {
    part(root, `[data-figure="${name}"]`).textContent = text;
  };

  const list: Register = openRegister<{ rows: readonly ReorderRow[] }>(page, host, {
    async read() {
      // Has to finish before the goods are requested. Started together with them, the list could
      // still date from before an order was found to have arrived.
      await settleArrived(page);
      const [goods, known] = await Promise.all(['/reorder', '/suppliers'].map((path) => page.get(path)));
      // Cleared only once both answers are there, so a failed request leaves the former names in
      // place. It must be filled again before the rows are read, as readRow looks up the last
      // supplier in it.
      suppliers.clear();
      for (const row of validators.array(known, 'GET /suppliers')) {
        const { id, name } = fieldsOf(row);
        suppliers.set(String(id), String(name));
      }
      return { rows: validators.array(goods, 'GET /reorder').map((row) => readRow(row, suppliers, currency)) };
    },
    draw: reorderTable(suppliers, currency).draw,
    empty: () => ({
      icon: 'check',
      title: 'Nothing runs low.',
      hint: 'Nothing is below its reorder point right now',
    }),
    failure: unavailable('refresh', 'Reorder list unavailable'),
    about(found) {
      if (!found) return;
      rows = found.rows;
      // Stock below zero counts as out too: '0' and '-2' do, '0.5' doesn't.
      const isOut = ({ stock }: ReorderRow) => compareStockQuantities(stock, '0') <= 0;
      figure('all', fmt.num(rows.length));
      figure('out', fmt.num(rows.filter(isOut).length));
      const estimates = rows.map(({ estimate }) => estimate);
      // Adds up the suggested cost of all rows, ticked or not. Typing another quantity changes the
      // row's own cost but not this figure.
      figure('cost', fmt.money(sumAmounts(estimates, currency), currency));
      countTicked();
    },
  });

  // Counts ticks alone. A ticked row without a supplier or a positive quantity is left out later,
  // by ordersOf.
  function countTicked(): void {
    const count = rows.filter(({ isTicked }) => isTicked).length;
    button.disabled = count === 0;
    tell(button, [count === 1 ? 'Order {count} item' : 'Order {count} items', { count }]);
  }

  // One listener on the host serves all rows, so redrawn rows need none of their own. The last
  // branch takes any other input for the tick box; a new kind of input needs a branch before it.
  function enter({ target }: Event): void {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
    const place = target.closest<HTMLElement>('[data-record]');
    const row = rows.find(({ id }) => id === place?.dataset.record);
    if (!place || !row) return;
    if (target.matches('[data-qty]')) {
      row.qty = target.value;
      part(place, '[data-cost]').textContent = costOf(row, currency);
    } else if (target.matches('[data-supplier]')) row.supplierId = target.value;
    else if (target instanceof HTMLInputElement) {
      row.isTicked = target.checked;
      countTicked();
    }
  }

  const open = ({ target }: Event) => {
    if (target instanceof HTMLSelectElement && target.matches('[data-supplier]')) offerSuppliers(target, suppliers);
  };
  host.addEventListener('input', enter);
  // A pointer press and keyboard focus both come before the list opens, so the suppliers are in it
  // by then. The second event finds the list filled and does nothing.
  for (const event of ['pointerdown', 'focusin']) host.addEventListener(event, open);

  serveActions(page, root, {
    async order() {
      // Throws when a ticked quantity is refused, before any order has gone out.
      const orders = ordersOf(rows);
      if (orders.size === 0) return page.toast('Tick items with a quantity and a supplier', 'warn');
      const made = await sendOrders(page, orders, suppliers);
      if (made > 0) page.toast([made === 1 ? MADE_ONE : MADE, { count: made }]);
      // If all orders were refused, the list stays as it is, with what was typed: people correct it there.
      if (made > 0 || unconfirmed().size > 0) await list.reload();
    },
  });
  // Comes last, when the listeners and the order action are in place.
  await list.load();
});

const MADE = '{count} purchase orders created — receive them in Purchases to add stock';
const MADE_ONE = '{count} purchase order created — receive them in Purchases to add stock';

function pageMarkup(): string {
  const head = pageHead({
    title: 'Reorder Desk',
    about: 'What runs low, how much to order, and from whom you bought it last. One tap orders it all',
    buttons: actionButton('order', 'Order selected', { isMain: true, isOff: true, posts: '/purchase-orders' }),
  });
  return html`${safeHtml(head)}
    ${sumsLine([laterFigure('all', 'Need attention'), laterFigure('cost', 'Est. reorder cost'), laterFigure('out', 'Out of stock')])}
    <section class="card reorder-list" data-list></section>`;
}
