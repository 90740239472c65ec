import type { Platform } from '../../platform/platform.ts';
import { type ReplayCounts, send } from '../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { keeping } from './offline-records.ts';
import type { OfflineRestaurantOrder as Order, RestaurantOrders } from './restaurant-offline-orders.ts';
import type { RestaurantOrderStore } from './restaurant-orders-store.ts';
import { type Progress, refusal, sendNext } from './restaurant-orders-upload.ts';
import { MOST_FAILURES, sendFailure } from './send-failure.ts';

const FIRST_WAITS = 'The earlier order of these guests needs review first. Then retry this one.';

const isQueued = ({ state }: Order) => state === 'queued';

/** Sends the orders that a device keeps, one after the other, in the order in which they were taken. */
export function sendKeptOrders(platform: Platform, kept: RestaurantOrderStore): Pick<RestaurantOrders, 'replay'> {
  const { clock, locks, page, random } = platform;
  let running: { readonly owner: OwnerSnapshot; readonly pass: Promise<ReplayCounts> } | null = null;

  async function sendAll(owner: OwnerSnapshot): Promise<ReplayCounts> {
    const mayGoOn = () => owner.holds() && keeping() !== 'none';
    const counts = { done: 0, review: 0, waiting: 0 };
    // Another tab may be at the same orders.
    const release = await locks?.wait('zarlen-restaurant-queue');
    try {
      const waiting = async () => (mayGoOn() ? (await kept.list()).orders.filter(isQueued) : []);
      let isReached = true;
      // What is taken or retried during the pass goes with it.
      for (let orders = await waiting(); isReached && orders.length > 0; orders = await waiting()) {
        for (const order of orders) isReached &&= await sendOrder(order, mayGoOn);
      }
      for (const order of owner.holds() ? (await kept.list()).orders : []) {
        counts[order.state === 'queued' ? 'waiting' : order.state] += 1;
        // Those behind it wait with it.
        if (isQueued(order)) break;
      }
    } finally {
      release?.();
      send(page, 'zarlen:restaurant-queue', counts);
    }
    return counts;
  }

  /** Goes on until the order is done or needs the person. False when all others have to wait too. */
  async function sendOrder({ owner, local_id }: Order, mayGoOn: () => boolean): Promise<boolean> {
    const name = { owner, local_id };
    let order = await kept.change(name, (newest) => newest);
    while (order && isQueued(order)) {
      if (!mayGoOn()) return false;
      let progress: Progress;
      let isReached = true;
      try {
        progress = (await nameFirstOrder(order)) ?? (await sendNext(order, clock));
      } catch (error) {
        const failure = sendFailure(error);
        if (failure === 'later' || !mayGoOn()) return false;
        const failures = order.failures + 1;
        isReached = failure === 'refused' || failures >= MOST_FAILURES;
        progress = isReached ? await refusal(order, error, random) : (newest) => ({ ...newest, failures });
      }
      if (!mayGoOn()) return false;
      order = await kept.change(name, progress);
      if (!isReached) return false;
    }
    return true;
  }

  /** The guests' earlier order was kept here, too: the server knows it by the id that it has given it since. */
  async function nameFirstOrder({ server_id, create }: Order): Promise<Progress | undefined> {
    const { joins } = create.body;
    const first =
      joins && server_id === null ? (await kept.list()).orders.find(({ local_id }) => local_id === joins) : undefined;
    if (!first) return undefined;
    if (first.server_id === null) throw new Error(FIRST_WAITS);
    const body = { ...create.body, joins: first.server_id };
    return (newest) => ({ ...newest, create: { ...create, body } });
  }

  function replay(): Promise<ReplayCounts> {
    if (running?.owner.holds()) return running.pass;
    const owner = businessOwner();
    const run = {
      owner,
      pass: sendAll(owner).finally(() => {
        if (running === run) running = null;
      }),
    };
    running = run;
    return run.pass;
  }

  return { replay };
}
