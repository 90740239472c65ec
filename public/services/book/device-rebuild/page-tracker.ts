import { isRecord } from '../../../../packages/shared/record.ts';
import { entityNameOf } from '../../../../packages/sync/entity-kinds.ts';
import type { SyncChange, SyncPullPage } from '../../../../packages/sync/wire.ts';
import { stop } from './rebuild-error.ts';

/** Watches a download from the first change on: that it is whole, in order and this business's, and what it brings. */
export interface PageTracker {
  /** Takes a page that was asked for after `since`, or fails with the first thing that is wrong in it. */
  add(page: SyncPullPage, since: number): void;
  /** The ids of the live records of each kind, in lower case. */
  byType(): Record<string, string[]>;
}

export function pageTracker(tenantId: string): PageTracker {
  const kinds = new Map<string, Map<string, boolean>>();
  let last = 0;

  function note(change: SyncChange): void {
    const id = idOf(change);
    if (!id) return;
    const kind = entityNameOf({ op_type: change.op_type });
    const records = kinds.get(kind) ?? new Map<string, boolean>();
    kinds.set(kind, records.set(id.toLowerCase(), !change.op_type.endsWith(':DELETE')));
  }

  return {
    add({ changes, cursor, has_more }, since) {
      if (!Array.isArray(changes) || !Number.isSafeInteger(cursor)) stop('A download page was incomplete');
      if (cursor < since) stop('A download page went backwards');
      if (has_more && cursor === since) stop('The download made no progress');
      for (const change of changes) {
        if (change.tenant_id !== tenantId) {
          stop('The server sent another shop’s records; nothing was applied', 'REBUILD_FOREIGN_ROWS');
        }
        const seq = Number(change.server_seq);
        if (!Number.isSafeInteger(seq)) stop('A downloaded row has no position in the log');
        if (seq <= last) stop('A downloaded row arrived twice or out of order', 'REBUILD_DUPLICATE_PAGE');
        if (seq <= since || seq > cursor) stop('A downloaded row is outside its page');
        last = seq;
        note(change);
      }
    },
    byType: () =>
      Object.fromEntries(
        [...kinds].map(([kind, records]) => [kind, [...records].flatMap(([id, isLive]) => (isLive ? [id] : []))]),
      ),
  };
}

/** Of a deleted record the change may say nothing but this. */
function idOf({ payload, entity_id }: SyncChange): string {
  const record: unknown = typeof payload === 'string' ? JSON.parse(payload) : payload;
  return String((isRecord(record) && record.id) || entity_id || '');
}
