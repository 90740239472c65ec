import { isUuid } from '../../../packages/shared/uuid.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * Two devices may create the same thing without knowing of each other, such as a product with one SKU. The server keeps
 * the first; the other id goes on meaning the same record in whatever that device sends later.
 */
export function keepAlias({ book }: LedgerCall, alias: string, id: string): void {
  if (alias !== id) book.run('INSERT INTO server_aliases VALUES (?, ?) ON CONFLICT DO NOTHING', [alias, id]);
}

/** Whether devices have made this thing without knowing of each other. */
export const isMerged = ({ book }: LedgerCall, id: string): boolean =>
  book.get('SELECT 1 FROM server_aliases WHERE id = ?', [id]) !== undefined;

/** Gives content that a device sent the ids that the book knows. */
export function withAliases<T>({ book }: LedgerCall, content: T): T {
  if (!book.get('SELECT 1 FROM server_aliases LIMIT 1')) return content;
  const known = (value: unknown): unknown => {
    if (isUuid(value)) return book.get('SELECT id FROM server_aliases WHERE alias = ?', [value])?.id ?? value;
    if (Array.isArray(value)) return value.map(known);
    if (typeof value !== 'object' || value === null) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, known(member)]));
  };
  return known(content) as T;
}
