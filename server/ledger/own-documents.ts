import { insert } from '../../packages/database/insert.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { type Filter, listOf, type Terms } from '../http/list.ts';
import { refuse } from '../http/refusal.ts';
import type { ReadCall } from '../http/route.ts';
import { reversalOf, reverseJournalEntry } from './accounts/journal.ts';
import { entriesOf } from './documents.ts';
import { type LedgerCall, publishChange } from './feed.ts';
import { FEED_KINDS, type FeedKind } from './sync/kinds.ts';
import { needSame } from './versions.ts';
import { returnStock, type Voided, voidDocument } from './voids.ts';

/**
 * Documents for which devices have no writer: returns, adjustments, transfers, invoices, bills, orders … Their entries
 * and stock movements name them as `source_type` and `source_id`. A kind that devices know goes into the feed by itself.
 */
export interface OwnDocument<Content = unknown> {
  readonly id: string;
  readonly kind: OwnKind;
  readonly number: string;
  readonly date: string;
  readonly partyId: string | null;
  readonly partyName: string | null;
  readonly sourceId: string | null;
  readonly totalMinor: number;
  readonly currency: string;
  readonly status: string;
  readonly revision: number;
  /** When it was written down: an ISO time. */
  readonly createdAt: string;
  readonly content: Content;
}

export type OwnKind =
  | 'return'
  | 'stock_adjustment'
  | 'stock_transfer'
  | 'delivery_challan'
  | 'purchase_order'
  | 'customer_po'
  | 'sales_order'
  | 'delivery_note'
  | 'quotation'
  | 'invoice'
  | 'bill'
  | 'credit_note'
  | 'refund'
  | 'write_off'
  | 'payment_request'
  | 'withholding'
  | 'job'
  | 'booking';

export interface NewDocument<Content>
  extends Omit<
    OwnDocument<Content>,
    'status' | 'revision' | 'createdAt' | 'partyId' | 'partyName' | 'sourceId' | 'currency'
  > {
  readonly partyId?: string | null | undefined;
  readonly sourceId?: string | null | undefined;
  readonly status?: string;
  /** The document's currency. Only what posts nothing may be kept in another than the book's. */
  readonly currency?: string;
  /** What was asked for: the same id with other terms is refused. */
  readonly asked: object;
}

/** Keeps a new document. Its stock movements are written before, its journal entries after it. */
export function keepDocument<Content>(call: LedgerCall, document: NewDocument<Content>): void {
  const { id, kind, number, date, partyId = null, sourceId = null, totalMinor, status = 'posted' } = document;
  insert(call.book, 'server_documents', {
    id,
    tenant_id: call.tenant.id,
    kind,
    number,
    document_date: date,
    party_id: partyId,
    source_id: sourceId,
    total_minor: totalMinor,
    currency: document.currency ?? call.tenant.currency,
    status,
    asked: JSON.stringify(document.asked),
    content: JSON.stringify(document.content),
    created_at: call.now.toISOString(),
    created_by: call.session?.personId ?? null,
  });
  tellDevices(call, kind, 'CREATE', id);
}

/** Changes what a document says, or what became of it. */
export function updateDocument(
  call: LedgerCall,
  { id, kind }: Pick<OwnDocument, 'id' | 'kind'>,
  changes: { status?: string; content?: object; totalMinor?: number; date?: string; partyId?: string | null },
): void {
  const columns: Record<string, SqlValue | undefined> = {
    status: changes.status,
    content: changes.content && JSON.stringify(changes.content),
    total_minor: changes.totalMinor,
    document_date: changes.date,
    party_id: changes.partyId,
  };
  const given = Object.entries(columns).filter((entry): entry is [string, SqlValue] => entry[1] !== undefined);
  call.book.run(
    `UPDATE server_documents SET revision = revision + 1${given.map(([column]) => `, ${column} = ?`).join('')} WHERE id = ?`,
    [...given.map(([, value]) => value), id],
  );
  tellDevices(call, kind, 'UPDATE', id);
}

export function findOwn<Content>(call: LedgerCall, kind: OwnKind, id: string): OwnDocument<Content> | undefined {
  const row = call.book.get(`${SELECT} WHERE r.id = ? AND r.kind = ?`, [id, kind]);
  return row && documentOf<Content>(row);
}

const COLUMNS = 'r.*, p.display_name AS party_name';
const PARTY = 'LEFT JOIN parties p ON p.id = r.party_id';
const SELECT = `SELECT ${COLUMNS} FROM server_documents r ${PARTY}`;

export const readOwn = <Content>(call: LedgerCall, kind: OwnKind, id: string): OwnDocument<Content> =>
  findOwn<Content>(call, kind, id) ??
  refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind.replaceAll('_', ' ')] }]);

/** The document that was posted under this id before, if any; refused when it was asked for with other terms. */
export function repeatedOwn<Content>(
  call: LedgerCall,
  kind: OwnKind,
  id: string,
  asked: object,
): OwnDocument<Content> | undefined {
  const row = call.book.get(`${SELECT} WHERE r.id = ?`, [id]);
  if (!row) return undefined;
  needSame(row.kind === kind && row.asked === JSON.stringify(asked));
  return documentOf<Content>(row);
}

/** A kind of documents as a list (see `listOf`). What they say is searched and filtered as `r.content ->> 'reason'`. */
export function ownList<Content, Told, Filters extends Record<string, Filter> = Record<never, Filter>>(
  kind: OwnKind,
  tell: (call: ReadCall) => (document: OwnDocument<Content>) => Told,
  terms: Pick<Terms<Filters>, 'search' | 'filters' | 'totals'> = {},
) {
  return listOf('server_documents', { ...ownDocuments(kind), ...terms }, (call) => {
    const tellOne = tell(call);
    return (row) => tellOne(documentOf(row));
  });
}

/** Where the documents of a kind are found, for those who read them by SQL of their own. */
export const ownDocuments = (kind: OwnKind) => ({
  columns: COLUMNS,
  join: PARTY,
  where: `r.kind = '${kind}'`,
  search: ['r.number', 'p.display_name'],
  day: 'r.document_date',
});

/**
 * The documents of a kind that belong to another one, the latest first. The plus sign keeps SQLite to the index of the
 * sources; it would read all of the kind.
 */
export const followersOf = <Content>(
  { book }: Pick<LedgerCall, 'book'>,
  kind: OwnKind,
  sourceId: string,
): OwnDocument<Content>[] =>
  book
    .all(`${SELECT} WHERE +r.kind = ? AND r.source_id = ? ORDER BY r.document_date DESC, r.rowid DESC`, [
      kind,
      sourceId,
    ])
    .map((row) => documentOf<Content>(row));

/**
 * Takes a document back: its entries by their opposites, its stock by opposite movements. `settlementId` is the
 * settlement that came with it, which goes too.
 */
export function voidOwn(
  call: LedgerCall,
  { id, kind, status }: OwnDocument,
  {
    reversalId,
    memo,
    settlementId,
  }: { reversalId?: string | undefined; memo?: string | undefined; settlementId?: string | null | undefined } = {},
): Voided {
  const entries = entriesOf(call, kind, id);
  if (status === 'void') {
    return { id, reversalIds: entries.flatMap((entry) => reversalOf(call, entry) ?? []), replayed: true };
  }
  returnStock(call, kind, id);
  if (settlementId) voidDocument(call, 'payment', settlementId);
  const reversalIds = entries.map(
    (entry, index) => reverseJournalEntry(call, entry, { id: index === 0 ? reversalId : undefined, memo }).id,
  );
  updateDocument(call, { id, kind }, { status: 'void' });
  return { id, reversalIds, replayed: false };
}

export const documentOf = <Content>(row: SqlRow): OwnDocument<Content> => ({
  id: String(row.id),
  kind: row.kind as OwnKind,
  number: String(row.number),
  date: String(row.document_date),
  partyId: row.party_id === null ? null : String(row.party_id),
  partyName: row.party_name == null ? null : String(row.party_name),
  sourceId: row.source_id === null ? null : String(row.source_id),
  totalMinor: Number(row.total_minor),
  currency: String(row.currency),
  status: String(row.status),
  revision: Number(row.revision),
  createdAt: String(row.created_at),
  content: JSON.parse(String(row.content)) as Content,
});

function tellDevices(call: LedgerCall, kind: OwnKind, operation: 'CREATE' | 'UPDATE', id: string): void {
  if (Object.hasOwn(FEED_KINDS, kind)) publishChange(call, kind as FeedKind, operation, id);
}
