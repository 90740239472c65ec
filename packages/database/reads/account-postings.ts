import { exactToNumber } from '../posting/exact-amounts.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { accountIdOf, openingOf, sumsOf } from './balances.ts';
import { lateRows } from './late-rows.ts';
import {
  exactSum,
  LEDGER_LINE,
  type LedgerLine,
  type LedgerRow,
  localAccountLedger,
  rowOf,
  withBalances,
} from './ledger.ts';
import { minorColumn } from './ledger-columns.ts';

/** What was posted to an account, in the order of its days. Each row is read when somebody looks at it. */
export interface AccountPostings {
  readonly length: number;
  /** What was brought into the book, debit less credit. It is in no other sum but the balance. */
  readonly opening: bigint;
  readonly debits: bigint;
  readonly credits: bigint;
  readonly debitEntries: number;
  readonly creditEntries: number;
  /** The day of the last line; empty without one. */
  readonly lastDay: string;
  at(place: number): LedgerRow | undefined;
}

/** Null for a code that the book doesn't hold. Whoever scrolls through years reads only the lines that are looked at. */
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
    get lastDay() {
      return sums().lastDay;
    },
    at: lateRows<LedgerRow>(() => sums().length, {
      first: (count) => withBalances(endOf(db, id, 'ASC', count)),
      last(count) {
        let balance = sums().closing;
        return endOf(db, id, 'DESC', count).map((line) => {
          const row = rowOf(line, balance);
          balance = exactSum('A running balance', balance, -row.debitMinor, row.creditMinor);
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
    lastDay: all.lastDay,
    closing: exactToNumber(all.debits - all.credits, 'An account balance'),
  };
}

/** The lines of an account entry by entry, as the index of the days has them. */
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
    /** What the account held before the day's first line. */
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
      balance = exactSum('A running balance', balance, exactToNumber(minorColumn(net), 'A running balance'));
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
