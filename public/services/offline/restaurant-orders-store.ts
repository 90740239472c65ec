import { CodedError } from '../../../packages/shared/coded-error.ts';
import { answerOf, indexedStore } from '../../platform/indexed-store.ts';
import type { Platform } from '../../platform/platform.ts';
import type { SealedValue } from '../../shared/book-lock.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { keeping, recordsOwner } from './offline-records.ts';
import type { OfflineRestaurantOrder as Order } from './restaurant-offline-orders.ts';

/**
 * Where the orders lie, as the book lock allows at each call. An order is changed by a function of its newest copy, which runs
 * again when another tab was faster: nobody overwrites what somebody else did. What was kept in the open before the device had
 * a PIN is sealed as soon as there is one.
 */
export interface RestaurantOrderStore {
  /** The person's own, oldest first, and how many of them open with no key that we have. */
  list(): Promise<{ readonly orders: Order[]; readonly unreadable: number }>;
  add(order: Order): Promise<Order>;
  /** Nothing when the order is no longer there. */
  change(order: OrderName, alter: (newest: Order) => Order): Promise<Order | undefined>;
  remove(order: OrderName): Promise<void>;
  /** The orders that only this page holds: they go with it. */
  remembered(): Order[];
}

type OrderName = Pick<Order, 'owner' | 'local_id'>;

interface StoredOrder {
  /** Names this copy: after every change it is another one. */
  readonly stamp: string;
  readonly payload?: Order;
  readonly sealed?: SealedValue;
}

const STORE = 'orders';

export function createRestaurantOrderStore({
  timers,
  random,
}: Pick<Platform, 'timers' | 'random'>): RestaurantOrderStore {
  const database = indexedStore(timers, { name: 'zarlen-restaurant-queue', stores: { [STORE]: {} } });
  const memory = new Map<string, Order>();

  const transact = <Result>(mode: IDBTransactionMode & ('readonly' | 'readwrite'), work: Work<Result>) =>
    database.transact(STORE, mode, (transaction) => work(transaction.objectStore(STORE)));

  async function wrap(key: string, order: Order, isSealed: boolean): Promise<StoredOrder> {
    const stamp = random.uuid();
    const sealed = isSealed && (await globalThis.ZarlenBookLock?.seal(sealName(key), order));
    return sealed ? { stamp, sealed } : { stamp, payload: order };
  }

  /** False when somebody has changed it since it was read. */
  const replace = (key: string, before: StoredOrder | undefined, after: StoredOrder) =>
    transact('readwrite', async (orders) => {
      const newest: StoredOrder | undefined = await answerOf(orders.get(key));
      if (newest?.stamp !== before?.stamp) return false;
      orders.put(after, key);
      return true;
    });

  async function change(key: string, alter: (newest: Order | undefined) => Order | undefined) {
    const owner = businessOwner();
    for (;;) {
      const how = keeping();
      if (how === 'none' || !owner.holds() || !key.startsWith(`${recordsOwner()}|`)) throw locked();
      if (how === 'memory') {
        const next = alter(memory.get(key));
        if (next) memory.set(key, structuredClone(next));
        return next;
      }
      const before: StoredOrder | undefined = await transact('readonly', (orders) => answerOf(orders.get(key)));
      const next = alter(before ? await open(key, before) : memory.get(key));
      if (!next) return undefined;
      const after = await wrap(key, next, how === 'sealed');
      const isStill = owner.holds() && keeping() === how;
      if (isStill && (await replace(key, before, after))) {
        memory.delete(key);
        return next;
      }
    }
  }

  const rememberedKeys = () => [...memory.keys()].filter((key) => key.startsWith(`${recordsOwner()}|`));
  const rememberedOwn = () => rememberedKeys().flatMap((key) => structuredClone(memory.get(key)) ?? []);

  async function list() {
    const how = keeping();
    if (how === 'none') return { orders: [], unreadable: 0 };
    if (how === 'memory') return { orders: rememberedOwn().sort(byAge), unreadable: 0 };
    const stored = await readAll(`${recordsOwner()}|`);
    const opened = await Promise.all(stored.map(([key, order]) => open(key, order).catch(() => undefined)));
    if (keeping() === 'none') return { orders: [], unreadable: 0 };

    const inTheOpen = how === 'sealed' ? stored.flatMap(([key, { sealed }]) => (sealed ? [] : [key])) : [];
    const keys = new Set(stored.map(([key]) => key));
    const onlyHere = rememberedKeys().filter((key) => !keys.has(key));
    const orders = [...opened, ...onlyHere.map((key) => structuredClone(memory.get(key)))].filter((order) => !!order);
    // A device that can't keep them better now still shows them, and tries again the next time.
    for (const key of [...inTheOpen, ...onlyHere]) await change(key, (order) => order).catch(() => {});
    return { orders: orders.sort(byAge), unreadable: opened.filter((order) => !order).length };
  }

  const readAll = (prefix: string): Promise<(readonly [key: string, order: StoredOrder])[]> =>
    transact('readonly', async (orders) => {
      const range = IDBKeyRange.bound(prefix, `${prefix}\uffff`);
      const [keys, records] = await Promise.all([answerOf(orders.getAllKeys(range)), answerOf(orders.getAll(range))]);
      return keys.map((key, at) => [String(key), records[at]] as const);
    });

  return {
    list,
    async add(order) {
      await change(keyOf(order), () => order);
      return order;
    },
    change: (order, alter) => change(keyOf(order), (newest) => newest && alter(newest)),
    async remove(order) {
      const key = keyOf(order);
      memory.delete(key);
      if (keeping() !== 'memory') await transact('readwrite', (orders) => void orders.delete(key));
    },
    // Also of whoever was signed out by the clock, and finds them when they sign in again.
    remembered: () => structuredClone([...memory.values()]),
  };
}

type Work<Result> = (orders: IDBObjectStore) => Promise<Result> | Result;

const keyOf = ({ owner, local_id }: OrderName) => `${owner}|${local_id}`;
const sealName = (key: string) => `restaurant-queue|${key}`;

const byAge = (one: Order, other: Order) =>
  one.created_at < other.created_at || (one.created_at === other.created_at && one.local_id < other.local_id) ? -1 : 1;

async function open(key: string, { payload, sealed }: StoredOrder): Promise<Order | undefined> {
  if (!sealed) return payload;
  const lock = globalThis.ZarlenBookLock;
  if (!lock) throw locked();
  return (await lock.open(sealName(key), sealed)) as Order;
}

const locked = () => new CodedError('BOOK_LOCKED', 'Unlock this business on this device to keep offline orders.');
