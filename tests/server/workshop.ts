import type { Answer, Caller } from './harness.ts';

export const WIP = '1250';

/** Begins to make goods, with accounts of its own for what they cost until they are finished. */
export async function openManufacturing(owner: Caller) {
  await owner.post('/manufacturing/enable', {});
  const heads = [
    { code: WIP, name: 'Work in Progress', type: 'Asset' },
    { code: '2210', name: 'Production Wages Payable', type: 'Liability' },
    { code: '5900', name: 'Manufacturing Overhead Applied', type: 'Expense' },
  ];
  for (const head of heads) await owner.post('/accounts', head);
  const accounts: Answer[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id;
  await owner.put('/manufacturing/settings', {
    ...(await owner.get('/manufacturing/settings')),
    default_wip_account_id: account(WIP),
    default_inventory_account_id: account('1200'),
    default_finished_goods_account_id: account('1200'),
    default_labor_payable_account_id: account('2210'),
    default_overhead_applied_account_id: account('5900'),
  });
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
