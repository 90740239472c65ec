/*
 * Draws the page of cash and bank accounts: the balance of each, a total for each currency, and
 * the entries of the chosen one. A load goes through readAccounts, which joins the accounts, their
 * registers and the linkable ledger accounts into one list; draw and about then fill the
 * placeholders that pageMarkup laid out. The callbacks share that list and the chosen id, so both
 * must be set before anything is drawn from them. Forms are handed the reload function to call
 * afterwards. openBankMovementCommandDraft works without this page and reads the accounts for
 * itself.
 */
import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { drawRows } from '../components/draw-rows.ts';
import { keptChoices } from '../components/kept-choices.ts';
import { keyFigure } from '../components/key-figures.ts';
import { anyPlace, definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { mayReadJournal, readPermissions } from '../components/permissions.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register } from '../components/register.ts';
import { addStyle } from '../core/add-style.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { sayNote } from '../core/entry-note.ts';
import type { TrustedMarkup } from '../core/markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { PHONE } from '../core/widths.ts';
import { fmt, html, isAway, isOffline, safeHtml } from '../core.ts';
import { fieldsOf, isText } from '../services/answers/answer-reading.ts';
import {
  type BankAccount,
  type BankRegister,
  type LedgerHead,
  linkableLedgerAccounts,
  type RegisterRow,
  readBanks,
  readRegister,
} from '../services/bank-account-contract.ts';
import { bankDifference } from '../services/bank-reconciliation-values.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { balancesByCurrency, summaryCurrency } from '../services/financial-summary.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { accountName } from '../services/ledger/account-name.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { reasonOf } from '../shared/reason-of.ts';
import look from '../styles/money-pages.css';
import { bankModal } from './cashbook/bank-account-form.ts';
import { openMoneyOpenings } from './cashbook/money-openings-form.ts';
import { bankingTxModal, moveModal } from './cashbook/movement-forms.ts';

export { bankModal };

/**
 * The register stays a settled promise, so an account whose entries failed to load can still be
 * shown by name, with its reason at hand.
 */
interface Account extends BankAccount {
  readonly register: PromiseSettledResult<BankRegister>;
}

interface AccountList extends Listed<Account> {
  /** The accounts of the chart that hold money and have no register yet. */
  readonly linkable: PromiseSettledResult<readonly LedgerHead[]>;
  /** Whether the person moves money between them. Who only takes payments sees what lies there. */
  readonly mayMove: boolean;
}

/** The cash and bank accounts, what lies in each, and all that went through the one that is chosen. */
export const cashbookPage = definePage(async (page) => {
  addStyle(look);
  const { root } = page;
  root.innerHTML = pageMarkup();
  const { take, keep } = keptChoices(root);
  let chosen = take('account');
  let list: AccountList | undefined;
  // The remembered id may belong to an account that is gone. The first row then takes its place,
  // so this is undefined only while the list is missing or empty.
  const selected = () => list?.rows.find(({ id }) => id === chosen) ?? list?.rows[0];

  const accounts: Register = openRegister<AccountList>(page, part(root, '[data-accounts]'), {
    async read() {
      // Stored before it is returned: draw gets its rows from the caller but asks selected(),
      // which reads this variable and would otherwise answer from the former accounts.
      list = await readAccounts(page);
      return list;
    },
    draw(host, { rows }) {
      const hasSeveral = rows.filter(isDrawer).length > 1;
      drawRows(host, rows, (row) =>
        accountMarkup(row, {
          isChosen: row.id === selected()?.id,
          takesSales: hasSeveral && row.account_code === AccountCode.Cash,
        }),
      );
    },
    // It has the latest entries of all accounts.
    restMs: 30_000,
    empty: () => ({ icon: 'wallet', title: 'No accounts yet', hint: emptyText(list) }),
    failure: (host, error, retry) => {
      // Drops the accounts of the last good load, so that edit, record and link don't act on rows
      // that have given way to the failure.
      list = undefined;
      tell(part(root, '[data-status]'), 'Balances unavailable');
      renderReportFailure(host, error, retry);
    },
    about(shown) {
      tell(part(root, '[data-status]'), statusOf(shown));
      const count = shown?.rows.length ?? 0;
      tell(part(root, '[data-count]'), count === 1 ? '1 account' : ['{count} accounts', { count }]);
      part(root, '[data-figures]').innerHTML = shown ? fundsMarkup(shown.rows) : '';
      part(root, '[data-linkable]').innerHTML = shown ? linkableMarkup(shown) : '';
      for (const act of ['record', 'transfer']) {
        // Only a clear false hides the two buttons, since without a list nothing is known of the
        // person's rights. Switching them on and off is left to showSelected.
        if (shown?.mayMove === false) part(root, `[data-act="${act}"]`).hidden = true;
      }
      showSelected(shown?.rows ?? []);
    },
    actions: {
      choose({ id }) {
        chosen = id;
        keep('account', id);
        // The registers came with the list, so a choice needs no request: the pressed state moves
        // from button to button in place, and the register is drawn again.
        for (const button of root.querySelectorAll<HTMLElement>('[data-act="choose"]')) {
          button.ariaPressed = String(button.closest<HTMLElement>('[data-record]')?.dataset.record === id);
        }
        showSelected(list?.rows ?? []);
        // On a phone the register stands below the accounts, out of sight.
        if (matchMedia(PHONE).matches) part(root, '[data-register-title]').scrollIntoView();
      },
      async main({ id }) {
        const answer = fieldsOf(await page.post(`/bank-accounts/${encodeURIComponent(id)}/set-main`, {}));
        // The answer must name this account and say true itself; 1 or a missing field counts as
        // not known, and the error comes before the reload.
        if (answer.id !== id || answer.is_main !== true)
          throw new Error('It isn’t known whether this is the main account now');
        await accounts.reload();
      },
    },
  });

  function showSelected(banks: readonly Account[]): void {
    // about passes no rows when nothing is loaded, while the list may still hold some. Looking at
    // the length first keeps selected() from naming an account that isn't shown.
    const account = banks.length > 0 ? selected() : undefined;
    // Movements and transfers are for the currency of the summary. With one till in that currency
    // and one bank account in another, home is 1: a movement can be recorded, but a transfer would
    // lack its second side.
    const home = banks.filter(({ currency }) => currency === summaryCurrency()).length;
    const allow = (act: string, isOn: boolean) => {
      part<HTMLButtonElement>(root, `[data-act="${act}"]`).disabled = !isOn;
    };
    allow('edit', account !== undefined);
    allow('transfer', home > 1);
    allow('record', home > 0);
    const title = part(root, '[data-register-title]');
    if (account) title.innerHTML = html`${ownText(`${nameOf(account)} · ${account.currency}`)}`;
    else tell(title, 'Account register');
    drawRegister(part(root, '[data-register]'), account, accounts.load);
  }

  serveActions(page, root, {
    add: () => bankModal(page, undefined, accounts.reload),
    edit: () => bankModal(page, selected(), accounts.reload),
    opening: () => openMoneyOpenings(page, accounts.reload),
    record: () => bankingTxModal(page, { banks: list?.rows ?? [] }, accounts.reload),
    transfer: () => moveModal(page, { banks: list?.rows ?? [] }, accounts.reload),
    async link(id) {
      if (await isAway()) throw new Error('Connect first, then add the account.');
      // The id is that of the clicked row. If the list was dropped, the chart couldn't be read or
      // the account is no longer in it, the click does nothing.
      const head = list && isRead(list.linkable) && list.linkable.value.find((one) => one.id === id);
      if (!head) return;
      const body = { account_id: id, name: head.name, institution: '' };
      const answer = fieldsOf(await page.post('/bank-accounts', body));
      // Two ids are in play: account_id is the ledger account that was sent and has to come back,
      // while id is that of the new bank account, by which the page chooses.
      if (answer.account_id !== id) {
        throw new Error('It isn’t known whether the account was added. Open this page again.');
      }
      // Set before the reload, so that the list is drawn with the new account already chosen.
      chosen = String(answer.id);
      keep('account', chosen);
      await accounts.reload();
      // Asks what the new account held when the books began.
      await openMoneyOpenings(page, accounts.reload);
    },
  });
  const { signal } = page;
  // The page's signal removes both listeners; without it they would go on loading a page that was
  // left.
  for (const change of ['online', 'offline']) window.addEventListener(change, () => accounts.load(), { signal });
  await accounts.load();
}, fromServer);

/** Opens the movement or transfer that an instruction came to, over whatever page is shown. */
export async function openBankMovementCommandDraft(instruction: CommandDraft): Promise<void> {
  const place = anyPlace(fromServer());
  const banks = readBanks(await place.get('/bank-accounts'));
  const { currency, type, from, to, bank_account_id } = instruction;
  // Ids that the instruction leaves empty are dropped, and each of the others must be listed in
  // the instruction's own currency. If one side of a transfer is gone, no form opens.
  const named = [from, to, bank_account_id].filter(Boolean);
  const isCurrent = named.every((id) => banks.some((bank) => bank.id === id && bank.currency === currency));
  if (currency !== summaryCurrency() || !isCurrent) throw new Error('That account isn’t there any more.');
  // With a type it is a movement on one account; without it, a transfer between two.
  const open = type ? bankingTxModal : moveModal;
  open(place, { banks, instruction }, () => location.assign('#/cashbook'));
}

/** One account that can't be read takes nothing from the others. */
async function readAccounts(page: Page): Promise<AccountList> {
  if (isOffline()) throw new Error(OFFLINE);
  const permits = readPermissions(page);
  // The counter sees what is in the drawer, and nothing of the bank.
  const listed = Promise.all([page.get('/bank-accounts').then(readBanks), permits]).then(([banks, may]) =>
    may('report.view') ? banks : banks.filter(({ type }) => type === 'cash'),
  );
  // A role that may not read the chart of accounts can't link an account to it.
  const mayLink = globalThis.ZarlenBusinessAccess?.may('GET', '/accounts') !== false;
  // Without the right to read the chart, an empty one takes the place of the request, so no
  // failure is reported. The test against false above lets the request go out where the global
  // object is absent.
  const heads = Promise.all([mayLink ? page.get('/accounts') : [], listed]).then(([chart, banks]) =>
    linkableLedgerAccounts(chart, banks),
  );
  // Only the ledger accounts are settled, as the page can do without them. If the rights or the
  // accounts can't be read, the whole read fails.
  const [[linkable], may, banks] = await Promise.all([Promise.allSettled([heads]), permits, listed]);
  // The registers are asked for at once and each is settled by itself: with four accounts and one
  // failure, four rows come back, one of them rejected, and isPartial is true.
  const rows = banks.map(async (bank) => {
    const path = `/bank-accounts/${encodeURIComponent(bank.id)}/register?limit=${LATEST}`;
    const [register] = await Promise.allSettled([page.get(path).then((answer) => readRegister(answer, bank))]);
    return { ...bank, register };
  });
  const read = await Promise.all(rows);
  const isPartial = read.some(({ register }) => register.status === 'rejected');
  return { rows: read, isPartial, linkable, mayMove: may('account.manage') };
}

/** Of a till that is used every day, more would only be waited for. The ledger has them all. */
const LATEST = 1000;

const OFFLINE = 'This page needs a connection. Cash & Bank shows what is on this device.';

const isRead = <Value>(reading: PromiseSettledResult<Value>): reading is PromiseFulfilledResult<Value> =>
  reading.status === 'fulfilled';

function statusOf(list: AccountList | undefined): Phrase {
  if (!list) return 'Loading current accounts…';
  return list.isPartial ? 'Some accounts can’t be shown now.' : '';
}

/**
 * The first case that fits is told: no right to add accounts, then a chart that couldn't be read,
 * then ledger accounts that wait to be linked. The failure must come before the count, because a
 * rejected result has no value to count.
 */
function emptyText(list: AccountList | undefined): Phrase {
  if (globalThis.ZarlenBusinessAccess?.may('POST', '/bank-accounts') === false) {
    return 'The cash of this business is in its books, but its accounts are not listed here yet. The owner or accountant lists them on this page.';
  }
  if (list?.linkable.status === 'rejected') {
    const reason = say(reasonOf(list.linkable.reason));
    return ['Your cash and bank accounts can’t be shown: {reason}', { reason }];
  }
  if (list?.linkable.value.length) {
    return 'Your books have cash and bank accounts that aren’t in this list yet. Add them to see what went in and out. No amount changes by that.';
  }
  return 'No cash or bank account yet. Add one, with what is in it.';
}

/** A post-dated cheque is in no drawer yet. */
const heldNow = ({ opening, rows }: BankRegister): string =>
  rows.findLast(({ entry_date }) => entry_date <= fiscalToday())?.balance ?? opening;

/** One figure for each currency. A total without one of the accounts would be a wrong total. */
function fundsMarkup(rows: readonly Account[]): string {
  // Accounts without a register fall out here, and the lengths are compared below: with two of
  // three read, the page says there is no total. heldNow takes the last row in list order that is
  // dated up to today, so it counts on rows running from old to new; with no such row it gives the
  // opening balance.
  const balances = rows.flatMap(({ register, currency }) =>
    isRead(register) ? [{ amount: heldNow(register.value), currency }] : [],
  );
  const figures = balancesByCurrency(balances).map(({ amount, currency }) => fmt.money(amount, currency));
  const isWhole = balances.length === rows.length;
  const total = isWhole && rows.length > 0 && safeHtml(html`<span data-no-i18n>${figures.join(' · ')}</span>`);
  const none = inMarkup(isWhole ? 'No accounts yet' : 'No total');
  const drawers = rows.length > 1 ? 'In all drawers' : 'In the drawer';
  // For an empty list every() is true, so the length is tested first; otherwise a page without
  // accounts would be labelled as a drawer.
  const label = rows.length > 0 && rows.every(isDrawer) ? drawers : 'In cash and bank';
  return sumsLine([keyFigure(label, total || none)]).markup;
}

const isDrawer = ({ type }: Account) => type === 'cash';

function accountMarkup(
  { id, name, institution, account_code, account_name, currency, is_main, register }: Account,
  { isChosen, takesSales }: { isChosen: boolean; takesSales: boolean },
) {
  // Statements call it by its name in the ledger.
  const inLedger = isText(account_name) && account_name !== name && accountName({ c: account_code, n: account_name });
  // Parts that are empty or false fall out before the joining, so an account may show just its
  // code and currency, such as 1020 · USD.
  const details = [institution, inLedger, account_code, currency].filter(Boolean).join(' · ');
  const balance = isRead(register) && fmt.money(heldNow(register.value), currency);
  // The closing balance takes in entries of later dates too. With 500 at the close and 300 held
  // today, the 200 between them is dated later; an unread register counts as 0.
  const later = isRead(register) ? bankDifference(register.value.closing, heldNow(register.value), currency) : '0';
  // Amounts are text, so zero is told by the lack of a digit from 1 to 9: 0.00 draws no line,
  // while -120.50 does.
  const amount = /[1-9]/.test(later) && fmt.money(later, currency);
  return html`<div class="money-account" data-record="${id}">
    <button type="button" data-act="choose" aria-pressed="${isChosen}">
      <span><b>${ownText(accountName({ c: account_code, n: name }))}</b> ${is_main ? badge('Primary', 'info') : ''}</span>
      <small class="muted">${ownText(details)}</small>
      ${takesSales ? safeHtml(html`<small class="muted">${inMarkup('Cash from every till goes here.')}</small>`) : ''}
      <b class="num">${balance ? safeHtml(html`<span data-no-i18n>${balance}</span>`) : inMarkup('Balance unavailable')}</b>
      ${amount ? safeHtml(html`<small class="muted">${inMarkup(['Dated later: {amount}', { amount }])}</small>`) : ''}
    </button>
    ${safeHtml(is_main ? '' : rowAction('main', 'Set primary', { posts: '/bank-accounts/:id/set-main' }))}
  </div>`;
}

/**
 * Each row carries the id of the ledger account, not of a bank account, and the link action looks
 * it up by that. A chart that couldn't be read draws nothing here; emptyText tells the reason when
 * no account is listed.
 */
function linkableMarkup({ rows, linkable }: AccountList): string {
  const heads = isRead(linkable) ? linkable.value : [];
  if (heads.length === 0) return '';
  const links = heads.map(
    ({ id, code, name, currency }) => html`<div class="totals__row" data-record="${id}">
      <span>${ownText(accountName({ c: code, n: name }))} <small class="muted" data-no-i18n>${currency}</small></span>
      ${safeHtml(rowAction('link', 'Link this account', { posts: '/bank-accounts' }))}
    </div>`,
  );
  const title = rows.length > 0 ? 'Ledger accounts not listed here yet:' : 'Ledger accounts you can link:';
  return html`<p>${inMarkup(title)}</p>${safeHtml(links.join(''))}`;
}

/** Linked as it stands, it keeps the name of its head. */
const nameOf = ({ account_code, name }: Account) => accountName({ c: account_code, n: name });

// The register of one account

function drawRegister(host: HTMLElement, account: Account | undefined, retry: () => unknown): void {
  if (!account) {
    tell(host, 'No account selected.');
    return;
  }
  const { register, currency, type } = account;
  if (!isRead(register)) {
    renderReportFailure(host, register.reason, retry);
    return;
  }
  const { opening, rows } = register.value;
  const lines = rows.map((row) => ({ ...row, id: row.line_id }));
  const today = fiscalToday();
  const limits = [
    isOffline() && inMarkup('Offline · as last loaded').markup,
    rows.length >= LATEST && inMarkup(['the latest {count} entries', { count: LATEST }]).markup,
  ].filter(Boolean);
  // This replaces all that the host held, so it must run before the table and the closing sentence
  // are put in. The limit is told from 1000 rows on, as the count can't show whether older entries
  // exist.
  host.innerHTML = limits.length > 0 ? html`<p class="muted">${safeHtml(limits.join(' · '))}</p>` : '';
  // Today's balance stands between the entries that made it and those of later dates. If today is
  // 10 May, entries of 8 and 10 May come above it and one of 12 May below. The dates are compared
  // as text, which works because they are written year first.
  registerTable(currency, type !== 'cash').draw(host, {
    rows: [
      { id: 'opening', label: 'Balance before listed entries', balance: opening },
      ...lines.filter(({ entry_date }) => entry_date <= today),
      { id: 'closing', label: 'Current book balance', balance: heldNow(register.value) },
      ...lines.filter(({ entry_date }) => entry_date > today),
    ],
  });
  // Such a register still has its two balance lines, both with the opening balance. The sentence
  // is added behind them.
  if (rows.length === 0) {
    host.insertAdjacentHTML('beforeend', html`<p>${inMarkup('No recorded movements in this account.')}</p>`);
  }
}

/** A posting, or the balance before or after all of them. */
type Line = { readonly id: string; readonly balance: string } & (RegisterRow | { readonly label: string });

/**
 * Cash has no bank statement to be matched with, so the last column is added for other types of
 * account.
 */
const registerTable = (currency: string, hasStatements: boolean) => {
  const money = (amount: string, day?: string) => fmt.amount(amount, currency, day);
  // Balance lines have no entry_date and get an empty cell, so a cell function wrapped in this can
  // rely on having a posting.
  const posted = (cell: (row: RegisterRow) => string | TrustedMarkup) => (line: Line) =>
    'entry_date' in line ? cell(line) : '';
  /** Each line has one side. */
  const moved = (side: 'in' | 'out') =>
    posted((row) => (/[1-9]/.test(row[side]) ? money(row[side], row.entry_date) : ''));
  return recordTable<Line>('Account register', [
    { title: 'Date', cell: (line) => ('entry_date' in line ? dateMarkup(line.entry_date) : inMarkup(line.label)) },
    { title: 'Reference / memo', cell: textMarkup },
    { title: 'Money in', cell: moved('in'), isFigure: true },
    { title: 'Money out', cell: moved('out'), isFigure: true },
    {
      title: ['Balance', { meaning: 'in an account' }],
      cell: (line) => money(line.balance, 'entry_date' in line ? line.entry_date : undefined),
      isFigure: true,
    },
    ...(hasStatements
      ? [{ title: 'Statement match', cell: posted(({ cleared }) => inMarkup(cleared ? 'Matched' : 'Not matched')) }]
      : []),
  ]);
};

function textMarkup(line: Line): string | TrustedMarkup {
  if ('label' in line) return '';
  const { entry_id: id, ref, memo } = line;
  // A memo equal to the reference is left out, or the same words would stand twice.
  const below = memo && memo !== ref ? safeHtml(html`<div class="cell-below">${ownText(sayNote(memo))}</div>`) : '';
  const name = safeHtml(html`<b>${ref ? ownText(sayNote(ref)) : inMarkup('Journal entry')}</b>`);
  // Leads to the journal, where a wrong entry can be taken back.
  return safeHtml(html`${mayReadJournal() ? safeHtml(html`<a href="#/journal?id=${id}">${name}</a>`) : name}${below}`);
}

const COUNTED =
  'Did you count the drawer, and it doesn’t agree? Write what is missing as an expense, and what is too much as other income.';

/**
 * The page finds its places by these data attributes, so a name must be changed here and in the
 * callbacks together. Edit, transfer and record start switched off, and showSelected turns them on
 * once the accounts are known.
 */
function pageMarkup(): string {
  const head = pageHead({
    title: pageName('cashregisters'),
    about: 'What is in the drawer and at the bank, and what went in and out',
    buttons:
      actionButton('add', 'Add account', { icon: 'plus', isMain: true, posts: '/bank-accounts' }) +
      actionButton('record', 'Record movement', { isOff: true, posts: '/cashbook/transaction' }),
  });
  return html`${safeHtml(head)}
    <p class="muted" role="status" data-status>${inMarkup('Loading current accounts…')}</p>
    <div data-figures></div>
    <section class="card">
      <h2>${inMarkup('Accounts')} <small class="muted" data-count></small></h2>
      <div class="money-accounts" data-accounts></div>
      <div data-linkable></div>
      <p class="muted" data-posts="/expenses">${inMarkup(COUNTED)}</p>
      <p>${safeHtml(actionButton('opening', 'What you began with', { posts: '/opening-balances/money' }))}</p>
    </section>
    <section class="card">
      <div class="page-head">
        <h2 data-register-title>${inMarkup('Account register')}</h2>
        <div class="page-head__actions">${safeHtml(
          actionButton('edit', 'Edit account', { isOff: true, posts: '/bank-accounts/:id' }) +
            actionButton('transfer', 'Transfer', { isOff: true, posts: '/cashbook/move' }),
        )}</div>
      </div>
      <div data-register></div>
    </section>`;
}
