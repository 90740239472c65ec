import type { LedgerCall } from './feed.ts';

/** Keeps what the engine's table of a document has no column for, beside what was kept of it before. */
export function keepDetails({ book }: LedgerCall, id: string, details: object): void {
  book.run(
    `INSERT INTO server_document_details (id, details) VALUES (?, ?)
     ON CONFLICT (id) DO UPDATE SET details = json_patch(details, excluded.details)`,
    [id, JSON.stringify(details)],
  );
}

export function readDetails<Details>({ book }: Pick<LedgerCall, 'book'>, id: string): Partial<Details> {
  const row = book.get('SELECT details FROM server_document_details WHERE id = ?', [id]);
  return row ? (JSON.parse(String(row.details)) as Partial<Details>) : {};
}

/** The document in whose place this one was entered, if there is one. */
export const replacedWith = (call: Pick<LedgerCall, 'book'>, id: string): string | undefined =>
  readDetails<{ readonly replaces: string }>(call, id).replaces;
