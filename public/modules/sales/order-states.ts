import { type BadgeTone, badge } from '../../core/badge.ts';
import type { Phrase } from '../../core/phrases.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import type { OrderWord } from '../../shared/order-states.ts';

const TONES: Readonly<Record<OrderWord, BadgeTone>> = {
  Draft: 'plain',
  Pending: 'info',
  Confirmed: 'info',
  'Partially Delivered': 'warn',
  'Fully Delivered': 'ok',
  Delivered: 'ok',
  Invoiced: 'ok',
  Closed: 'danger',
  Cancelled: 'danger',
};

/** Any other word of the server shows as it comes. */
export const orderBadge = ({ status }: { readonly status: string }) =>
  badge(status, Object.hasOwn(TONES, status) ? TONES[status as OrderWord] : 'info');

/** Nothing more is delivered or invoiced. */
export const isEnded = (status: string): boolean => status === 'Closed' || status === 'Cancelled';

export const isDelivered = (status: string): boolean =>
  isEnded(status) || status === 'Fully Delivered' || status === 'Delivered';

/** Why an order can't be invoiced in this currency. Its goods can be delivered all the same. */
export function whyNotInvoiced(currency: string): Phrase | undefined {
  const home = summaryCurrency();
  if (!home || !currency || currency === home) return undefined;
  const message =
    'An order in {currency} can be taken down and delivered, but not invoiced here: these books are kept in {home}.';
  return [message, { currency, home }];
}
