import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { ReplayCounts } from '../../shared/events.ts';
import type { Phrase } from '../../shared/fill-message.ts';
import type { OrderStatus } from '../../shared/restaurant-orders.ts';

export { KITCHEN_STEPS, lineNetMinor, netMinor, nextStatuses } from '../../shared/restaurant-orders.ts';
export { keeping as storageMode } from './offline-records.ts';

/**
 * An order that a restaurant took without a connection, with all that became of it on the device. Every request that it
 * makes on the server has a key and a body of its own from the moment somebody acted, so that it can go out again unchanged.
 */
export interface OfflineRestaurantOrder {
  /** The business and the person who took it. */
  readonly owner: string;
  /** Names the order on this device. */
  readonly local_id: string;
  readonly created_at: string;
  readonly currency: string;
  readonly title: string;
  /** Null when it is taken away. */
  readonly table_id: string | null;
  readonly table_name: string | null;
  readonly lines: readonly OfflineOrderLine[];
  readonly net_minor: string;
  readonly status: OrderStatus;
  /** What was done with it on the device, oldest first. */
  readonly steps: readonly OfflineOrderStep[];
  readonly settle: OfflineOrderPayment | null;

  readonly create: { readonly key: string; readonly body: Readonly<Record<string, unknown>> };
  /** Null until the server has the order. */
  readonly server_id: string | null;
  readonly server_lines: unknown;
  /** The server's price was compared with ours. */
  readonly price_checked: boolean;
  /** How many of the steps the server has confirmed. */
  readonly applied: number;
  /** How many changes others have made to it there. */
  readonly others?: number;
  /** Others may have changed the order more often than we know. */
  readonly is_behind?: boolean;
  readonly state: 'queued' | 'review' | 'done';
  /** Why it needs the person. */
  readonly error: Phrase | null;
  /** The server's name for that. */
  readonly error_code?: unknown;
  /** How often the server failed at it since it was queued. */
  readonly failures: number;
  readonly sale: OfflineOrderSale | null;
}

export interface OfflineOrderLine extends MenuLine {
  readonly net_minor: string;
}

/** A line as it is ordered, at the menu's price of that moment. */
export interface MenuLine {
  readonly menu_id: string;
  readonly name: string;
  readonly unit_minor: string;
  readonly quantity: string;
  readonly preparation_note: string;
  /** False for what is zero-rated. */
  readonly is_taxable?: boolean;
}

export interface OfflineOrderStep {
  readonly status: OrderStatus;
  readonly reason: string;
  readonly key: string;
  readonly at: string;
}

export interface OrderPayment {
  readonly payment_method: WayToPay;
  readonly tendered: string;
  readonly tax_code: string;
  readonly tax_amount: string;
}

export interface OfflineOrderPayment extends OrderPayment {
  readonly key: string;
  readonly at: string;
  /** The till and the day of the sale are those of the upload. Both are null until then. */
  readonly session_id: string | null;
  readonly sale_date: string | null;
}

/** What the server's checkout answered. */
export interface OfflineOrderSale {
  readonly sale_id: unknown;
  readonly invoice_no: unknown;
  readonly total_minor: unknown;
  readonly change_minor: unknown;
}

export interface NewOfflineOrder {
  readonly title: string;
  readonly table: { readonly id: string; readonly name: string } | null;
  /** The order whose guests order again: the server's id, or that on this device. */
  readonly joins?: string | undefined;
  readonly lines: readonly MenuLine[];
  readonly currency: string;
}

export interface OfferedTable {
  readonly id: string;
  readonly name: string;
  /** The open order of its guests, after which this one comes. */
  readonly order_id?: string | null | undefined;
}

/**
 * The orders that a person took in a business without a connection. The device posts nothing: once the server answers, each
 * order is made there, goes through its steps and is paid, in the order in which all that happened. Several tabs may work on
 * them, also while they are being sent. An order that the server refuses waits for the person and lets the others pass.
 */
export interface RestaurantOrders {
  /** Oldest first. Fails when they can't be read. */
  list(): Promise<OfflineRestaurantOrder[]>;
  /** How many lie here that were sealed with another key. */
  unreadable(): Promise<number>;
  /** Fails with a sentence for the person when the order can't be kept, as all changes do. */
  take(order: NewOfflineOrder): Promise<OfflineRestaurantOrder>;
  move(order: OfflineRestaurantOrder, status: OrderStatus): Promise<OfflineRestaurantOrder>;
  pay(order: OfflineRestaurantOrder, payment: OrderPayment): Promise<OfflineRestaurantOrder>;
  /** Queues an order that needed the person, with those that waited for it or for a till like it. Sends nothing. */
  retry(order: OfflineRestaurantOrder): Promise<OfflineRestaurantOrder>;
  /** Queues an order that the server refused for its table, for another one or for the guests who sit there. */
  seat(order: OfflineRestaurantOrder, table: OfferedTable): Promise<OfflineRestaurantOrder>;
  forget(order: OfflineRestaurantOrder): Promise<void>;
  /** Sends what waits. Who asks during a pass shares it. */
  replay(): Promise<ReplayCounts>;
  /** How many would be lost with the page: of everybody who entered something here, or of one owner. */
  keptByPage(owner?: string): number;
}

declare global {
  var ZarlenRestaurantOrders: RestaurantOrders | undefined;
}

/** The orders of this page, for screens. */
function orders(): RestaurantOrders {
  const installed = globalThis.ZarlenRestaurantOrders;
  if (!installed) throw new Error('This page did not start completely. Reload it.');
  return installed;
}

export const listOfflineOrders: RestaurantOrders['list'] = async () => orders().list();
export const countUnreadableOrders: RestaurantOrders['unreadable'] = async () => orders().unreadable();
export const takeOfflineOrder: RestaurantOrders['take'] = async (order) => orders().take(order);
export const moveOfflineOrder: RestaurantOrders['move'] = async (...step) => orders().move(...step);
export const payOfflineOrder: RestaurantOrders['pay'] = async (...payment) => orders().pay(...payment);
export const retryOfflineOrder: RestaurantOrders['retry'] = async (order) => orders().retry(order);
export const seatOfflineOrder: RestaurantOrders['seat'] = async (...seat) => orders().seat(...seat);
export const forgetOfflineOrder: RestaurantOrders['forget'] = async (order) => orders().forget(order);
export const replayOfflineOrders: RestaurantOrders['replay'] = async () => orders().replay();
