/*
 * Serves the feed to devices page by page, and sums up what a device should hold at a given
 * change. A caller hands the cursor of one page back as the start of the next until `has_more` is
 * false. The summary holds counts and digests in place of records, so a device can find a
 * difference without loading everything again.
 */
import { createHash } from 'node:crypto';
import { manifestText, type SyncManifest, stockLine } from '../../../packages/sync/manifest.ts';
import type { SyncChange, SyncPullPage } from '../../../packages/sync/wire.ts';
import type { Tenant } from '../../store/businesses.ts';
import { headOf, type LedgerCall } from '../feed.ts';
import { dataEpoch } from './epoch.ts';
import { readMoment, readTold } from './told.ts';

/** The changes after a cursor, a page at a time. */
export function readChanges(
  { book, tenant }: Pick<LedgerCall, 'book'> & { tenant: Pick<Tenant, 'id'> },
  since: number,
  limit: number,
): SyncPullPage {
  const head = headOf({ book });
  // Strictly after the cursor and in rising order, so the last row's number can start the next
  // page with nothing skipped or repeated.
  const rows = book.all('SELECT * FROM server_feed WHERE seq > ? ORDER BY seq LIMIT ?', [since, limit]);
  const changes = rows.map((row) => ({
    server_seq: Number(row.seq),
    op_type: `${row.kind}:${row.operation}` as SyncChange['op_type'],
    entity_type: String(row.kind),
    entity_id: String(row.entity_id),
    op_id: String(row.op_id),
    hlc: String(row.hlc),
    tenant_id: tenant.id,
    payload: readTold({ book, tenant }, row),
    received_at: readMoment(row),
  }));
  // From 40 with a head of 50, a page ending at 43 gives cursor 43 and more to come. An empty page
  // moves the cursor up to the head, so a caller's loop ends.
  const cursor = changes.at(-1)?.server_seq ?? Math.max(since, head);
  return { changes, cursor, head: Math.max(head, cursor), has_more: cursor < head };
}

/** What a device holds that has pulled up to this change, for it to compare. */
export function readManifest({ book, tenant }: LedgerCall, upto: number): SyncManifest {
  const ids = new Map<string, string[]>();
  // Beside a MAX, SQLite gives the other columns of that very row.
  const latest = book.all(
    `SELECT kind, entity_id, operation, MAX(seq) FROM server_feed
     WHERE kind <> 'journal_entry' AND seq <= ?1 GROUP BY kind, entity_id
     UNION ALL SELECT DISTINCT kind, entity_id, 'CREATE', 0 FROM server_feed WHERE kind = 'journal_entry' AND seq <= ?1`,
    [upto],
  );
  // A kind whose records are all deleted keeps an empty list, so it is still reported, with a
  // count of 0.
  for (const { kind, entity_id, operation } of latest) {
    const ofKind = ids.get(String(kind)) ?? [];
    if (operation !== 'DELETE') ofKind.push(String(entity_id));
    ids.set(String(kind), ofKind);
  }
  // Movements of +5 and -5 cancel out and leave no line for that product. The sum is read as text,
  // so a very large one isn't rounded to a JavaScript number.
  const stock = book
    .all(
      `SELECT product_id, CAST(SUM(qty_delta_scaled) AS TEXT) AS qty FROM stock_movements
       WHERE tenant_id = ? AND server_seq <= ? AND sync_state <> 'deleted'
       GROUP BY product_id HAVING SUM(qty_delta_scaled) <> 0`,
      [tenant.id, upto],
    )
    .map(({ product_id, qty }) => stockLine(String(product_id), String(qty)));
  return {
    tenant_id: tenant.id,
    data_epoch: dataEpoch({ book }),
    upto,
    head_seq: headOf({ book }),
    entities: Object.fromEntries(
      [...ids].map(([kind, ofKind]) => [kind, { count: ofKind.length, digest: digest(ofKind) }]),
    ),
    stock: { products: stock.length, digest: digest(stock) },
  };
}

/**
 * A digest matches only if the device forms its text the same way, so a change to `manifestText`
 * or `stockLine` concerns both sides.
 */
const digest = (lines: readonly string[]) => createHash('sha256').update(manifestText(lines)).digest('hex');
