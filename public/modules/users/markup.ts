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

const COLUMNS = ['Username', 'Role', 'Status', 'Created', 'Actions'] as const;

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

export function usersMarkup(shown: ShownAccounts): string {
  const { accounts, mayManage } = shown;
  const count = accounts instanceof Error ? '—' : accounts.length;
  const add = html`<div class="page-head__actions">
    <button type="button" class="btn btn--primary" data-account="">${safeHtml(icons.plus)}<span>Add Staff Account</span></button>
  </div>`;
  return html`<header class="page-head">
      <div>
        <h1 class="page-title">User &amp; Role Management</h1>
        <p class="page-sub">Manage staff accounts, assign roles (Owner, Manager, Cashier) and permissions</p>
      </div>
      ${safeHtml(mayManage ? add : '')}
    </header>
    <section class="card">
      <div class="card__head">
        <h2>${inMarkup(['Active Staff Accounts ({count})', { count }])}</h2>
        <small class="muted">Multi-user RBAC enabled</small>
      </div>
      <div class="table-wrap">
        <table class="table mobile-report-table">
          <thead><tr>${safeHtml(COLUMNS.map((name) => html`<th scope="col">${inMarkup(name)}</th>`).join(''))}</tr></thead>
          <tbody>${safeHtml(rowsOf(shown))}</tbody>
        </table>
      </div>
    </section>
    <section class="card">
      <h2>Role Permissions Reference</h2>
      <div class="grid2">${safeHtml(REFERENCE.map(referenceMarkup).join(''))}</div>
    </section>`;
}

const referenceMarkup = ([role, text]: (typeof REFERENCE)[number]) =>
  html`<div><b>${inMarkup(role)}</b><p class="muted">${inMarkup(text)}</p></div>`;

function rowsOf(shown: ShownAccounts): string {
  const { accounts } = shown;
  const across = (markup: string) => html`<tr><td colspan="${COLUMNS.length}">${safeHtml(markup)}</td></tr>`;
  if (accounts instanceof Error) {
    return across(html`<div class="report-error" role="alert" data-reading-failed>
      <b>Could not load staff accounts</b>
      <p>${accounts.message}</p>
      <p> Nothing is listed rather than an empty list. Reconnect and open this screen again.</p>
    </div>`);
  }
  if (accounts.length === 0) return across(ui.empty({ icon: 'users', title: 'No staff accounts found' }));
  return accounts.map((account) => accountRow(account, shown)).join('');
}

function accountRow(account: StaffAccount, { userId, mayManage, now }: ShownAccounts): string {
  const { username, createdAt } = account;
  const isOwn = account.id === userId;
  const role = roleOf(account);
  const cells = [
    badge(role.badge, role.label, icons[role.icon]),
    statusMarkup(account, now),
    html`<bdi data-no-i18n>${fmt.date(createdAt)}</bdi>`,
    mayManage && !isOwn ? actionsMarkup(account, isLocked(account, now)) : '—',
  ];
  const you = html` <span class="badge badge--info">${inMarkup('You')}</span>`;
  return html`<tr>
    <th scope="row"><bdi>${username}</bdi>${safeHtml(isOwn ? you : '')}</th>
    ${safeHtml(cells.map((cell, at) => cellMarkup(COLUMNS[at + 1] ?? '', cell)).join(''))}
  </tr>`;
}

/** On a phone each value stands beside the name of its column. */
const cellMarkup = (column: string, content: string) =>
  html`<td><span class="report-cell-label" aria-hidden="true">${inMarkup(column)}</span>${safeHtml(content)}</td>`;

function statusMarkup(account: StaffAccount, now: number): string {
  if (!account.isActive) return badge('badge', 'Disabled');
  if (!isLocked(account, now)) return badge('badge badge--ok', 'Active');
  return badge('badge badge--danger', ['🔒 Locked ({count} fails)', { count: account.failedAttempts }]);
}

const badge = (kind: string, phrase: Phrase, icon = '') =>
  html`<span class="${kind}">${safeHtml(icon)}${inMarkup(phrase)}</span>`;

function actionsMarkup({ id, username }: StaffAccount, locked: boolean): string {
  const unlock = html`<button type="button" class="mini-btn" data-unlock="${id}" title="Unlock Account">${inMarkup('🔓 Unlock')}</button>`;
  const name = say(['Edit {name}', { name: username }]);
  const edit = html`<button type="button" class="mini-btn" data-account="${id}" aria-label="${name}">${inMarkup('Edit')}</button>`;
  return locked ? `${unlock} ${edit}` : edit;
}
