/*
 * Looks up the customer of a saved sale and returns a copy of the sale with the name and contact
 * details added; a reply that doesn't prove to be that very customer makes it fail.
 */
import { isRecord } from '../../packages/shared/record.ts';
import type { Buyer } from './papers/buyer-lines.ts';

type Contact = Record<keyof Buyer | 'customer_phone', string | null>;

export interface NamedCustomer extends Contact {
  customer_name: string;
}

/** Names the customer of a saved sale before it is printed or shared. A walk-in sale comes back as it is. */
export async function savedSaleCustomer<Sale extends { customer_id?: string | null }>(
  sale: Sale,
  reader: { get(path: string): Promise<unknown> },
): Promise<Sale | (Sale & NamedCustomer)> {
  const { customer_id: id } = sale;
  if (!id) return sale;
  const party = await reader.get(`/parties/${encodeURIComponent(id)}`);
  // Contact fields that are absent become null and pass the check below. A reply that isn't a
  // record becomes `{}`, which has no id and is therefore refused.
  const {
    displayName: name,
    phone = null,
    address = null,
    taxNumber = null,
    ...customer
  } = isRecord(party) ? party : {};
  const isNamed = typeof name === 'string' && name.trim() !== '';
  if (
    customer.id !== id ||
    customer.partyType !== 'customer' ||
    !isNamed ||
    ![phone, address, taxNumber].every(isTextOrNull)
  ) {
    throw new Error('Customer identity is unavailable');
  }
  const contact: Record<keyof Contact, unknown> = {
    customer_phone: phone,
    customer_address: address,
    customer_tax_number: taxNumber,
  };
  // Spread last, so the fetched details replace fields of the same name on the sale.
  return { ...sale, customer_name: name, ...(contact as Contact) };
}

function isTextOrNull(value: unknown): value is string | null {
  return value === null || typeof value === 'string';
}
