import type { Caller } from './harness.ts';

export const WIP = '1250';

/** Begins to make goods, with accounts of its own for what they cost until they are finished. */
export async function openManufacturing(owner: Caller) {
  await owner.post('/manufacturing/enable', {});
  await owner.get('/manufacturing/settings');
}

/** A workshop that makes chairs of four legs and two boards each. */
export async function openWorkshop(owner: Caller, line: object = {}) {
  await openManufacturing(owner);
  const product = async (name: string, opening_qty: string, purchase_price: string) =>
    (await owner.post('/products', { name, opening_qty, purchase_price, selling_price: '900' })).id as string;
  const [chair, leg, board] = [
    await product('Chair', '0', '0'),
    await product('Leg', '100', '10'),
    await product('Board', '50', '33.33'),
  ];
  const bom = {
    product_id: chair,
    code: 'CHAIR',
    batch_size: '1',
    status: 'active',
    lines: [
      { component_product_id: leg, quantity: '4', scrap_percent: '0', ...line },
      { component_product_id: board, quantity: '2', scrap_percent: '0' },
    ],
    operations: [],
  };
  const { id: bom_id } = await owner.post('/boms', bom);
  return { chair, leg, board, bom, bom_id };
}
