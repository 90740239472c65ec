import { isRecord } from '../../packages/shared/record.ts';

export interface NamedCustomer {
  customer_name: string;
  customer_phone: string | null;
}

/** Names the customer of a saved sale before it is printed or shared. A walk-in sale comes back as it is. */
export async function savedSaleCustomer<Sale extends { customer_id?: string | null }>(
  sale: Sale,
  reader: { get(path: string): Promise<unknown> },
): Promise<Sale | (Sale & NamedCustomer)> {
  const { customer_id: id } = sale;
  if (!id) return sale;
  const party = await reader.get(`/parties/${encodeURIComponent(id)}`);
  const { displayName: name, phone = null, ...customer } = isRecord(party) ? party : {};
  const isNamed = typeof name === 'string' && name.trim() !== '';
  if (customer.id !== id || customer.partyType !== 'customer' || !isNamed || !isTextOrNull(phone)) {
    throw new Error('Customer identity is unavailable');
  }
  return { ...sale, customer_name: name, customer_phone: phone };
}

function isTextOrNull(value: unknown): value is string | null {
  return value === null || typeof value === 'string';
}
