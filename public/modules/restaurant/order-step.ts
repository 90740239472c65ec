import { reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { ownText, say } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { KITCHEN_STEPS, nextStatuses, type OrderStatus } from '../../shared/restaurant-orders.ts';
import { type OrderRow, stateBadge, stateWord } from './rows.ts';

/** What the button says that leads to a status. */
export const STEPS: Readonly<Partial<Record<OrderStatus, string>>> = {
  sent: 'Send to kitchen',
  preparing: 'Start preparation',
  ready: 'Mark ready',
  served: 'Mark served',
  cancelled: 'Cancel restaurant order',
};

/** Where the person may take an order, first the step that usually comes. */
export const stepsFor = (order: Pick<OrderRow, 'status'>, may: Permits): readonly OrderStatus[] =>
  nextStatuses(order).filter((next) => may(KITCHEN_STEPS.has(next) ? 'kitchen.update' : 'order.create'));

export interface OrderStep {
  readonly page: Page;
  readonly order: Pick<OrderRow, 'id' | 'title' | 'version'>;
  saved(): unknown;
}

/** Takes an order a step further. Why one is cancelled only the person knows; the usual steps explain themselves. */
export function openStep({ page, order, saved }: OrderStep, status: OrderStatus): Promise<void> {
  const { id, title, version } = order;
  const isEnd = status === 'cancelled';
  const word = STEPS[status] ?? status;
  return reviewedOperationForm(page.dialog(), {
    title: isEnd ? 'Change restaurant order status' : word,
    key: `restaurant-${status}:${id}`,
    path: `/orders/${id}/${KITCHEN_STEPS.has(status) ? 'kitchen' : 'status'}`,
    terms: html`<p>${ownText(title)} ${stateBadge(status)}</p>`,
    ...(isEnd ? { reason: { label: 'Reason', short: true, refusal: 'Give a reason' }, danger: true } : { sends: word }),
    body: (_typed, reason) => ({ expected_version: version, status, reason: isEnd ? reason : say(word) }),
    describe: ({ reason }) => [
      ['{title} → {state} · {reason}', { title, state: say(stateWord(status)), reason }],
      'No invoice, payment or stock movement. Cancelled orders cannot resume.',
    ],
    saved,
  });
}
