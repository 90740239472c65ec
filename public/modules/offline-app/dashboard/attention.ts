/*
 * Gathers what wants action from the device's own counts and from five server reads, and draws it
 * into every attention list, the table of low stock and the mark on the bell. A render first draws
 * what is known and then has the panel ask; the answer is kept with a snapshot of its owner, its
 * counts are sent out as an event, and everything is drawn again. Two values are shared between
 * these steps: the last answer and the counts from the book. Both are dropped when the identity is
 * released.
 */
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { missedDaysIn } from '../../../services/imports/restore-backup.ts';
import { type DueSums, readDueSums } from '../../../services/parties/due-sums.ts';
import { type DueSchedules, readDueSchedules } from '../../../services/reports/due-schedules.ts';
import { panelRead, type Settled, settled } from '../../../services/reports/panel-read.ts';
import { UNCOSTED_GOODS } from '../../../services/reports/unknown-costs.ts';
import { type LowItem, readLowStock } from '../../../services/stock/low-stock.ts';
import { isBookOpening, openingOr } from '../../../shared/device-book.ts';
import { listen, send } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { pageOf } from '../../../shared/pages.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { keepsBooks } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** What wants action now: what this device couldn't send, who is late, and which goods run out. */
export interface AttentionFunctions {
  renderAttention(): void;
  /** Somebody opens the dashboard, or the drawer under the bell: asks the server at once. */
  renderAttentionNow(): void;
  /** The page of the goods that run out. */
  pageOfLowStock(): string;
  /** Whether this business has the page, and this person may open it: what else leads there is no button. */
  findsPage(id: string): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends AttentionFunctions {}
}

interface Sources {
  readonly customers: Settled<DueSums>;
  readonly suppliers: Settled<DueSums>;
  readonly stock: Settled<readonly LowItem[]>;
  readonly schedules: Settled<DueSchedules>;
  /** On how many days the daily backup has failed. */
  readonly missedBackups: Settled<number>;
}

/**
 * A count of 0 still makes a valid line: it is shown as words without a number, as for a queue
 * that couldn't be read.
 */
interface Alert {
  readonly count: number;
  readonly label: string;
  readonly page: string;
  /** Where the page would show more than these records: the address that narrows it down to them. */
  readonly address?: string;
}

/** What people read before the reason where one couldn't be read. */
const SOURCES: Readonly<Record<keyof Sources, string>> = {
  customers: 'Receivables',
  suppliers: 'Payables',
  stock: 'Stock',
  schedules: 'Recurring',
  missedBackups: 'Backup',
};

export function installAttention(shell: Shell): AttentionFunctions {
  const { $, $$, S, platform } = shell;
  /** Looking through the whole book takes a while, and a visit draws these lines several times. */
  let heldBack: { readonly version: number; readonly count: number; readonly uncosted: number } | undefined;
  // The answer is usable only while its owner snapshot holds; draw treats one that no longer does
  // like no answer at all.
  let known: { owner: OwnerSnapshot; sources: Sources } | undefined;
  // The table is emptied by hand because nothing is redrawn here, and the goods of the previous
  // identity would otherwise stay on the screen.
  onRelease(platform.page, 'identity', () => {
    known = undefined;
    heldBack = undefined;
    $('#dashLow tbody')?.replaceChildren();
  });

  const panel = panelRead<Sources>(platform, {
    isShown: () => shell.dashboardShown() && shell.ledgerAvailable(),
    owner: shell.stockOwner,
    endsWithChanges: true,
    async ask() {
      // The uploader is looked up at each request, so one that is set after the installation is
      // still found. Without one the answer is undefined.
      const get = async (path: string) => globalThis.ZarlenUploader?.get(path);
      // findsPage is a constant set further down, so this may run only after installAttention has
      // got past it.
      const may = { billing: findsPage('recurringbilling'), expenses: findsPage('recurringexpenses') };
      // Whoever may not read the backups causes no request and counts 0 missed days, so that no
      // line about a refusal appears for them.
      const keepsBackups = globalThis.ZarlenBusinessAccess?.may('GET', '/cloud-backups') === true;
      const [customers, suppliers, stock, schedules, missedBackups] = await Promise.all([
        settled(() => readDueSums(get, S.cur, false)),
        settled(() => readDueSums(get, S.cur, true)),
        settled(async () => readLowStock(await get('/reports/lowstock'))),
        settled(() => readDueSchedules(get, shell.isoToday(), may)),
        settled(async () => (keepsBackups ? missedDaysIn(await get('/cloud-backups')) : 0)),
      ]);
      return { customers, suppliers, stock, schedules, missedBackups };
    },
    tell(outcome) {
      // A failed round leaves the last answer and the drawn lines as they are.
      if (!outcome.ok) return;
      const { value: sources } = outcome;
      // The currency goes into the snapshot because the due sums were read for it: after a change
      // of currency they would be the wrong sums.
      known = { owner: businessOwner(() => [S.cur]), sources };
      const { stock } = sources;
      // Null tells the listeners "unknown", as opposed to 0. If the suppliers fail while 4 goods
      // run low, lowstock is 4 but alerts is null, since a total with a source missing would be
      // too small. The alerts are counted in lines and not in records: 3 overdue customers and 4
      // low goods make 2.
      const isWhole = Object.values(sources).every(({ ok }) => ok);
      send(platform.page, 'zarlen:attention-counts', {
        lowstock: stock.ok ? stock.value.length : null,
        alerts: isWhole ? alertsOf(sources).length : null,
      });
      draw();
    },
  });

  // Draws from what is held and asks the server nothing, so it can be called at any time. The
  // device's lines come first because serverLines has to know whether there are any before it may
  // say that all is quiet.
  function draw(): void {
    const own = ownLines();
    const [rows, notes] = serverLines(own.length > 0);
    const list = [
      html`<h2>${inMarkup('Needs attention')}</h2>`,
      ...(own.length + rows.length > 0
        ? [html`<div class="brief-grid">${safeHtml([...own, ...rows].map(alertMarkup).join(''))}</div>`]
        : []),
      ...notes,
    ];
    // Marks the lists as waiting while the server can be asked but no answer of this owner is
    // there yet. Offline nothing is on its way, so the mark is taken off.
    const isComing = shell.ledgerAvailable() && !known?.owner.holds();
    for (const host of $$('.attention-list')) {
      writeList(host, list);
      host.toggleAttribute('data-coming', isComing);
    }
    $('#bellBtn')?.classList.toggle('has-news', own.length + rows.length > 0);
  }

  // Somebody stands at the counter: it is told on whatever page.
  listen(platform.page, 'zarlen:approvals-waiting', draw);

  function heldNow() {
    const version = shell.bookVersion();
    // Counts again only when the version of the book has changed: three drawings at the same
    // version look through it once. What changes these counts must therefore change the version
    // too, or the old numbers stay.
    if (heldBack?.version !== version) {
      const { blocked, unsupported } = shell.syncBuckets();
      heldBack = { version, count: blocked.length + unsupported, uncosted: uncostedNow() };
    }
    return heldBack;
  }

  /** Who sees no profit isn't asked for costs. */
  function uncostedNow(): number {
    // Both conditions come before the search, which is skipped for roles that don't keep the books
    // and whenever there is a reason for showing no figures.
    const isAsked = keepsBooks(shell.dailyRole()) && !shell.whyNoFigures();
    return isAsked ? shell.canonicalRead().soldWithoutCost() : 0;
  }

  /** What only this device knows, as it is now. */
  function ownLines(): Alert[] {
    const pending = shell.pendingCount();
    // While the books are opening, nothing is counted: a line says that they are.
    const isComing = isBookOpening() || shell.callIfThere('areDocumentsComing');
    // heldNow isn't even called while the books open: it would store counts of a half-opened book
    // under the current version, and they could outlast the opening.
    const { count: held, uncosted } = isComing ? { count: 0, uncosted: 0 } : heldNow();
    const lines = [
      counted(
        globalThis.ZarlenApprovals?.waiting() ?? 0,
        ['correction waits for your approval', 'corrections wait for your approval'],
        'returns',
      ),
      counted(pending ?? 0, ['record waiting to sync', 'records waiting to sync'], 'sync'),
      counted(held, ['entry needs a look', 'entries need a look'], 'sync'),
      counted(
        shell.callIfThere('keptToEnter') ?? 0,
        ['record to enter again: the server’s books lack it', 'records to enter again: the server’s books lack them'],
        'sync',
      ),
      {
        ...counted(
          uncosted,
          ['thing sold whose cost isn’t known', 'things sold whose cost isn’t known'],
          'inventoryregister',
        ),
        address: UNCOSTED_GOODS,
      },
    ];
    const shown = lines.filter(({ count }) => count > 0);
    // This line has a count of 0 and would fall to the filter above, so it is put in front
    // afterwards.
    return pending === null
      ? [{ count: 0, label: openingOr('Device queue unavailable'), page: 'sync' }, ...shown]
      : shown;
  }

  // Returns the alerts and the notes below them, and fills the table of low stock on the way: each
  // way out has to do that, or the table would keep what an earlier state said.
  function serverLines(hasOwn: boolean): [Alert[], string[]] {
    const note = (text: string) => html`<p role="status">${inMarkup(text)}</p>`;
    if (!shell.ledgerAvailable()) {
      drawLowStock('Connect to see what runs out.');
      return [[], [note('Connect and sign in to check due dates and low stock.')]];
    }
    // What was said a moment ago stays until the next answer.
    if (!known?.owner.holds()) {
      drawLowStock('Looking up what runs out…');
      return [[], [note('Checking current due dates and stock…')]];
    }
    const { sources } = known;
    drawLowStock(sources.stock);
    const alerts = [...alertsOf(sources), ...undatedOf(sources)];
    // The order of SOURCES is the order of the failures. One source that fails adds its own
    // sentence, while the alerts of the others stay.
    const failures = Object.entries(SOURCES).flatMap(([name, label]) => {
      const source = sources[name as keyof Sources];
      if (source.ok) return [];
      // A refusal because of the role gets a fixed sentence instead of the reason that came with
      // the failure.
      const reason = source.isForRole ? 'Not available for your role' : source.reason;
      return html`<p role="status">${inMarkup(label)}: ${inMarkup(reason)}</p>`;
    });
    // The sentence that all is well needs three things at once: no line of the device, no alert
    // and no failure. With a source unread it would claim too much.
    const isQuiet = !hasOwn && alerts.length + failures.length === 0;
    return [alerts, isQuiet ? [note('Nothing is due, nothing runs out, and everything is uploaded.')] : failures];
  }

  /** Draws the goods that run out, or what is said in their place. */
  function drawLowStock(said: string | Settled<readonly LowItem[]>): void {
    const body = $('#dashLow tbody');
    // The sentence itself is the single row, and spans the four columns that lowMarkup fills.
    const instead = (text: string) =>
      writeRows(body, [text], () => html`<tr><td colspan="4">${inMarkup(text)}</td></tr>`);
    if (typeof said === 'string') instead(said);
    else if (!said.ok) instead('What runs out could not be loaded. The reason stands above.');
    else if (said.value.length === 0) instead('Nothing runs out.');
    else writeRows(body, said.value, lowMarkup, { textOf: ({ name }) => name });
  }

  const pageOfLowStock = () => (shell.hasScreen('lowstock') ? 'lowstock' : 'stock');
  // All three have to agree: the screen exists, the person may open it, and the business has the
  // module the page belongs to.
  const findsPage = (id: string) =>
    shell.hasScreen(id) && shell.mayOpen(id) && shell.merchantHasModule(pageOf(id)?.module ?? '');
  // Alerts name "lowstock" whatever the business has; the real page is chosen when the line is
  // drawn.
  const wayTo = (page: string) => (page === 'lowstock' ? pageOfLowStock() : page);
  function alertMarkup({ count, label, page, address }: Alert): string {
    const way = wayTo(page);
    const words = safeHtml(
      html`${safeHtml(count > 0 ? html`<b class="num">${count}</b> ` : '')}<span>${inMarkup(label)}</span>`,
    );
    // People who can't open the page still read how many there are.
    if (!findsPage(way)) return html`<div>${words}</div>`;
    // An address wins over the page, but the right to open was checked on the page above. An alert
    // with an address therefore still needs a page that leads to the same place.
    return address
      ? html`<a href="${address}">${words}</a>`
      : html`<button type="button" data-go="${way}">${words}</button>`;
  }

  return {
    renderAttention() {
      shell.renderDashboardChecks();
      // What is known is shown before the request goes out, so the lists aren't blank while the
      // server is asked.
      draw();
      panel.soon();
    },
    renderAttentionNow() {
      draw();
      // Without the ledger the drawing has already said to connect, and no request is made.
      if (shell.ledgerAvailable()) void panel.now();
    },
    pageOfLowStock,
    findsPage,
  };
}

/**
 * Takes the singular for exactly 1. A count of 0 gets the plural, which doesn't show because the
 * callers filter such lines out.
 */
const counted = (count: number, [one, many]: readonly [string, string], page: string): Alert => {
  return { count, label: count === 1 ? one : many, page };
};

/**
 * Counts parties and not money. A failed read gives 0 here, so it makes no alert; serverLines
 * names the failure separately.
 */
const count = (sums: Settled<DueSums>, bucket: keyof DueSums) => (sums.ok ? sums.value[bucket].parties : 0);

/** Nobody is late there, and nobody may forget them: they are named, and ring no bell. */
const undatedOf = ({ customers, suppliers }: Sources): Alert[] =>
  [
    counted(
      count(customers, 'undated'),
      ['customer owes without a due date', 'customers owe without a due date'],
      'collections',
    ),
    counted(
      count(suppliers, 'undated'),
      ['supplier to be paid without a due date', 'suppliers to be paid without a due date'],
      'payables',
    ),
  ].filter((alert) => alert.count > 0);

/** The lines of the sources that have something to say. */
function alertsOf({ customers, suppliers, stock, schedules, missedBackups }: Sources): Alert[] {
  // Schedules that couldn't be read count as none, for the same reason.
  const { billing, expenses } = schedules.ok ? schedules.value : { billing: 0, expenses: 0 };
  // This order is the order on the screen. Lines with a count of 0 are dropped at the end, so the
  // length of the result is the number of things to tell.
  return [
    counted(count(customers, 'overdue'), ['overdue customer', 'overdue customers'], 'collections'),
    counted(count(suppliers, 'due_today'), ['supplier due today', 'suppliers due today'], 'payables'),
    counted(count(suppliers, 'overdue'), ['overdue supplier', 'overdue suppliers'], 'payables'),
    counted(stock.ok ? stock.value.length : 0, ['item below reorder level', 'items below reorder level'], 'lowstock'),
    counted(
      billing,
      ['recurring invoice or bill to be made', 'recurring invoices or bills to be made'],
      'recurringbilling',
    ),
    counted(expenses, ['recurring expense to be entered', 'recurring expenses to be entered'], 'recurringexpenses'),
    counted(
      missedBackups.ok ? missedBackups.value : 0,
      ['day without a daily backup', 'days without a daily backup'],
      'sync',
    ),
  ].filter((alert) => alert.count > 0);
}

const lowMarkup = ({ name, held, level }: LowItem) =>
  html`<tr><td><b>${ownText(name)}</b></td><td class="num">${held}</td><td class="num">${level}</td><td class="num">${inMarkup('Below level')}</td></tr>`;
