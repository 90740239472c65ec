import { say } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { leads } from '../../shared/roles.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';

/**
 * While a customer stands at the counter, somebody waits for a decision. Whoever may decide hears of it on every page, and whoever
 * asked hears what became of it.
 */
export interface ApprovalNews {
  /** How many corrections of others wait for whoever is signed in; 0 for who doesn't decide. */
  waiting(): number;
}

declare global {
  var ZarlenApprovals: ApprovalNews | undefined;
}

export function createApprovalNews({ page }: Pick<Platform, 'page'>): ApprovalNews {
  let waiting = 0;
  /** The state in which each request was read last; nothing before the first reading, whose requests are no news. */
  let known: ReadonlyMap<unknown, unknown> | undefined;
  let isReading = false;
  let isOutdated = false;

  function tellWaiting(count: number): void {
    if (count === waiting) return;
    waiting = count;
    send(page, 'zarlen:approvals-waiting');
  }

  async function read(): Promise<void> {
    const owner = businessOwner();
    const uploader = globalThis.ZarlenUploader;
    const role = globalThis.ZarlenTenantSession?.context()?.role;
    if (!role || !uploader?.isAuthenticated()) return;
    const decides = leads(role);
    const { items } = fieldsOf(await uploader.get(decides ? '/correction-approvals' : '/correction-requests'));
    if (!owner.holds() || !isList(items)) return;
    const requests = items.map(fieldsOf).filter(({ own }) => !own);
    const before = known;
    known = new Map(requests.map(({ id, status }) => [id, status]));
    if (decides) tellWaiting(requests.length);
    if (!before) return;
    for (const { id, status, reference, requested_by_name: name, rejection_reason: reason } of requests) {
      const number = String(reference ?? '');
      if (decides && !before.has(id)) {
        toast(['{name} asks for your approval: {number}. It waits under “Returns”.', { name: String(name), number }]);
      } else if (before.get(id) === 'pending' && status === 'approved') {
        toast(['Your request was approved and posted: {number}', { number }]);
      } else if (before.get(id) === 'pending' && status === 'rejected') {
        toast(['Your request was rejected: {number}. {reason}', { number, reason: say(String(reason)) }], 'warn');
      }
    }
  }

  /** What changes during a reading is read once more after it. */
  async function readAgain(): Promise<void> {
    isOutdated = true;
    if (isReading) return;
    isReading = true;
    while (isOutdated) {
      isOutdated = false;
      // What was known last stands until the next news.
      await read().catch(() => {});
    }
    isReading = false;
  }

  listen(page, 'zarlen:approvals-changed', readAgain);
  onRelease(page, 'session', () => {
    known = undefined;
    tellWaiting(0);
  });
  return { waiting: () => waiting };
}

export const installApprovalNews = (platform: Platform) => publish('ZarlenApprovals', createApprovalNews(platform));
