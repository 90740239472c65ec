import { sum } from '../../shared/decimal.ts';
import { exactToNumber } from '../offline/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../sqlite-like.ts';
import { lateRows } from './late-rows.ts';
import { minorColumn, textColumn } from './ledger-columns.ts';
import { type Account, accountTotals, chart, LAST_DAY } from './ledger-totals.ts';

/**
 * What the book answers about its accounts and parties. Entries that the server replaced count nowhere. A balance is
 * debit less credit: what a customer owes is positive, what is owed to a supplier negative. Amounts are minor units.
 */

export interface TrialBalance {
  debits: number;
  credits: number;
  balanced: boolean;
}

export interface AccountBalance extends Omit<Account, 'id'> {
  accountId: string;
  balanceMinor: number;
}

export interface StatementRow {
  entryId: string;
  date: string;
  reference: string | null;
  memo: string | null;
  sourceType: string | null;
  /** Of the sale from which it came, only in the statement of a customer or supplier. */
  saleNotes?: string | null;
  debitMinor: number;
  creditMinor: number;
  /** After this row. */
  balanceMinor: number;
}

export interface LedgerRow extends StatementRow {
  partyId: string | null;
}

/** What was posted to an account, in the order of its days. Each row is read when somebody looks at it. */
export interface AccountPostings {
  readonly length: number;
  /** What was brought into the book, debit less credit. It is in no other sum but the balance. */
  readonly opening: bigint;
  readonly debits: bigint;
  readonly credits: bigint;
  readonly debitEntries: number;
  readonly creditEntries: number;
  at(place: number): LedgerRow | undefined;
}

/** The lines that count, each with its entry. */
const LINES = "journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'";

/** The plus sign keeps SQLite to the index of the party. */
const OWED = '+l.account_id IN (SELECT id FROM accounts WHERE is_control = 1)';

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

export function localAccountLedger(db: SqliteLike, accountId: string): LedgerRow[] {
  return ledgerOf(db, 'account_id', accountId);
}

export function localAccountLedgerByCode(db: SqliteLike, code: string): LedgerRow[] | null {
  const id = accountIdOf(db, code);
  return id === null ? null : localAccountLedger(db, id);
}

/** Null for a code that the book doesn't hold. */
export function localAccountPostings(db: SqliteLike, code: string): AccountPostings | null {
  const id = accountIdOf(db, code);
  if (id === null) return null;
  // Who reads the first lines alone, as a general ledger does, doesn't wait for the sums of years.
  let known: AccountSums | undefined;
  const sums = () => {
    known ??= sumUp(db, id);
    return known;
  };
  return {
    get length() {
      return sums().length;
    },
    get opening() {
      return sums().opening;
    },
    get debits() {
      return sums().debits;
    },
    get credits() {
      return sums().credits;
    },
    get debitEntries() {
      return sums().debitEntries;
    },
    get creditEntries() {
      return sums().creditEntries;
    },
    at: lateRows<LedgerRow>(() => sums().length, {
      first: (count) => withBalances(endOf(db, id, 'ASC', count)),
      last(count) {
        let balance = sums().closing;
        return endOf(db, id, 'DESC', count).map((line) => {
          const row = rowOf(line, balance);
          balance = exact('A running balance', balance, -row.debitMinor, row.creditMinor);
          return row;
        });
      },
      all: () => localAccountLedger(db, id),
      around: readerByDay(db, id),
    }),
  };
}

interface AccountSums extends Omit<AccountPostings, 'at'> {
  /** Debit less credit. */
  readonly closing: number;
}

function sumUp(db: SqliteLike, id: string): AccountSums {
  const [all, opening] = [sumsOf(db, id), openingOf(db, id)];
  return {
    length: all.lines,
    opening: opening.debits - opening.credits,
    debits: all.debits - opening.debits,
    credits: all.credits - opening.credits,
    debitEntries: all.debitEntries - opening.debitEntries,
    creditEntries: all.creditEntries - opening.creditEntries,
    closing: exactToNumber(all.debits - all.credits, 'An account balance'),
  };
}

/** Of what the book keeps of each account and day. */
const SUMS = `SUM(lines) AS lines, CAST(SUM(debit_minor) AS TEXT) AS debits, CAST(SUM(credit_minor) AS TEXT) AS credits,
  SUM(debit_lines) AS debitEntries, SUM(credit_lines) AS creditEntries`;

const readSums = (row: SqlRow | undefined) => ({
  lines: Number(row?.lines ?? 0),
  debits: minorColumn(row?.debits),
  credits: minorColumn(row?.credits),
  debitEntries: Number(row?.debitEntries ?? 0),
  creditEntries: Number(row?.creditEntries ?? 0),
});

/** All that was posted to an account. */
const sumsOf = (db: SqliteLike, accountId: string, to = LAST_DAY) =>
  readSums(db.get(`SELECT ${SUMS} FROM account_days WHERE account_id = ? AND entry_date <= ?`, [accountId, to]));

const openingOf = (db: SqliteLike, accountId: string, to = LAST_DAY) =>
  readSums(
    db.get(`SELECT ${SUMS} FROM account_days WHERE account_id = ? AND entry_date <= ? AND is_opening`, [accountId, to]),
  );

/** Its lines entry by entry, as the index of the days has them. */
const BY_DAY = `
  journal_entries e INDEXED BY idx_je_day CROSS JOIN journal_lines l ON l.journal_entry_id = e.id AND l.account_id = ?1
  WHERE e.tenant_id = (SELECT tenant_id FROM accounts WHERE id = ?1) AND e.state <> 'superseded'`;

/** The first or the last lines, those first that stand at that end. The index of the days leads to them. */
function endOf(db: SqliteLike, accountId: string, order: 'ASC' | 'DESC', count: number): LedgerLine[] {
  const found = db.get(
    `SELECT json_group_array(json(line)) AS lines FROM (
       SELECT json_array(${LEDGER_LINE}) AS line FROM ${BY_DAY}
       ORDER BY e.entry_date ${order}, e.created_at ${order}, e.rowid ${order}, l.line_no ${order} LIMIT ?2)`,
    [accountId, count],
  );
  return JSON.parse(String(found?.lines));
}

/** Reads the lines of the day on which a place of the ledger lies. How many each day has is counted once. */
function readerByDay(db: SqliteLike, id: string) {
  interface Day {
    readonly day: string;
    readonly from: number;
    readonly end: number;
    /** Before its first line. */
    readonly balance: number;
  }
  let days: readonly Day[] | undefined;

  function countDays(): readonly Day[] {
    let [from, balance] = [0, 0];
    const rows = db.all(
      `SELECT entry_date AS day, SUM(lines) AS lines, CAST(SUM(debit_minor - credit_minor) AS TEXT) AS net
       FROM account_days WHERE account_id = ? GROUP BY entry_date ORDER BY entry_date`,
      [id],
    );
    return rows.map(({ day, lines, net }) => {
      const one = { day: String(day), from, end: from + Number(lines), balance };
      from = one.end;
      balance = exact('A running balance', balance, exactToNumber(minorColumn(net), 'A running balance'));
      return one;
    });
  }

  return (place: number) => {
    days ??= countDays();
    const found = days.find(({ end }) => place < end);
    if (!found) return undefined;
    const lines = db.get(
      `SELECT json_group_array(json(line)) AS lines FROM (
         SELECT json_array(${LEDGER_LINE}) AS line FROM ${BY_DAY} AND e.entry_date = ?2
         ORDER BY e.created_at, e.rowid, l.line_no)`,
      [id, found.day],
    );
    return { from: found.from, rows: withBalances(JSON.parse(String(lines?.lines)), found.balance) };
  };
}

/** What is owed by or to the party. An expense that names its supplier is no debt: what was not paid stands beside it. */
export function localPartyStatement(db: SqliteLike, partyId: string): StatementRow[] {
  const notes = new Map(
    db
      .all(
        `SELECT e.id, s.notes FROM ${LINES} JOIN sales s ON s.id = e.source_id AND e.source_type = 'sale'
         WHERE l.party_id = ? AND s.notes IS NOT NULL`,
        [partyId],
      )
      .map(({ id, notes }) => [String(id), String(notes)]),
  );
  return ledgerOf(db, 'party_id', partyId, OWED).map(({ partyId: _, ...row }) => {
    const saleNotes = notes.get(row.entryId);
    return saleNotes === undefined ? row : { ...row, saleNotes };
  });
}

export function localPartyBalance(db: SqliteLike, partyId: string): number {
  return exactToNumber(balanceOf(db, `l.party_id = ? AND ${OWED}`, partyId), 'A party balance');
}

function accountIdOf(db: SqliteLike, code: string): string | null {
  return textColumn(db.get('SELECT id FROM accounts WHERE code = ?', [code])?.id);
}

function balanceOf(db: SqliteLike, condition: string, id: string): bigint {
  const row = db.get(
    `SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS balance FROM ${LINES} WHERE ${condition}`,
    [id],
  );
  return minorColumn(row?.balance);
}

const LEDGER_LINE = `e.id, e.entry_date, e.reference, COALESCE(l.memo, e.memo), e.source_type, l.party_id,
  l.debit_minor, l.credit_minor`;

/**
 * In the order of posting, also of entries that a download wrote in one moment. All rows come as one text: fetched one by one, those
 * of a year's sales would take three times as long.
 */
function ledgerOf(db: SqliteLike, column: 'account_id' | 'party_id', id: string, condition = 'TRUE'): LedgerRow[] {
  const found = db.get(
    `SELECT json_group_array(json_array(${LEDGER_LINE}) ORDER BY e.entry_date, e.created_at, e.rowid, l.line_no) AS lines
     FROM ${LINES} WHERE l.${column} = ? AND ${condition}`,
    [id],
  );
  return withBalances(JSON.parse(String(found?.lines)));
}

function withBalances(lines: readonly LedgerLine[], opening = 0): LedgerRow[] {
  let balance = opening;
  return lines.map((line) => {
    const row = rowOf(line, 0);
    balance = exact('A running balance', balance, row.debitMinor, -row.creditMinor);
    row.balanceMinor = balance;
    return row;
  });
}

function rowOf(line: LedgerLine, balanceMinor: number): LedgerRow {
  const [entryId, date, reference, memo, sourceType, partyId, debit, credit] = line;
  const [debitMinor, creditMinor] = [exact('A debit', debit), exact('A credit', credit)];
  return { entryId, date, reference, memo, sourceType, partyId, debitMinor, creditMinor, balanceMinor };
}

type Text = string | null;
type LedgerLine = [
  entryId: string,
  date: string,
  ...[reference: Text, memo: Text, sourceType: Text, partyId: Text],
  ...[debit: number, credit: number],
];

/** The sum of some whole numbers. What a number can't hold is refused. */
function exact(what: string, ...amounts: readonly number[]): number {
  const total = amounts.reduce((sum, amount) => sum + amount, 0);
  return Number.isSafeInteger(total) ? total : exactToNumber(sum(amounts.map(BigInt)), what);
}
