/*
 * Reads the audit trail back in three shapes: a filtered list for the whole business, the distinct
 * values its filters can offer, and the history of one record. The list and the history both send
 * stored rows through `tellChange`, which parses the JSON states and puts names in the place of
 * ids. The list also looks up an amount in the document's own table, so it shows the document as
 * it stands now, not as it stood at the change.
 */
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { businessDaySpan } from '../../packages/shared/business-day.ts';
import { listOf } from '../http/list.ts';
import { day, text } from '../http/read.ts';
import type { Call } from '../http/route.ts';
import { moneyWriter } from '../ledger/amounts.ts';
import { anyNameOf } from './audit.ts';

const word = text(100);

/**
 * The trail stores `created_at` as ISO text and SQLite compares it as text, so a bound must have
 * the same form. The day is cut in the tenant's timezone, not the server's.
 */
const momentOf =
  (which: 'start' | 'end') =>
  ({ tenant }: Pick<Call, 'tenant'>, given: string) =>
    businessDaySpan(given, tenant.timezone)[which].toISOString();

/** The business's trail, the latest first. */
export const TRAIL = listOf(
  'server_audit',
  {
    search: ['r.reference'],
    order: 'r.seq DESC',
    filters: {
      entity_type: [word, 'r.entity_type = ?'],
      action: [word, 'r.action = ?'],
      user_id: [word, 'r.user_id = ?'],
      /** Days of the business, both included. */
      start_date: [day, 'r.created_at >= ?', momentOf('start')],
      end_date: [day, 'r.created_at <= ?', momentOf('end')],
    },
  },
  (call) => {
    const write = moneyWriter(call);
    return (row) => {
      const minor = minorOf(call.book, row) ?? null;
      const amount = minor === null ? null : write(minor);
      // A row about a setting or a module finds no document, so `amount` is null and `&&` makes
      // `currency` null with it.
      return { ...tellChange(call.book, row), amount, currency: amount && call.tenant.currency };
    };
  },
);

/** What a document came to, by the kind of record. The server's own documents have one table. */
const AMOUNTS: Readonly<Record<string, string>> = {
  sale: 'total_minor AS minor FROM sales',
  purchase: 'total_minor AS minor FROM purchases',
  payment: 'amount_minor AS minor FROM payments',
  expense: 'amount_minor AS minor FROM expenses',
  journal_entry:
    '(SELECT SUM(debit_minor) FROM journal_lines WHERE journal_entry_id = e.id) AS minor FROM journal_entries e',
};
const OWN_DOCUMENT = 'total_minor AS minor FROM server_documents';

/**
 * A kind that `AMOUNTS` doesn't list is looked up among the server's own documents. A journal
 * entry counts its debit side alone, since debits and credits of one entry are equal.
 */
const minorOf = (book: SqliteLike, { entity_type, entity_id = null }: SqlRow) =>
  book.get(`SELECT ${AMOUNTS[String(entity_type)] ?? OWN_DOCUMENT} WHERE id = ?`, [entity_id])?.minor;

/** What occurs in the trail, for the choices of its filters. */
export function trailFacets({ book }: Call) {
  // A column name can't be bound as a parameter and goes into the SQL as it is, so pass only fixed
  // names here.
  const valuesOf = (column: string) =>
    book.all(`SELECT DISTINCT ${column} AS value FROM server_audit ORDER BY value`).map(({ value }) => value);
  const people = book.all(
    'SELECT user_id AS id, MAX(user_email) AS email FROM server_audit GROUP BY user_id ORDER BY id',
  );
  return {
    entity_types: valuesOf('entity_type'),
    actions: valuesOf('action'),
    user_ids: people.map(({ id }) => id),
    people,
  };
}

/** Every change of one record, the first one first. */
export function recordTrail({ book }: Call, entity: string, id: string) {
  const rows = book.all('SELECT * FROM server_audit WHERE entity_type = ? AND entity_id = ? ORDER BY seq', [
    entity,
    id,
  ]);
  return { logs: rows.map((row) => tellChange(book, row)) };
}

function tellChange(book: SqliteLike, { seq, before_state, after_state, ...row }: SqlRow) {
  const [before, after] = [before_state, after_state].map((state) => (state ? withNames(book, String(state)) : null));
  return { id: String(seq), ...row, before, after, before_state: before, after_state: after };
}

/** What people know other records by stands in the place of their ids. */
function withNames(book: SqliteLike, state: string): Record<string, unknown> {
  const fields: [string, unknown][] = Object.entries(JSON.parse(state));
  // Only text under a name that ends in `_id` is looked up; an id that no table knows stays as it
  // is.
  return Object.fromEntries(
    fields.map(([name, value]) => [
      name,
      name.endsWith('_id') && typeof value === 'string' ? (anyNameOf(book, value) ?? value) : value,
    ]),
  );
}
