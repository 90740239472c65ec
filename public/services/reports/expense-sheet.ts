/*
 * Makes the expenses card a button that opens a sheet with the all-time totals, the accounts
 * behind them and the entries of a chosen account. Figures come from the server's ledger when
 * online and otherwise from the device book, and both go through the same reading before they are
 * drawn. The open sheet keeps the breakdown, the selected account, its lines and the page cursor
 * in shared variables, so loads take turns. Once the sheet is closed or the lease has ended, late
 * answers are dropped.
 */
import { asButton } from '../../core/as-button.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { sayNote } from '../../core/entry-note.ts';
import { icons } from '../../core/icons.ts';
import { writeRows } from '../../core/long-list.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { createModal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import type { ExpenseAccount, ExpenseBreakdown } from '../../shared/expense-breakdown.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { turns } from '../../shared/turns.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { isText, refuse } from '../answers/answer-reading.ts';
import { accountName } from '../ledger/account-name.ts';
import type { LedgerSummaryContract } from '../ledger-summary-contract.ts';
import type { DashboardExpenses } from './dashboard-expenses.ts';

/** What the card of all expenses, and the sheet that it opens, take from the shell. */
export interface ExpenseCard {
  readonly card: HTMLElement;
  readonly summary: Pick<LedgerSummaryContract, 'formatMinor' | 'percentage'>;
  currency(): string;
  /** The business's day. */
  day(): string;
  /** Whether the server's ledger can be read. */
  online(): boolean;
  /** Reads the device book; fails while there is none. */
  reader(): Pick<CanonicalReader, 'financialReport' | 'accountLedgerByCode'>;
  /** The group under which the chart has an account, by its code. */
  groupOf?(code: string): unknown;
  get: Uploader['get'];
  /** A check that holds as long as the book and the sign-in of this moment. */
  lease(): () => boolean;
  /** Is given every breakdown that the person sees. */
  onReport?(breakdown: ExpenseBreakdown): void;
  /** Leads from an account to its ledger. */
  openLedger(code: string): void;
}

/**
 * What local makes of the device book has the form that read takes, so the sheet treats it like an
 * answer of the server.
 */
type Figures = Pick<DashboardExpenses, 'read' | 'local'>;

const PAGE_SIZE = 50;
/**
 * The most entries that a reread from the start asks for. With 50 loaded it asks for 100, with 300
 * loaded only for 200; the rest comes back page by page.
 */
const MOST_AT_ONCE = 200;

const TOTALS = [
  ['Total expenses', 'total_minor'],
  ['Cost of sales', 'cogs_minor'],
  ['Operating expenses', 'operating_minor'],
  ['Other expenses', 'other_minor'],
  ['Net revenue', 'net_revenue_minor'],
  ['Gross profit (revenue less COGS)', 'gross_profit_minor'],
  ['Other income', 'other_income_minor'],
  ['Net profit (revenue and other income less total expenses)', 'net_profit_minor'],
] as const;

/** The share of the expenses in what was earned. */
export const shareOf = (
  spent: bigint,
  revenue: bigint,
  { percentage }: Pick<LedgerSummaryContract, 'percentage'>,
): Phrase | undefined =>
  revenue <= 0n ? undefined : ['{share} of net revenue', { share: percentage(spent, revenue) }];

/**
 * Binds a card once: the mark in its dataset makes a repeated call do nothing, so one press can't
 * open two sheets. A card outside the root stays unmarked, and a later call can still bind it.
 */
export function bindExpenseCard(needs: ExpenseCard, expenses: Figures): void {
  const { card } = needs;
  if (!card.closest('#zarlenRoot') || card.dataset.expenseBreakdownBound) return;
  card.dataset.expenseBreakdownBound = 'true';
  asButton(card, () => openExpenses(needs, expenses));
}

/** A line of an account, from the server or from the device's book. */
interface Posting {
  readonly date: unknown;
  /**
   * Lines of the server are copied in as they come, so wordsOf looks whether this is text only
   * when the row is drawn.
   */
  readonly reference: unknown;
  readonly memo: unknown;
  readonly source: unknown;
  readonly debit: bigint;
  readonly credit: bigint;
}

function openExpenses(needs: ExpenseCard, { read, local }: Figures): void {
  // Taken at opening and not at each request, so that a change of book or sign-in makes this sheet
  // inactive for good.
  const isOwned = needs.lease();
  // Closing the sheet aborts this, which cancels requests under way and turns isActive false.
  const asked = new AbortController();
  const { el, close } = createModal(sheetMarkup(), { onClose: () => asked.abort() });
  const find = <Found extends HTMLElement = HTMLElement>(name: string) => part<Found>(el, `[data-part="${name}"]`);
  const [scope, status, totals] = [find('scope'), find('status'), find('totals')];
  const [accounts, postings] = [find('accounts'), find('postings')];
  const [more, again] = [find<HTMLButtonElement>('more'), find<HTMLButtonElement>('again')];

  const inTurn = turns();
  // Pages of postings are asked for at the day and revision of this breakdown, so it must be the
  // one on the screen.
  let shown: ExpenseBreakdown | undefined;
  let selected: ExpenseAccount | undefined;
  let lines: readonly Posting[] = [];
  // Where the next page begins. Null before the first page, after the last one, and throughout for
  // the device book.
  let cursor: string | null = null;

  // To be asked again after every wait, because the sheet may have been closed or the lease lost
  // meanwhile.
  const isActive = () => !asked.signal.aborted && isOwned();
  const amount = (minor: string | bigint) =>
    safeHtml(html`<span dir="ltr" data-no-i18n>${needs.summary.formatMinor(BigInt(minor), needs.currency())}</span>`);
  const ask = (query: Record<string, string>) =>
    needs.get(`/reports/expense-breakdown?${new URLSearchParams(query)}`, { signal: asked.signal });

  /** One after the other; what fails is said behind the words for it. */
  const work = (begun: Phrase, failed: Phrase, steps: () => Promise<Phrase | undefined>): Promise<void> =>
    inTurn(async () => {
      // The sheet may have been closed while this work waited for its turn.
      if (!isActive()) return;
      tell(status, begun);
      try {
        const done = await steps();
        if (done && isActive()) tell(status, done);
      } catch (error) {
        // Closing the sheet makes the running request fail too; this check keeps that quiet.
        if (isActive()) tell(status, failed, reasonOf(error));
      }
    });

  // These go together: a cursor left from one account would make readPage begin in the middle of
  // another.
  function clearPostings(): void {
    selected = undefined;
    cursor = null;
    lines = [];
    more.hidden = true;
    postings.replaceChildren();
  }

  const refresh = () => {
    // Asked once, so that the words on the screen and the source that is read agree even if the
    // connection changes meanwhile.
    const isOnline = needs.online();
    const begun = isOnline ? 'Loading posted expense accounts…' : 'Reading the books on this device…';
    return work(begun, 'Expense breakdown unavailable.', async () => {
      totals.replaceChildren();
      accounts.replaceChildren();
      clearPostings();
      const answer = isOnline
        ? await ask({ as_of: needs.day() })
        : local(needs.reader(), needs.currency(), needs.day(), needs.groupOf);
      // Figures of a former book must not reach draw, which also hands them to onReport.
      if (!isActive()) return undefined;
      draw(read(answer, needs.currency()));
      return isOnline ? 'Without what isn’t uploaded yet.' : 'From this device. Sync to see the newest figures.';
    });
  };

  // Replaces the scope, the totals and the accounts, but leaves the postings alone, because
  // readPage calls it too when a page brings newer figures.
  function draw(breakdown: ExpenseBreakdown): void {
    shown = breakdown;
    const source = breakdown.source === 'ledger' ? 'Server ledger' : 'From this device, with what isn’t uploaded yet';
    scope.innerHTML = html`${inMarkup(source)} · ${inMarkup('all history through')} ${dateMarkup(breakdown.as_of)}`;
    const share = shareOf(BigInt(breakdown.total_minor), BigInt(breakdown.net_revenue_minor), needs.summary);
    // Other income is the only line left out at zero. Amounts are whole minor units as text, hence
    // the comparison with '0'.
    totals.innerHTML = [
      ...TOTALS.filter(([, field]) => field !== 'other_income_minor' || breakdown[field] !== '0').map(
        ([label, field]) => html`<div><dt>${inMarkup(label)}</dt><dd>${amount(breakdown[field])}</dd></div>`,
      ),
      html`<div><dt>${inMarkup(share ?? 'Nothing sold yet')}</dt></div>`,
    ].join('');
    needs.onReport?.(breakdown);
    accounts.innerHTML =
      breakdown.accounts.length === 0
        ? html`<p class="note">${inMarkup('No expenses yet.')}</p>`
        : html`<h3>${inMarkup('Tap one to see its entries')}</h3>
          ${safeHtml(breakdown.accounts.map(accountMarkup).join(''))}`;
  }

  const nameOf = ({ code, name }: ExpenseAccount) => accountName({ c: code, n: name });
  // The button carries the account's position, not its code. The click looks it up in shown, so
  // the list has to be redrawn whenever shown is replaced.
  const accountMarkup = (account: ExpenseAccount, at: number) =>
    html`<button type="button" class="btn expense-account" data-account="${at}">
      <span>${ownText(`${account.code} · ${nameOf(account)}`)}</span><b>${amount(account.total_minor)}</b>
    </button>`;

  // With isMore it goes on from the cursor, otherwise it starts afresh. A breakdown of the ledger
  // is read in pages, one from the device all at once.
  function load(account: ExpenseAccount, isMore: boolean): Promise<void> {
    return work(['Loading {name} postings…', { name: nameOf(account) }], 'Postings unavailable.', async () => {
      // Cleared within the turn and not at the click, so that a load still running for another
      // account can't put its lines back afterwards.
      if (!isMore) clearPostings();
      selected = account;
      // Stays hidden if the read fails; tapping the account again starts over.
      more.hidden = true;
      if (shown?.source === 'ledger') {
        if (!(await readPage(account))) return undefined;
      } else {
        lines = ownPostings(account);
      }
      // Not the account that was passed in: readPage may have put one with a newer total in its
      // place.
      drawPostings(selected);
      more.hidden = cursor === null;
      return cursor === null
        ? 'All postings for the selected account are shown.'
        : 'There are more entries than shown here.';
    });
  }

  /** Reads the next entries of an account. False when nobody waits for them any more. */
  async function readPage(account: ExpenseAccount, size = PAGE_SIZE): Promise<boolean> {
    const { id } = account;
    const { as_of, revision } = shown as ExpenseBreakdown & { revision?: unknown };
    const query = { as_of, account_id: id, expected_revision: String(revision), limit: String(size) };
    // Without a cursor nothing is spread in, and the page begins at the first entry.
    const answer = await ask({ ...query, ...(cursor !== null && { after: cursor }) });
    if (!isActive()) return false;
    // The answer holds a whole breakdown beside its entries, so newer figures can be drawn without
    // asking again.
    const page = read(answer, needs.currency()) as ExpenseBreakdown & Record<string, unknown>;
    const isNewer = page.revision !== revision;
    if (!Array.isArray(page.transactions)) refuse('Something was entered meanwhile. Refresh.');
    // The reread has no cursor, so it can't come in here a second time. As shown still has the old
    // revision, it normally goes on to the redraw below.
    if (isNewer && cursor !== null) {
      // What was posted since has moved the rest: all of them are read from the start.
      const wanted = Math.min(lines.length + PAGE_SIZE, MOST_AT_ONCE);
      lines = [];
      cursor = null;
      return readPage(account, wanted);
    }
    // A busy shop has always sold something since: all figures go on to the state of these postings.
    if (isNewer) {
      draw(page);
      // An account that is missing from the newer breakdown keeps its earlier figures.
      selected = page.accounts.find((one) => one.id === id) ?? account;
    }
    // An amount such as '1.5' makes BigInt throw before lines or cursor change, so nothing of that
    // page is added.
    const added = page.transactions.map(
      (line): Posting => ({
        date: line.date,
        reference: line.reference,
        memo: line.memo,
        source: line.source_type,
        debit: BigInt(line.debit_minor),
        credit: BigInt(line.credit_minor),
      }),
    );
    lines = [...lines, ...added];
    cursor = isText(page.next_cursor) ? page.next_cursor : null;
    return true;
  }

  // Takes the account's entries up to the breakdown's day, without opening balances, and turns
  // their order round. They must add up to the account's total: debits of 500 and 300 less a
  // credit of 100 need a total of 700. Otherwise the two were not read from the same state, and
  // nothing is shown.
  function ownPostings({ code, total_minor }: ExpenseAccount): Posting[] {
    const ledger = needs.reader().accountLedgerByCode(code);
    if (!Array.isArray(ledger)) return refuse('Device account ledger is unavailable.');
    const last = shown?.as_of ?? '';
    const own = ledger
      .filter(({ date, sourceType }) => date <= last && sourceType !== 'opening_balance')
      .map(({ date, reference, memo, sourceType, debitMinor, creditMinor }) => ({
        date,
        reference,
        memo,
        source: sourceType,
        debit: BigInt(debitMinor),
        credit: BigInt(creditMinor),
      }));
    const total = own.reduce((sum, { debit, credit }) => sum + debit - credit, 0n);
    if (total !== BigInt(total_minor)) refuse('Something was entered meanwhile. Refresh.');
    // The array is a fresh one from map, so reversing it in place leaves the reader's ledger as it
    // was.
    return own.reverse();
  }

  function drawPostings(account: ExpenseAccount): void {
    // The tabindex lets showPostings put the focus on this heading.
    postings.innerHTML = html`<h3 tabindex="-1">${ownText(nameOf(account))} · ${inMarkup('account total')} ${amount(account.total_minor)}</h3>
      <button type="button" class="btn" data-part="ledger">${inMarkup('Open ledger')}</button>
      <div class="table-wrap"><table class="table">
        <thead><tr><th>${inMarkup('Reference')}</th><th class="num">${inMarkup('Debit')}</th><th class="num">${inMarkup('Credit')}</th></tr></thead>
        <tbody></tbody>
      </table></div>`;
    writeRows(part(postings, 'tbody'), lines, lineMarkup, { isSearched: true });
    // The button is new with each drawing, so its listener has to be added each time.
    postings.querySelector('[data-part="ledger"]')?.addEventListener('click', () => {
      close();
      needs.openLedger(account.code);
    });
  }

  // A side of zero stays empty, so an entry with a credit of 300 shows one amount and not two.
  const sideMarkup = (minor: bigint) => (minor === 0n ? '' : amount(minor));
  const lineMarkup = ({ date, reference, memo, source, debit, credit }: Posting) =>
    html`<tr><td>${wordsOf(reference, 'No reference')}<br><small>${dateMarkup(date)} · ${wordsOf(memo == null ? source : sayNote(memo), 'Journal')}</small></td>
      <td class="num">${sideMarkup(debit)}</td><td class="num">${sideMarkup(credit)}</td></tr>`;

  // Runs after a failed load as well, when the heading may be missing. The focus doesn't scroll,
  // so that scrollIntoView alone decides the position.
  function showPostings(): void {
    const title = postings.querySelector<HTMLElement>('h3');
    title?.focus({ preventScroll: true });
    title?.scrollIntoView({ block: 'start' });
  }

  // One listener on the container outlasts the buttons that draw replaces. The position is text,
  // so the first account's '0' still counts as given.
  accounts.addEventListener('click', ({ target }) => {
    const at = target instanceof Element && target.closest<HTMLElement>('[data-account]')?.dataset.account;
    const account = at ? shown?.accounts[Number(at)] : undefined;
    if (account) void load(account, false).then(showPostings);
  });
  more.addEventListener('click', () => void (selected && load(selected, true)));
  again.addEventListener('click', () => void refresh());
  part(el, '[data-close]').focus();
  void refresh();
}

const wordsOf = (text: unknown, none: string): TrustedMarkup =>
  isText(text) && text !== '' ? ownText(text) : inMarkup(none);

/**
 * openExpenses finds its elements by these data-part names and fails to work if one is renamed
 * here alone. The more button starts hidden, as no account is selected yet.
 */
const sheetMarkup = () => html`<div class="dialog expense-breakdown">
  <header class="dialog__head">
    <h2>${inMarkup('Expenses (all time)')}</h2>
    <button type="button" class="icon-btn" data-close aria-label="Close expense breakdown" data-i18n-aria-label="Close expense breakdown">${safeHtml(icons.x)}</button>
  </header>
  <p data-part="scope"></p>
  <p class="note">${inMarkup('All you spent, with the cost of what you sold. What you bought for long use, moved, paid back or took home isn’t in it.')}</p>
  <p data-part="status" role="status"></p>
  <dl class="record-fields" data-part="totals"></dl>
  <div data-part="accounts"></div>
  <div data-part="postings"></div>
  <div class="dialog__actions">
    <button type="button" class="btn" data-part="more" hidden>${inMarkup('Load more transactions')}</button>
    <button type="button" class="btn btn--primary" data-part="again">${inMarkup('Refresh breakdown')}</button>
  </div>
</div>`;
