import { AccountCode, DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { CLS, classOfType } from '../../../public/shared/account-classes.ts';
import { isOtherAccount, nextOwnCode } from '../../../public/shared/own-codes.ts';
import { emptyOr, oneOf, optional, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { createMaster, editMaster, type FieldStamps, findMaster } from '../masters.ts';
import { minor } from '../read-amounts.ts';
import { keepAlias } from '../sync/aliases.ts';
import { hasUseForType, needNoUse, renameInSchedules } from './account-uses.ts';
import { accountsAbove } from './accounts-above.ts';

export interface NewAccount {
  readonly code: string;
  readonly name: string;
  readonly type: AccountType;
  /** The group under which reports list it, such as "Bank & Cash". */
  readonly sub?: string | null | undefined;
  readonly parentId?: string | null | undefined;
  /** The business's own, unless it is an account at a bank that keeps another. */
  readonly currency?: string | undefined;
}

export const ACCOUNT_TYPES = ['Asset', 'Liability', 'Equity', 'Income', 'Expense'] as const;
export type AccountType = (typeof ACCOUNT_TYPES)[number];

/** An account as devices and imported lists name it. */
export const accountTerms = record({
  code: text(20, { min: 1 }),
  name: text(200, { min: 1 }),
  type: oneOf(...ACCOUNT_TYPES),
  sub_classification: emptyOr(text(60)),
  /** The opening balance, on the side on which the type grows. */
  opening_balance_minor: optional(minor),
});

/** Opens an account, or a deleted one again. Gives the account that has the code already, if there is one. */
export function openAccount(
  call: LedgerCall,
  id: string,
  { code, name, type, sub, parentId = null, currency = call.tenant.currency }: NewAccount,
  stamps?: FieldStamps,
): { id: string; isNew: boolean } {
  const { book, tenant } = call;
  const said = { name, ...(sub && { sub_classification: sub }) };
  const held = book.get('SELECT id, sync_state FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, code]);
  if (held && held.sync_state !== 'deleted') {
    const heldId = String(held.id);
    keepAlias(call, id, heldId);
    editMaster(call, 'account', heldId, said, stamps ?? {});
    return { id: heldId, isNew: false };
  }
  if (held && held.id !== id) giveUpCode(call, held);
  if (findMaster(call, 'account', id)) {
    editMaster(call, 'account', id, { code, ...said, type, active: 1 });
    return { id, isNew: false };
  }
  if (parentId) checkParent(call, parentId, type);
  const terms = { code, name, type, sub_classification: sub ?? null, parent_id: parentId, currency };
  createMaster(call, 'account', id, terms, stamps);
  return { id, isNew: true };
}

/** A device that hasn't heard of the deletion may still post to the old account, and that must not end up in the new one. */
const giveUpCode = ({ book }: LedgerCall, { id = null }: SqlRow) =>
  book.run("UPDATE accounts SET code = code || '~' || id WHERE id = ?", [id]);

/**
 * The code of an account that a device opened, unless another device gave the same one to another account by itself. One that
 * begins with a balance of its own is always another.
 */
export function codeOfNew(
  { book, tenant }: LedgerCall,
  { code, name }: Pick<NewAccount, 'code' | 'name'>,
  opening: number,
): string {
  const holderOf = (wanted: string) =>
    book.get('SELECT name, sync_state FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, wanted]);
  const holder = holderOf(code);
  if (!holder || holder.sync_state === 'deleted' || !isOtherAccount(code, holder.name, opening === 0 ? name : null))
    return code;
  const free = nextOwnCode(code, (next) => holderOf(next) !== undefined);
  return free ?? refuse(409, 'ACCOUNT_CODE_TAKEN', ['There is an account with the code {code} already.', { code }]);
}

/**
 * Puts accounts into the chart again to which a device posted before it heard that they were deleted. One that is only out of use
 * comes back where nothing else will do: what was sold or spent by bank is left to another account. Neither is the main one again.
 */
export function bringBackAccounts(call: LedgerCall, kind: string, document: Readonly<Record<string, unknown>>): void {
  const { cash_account_id, expense_account_id, lines, payment_splits: sources } = document;
  const idsIn = (rows: unknown, field: string) =>
    Array.isArray(rows) ? rows.filter(isRecord).map((row) => row[field]) : [];
  const named = [...idsIn(sources, 'cash_account_id'), ...idsIn(lines, 'account_id')];
  if (kind === 'payment') named.push(cash_account_id);
  for (const id of new Set([...named, cash_account_id, expense_account_id])) {
    const account = isUuid(id) ? findMaster(call, 'account', id) : undefined;
    const isDeleted = account?.sync_state === 'deleted';
    const isClosed = account?.active === 0 && named.includes(id);
    if (!account || !(isDeleted || isClosed)) continue;
    const code = String(account.code).replace(`~${id}`, '');
    const isTaken = (wanted: string) =>
      call.book.get('SELECT 1 FROM accounts WHERE tenant_id = ? AND code = ? AND id <> ?', [
        call.tenant.id,
        wanted,
        String(id),
      ]) !== undefined;
    const free = isTaken(code) ? nextOwnCode(code, isTaken) : code;
    editMaster(call, 'account', String(id), { code: free ?? String(account.code), active: 1 });
    const main = call.book.get('SELECT id FROM server_bank_accounts WHERE account_id = ? AND is_main = 1', [
      String(id),
    ]);
    if (main) editMaster(call, 'bank_account', String(main.id), { is_main: 0 });
  }
}

/** Gives an account another code or type while nothing has been posted to it. */
export function moveAccount(
  call: LedgerCall,
  account: SqlRow,
  { code = String(account.code), type = account.type as AccountType }: Partial<Pick<NewAccount, 'code' | 'type'>>,
): void {
  if (code === account.code && type === account.type) return;
  const id = String(account.id);
  needOwnAccount(account);
  if (hasPostings(call, id)) {
    refuse(409, 'ACCOUNT_IN_USE', [
      '{name} has postings: its code and type stay as they are.',
      { name: String(account.name) },
    ]);
  }
  if (type !== account.type) needFreeType(call, account);
  const held = call.book.get('SELECT id, sync_state FROM accounts WHERE tenant_id = ? AND code = ? AND id <> ?', [
    call.tenant.id,
    code,
    id,
  ]);
  if (held && held.sync_state !== 'deleted') {
    refuse(409, 'ACCOUNT_CODE_TAKEN', ['There is an account with the code {code} already.', { code }]);
  }
  if (held) giveUpCode(call, held);
  editMaster(call, 'account', id, { code, type });
  if (code !== account.code) renameInSchedules(call, String(account.code), code);
}

/** What was chosen for its type would post to the wrong side of the books. */
function needFreeType(call: LedgerCall, account: SqlRow): void {
  if (hasAccountsBelow(call, String(account.id))) {
    refuse(422, 'PARENT_TYPE_MISMATCH', 'An account stands under one of its own type.');
  }
  if (hasUseForType(call, account)) {
    refuse(409, 'ACCOUNT_IN_USE', ['{name} is in use: its type stays as it is.', { name: String(account.name) }]);
  }
}

/** Takes an account out of the chart while nothing has been posted to it, and nothing is about to be. */
export function removeAccount(call: LedgerCall, id: string): void {
  const account = liveAccount(call, id);
  needOwnAccount(account);
  if (hasPostings(call, id) || hasAccountsBelow(call, id))
    refuse(409, 'ACCOUNT_IN_USE', [
      '{name} has postings or accounts under it. Make it inactive instead.',
      { name: String(account.name) },
    ]);
  needNoUse(call, account);
  publishChange(call, 'account', 'DELETE', id);
}

/** Reports would list an expense among the loans. */
export function needOwnGroup(type: AccountType, sub: string | null | undefined): void {
  const groups = Object.values(CLS).filter((group) => sub && group.sub.includes(sub));
  if (groups.length === 0 || groups.includes(CLS[classOfType(type)])) return;
  refuse(422, 'SUB_CLASSIFICATION_MISMATCH', 'Choose a sub-classification of the same type.');
}

/** Refuses to put an account out of use to which something will post: a service that names it could not be sold any more. */
export function needUnused(call: LedgerCall, account: SqlRow): void {
  needOwnAccount(account);
  needNoUse(call, account);
}

export function liveAccount(call: LedgerCall, id: string): SqlRow {
  const account = findMaster(call, 'account', id);
  if (!account || account.sync_state === 'deleted') refuse(404, 'ACCOUNT_NOT_FOUND', 'There is no such account.');
  return account;
}

/** What was spent goes to an expense account that is in use. */
export function needExpenseAccount(call: LedgerCall, id: string): SqlRow {
  const account = liveAccount(call, id);
  if (account.type === 'Expense' && account.active === 1) return account;
  return refuse(422, 'EXPENSE_ACCOUNT_REQUIRED', [
    '{name} is no expense account that is in use.',
    { name: String(account.name) },
  ]);
}

/** Sales tax, and what an expense costs of which nobody says more: a business may rename them, but each posting looks them up. */
const LOOKED_UP: readonly string[] = [AccountCode.TaxReceivable, AccountCode.TaxPayable, AccountCode.OtherExpenses];
const SYSTEM_CODES = new Set(
  DEFAULT_CHART.filter(({ code, system }) => system || LOOKED_UP.includes(code)).map(({ code }) => code),
);

/** An account that writers find by its code. */
export const isSystemAccount = ({ code }: SqlRow): boolean => SYSTEM_CODES.has(String(code));

/** Refuses what would keep the system from posting. */
function needOwnAccount(account: SqlRow): void {
  if (!isSystemAccount(account)) return;
  refuse(409, 'ACCOUNT_IN_USE', [
    '{name} is one of the accounts that the system itself posts to.',
    { name: String(account.name) },
  ]);
}

/** A service that was given for nothing brings no line, yet devices take no sale whose account they don't know as income. */
export const hasPostings = ({ book }: LedgerCall, id: string): boolean =>
  book.get(
    `SELECT 1 FROM journal_lines WHERE account_id = ?1
     UNION ALL SELECT 1 FROM sale_service_items WHERE revenue_account_id = ?1 LIMIT 1`,
    [id],
  ) !== undefined;

/** Whether closed statements tell of an account: where it stands in them changes with the chart. */
export const isInClosedBooks = ({ book, tenant }: LedgerCall, id: string): boolean =>
  book.get(
    `SELECT 1 FROM fiscal_periods WHERE tenant_id = ? AND status <> 'open'
     AND end_date >= (SELECT MIN(entry_date) FROM account_days WHERE account_id = ?) LIMIT 1`,
    [tenant.id, id],
  ) !== undefined;

export const hasAccountsBelow = ({ book }: LedgerCall, id: string): boolean =>
  book.get("SELECT 1 FROM accounts WHERE parent_id = ? AND sync_state <> 'deleted' LIMIT 1", [id]) !== undefined;

/** An account stands under one of its own type, and never under itself. */
export function checkParent(call: LedgerCall, parentId: string, type: AccountType, id?: string): void {
  const parent = liveAccount(call, parentId);
  if (parent.type !== type) refuse(422, 'PARENT_TYPE_MISMATCH', 'An account stands under one of its own type.');
  if (id && accountsAbove(call.book, parentId).includes(id)) {
    refuse(422, 'PARENT_CIRCLE', 'An account cannot stand under itself.');
  }
}

/** What is debited to an account by now less what is credited, in minor units. */
export const balanceOf = ({ book }: Pick<LedgerCall, 'book'>, accountId: string): number =>
  Number(
    book.get('SELECT SUM(net_minor) AS net FROM server_account_months WHERE account_id = ?', [accountId])?.net ?? 0,
  );
