/*
 * Offers shortcuts to common work in a dialog, grouped by category and in an order that the person
 * can change. Only the order is stored, as a list of ids; each read merges it with the built-in
 * items, and what the person may not use is filtered out before drawing. Clicks and keys are heard
 * on the dialog itself, so the listeners outlast each redraw of the tiles. A chosen tile either
 * follows its link or opens the payment dialog.
 */
import { type IconName, icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { createModal } from '../../core/modal.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { say } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { isOffered as opensFor } from '../staff/hosted-menu.ts';
import { openReceivePaymentModal } from './quick-create-payment.ts';

export { openReceivePaymentModal };

/**
 * The built-in items have either href or action, never both. openerOf draws a link for the first
 * and a button for the second.
 */
export interface QuickCreateItem {
  /**
   * Stands in the saved order, so an item whose id is changed loses its place and goes to the end.
   */
  id: string;
  label: string;
  icon: IconName;
  /** The screen that it opens, or else what it does. */
  href?: string;
  action?: 'receive_payment';
  /**
   * Must match a category's name to the letter: columnOf picks its items by this text, and one
   * that matches none isn't drawn.
   */
  cat: string;
  catColor: string;
}

/**
 * The last entry is a route or the word receive_payment, which becomes an action instead of a
 * link.
 */
type Row = [id: string, label: string, icon: IconName, opens: string];

/**
 * The columns stand in this order whatever the person moves; the rows give the default order of
 * the items.
 */
const CATEGORIES: readonly { cat: string; catColor: string; rows: readonly Row[] }[] = [
  {
    cat: 'Customers & Sales',
    catColor: '#7fe3c4',
    rows: [
      ['create_invoice', 'Create Invoice', 'plus', '#/sales/new'],
      ['new_so', 'New Sales Order', 'edit', '#/sales?tab=so'],
      ['delivery_challan', 'Delivery Challan', 'truck', '#/sales?tab=dc'],
      ['receive_payment', 'Receive Payment', 'inn', 'receive_payment'],
      ['pos_sale', 'POS Direct Sale', 'receipt', '#/pos'],
      ['customer_dir', 'Customer Directory', 'users', '#/customers'],
      ['sales_return', 'Sales Return / Credit', 'restore', '#/returns'],
    ],
  },
  {
    cat: 'Vendors & Purchases',
    catColor: '#7fd0ff',
    rows: [
      ['enter_expense', 'Enter Expense', 'out', '#/expenses'],
      ['po_bill', 'Purchase Order (Bill)', 'truck', '#/purchases'],
      ['vendor_dir', 'Vendor Directory', 'users', '#/suppliers'],
      ['reorder_stock', 'Low Stock Reorder', 'refresh', '#/reorder'],
    ],
  },
  {
    cat: 'Banking & Cash',
    catColor: '#e7b24a',
    rows: [
      ['transfer_money', 'Transfer Money', 'swap', '#/cashbook'],
      ['reconcile_bank', 'Reconcile Bank Account', 'scale', '#/reconciliation'],
      ['cash_registers', 'Cash & Bank Registers', 'wallet', '#/cashbook'],
    ],
  },
  {
    cat: 'Accounting & Tools',
    catColor: '#b794f4',
    rows: [
      ['journal_entry', 'Journal Entry', 'edit', '#/journal'],
      ['chart_accounts', 'Chart of Accounts', 'book', '#/accounts'],
      ['pnl_balance', 'P&L / Balance Sheet', 'chart', '#/ledger'],
    ],
  },
];

/**
 * Flattens the rows into one list: create_invoice gets the href #/sales/new, while receive_payment
 * gets an action and no href.
 */
export const DEFAULT_QC_ITEMS: readonly Readonly<QuickCreateItem>[] = CATEGORIES.flatMap(({ cat, catColor, rows }) =>
  rows.map(([id, label, icon, opens]) => {
    const item = { id, label, icon, cat, catColor };
    return opens === 'receive_payment' ? { ...item, action: opens } : { ...item, href: opens };
  }),
);

const FOCUS_AFTER_MS = 50;
/**
 * Any other key gives undefined, which the keydown listener leaves to the browser.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 };

/** The actions in the person's order; what is new since then stands at the end. */
export function getOrderedItems({ storage } = browserPlatform()): QuickCreateItem[] {
  const stored = storage.local.readJson(localKeys.quickCreateOrder);
  // A Set keeps the first place of each id. If pos_sale and po_bill are stored, those two lead and
  // the other fifteen follow in their default order. Stored data that is no list counts as empty.
  const ids = new Set([...(Array.isArray(stored) ? stored : []), ...DEFAULT_QC_ITEMS.map(({ id }) => id)]);
  // Ids that no longer exist match nothing and drop out. Each item is copied, so changing a result
  // leaves the defaults as they are.
  return [...ids].flatMap((id) => DEFAULT_QC_ITEMS.filter((item) => item.id === id).map((item) => ({ ...item })));
}

export function saveItemOrder(items: readonly { id: string }[], { storage } = browserPlatform()): void {
  // Labels, icons and routes aren't stored, so changes to them in the code reach people who have
  // an order of their own.
  storage.local.write(localKeys.quickCreateOrder, JSON.stringify(items.map(({ id }) => id)));
}

/** Offers the most common new work. */
export function openQuickCreateModal(platform = browserPlatform()): void {
  const { storage, timers } = platform;
  const offered = () => getOrderedItems(platform).filter(isOffered);
  // The working order, without what isn't offered. Moves change it in place, and draw reads it.
  let items = offered();
  const { el, close } = createModal(FRAME());
  const body = el.querySelector<HTMLElement>('.quick-create');
  const tiles = () => [...el.querySelectorAll<HTMLElement>('.quick-create__open')];
  const focusedTile = () => tiles().findIndex((tile) => tile.matches(':focus'));

  function draw(): void {
    if (!body) return;
    body.innerHTML = CATEGORIES.map(({ cat, catColor }) => columnOf(cat, catColor, items)).join('');
    globalThis.ZarlenI18n?.applyTo(el);
    const place = personsPlace();
    // By then the dialog may be closed or inert, or somebody may have reached a tile already; in
    // those cases the focus is left alone.
    timers.after(FOCUS_AFTER_MS, () => {
      if (el.isConnected && !el.inert && focusedTile() < 0) place.leadTo(tiles()[0]);
    });
  }

  function move(id: string | undefined, step: number): void {
    const from = items.findIndex((item) => item.id === id);
    const [item, other] = [items[from], items[from + step]];
    // An unknown id gives -1 for from, and a step beyond either end finds no neighbour; both stop
    // here, before anything is saved.
    if (!item || !other) return;
    items[from] = other;
    items[from + step] = item;
    saveItemOrder(items, platform);
    draw();
  }

  el.addEventListener('click', ({ target }) => {
    // A click often lands on the icon or the text inside, so the link or button around it is
    // looked up.
    const button = target instanceof Element ? target.closest<HTMLElement>('a, button') : null;
    const { move: step, action } = button?.dataset ?? {};
    if (step) {
      move(button?.dataset.id, Number(step));
    } else if (action === 'reset') {
      // Has to come before offered(), which reads the stored order again.
      storage.local.remove(localKeys.quickCreateOrder);
      items = offered();
      draw();
      toast('Quick menu order restored to default', 'info');
    } else if (button?.matches('.quick-create__open')) {
      // A link goes on to its screen by itself.
      close();
      // The quick menu is closed first, so the two dialogs don't stand over each other. Nothing
      // waits for the promise, as that function reports its own failures.
      if (action === 'receive_payment') void openReceivePaymentModal();
    }
  });

  el.addEventListener('keydown', (event) => {
    const step = STEPS[event.key];
    const at = focusedTile();
    // With the focus on a move button or elsewhere no tile is found, and the arrow keys keep their
    // usual effect.
    if (!step || at < 0) return;
    event.preventDefault();
    const all = tiles();
    // Runs round at both ends. With 17 tiles, down from the last gives 17 % 17 = 0, the first; up
    // from the first gives -1, which at() reads as the last.
    const next = all.at((at + step) % all.length);
    // The focus itself must not scroll, or it would jump ahead of the smooth scrolling in the next
    // line.
    next?.focus({ preventScroll: true });
    next?.scrollIntoView({ behavior: 'smooth', block: 'nearest' });
  });

  draw();
}

/** What the person may not open or do isn't offered. */
const isOffered = ({ href }: QuickCreateItem) =>
  href ? opensFor(href) : globalThis.ZarlenBusinessAccess?.may('POST', '/sales/:id/pay') !== false;

const HINT = 'Use Arrow Keys (↑/↓) or mouse to select an action · Click ↑/↓ on any item to reorder';

/**
 * A function and not a constant, so that say() is asked anew at each opening and follows the
 * language of that moment.
 */
const FRAME = () => html`<div class="dialog">
  <header class="dialog__head">
    <span class="quick-create__badge" aria-hidden="true">+</span>
    <h2 data-i18n="Quick-Create (+ New)">Quick-Create (+ New)</h2>
    <button type="button" class="btn btn--ghost btn--sm" data-action="reset" data-i18n="Reset Default Order">Reset Default Order</button>
    <button type="button" class="icon-btn" data-close aria-label="${say('Close')}">${safeHtml(icons.x)}</button>
  </header>
  <p class="muted" data-i18n="${HINT}">${HINT}</p>
  <div class="quick-create"></div>
</div>`;

function columnOf(cat: string, catColor: string, items: readonly QuickCreateItem[]): string {
  // Taken from the whole list and not from this category, because move swaps neighbours in that
  // one list.
  const [first, last] = [items[0], items.at(-1)];
  const own = items.filter((item) => item.cat === cat);
  // A category of which nothing is offered vanishes along with its heading.
  if (own.length === 0) return '';
  const tiles = own.map(
    (item) => html`<li>
        ${safeHtml(openerOf(item))}
        ${safeHtml(moverOf(item, -1, item === first))}
        ${safeHtml(moverOf(item, 1, item === last))}
      </li>`,
  );
  return html`<section style="--category: ${catColor}">
    <h3 data-i18n="${cat}">${cat}</h3>
    <ul>${safeHtml(tiles.join(''))}</ul>
  </section>`;
}

function openerOf({ href, action, icon, label }: QuickCreateItem): string {
  const content = html`${safeHtml(icons[icon])}<span data-i18n="${label}">${label}</span>`;
  return href
    ? html`<a class="quick-create__open" href="${href}">${safeHtml(content)}</a>`
    : html`<button type="button" class="quick-create__open" data-action="${action}">${safeHtml(content)}</button>`;
}

/**
 * The step travels as text in data-move, and the click listener turns it back into a number; "-1"
 * is the arrow up.
 */
function moverOf({ id, label }: QuickCreateItem, step: 1 | -1, isAtEnd: boolean): string {
  const [sign, title] = step < 0 ? ['↑', 'Move Up'] : ['↓', 'Move Down'];
  return html`<button type="button" class="quick-create__move" data-move="${step}" data-id="${id}"
    title="${say(title)}" aria-label="${say(title)}: ${say(label)}" ${isAtEnd ? 'disabled' : ''}>${sign}</button>`;
}
