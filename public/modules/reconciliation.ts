/*
 * Runs the page on which a bank account is compared with the books and closed for a statement
 * date. Showing entries checks the typed balance, fetches the register of the chosen account,
 * draws it with its figures and then mounts the matching of statement lines beside it. The account
 * and register on show are kept as one value, and a counter keeps late answers from replacing
 * newer ones. Finishing reckons everything afresh from that value, asks about presumed entries and
 * posts the result under an id that stays the same for a repeated attempt. Import, report and
 * earlier comparisons hang on the same page.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { openRecordView } from '../components/record-view.ts';
import { openTabs, tabBar } from '../components/tabs.ts';
import { addStyle } from '../core/add-style.ts';
import { badge } from '../core/badge.ts';
import { showWork } from '../core/busy-button.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { sayNote } from '../core/entry-note.ts';
import { part } from '../core/part.ts';
import { personsPlace } from '../core/persons-place.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../core/phrases.ts';
import { fmt, html, icons, isOffline, safeHtml, ui } from '../core.ts';
import { fieldsOf, isText, must, readFields } from '../services/answers/answer-reading.ts';
import {
  type BankAccount,
  type BankRegister,
  type RegisterRow,
  readBanks,
  readRegister,
} from '../services/bank-account-contract.ts';
import { registerSummary } from '../services/bank-reconciliation-values.ts';
import { newDocumentId } from '../services/document-identity.ts';
import { decimalString } from '../services/exact-input.ts';
import { financialDate } from '../services/financial-summary.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { markSaved } from '../shared/dismissal.ts';
import { reasonOf } from '../shared/reason-of.ts';
import look from '../styles/reconciliation.css';
import { mountBankImport } from './bank-import.ts';
import { mountBankMatching } from './bank-matching.ts';
import { openBankEntry } from './reconciliation/bank-entries.ts';
import { renderClearedVsOutstandingReport } from './reconciliation/cleared-report.ts';
import { chooseOnTheirWay, type OpenAtFirst, readOnTheirWay } from './reconciliation/on-their-way.ts';

/**
 * The first word of each pair is the key that the tab handler compares when it shows one panel and
 * hides the others.
 */
const TABS = [
  ['matching', 'Statement Matcher'],
  ['import', 'Import Bank Statement'],
  ['report', 'Not at the Bank Yet'],
] as const;
/** Links to what is pending lead to the one report. */
const REPORTS: ReadonlySet<unknown> = new Set(['pending_cheques', 'outstanding_deposits']);

/** An account and its register, which always belong together. */
interface Fetched {
  readonly bank: BankAccount;
  readonly register: BankRegister;
}

/** Brings the books and the bank's statement together, and locks an account where they agree. */
export const reconciliationPage = definePage(async (page) => {
  const { root, params } = page;
  addStyle(look);
  // A usable date in the address wins; otherwise the page begins with today's fiscal date.
  const statementDate = financialDate(params.get('statement_date') ?? undefined) ?? fiscalToday();
  const asked = params.get('tab');
  const banks = readBanks(await page.get('/bank-accounts'));
  root.innerHTML = pageMarkup(banks, statementDate, REPORTS.has(asked) ? 'report' : asked);
  const select = part<HTMLSelectElement>(root, '#recBankSelect');
  const date = part<HTMLInputElement>(root, '#recStmtDate');
  const balance = part<HTMLInputElement>(root, '#recStmtBalance');
  const named = params.get('bank_account_id');
  // The page stops here instead of falling back to the first account in the list, which would show
  // figures for an account nobody asked for. Actions and tabs aren't wired up in this case.
  if (named && !banks.some(({ id }) => id === named)) {
    select.value = '';
    select.disabled = true;
    part<HTMLButtonElement>(root, '#startRecBtn').disabled = true;
    page.toast('This bank account isn’t there any more.', 'error');
    return;
  }
  if (named) select.value = named;

  // What is on show now. It is replaced as a whole after a successful fetch and emptied once the
  // account is locked, so actions that need an account test this and not the list.
  let fetched: Fetched | undefined;
  /** The account whose entries were asked for last. */
  let wanted: BankAccount | undefined;
  // Counts the fetches for the wanted account. Each one remembers its number, and if the counter
  // has moved on by the time its answer comes, that answer isn't drawn.
  let newest = 0;
  /** Kept while nobody knows whether it was locked. */
  let pending: { readonly terms: string; readonly id: string } | undefined;
  const area = part(root, '#recMainArea');

  function statementBalance(): string | undefined {
    try {
      // Some currencies know no decimals.
      const typed = decimalString(balance.value, '').replace(/\.0*$/, '');
      // "1500.00" and "1500." become "1500", while "1500.50" stays whole, because only zeros may
      // follow the point that is cut off. An empty result falls through to the message below.
      if (typed) return typed;
    } catch {
      // What is typed is no amount, as the message below says.
    }
    page.toast('Enter the statement balance in digits, e.g. 12500.50', 'warn');
    balance.focus();
    return undefined;
  }

  /** The rows that were cleared by the day of the statement: later ones spoil nothing. */
  const clearedIn = ({ register: { rows } }: Fetched): number[] =>
    rows.flatMap((row, index) => (row.cleared && (row.cleared_on ?? '') <= date.value ? [index] : []));
  // Cleared rows are given by their position, not by id, so positions and rows have to come from
  // the same register. A cleared row without a day compares as an empty string and so falls within
  // any statement date.
  const summaryOf = (of: Fetched, statement: string) =>
    registerSummary(of.register.rows, clearedIn(of), of.register.opening, statement, of.bank.currency);

  /** Account, register and figures change together, or none of them does. */
  async function fetchRegister(bank: BankAccount, statement: string): Promise<BankRegister> {
    // Who has asked for another account gets that one, though something is still being matched on this.
    const isWanted = bank === wanted;
    // A refetch for an account that is no longer wanted leaves the counter alone, so it can't push
    // aside the fetch that the person is waiting for.
    if (isWanted) newest += 1;
    const own = newest;
    const register = readRegister(await page.get(`/bank-accounts/${encodeURIComponent(bank.id)}/register`), bank);
    // Matching still gets the register it asked for, though the page isn't redrawn with it.
    if (!isWanted || own !== newest) return register;
    const next = { bank, register };
    // Reckoned before anything is replaced: if it throws, the account, register and figures on
    // show remain as they were.
    const summary = summaryOf(next, statement);
    fetched = next;
    drawRegister(area, next, new Set(clearedIn(next)));
    showSummary(root, bank, statement, summary);
    // Without it, the register stands there all the same.
    void offerOnTheirWay(next, summary.balanced).catch(() => {});
    // Returned without waiting for the offer above, which makes a request of its own and may fail
    // without harm to the register.
    return register;
  }

  // Reads the typed balance and the chosen account anew each time, so it also serves to refresh
  // after a bank entry or an import. The notice is passed on to the matching area.
  async function start(notice: Phrase = ''): Promise<void> {
    const statement = statementBalance();
    if (statement === undefined) return;
    const bank = banks.find(({ id }) => id === select.value);
    if (!bank) {
      page.toast('Please select a bank account', 'warn');
      return;
    }
    // The number that `fetchRegister` is about to take. This holds because `wanted` is set first
    // and nothing is awaited before the counter goes up: at 4 now, the fetch takes 5.
    const own = newest + 1;
    wanted = bank;
    try {
      const register = await fetchRegister(bank, statement);
      // Somebody has asked again meanwhile, so matching for this account must not be mounted over
      // the newer one.
      if (own !== newest) return;
      // Uses the balance in the field at that moment, and the one from this start if the field no
      // longer holds an amount.
      const refetch = () => fetchRegister(bank, statementBalance() ?? statement);
      await mountBankMatching(part(root, '#recEvidence'), bank, { page, notice, register, refetch });
    } catch (error) {
      if (own !== newest) return;
      // Goes back to the account still on show. Otherwise later refetches of its matching would
      // count as unwanted and the register would no longer be redrawn.
      wanted = fetched?.bank;
      page.toast(['The entries can’t be shown: {reason}', { reason: say(reasonOf(error)) }], 'error');
    }
  }

  // What the action "first" opens. It is set when the offer is drawn, and without it that action
  // does nothing.
  let first: OpenAtFirst | undefined;
  /** The first statement may begin with less than the books had by then, for cheques are cashed later. */
  async function offerOnTheirWay({ bank, register }: Fetched, isBalanced: boolean): Promise<void> {
    // Emptied before the request, so that a choice read for the previous register can't be opened
    // for this one.
    first = undefined;
    const own = newest;
    // Nothing to ask when the figures agree and no presumed row is still uncleared. A balanced
    // account with such a row does get the offer.
    if (isBalanced && !register.rows.some((row) => row.is_presumed && !row.cleared)) return;
    const open = await readOnTheirWay(page, bank);
    if (own !== newest || !open) return;
    first = open;
    // Relies on the heading that `drawRegister` has just drawn. The next drawing replaces the
    // whole area, and this note with it.
    part(area, 'section h2').insertAdjacentHTML(
      'afterend',
      html`<p class="note">${inMarkup(FIRST)} ${safeHtml(actionButton('first', 'Choose what was on its way', { posts: '/bank/on-their-way' }))}</p>`,
    );
  }

  async function finish(): Promise<void> {
    const statement = statementBalance();
    if (!fetched || statement === undefined) return;
    const { bank, register } = fetched;
    // Date and balance may have been changed since the register was drawn, so the figures are
    // reckoned again from the fields as they stand. The state of the button comes from the earlier
    // drawing and isn't enough.
    const cleared = clearedIn(fetched);
    const summary = summaryOf(fetched, statement);
    if (!summary.balanced) {
      throw new Error('Bank and books don’t agree yet. Look at what is still outstanding.');
    }
    const presumed = register.rows.filter((row) => row.is_presumed && !row.cleared);
    // Saying no, or leaving the question, ends here with nothing posted and the register still on
    // show.
    if (presumed.length > 0 && !(await confirmReviewedAction(page.active, wasOnItsWay(presumed, bank)))) return;
    // Positions of cleared rows turn into line ids here, since positions mean nothing outside this
    // register. The balance is the typed one without idle decimals.
    const record = {
      bank_account_id: bank.id,
      statement_date: date.value,
      statement_balance: statement,
      book_balance: register.closing,
      cleared_balance: summary.balance,
      difference: summary.difference,
      cleared_line_ids: cleared.flatMap((index) => register.rows[index]?.line_id ?? []),
      notes: `Reconciled ${cleared.length} items`,
    };
    const terms = JSON.stringify(record);
    // The same terms keep their id, so pressing again after a lost answer repeats one request
    // instead of making a second. Changing the balance from 1500 to 1600 changes the text and gets
    // a new id.
    if (pending?.terms !== terms) pending = { terms, id: newDocumentId() };
    const place = personsPlace();
    const answer = fieldsOf(await page.post('/reconciliation', { id: pending.id, ...record }));
    // Both have to fit before anything is cleared away. When they don't, `pending` remains, and
    // another attempt with equal terms goes out under the same id.
    if (answer.id !== pending.id || answer.status !== 'completed') {
      throw new Error('It isn’t known whether this was saved. Look at the earlier ones before you try again.');
    }
    pending = undefined;
    // From here on, fee and interest ask for an account again, and a second finish returns early,
    // until entries are shown anew.
    fetched = undefined;
    page.toast('Done: bank and books agree.');
    // What was typed for it is no draft any more.
    markSaved(root);
    part(root, '#recSummaryBar').hidden = true;
    part(root, '#recEvidence').replaceChildren();
    area.innerHTML = lockedMarkup(bank, statement, record.statement_date);
    place.leadTo(part(area, 'button'));
  }

  // The check happens when the button is pressed, not when it is wired. The account on show is
  // used, even if another one has been picked in the list since.
  const withBank = (open: (bank: BankAccount) => unknown) => () =>
    fetched ? open(fetched.bank) : page.toast('Select a bank account first', 'warn');
  const report = renderClearedVsOutstandingReport(page, part(root, '#reportContentArea'));
  serveActions(page, root, {
    fee: withBank((bank) => openBankEntry(page, bank, 'charge', date.value, () => start())),
    interest: withBank((bank) => openBankEntry(page, bank, 'interest', date.value, () => start())),
    first: withBank((bank) => first && chooseOnTheirWay(page, bank, first, () => start())),
    async finish() {
      try {
        // This calls the function declared above, not the action itself: a shorthand method
        // doesn't bring its own name into scope. The action adds the message for whatever that
        // function throws.
        await finish();
      } catch (error) {
        page.toast(['Not saved: {reason}', { reason: say(reasonOf(error)) }], 'error');
      }
    },
    next: page.redraw,
    audit: () => showAudit(page),
    'report-refresh': report.draw,
    'report-print': () =>
      printReviewedReport(part(root, '#tabReport'), {
        ready: report.shown(),
        reportSource: 'bankStatus',
        isCurrent: page.active,
        getSettings: () => page.get('/settings'),
        offline: isOffline(),
      }),
  });
  part(root, '#recControls').addEventListener('submit', (event) => {
    event.preventDefault();
    // Whoever presses again meanwhile may have chosen another account.
    showWork(part(root, '#startRecBtn'), start());
  });
  mountBankImport(part(root, '#tabImport'), {
    page,
    // The import follows the list and not the register on show, so a statement can be imported
    // before any entries were fetched. The empty option gives null.
    bankAccountId: () => select.value || null,
    currency: () => banks.find(({ id }) => id === select.value)?.currency,
  });

  // The tab shown before, needed to notice a move from import to matching. Other moves to matching
  // keep what is there.
  let last = '';
  await openTabs(part(root, '#recTabSeg'), async (tab) => {
    const before = last;
    last = tab;
    for (const [name, id] of [
      ['matching', '#tabMatching'],
      ['import', '#tabImport'],
      ['report', '#tabReport'],
    ] as const) {
      part(root, id).hidden = name !== tab;
    }
    // Drawn on each visit to the tab, so the report isn't fetched for those who never open it.
    if (tab === 'report') await report.draw();
    // What was imported meanwhile is there to be matched.
    if (tab === 'matching' && before === 'import' && fetched) await start();
  });
});

// What is shown

function drawRegister(area: HTMLElement, { bank, register }: Fetched, cleared: ReadonlySet<number>): void {
  area.innerHTML = html`<section class="card"><h2>${inMarkup('What the bank says, and what your books say')}</h2><div></div></section>`;
  const place = part(area, 'section > div');
  // `cleared` is overwritten with the view as of the statement date: a row that was cleared after
  // that day shows as outstanding here, just as the figures count it. The line id becomes the id
  // of the table row.
  const rows = register.rows.map((row, index) => ({ ...row, id: row.line_id, cleared: cleared.has(index) }));
  if (rows.length > 0) registerTable(bank.currency).draw(place, { rows });
  else tell(place, 'Your books have nothing on this account yet.');
}

const registerTable = (currency: string) => {
  // Looks for a digit other than zero in the text, so "0.00" leaves the cell empty and "0.50" is
  // shown, without turning the amount into a number.
  const side = (amount: string) => (/[1-9]/.test(amount) ? fmt.money(amount, currency) : '');
  return recordTable<RegisterRow & { readonly id: string }>('Entries of your books', [
    { title: 'Date', cell: ({ entry_date }) => dateMarkup(entry_date) },
    {
      title: 'Reference / Memo',
      cell: ({ ref }) => ref || inMarkup('JE Entry'),
      below: { title: 'Memo', cell: ({ memo }) => sayNote(memo) },
    },
    { title: 'Deposit (In)', cell: (row) => side(row.in), isFigure: true },
    { title: 'Payment (Out)', cell: (row) => side(row.out), isFigure: true },
    {
      title: 'Status',
      cell: ({ cleared }) =>
        cleared ? badge('Cleared', 'ok', 'check') : badge(['Outstanding', { meaning: 'at the bank' }], 'warn'),
    },
  ]);
};

/**
 * Fills the bar from figures that were already reckoned, and is the place where the finish button
 * is switched on or off. The markup begins with the bar hidden and the button off.
 */
function showSummary(
  root: HTMLElement,
  { currency }: BankAccount,
  statement: string,
  { balance, difference, balanced }: ReturnType<typeof registerSummary>,
): void {
  part(root, '#recSummaryBar').hidden = false;
  part(root, '#sumStmtEnding').textContent = fmt.money(statement, currency);
  part(root, '#sumClearedBal').textContent = fmt.money(balance, currency);
  const place = part(root, '#sumDiff');
  // The colour goes by whether the figures agree, not by the sign of the difference.
  place.className = balanced ? 'num bank-in' : 'num bank-out';
  place.innerHTML = html`${ownText(fmt.money(difference, currency))} ${balanced ? inMarkup('(Balanced)') : ''}`;
  part<HTMLButtonElement>(root, '#finishRecBtn').disabled = !balanced;
}

const FIRST = 'Is this the first statement? Say which cheques and deposits the bank did not have yet when it began.';

/** The question before the first statement of an account is locked for good: other entries might fit it as well. */
const wasOnItsWay = (rows: readonly RegisterRow[], { currency }: BankAccount) => ({
  title: say('Had this not reached the bank yet?'),
  message: [
    'The first statement fits your books if the bank did not have this yet when it began: {entries}. If that isn’t so, import the statement before it, too, or correct your books first.',
    {
      entries: rows
        .map((row) => {
          // A row has its amount on one side. With something coming in it is shown as it is;
          // otherwise 250.00 going out becomes -250.00.
          const amount = /[1-9]/.test(row.in) ? row.in : `-${row.out}`;
          // A row without a reference is told by date and amount alone, without a gap between
          // them.
          return [fmt.date(row.entry_date), row.ref, fmt.money(amount, currency)].filter(Boolean).join(' ');
        })
        .join(' · '),
    },
  ] satisfies Phrase,
  confirmText: say('Yes, finish'),
});

/**
 * Takes the place of the register after locking. Its button redraws the whole page, which starts
 * over with empty state.
 */
const lockedMarkup = ({ name, currency }: BankAccount, balance: string, day: string) =>
  html`<section class="card empty" role="status">
    ${safeHtml(icons.check)}
    <h2>${inMarkup('Bank and Books Agree')}</h2>
    <p>${inMarkup([
      '{account} had {balance} on {date}, as the bank says.',
      { account: name, balance: fmt.money(balance, currency), date: fmt.date(day) },
    ])}</p>
    ${safeHtml(actionButton('next', 'Done / Next Account', { isMain: true }))}
  </section>`;

/** Shows which statements were locked before. */
async function showAudit(page: Page): Promise<void> {
  const dialog = page.dialog();
  try {
    // Read before the view is opened, so an answer that can't be read ends in a message and not in
    // a half-filled dialog.
    const rows = readReconciliations(await dialog.get('/reconciliations'));
    openRecordView(dialog, {
      title: 'Earlier Comparisons',
      draw(body) {
        if (rows.length > 0) auditTable.draw(body, { rows });
        else
          body.innerHTML = ui.empty({
            icon: 'history',
            title: say('None yet'),
            hint: say('Each time bank and books agree, it is kept here.'),
          });
      },
    });
  } catch (error) {
    page.toast(['The earlier ones can’t be shown: {reason}', { reason: say(reasonOf(error)) }], 'error');
  }
}

const word = must(isText, 'Bank text is invalid');
/**
 * Each field with the check it has to pass as text. Amounts stay strings, so no digits are lost
 * before they are formatted.
 */
const RECONCILIATION = {
  statement_date: word,
  bank_name: word,
  statement_balance: word,
  book_balance: word,
  difference: word,
  currency: word,
  status: word,
};

/**
 * The id is the row's position in the answer, "0" for the first. It tells the rows of this table
 * apart and isn't an id to ask the server with.
 */
const readReconciliations = (answer: unknown) =>
  must(
    Array.isArray,
    'The reconciliations are unavailable',
  )(answer).map((row: unknown, at: number) => ({
    id: String(at),
    ...readFields(fieldsOf(row), RECONCILIATION),
  }));

const auditTable = recordTable<ReturnType<typeof readReconciliations>[number]>('Earlier comparisons', [
  { title: 'Date', cell: ({ statement_date }) => dateMarkup(statement_date) },
  { title: 'Account', cell: ({ bank_name }) => bank_name },
  { title: 'Statement Bal', cell: (row) => fmt.money(row.statement_balance, row.currency), isFigure: true },
  { title: 'Book Bal', cell: (row) => fmt.money(row.book_balance, row.currency), isFigure: true },
  {
    title: 'Diff',
    // Any digit other than zero marks a difference, so "-0.01" stands out and "0.00" doesn't.
    cell: ({ difference, currency }) =>
      safeHtml(
        html`<span class="${/[1-9]/.test(difference) ? 'bank-out' : 'bank-in'}">${fmt.money(difference, currency)}</span>`,
      ),
    isFigure: true,
  },
  { title: 'Status', cell: ({ status }) => badge(status, 'ok') },
]);

/**
 * Builds the whole page once. The ids in it are looked up by the code above, and the tab panels
 * are shown and hidden by them, so renaming one means changing both places.
 */
function pageMarkup(banks: readonly BankAccount[], day: string, tab: string | null): string {
  const options = banks.map(
    ({ id, name, currency, institution, account_code }) =>
      html`<option value="${id}" dir="auto" data-no-i18n>${[name, currency, institution || account_code].join(' · ')}</option>`,
  );
  // Stands in the list when there are no accounts. Its empty value matches no account, so asking
  // for entries leads to the message to select one.
  const none = html`<option value="" data-i18n="No Accounts Found">${say('No Accounts Found')}</option>`;
  const begin = safeHtml(
    html`<p>${inMarkup('Choose the account, write what the statement says at its end, and press Show Entries.')}</p>`,
  );
  // An account of the ledger can be reconciled once it is linked there.
  const linkFirst = safeHtml(
    html`<p>${inMarkup('No accounts yet')}</p><a class="btn" href="#/cashbook">${inMarkup(pageName('cashregisters'))}</a>`,
  );
  // Gives the figure an empty value and an id, by which `showSummary` fills it in later.
  const figure = (title: string, id: string) => keyFigure(title, '', { found: safeHtml(html`id="${id}"`) });
  const head = pageHead({
    title: pageName('recon'),
    about: 'Compare what the bank says with what your books say',
    buttons: actionButton('audit', 'Earlier Ones', { icon: 'history', id: 'recHistoryBtn' }),
  });
  return html`${safeHtml(head)}
   <div class="bank-stack">
    <div id="recTabSeg">${safeHtml(tabBar('Bank reconciliation', TABS, tab))}</div>
    <form class="card" id="recControls" data-no-draft>
      <div class="grid2">
        <label class="f">${inMarkup('Bank Account *')}<select id="recBankSelect">${safeHtml(options.join('') || none)}</select></label>
        <label class="f">${inMarkup('Statement Ending Date *')}<input type="date" id="recStmtDate" required value="${day}"></label>
        <label class="f">${inMarkup('Statement Ending Balance *')}<input id="recStmtBalance" inputmode="decimal" autocomplete="off" dir="ltr" value="${fmt.amount('0')}" data-no-voice></label>
      </div>
      <p><button type="submit" class="btn btn--primary" id="startRecBtn">${safeHtml(icons.refresh)}${inMarkup('Show Entries')}</button></p>
    </form>
    <div class="bank-stack" id="tabMatching">
      <section class="card" id="recSummaryBar" hidden>
        <div class="kpis">${safeHtml(
          figure('Statement Ending', 'sumStmtEnding') +
            figure('Cleared Balance', 'sumClearedBal') +
            figure('Difference', 'sumDiff'),
        )}</div>
        <div class="card__actions">${safeHtml(
          actionButton('fee', '+ Bank Fee', { id: 'addBankChargeBtn', posts: '/cashbook/transaction' }) +
            actionButton('interest', '+ Interest', { id: 'addInterestBtn', posts: '/cashbook/transaction' }) +
            actionButton('finish', 'Finish Reconciliation', {
              id: 'finishRecBtn',
              icon: 'check',
              isMain: true,
              isOff: true,
              posts: '/reconciliation',
            }),
        )}</div>
      </section>
      <div id="recEvidence"></div>
      <div id="recMainArea"><div class="empty">${safeHtml(icons.wallet)}${banks.length > 0 ? begin : linkFirst}</div></div>
    </div>
    <div id="tabImport" hidden></div>
    <div id="tabReport" hidden>
      <div class="page-head">
        <div><h2 class="stmt-head">${inMarkup('What Has Reached the Bank, and What Hasn’t')}</h2>
          <p class="page-sub">${inMarkup('Cheques that nobody has cashed yet, and money on its way to the bank.')}</p></div>
        <div class="page-head__actions">
          ${safeHtml(actionButton('report-refresh', 'Refresh Report', { icon: 'refresh', id: 'refreshReportBtn' }))}
          <button type="button" class="btn" data-act="report-print" id="printReportBtn" data-report-source="bankStatus" data-report-actions="print,export">${safeHtml(icons.printer)}${inMarkup('Print Status Report')}</button>
        </div>
      </div>
      <div class="bank-stack" id="reportContentArea"></div>
    </div>
   </div>`;
}
