import { setTimeout as wait } from 'node:timers/promises';
import { businessDay } from '../../packages/shared/business-day.ts';
import { settleNext } from '../ledger/stock/late-costs.ts';
import { nextUnsettled } from '../ledger/stock/settling.ts';
import { withoutWaiting } from '../sqlite.ts';
import type { Tenant } from '../store/businesses.ts';
import type { Works } from '../store/works.ts';
import { isBusy } from './refusal.ts';

/** Does what a write has left for later, in short steps behind what people ask for. */
export interface LaterSteps {
  /** Told at each request, and after each write. */
  goOn(tenant: Tenant): void;
  /** Whether something was left to do for a business at its last request, so that its profit isn't right yet. */
  isWaitedFor(tenantId: string): boolean;
  close(): void;
}

export function openLaterSteps(works: Works, now: () => number): LaterSteps {
  /** The businesses for which something was left at their last request. */
  const waiting = new Set<string>();
  let isClosed = false;

  async function work(tenant: Tenant): Promise<void> {
    const { id, book, timezone } = tenant;
    try {
      for (let took = 0; nextUnsettled(book) !== undefined; ) {
        // Half of the time is left to others.
        await wait(took, undefined, { ref: false });
        if (isClosed) return;
        const begun = performance.now();
        const moment = new Date(now());
        const call = { book, tenant, now: moment, today: businessDay(moment, timezone) };
        withoutWaiting(book, () => settleNext(call));
        took = performance.now() - begun;
      }
    } catch (error) {
      // The book says what is still to be done, for the next request.
      if (!isBusy(error)) console.error(`The costs of the business ${id} wait:`, error);
    } finally {
      works.end(`costs ${id}`);
    }
  }

  return {
    goOn(tenant) {
      waiting.delete(tenant.id);
      if (nextUnsettled(tenant.book) === undefined) return;
      waiting.add(tenant.id);
      if (works.take(`costs ${tenant.id}`)) void work(tenant);
    },
    isWaitedFor: (tenantId) => waiting.has(tenantId),
    close() {
      isClosed = true;
    },
  };
}
