import { isRecord } from '../../../../packages/shared/record.ts';
import { ENTITY_KINDS, type EntityName } from '../../../../packages/sync/entity-kinds.ts';
import { manifestText, type SyncManifest, stockLine } from '../../../../packages/sync/manifest.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import { type BalanceMismatch, type ManifestMismatch, stop } from './rebuild-error.ts';

/** The proofs that a rebuilt device holds what the server does. They only read. */

type IdsByKind = Readonly<Record<string, readonly string[]>>;

/** Every kind of record that a rebuilt device knows how to hold. */
export const KNOWN_ENTITIES = Object.keys(ENTITY_KINDS) as readonly EntityName[];

const HELD_BY_ID = [
  'account',
  'warehouse',
  'party',
  'product',
  'sale',
  'purchase',
  'payment',
  'expense',
  'journal_entry',
] as const satisfies readonly EntityName[];

/** The tables of the device book that hold records under the server's id, by kind. */
export const CANONICAL_TABLES = Object.fromEntries(
  HELD_BY_ID.map((kind) => [kind, ENTITY_KINDS[kind].table]),
) as Readonly<Record<(typeof HELD_BY_ID)[number], string>>;

export const STOCK_ON_HAND = 'stock on hand';

/** The text is hashed as the server hashes it: letter case and order don't matter, repeats do. */
export async function idDigest(ids: readonly unknown[]): Promise<string> {
  const text = new TextEncoder().encode(manifestText(ids.map(String)));
  const hash = new Uint8Array(await crypto.subtle.digest('SHA-256', text));
  return Array.from(hash, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Compares these kinds, or every kind that one of the sides has. Empty when all agree. */
export async function compareWithManifest(
  { entities }: Pick<SyncManifest, 'entities'>,
  localByType: IdsByKind,
  types: readonly string[] | null,
  where: string,
): Promise<ManifestMismatch[]> {
  const all = new Set([...Object.keys(entities), ...Object.keys(localByType)]);
  const nothing = { count: 0, digest: await idDigest([]) };
  const compared = [...(types ?? all)].map(async (entity): Promise<ManifestMismatch[]> => {
    const server = entities[entity] ?? nothing;
    const ids = localByType[entity] ?? [];
    if (ids.length === server.count && (await idDigest(ids)) === server.digest) return [];
    return [{ where, entity, server: server.count, device: ids.length }];
  });
  return (await Promise.all(compared)).flat();
}

/** What the server's books held after this change. Whose books, and of which epoch, the caller judges. */
export async function fetchManifest(
  { get }: Pick<Uploader, 'get'>,
  epoch: number,
  upto: number,
): Promise<SyncManifest> {
  const query = `data_epoch=${encodeURIComponent(epoch)}&upto=${encodeURIComponent(upto)}`;
  const answer = await get(`/sync/manifest?${query}`);
  if (!isRecord(answer) || !isRecord(answer.entities) || answer.upto !== upto) {
    stop('The server manifest could not be read');
  }
  return answer as unknown as SyncManifest;
}

const UNREADABLE_BOOK = 'The rebuilt accounting book cannot be read';

/** What the open device book holds: the ids of each kind, and the stock on hand of each product. */
export function canonicalIds(): { ids: Record<keyof typeof CANONICAL_TABLES, string[]>; stock: string[] } {
  const db = globalThis.__ZARLEN_V6_LOCAL__?.raw() ?? stop(UNREADABLE_BOOK);

  function idsIn(table: string): string[] {
    const columns = db.all(`PRAGMA table_info(${table})`).map(({ name }) => name);
    const live = columns.includes('sync_state') ? ` WHERE ${LIVE}` : '';
    return db.all(`SELECT id FROM ${table}${live}`).map(({ id }) => String(id));
  }

  const stock = db.all(
    `SELECT product_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS quantity FROM stock_movements WHERE ${LIVE}
     GROUP BY product_id HAVING SUM(qty_delta_scaled) <> 0`,
  );
  return {
    ids: Object.fromEntries(Object.entries(CANONICAL_TABLES).map(([kind, table]) => [kind, idsIn(table)])) as Record<
      keyof typeof CANONICAL_TABLES,
      string[]
    >,
    stock: stock.map(({ product_id, quantity }) => stockLine(String(product_id), String(quantity))),
  };
}

const LIVE = "COALESCE(sync_state, '') <> 'deleted'";

/** The server's ids in a shell book. */
export function shellIds(
  book: Partial<ShellBook>,
): Record<'party' | 'product' | 'sale' | 'purchase' | 'payment', string[]> {
  const uids = (rows: readonly { uid?: string; res?: string }[] = [], res?: string) =>
    rows.flatMap((row) => (row.uid && (!res || row.res === res) ? [String(row.uid)] : []));
  return {
    party: [...uids(book.customers), ...uids(book.suppliers)],
    product: uids(book.items),
    sale: uids(book.invoices, 'sale'),
    purchase: uids(book.bills, 'purchase'),
    payment: uids(book.payments),
  };
}

export function refuseMismatches(mismatches: readonly ManifestMismatch[], what: string): void {
  if (mismatches.length === 0) return;
  const differences = mismatches.map(
    ({ entity, device, server }) => `${entity} ${device} on this device, ${server} on the server`,
  );
  stop(
    `The rebuilt ${what} is incomplete: ${differences.join('; ')}. Sync stays paused.`,
    'REBUILD_INCOMPLETE',
    mismatches,
  );
}

/** Proves every balance of the device book against the server's, to the last minor unit. Gives their number. */
export async function verifyTrialBalance({ get }: Pick<Uploader, 'get'>, currency: string): Promise<number> {
  const answer = await get('/ledger/trial-balance');
  const rows: unknown = isRecord(answer) ? answer.rows : undefined;
  if (!Array.isArray(rows)) return stop('The server trial balance could not be read');
  const reads = globalThis.__ZarlenCanonicalRead;
  const money = globalThis.Money;
  if (!reads?.available() || !money) return stop(UNREADABLE_BOOK);

  const own = new Map(reads.accountBalances().map((one) => [String(one.accountId), BigInt(one.balanceMinor)]));
  const minor = (amount: unknown) => BigInt(money.toMinor(String(amount ?? '0'), currency));
  const mismatches: BalanceMismatch[] = [];
  for (const row of rows.filter(isRecord)) {
    const id = String(row.account_id ?? row.id);
    const server = minor(row.d ?? row.net_debit) - minor(row.c ?? row.net_credit);
    const device = own.get(id) ?? 0n;
    own.delete(id);
    if (device !== server)
      mismatches.push({ account: String(row.code ?? id), device: `${device}`, server: `${server}` });
  }
  for (const [account, device] of own) {
    if (device !== 0n) mismatches.push({ account, device: `${device}`, server: '0' });
  }
  if (mismatches.length === 0) return rows.length;
  return stop(
    `The rebuilt book does not agree with the server on ${mismatches.length} account(s); sync stays paused.`,
    'REBUILD_UNVERIFIED',
    mismatches,
  );
}
