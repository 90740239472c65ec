/*
 * Checks how savedSaleCustomer completes a saved sale: it reads the party named by customer_id and
 * copies its details onto the sale, or rejects if the answer isn't a usable customer.
 */
import { expect, test, vi } from 'vitest';
import { savedSaleCustomer } from '../../public/services/sale-customer.ts';

/**
 * The slash shows that the id is escaped; unescaped it would split the path in two.
 */
const sale = { id: 'sale', customer_id: 'a/b' };
const party = { id: 'a/b', partyType: 'customer', displayName: 'Ali', phone: '0300', taxNumber: '42' };

test('a saved sale takes its customer from the party itself', async () => {
  const get = vi.fn(async () => party);
  // The party has no address, which becomes null and not a missing field.
  expect(await savedSaleCustomer(sale, { get })).toEqual({
    ...sale,
    customer_name: 'Ali',
    customer_phone: '0300',
    customer_address: null,
    customer_tax_number: '42',
  });
  expect(get).toHaveBeenCalledExactlyOnceWith('/parties/a%2Fb');
});

test('a walk-in sale has none and asks for none', async () => {
  const get = vi.fn();
  const walkIn = { id: 'sale', customer_id: null };
  expect(await savedSaleCustomer(walkIn, { get })).toBe(walkIn);
  expect(get).not.toHaveBeenCalled();
});

// Each row after null spoils one thing: the id, the kind of party, the name, or the type of the
// phone or tax number.
test.each([
  null,
  { ...party, id: 'b' },
  { ...party, partyType: 'supplier' },
  { ...party, displayName: ' ' },
  { ...party, phone: 300 },
  { ...party, taxNumber: 42 },
])('%j names no customer', async (answer) => {
  await expect(savedSaleCustomer(sale, { get: async () => answer })).rejects.toThrow(
    'Customer identity is unavailable',
  );
});
