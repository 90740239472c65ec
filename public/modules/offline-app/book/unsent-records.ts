import { insert } from '../../../../packages/database/insert.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { createDraftKeeper } from '../../../services/recovery/draft-keeper.ts';
import { listen } from '../../../shared/events.ts';
import type { StockItem, SyncMarks } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/**
 * What waits for the server, in a browser without a PIN: it keeps no book, and the page may be gone before there is a connection.
 * The next visit sends it. The server knows a repeat by its operation.
 */
export interface UnsentRecordFunctions {
  /** Keeps what waits as it is now. Call it after every change of that, and before it is sent. */
  keepUnsent(): Promise<void>;
  /** Puts what had waited in the lists back into them. Call it before anything is pulled, which then leaves it as it is. */
  bringBackRecords(): Promise<void>;
  /** The person has agreed to lose them. */
  forgetUnsent(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends UnsentRecordFunctions {}
}

const LONGEST_KEEP_MS = 2_000;

/** What is entered into these lists goes up from them, and not by the queue of the device book. */
const LISTS = ['accounts', 'acctTombs', 'customers', 'suppliers', 'items', 'assets', 'employees'] as const;
type Waiting = SyncMarks & Partial<StockItem>;

export function installUnsentRecords(shell: Shell): UnsentRecordFunctions {
  const { D, platform } = shell;
  let isForgotten = false;
  const isKeptHere = () => !isForgotten && shell.bookSessionOnly();

  const outbox = () => globalThis.__ZARLEN_V6_LOCAL__?.raw();
  const queue = createDraftKeeper('unsent-records', () => {
    const rows = isKeptHere() ? outbox()?.all('SELECT * FROM sync_outbox ORDER BY hlc') : [];
    return rows?.length ? rows : undefined;
  });

  const waits = (record: Waiting) => !record.sy || (record.oq !== undefined && !record.so && Number(record.oq) > 0);
  const lists = createDraftKeeper('unsent-lists', () => {
    const all = isKeptHere() ? LISTS.map((name) => [name, (D[name] ?? []).filter(waits)] as const) : [];
    const waiting = all.filter(([, records]) => records.length > 0);
    return waiting.length > 0 ? Object.fromEntries(waiting) : undefined;
  });

  const keep = async () => void (await Promise.all([queue.keep(), lists.keep()]));
  const soon = (work: Promise<void>) => Promise.race([work, platform.timers.wait(LONGEST_KEEP_MS)]);

  async function bringBackRecords(): Promise<void> {
    try {
      const kept = await lists.load();
      if (!isRecord(kept) || !shell.bookSessionOnly()) return;
      for (const name of LISTS) {
        const list: Waiting[] = D[name] ?? [];
        Object.assign(D, { [name]: list });
        for (const record of Array.isArray(kept[name]) ? kept[name].filter(isRecord) : []) putBack(list, record);
      }
      D.accounts = D.accounts.filter(({ c }) => !D.acctTombs?.some((deleted) => deleted.c === c));
    } catch (error) {
      console.warn('[lists] what the last visit did not send could not be read:', error);
    }
  }

  async function bringBackQueue(): Promise<void> {
    const db = outbox();
    // What lies there stays until it can be taken over.
    if (!db) return;
    const kept = await queue.load();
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
    bringBackQueue().catch((error) =>
      console.warn('[queue] what the last visit did not send could not be read:', error),
    );
  });
  listen(platform.page, 'zarlen:sync-presented', () => void keep());

  return {
    keepUnsent: () => soon(keep()),
    bringBackRecords: () => soon(bringBackRecords()),
    forgetUnsent() {
      isForgotten = true;
      void keep();
    },
  };
}

/** The page may never have lost the record, and a slow storage may tell of it after the server has. */
function putBack(list: Waiting[], record: Waiting): void {
  const held = list.find(({ uid, c }) => (uid && record.uid ? uid === record.uid : c === record.c));
  if (held && !held.sy) return;
  // Of goods that the server knows, others may have sold some since.
  const { s, fed, upto, asOf, ...edit } = record;
  const row = Object.assign(held ?? {}, record.srv ? edit : record);
  if (!record.sy) delete row.sy;
  if (!held) list.push(row);
}
