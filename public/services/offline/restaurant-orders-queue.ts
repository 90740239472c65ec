import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { calledAt, lineNetMinor, netMinor, nextStatuses, type OrderStatus } from '../../shared/restaurant-orders.ts';
import { recordsOwner } from './offline-records.ts';
import type {
  NewOfflineOrder,
  OfflineRestaurantOrder as Order,
  RestaurantOrders,
} from './restaurant-offline-orders.ts';
import { sendKeptOrders } from './restaurant-orders-sending.ts';
import { createRestaurantOrderStore } from './restaurant-orders-store.ts';
import type { Progress } from './restaurant-orders-upload.ts';
import { sendByItself } from './send-by-itself.ts';

const REASONS: Readonly<Partial<Record<OrderStatus, string>>> = {
  sent: 'Sent to kitchen while offline',
  preparing: 'Preparation started while offline',
  ready: 'Marked ready while offline',
  served: 'Served while offline',
  cancelled: 'Cancelled while offline',
};

const NOT_NOW = 'This order cannot make that change.';

const lacksTill = ({ error_code: code }: Order) => code === 'NO_SESSION' || code === 'SESSION_CLOSED';

/** The next order waited for this one: its guests ordered again, others sat at their table after them, or one more payment lacked a till. */
const waitedFor = (order: Order, next: Order) =>
  next.create.body.joins === order.local_id ||
  (next.error_code === 'TABLE_OCCUPIED' && next.table_id === order.table_id) ||
  (lacksTill(next) && lacksTill(order));

const queued = (order: Order): Order => ({
  ...order,
  // A checkout that may stand is asked for again as it was.
  is_behind: order.server_id !== null && !order.settle?.session_id,
  state: 'queued',
  error: null,
  error_code: undefined,
  failures: 0,
});

export function createRestaurantOrders(platform: Platform): RestaurantOrders {
  const { clock, page, random } = platform;
  const kept = createRestaurantOrderStore(platform);
  const sending = sendKeptOrders(platform, kept);

  const list = async () => (await kept.list()).orders;

  /** An order that is no longer there takes no change, and the person must hear of it. */
  async function change(order: Order, alter: Progress): Promise<Order> {
    const changed = await kept.change(order, alter);
    if (!changed) throw new Error(NOT_NOW);
    return changed;
  }

  /** What the same guests ordered after an order that goes from here follows the one before it, or stands for itself. */
  async function joinOthers({ local_id, server_id, create }: Order): Promise<void> {
    const joins = server_id ?? create.body.joins;
    for (const next of await list()) {
      if (next.create.body.joins !== local_id) continue;
      await kept.change(next, (newest) => {
        const { joins: _, ...alone } = newest.create.body;
        return { ...newest, create: { ...newest.create, body: { ...alone, ...(joins !== undefined && { joins }) } } };
      });
    }
  }

  /** Queues the orders again that were only held up by this one. */
  async function retryOthers(order: Order): Promise<void> {
    for (const next of await list()) {
      if (!waitedFor(order, next) || next.state !== 'review') continue;
      await kept.change(next, (newest) => (newest.state === 'review' ? queued(newest) : newest));
      await retryOthers(next);
    }
  }

  // A PIN was set: now the device may keep them.
  listen(page, 'zarlen:book-lock', () => {
    if (kept.remembered().length > 0) void kept.list().catch(() => {});
  });

  return {
    list,
    unreadable: async () => (await kept.list()).unreadable,
    async take(wanted) {
      return kept.add(newOrder(platform, wanted));
    },
    async move(order, status) {
      const step = { status, reason: REASONS[status] ?? '', key: random.uuid(), at: clock.iso() };
      return change(order, (newest) => {
        if (!nextStatuses(newest).includes(status)) throw new Error(NOT_NOW);
        return { ...newest, status, steps: [...newest.steps, step] };
      });
    },
    async pay(order, { payment_method, tendered, tax_code, tax_amount }) {
      const payment = { payment_method, tendered, tax_code, tax_amount };
      const settle = { ...payment, key: random.uuid(), at: clock.iso(), session_id: null, sale_date: null };
      return change(order, (newest) => {
        if (newest.status !== 'served' || newest.settle) {
          throw new Error('Mark the order served before taking payment.');
        }
        // It may have been uploaded while the money was counted.
        return { ...newest, settle, state: newest.state === 'done' ? 'queued' : newest.state };
      });
    },
    async retry(order) {
      const retried = await change(order, (newest) => (newest.state === 'review' ? queued(newest) : newest));
      await retryOthers(order);
      return retried;
    },
    async seat(order, { id: table_id, name, order_id: joins }) {
      const seated = await change(order, (newest) => {
        if (newest.state !== 'review' || newest.server_id !== null) throw new Error(NOT_NOW);
        const title = calledAt(newest.title, newest.table_name, name);
        const { joins: _, ...terms } = newest.create.body;
        const body = { ...terms, title, table_id, ...(joins && { joins }) };
        // Under its key: should the server have taken the order after all, it takes no second one.
        return { ...queued(newest), title, table_id, table_name: name, create: { ...newest.create, body } };
      });
      await retryOthers(order);
      return seated;
    },
    async forget(order) {
      // Another tab may have taken its payment since it was shown.
      const newest = await kept.change(order, (present) => present);
      if (newest && (newest.state !== order.state || (newest.settle && !order.settle))) throw new Error(NOT_NOW);
      if (newest) await joinOthers(newest);
      await kept.remove(order);
    },
    replay: sending.replay,
    keptByPage: (of) =>
      kept.remembered().filter(({ owner, state }) => owner === (of ?? owner) && state !== 'done').length,
  };
}

/** Everything that the server will be asked for has its key from this moment on. */
function newOrder({ clock, random }: Platform, { title, table, joins, lines, currency }: NewOfflineOrder): Order {
  if (!title || lines.length === 0) throw new Error('Add a title and at least one menu line.');
  const priced = lines.map((line) => ({ ...line, net_minor: lineNetMinor(line.quantity, line.unit_minor) }));
  const body = {
    title,
    ...(table && { table_id: table.id }),
    ...(joins && { joins }),
    // The menu may cost more by the time it is sent, and these guests have been told this.
    lines: lines.map(({ menu_id, quantity, preparation_note, unit_minor }) => ({
      menu_id,
      quantity,
      ...(preparation_note && { preparation_note }),
      unit_minor,
    })),
  };
  return {
    owner: recordsOwner() ?? '',
    local_id: random.uuid(),
    created_at: clock.iso(),
    currency,
    title,
    table_id: table?.id ?? null,
    table_name: table?.name ?? null,
    lines: priced,
    net_minor: netMinor(priced),
    status: 'open',
    steps: [],
    settle: null,
    create: { key: random.uuid(), body },
    server_id: null,
    server_lines: null,
    price_checked: false,
    applied: 0,
    state: 'queued',
    error: null,
    failures: 0,
    sale: null,
  };
}

export function installRestaurantOrders(platform: Platform): void {
  const orders = publish('ZarlenRestaurantOrders', createRestaurantOrders(platform));
  sendByItself(platform, async () => (await orders.list()).some(({ state }) => state === 'queued') && orders.replay());
}
