import { QTY_SCALE } from '../../packages/accounting-core/calculators/exact-units.ts';
import { divRound, scaleDecimal, sum } from '../../packages/shared/decimal.ts';

/** How far a restaurant's order has come. The last two are final; "settled" means paid at the till. */
export const ORDER_STATUSES = ['open', 'sent', 'preparing', 'ready', 'served', 'settled', 'cancelled'] as const;
export type OrderStatus = (typeof ORDER_STATUSES)[number];

/** What people may turn an order into, first the step that usually comes. Only payment settles one. */
export const NEXT: Readonly<Record<OrderStatus, readonly OrderStatus[]>> = {
  open: ['sent', 'cancelled'],
  sent: ['preparing', 'cancelled'],
  preparing: ['ready', 'cancelled'],
  ready: ['served', 'cancelled'],
  served: ['cancelled'],
  settled: [],
  cancelled: [],
};

/** The steps that the kitchen takes; the others are the waiters'. */
export const KITCHEN_STEPS: ReadonlySet<string> = new Set<OrderStatus>(['preparing', 'ready']);

export interface OrderProgress {
  status: string;
  /** The payment that a device has noted down for it while offline. */
  settle?: unknown;
  /** How far such an order's upload has come. */
  state?: string;
}

/** An order that is paid or uploaded moves no more on the device that kept it. */
export function nextStatuses({ status, settle, state }: OrderProgress): readonly OrderStatus[] {
  if (settle || state === 'done') return [];
  return isOrderStatus(status) ? NEXT[status] : [];
}

export function isOrderStatus(value: unknown): value is OrderStatus {
  return ORDER_STATUSES.some((status) => status === value);
}

/** Whether an order was paid, and its sale taken back since. It can be paid anew. */
export const isTakenBack = (status: unknown, saleStatus: unknown): boolean =>
  status === 'settled' && saleStatus === 'void';

/** What follows the table's name in the title of an order: nothing, or a round such as " · 2". Undefined for other titles. */
export function afterTable(title: string, table: unknown): string | undefined {
  if (title === table) return '';
  return title.startsWith(`${table} · `) ? title.slice(String(table).length) : undefined;
}

/** Names an order and where its guests sit, on their paper. */
export const nameOnPaper = (title: string, table: string | null | undefined): string =>
  !table || afterTable(title, table) !== undefined ? title : `${table} · ${title}`;

/** The title of an order after its guests have changed tables. It changes only if the order is named after the table. */
export function calledAt(title: string, from: unknown, to: unknown): string {
  const round = afterTable(title, from);
  return round === undefined ? title : `${to}${round}`;
}

/** The title for a further order of the same guests, with the round after all open ones: "Window · 2". */
export function nextRound(title: string, table: unknown, open: readonly string[]): string {
  const called = title === table ? title : title.replace(/ · \d+$/, '');
  const rounds = [title, ...open].map((one) => Number(afterTable(one, called)?.slice(' · '.length)) || 1);
  return `${called} · ${Math.max(...rounds) + 1}`;
}

/**
 * What a line costs, as digits. Server and device round it alike, half a minor unit upwards: an order whose sums differ
 * counts as one whose prices have changed. The quantity is one that `saleQuantity` has read.
 */
export function lineNetMinor(quantity: string, unitMinor: string | number | bigint): string {
  return String(divRound(scaleDecimal(quantity, QTY_SCALE) * BigInt(unitMinor), QTY_SCALE));
}

/** The sum of the rounded lines; the order as a whole is never rounded again. */
export function netMinor(lines: readonly { net_minor: string }[]): string {
  return String(sum(lines.map((line) => BigInt(line.net_minor))));
}
