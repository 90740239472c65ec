import { type BadgeTone, badge } from '../../core/badge.ts';

/** What can be told of a customer's order. Any other word of the server shows as it comes. */
const TONES: Readonly<Record<string, BadgeTone>> = {
  Draft: 'plain',
  Confirmed: 'info',
  'Partially Delivered': 'warn',
  'Fully Delivered': 'ok',
  Closed: 'danger',
  Cancelled: 'danger',
};

export const ORDER_STATES: readonly string[] = Object.keys(TONES);

export const orderBadge = ({ status }: { readonly status: string }) => badge(status, TONES[status] ?? 'info');

/** Nothing more is delivered or invoiced. */
export const isEnded = (status: string): boolean => status === 'Closed' || status === 'Cancelled';

export const isDelivered = (status: string): boolean => isEnded(status) || status === 'Fully Delivered';
