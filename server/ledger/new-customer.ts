import { LONGEST_NAME } from '../../packages/shared/text-lengths.ts';
import { emptyOr, optional, record, text } from '../http/read.ts';
import type { LedgerCall } from './feed.ts';
import { createMaster, findMaster } from './masters.ts';

/** How a request for work, such as a booking, names a customer who isn't in the list yet, beside the id that it gives them. */
export const newCustomer = optional(record({ name: text(LONGEST_NAME, { min: 1 }), phone: emptyOr(text(40)) }));

interface ForCustomer {
  readonly customer_id: string;
  readonly new_customer?: { readonly name: string; readonly phone?: string | undefined | null } | undefined;
}

/**
 * Writes them down with the work. Whoever may take that needs no right to customers for it, and can set nothing else of them; one
 * who is there already stays as they are. Nobody is refused for being much like another: the form has asked about that.
 */
export function addCustomerOf(call: LedgerCall, { customer_id: id, new_customer: added }: ForCustomer): void {
  if (!added || findMaster(call, 'party', id)) return;
  createMaster(call, 'party', id, {
    display_name: added.name.trim(),
    phone: added.phone?.trim() || null,
    party_type: 'customer',
    currency: call.tenant.currency,
    opening_balance_minor: 0,
  });
}
