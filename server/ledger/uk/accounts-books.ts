import { chart } from '../../../packages/database/reads/ledger-totals.ts';
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import type { DayRange, JournalSources, PostedJournal } from '../../../public/shared/uk/accounts-data.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { type AccountSums, BROUGHT_IN } from '../statements/account-sums.ts';
import type { BooksOfPeriod } from '../statements/financial-statements.ts';
import { declaredCompany } from './company-profile.ts';
import { sha256Of } from './digest.ts';
import type { Source } from './preparation-kind.ts';

/** A year end in the United Kingdom is prepared in pence, and nothing is translated. */
export function needSterling({ tenant }: Pick<ReadCall, 'tenant'>): void {
  if (tenant.currency === 'GBP') return;
  refuse(409, 'UK_CURRENCY_REQUIRED', [
    'The books of this business are kept in {currency}. A UK year end is prepared from books in GBP.',
    { currency: tenant.currency },
  ]);
}

/** The chart as the preparation workspaces name accounts. */
export const tellChart = ({ book, tenant }: ReadCall) =>
  book
    .all(
      `SELECT id, code, name, type, active, is_control FROM accounts
       WHERE tenant_id = ? AND sync_state <> 'deleted' ORDER BY code`,
      [tenant.id],
    )
    .map(({ id, code, name, type, active, is_control }) => ({
      id: String(id),
      code: String(code),
      name: String(name),
      type: String(type),
      active: active === 1,
      isControl: is_control === 1,
    }));

/** The journals of a period, for the evidence that names their lines. One that was taken back later still counts. */
export function journalSources({ book, tenant }: ReadCall, { start, end }: DayRange): JournalSources {
  const rows = book.all(
    `SELECT e.id AS entry, e.entry_date, e.source_type, e.source_id, e.reference, l.id, l.account_id,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     FROM journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.tenant_id = ? AND e.state <> 'superseded' AND e.entry_date BETWEEN ? AND ?
     ORDER BY e.entry_date, e.rowid, l.line_no`,
    [tenant.id, start, end],
  );
  const entries = new Map<string, PostedJournal & { lines: PostedJournal['lines'][number][] }>();
  for (const { entry, entry_date, source_type, source_id, reference, id, account_id, debit, credit } of rows) {
    const key = String(entry);
    const known = entries.get(key) ?? {
      id: key,
      entry_date: String(entry_date),
      source_type: source_type === 'manual' ? null : String(source_type),
      source_id: source_id === null ? null : String(source_id),
      reference: reference === null ? null : String(reference),
      reversal_of: source_type === 'reversal' ? String(source_id) : null,
      lines: [],
    };
    known.lines.push({
      id: String(id),
      account_id: String(account_id),
      debit_minor: String(debit),
      credit_minor: String(credit),
    });
    entries.set(key, known);
  }
  // The books are kept in one currency: no line was ever translated.
  return { period: { start, end }, entries: [...entries.values()], metadata: [] };
}

/**
 * A digest of all that was posted on these days. The ids of the entries are enough, because an entry never changes once it is
 * posted, and a large book is read quickly.
 */
export function ledgerSource(
  { book, tenant }: Pick<ReadCall, 'book' | 'tenant'>,
  { start, end }: Partial<DayRange> & { end: string },
): Source {
  const entries = book.all(
    `SELECT id FROM journal_entries WHERE tenant_id = ? AND state <> 'superseded' AND entry_date BETWEEN ? AND ? ORDER BY id`,
    [tenant.id, start ?? '', end],
  );
  return {
    name: start ? `The ledger from ${start} to ${end}` : `The ledger through ${end}`,
    sha256: sha256Of(entries.map(({ id }) => id)),
  };
}

export interface LateOpening {
  readonly day: string;
  /** Income or costs came in as opening balances, which no period counts. */
  readonly hasResults: boolean;
  /** Whether the book has income or costs from before that day. */
  readonly isBegun: boolean;
  /** The equity accounts that hold a part of those balances. */
  readonly equity: readonly string[];
}

/** Set if the business brought in its balances during the period, and its earlier result is missing or came in with them. */
export function openedWithin(call: ReadCall, days: DayRange): LateOpening | undefined {
  const { book, tenant } = call;
  const { start, end } = days;
  const opened = book.all(
    `SELECT MIN(e.entry_date) AS day, l.account_id, a.type, SUM(l.debit_minor - l.credit_minor) <> 0 AS is_held
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id
     WHERE e.tenant_id = ?1 AND e.entry_date > ?2 AND e.entry_date <= ?3 AND ${BROUGHT_IN}
     GROUP BY l.account_id ORDER BY day`,
    [tenant.id, start, end],
  );
  const [first] = opened;
  if (!first) return undefined;
  const equity = opened
    .filter(({ type, is_held }) => type === 'Equity' && is_held === 1)
    .map(({ account_id }) => String(account_id));
  const hasResults = opened.some(({ type }) => type === 'Income' || type === 'Expense');
  const moved = movedOn(call, days);
  const day = moved ?? String(first.day);
  const since = [start, shift(day, { months: -1 })].sort()[0] ?? start;
  const earned = book.get(
    `SELECT 1 FROM account_days d JOIN accounts a ON a.id = d.account_id
     WHERE a.type IN ('Income', 'Expense') AND d.lines > 0 AND d.entry_date >= ? AND d.entry_date < ?`,
    [since, day],
  );
  // The earlier result is complete once journals have entered it against the equity that came in.
  const isComplete = earned && (!moved || equityOfEntries(call, shift(day, { days: -1 })) === 0n);
  return isComplete && !hasResults ? undefined : { day, hasResults, isBegun: earned !== undefined, equity };
}

/**
 * The day in a period on which the business moved here with its balances. They are more than the assets that the book held until
 * then, or the book begins late in the period. Otherwise the business only added something, such as goods or an account.
 */
function movedOn(call: ReadCall, { start, end }: DayRange): string | undefined {
  const { book, tenant } = call;
  const first = book.get(
    `SELECT e.entry_date AS day, SUM(l.debit_minor) > (
       SELECT COALESCE(SUM(d.debit_minor - d.credit_minor), 0) FROM account_days d JOIN accounts a ON a.id = d.account_id
       WHERE a.type = 'Asset' AND d.entry_date < e.entry_date) AS is_move
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.tenant_id = ? AND ${BROUGHT_IN} GROUP BY e.entry_date ORDER BY e.entry_date LIMIT 1`,
    [tenant.id],
  );
  const day = String(first?.day);
  return first && day > start && day <= end && (first.is_move === 1 || isBegunLate(call, start)) ? day : undefined;
}

/** Whether a company older than the period has no entries in its first month: it kept its books elsewhere. */
function isBegunLate(call: ReadCall, start: string): boolean {
  const since = declaredCompany(call).profile.company?.incorporation_date;
  const first = call.book.get(
    `SELECT MIN(entry_date) AS day FROM journal_entries
     WHERE tenant_id = ? AND state <> 'superseded' AND source_type IS NOT 'opening_balance'`,
    [call.tenant.id],
  )?.day;
  return since !== undefined && since < start && String(first) >= shift(start, { months: 1 });
}

/** The day on which the business moved here with its balances, if that was the last day of one year or the first of the next. */
export function openedBetween(call: ReadCall, earlier: DayRange, { start, end }: DayRange): string | undefined {
  const day = movedOn(call, { start: earlier.start, end });
  return day === start || day === earlier.end ? day : undefined;
}

/** What all entries through a day leave in equity, without the balances that were brought into the book. */
export function equityOfEntries({ book, tenant }: ReadCall, day: string): bigint {
  const row = book.get(
    `SELECT CAST(COALESCE(SUM(l.credit_minor - l.debit_minor), 0) AS TEXT) AS left
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id
     WHERE e.tenant_id = ? AND e.entry_date <= ? AND e.state <> 'superseded' AND NOT (${BROUGHT_IN})
       AND a.type IN ('Equity', 'Income', 'Expense')`,
    [tenant.id, day],
  );
  return BigInt(String(row?.left));
}

export interface Account {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly type: string;
}

/**
 * Counts opening balances of earlier periods that were taken back in this one as movements of their accounts, not as its income
 * or costs.
 */
export function withBalancesTakenBack({ book, tenant }: ReadCall, books: BooksOfPeriod): BooksOfPeriod {
  const rows = book.all(
    `SELECT l.account_id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net
     FROM journal_entries r JOIN journal_entries o ON o.id = r.source_id AND o.source_type = 'opening_balance'
     JOIN journal_lines l ON l.journal_entry_id = r.id
     WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.entry_date BETWEEN ?2 AND ?3 AND o.entry_date < ?2
     GROUP BY l.account_id`,
    [tenant.id, books.from, books.to],
  );
  const moved = new Map(rows.map(({ account_id, net }) => [account_id, BigInt(String(net))]));
  const accounts = books.accounts.map((one) => {
    const isBalance = one.type !== 'Income' && one.type !== 'Expense';
    return isBalance ? { ...one, period: one.period + (moved.get(one.account.id) ?? 0n) } : one;
  });
  return { ...books, accounts };
}

/** What evidence is held against: the accounts of a period, and single lines of its journals. Debits are above zero. */
export interface PeriodLedger {
  account(id: string): Account | undefined;
  /** When the period began, with what the business brought into its book during it. */
  opening(accountId: string): bigint;
  closing(accountId: string): bigint;
  line(journalId: string, lineId: string): { readonly accountId: string; readonly effect: bigint } | undefined;
  /** Posted in the period, and not taken back in it. */
  isEffective(journalId: string): boolean;
  /** All lines of a journal of the period that move an account. */
  linesOf(journalId: string): readonly LedgerLine[];
  /** A journal as people find it again, by its number and day. */
  nameOf(journalId: string): string;
}

export interface LedgerLine {
  readonly id: string;
  readonly accountId: string;
  readonly effect: bigint;
}

export function periodLedger(call: ReadCall, { from, to, accounts }: BooksOfPeriod): PeriodLedger {
  const { book, tenant } = call;
  const known = new Map(chart(book).map((account) => [account.id, account]));
  const sums = new Map<string, AccountSums>(accounts.map((one) => [one.account.id, one]));
  const journals = new Map<string, readonly LedgerLine[]>();

  const linesOf = (journalId: string) => {
    const read = journals.get(journalId);
    if (read) return read;
    const lines = book
      .all(
        `SELECT l.id, l.account_id, CAST(l.debit_minor - l.credit_minor AS TEXT) AS effect
         FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
         WHERE e.id = ? AND e.tenant_id = ? AND e.state <> 'superseded' AND e.entry_date BETWEEN ? AND ?
         ORDER BY l.line_no`,
        [journalId, tenant.id, from, to],
      )
      .map(({ id, account_id, effect }) => ({
        id: String(id),
        accountId: String(account_id),
        effect: BigInt(String(effect)),
      }))
      .filter(({ effect }) => effect !== 0n);
    journals.set(journalId, lines);
    return lines;
  };

  const closing = (id: string) => {
    const account = sums.get(id);
    return account ? account.debit - account.credit : 0n;
  };
  return {
    account: (id) => known.get(id),
    opening: (id) => closing(id) - (sums.get(id)?.period ?? 0n),
    closing,
    linesOf,
    nameOf: (id) => {
      const entry = book.get('SELECT reference, entry_date FROM journal_entries WHERE id = ? AND tenant_id = ?', [
        id,
        tenant.id,
      ]);
      return entry ? `${entry.reference ?? 'a journal'} of ${entry.entry_date}` : `journal ${id}`;
    },
    line: (journalId, lineId) => linesOf(journalId).find(({ id }) => id === lineId),
    isEffective: (journalId) =>
      linesOf(journalId).length > 0 &&
      book.get(
        `SELECT 1 FROM journal_entries WHERE tenant_id = ? AND source_type = 'reversal' AND source_id = ?
           AND state <> 'superseded' AND entry_date BETWEEN ? AND ?`,
        [tenant.id, journalId, from, to],
      ) === undefined,
  };
}

/** An amount in pence, in a sentence. */
export const pounds = (minor: bigint): string => `GBP ${writeDecimal(minor, 2)}`;
