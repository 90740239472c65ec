/*
 * Fills the money cards of the dashboard and its table of cash and bank, whose elements are
 * already on the page. The device's figures arrive as reads that may have failed, and an amount
 * that is missing shows a dash on its card, not a zero. Amounts stay bigint in minor units until
 * they become text. A full drawing ends in drawTotals, which can also run alone and there chooses
 * between the device's totals and those of the ledger.
 */
import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { UPDATING } from '../../../services/book/whole-book.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { type LedgerSummary, ledgerSummary } from '../../../services/ledger-summary-contract.ts';
import { hasUnpostedBalance } from '../../../services/parties/ageing.ts';
import { costsWait } from '../../../services/reports/costs-waiting.ts';
import { shareOf } from '../../../services/reports/expense-sheet.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { ExpenseBreakdown } from '../../../shared/expense-breakdown.ts';
import type { Shell } from '../context.ts';
import type { MoneyHeld } from '../daily/home-figures.ts';
import { type Figures, known } from './dashboard-figures.ts';
import type { DeviceFigures } from './ledger-warnings.ts';

/** The cards of the dashboard, and its table of cash and bank. */
export interface DashboardCards {
  draw(read: Figures): void;
  /** Draws the figures of all time, from what the device and the ledger have said. */
  drawTotals(read: Figures): void;
  /**
   * Rewrites the expense card alone; the next drawing of the totals replaces it.
   */
  drawSpent(breakdown: ExpenseBreakdown): void;
}

/** The totals of all time, whoever said them. The cost of sales is part of what was spent. */
interface Totals {
  /**
   * Kept in minor units, like the other two, so that sums and differences are exact.
   */
  readonly revenue: bigint;
  readonly spent: bigint;
  readonly cogs: bigint;
}

const UNREAD = '—';
const UNCOSTED = 'The cost of some goods isn’t known yet';
const UNCOSTED_TODAY = 'Earned today: {amount}. The cost of some goods isn’t known yet';
const NOT_HERE = 'Not available on this device yet';
/**
 * The two control accounts have fixed phrases here; the other accounts go by their own names.
 */
const CONTROL_NAMES: Readonly<Record<string, string>> = {
  [AccountCode.Cash]: 'Cash control',
  [AccountCode.Bank]: 'Bank control',
};

export function dashboardCards(shell: Shell): DashboardCards {
  const { $, D, S } = shell;
  // Reads the currency at each call, so a change of business needs no new cards.
  const money = (minor: bigint) => ledgerSummary.formatMinor(minor, S.cur);

  // The note of a card is the element with the same id and a D behind it, as kpiToday and
  // kpiTodayD. Without a note the old text stays.
  function card(id: string, minor: bigint | undefined, note?: Phrase): void {
    const value = $(`#${id}`);
    if (value) value.textContent = minor === undefined ? UNREAD : money(minor);
    if (note) tell($(`#${id}D`), note);
  }

  function draw(read: Figures): void {
    // Sales and earnings are separate reads. If earnings failed, the card still shows what was
    // sold; the note speaks of unknown costs if goods sold today lack one or costs are still
    // awaited.
    const [today, earned] = [known(read.today), known(read.earned)];
    card(
      'kpiToday',
      today,
      today === undefined
        ? 'Today’s posted sales are unavailable on this device'
        : earned === undefined
          ? ['Sold on {day} · from this device', { day: shell.isoToday() }]
          : [
              known(read.uncosted)?.today || costsWait() ? UNCOSTED_TODAY : 'Earned today, after all costs: {amount}',
              { amount: money(earned) },
            ],
    );
    drawOwed(read);
    writeList($('#dashBank tbody'), cashRows(read));
    drawTotals(read);
  }

  /** What is owed, as the accounts have it, and so the simple home. */
  function drawOwed(read: Figures): void {
    const parties = known(read.owed);
    // Right behind the PIN the people of a large shop aren't read yet, and nothing is said of them without these figures.
    const [customers, suppliers] = parties ? [D.customers, D.suppliers] : [[], []];
    // A single party for whom hasUnpostedBalance is true withholds the whole sum, so the card
    // shows a dash and not the posted part.
    card('kpiDeb', customers.some(hasUnpostedBalance) ? undefined : parties?.toReceive);
    card('kpiCred', suppliers.some(hasUnpostedBalance) ? undefined : parties?.toPay);
    for (const [id, { length }, one, many] of [
      ['kpiDebN', customers, 'customer in all', 'customers in all'],
      ['kpiCredN', suppliers, 'supplier in all', 'suppliers in all'],
    ] as const) {
      // The word behind the number is its next sibling. Exactly one takes the singular; none, or a
      // count not read yet, takes the plural.
      const count = $(`#${id}`);
      count?.replaceChildren(parties ? String(length) : UNREAD);
      tell(count?.nextElementSibling ?? null, length === 1 ? one : many);
    }
  }

  function cashRows(read: Figures): string[] {
    const sources = known(read.cash);
    // A failed read gives a sentence in place of the table. An empty list is an answer and gives a
    // total of zero.
    if (!sources) {
      return [
        html`<tr><td colspan="3">${inMarkup('This device doesn’t know yet what is in cash and bank.')}</td></tr>`,
      ];
    }
    const amount = (minor: bigint) =>
      safeHtml(html`<td class="num" data-no-i18n>${documentMoney.amount(shell.majorOf(minor))}</td>`);
    // Falls back step by step: the control phrase, then the account in the books, then the name
    // that came with the balance, and last the code.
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

  /** Draws the figures of the device. Those of the ledger take their place once it holds all that this device has posted. */
  function drawTotals(read: Figures): void {
    const own = known(read.expenses);
    const said = shell.ledgerFigures();
    const device = own && ownTotals(own);
    // Told before a source is chosen, so it doesn't depend on whose totals end up on the cards.
    shell.showLedgerWarnings(own && textsOf(own, S.cur));
    // The ledger wins once it has answered without failure and nothing of this device is pending.
    // If the device's own expenses couldn't be read, the ledger's totals are shown even with
    // something pending, as there is nothing else to show.
    if (said && !('failure' in said) && !(own && shell.pendingCount() !== 0)) {
      showTotals(read, ledgerTotals(said, S.cur), ledgerNotes(said), 'ledger');
      const detail: Phrase = said.entry_count
        ? ['· as posted to {day}', { day: said.period.to }]
        : '· nothing posted yet';
      shell.showSource('ledger', detail);
      return;
    }
    showTotals(read, device, read.isPartial ? PARTIAL_NOTES : undefined);
    if (said && 'failure' in said) {
      // Has to follow showTotals, which would otherwise write the device's expenses over it. The
      // other cards keep the device's figures.
      card('kpiExp', undefined, 'Ledger expenses unavailable — retry or inspect the breakdown');
      shell.showSource('error', said.failure);
    } else if (device) {
      shell.showSource('device');
    } else {
      const reason = read.expenses && 'failure' in read.expenses ? read.expenses.failure : '';
      shell.showSource('loading', reason || 'Waiting for the books on this device.');
    }
  }

  function showTotals(read: Figures, totals: Totals | undefined, notes: Partial<Notes> = {}, source?: 'ledger'): void {
    // Goods without a known cost make the margin unreliable, so this note takes its place.
    const uncosted = known(read.uncosted)?.all || costsWait() ? { gross: UNCOSTED } : {};
    // Later notes win: the computed ones come first, then the one on costs, then those of the
    // caller. While the device's copy is partial, its margin note therefore replaces both others.
    const all = totals ? { ...notesOf(totals), ...uncosted, ...notes } : undefined;
    card('kpiMtd', totals?.revenue, all?.revenue ?? NOT_HERE);
    card('kpiExp', totals?.spent, all?.spent ?? NOT_HERE);
    // Gross profit is taken here and not stored: revenue of 200,000 less 100,000 for goods gives
    // 100,000.
    card('kpiGp', totals && totals.revenue - totals.cogs, all?.gross ?? NOT_HERE);
    // Missing totals are passed as zeros, so available has to tell them apart from books that are
    // really at zero.
    globalThis.ZarlenDashboardVisuals?.render({
      available: totals !== undefined,
      partial: read.isPartial === true,
      source,
      revenueMinor: totals?.revenue ?? 0n,
      expenseMinor: totals?.spent ?? 0n,
      cogsMinor: totals?.cogs ?? 0n,
      // From the device, even if the total is the ledger's: they are shown only where they add up to it.
      expenseAccounts: known(read.expenses)?.accounts.map(({ code, name, total_minor: minor }) => ({
        code,
        name,
        minor: BigInt(minor),
      })),
      formatMinor: money,
    });
  }

  return {
    draw,
    drawTotals,
    // Works on the breakdown it is handed, without looking at the figures of the last drawing.
    // Where shareOf gives no share, the note says so.
    drawSpent(breakdown) {
      const { revenue, spent } = ownTotals(breakdown);
      card('kpiExp', spent, shareOf(spent, revenue, ledgerSummary) ?? 'Share unavailable — no net revenue');
    },
  };
}

type Notes = Readonly<Record<'revenue' | 'spent' | 'gross', Phrase>>;

const PARTIAL_NOTES: Notes = {
  revenue: UPDATING,
  spent: 'Device copy is updating; expense share is incomplete',
  gross: 'Device copy is updating; margin is incomplete',
};

/**
 * With revenue 200,000, spent 150,000 and cost of sales 100,000, the share is 150,000 of 200,000
 * and the margin 100,000 of 200,000. At zero or negative revenue neither means anything, and words
 * stand in their place.
 */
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

/**
 * Replaces the revenue note alone; the notes on share and margin are still computed from the
 * ledger's totals.
 */
const ledgerNotes = ({ entry_count: count }: LedgerSummary): Pick<Notes, 'revenue'> => ({
  revenue: [count === 1 ? '{count} posted entry' : '{count} posted entries', { count }],
});

/**
 * The device's total already contains the cost of sales, so nothing is added here, unlike in
 * ledgerTotals.
 */
const ownTotals = (own: ExpenseBreakdown): Totals => ({
  revenue: BigInt(own.net_revenue_minor),
  spent: BigInt(own.total_minor),
  cogs: BigInt(own.cogs_minor),
});

/**
 * The ledger states expenses and cost of sales apart. Expenses of 50,000 and cost of sales of
 * 100,000 become 150,000 spent, which matches the device's way of counting.
 */
function ledgerTotals({ revenue, expenses, cogs }: LedgerSummary, currency: string): Totals {
  const minor = (text: string) => ledgerSummary.minor(text, currency);
  return { revenue: minor(revenue), spent: minor(expenses) + minor(cogs), cogs: minor(cogs) };
}

/**
 * Takes the total apart again into the ledger's terms: 150,000 spent with 100,000 cost of sales
 * gives expenses of 50,000. Without the subtraction the cost of sales would count twice beside its
 * own figure.
 */
function textsOf(own: ExpenseBreakdown, currency: string): DeviceFigures {
  const text = (minor: bigint) => ledgerSummary.textMinor(minor, currency);
  const { revenue, spent, cogs } = ownTotals(own);
  return { revenue: text(revenue), cogs: text(cogs), gross: text(revenue - cogs), expenses: text(spent - cogs) };
}
