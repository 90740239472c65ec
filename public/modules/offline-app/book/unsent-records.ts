import { insert } from '../../../../packages/database/insert.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/**
 * What waits for the server, in a browser without a PIN: it keeps no book, and the page may be gone before there is a connection.
 * The next visit sends it. The server knows a repeat by its operation.
 */
export interface UnsentRecordFunctions {
  /** Keeps the queue as it is now. Call it after every change of it. */
  keepUnsent(): Promise<void>;
  /** The person has agreed to lose them. */
  forgetUnsent(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends UnsentRecordFunctions {}
}

const LONGEST_KEEP_MS = 2_000;

export function installUnsentRecords(shell: Shell): UnsentRecordFunctions {
  const { platform } = shell;
  let isForgotten = false;

  const outbox = () => globalThis.__ZARLEN_V6_LOCAL__?.raw();
  function waiting(): readonly SqlRow[] | undefined {
    const rows = isForgotten || !shell.bookSessionOnly() ? [] : outbox()?.all('SELECT * FROM sync_outbox ORDER BY hlc');
    return rows?.length ? rows : undefined;
  }
  const keeper = createDraftKeeper('unsent-records', waiting);

  async function bringBack(): Promise<void> {
    const db = outbox();
    // What lies there stays until it can be taken over.
    if (!db) return;
    const kept = await keeper.load();
    if (!Array.isArray(kept) || !shell.bookSessionOnly()) return;
    const isNew = ({ op_id }: SqlRow) => !db.get('SELECT 1 FROM sync_outbox WHERE op_id = ?', [op_id ?? null]);
    const rows = kept.filter((row): row is SqlRow => isRecord(row) && typeof row.op_id === 'string').filter(isNew);
    if (rows.length === 0) return;
    db.transaction(() => {
      for (const row of rows) insert(db, 'sync_outbox', row);
    });
    shell.queue(true);
  }

  listen(platform.page, 'zarlen:book-ready', () => {
    isForgotten = false;
    bringBack().catch((error) => console.warn('[queue] what the last visit did not send could not be read:', error));
  });
  listen(platform.page, 'zarlen:sync-presented', () => void keeper.keep());

  return {
    keepUnsent: () => Promise.race([keeper.keep(), platform.timers.wait(LONGEST_KEEP_MS)]),
    forgetUnsent() {
      isForgotten = true;
      void keeper.keep();
    },
  };
}
