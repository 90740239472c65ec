import { asButton } from '../../../core/as-button.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { type LedgerSummary, ledgerSummary } from '../../../services/answers/ledger-summary-contract.ts';
import { readyBook, UPDATING } from '../../../services/book/whole-book.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { hasUnpostedBalance } from '../../../services/parties/ageing.ts';
import { dashboardExpenses } from '../../../services/reports/dashboard-expenses.ts';
import { shareOf } from '../../../services/reports/expense-sheet.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { send } from '../../../shared/events.ts';
import type { ExpenseBreakdown } from '../../../shared/expense-breakdown.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { cashHeld, earnedToday, type MoneyHeld, owed, salesToday } from '../daily/home-figures.ts';
import type { DeviceFigures } from './ledger-warnings.ts';

/** The home of owners and accountants: how the business stands, by the book on this device and at once. */
export interface DashboardFunctions {
  renderDashboard(): void;
  /** Somebody opens it: asks the server for all that only it knows. */
  askForDashboard(): void;
  /** Draws the figures of all time anew, from what the device and the ledger have said. */
  drawFigures(): void;
  /** The dashboard is the page on the screen. */
  dashboardShown(): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends DashboardFunctions {}
}

/** What one question to the book gave. */
type Read<Value> = { readonly value: Value } | { readonly failure: string };

interface Figures {
  today?: Read<bigint>;
  earned?: Read<bigint>;
  expenses?: Read<ExpenseBreakdown>;
  cash?: Read<readonly MoneyHeld[]>;
  owed?: Read<{ readonly toReceive: bigint; readonly toPay: bigint }>;
  isPartial?: boolean;
}

/** The totals of all time, whoever said them. The cost of sales is part of what was spent. */
interface Totals {
  readonly revenue: bigint;
  readonly spent: bigint;
  readonly cogs: bigint;
}

const UNREAD = '—';
const NOT_HERE = 'Not available on this device yet';
const CONTROL_NAMES: Readonly<Record<string, string>> = { '1000': 'Cash control', '1010': 'Bank control' };

/** Who hears the page goes from one to the next by name. */
const TABLES = { dashBank: 'Cash & Bank', dashAge: 'Debtors Ageing', dashLow: 'Low Stock Alerts' };

/** Where a figure comes from. */
const PROFIT = (shell: Shell) => shell.renderReport('pl');
const WAYS: Readonly<Record<string, (shell: Shell) => void>> = {
  kpiToday: (shell) => shell.go(shell.hasScreen('invoices') ? 'invoices' : 'salesorders'),
  kpiMtd: PROFIT,
  kpiGp: PROFIT,
  kpiDeb: (shell) => shell.go('debtors'),
  kpiCred: (shell) => shell.go('creditors'),
};

export function installDashboard(shell: Shell): DashboardFunctions {
  const { $, D, S, platform } = shell;
  let read: Figures = {};
  let isAgeingSeen = false;
  let isBound = false;
  /** The visit in which it was drawn last. */
  let drawnOn: number | undefined;

  const dashboardShown = () => $('#p-dashboard')?.classList.contains('on') !== false;
  // The next business finds nothing of the last one.
  onRelease(platform.page, 'identity', () => {
    read = {};
    $('#dashAge tbody')?.replaceChildren();
    // Until it was first drawn there is nothing to take away.
    if (isBound) drawCards();
  });

  globalThis.ZarlenInterfaceMode?.subscribe(() => {
    if (isBound) shell.redrawPage('dashboard');
  });

  function renderDashboard(): void {
    bindCards();
    shell.composeDashboard();
    // The simple layout has a home of its own.
    const hasCards = !shell.phoneSimple();
    const isArrival = drawnOn !== shell.routeRevision();
    drawnOn = shell.routeRevision();
    if (hasCards && !book.isCurrent()) {
      // A sale just before is still being uploaded, which changes the book once more.
      const isThere = known(read.expenses) !== undefined;
      book.ask(isArrival ? 'withPage' : isThere ? 'soon' : undefined);
      return;
    }
    if (hasCards) drawFigures();
    shell.drawRest('dashboard');
  }

  /** Its answers would hold up the cards of a phone, which come first. */
  function askForDashboard(): void {
    book.afterwards(() => {
      shell.renderAttentionNow();
      shell.refreshFromLedgerNow();
      shell.renderDirectorView(true);
    });
  }

  const attempt = <Value>(ask: () => Value): Read<Value> => {
    try {
      return { value: ask() };
    } catch (error) {
      return { failure: reasonOf(error) };
    }
  };

  let notReady: string | undefined;
  function readReadiness(fresh: Figures): void {
    const state = attempt(() => readyBook(shell.canonicalRead()));
    notReady = 'failure' in state ? state.failure : undefined;
    if ('value' in state) Object.assign(fresh, state.value);
  }

  const asked = <Value>(ask: () => Value): Read<Value> =>
    notReady === undefined ? attempt(ask) : { failure: notReady };
  const groupOf = (code: string) => shell.acctOf(code)?.s;

  const QUESTIONS: readonly ((fresh: Figures) => void)[] = [
    (fresh) => {
      fresh.today = asked(() => salesToday(shell));
    },
    (fresh) => {
      fresh.earned = asked(() => earnedToday(shell));
    },
    (fresh) => {
      fresh.expenses = asked(() => dashboardExpenses.local(shell.canonicalRead(), S.cur, shell.isoToday(), groupOf));
    },
    (fresh) => {
      fresh.cash = asked(() => cashHeld(shell));
    },
    (fresh) => {
      fresh.owed = asked(() => owed(shell));
    },
  ];

  const book = bookRead<Figures>(shell, {
    place: '#p-dashboard > .kpis',
    async read(rest) {
      const fresh: Figures = {};
      readReadiness(fresh);
      for (const ask of QUESTIONS) {
        await rest();
        ask(fresh);
      }
      return fresh;
    },
    tell: (outcome) => outcome.ok && finish(outcome.value),
  });

  function finish(fresh: Figures): void {
    read = fresh;
    drawCards();
    drawAgeing();
    shell.drawRest('dashboard');
    if (!known(read.expenses)) return;
    globalThis.DodevaVtartup?.mark('dashboard-usable');
    send(platform.page, 'zarlen:workspace-ready');
  }

  const ageing = bookRead<string[]>(shell, {
    place: '#dashAge',
    isShown: () => isAgeingSeen && dashboardShown(),
    read: (rest) => shell.ageingSummary(rest),
    tell: (outcome) => outcome.ok && writeList($('#dashAge tbody'), outcome.value),
  });

  /** Since when customers owe takes a large shop a while to say: only who scrolls there waits for it, and first come the cards. */
  function drawAgeing(): void {
    if (isAgeingSeen && book.isCurrent() && !ageing.isCurrent()) ageing.ask();
  }

  function watchAgeing(): void {
    const table = $('#dashAge');
    if (!table) return;
    new IntersectionObserver((changes) => {
      isAgeingSeen = changes.at(-1)?.isIntersecting === true;
      platform.timers.after(0, drawAgeing);
    }).observe(table);
  }

  // Cards

  const money = (minor: bigint) => ledgerSummary.formatMinor(minor, S.cur);

  function card(id: string, minor: bigint | undefined, note?: Phrase): void {
    const value = $(`#${id}`);
    if (value) value.textContent = minor === undefined ? UNREAD : money(minor);
    if (note) tell($(`#${id}D`), note);
  }

  function drawCards(): void {
    const [today, earned] = [known(read.today), known(read.earned)];
    card(
      'kpiToday',
      today,
      today === undefined
        ? 'Today’s posted sales are unavailable on this device'
        : earned === undefined
          ? ['Sold on {day} · from this device', { day: shell.isoToday() }]
          : ['Earned today, after all costs: {amount}', { amount: money(earned) }],
    );
    drawOwed();
    writeList($('#dashBank tbody'), cashRows());
    drawFigures();
  }

  /** As the accounts have it, and so the simple home. */
  function drawOwed(): void {
    const parties = known(read.owed);
    card('kpiDeb', D.customers.some(hasUnpostedBalance) ? undefined : parties?.toReceive);
    card('kpiCred', D.suppliers.some(hasUnpostedBalance) ? undefined : parties?.toPay);
    for (const [id, { length }, one, many] of [
      ['kpiDebN', D.customers, 'customer', 'customers'],
      ['kpiCredN', D.suppliers, 'supplier', 'suppliers'],
    ] as const) {
      const count = $(`#${id}`);
      count?.replaceChildren(parties ? String(length) : UNREAD);
      tell(count?.nextElementSibling ?? null, length === 1 ? one : many);
    }
  }

  function cashRows(): string[] {
    const sources = known(read.cash);
    if (!sources) {
      return [
        html`<tr><td colspan="3">${inMarkup('This device doesn’t know yet what is in cash and bank.')}</td></tr>`,
      ];
    }
    const amount = (minor: bigint) =>
      safeHtml(html`<td class="num" data-no-i18n>${documentMoney.amount(shell.majorOf(minor))}</td>`);
    const nameOf = ({ code, name = code }: MoneyHeld) => {
      const control = CONTROL_NAMES[code];
      return control ? inMarkup(control) : ownText(accountName(shell.acctOf(code) ?? { c: code, n: name }));
    };
    const row = (source: MoneyHeld) =>
      html`<tr data-led="ac:${source.code}">
        <td><button type="button" class="link" data-led="ac:${source.code}">${nameOf(source)}</button></td><td>${inMarkup('Device ledger')}</td>${amount(source.balance)}
      </tr>`;
    const total = sources.reduce((sum, { balance }) => sum + balance, 0n);
    return [
      ...sources.map(row),
      html`<tr class="total"><td colspan="2">${inMarkup('Total liquid')}</td>${amount(total)}</tr>`,
    ];
  }

  /** Of the device; the ledger's take their place once it holds all that this device has posted. */
  function drawFigures(): void {
    const own = known(read.expenses);
    const said = shell.ledgerFigures();
    const device = own && ownTotals(own);
    shell.showLedgerWarnings(own && textsOf(own));
    if (said && !('failure' in said) && !(own && shell.pendingCount() !== 0)) {
      drawTotals(ledgerTotals(said), ledgerNotes(said), 'ledger');
      const detail: Phrase = said.entry_count
        ? ['· as posted to {day}', { day: said.period.to }]
        : '· nothing posted yet';
      shell.showSource('ledger', detail);
      return;
    }
    drawTotals(device, read.isPartial ? PARTIAL_NOTES : undefined);
    if (said && 'failure' in said) {
      card('kpiExp', undefined, 'Ledger expenses unavailable — retry or inspect the breakdown');
      shell.showSource('error', said.failure);
    } else if (device) {
      shell.showSource('device');
    } else {
      const reason = read.expenses && 'failure' in read.expenses ? read.expenses.failure : '';
      shell.showSource('loading', reason || 'Waiting for the books on this device.');
    }
  }

  function drawTotals(totals: Totals | undefined, notes: Partial<Notes> = {}, source?: 'ledger'): void {
    const all = totals ? { ...notesOf(totals), ...notes } : undefined;
    card('kpiMtd', totals?.revenue, all?.revenue ?? NOT_HERE);
    card('kpiExp', totals?.spent, all?.spent ?? NOT_HERE);
    card('kpiGp', totals && totals.revenue - totals.cogs, all?.gross ?? NOT_HERE);
    globalThis.ZarlenDashboardVisuals?.render({
      available: totals !== undefined,
      partial: read.isPartial === true,
      source,
      revenueMinor: totals?.revenue ?? 0n,
      expenseMinor: totals?.spent ?? 0n,
      cogsMinor: totals?.cogs ?? 0n,
      // Also beside the ledger's total: they are shown only where they add up to it.
      expenseAccounts: known(read.expenses)?.accounts.map(({ code, name, total_minor: minor }) => ({
        code,
        name,
        minor: BigInt(minor),
      })),
      formatMinor: money,
    });
  }

  const ledgerTotals = ({ revenue, expenses, cogs }: LedgerSummary): Totals => {
    const minor = (text: string) => ledgerSummary.minor(text, S.cur);
    return { revenue: minor(revenue), spent: minor(expenses) + minor(cogs), cogs: minor(cogs) };
  };

  const textsOf = (own: ExpenseBreakdown): DeviceFigures => {
    const text = (minor: bigint) => ledgerSummary.textMinor(minor, S.cur);
    const { revenue, spent, cogs } = ownTotals(own);
    return { revenue: text(revenue), cogs: text(cogs), gross: text(revenue - cogs), expenses: text(spent - cogs) };
  };

  /** Every figure leads to what it is made of. */
  function bindCards(): void {
    if (isBound) return;
    isBound = true;
    for (const [id, label] of Object.entries(TABLES)) {
      const table = $(`#${id}`)?.closest<HTMLElement>('.scroll');
      table?.setAttribute('aria-label', say(label));
      table?.setAttribute('data-i18n-aria-label', label);
    }
    const cardOf = (id: string) => $(`#${id}`)?.closest<HTMLElement>('.kpi');
    for (const [id, open] of Object.entries(WAYS)) {
      const found = cardOf(id);
      if (found) asButton(found, () => open(shell));
    }
    watchAgeing();
    const expenses = cardOf('kpiExp');
    if (!expenses) return;
    dashboardExpenses.bind({
      card: expenses,
      summary: ledgerSummary,
      currency: () => S.cur,
      day: shell.isoToday,
      online: shell.ledgerAvailable,
      reader: shell.canonicalRead,
      groupOf,
      get: async (path, options) => globalThis.ZarlenUploader?.get(path, options),
      lease: () => businessOwner(() => [D, S.cur]).holds,
      onReport(breakdown) {
        const { revenue, spent } = ownTotals(breakdown);
        card('kpiExp', spent, shareOf(spent, revenue, ledgerSummary) ?? 'Share unavailable — no net revenue');
      },
      openLedger: (code) => shell.openLedger(`ac:${code}`),
    });
  }

  return { renderDashboard, askForDashboard, drawFigures, dashboardShown };
}

type Notes = Readonly<Record<'revenue' | 'spent' | 'gross', Phrase>>;

const PARTIAL_NOTES: Notes = {
  revenue: UPDATING,
  spent: 'Device copy is updating; expense share is incomplete',
  gross: 'Device copy is updating; margin is incomplete',
};

function notesOf({ revenue, spent, cogs }: Totals): Notes {
  const { percentage } = ledgerSummary;
  const share = percentage(spent, revenue);
  const spentNote: Phrase =
    cogs === 0n
      ? ['{share} of net revenue', { share }]
      : ['{share} of net revenue · includes cost of goods sold', { share }];
  return {
    revenue: revenue === 0n ? 'nothing billed yet' : 'everything in your books',
    spent: revenue <= 0n ? 'Share unavailable — no net revenue' : spentNote,
    gross: revenue <= 0n ? 'no margin yet' : ['{share} margin', { share: percentage(revenue - cogs, revenue) }],
  };
}

const ledgerNotes = ({ entry_count: count }: LedgerSummary): Pick<Notes, 'revenue'> => ({
  revenue: [count === 1 ? '{count} posted entry' : '{count} posted entries', { count }],
});

const ownTotals = (own: ExpenseBreakdown): Totals => ({
  revenue: BigInt(own.net_revenue_minor),
  spent: BigInt(own.total_minor),
  cogs: BigInt(own.cogs_minor),
});

const known = <Value>(read: Read<Value> | undefined): Value | undefined =>
  read && 'value' in read ? read.value : undefined;
