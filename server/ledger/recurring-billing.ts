import type { PriceMode } from '../../packages/accounting-core/calculators/purchase-line.ts';
import { SERVICE_TAX_CODE } from '../../packages/accounting-core/tax-review.ts';
import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { writeShortDecimal } from '../../packages/shared/decimal.ts';
import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type {
  NumberTemplate,
  RecurringDetail,
  RecurringSchedule,
} from '../../public/services/recurring-billing-values.ts';
import {
  type FrequencyWord,
  keptDay,
  type Recurrence,
  recurrence,
  type SmallFrequency,
} from '../../public/shared/recurrence.ts';
import { refuse } from '../http/refusal.ts';
import type { Migration } from '../store/migrations.ts';
import { isClosed } from './accounts/periods.ts';
import type { LedgerCall } from './feed.ts';
import { changePause, pausesOf } from './schedule-pauses.ts';
import { isUnregistered } from './tax/tax-locations.ts';
import { codeOfRate, rateSince, taxRateOn, taxRuleOn } from './tax/tax-rates.ts';
import { addDraft, type TradeDraft, type TradeKind } from './trade-documents.ts';
import { needLatest, withRevision } from './versions.ts';

/** Invoices and bills that come again. A person makes each draft, looks it through and posts it. */

export const recurringBilling: Migration = {
  id: '2026-12-28 recurring invoices and bills',
  sql: `
    CREATE TABLE server_recurring_billing (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL CHECK (kind IN ('invoice', 'bill')),
      -- From which each draft gets its number.
      template TEXT NOT NULL,
      party_id TEXT NOT NULL REFERENCES parties (id),
      currency TEXT NOT NULL,
      recurrence_type TEXT NOT NULL,
      start_date TEXT NOT NULL,
      end_date TEXT,
      due_days_offset INTEGER NOT NULL,
      notes TEXT NOT NULL,
      -- The lines as they were entered, as JSON.
      items TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'cancelled')),
      next_generation_date TEXT NOT NULL,
      generation_count INTEGER NOT NULL DEFAULT 0
    );`,
};

/** Keeps when a schedule was entered: that tells which lines are older than a registration that was put right. */
export const recurringSince: Migration = {
  id: '2026-12-30 when a schedule was entered',
  sql: 'ALTER TABLE server_recurring_billing ADD COLUMN created_at TEXT',
};

/** A line as it is kept. */
export interface BillingLine {
  readonly id: string;
  readonly account_id: string;
  readonly description: string;
  readonly quantity: string;
  readonly unit_price_minor: string;
  readonly tax_percent: string;
  readonly discount_percent: string;
  /** Whether the price holds the tax; older lines, whose prices are without it, don't say so. */
  readonly price_mode?: PriceMode | undefined;
}

/** A line with the code by whose rule it is taxed. */
export type CodedLine = Omit<BillingLine, 'id'> & { readonly tax_code: string };

/** The rate that was entered tells the code: by a later one it might look like that of another tax. */
export const withTaxCode =
  (call: LedgerCall, kind: TradeKind) =>
  (line: Omit<BillingLine, 'id'>): CodedLine => ({
    ...line,
    tax_code: kind === 'bill' ? 'STDP' : codeOfRate(call, ppmOf(line)),
  });

export interface BillingTerms {
  readonly id: string;
  readonly template: string;
  readonly party_id: string;
  readonly recurrence_type: SmallFrequency;
  readonly start_date: string;
  readonly end_date: string | null;
  readonly due_days_offset: number;
  readonly notes: string;
}

export function addBillingSchedule(
  { book, tenant, now }: LedgerCall,
  kind: TradeKind,
  terms: BillingTerms,
  lines: readonly Omit<BillingLine, 'id'>[],
): void {
  const same = book.all(
    `SELECT items FROM server_recurring_billing WHERE kind = ? AND status = 'active'
       AND template = ? AND party_id = ? AND recurrence_type = ? AND start_date = ?`,
    [kind, terms.template, terms.party_id, terms.recurrence_type, terms.start_date],
  );
  const textOf = (items: readonly Partial<BillingLine>[]) => JSON.stringify(items.map(({ id: _, ...line }) => line));
  // Whoever heard no answer enters it again, and the customer would get each invoice twice.
  if (same.some(({ items }) => textOf(JSON.parse(String(items))) === textOf(lines))) {
    refuse(
      409,
      'SCHEDULE_EXISTS',
      'This very schedule is there already. Give a second one a number template of its own.',
    );
  }
  insert(book, 'server_recurring_billing', {
    ...terms,
    kind,
    currency: tenant.currency,
    items: JSON.stringify(lines.map((line) => ({ id: uuidv7(), ...line }))),
    next_generation_date: terms.start_date,
    created_at: now.toISOString(),
  });
}

/** The schedules of a kind, the next one first, and those that have ended last. */
export const listBilling = (
  { book }: LedgerCall,
  kind: TradeKind,
  {
    status,
    limit = 20,
    offset = 0,
  }: { status?: string | undefined; limit?: number | undefined; offset?: number | undefined },
) =>
  book
    .all(
      `SELECT * FROM server_recurring_billing WHERE kind = ?1 AND (?2 IS NULL OR status = ?2)
       ORDER BY COALESCE(next_generation_date > end_date, 0), status, next_generation_date, rowid LIMIT ?3 OFFSET ?4`,
      [kind, status ?? null, limit, offset],
    )
    .map((row) => summaryOf(kind, row));

const summaryOf = (kind: TradeKind, row: SqlRow) =>
  ({
    id: String(row.id),
    [`${kind}_number_template`]: row.template,
    status: String(row.status),
    recurrence_type: row.recurrence_type,
    next_generation_date: String(row.next_generation_date),
    end_date: row.end_date,
    generation_count: Number(row.generation_count),
  }) satisfies ReadAs<Omit<RecurringSchedule, NumberTemplate>>;

/** The whole schedule, with the revision that a change names as what was seen. */
export function readBilling(call: LedgerCall, kind: TradeKind, id: string) {
  const row = find(call, kind, id);
  return withRevision({
    ...summaryOf(kind, row),
    party_id: row.party_id,
    party_name: call.book.get('SELECT display_name FROM parties WHERE id = ?', [row.party_id ?? null])?.display_name,
    currency: row.currency,
    start_date: row.start_date,
    due_days_offset: row.due_days_offset,
    notes: row.notes,
    items: linesOf(row).map((line) => {
      const account = call.book.get('SELECT code, name FROM accounts WHERE id = ?', [line.account_id]);
      return {
        ...line,
        price_mode: line.price_mode ?? 'exclusive',
        account_code: account?.code,
        account_name: account?.name,
      };
    }),
  }) satisfies ReadAs<Omit<RecurringDetail, NumberTemplate>>;
}

/** Pauses, continues or cancels a schedule, unless somebody else has changed it meanwhile. A cancelled one stays so. */
export function setBillingStatus(
  call: LedgerCall,
  kind: TradeKind,
  id: string,
  status: 'active' | 'paused' | 'cancelled',
  seen: string,
): void {
  const row = find(call, kind, id);
  needLatest(row.template, readBilling(call, kind, id).revision, seen);
  if (row.status === 'cancelled') refuseCancelled(row);
  const due = String(row.next_generation_date);
  const isResumed = changePause(call, id, { before: String(row.status), status, due });
  const next = isResumed ? recurrenceOf(call, row).from(due) : due;
  call.book.run('UPDATE server_recurring_billing SET status = ?, next_generation_date = ? WHERE id = ?', [
    status,
    next,
    id,
  ]);
}

/** Makes the draft that is due, and gives its id. */
export function generateDraft(
  call: LedgerCall,
  kind: TradeKind,
  id: string,
  seen: string,
  draftOf: (terms: Pick<TradeDraft, 'partyId' | 'date' | 'notes'> & { due: string }, lines: CodedLine[]) => TradeDraft,
): string {
  const row = find(call, kind, id);
  needLatest(row.template, readBilling(call, kind, id).revision, seen);
  if (row.status === 'cancelled') refuseCancelled(row);
  const day = String(row.next_generation_date);
  const isOver = row.end_date !== null && day > String(row.end_date);
  if (row.status !== 'active' || day > call.today || isOver) {
    refuse(409, 'NOTHING_DUE', ['Nothing is due of {name}.', { name: String(row.template) }]);
  }
  // Books that were closed meanwhile stay as they are.
  const date = isClosed(call, day) ? call.today : day;
  const due = calendarShift(date, Number(row.due_days_offset));
  const count = Number(row.generation_count) + 1;
  const documentId = uuidv7();
  const draft = draftOf(
    { partyId: String(row.party_id), date, notes: String(row.notes) || null, due },
    taxedOn(call, row, date),
  );
  addDraft(call, kind, documentId, draft, numberOf(call, kind, String(row.template), { date, count }));
  call.book.run('UPDATE server_recurring_billing SET next_generation_date = ?, generation_count = ? WHERE id = ?', [
    recurrenceOf(call, row).after(day),
    count,
    id,
  ]);
  return documentId;
}

const find = ({ book }: LedgerCall, kind: TradeKind, id: string): SqlRow =>
  book.get('SELECT * FROM server_recurring_billing WHERE id = ? AND kind = ?', [id, kind]) ??
  refuse(404, 'SCHEDULE_NOT_FOUND', 'There is no such recurring schedule.');

const refuseCancelled = ({ template }: SqlRow) =>
  refuse(409, 'SCHEDULE_CANCELLED', ['{name} is cancelled. Write a new schedule instead.', { name: String(template) }]);

const linesOf = ({ items }: SqlRow): BillingLine[] => JSON.parse(String(items));

/** Lines that were taxed by a former rate are taxed by that of their day. */
function taxedOn(call: LedgerCall, row: SqlRow, date: string): CodedLine[] {
  const lines = linesOf(row).map(withTaxCode(call, row.kind as TradeKind));
  const written = { date: String(row.start_date), createdAt: String(row.created_at ?? call.now.toISOString()) };
  if (row.kind === 'bill' && isUnregistered(call, date)) return lines;
  return lines.map((line) => {
    const ppm = ppmOf(line);
    if (row.kind === 'bill' && ppm === 0n) return line;
    // A line without tax doesn't say whether it is for goods or a service. What comes again is mostly a service.
    const tax_code = ppm === 0n && taxRateOn(call, SERVICE_TAX_CODE, date) ? SERVICE_TAX_CODE : line.tax_code;
    const rate = rateSince(call, { code: tax_code, ppm }, { written, date });
    if (rate === undefined) return line;
    // The line had no tax until now. Where prices include tax, the customer goes on paying the same.
    const price_mode = ppm === 0n ? taxRuleOn(call, tax_code, date)?.mode : line.price_mode;
    return { ...line, tax_code, price_mode, tax_percent: writeShortDecimal(rate, TAX_DECIMALS) };
  });
}

/** A rate is kept in parts per million. */
const TAX_DECIMALS = 4;
const ppmOf = ({ tax_percent }: Pick<BillingLine, 'tax_percent'>) => decimalUnits(tax_percent, TAX_DECIMALS) ?? 0n;

const recurrenceOf = (call: LedgerCall, { id, recurrence_type, start_date }: SqlRow): Recurrence =>
  recurrence(String(recurrence_type) as FrequencyWord, keptDay(String(start_date)), pausesOf(call, String(id)));

/** The template with its day and its count. Where another document has that number already, one more is counted behind it. */
function numberOf(
  { book }: LedgerCall,
  kind: TradeKind,
  template: string,
  { date, count }: { date: string; count: number },
): string {
  const number = template.replaceAll('{date}', date.replaceAll('-', '')).replaceAll('{count}', String(count));
  const isTaken = (one: string) =>
    book.get('SELECT 1 FROM server_documents WHERE kind = ? AND number = ?', [kind, one]) !== undefined;
  let free = number;
  for (let next = 2; isTaken(free); next += 1) free = `${number}-${next}`;
  return free;
}
