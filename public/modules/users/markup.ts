import { pageHead } from '../../components/page-head.ts';
import { recordTable } from '../../components/record-table.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml, ui } from '../../core.ts';
import { isLocked, roleOf, type StaffAccount } from './accounts.ts';

export interface ShownAccounts {
  /** Why the list is missing, where it is. */
  readonly accounts: readonly StaffAccount[] | Error;
  /** The person at the screen. */
  readonly userId: string | undefined;
  readonly mayManage: boolean;
  readonly now: number;
}

const REFERENCE: readonly (readonly [role: string, text: string])[] = [
  [
    'Owner (Full Admin)',
    'Complete control over business profile, accounting ledger, profit reports, backups, user accounts, and financial settings.',
  ],
  [
    'Manager',
    'Manages sales, purchases, stock reordering and expenses. Cannot change staff accounts, modify system backups or wipe business records.',
  ],
  [
    'Cashier (POS & Checkout)',
    'Fast checkout access (POS, New Invoices, Inventory lookup, Customer lookup). Financial reports, journal entries, and system settings are hidden.',
  ],
];

export const restrictedMarkup = () =>
  ui.empty({
    icon: 'shield',
    title: 'Access Restricted',
    hint: 'Your role needs user management permission.',
  });

export function usersMarkup({ accounts, mayManage }: ShownAccounts): string {
  const count = accounts instanceof Error ? '—' : accounts.length;
  const add = html`<button type="button" class="btn btn--primary" data-act="add">${safeHtml(icons.plus)}<span>Add Staff Account</span></button>`;
  const head = pageHead({
    title: 'User & Role Management',
    about: 'Manage staff accounts, assign roles (Owner, Manager, Cashier) and permissions',
    actions: mayManage ? add : '',
  });
  return html`${safeHtml(head)}
    <section class="card" data-accounts>
      <div class="card__head">
        <h2>${inMarkup(['Active Staff Accounts ({count})', { count }])}</h2>
        <small class="muted">Multi-user RBAC enabled</small>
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
  const you = html` <span class="badge badge--info">${inMarkup('You')}</span>`;
  const table = recordTable<StaffAccount>('Staff accounts', [
    {
      title: 'Username',
      cell: ({ id, username }) => html`<bdi>${username}</bdi>${safeHtml(id === userId ? you : '')}`,
    },
    { title: 'Role', cell: roleMarkup },
    { title: 'Status', cell: (account) => statusMarkup(account, now) },
    { title: 'Created', cell: ({ createdAt }) => html`<bdi data-no-i18n>${fmt.date(createdAt)}</bdi>` },
    {
      title: 'Actions',
      cell: (account) => (mayManage && account.id !== userId ? actionsMarkup(account, isLocked(account, now)) : '—'),
    },
  ]);
  if (accounts instanceof Error) {
    table.drawMessage(
      card,
      html`<div class="report-error" role="alert" data-reading-failed>
        <b>Could not load staff accounts</b>
        <p>${accounts.message}</p>
        <p> Nothing is listed rather than an empty list. Reconnect and open this screen again.</p>
      </div>`,
    );
  } else if (accounts.length === 0) {
    table.drawMessage(card, ui.empty({ icon: 'users', title: 'No staff accounts found' }));
  } else {
    table.draw(card, { rows: accounts });
  }
}

function roleMarkup(account: StaffAccount): string {
  const { badge: kind, label, icon } = roleOf(account);
  return badge(kind, label, icons[icon]);
}

function statusMarkup(account: StaffAccount, now: number): string {
  if (!account.isActive) return badge('badge', 'Disabled');
  if (!isLocked(account, now)) return badge('badge badge--ok', 'Active');
  return badge('badge badge--danger', ['🔒 Locked ({count} fails)', { count: account.failedAttempts }]);
}

const badge = (kind: string, phrase: Phrase, icon = '') =>
  html`<span class="${kind}">${safeHtml(icon)}${inMarkup(phrase)}</span>`;

function actionsMarkup({ username }: StaffAccount, locked: boolean): string {
  const unlock = html`<button type="button" class="mini-btn" data-act="unlock" title="Unlock Account">${inMarkup('🔓 Unlock')}</button>`;
  const name = say(['Edit {name}', { name: username }]);
  const edit = html`<button type="button" class="mini-btn" data-act="edit" aria-label="${name}">${inMarkup('Edit')}</button>`;
  return locked ? `${unlock} ${edit}` : edit;
}
