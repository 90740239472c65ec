/*
 * Turns the accounts into what the page shows, without asking the server for anything. usersMarkup
 * gives the frame with a card that holds only its heading, and drawAccounts then adds the table to
 * that card, so they run in this order and take the same ShownAccounts. The buttons carry only
 * action names such as add, edit and unlock; the page that places the markup supplies a handler
 * under the same name.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { pageHead, pageName } from '../../components/page-head.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml, ui } from '../../core.ts';
import { isLocked, roleOf, type StaffAccount } from './accounts.ts';

export interface ShownAccounts {
  /** Why the list is missing, where it is. */
  readonly accounts: readonly StaffAccount[] | Error;
  /** The person at the screen. */
  readonly userId: string | undefined;
  /**
   * Governs both the button that adds an account and the buttons in the rows.
   */
  readonly mayManage: boolean;
  /**
   * Milliseconds since the epoch; isLocked turns them into UTC text to compare with the end of a
   * lock.
   */
  readonly now: number;
}

/**
 * Texts for the reader alone: no right is granted or checked from them. They aren't tied to
 * STAFF_ROLES, so a role that is added or changed there has to be described here as well.
 */
const REFERENCE: readonly (readonly [role: string, text: string])[] = [
  ['Owner', 'Sees and does everything: books, profit, staff, backups and settings.'],
  ['Admin', 'Does what the owner does, but can’t start the books anew, nor name owners and accountants.'],
  ['Manager', 'Sells, buys, orders and enters expenses. Can’t change staff, backups or settings.'],
  [
    'Accountant',
    'Keeps the books and reads all reports, also without a connection. Can’t close a month, see wages, or change stock and settings.',
  ],
  ['Cashier', 'Sells and takes payments. Doesn’t see profit, books or settings.'],
  [
    'Employee',
    'Does jobs, takes orders and writes down working time. Sees customers and goods, but no profit or books.',
  ],
  ['Viewer', 'Reads sales, customers, stock and reports, and changes nothing.'],
];

export const restrictedMarkup = () =>
  ui.empty({
    icon: 'shield',
    title: 'Not for your role',
    hint: 'Only the owner or an administrator can see this.',
  });

export function usersMarkup({ accounts, mayManage }: ShownAccounts): string {
  // A dash stands for an unknown number, because 0 would claim that there are no accounts.
  const count = accounts instanceof Error ? '—' : accounts.length;
  const head = pageHead({
    title: pageName('users'),
    about: 'Who works with you, and what each may do',
    buttons: mayManage ? actionButton('add', 'Add Staff Account', { icon: 'plus', isMain: true }) : '',
  });
  return html`${safeHtml(head)}
    <section class="card" data-accounts>
      <div class="card__head">
        <h2>${inMarkup(['Active Staff Accounts ({count})', { count }])}</h2>
        <small class="muted">Each with a name and password of their own</small>
      </div>
    </section>
    <section class="card">
      <h2>Role Permissions Reference</h2>
      <div class="grid2">${safeHtml(REFERENCE.map(referenceMarkup).join(''))}</div>
    </section>`;
}

const referenceMarkup = ([role, text]: (typeof REFERENCE)[number]) =>
  html`<div><b>${inMarkup(role)}</b><p class="muted">${inMarkup(text)}</p></div>`;

/** Adds the accounts to their card. */
export function drawAccounts(card: HTMLElement, shown: ShownAccounts): void {
  const { accounts, userId, mayManage, now } = shown;
  const table = recordTable<StaffAccount>('Staff accounts', [
    {
      title: 'Username',
      // The person's own row is marked here and gets a dash in the last column, so nobody edits or
      // unlocks their own account from this table.
      cell: ({ id, username }) =>
        id === userId ? safeHtml(html`<bdi>${username}</bdi> ${badge('You', 'info')}`) : username,
    },
    { title: 'Role', cell: roleBadge },
    { title: 'Status', cell: (account) => statusBadge(account, now) },
    { title: 'Created', cell: ({ createdAt }) => dateMarkup(createdAt) },
    { title: 'Actions', cell: (account) => (mayManage && account.id !== userId ? actionsFor(account, now) : '—') },
  ]);
  // The failure is told apart from an empty list: the first asks the person to try again, the
  // second is a valid answer.
  if (accounts instanceof Error) {
    table.drawMessage(
      card,
      html`<div class="report-error" role="alert" data-reading-failed>
        <b>Could not load staff accounts</b>
        <p>${accounts.message}</p>
        <p> Connect, then open this page again.</p>
      </div>`,
    );
  } else if (accounts.length === 0) {
    table.drawMessage(card, ui.empty({ icon: 'users', title: 'No staff accounts found' }));
  } else {
    table.draw(card, { rows: accounts });
  }
}

function roleBadge(account: StaffAccount) {
  // A role that STAFF_ROLES doesn't know still gets a badge, with the server's word as its label.
  const { label, tone, icon } = roleOf(account);
  return badge(label, tone, icon);
}

/**
 * The order of the tests matters: a disabled account reads Disabled even while it is locked. A
 * lock that ends at 10:15:00 shows as locked at 10:14:59 and as active from 10:15:00 on, since the
 * end has to be later than now.
 */
function statusBadge(account: StaffAccount, now: number) {
  if (!account.isActive) return badge('Disabled');
  if (!isLocked(account, now)) return badge('Active', 'ok');
  return badge(['🔒 Locked ({count} fails)', { count: account.failedAttempts }], 'danger');
}

/**
 * Looks at the lock alone and not at isActive, so an account that is disabled and locked can still
 * be unlocked. Without a lock only the edit button remains.
 */
function actionsFor(account: StaffAccount, now: number) {
  const unlock = rowAction('unlock', '🔓 Unlock', { hint: 'Unlock Account' });
  const edit = rowAction('edit', 'Edit', { hint: ['Edit {name}', { name: account.username }] });
  return rowActions(isLocked(account, now) ? unlock : '', edit);
}
