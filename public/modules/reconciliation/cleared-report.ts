/*
 * Draws a report of cleared and outstanding bank lines for one currency and a span of days. Each
 * draw reads the accounts, then the register of every account in that currency that isn't of type
 * cash, and builds the whole report off the page before swapping it in. The filter form inside the
 * report changes the shared scope and starts the next draw. A running number lets a later draw
 * overtake an earlier one, whose result is then dropped.
 */
import { filterBar } from '../../components/filters.ts';
import { keyFigure } from '../../components/key-figures.ts';
import type { Place } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { element } from '../../core/element.ts';
import { sayNote } from '../../core/entry-note.ts';
import { focusAgain } from '../../core/keep-focus.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../core/phrases.ts';
import { sumsLine } from '../../core/sums-line.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import { type BankAccount, type RegisterRow, readBanks, readRegister } from '../../services/bank-account-contract.ts';
import { bankDifference, registerTotals } from '../../services/bank-reconciliation-values.ts';
import { plainMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { statementReference } from '../../services/papers/party-statement.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** A line of a register that knows its account. */
interface BankLine extends RegisterRow {
  readonly id: string;
  readonly bank: string;
}

interface Scope {
  readonly currency: string;
  readonly from: string;
  readonly to: string;
}

/**
 * What has cleared and what the banks still have to show, over all accounts of a currency. Gives what draws it anew, and whether
 * it stands there whole.
 */
export function renderClearedVsOutstandingReport(page: Place, host: HTMLElement) {
  const today = fiscalToday();
  // Starts at the first of the current month: the first seven characters of today are year and
  // month, and `-01` completes the day.
  let scope: Scope = { currency: summaryCurrency() ?? '', from: `${today.slice(0, 7)}-01`, to: today };
  // Number of the latest draw. A draw whose own number is lower has been overtaken.
  let newest = 0;
  // The scope that stands drawn in full, or undefined while a draw runs and after one has failed.
  let shown: object | undefined;

  async function draw(): Promise<void> {
    newest += 1;
    const own = newest;
    // Kept apart because the filters may replace `scope` while this draw still waits for an
    // answer.
    const asked = scope;
    // Asked again after waiting, since by then a newer draw may have begun, the host may have left
    // the document or the page may no longer be active.
    const isWanted = () => own === newest && host.isConnected && page.active();
    shown = undefined;
    // Only an empty host shows the loading text; on a later draw the old report stays until the
    // new one is ready.
    if (!host.hasChildNodes()) tell(host, 'Loading…');
    try {
      const banks = readBanks(await page.get('/bank-accounts')).filter(({ type }) => type !== 'cash');
      const lines: BankLine[] = [];
      // Accounts are read one after another, so an overtaken draw stops before its next request.
      for (const bank of banks.filter(({ currency }) => currency === asked.currency)) {
        if (!isWanted()) return;
        lines.push(...(await linesOf(page, bank, asked)));
      }
      if (!isWanted()) return;
      const next = element('div', {});
      // The currency choices come from all the accounts kept above, not just those of the chosen
      // currency, or the person could not switch to another.
      drawReport(next, lines, asked, [...new Set(banks.map(({ currency }) => currency))].sort());
      // Focus must be read before the old nodes move out, because an element taken from the
      // document loses it.
      const { activeElement: focused } = document;
      const isHere = host.contains(focused);
      const before = element('div', {});
      before.append(...host.childNodes);
      host.append(...next.childNodes);
      if (focused && isHere) focusAgain(focused, before, host);
      // Each draw brings a new form, so it needs its listeners again; those of the old form go
      // with its nodes.
      serveFilters(part<HTMLFormElement>(host, 'form'));
      shown = asked;
    } catch (error) {
      // A failure of an overtaken draw must not wipe out what the newer one shows.
      if (!isWanted()) return;
      host.innerHTML = ui.empty({
        icon: 'alert',
        title: say('The report can’t be shown'),
        hint: say(reasonOf(error) || 'The report can’t be shown'),
      });
    }
  }

  /** A day is complete only when the person says so. */
  function serveFilters(form: HTMLFormElement): void {
    const ask = () => {
      const typed = new FormData(form);
      const from = String(typed.get('from'));
      const to = String(typed.get('to'));
      const now = fiscalToday();
      // A cleared date falls back to its default: the first of this month for the start, today for
      // the end.
      scope = { currency: String(typed.get('currency')), from: from || `${now.slice(0, 7)}-01`, to: to || now };
      void draw();
    };
    form.addEventListener('submit', (event) => {
      // Without this the browser would send the form itself and load a page anew.
      event.preventDefault();
      ask();
    });
    // A chosen currency is complete at once, so it needs no button. It also takes along the dates
    // as they stand in the form.
    part(form, 'select').addEventListener('change', ask);
  }

  return { draw, shown: () => shown };
}

async function linesOf(page: Place, bank: BankAccount, { from, to }: Scope): Promise<BankLine[]> {
  // The id is encoded so that a slash or question mark in it can't alter the path.
  const path = `/bank-accounts/${encodeURIComponent(bank.id)}/register?from=${from}&to=${to}`;
  const { rows } = readRegister(await page.get(path), bank);
  // The account's name goes onto each line because lines of several accounts share one table.
  return rows.map((row) => ({ ...row, id: row.line_id, bank: bank.name }));
}

function drawReport(
  host: HTMLElement,
  lines: readonly BankLine[],
  { currency, from, to }: Scope,
  currencies: string[],
) {
  // Compares in whole minor units as a bigint, so no rounding of fractions can tip the test. A
  // line with zero on both sides is neither an inflow nor an outflow.
  const moves = (side: 'in' | 'out') => (row: BankLine) =>
    plainMinor(row[side], currency, 'Bank money must be exact decimal text') > 0n;
  const cleared = lines.filter((row) => row.cleared);
  const outstanding = lines.filter((row) => !row.cleared);
  const cheques = outstanding.filter(moves('out'));
  const deposits = outstanding.filter(moves('in'));
  const done = registerTotals(cleared, currency);
  // Takes one side from each group, so a line with money on both sides adds its outflow to the
  // cheques and its inflow to the deposits.
  const pending = { out: registerTotals(cheques, currency).out, in: registerTotals(deposits, currency).in };
  const variance = bankDifference(pending.in, pending.out, currency);
  // Looks for any digit other than zero, whatever the sign or number of decimals: 0.00 is
  // balanced, -60.00 is not.
  const isBalanced = !/[1-9]/.test(variance);
  const money = (amount: string) => fmt.money(amount, currency);

  const tile = (title: string, amount: string, detail: Phrase, tone = '') =>
    keyFigure(title, safeHtml(html`<span class="${tone}" data-no-i18n>${money(amount)}</span>`), { detail });
  // Gives the phrase with its count as a pair, so the wording can be translated before the number
  // is put in: 1 takes the singular, 0 and 2 the plural.
  const counted = (one: string, many: string, count: number) => [count === 1 ? one : many, { count }] as const;
  const tiles = [
    tile('Pending Variance', variance, isBalanced ? 'Balanced' : 'Discrepancy', isBalanced ? 'bank-in' : 'bank-out'),
    tile(
      'Cleared Receipts',
      done.in,
      counted('{count} cleared inflow', '{count} cleared inflows', cleared.filter(moves('in')).length),
      'bank-in',
    ),
    tile(
      'Cleared Payments',
      done.out,
      counted('{count} cleared outflow', '{count} cleared outflows', cleared.filter(moves('out')).length),
    ),
    tile(
      'Pending Cheques (Outflows)',
      pending.out,
      counted('{count} uncleared cheque', '{count} uncleared cheques', cheques.length),
      'bank-out',
    ),
    tile(
      'Outstanding Deposits (Inflows)',
      pending.in,
      counted('{count} deposit in transit', '{count} deposits in transit', deposits.length),
      'bank-in',
    ),
  ];
  // Leaves an empty place named by `data-part`, which `show` fills once the markup stands in the
  // host.
  const section = (name: string, title: string, count: number, amount: string, word: string) =>
    html`<section class="card">
      <h3>${inMarkup(title)} (${count}) ${badgeOf(money(amount), word)}</h3>
      <div data-part="${name}"></div>
    </section>`;
  host.innerHTML = html`${safeHtml(
    filterBar(
      html`<label>${inMarkup('Currency')} <select name="currency" aria-label="Currency">${safeHtml(currencyOptions(currencies, currency))}</select></label>`,
      html`<label>${inMarkup('From Date')} <input type="date" name="from" aria-label="From Date" value="${from}"></label>`,
      html`<label>${inMarkup('To Date')} <input type="date" name="to" aria-label="To Date" value="${to}"></label>`,
      html`<button type="submit" class="btn">${inMarkup('Apply Filter')}</button>`,
    ),
  )}
    ${sumsLine(tiles)}
    ${safeHtml(
      section(
        'cleared',
        'Cleared Statement Postings',
        cleared.length,
        bankDifference(done.in, done.out, currency),
        'Net',
      ) +
        section('outstanding', 'Outstanding Ledger Entries', deposits.length + cheques.length, variance, 'Net') +
        section('cheques', 'Pending Cheques & Un-cleared Outflows', cheques.length, pending.out, 'Total') +
        section('deposits', 'Outstanding Deposits & Inflows in Transit', deposits.length, pending.in, 'Total'),
    )}`;

  // Must run after the host's markup is set, since it looks up the places made by `section`.
  const show = (name: string, table: ReturnType<typeof tableOf>, rows: readonly BankLine[], empty: string) => {
    const place = part(host, `[data-part="${name}"]`);
    if (rows.length > 0) table.draw(place, { rows });
    else tell(place, empty);
  };
  // Built from the two groups rather than from `outstanding`, so the rows agree with the count in
  // the heading, and lines without money are left out.
  const both = [...deposits, ...cheques];
  const amounts = { money, inTitle: 'In', outTitle: 'Out' };
  show('cleared', tableOf('Cleared Statement Postings', amounts), cleared, 'No cleared items in selected date range.');
  show(
    'outstanding',
    tableOf('Outstanding Ledger Entries', { money, inTitle: 'In (Transit)', outTitle: 'Out (Cheque)' }),
    both,
    // Older ones may lie before the first day.
    'All ledger items in the selected dates are cleared.',
  );
  show('cheques', waitingTable('out', money), cheques, 'No pending cheques found in date range.');
  show('deposits', waitingTable('in', money), deposits, 'No outstanding deposits found in date range.');
}

const badgeOf = (amount: string, word: string) =>
  safeHtml(html`<span class="badge badge--plain">${ownText(amount)} ${inMarkup(word)}</span>`);

/**
 * The chosen currency is added even if no account has it; otherwise the select would show, and
 * next send, a different one. With accounts in EUR and USD and GBP chosen, there are three
 * options.
 */
const currencyOptions = (currencies: readonly string[], chosen: string) =>
  [...new Set([...currencies, chosen])]
    .map((code) => html`<option data-no-i18n ${safeHtml(code === chosen ? 'selected' : '')}>${code}</option>`)
    .join('');

/**
 * What differs between the two tables with both sides: the titles, and a formatter already bound
 * to the report's currency.
 */
interface Sides {
  readonly money: (amount: string) => string;
  readonly inTitle: string;
  readonly outTitle: string;
}

/** An empty side stays empty, or nobody sees at once which way the money went. */
const sideOf = (amount: string, money: Sides['money']) => (/[1-9]/.test(amount) ? money(amount) : '');

/** What moved the money: its number, and below it what it was for. */
const sourceOf = ({ ref, memo }: BankLine, nameless = '') =>
  safeHtml(
    html`${ref ? ownText(statementReference(ref)) : inMarkup(nameless)}<div class="cell-below">${ownText(sayNote(memo))}</div>`,
  );

/**
 * Both money columns go through `sideOf`, so a line of 0.00 in and 40.00 out shows a figure only
 * under the out title.
 */
const tableOf = (label: string, { money, inTitle, outTitle }: Sides) =>
  recordTable<BankLine>(label, [
    { title: 'Date', cell: ({ entry_date }) => dateMarkup(entry_date) },
    { title: 'Account', cell: ({ bank }) => bank },
    { title: 'Ref / Memo', cell: (row) => sourceOf(row) },
    { title: inTitle, cell: (row) => sideOf(row.in, money), isFigure: true },
    { title: outTitle, cell: (row) => sideOf(row.out, money), isFigure: true },
  ]);

/**
 * Table for one direction of uncleared money. Its rows were picked for a positive amount on
 * `side`, so the figure is shown without the empty-side test.
 */
function waitingTable(side: 'in' | 'out', money: Sides['money']) {
  // The first word stands in for a missing reference; the second is both the table's label and the
  // badge on each row.
  const [nameless, state] = side === 'out' ? ['Cheque/Payment', 'Pending Clear'] : ['Deposit', 'In Transit'];
  return recordTable<BankLine>(state, [
    { title: 'Date', cell: ({ entry_date }) => dateMarkup(entry_date) },
    { title: 'Account', cell: ({ bank }) => bank },
    { title: 'Ref / Memo', cell: (row) => sourceOf(row, nameless) },
    { title: 'Amount', cell: (row) => money(row[side]), isFigure: true },
    { title: 'Status', cell: () => badge(state, 'warn') },
  ]);
}
