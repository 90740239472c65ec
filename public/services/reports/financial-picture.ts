/*
 * Shows on the dashboard how much of the revenue was spent and which accounts the expenses went
 * to. Two functions that don't touch the page turn the values into a bar or rows, or into words
 * that say why there are none. The renderer then writes the results into elements found by their
 * ids. Every render starts from a full set of values, and null stands for no figures; it is also
 * drawn when the identity is released.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { html } from '../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { writeList } from '../../core/write-list.ts';
import type { Platform } from '../../platform/platform.ts';
import type { DashboardVisuals, ExpenseShare, FinancialPictureValues } from '../../shared/dashboard-visuals.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { accountNameMarkup } from '../ledger/account-name.ts';

/** How much of what was earned was spent. A bar is drawn only where the figures can be compared; otherwise the words say why not. */
export interface Comparison {
  /** How much of the bar is filled, in per cent. */
  readonly fill: number;
  /** What the bar says to whoever doesn't see it. */
  readonly bar: Phrase;
  readonly note: Phrase;
}

/** What was spent, by account, or why nobody can say. */
export type Breakdown = { readonly note: Phrase } | { readonly rows: readonly BreakdownRow[] };

interface BreakdownRow {
  /** Missing for the row that holds the rest. */
  readonly account?: ExpenseShare;
  /**
   * How many accounts the row for the rest gathers; set only where account is missing.
   */
  readonly others?: number;
  readonly minor: bigint;
  readonly share: number;
}

/**
 * Accounts with a row of their own. Of seven accounts, four are named and three share the last
 * row.
 */
const NAMED = 4;
const UNREAD = '—';

/** The share in whole per cent, never rounded up. */
const shareOf = (part: bigint, whole: bigint) => Number((part * 100n) / whole);

const UNCOMPARED: Comparison = {
  fill: 0,
  bar: 'This can’t be compared now',
  note: 'The books on this device can’t be read now.',
};

/**
 * The order of the cases matters: each one rules out figures that the share at the end couldn't be
 * worked out from or drawn with.
 */
export function comparisonOf(values: FinancialPictureValues | null): Comparison {
  if (values?.available !== true) return UNCOMPARED;
  const { revenueMinor: revenue, expenseMinor: spent, partial } = values;
  if (revenue === 0n && spent === 0n) {
    return {
      fill: 0,
      bar: 'Nothing sold and nothing spent yet',
      note: partial ? 'Still loading: there may be more.' : 'Nothing sold and nothing spent yet.',
    };
  }
  // Past this point revenue is above zero, so shareOf can't divide by zero, and the bar can't get
  // a negative width.
  if (revenue <= 0n || spent < 0n) {
    return {
      fill: 0,
      bar: 'This can’t be compared yet',
      note: 'This can’t be compared yet.',
    };
  }
  // Without this case, spending 300 of 200 would fill the bar to 150 per cent. Equal amounts go on
  // and give 100.
  if (spent > revenue) {
    return {
      fill: 100,
      bar: 'You spent more than you sold',
      note: 'You spent more than you sold.',
    };
  }
  const share = shareOf(spent, revenue);
  return {
    fill: share,
    bar: ['Of what you sold, about {share} percent went out again', { share }],
    note: ['Of what you sold, about {share}% went out again.', { share }],
  };
}

/**
 * Gives rows only if the accounts are there, none is negative and they add up exactly to the
 * total.
 */
export function breakdownOf(values: FinancialPictureValues | null): Breakdown {
  if (values?.available !== true) {
    return { note: 'The expenses can’t be shown now.' };
  }
  const { expenseMinor: spent, expenseAccounts: accounts, partial } = values;
  // Has to come before the rows, whose shares are divided by this total.
  if (spent === 0n) {
    return {
      note: partial ? 'Still loading: there may be more.' : 'No expenses recorded.',
    };
  }
  const isAdjusted = { note: 'Breakdown unavailable for negative or adjusting balances.' };
  if (spent < 0n) return isAdjusted;
  if (!accounts) return { note: 'Open Expenses for the breakdown by account.' };
  if (sum(accounts.map(({ minor }) => minor)) !== spent) {
    return {
      note: 'The breakdown by account does not match the total above, so it is not shown. Open Expenses to review.',
    };
  }
  // Accounts of 120 and −20 add up to 100 and pass the check above, but would get shares of 120
  // and −20 per cent.
  if (accounts.some(({ minor }) => minor < 0n)) return isAdjusted;
  // Largest first. The comparison gives 1, 0 or −1, because sort needs a number and not a bigint.
  // The filter has made a new array, so the caller's list keeps its order.
  const largest = accounts
    .filter(({ minor }) => minor > 0n)
    .sort((one, other) => Number(other.minor > one.minor) - Number(other.minor < one.minor));
  const rest = largest.slice(NAMED);
  const others = sum(rest.map(({ minor }) => minor));
  // Each share is cut down on its own, so the rows may add up to less than 100: three equal
  // accounts show 33 each.
  return {
    rows: [
      ...largest.slice(0, NAMED).map((account) => ({
        account,
        minor: account.minor,
        share: shareOf(account.minor, spent),
      })),
      ...(rest.length > 0 ? [{ others: rest.length, minor: others, share: shareOf(others, spent) }] : []),
    ],
  };
}

function rowMarkup({ account, others = 0, minor, share }: BreakdownRow, formatMinor: (minor: bigint) => string) {
  const rest: Phrase = [others === 1 ? '{count} other account' : '{count} other accounts', { count: others }];
  const name = account ? accountNameMarkup(account.code, account.name) : inMarkup(rest);
  // The words beside it say the same.
  return html`<li class="trend-row trend-row--named"><span>${name}</span>
    <span class="num" dir="ltr" data-no-i18n>${formatMinor(minor)} · ${share}%</span>
    <span class="trend-track" aria-hidden="true"><i style="width: ${share}%"></i></span></li>`;
}

export function createDashboardVisuals({ page }: Pick<Platform, 'page'>): DashboardVisuals {
  // Looked up at each drawing, so an element that was replaced since the last one is still found.
  const find = (id: string) => document.getElementById(id);

  function drawBreakdown(values: FinancialPictureValues | null): void {
    const breakdown = breakdownOf(values);
    const note = find('finvizBreakdownNote');
    if ('note' in breakdown) tell(note, breakdown.note);
    if (note) note.hidden = !('note' in breakdown);
    // Goes to writeList even when empty, so that rows of earlier values don't stay beside a note.
    const rows = 'rows' in breakdown && values ? breakdown.rows : [];
    writeList(
      find('finvizBars'),
      rows.map((row) => rowMarkup(row, values?.formatMinor ?? String)),
    );
  }

  function render(values: FinancialPictureValues | null): void {
    // Values marked as unavailable count as none, so their amounts are never formatted.
    const known = values?.available === true ? values : undefined;
    const device = 'Since you began · from this device';
    const ledger = 'Since you began · without what isn’t uploaded yet';
    const source = known?.source === 'ledger' ? ledger : device;
    tell(find('finvizSource'), known ? source : 'No figures now');
    find('finvizRevenue')?.replaceChildren(known?.formatMinor(known.revenueMinor) ?? UNREAD);
    find('finvizExpense')?.replaceChildren(known?.formatMinor(known.expenseMinor) ?? UNREAD);
    const { fill, bar, note } = comparisonOf(values);
    find('finvizTrack')?.setAttribute('aria-label', say(bar));
    find('finvizFill')?.style.setProperty('width', `${fill}%`);
    tell(find('finvizNote'), note);
    drawBreakdown(values);
  }

  // Takes the figures off the screen, so that they don't outlast the identity they were shown for.
  onRelease(page, 'identity', () => render(null));
  return { render };
}

export const installDashboardVisuals = (platform: Platform) =>
  publish('ZarlenDashboardVisuals', createDashboardVisuals(platform));
