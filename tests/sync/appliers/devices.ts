/*
 * Runs a business on a test server and gives it devices that each keep a book of their own, so
 * that a test can let them trade apart and then sync. Operations wait in the device's book until
 * push sends them and settles each by the server's answer. In the other direction pull fetches the
 * feed page by page and hands every page to the book with its cursor. A new device has only a
 * migrated book, so what it should know of the business it must pull first.
 */
import { onTestFinished } from 'vitest';
import { LocalDatabase } from '../../../packages/database/local-database.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { applyHeldChanges } from '../../../packages/sync/appliers/sync-appliers.ts';
import type { SyncPullPage } from '../../../packages/sync/wire.ts';
import { record, text } from '../../../server/http/read.ts';
import { defineRoutes, post } from '../../../server/http/route.ts';
import { type Voidable, voidDocument } from '../../../server/ledger/voids.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { openSql } from '../../database/book.ts';
import { type Client, startTestServer } from '../../server/harness.ts';
import { applyPage } from './feed.ts';

/** What screens will do once their routes are there. */
const screens = {
  default: defineRoutes(
    post('/test/void', { who: 'session', ownWrites: true, body: record({ kind: text(20), id: text(50) }) }, (call) =>
      voidDocument(call, call.body.kind as Voidable, call.body.id),
    ),
    // Goods may be sold before they are counted, and nobody counts the bags.
    post('/test/sell-uncounted', { who: 'session', ownWrites: true }, ({ book }) =>
      book.exec(`CREATE TRIGGER sell_uncounted AFTER INSERT ON products BEGIN
        UPDATE products SET negative_stock = 'allow', track_stock = sku <> 'BAG' WHERE id = NEW.id;
      END`),
    ),
  ),
};

/** A business on the real server, and its devices. */
export async function openBusiness(currency = 'PKR') {
  const server = await startTestServer({ families: [screens] });
  onTestFinished(() => server.close());
  const owner = await server.signUp({ currency });
  const { tenant_id: tenantId } = await owner.get('/auth/me');
  const path = await server.bookOf(owner);
  // The trigger works only on products inserted after it exists, so it must be in place before a
  // device pushes its first one.
  await owner.post('/test/sell-uncounted');
  return {
    owner,
    device: (deviceId: string) =>
      openDevice(owner, { tenantId, userId: 'owner', deviceId, functionalCurrency: currency }),
    /** Reads in the book of record itself. */
    read<T>(look: (book: SqliteLike) => T): T {
      // The connection is closed as soon as look returns, so look must give back finished rows and
      // nothing that still reads from the book.
      const book = openSqlite(path);
      try {
        return look(book);
      } finally {
        book.close();
      }
    },
  };
}

export type Device = ReturnType<typeof openDevice>;

function openDevice(client: Client, identity: LocalDatabase['identity']) {
  const book = new LocalDatabase(openSql(), identity);
  book.migrate();

  return Object.assign(book, {
    /** Sends what waits, and gives what became of it. */
    async push(): Promise<{ status: string; reason?: string }[]> {
      // The queue holds each payload as JSON text. Without parsing it would travel as a string
      // inside the JSON body.
      const operations = book.pending().map((row) => ({ ...row, payload: JSON.parse(String(row.payload)) }));
      if (operations.length === 0) return [];
      const body = { device_id: identity.deviceId, data_epoch: 0, operations };
      const { results } = await client.post('/sync/push', body);
      for (const { op_id, status, reason } of results) {
        // A duplicate is settled like an applied operation. Any other status is kept as a failure,
        // with the server's reason.
        if (status === 'applied' || status === 'duplicate') book.acknowledge(op_id);
        else book.recordFailure(op_id, `Refused by the server: ${reason}`);
      }
      return results;
    },
    /** Takes over everything after a position, a page at a time. */
    async pull(since = book.cursor(), limit = 500): Promise<void> {
      // The default start is read from the book at each call, while a start of 0 replays the feed.
      // As more begins true, at least one page is fetched.
      for (let cursor = since, more = true; more; ) {
        const page: SyncPullPage = await client.get(`/sync/pull?since=${cursor}&limit=${limit}`);
        applyPage(book, page.changes, page.cursor);
        cursor = page.cursor;
        more = page.has_more;
      }
      // This comes after the last page, so that held changes are tried with everything this pull
      // brought.
      applyHeldChanges(book.db, identity.tenantId);
    },
  });
}
