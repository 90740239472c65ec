/*
 * Opens a UK shop through the server's own routes, so that a test starts from books in which goods
 * can be sold with VAT. Owner, stock and customer come first, then the tax location, the codes
 * with their rates, and last the reviews, whose ids are handed back by tax code. Location and
 * rates start on the server's current day, so an earlier tax point finds no rule in force.
 */
import type { Answer, Client, TestServer } from './harness.ts';
import { reviewAll } from './register.ts';

/** A registered shop in London with goods on the shelf, a customer, and a reviewed tax rule for each kind of supply. */
export async function openUKShop(server: TestServer) {
  const day = server.now().toISOString().slice(0, 10);
  const owner = await server.signUp({ country_code: 'GB', currency: 'GBP' });
  const [tea, salt] = [await addProduct(owner, 'Tea'), await addProduct(owner, 'Salt')];
  await owner.post('/purchases', {
    items: [tea, salt].map((product_id) => ({ product_id, qty: '10', unit_cost: '4', tax_rate_ppm: 0 })),
  });
  const customer = (await owner.post('/customers', { name: 'Ann' })).id as string;

  // The change below names the revision of the first history entry, or 0 when there is no history.
  const { history } = await owner.get('/tax/location');
  await owner.post('/tax/location', {
    country_code: 'GB',
    subdivision: '',
    reason: 'Registered with HMRC',
    registration_status: 'registered',
    effective_from: day,
    revision: history[0]?.revision ?? 0,
  });
  // An inclusive rate sits inside the price: at 5%, 5.25 is 5.00 net and 0.25 VAT.
  for (const [code, rate_percent, mode] of [
    ['STD', '20', 'exclusive'],
    ['STDP', '20', 'exclusive'],
    ['RED', '5', 'inclusive'],
    ['ZERO', '0', 'exclusive'],
  ]) {
    // Codes that begin with STD get only a rate here; this loop doesn't create them.
    if (!code?.startsWith('STD')) await owner.post('/tax/codes', { code, name: code, tax_type: 'sales' });
    await owner.post('/tax/rates', { tax_code: code, rate_percent, mode, valid_from: day });
  }
  await reviewAll(owner, day);
  const { rows } = await owner.get(`/tax/rate-reviews?date=${day}&limit=100`);
  /** The review of each rule, by its code. */
  const rules: Readonly<Record<string, string>> = Object.fromEntries(
    rows.map((row: Answer) => [row.tax_code, row.review.id]),
  );
  return { owner, day, rules, tea, salt, customer };
}

const addProduct = async (owner: Client, name: string): Promise<string> =>
  (await owner.post('/products', { sku: name, name, selling_price: '10' })).id;
