/*
 * Turns a sale's payment method and unpaid amount into small badges, each worked out from the
 * fields passed in, with no state kept.
 */
import { badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { fmt } from '../../core.ts';
import { SETTLED_BY } from '../../services/papers/receipt-share.ts';

/** How a sale was settled when it was made. Of older ones nobody knows. */
export const methodBadge = ({ method }: { readonly method: unknown }): TrustedMarkup | string =>
  method ? badge(SETTLED_BY[String(method)] ?? String(method)) : '—';

interface Owed {
  readonly status?: unknown;
  readonly due: string;
  readonly currency: string;
}

export function dueBadge({ status, due, currency }: Owed): TrustedMarkup {
  // Tested first, so a void sale reads Void even with 12.50 still due.
  if (status === 'void') return badge('Void', 'danger');
  return Number(due) > 0 ? badge(['Due {amount}', { amount: fmt.money(due, currency) }], 'warn') : badge('Paid', 'ok');
}
