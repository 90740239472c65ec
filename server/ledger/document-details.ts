import { insert } from '../../packages/database/insert.ts';
import type { LedgerCall } from './feed.ts';

/** Keeps what the engine's table of a document has no column for. */
export function keepDetails({ book }: LedgerCall, id: string, details: object): void {
  insert(book, 'server_document_details', { id, details: JSON.stringify(details) });
}

export function readDetails<Details>({ book }: LedgerCall, id: string): Partial<Details> {
  const row = book.get('SELECT details FROM server_document_details WHERE id = ?', [id]);
  return row ? (JSON.parse(String(row.details)) as Partial<Details>) : {};
}
