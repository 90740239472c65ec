/*
 * Checks that costs come to rest when goods are made, step by step, out of themselves. openPacking
 * sets up the products and hands out helpers for recipes and production orders. The test then
 * closes a circle by way of an order opened under an older recipe, and follows the labour cost
 * through the accounts under two costing methods.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement } from './proved.ts';
import { openManufacturing, WIP } from './workshop.ts';

/** Goods that are packed from one kind into the next, and from the last back into the first. */
async function openPacking(owner: Client, names: readonly string[]) {
  await openManufacturing(owner);
  const ids: Record<string, string> = {};
  for (const name of ['Cloth', ...names]) {
    // Stock may fall below zero, since the first issue in the circle takes goods that nobody has
    // made or bought yet.
    ids[name] = (
      await owner.post('/products', { name, selling_price: '90', purchase_price: '0', negative_stock: 'allow' })
    ).id;
  }
  const recipe = async (made: string, of: string, code: string) => {
    // One piece makes one piece, without scrap, so an order for 10 needs exactly 10.
    const lines = [{ component_product_id: ids[of], quantity: '1', scrap_percent: '0' }];
    const terms = { product_id: ids[made], batch_size: '1', status: 'active', lines, operations: [] };
    return (await owner.post('/boms', { ...terms, code })).id as string;
  };
  async function begin(made: string, bom_id: string, planned_qty = '10') {
    const order = { product_id: ids[made], bom_id, order_no: `MO-${made}`, planned_qty };
    const dates = { planned_start: '2026-03-10', planned_end: '2026-03-10' };
    const { id } = await owner.post('/production-orders', { ...order, ...dates });
    await owner.post(`/production-orders/${id}/release`, {});
    // The caller gets a function bound to this order, which posts any action on it.
    return (action: string, body: object): Promise<Answer> => owner.post(`/production-orders/${id}/${action}`, body);
  }
  return { ids, recipe, begin };
}

test.for([
  ['FIFO', ['Sack', 'Bag']],
  ['WAC', ['Sack', 'Bag', 'Box', 'Crate']],
] as const)(
  '%s: what is spent on goods that become a part of themselves is lost, and their posting ends',
  async ([method, names], { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    await owner.put('/settings/costing-method', { costing_method: method });
    const { ids, recipe, begin } = await openPacking(owner, names);
    const first = names[0];
    const last = names.at(-1) as string;
    // The first kind is made of the last: this is the link that later closes the circle.
    const old = await recipe(first, last, 'FIRST');
    const begun = await begin(first, old);
    // The recipe changes while that order is open, and now the others may be made of the first.
    const { revision, bom } = await owner.get(`/boms/${old}`);
    // The new revision needs cloth only. The open order goes on taking the last kind.
    const lines = [{ component_product_id: ids.Cloth, quantity: '1', scrap_percent: '0' }];
    const next = await owner.post(`/boms/${old}/revisions`, {
      ...bom,
      lines,
      operations: [],
      expected_revision: revision,
    });
    await owner.post(`/boms/${next.bom.id}/activate`, { expected_revision: next.revision });
    for (const [at, made] of names.entries()) {
      // The order for the first kind is already open.
      if (at === 0) continue;
      const of = names[at - 1] as string;
      const act = await begin(made, await recipe(made, of, made));
      await act('material-issue', { product_id: ids[of], quantity: '10' });
      // Nothing has been spent so far, so a completion at zero cost needs a reason.
      await act('complete', { quantity: '10', zero_cost_reason: 'Packed anew' });
    }
    await begun('material-issue', { product_id: ids[last], quantity: '10' });
    const labour = { minutes: '60', rate_minor: '15000' };
    // 60 minutes at 15000 minor units an hour are 150.00, the only cost in the whole circle.
    const worked = await begun('labor', labour);
    const { id } = await begun('complete', { quantity: '10' });
    const figures = () => balances(owner, '1200', WIP, '5100', '2210');
    // No goods are left to carry the 150.00, so it ends in 5100.
    const lost = ['0', '0', '150.00', '-150.00'];
    expect(await figures()).toEqual(lost);
    await expectAgreement(owner);
    await owner.post(`/journal/${worked.journal_entry_id}/reverse`, {});
    expect(await figures()).toEqual(['0', '0', '0', '0']);
    // Labour posted after the completion has to end up in the same place.
    await begun('labor', labour);
    expect(await figures()).toEqual(lost);

    // Others were there: then nothing has become a part of itself.
    await owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id: ids[first], qty: '10', unit_cost: '5' }] });
    if (method === 'FIFO') return;
    await owner.post(`/production-completions/${id}/reverse`, { reason: 'Counted wrongly' });
    await begun('complete', { quantity: '10' });
    // 10 × 5 = 50.00 for the bought goods and 150.00 for the labour now stay in stock, and 5100 is
    // empty again.
    expect(await figures()).toEqual(['200.00', '0', '0', '-150.00']);
    await expectAgreement(owner);
  },
);
