/*
 * Locks a bank account through a statement day, lists those locks, and sets the latest statement
 * beside the books. A lock is written only after the day, the entries that the person saw as
 * cleared and the balance have all been checked. It then leaves one row for the reconciliation and
 * ties the cleared entries to it, which is what `needUnlocked` and `confirmedBy` later go by. Sums
 * are kept in minor units and written as decimals for people to read.
 */
import { insert } from '../../../packages/database/insert.ts';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { sum, writeDecimal } from '../../../packages/shared/decimal.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { minorOf } from '../amounts.ts';
import { findBankAccount, type MoneyAccount } from '../money/bank-accounts.ts';
import { needSame } from '../versions.ts';
import { type Clearing, clearings } from './clearing.ts';
import { lockedThrough } from './locks.ts';

/**
 * The balance is decimal text in the currency of the account. The cleared ids are those of journal
 * lines, not of entries or statement lines.
 */
export interface NewReconciliation {
  readonly id: string;
  readonly bank_account_id: string;
  readonly statement_date: string;
  readonly statement_balance: string;
  /** What the person saw as cleared. */
  readonly cleared_line_ids: readonly string[];
  readonly notes: string;
}

/** Locks an account through the day of a statement whose balance is exactly what has cleared. */
export function reconcile(call: Call, asked: NewReconciliation) {
  const account = findBankAccount(call, asked.bank_account_id);
  const { bank, currency } = account;
  const { id, statement_date: date, notes } = asked;
  // The account's currency stands in for the tenant's here, as the balance is written in it.
  const statement = BigInt(minorOf({ tenant: { ...call.tenant, currency } }, asked.statement_balance));
  // A repeated request is answered before the day is checked; otherwise its own lock would refuse
  // it. Only the account, the day and the balance must agree, not the notes or the cleared lines.
  const before = call.book.get('SELECT * FROM server_reconciliations WHERE id = ?', [id]);
  if (before) {
    needSame(
      before.bank_account_id === bank.id &&
        before.statement_date === date &&
        BigInt(Number(before.statement_minor)) === statement,
    );
    return readReconciliation(call, id);
  }
  // Days are compared as text. The empty text of an account that was never reconciled comes before
  // any day, and the locked day itself can't be locked twice.
  const locked = lockedThrough(call, bank.id);
  if (date <= locked) {
    refuse(409, 'ALREADY_RECONCILED', ['This account is reconciled through {date} already.', { date: locked }]);
  }
  if (date > call.today) refuse(422, 'FUTURE_STATEMENT', 'A statement cannot end after today.');

  const entries = [...clearings(call, account)];
  // What cleared after the statement's day stays open for a later one. Entries of earlier
  // reconciliations count again, as the balance covers everything up to that day.
  const cleared = entries.filter(([, { clearedOn }]) => clearedOn !== undefined && clearedOn <= date);
  // Comes before the sums are compared, so that a register that changed meanwhile is reported as
  // that and not as a difference.
  needSameLines(call, account, new Set(cleared.map(([entryId]) => entryId)), asked.cleared_line_ids);
  if (netOf(cleared) !== statement) {
    refuse(409, 'RECONCILIATION_DIFFERENCE', [
      'What has cleared by {date} comes to {cleared}, and the statement says {balance}. Nothing was locked.',
      { date, cleared: amountIn(currency, netOf(cleared)), balance: amountIn(currency, statement) },
    ]);
  }

  // The books count entries by their own date, cleared or not, so the two balances may differ.
  // With 900 cleared and a cheque of 100 still on its way, the statement has 900 and the books
  // 800.
  insert(call.book, 'server_reconciliations', {
    id,
    bank_account_id: bank.id,
    statement_date: date,
    statement_minor: Number(statement),
    book_minor: Number(netOf(entries.filter(([, entry]) => entry.date <= date))),
    notes,
    locked_at: call.now.toISOString(),
    locked_by: call.session.personId,
  });
  // Entries locked by an earlier reconciliation come up again here. Their rows are left as they
  // are, so they keep pointing to the one that locked them first.
  for (const [entryId, { clearedOn = date }] of cleared) {
    call.book.run('INSERT INTO server_reconciled_entries VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING', [
      bank.id,
      entryId,
      id,
      clearedOn,
    ]);
  }
  recordChange(call, {
    entity: 'bank_account',
    id: bank.id,
    action: 'approve',
    after: { reconciled_through: date, balance: amountIn(currency, statement) },
  });
  return readReconciliation(call, id);
}

/** Refuses a lock by somebody who saw another register: something cleared or was taken back meanwhile. */
function needSameLines(
  { book }: Call,
  { id }: MoneyAccount,
  cleared: ReadonlySet<string>,
  seen: readonly string[],
): void {
  // Goes by the ledger account's id, not the bank account's. An entry with two lines on this
  // account needs both to have been seen.
  const lines = book
    .all('SELECT id, journal_entry_id FROM journal_lines WHERE account_id = ?', [id])
    .filter(({ journal_entry_id }) => cleared.has(String(journal_entry_id)));
  const shown = new Set(seen);
  // Equal size and every line shown together mean the same set. Three ids seen against two cleared
  // lines are refused, even if both are among the three.
  if (lines.length === shown.size && lines.every((line) => shown.has(String(line.id)))) return;
  refuse(409, 'REGISTER_CHANGED', 'Something was entered on this account meanwhile. Press Show Entries again.');
}

/**
 * The outer joins keep a reconciliation whose bank account is gone. It then has no name, and its
 * amounts are written in the tenant's currency.
 */
const ROWS = `SELECT r.*, CAST(r.statement_minor AS TEXT) AS statement, CAST(r.book_minor AS TEXT) AS book, b.name, a.currency
  FROM server_reconciliations r
  LEFT JOIN server_bank_accounts b ON b.id = r.bank_account_id LEFT JOIN accounts a ON a.id = b.account_id`;

/** The latest statements first, also those of accounts that are no longer in use. */
export function listReconciliations({ book, tenant }: Call) {
  return book.all(`${ROWS} ORDER BY r.statement_date DESC, r.locked_at DESC`).map((row) => {
    const currency = String(row.currency ?? tenant.currency);
    const amount = (minor: unknown) => writeDecimal(BigInt(String(minor)), exponentOf(currency));
    return {
      id: row.id,
      bank_account_id: row.bank_account_id,
      bank_name: row.name ?? '',
      statement_date: row.statement_date,
      statement_balance: amount(row.statement),
      book_balance: amount(row.book),
      // Only a reconciliation without a difference can be locked.
      difference: amount(0),
      currency,
      status: 'completed',
      notes: row.notes,
      locked_at: row.locked_at,
    };
  });
}

/**
 * Reads through the list so that a new lock, a repeated one and a listed one all have the same
 * shape.
 */
const readReconciliation = (call: Call, id: string) => listReconciliations(call).find((row) => row.id === id);

/**
 * The latest statement through a day, beside the books. They are compared on the last day of the statement: what was posted after
 * it can't stand there yet.
 */
export function reconciliationSummary(call: Call, bankId: string, asOf: string) {
  const account = findBankAccount(call, bankId);
  // Of two statements that end on the same day, the one imported last counts.
  const latest = call.book.get(
    `SELECT period_end, CAST(closing_minor AS TEXT) AS closing FROM server_bank_statements
     WHERE bank_account_id = ? AND period_end <= ? ORDER BY period_end DESC, imported_at DESC LIMIT 1`,
    [bankId, asOf],
  );
  if (!latest) refuse(409, 'BANK_STATEMENT_REQUIRED', 'Import a statement dated on or before the review date.');
  const books = netOf([...clearings(call, account)].filter(([, { date }]) => date <= String(latest.period_end)));
  const closing = BigInt(String(latest.closing));
  // Above zero where the bank has more than the books: a closing balance of 900 beside books of
  // 800 gives 100.
  return {
    bank_account_id: bankId,
    as_of: asOf,
    statement_date: latest.period_end,
    ledger_balance_minor: String(books),
    statement_balance_minor: String(closing),
    difference_minor: String(closing - books),
  };
}

/**
 * Adds up the whole of each entry on the account, not what is left of it to match.
 */
const netOf = (entries: readonly (readonly [string, Clearing])[]) => sum(entries.map(([, { net }]) => net));
const amountIn = (currency: string, minor: bigint) => `${currency} ${writeDecimal(minor, exponentOf(currency))}`;
