import { exactToNumber } from '../posting/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../sqlite-like.ts';
import { minorColumn, textColumn } from './ledger-columns.ts';
import { type Account, accountTotals, chart, LAST_DAY } from './ledger-totals.ts';

/**
 * What the accounts and parties of a book stand at, in minor units. Entries that the server replaced count nowhere. A
 * balance is debit less credit: what a customer owes is positive, what is owed to a supplier negative.
 */

/** The lines that count, each with its entry. */
export const LINES = "journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'";

/** Picks what a party owes or is owed. The plus sign keeps SQLite to the index of the party. */
export const OWED = '+l.account_id IN (SELECT id FROM accounts WHERE is_control = 1)';

export interface TrialBalance {
  debits: number;
  credits: number;
  balanced: boolean;
}

export interface AccountBalance extends Omit<Account, 'id'> {
  accountId: string;
  balanceMinor: number;
}

export function localTrialBalance(db: SqliteLike): TrialBalance {
  const row = db.get(
    'SELECT CAST(SUM(debit_minor) AS TEXT) AS debits, CAST(SUM(credit_minor) AS TEXT) AS credits FROM account_days',
  );
  const [debits, credits] = [minorColumn(row?.debits), minorColumn(row?.credits)];
  return {
    debits: exactToNumber(debits, 'A trial balance'),
    credits: exactToNumber(credits, 'A trial balance'),
    balanced: debits === credits,
  };
}

export function localAccountBalance(db: SqliteLike, accountId: string): number {
  const { debits, credits } = sumsOf(db, accountId);
  return exactToNumber(debits - credits, 'An account balance');
}

export interface BalanceOptions {
  excludeOpening?: boolean | undefined;
  /** Leaves out what is dated after this day, such as wages that were posted for the end of the month. */
  to?: string | undefined;
}

/** Null for a code that the book doesn't hold: an account that was never posted to has 0. */
export function localAccountBalanceByCode(
  db: SqliteLike,
  code: string,
  { excludeOpening = false, to }: BalanceOptions = {},
): number | null {
  const id = accountIdOf(db, code);
  if (id === null) return null;
  const [all, opening] = [sumsOf(db, id, to), excludeOpening ? openingOf(db, id, to) : readSums(undefined)];
  return exactToNumber(all.debits - all.credits - opening.debits + opening.credits, 'An account balance');
}

/** Every account of the chart, by code, with all that was posted to it or with what was through a day. */
export function localAccountBalances(db: SqliteLike, { to }: Pick<BalanceOptions, 'to'> = {}): AccountBalance[] {
  const balances = new Map(
    accountTotals(db, { to }).map(({ id, debit, credit }) => [id, minorColumn(debit) - minorColumn(credit)]),
  );
  return chart(db).map(({ id, ...account }) => ({
    accountId: id,
    ...account,
    balanceMinor: exactToNumber(balances.get(id) ?? 0n, 'An account balance'),
  }));
}

export function localPartyBalance(db: SqliteLike, partyId: string): number {
  const row = db.get(
    `SELECT CAST(SUM(s.net_minor) AS TEXT) AS balance
     FROM accounts a CROSS JOIN party_sums s ON s.account_id = a.id AND s.party_id = ? WHERE a.is_control = 1`,
    [partyId],
  );
  return exactToNumber(minorColumn(row?.balance), 'A party balance');
}

/** Adds up `account_days`, in which the book keeps what each day brought to each account. */
const SUMS = `SUM(lines) AS lines, CAST(SUM(debit_minor) AS TEXT) AS debits, CAST(SUM(credit_minor) AS TEXT) AS credits,
  SUM(debit_lines) AS debitEntries, SUM(credit_lines) AS creditEntries, MAX(iif(lines > 0, entry_date, '')) AS lastDay`;

const readSums = (row: SqlRow | undefined) => ({
  lines: Number(row?.lines ?? 0),
  debits: minorColumn(row?.debits),
  credits: minorColumn(row?.credits),
  debitEntries: Number(row?.debitEntries ?? 0),
  creditEntries: Number(row?.creditEntries ?? 0),
  lastDay: textColumn(row?.lastDay) ?? '',
});

/** All that was posted to an account, or what was through a day. */
export const sumsOf = (db: SqliteLike, accountId: string, to = LAST_DAY) =>
  readSums(db.get(`SELECT ${SUMS} FROM account_days WHERE account_id = ? AND entry_date <= ?`, [accountId, to]));

/** The part of `sumsOf` that opening balances brought. */
export const openingOf = (db: SqliteLike, accountId: string, to = LAST_DAY) =>
  readSums(
    db.get(`SELECT ${SUMS} FROM account_days WHERE account_id = ? AND entry_date <= ? AND is_opening`, [accountId, to]),
  );

export function accountIdOf(db: SqliteLike, code: string): string | null {
  return textColumn(db.get('SELECT id FROM accounts WHERE code = ?', [code])?.id);
}
