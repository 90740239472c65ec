/*
 * Sends the same new record several times, as a device does that got no answer, and checks that it
 * is stored once. The add helper does this for each kind of record and returns the id, on which
 * later records build; stock value on account 1200 shows whether anything was counted twice.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { balances } from './proved.ts';

test('work that comes again under the id from its form is one record, whoever sends it', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['services', 'rental', 'projects', 'workshop'] });
  const manager = await server.hire(owner, 'manager');
  const customer = { customer_id: randomUUID(), new_customer: { name: 'Bilal' } };
  // The owner's first answer must carry the id from the form, and the manager's repetition must
  // get that same answer. The same id with other content is refused, since it can't be the same
  // work.
  const add = async (path: string, terms: object, other: object): Promise<string> => {
    const body = { ...terms, id: randomUUID() };
    const told = await owner.post(path, body);
    expect(told.id, path).toBe(body.id);
    expect(await manager.post(path, body), path).toEqual(told);
    await expect(owner.post(path, { ...body, ...other }), path).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
    // Two that are alike are meant, and earlier devices send no id.
    const alike: Answer[] = [await owner.post(path, { ...terms, id: randomUUID() }), await owner.post(path, terms)];
    // One record under the repeated id and two more that are alike make three.
    expect(new Set([told, ...alike].map(({ id }) => id)).size, path).toBe(3);
    return body.id;
  };
  const title = { title: 'Other' };
  const service_id = await add('/services', { name: 'Repair', price: '10' }, { price: '11' });
  const goods = { identity: 'GEN-7', description: '10 kVA' };
  await add('/rentals', { ...goods, kind: 'equipment' }, { identity: 'GEN-8' });
  const asset_id = await add('/vehicles', { ...goods, ...customer, kind: 'vehicle' }, { identity: 'GEN-8' });
  const labour = [{ service_id, quantity: '1', unit_price: '10' }];
  await add('/job-cards', { asset_id, title: 'Brakes', parts: [], labour }, title);
  await add('/projects', { ...customer, service_id, title: 'Shop', billing_mode: 'fixed', rate: '10' }, title);
  await add('/products', { name: 'Rice', purchase_price: '10', opening_qty: '5' }, { opening_qty: '6' });
  // Three lots of rice with 5 at 10 each make 150.00. The repetition and the refused 6 add
  // nothing.
  expect(await balances(owner, '1200')).toEqual(['150.00']);

  // The till has sold it by its name: it is that item, however often it comes.
  const sold = await owner.post('/products', { name: 'Tea', selling_price: '20', negative_stock: 'allow' });
  const counted = { id: randomUUID(), name: 'Tea', purchase_price: '10', opening_qty: '5' };
  // The answer has the id of the item that was sold, not the one from the form. The opening stock
  // of 5 × 10 is added once, from 150 to 200.
  for (const person of [owner, manager]) expect((await person.post('/products', counted)).id).toBe(sold.id);
  expect(await balances(owner, '1200')).toEqual(['200.00']);
});
