import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { idOfNamed } from '../../../packages/database/posting/accounts.ts';
import { OWN_ADVANCES, refuseRepayment } from '../../../packages/database/posting/journal.ts';
import { postEntry } from '../../../packages/database/posting/post-entry.ts';
import { isUuid, uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import { type Despite, needUnseen } from '../banking/locks.ts';
import { checkBudgets } from '../budgets/budget-control.ts';
import { readDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { noteDebtors } from '../money/write-offs.ts';
import { listWhoOwes } from '../parties.ts';
import { postingOf } from '../posting.ts';
import { keepLateTax } from '../tax/late-tax.ts';
import { type AgeingFacts, keepAgeing } from './ageing.ts';
import { keepAuthor } from './entry-authors.ts';
import { checkPeriod } from './periods.ts';
import { reversalDayOf } from './reversal-day.ts';

/** A journal entry to post, in the currency of the business. */
export interface NewEntry extends AgeingFacts {
  /** The id that its document or the device gave it; a new one when there is none. */
  readonly id?: string;
  readonly date: string;
  /** The number of its document; a journal without one gets its own. */
  readonly reference?: string | undefined;
  readonly memo?: string | null | undefined;
  /** The document it belongs to, such as `{ type: 'return', id }`; a journal written by hand has none. */
  readonly source?: { readonly type: string; readonly id: string };
  /** The entry in whose place it is posted. */
  readonly corrects?: string | undefined;
  readonly lines: readonly NewLine[];
}

/** One side of an entry, in minor units. A line without an amount is left out. */
export interface NewLine {
  /** The account's id, or its code in the chart. */
  readonly account: string;
  readonly debit?: bigint | number | undefined;
  readonly credit?: bigint | number | undefined;
  readonly party?: string | null | undefined;
  readonly memo?: string | null | undefined;
}

/**
 * Posts an entry and tells the devices: the way for every document that the engine has no writer for. Refuses closed
 * periods and what doesn't balance.
 */
export function postJournalEntry(call: LedgerCall, entry: NewEntry): string {
  const { book, tenant } = call;
  const { id = uuidv7(), date, reference = nextNumber(call, 'JV'), memo, source } = entry;
  checkPeriod(call, date);
  if (!SETTLES_ADVANCES.includes(source?.type)) needNoAdvance(call, entry.lines);
  postEntry(postingOf(call), book, {
    id,
    entryDate: date,
    reference,
    memo,
    sourceType: source?.type ?? 'manual',
    sourceId: source?.id,
    currency: tenant.currency,
    lines: entry.lines
      .filter(({ debit = 0, credit = 0 }) => Number(debit) !== 0 || Number(credit) !== 0)
      .map(({ account, debit, credit, party, memo }) => ({
        accountId: isUuid(account) ? account : accountByCode(call, account),
        debitMinor: Number(debit ?? 0),
        creditMinor: Number(credit ?? 0),
        partyId: party,
        memo,
      })),
  });
  publishEntry(call, id, entry);
  return id;
}

/** What is taken back goes as it came. */
const SETTLES_ADVANCES: readonly unknown[] = [...OWN_ADVANCES, 'reversal'];

/** Refuses lines that pay an employee's advance back without saying whose, whatever brings them. */
export function needNoAdvance({ book, tenant }: LedgerCall, lines: readonly NewLine[]): void {
  const advances = book.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [
    tenant.id,
    AccountCode.EmployeeAdvances,
  ])?.id;
  const isOnIt = ({ account }: NewLine) => account === advances || account === AccountCode.EmployeeAdvances;
  refuseRepayment(
    book,
    lines.filter(isOnIt).reduce((sum, { credit = 0 }) => sum + Number(credit), 0),
  );
}

/**
 * Tells the devices of an entry that stands in the book, with what they need to age it. Every posting comes past here, so
 * this is where a budget holds it up.
 */
export function publishEntry(
  call: LedgerCall,
  id: string,
  { corrects, ...facts }: AgeingFacts & Pick<NewEntry, 'corrects'> = {},
): void {
  checkBudgets(call, id, corrects);
  keepAgeing(call, id, facts);
  keepAuthor(call, id);
  keepLateTax(call, id);
  listWhoOwes(call, id);
  noteDebtors(call, id);
  publishChange(call, 'journal_entry', 'CREATE', id);
}

/** How an entry is taken back. */
export interface ReversalTerms {
  readonly id?: string | undefined;
  /** The day of the reversal; that of `reversalDay` when absent. */
  readonly date?: string | undefined;
  readonly memo?: string | null | undefined;
  readonly despite?: Despite | undefined;
}

/**
 * Takes a posted entry back by its opposite. Gives the id of the reversing entry; `replayed` when the entry had been
 * reversed before, and nothing was posted again.
 */
export function reverseJournalEntry(
  call: LedgerCall,
  entryId: string,
  { id, date, memo, despite }: ReversalTerms = {},
): { id: string; replayed: boolean } {
  const { book, tenant } = call;
  const entry = book.get('SELECT * FROM journal_entries WHERE id = ? AND tenant_id = ?', [entryId, tenant.id]);
  if (!entry) refuse(404, 'ENTRY_NOT_FOUND', 'There is no such journal entry.');
  const before = reversalOf(call, entryId);
  if (before) return { id: before, replayed: true };
  needUnseen(call, entryId, despite);
  const lines = book.all('SELECT * FROM journal_lines WHERE journal_entry_id = ? ORDER BY line_no', [entryId]);
  const text = (value: unknown) => (value == null ? null : String(value));
  const reversal = postJournalEntry(call, {
    ...(id && { id }),
    date: date ?? reversalDayOf(call, entryId, String(entry.entry_date)),
    reference: String(entry.reference),
    memo: memo ?? entryNote('Reversal of {reference}', { reference: String(entry.reference ?? 'an entry') }),
    source: { type: 'reversal', id: entryId },
    lines: lines.map((line) => ({
      account: String(line.account_id),
      party: text(line.party_id),
      debit: Number(line.credit_minor),
      credit: Number(line.debit_minor),
      memo: text(line.memo),
    })),
  });
  return { id: reversal, replayed: false };
}

/** The entry that took this one back, if any. */
export function reversalOf({ book, tenant }: LedgerCall, entryId: string): string | undefined {
  const row = book.get(
    "SELECT id FROM journal_entries WHERE tenant_id = ? AND source_type = 'reversal' AND source_id = ?",
    [tenant.id, entryId],
  );
  return row && String(row.id);
}

/** Whether an entry is in the books, if only by the one that a correction put in its place. */
export function isStanding(call: LedgerCall, entryId: string): boolean {
  if (!reversalOf(call, entryId)) return true;
  const { corrected_by: next = correctedBefore(call, entryId) } = readDetails<{ corrected_by: string }>(call, entryId);
  return next !== undefined && isStanding(call, next);
}

/** Earlier releases said only by its number whose place an entry has taken. */
function correctedBefore({ book, tenant }: LedgerCall, entryId: string): string | undefined {
  const row = book.get(
    `SELECT c.id FROM journal_entries e JOIN journal_entries c
       ON c.tenant_id = e.tenant_id AND c.source_type = 'manual' AND c.reference = e.reference || '-C'
     WHERE e.id = ? AND e.tenant_id = ?`,
    [entryId, tenant.id],
  );
  return row && String(row.id);
}

/** The account that a device or a list names: by its id where the book knows it, as codes may go from one to another. */
export const accountNamed = (
  call: LedgerCall,
  { id, code }: { id?: string | null | undefined; code: string },
): string => idOfNamed(call.book, call.tenant.id, { id, code }) ?? accountByCode(call, code);

/** The account that a code stands for in this business's chart. */
export function accountByCode({ book, tenant }: LedgerCall, code: string): string {
  const row = book.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, code]);
  if (!row) refuse(422, 'ACCOUNT_MISSING', ['Account {code} is not in the chart of this business.', { code }]);
  return String(row.id);
}
