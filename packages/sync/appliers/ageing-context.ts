/*
 * Checks the ageing context that comes with a journal entry and writes it as JSON, one row per
 * entry. All checks run before the write and throw on the first failure, so a refused context
 * leaves the stored row as it was.
 */
import type { SqliteLike } from '../../database/sqlite-like.ts';
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { isDigits } from '../../shared/exact-text.ts';
import { isRecord } from '../../shared/record.ts';
import { requiredCurrency } from './values.ts';

const KINDS: readonly unknown[] = ['sale', 'purchase', 'invoice', 'bill'];

/** Stores what the server sends for ageing an entry. A context by which the entry couldn't be aged later is refused now. */
export function keepAgeingContext(
  db: SqliteLike,
  entry: { readonly id: string; readonly tenantId: string; readonly lineNumbers: readonly number[] },
  context: unknown,
): void {
  checkContext(context, entry.lineNumbers);
  // A context sent again replaces the earlier one. Where the entry's row belongs to another
  // tenant, the `WHERE` leaves it unchanged and no error is raised.
  db.run(
    `INSERT INTO journal_aging_context (entry_id, tenant_id, context) VALUES (?, ?, ?)
     ON CONFLICT (entry_id) DO UPDATE SET context = excluded.context WHERE tenant_id = excluded.tenant_id`,
    [entry.id, entry.tenantId, JSON.stringify(context)],
  );
}

function checkContext(context: unknown, lineNumbers: readonly number[]): void {
  const isUsable =
    isRecord(context) &&
    context.version === 1 &&
    isCalendarDay(context.due_date) &&
    Array.isArray(context.targets) &&
    context.targets.every(isTarget) &&
    Array.isArray(context.ar_accounts) &&
    Array.isArray(context.ap_accounts);
  if (!isUsable) throw new Error('Invalid canonical ageing context');
  // Null or absent lines end the check here, so `functional_currency` is then not looked at.
  if (context.functional_lines == null) return;
  requiredCurrency(context.functional_currency, 'Functional ageing');
  checkFunctionalLines(context.functional_lines, lineNumbers);
}

/**
 * The amount has to be text: "1250" passes, while the number 1250, "-5" and "12.5" don't.
 */
const isTarget = (target: unknown) =>
  isRecord(target) &&
  KINDS.includes(target.kind) &&
  typeof target.id === 'string' &&
  target.id !== '' &&
  isDigits(target.amount);

/** Refuses the entry's lines in the business's own currency unless each is there once and they balance. */
function checkFunctionalLines(lines: unknown, lineNumbers: readonly number[]): void {
  if (!Array.isArray(lines) || lines.length !== lineNumbers.length) {
    throw new Error('Incomplete functional ageing lines');
  }
  const left = new Set(lineNumbers);
  let balance = 0n;
  for (const line of lines) {
    // `delete` is false for an unknown or repeated number. As the lengths are equal, no line can
    // be left out either. "1" as text is refused by `isSafeInteger`.
    const isLine = isRecord(line) && left.delete(Number(line.line_no)) && Number.isSafeInteger(line.line_no);
    if (!isLine || !isDigits(line.debit) || !isDigits(line.credit)) throw new Error('Invalid functional ageing line');
    balance += BigInt(line.debit) - BigInt(line.credit);
  }
  // A debit of 500 against credits of 300 and 200 comes to 0.
  if (balance !== 0n) throw new Error('Unbalanced functional ageing lines');
}
