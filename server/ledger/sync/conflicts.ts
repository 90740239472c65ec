import { decodeHlc } from '../../../packages/shared/hlc.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { shortened } from '../../../packages/shared/text-lengths.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { mayDo, mayView } from '../../business/access.ts';
import { type Refusal, refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { isClosed } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { forgetErased } from '../compliance/erase-contact.ts';
import { findMaster } from '../masters.ts';
import { needReversible } from '../replacements.ts';
import { APPLIERS } from './appliers.ts';
import { wake } from './listeners.ts';
import type { Operation } from './push.ts';

/** What a role needs to decide about a refused operation. */
export const SETTLING = 'tools.conflicts.edit';

/** What a person decides about a refused operation: the server's state holds, or the change is dropped. */
export type Decision = 'accepted' | 'ignored';

/** A sale of 2,000 lines takes half of it. Of a longer operation only the refusal is kept: the device still has the rest. */
const LONGEST = 1024 * 1024;

/**
 * Keeps a refused operation for a person to look at; once, however often the device sends it. Too long texts are kept with their
 * beginnings, so that it can be posted after all.
 */
export function openConflict(call: Call, operation: Operation, { code, message, details }: Refusal): void {
  const { op_id, entity_type = '', hlc = '' } = operation;
  // The clock of a device may run ahead, by any number of years.
  const entered = new Date(Math.min(decodeHlc(hlc)?.physical ?? 0, call.now.getTime()));
  const whole = JSON.stringify(shortened(operation));
  const sent = whole.length > LONGEST ? JSON.stringify({ ...operation, payload: undefined }) : whole;
  const kept = forgetErased(call, sent, entered);
  const asked = code === 'COUNTED_SINCE' ? JSON.stringify(details) : null;
  call.book.run(
    `INSERT INTO server_conflicts (id, op_id, entity_type, reason, operation, code, asked, server_message, created_at)
     VALUES (?, ?, ?, 'rejected', ?, ?, ?, ?, ?)
     ON CONFLICT (op_id) DO UPDATE SET code = excluded.code, asked = excluded.asked, server_message = excluded.server_message,
       operation = iif(json_type(operation, '$.payload') IS NULL, excluded.operation, operation)`,
    [uuidv7(), op_id, entity_type, kept, code, asked, message, call.now.toISOString()],
  );
}

/** What is kept of refused operations, all together. */
const MOST_KEPT = 64 * 1024 * 1024;
const MOST_REFUSED = 20_000;

/**
 * Keeps refused operations from filling the book. What is settled goes first, the oldest before the others. Of what is still open, the
 * latest keep their refusal alone, and beyond a number not even that: the device that sent them has them all.
 */
export function limitRefused({ book }: Pick<Call, 'book'>, { size = MOST_KEPT, count = MOST_REFUSED } = {}): void {
  const beyond = `(SELECT id FROM
    (SELECT id, ROW_NUMBER() OVER ranked AS place, SUM(octet_length(operation)) OVER ranked AS size FROM server_conflicts
     WINDOW ranked AS (ORDER BY resolved_at DESC NULLS FIRST, created_at, id))`;
  // What a person dropped is known for ever, or a device would bring it back.
  const isForgettable = "COALESCE(resolution, 'retry') = 'retry'";
  book.run(`DELETE FROM server_conflicts WHERE ${isForgettable} AND id IN ${beyond} WHERE place > ?)`, [count]);
  book.run(
    `UPDATE server_conflicts SET operation = json_remove(operation, '$.payload')
     WHERE id IN ${beyond} WHERE size > ?) AND json_type(operation, '$.payload') IS NOT NULL`,
    [size],
  );
}

/** The operation was taken over after all. */
export function closeConflict({ book, now }: Call, opId: string): void {
  book.run(
    "UPDATE server_conflicts SET resolution = 'retry', resolved_at = ? WHERE op_id = ? AND resolved_at IS NULL",
    [now.toISOString(), opId],
  );
}

/** A person decided that the change is not to be made, whenever a device sends it again. */
export const isDropped = ({ book }: Call, opId: string): boolean =>
  book.get("SELECT 1 FROM server_conflicts WHERE op_id = ? AND resolution IN ('accepted', 'ignored')", [opId]) !==
  undefined;

const OPEN = 'FROM server_conflicts WHERE resolved_at IS NULL';
const FIELDS =
  'id, entity_type, op_id, reason, created_at, operation, code, asked, server_message, resolution, resolved_at';

export function listConflicts(
  call: Call,
  { limit = 50, offset = 0 }: { limit?: number | undefined; offset?: number | undefined },
) {
  const { book } = call;
  const rows = book.all(`SELECT ${FIELDS} ${OPEN} ORDER BY created_at DESC, id LIMIT ? OFFSET ?`, [limit, offset]);
  return {
    conflicts: rows.map((row) => tellConflict(call, row)),
    total: Number(book.get(`SELECT COUNT(*) AS n ${OPEN}`)?.n),
    limit,
    offset,
  };
}

export const readConflict = (call: Call, id: string) => tellConflict(call, findConflict(call, id));

/** The operation was taken over after all. */
export const isTaken = (call: Call, id: string): boolean => findConflict(call, id).resolution === 'retry';

/** The operation as the device sent it, to try it again; none when the conflict is settled. */
export function refusedOperation(call: Call, id: string): Operation | undefined {
  const { operation, resolved_at } = findConflict(call, id);
  if (resolved_at !== null) return undefined;
  const refused = readOperation(operation);
  return refused.payload ? refused : refuse(409, 'CONTENT_ON_DEVICE', CONTENT_ON_DEVICE);
}

const CONTENT_ON_DEVICE =
  'Only the device that sent this still has its content. Settle what the server says, then open Zarlen on that device: it sends this again.';

/** The documents that devices make without a connection, each with the field that has its day. */
const DAYS: Readonly<Record<string, string>> = {
  sale: 'sale_date',
  purchase: 'purchase_date',
  payment: 'payment_date',
  expense: 'expense_date',
  return: 'return_date',
  delivery_challan: 'dispatch_date',
  journal_entry: 'entry_date',
  opening_stock: 'opening_date',
};

/** The day of a document that came too late for its period: that was closed before the device could send it. */
function closedDay(call: Call, { entity_type: kind = '', payload }: Operation): string | null {
  const day = Object.hasOwn(DAYS, kind) && payload?.[String(DAYS[kind])];
  return typeof day === 'string' && isClosed(call, day) ? day : null;
}

/** Dates a document to the day on which somebody settles it, if its own is closed, as every correction is posted. */
export function datedToday(call: Call, operation: Operation): Operation {
  const { entity_type: kind, payload } = operation;
  const doneOn = closedDay(call, operation);
  return doneOn
    ? { ...operation, doneOn, payload: { ...payload, [String(DAYS[String(kind)])]: call.today } }
    : operation;
}

export function conflictStats({ book, now }: Call) {
  const dayAgo = new Date(now.getTime() - 24 * 3_600_000).toISOString();
  const reasons = book.all(`SELECT reason, COUNT(*) AS n, SUM(created_at > ?) AS recent ${OPEN} GROUP BY reason`, [
    dayAgo,
  ]);
  return {
    total: reasons.reduce((sum, { n }) => sum + Number(n), 0),
    by_reason: Object.fromEntries(reasons.map(({ reason, n }) => [reason, n])),
    recent_24h: reasons.reduce((sum, { recent }) => sum + Number(recent), 0),
  };
}

/** Settles conflicts and gives the number of those that were open. */
export function settleConflicts({ book, now, tenant }: Call, ids: readonly string[], decision: Decision): number {
  const open = [...new Set(ids)].filter((id) => book.get(`SELECT 1 ${OPEN} AND id = ?`, [id]));
  for (const id of open) {
    book.run('UPDATE server_conflicts SET resolution = ?, resolved_at = ? WHERE id = ?', [
      decision,
      now.toISOString(),
      id,
    ]);
  }
  // The device that sent it counts it until it asks again.
  if (open.length > 0) wake(tenant.id);
  return open.length;
}

/**
 * Whoever has entered a refused document rightly has settled it: the right one takes the place of what that one was to replace, if
 * anything. A second try of the wrong one would sell the same goods twice.
 */
export function insteadOfRefused(call: Call, kind: string, payload: Content): Content {
  if (!payload.replaces) return payload;
  const refused = call.book.get(
    `SELECT id, operation FROM server_conflicts WHERE resolution IS NOT 'retry' AND operation ->> '$.entity_id' = ?`,
    [String(payload.replaces)],
  );
  if (!refused) return payload;
  needReversible(call, kind, String(payload.replaces));
  settleConflicts(call, [String(refused.id)], 'ignored');
  const { replaces, replaced_payments } = recordOrNone(readOperation(refused.operation).payload);
  return insteadOfRefused(call, kind, { ...payload, replaces, replaced_payments });
}

type Content = NonNullable<Operation['payload']>;

function findConflict({ book }: Call, id: string) {
  const row = book.get(`SELECT ${FIELDS} FROM server_conflicts WHERE id = ?`, [id]);
  return row ?? refuse(404, 'CONFLICT_NOT_FOUND', 'There is no such conflict.');
}

/**
 * A record whose members are called like this can't become text, and whatever tells or compares it would fail. No device sends
 * such a thing by itself.
 */
const UNTELLABLE = ['toString', 'valueOf'];
const readOperation = (stored: unknown): Operation =>
  JSON.parse(String(stored), (name, value) => (UNTELLABLE.includes(name) ? undefined : value));

const recordOrNone = (payload: unknown): Content => (isRecord(payload) ? payload : {});

/** Whose it is, and how much: a payment has no number yet by which anybody would know it. */
function aboutWhom(call: Call, { party_id, customer_id, supplier_id, ...payload }: Readonly<Record<string, unknown>>) {
  const id = party_id ?? customer_id ?? supplier_id;
  const party = id ? findMaster(call, 'party', String(id)) : undefined;
  const amount =
    payload.amount_minor ??
    payload.total_minor ??
    payload.cost_minor ??
    recordOrNone(payload.client_computed).total_minor ??
    debitOf(payload);
  return {
    party_name: party?.display_name ?? null,
    amount: Number.isSafeInteger(amount) ? majorText(call, String(amount)) : null,
  };
}

/** How much an entry of the journal moves. */
const debitOf = ({ lines }: Readonly<Record<string, unknown>>) =>
  Array.isArray(lines)
    ? lines.reduce((sum: number, line) => sum + Number(recordOrNone(line).debit_minor ?? 0), 0)
    : undefined;

/** What was refused is told to those who may see such records. */
function tellConflict(call: Call, { operation, asked, ...conflict }: ReturnType<typeof findConflict>) {
  const { tenant, role, today } = call;
  const refused = readOperation(operation);
  const { payload = null } = refused;
  const path = APPLIERS[String(conflict.entity_type)]?.path;
  const isShown = path ? mayView(tenant, role, path, payload) : role === 'owner';
  const closed_day = closedDay(call, refused);
  return {
    ...conflict,
    original_payload: isShown ? payload : null,
    ...(isShown && aboutWhom(call, recordOrNone(payload))),
    ...(isShown && asked && { asked: JSON.parse(String(asked)) }),
    closed_day,
    is_today_open: closed_day !== null && !isClosed(call, today),
    may_settle: mayDo(call, SETTLING),
  };
}
