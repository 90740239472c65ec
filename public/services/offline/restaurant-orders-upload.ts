import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Clock, Random } from '../../platform/platform.ts';
import { pageMoney } from '../../shared/money.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { isOrderStatus, KITCHEN_STEPS, ORDER_STATUSES, type OrderStatus } from '../../shared/restaurant-orders.ts';
import { fieldsOf, isFilledText } from '../answers/answer-reading.ts';
import { get, getFromServer, postOnceToServer } from '../api.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { confirmResult, unconfirmed } from '../recovery/submission-results/confirm-result.ts';
import { wasRefused } from '../submission-recovery.ts';
import type { OfflineRestaurantOrder as Order } from './restaurant-offline-orders.ts';

/** What has become of an order, to be noted on its newest copy: somebody may be at work on it meanwhile. */
export type Progress = (newest: Order) => Order;

interface OrderRequest {
  readonly path: string;
  readonly key: string;
  readonly body: Readonly<Record<string, unknown>>;
}

/** The order is kept here until the outcome is known, and belongs to no open screen. */
const BACKGROUND = { navigationTracked: true, recoveryWrapped: true };

/** Takes the next step of an order on the server: it is made, its price compared, its status moved, and then it is paid. */
export async function sendNext(order: Order, clock: Clock): Promise<Progress> {
  const { server_id: id, price_checked: isChecked, is_behind: isBehind, applied, steps, settle } = order;
  if (id === null) {
    const { id: made, terms, ...seat } = await post({ path: '/orders', ...order.create });
    return (newest) => ({ ...newest, ...seatedBy(seat), server_id: String(made), server_lines: terms });
  }
  if (!isChecked) return checkPrice(order, id);
  if (isBehind) return catchUp(order, id);
  const step = steps[applied];
  if (step) {
    const { status, reason, key } = step;
    const action = KITCHEN_STEPS.has(status) ? 'kitchen' : 'status';
    const expected_version = versionAfter(order, applied);
    await post({ path: `/orders/${id}/${action}`, key, body: { expected_version, status, reason } });
    return (newest) => ({ ...newest, applied: Math.max(newest.applied, applied + 1) });
  }
  if (settle && !order.sale) {
    const request = checkoutOf(order);
    if (!request) return findTill(clock);
    const { sale_id, invoice_no, total_minor, change_minor } = await post(request);
    return (newest) => ({ ...newest, sale: { sale_id, invoice_no, total_minor, change_minor } });
  }
  return finish;
}

/** Guests who order again may have changed tables: the order is shown as the kitchen has it. */
function seatedBy({ title, table_id, table }: Record<string, unknown>): Partial<Order> {
  const { name } = fieldsOf(table);
  return isFilledText(title) && isFilledText(table_id) && isFilledText(name)
    ? { title, table_id, table_name: name }
    : {};
}

/** Unless something was done with it since it was read. */
const finish: Progress = (newest) =>
  newest.applied < newest.steps.length || (newest.settle && !newest.sale)
    ? newest
    : { ...newest, state: 'done', error: null, failures: 0 };

/** A success status alone proves nothing. */
async function post({ path, key, body }: OrderRequest): Promise<Record<string, unknown>> {
  const answer = await postOnceToServer(path, body, key, BACKGROUND);
  try {
    return confirmResult(answer, { path, body });
  } catch {
    throw unconfirmed('The server did not confirm this order. It will be tried again.');
  }
}

/** The kitchen cooks nothing at a price to which nobody agreed. */
async function checkPrice({ currency, net_minor: net }: Order, id: string): Promise<Progress> {
  const { net_minor: there } = fieldsOf(await getFromServer(`/orders/${id}`));
  if (there === net) return (newest) => ({ ...newest, price_checked: true });
  const amount = (minor: string) => `${currency} ${pageMoney().format(minor, currency)}`;
  const error = [
    'The server prices this order at {price}; it was {offline_price} when taken offline. The order is uploaded; review it and its payment on the Orders screen.',
    { price: amount(isFilledText(there) ? there : '0'), offline_price: amount(net) },
  ] as const;
  return (newest) => ({ ...newest, price_checked: true, state: 'review', error });
}

/** Takes over how far others went on with the order, or where they seated its guests: what is done is left out, and the rest follows. */
async function catchUp({ title, settle }: Order, id: string): Promise<Progress> {
  const { version, status } = fieldsOf(await getFromServer(`/orders/${id}`));
  if (settle && status === 'settled') {
    const error = ['{name} is paid already. Take no money for it again.', { name: title }] as const;
    return (newest) => ({ ...newest, state: 'review', error, error_code: 'ALREADY_BILLED' });
  }
  return (newest) => {
    const applied = Math.max(newest.applied, 1 + newest.steps.findLastIndex((step) => isPast(step.status, status)));
    return { ...newest, applied, others: Number(version) - versionAfter({}, applied), is_behind: false };
  };
}

/** Whether an order has this step behind it. A cancelled one takes no other step any more. */
const isPast = (step: OrderStatus, present: unknown) =>
  isOrderStatus(present) &&
  (present === 'cancelled' ? step === present : ORDER_STATUSES.indexOf(step) <= ORDER_STATUSES.indexOf(present));

const versionAfter = ({ others = 0 }: Pick<Order, 'others'>, steps: number) => 1 + steps + others;

/** The sale is posted to the till that is open now, on this day, and stays there however often it is sent. */
async function findTill(clock: Clock): Promise<Progress> {
  const { id } = fieldsOf(await getFromServer('/cashier-sessions/current'));
  if (!isFilledText(id)) {
    throw new CodedError(
      'NO_SESSION',
      'Open a cashier session in POS, then retry: the order is uploaded and waits for payment.',
    );
  }
  const till = { session_id: id, sale_date: fiscalToday(clock.now()) };
  return (newest) => ({ ...newest, settle: newest.settle && { ...newest.settle, ...till } });
}

/** The request for the payment; nothing until it is known into which till the money went. */
function checkoutOf(order: Order): OrderRequest | undefined {
  const { server_id: id, steps, settle, net_minor, currency } = order;
  if (!settle?.session_id) return undefined;
  const { key, session_id, sale_date, payment_method, tendered, tax_code, tax_amount } = settle;
  const expected_net = pageMoney().format(net_minor, currency);
  const paid = { payment_method, tendered, tax_code, tax_amount, paid_offline: true };
  const terms = { session_id, sale_date, expected_net, ...paid };
  return { path: `/orders/${id}/settle`, key, body: { expected_version: versionAfter(order, steps.length), ...terms } };
}

/**
 * Puts the order before the person. Only when the server itself says that it refused the checkout, the next try is a new one,
 * at the till and on the day of then: otherwise the sale may stand, and the very same request finds it.
 */
export async function refusal(order: Order, error: unknown, random: Random): Promise<Progress> {
  const checkout = order.applied === order.steps.length ? checkoutOf(order) : undefined;
  const isOver = checkout !== undefined && (await isRefused(checkout));
  const renewed = { key: random.uuid(), session_id: null, sale_date: null };
  return (newest) => ({
    ...newest,
    settle: newest.settle && { ...newest.settle, ...(isOver && renewed) },
    state: 'review',
    error: reasonOf(error, 'The server refused this order.'),
    error_code: codeOf(error),
  });
}

const isRefused = ({ path, key, body }: OrderRequest): Promise<boolean> =>
  wasRefused({ path, method: 'POST', body, headers: { 'Idempotency-Key': key } }, get).catch(() => false);
