/*
 * Shows the accounts as a register, with dialogs to add, change and delete them. Each read
 * replaces `rows`, which the dialogs for adding and opening receive, and all the dialogs are
 * handed `accounts.reload` so that the list can be fetched anew after a change. The table below
 * supplies the columns and the buttons, whose names lead to the register's actions.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { definePage } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { openRegister, type Register } from '../components/register.ts';
import { type BadgeTone, badge } from '../core/badge.ts';
import { element } from '../core/element.ts';
import { ownText, type Phrase, say } from '../core/phrases.ts';
import { isOffline } from '../core/state.ts';
import { html, safeHtml } from '../core.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { accModal, deleteAccountHead } from './accounts/account-dialog.ts';
import { type AccountRow, type AccountType, headName, readAccountRows } from './accounts/account-row.ts';

const TONES: Readonly<Record<AccountType, BadgeTone>> = {
  Asset: 'info',
  Liability: 'warn',
  Equity: 'plain',
  Income: 'ok',
  Expense: 'danger',
};

/** The heads to which everything is posted, as the server keeps them. */
export const accountsPage = definePage(async (page) => {
  const { root } = page;
  root.innerHTML = pageHead({
    title: pageName('accountsregister'),
    about: 'The accounts of your books. Every amount stands on one of these',
    buttons: actionButton('new', 'New Account', { icon: 'plus', isMain: true, posts: '/accounts' }),
  });
  const host = element('section', { class: 'card' });
  root.append(host);
  // Kept outside `read` because the dialogs need the whole list. The actions look at it when they
  // are called, so they get the rows of the latest successful read; before that it is empty.
  let rows: readonly AccountRow[] = [];

  const accounts: Register = openRegister(page, host, {
    async read() {
      // Thrown before anything is asked of the server, so that a missing connection shows as a
      // failure and not as an empty list.
      if (isOffline()) throw new Error(OFFLINE);
      rows = readAccountRows(await page.get('/accounts'));
      return { rows };
    },
    draw: table.draw,
    empty: () => ({ icon: 'book', title: 'No accounts yet' }),
    failure: renderReportFailure,
    actions: {
      open: (account) => accModal(page, account, { rows, changed: accounts.reload }),
      delete: (account) => deleteAccountHead(page, account, accounts.reload),
    },
  });
  serveActions(page, root, {
    new: () => accModal(page, null, { rows, changed: accounts.reload }),
  });
  // A click anywhere in a row presses that row's own open button, so there is one way to open an
  // account. Clicks on links and buttons are left out: they have their own effect, and the click
  // made here bubbles up to this listener again and would otherwise repeat itself without end.
  host.addEventListener('click', ({ target }) => {
    const cell = target instanceof Element && !target.closest('a, button') ? target.closest('[data-record]') : null;
    // Who marks a name to copy it doesn't mean to open the account.
    if (getSelection()?.isCollapsed !== false) cell?.querySelector<HTMLElement>('[data-act="open"]')?.click();
  });
  await accounts.load();
});

const OFFLINE = 'This page needs a connection. Chart of Accounts shows what is on this device.';

/**
 * Names the account in the hint, as the buttons of all rows look alike: for code 1000 and the name
 * Cash it gives "Delete Account: 1000 Cash". Only the action goes through `say` here.
 */
const hintFor = (act: string, account: AccountRow): Phrase => `${say(act)}: ${account.code} ${headName(account)}`;

const table = recordTable<AccountRow>('Chart of Accounts', [
  { title: 'Code', cell: ({ code }) => code, isCode: true },
  {
    title: 'Account',
    cell: (account) => safeHtml(html`<b>${ownText(headName(account))}</b> ${account.system ? badge('system') : ''}`),
  },
  { title: 'Type', cell: ({ type }) => badge(type, TONES[type]) },
  { title: 'Status', cell: ({ active }) => (active ? badge('active', 'ok') : badge('off')), isExtra: true },
  {
    title: 'Actions',
    isCode: true,
    // The ledger is a plain link and needs no action. `open` and `delete` must match the keys
    // under `actions` above. An account of the system keeps its delete button, but switched off.
    cell: (account) => {
      const hint = say(hintFor('View General Ledger', account));
      const ledger = html`<a class="mini-btn" href="#/ledger?tab=gl&acc=${account.id}" title="${hint}" aria-label="${hint}"
        data-i18n="Ledger">${say('Ledger')}</a>`;
      return rowActions(
        ledger,
        rowAction('open', '', { icon: 'edit', hint: hintFor('Open Account', account) }),
        rowAction('delete', '', {
          icon: 'trash',
          hint: hintFor('Delete Account', account),
          isOff: account.system,
          posts: '/accounts/:id',
        }),
      );
    },
  },
]);
