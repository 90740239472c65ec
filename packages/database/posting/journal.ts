import { AccountCode } from '../../accounting-core/chart.ts';
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import { localAccountBalanceByCode } from '../reads/balances.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { idOfNamed } from './accounts.ts';
import { postEntry } from './post-entry.ts';
import { accountByCode, beginDocument, devicePosting, ifStated, type Posting, repeatOf } from './posting.ts';

/** A journal written by hand. */
export interface JournalToPost {
  /** The id of the entry itself. Minted and written back when absent. */
  id?: string | null | undefined;
  entryDate?: string | null | undefined;
  /** A number of its own when absent. */
  reference?: string | null | undefined;
  memo?: string | null | undefined;
  currency?: string | null | undefined;
  lines: readonly JournalLine[];
}

export interface JournalLine {
  accountCode: string;
  /** Counts before the code, if the book has an account with this id. */
  accountId?: string | null | undefined;
  debitMinor?: number | null | undefined;
  creditMinor?: number | null | undefined;
  partyId?: string | null | undefined;
  memo?: string | null | undefined;
}

/** Refuses a manual entry on the stock account. `stock` is its code, or its id where `accounts` are ids. */
export function refuseStock(accounts: readonly string[], stock: string = AccountCode.Inventory): void {
  if (!accounts.includes(stock)) return;
  throw new OutboxError(
    'STOCK_VALUE',
    'The value of the stock moves with the goods. Record a purchase, opening stock or a stock adjustment instead.',
  );
}

/** What says whose advance it lends or settles. */
export const OWN_ADVANCES: readonly string[] = [
  'employee_advance',
  'employee_advance_repayment',
  'employee_advance_write_off',
  'payroll_run',
];

/**
 * Refuses another entry that credits the advances of employees (`credited`, in minor units) while any are open: it says of none whose
 * it settles, and the next wages would keep the money back all the same. What was lent by such an entry, or before the book began,
 * no wages know: it comes back as it went.
 */
export function refuseRepayment(db: SqliteLike, credited: number): void {
  if (credited === 0) return;
  const isLent = db.get("SELECT 1 FROM journal_entries WHERE source_type = 'employee_advance' LIMIT 1");
  if (!isLent || (localAccountBalanceByCode(db, AccountCode.EmployeeAdvances) ?? 0) <= 0) return;
  const byHand = db.get(
    `SELECT SUM(l.debit_minor - l.credit_minor) AS lent FROM accounts a CROSS JOIN journal_lines l ON l.account_id = a.id
     CROSS JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id
     WHERE a.code = ? AND COALESCE(o.source_type, e.source_type, '') NOT IN
       (${OWN_ADVANCES.map(() => '?')})`,
    [AccountCode.EmployeeAdvances, ...OWN_ADVANCES],
  );
  if (Number(byHand?.lent) >= credited) return;
  throw new OutboxError(
    'ADVANCE_OPEN',
    'Employees owe advances. Enter what one of them pays back in Payroll operations, under Advances: wages then keep back only the rest.',
  );
}

/**
 * Refuses a manual entry on the stock account, or on a single account. Only for entries without customers or suppliers: with
 * them, a debt may move from one to another on the same account.
 */
export function checkManualAccounts(accounts: readonly string[], stock: string = AccountCode.Inventory): void {
  refuseStock(accounts, stock);
  if (new Set(accounts).size < 2) {
    throw new OutboxError('ONE_ACCOUNT', 'An entry moves an amount between two accounts at least.');
  }
}

/** Posts a journal on this device. */
export function offlineJournal(local: LocalBook, journal: JournalToPost): OutboxOperation {
  return writeJournal(devicePosting(local), journal);
}

/** Posts a manual entry in any book: a device's, or the server's. */
export function writeJournal(book: Posting, journal: JournalToPost): OutboxOperation {
  const { currency, date, id, existing } = beginDocument(book, 'journal_entry', journal, journal.entryDate);
  const memo = journal.memo ?? null;
  const lines = journal.lines.map((line) => ({
    account_code: line.accountCode,
    debit_minor: line.debitMinor ?? 0,
    credit_minor: line.creditMinor ?? 0,
    party_id: line.partyId || null,
    memo: line.memo ?? null,
  }));
  if (existing) {
    const stated = ifStated({ entry_date: journal.entryDate, reference: journal.reference });
    return repeatOf(existing, { ...stated, memo, currency, lines });
  }
  if (lines.length < 2) throw new OutboxError('TOO_FEW_LINES', 'A journal entry needs at least two lines');
  refuseStock(lines.map((line) => line.account_code));
  refuseRepayment(
    book.raw(),
    lines.reduce((sum, line) => sum + (line.account_code === AccountCode.EmployeeAdvances ? line.credit_minor : 0), 0),
  );

  const reference = journal.reference || book.numberFor('JV', id);
  const { tenantId } = book.identity;
  const accountIds = journal.lines.map(({ accountId: id, accountCode: code }) =>
    idOfNamed(book.raw(), tenantId, { id, code }),
  );
  return book.write({
    entityType: 'journal_entry',
    entityId: id,
    operationType: 'CREATE',
    payload: {
      id,
      entry_date: date,
      reference,
      memo,
      currency,
      lines: lines.map((line, at) => ({ ...line, account_id: accountIds[at] })),
    },
    apply(db) {
      postEntry(book, db, {
        id,
        entryDate: date,
        reference,
        memo,
        sourceType: 'manual',
        currency,
        lines: lines.map((line, at) => ({
          accountId: accountIds[at] ?? accountByCode(db, tenantId, line.account_code),
          debitMinor: line.debit_minor,
          creditMinor: line.credit_minor,
          partyId: line.party_id,
          memo: line.memo,
        })),
      });
    },
  });
}
