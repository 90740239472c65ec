import { deflateRawSync, inflateRawSync } from 'node:zlib';
import type { SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import type { LedgerCall } from '../feed.ts';
import type { Told } from '../record.ts';
import { FEED_KINDS, type FeedKind, rowsOf } from './kinds.ts';

/** Begins a search of `server_feed` for the changes of one record. In other words SQLite would read the whole feed: its index leaves the journal out. */
export const OF_RECORD = "kind <> 'journal_entry' AND kind";

/** Kinds whose told content SQL reads or changes later: contact details can be erased. */
const READ_BY_SQL = ['party', 'account'];
/** Kinds of which most changes are. */
const DAILY = ['journal_entry', 'sale'];

/**
 * Text that stands in most records, so that the packed ones needn't repeat it. Never change it: what was packed with this text
 * can be unpacked only with the very same.
 */
const USUAL = `"document_kind":"","expense_id":"","document_id":"","supplier_id":"","bill_no":"BILL-0","purchase_date":"20","supplier_name":"","unit_cost_minor":"","payment_no":"RCP-0","direction":"receipt","party_id":"","payment_date":"20","amount_minor":"","method":"cash","cash_account_id":"","reference":null,"party_name":"","allocations":[{"id":"","purchase_id":"","sale_id":"","amount_minor":""}]}{"id":"","invoice_no":"INV-0","customer_id":null,"warehouse_id":"","sale_date":"2026-","due_date":null,"notes":null,"currency":"PKR","status":"posted","subtotal_minor":"000","discount_minor":"0","tax_minor":"0","total_minor":"000","cogs_minor":"00","customer_name":null,"items":[{"id":"","line_no":1,"product_id":"","cogs_minor":"00","qty":"1","unit_price_minor":"000","line_total_minor":"000","discount_minor":"0","tax_minor":"0"},{"id":"","line_no":2,"product_id":""}],"service_items":[]}`;
const dictionary = Buffer.from(USUAL);
/** A change is short: with room for long texts, to get and clear that room takes longer than to pack it. */
const SHORT = { memLevel: 5, chunkSize: 1024 };

/** Of a posted entry the feed keeps nothing: that never changes, so it is read from the journal when a device asks. */
export const isReadWhenAsked = (kind: string, operation: string): boolean =>
  kind === 'journal_entry' && operation !== 'DELETE';

/** How the feed keeps what a change told. Sales are the most of it, and take a quarter of their room packed. */
export function keepTold(kind: string, operation: string, told: Told): SqlValue {
  if (isReadWhenAsked(kind, operation)) return '';
  const json = JSON.stringify(told);
  return READ_BY_SQL.includes(kind) ? json : deflateRawSync(json, { dictionary, ...SHORT });
}

type Books = Pick<LedgerCall, 'book'> & { readonly tenant: { readonly id: string } };

export function readTold(call: Books, { kind, entity_id, payload }: SqlRow): Told {
  if (payload instanceof Uint8Array) return JSON.parse(inflateRawSync(payload, { dictionary }).toString());
  return payload ? JSON.parse(String(payload)) : readRecord(call, kind as FeedKind, String(entity_id));
}

/** A record as it stands now, as devices get it. */
export function readRecord({ book, tenant }: Books, kind: FeedKind, id: string): Told {
  const { payload, stock } = FEED_KINDS[kind];
  const record = payload(rowsOf(book, tenant.id), id);
  if (!record) throw new Error(`There is no ${kind} ${id} to tell of`);
  if (!stock) return record;
  // Of a document that was taken back, devices bring the goods back by themselves. They need to know on which day.
  const reversal = book.get(
    `SELECT movement_date AS reversed_on FROM stock_movements
     WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND movement_type = 'reversal' LIMIT 1`,
    [tenant.id, stock, id],
  );
  return { ...record, ...(reversal && { reversed_on: String(reversal.reversed_on) }) };
}

/** The stamp of a change begins with its moment. Only where the clock was put back do they differ. */
export const keepMoment = (kind: string, hlc: string, received: string): string =>
  DAILY.includes(kind) && momentOf(hlc) === received ? '' : received;

export const readMoment = ({ hlc, received_at }: SqlRow): string => String(received_at || momentOf(String(hlc)));

const momentOf = (hlc: string) => new Date(Number.parseInt(hlc, 16)).toISOString();
