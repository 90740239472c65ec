import { type Answer, RefusedCall } from '../harness.ts';
import { register, reviewAll } from '../register.ts';
import { openRewoundShop, type RewoundShop } from '../rewound.ts';
import { openManufacturing } from '../workshop.ts';

/**
 * What one of them costs as time goes on. Each price is paid but once, and each goes one way: so what goods may have cost lies
 * between what the costing methods say.
 */
export const PRICE: Readonly<Record<string, (time: number) => number>> = {
  Flour: (time) => 10 + time,
  Cake: (time) => 2 * (10 + time),
  Tea: (time) => 40 - 2 * time,
};

export interface Shop extends RewoundShop {
  /** The id of a product, a place or a person by its name. */
  readonly ids: Readonly<Record<string, string>>;
  /** Enters something, and says whether it happened before the stock was counted, if the server asks. */
  saying<T>(isBefore: boolean, enter: () => Promise<T>): Promise<T>;
}

/** Where pages can be asked, by the ends of the paths. */
const ASKS =
  /^\/(sales|purchases|returns|purchase-returns|stock-transfers|stock-adjustments|delivery-challans)$|\/(receive|deliver|material-issue|complete)$/;

/** A registered bakery with an empty shelf: two bags of flour make a cake. */
export async function openShop(): Promise<Shop> {
  const shop = await openRewoundShop({ shop_name: 'Bakery', country_code: 'PK', currency: 'PKR' });
  const { owner } = shop;
  const ids: Record<string, string> = {};
  const add = async (path: string, name: string, body: object = {}) => {
    ids[name] = (await owner.post(path, { name, ...body })).id;
  };
  await register(owner, { STD: '10', STDP: '10' }, '2026-01-01');
  await reviewAll(owner, '2026-01-01');
  await owner.post('/modules/enable', { modules: ['payroll', 'inventory', 'advanced-accounting'] });
  await openManufacturing(owner);
  await owner.post('/payroll/enable', {});
  const { revision: expected_revision } = await owner.get('/payroll/tax-rules/review');
  const untaxed = [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }];
  const schedule = { jurisdiction: 'default', expected_revision, effective_to: null, tax_year: 2026 };
  await owner.put('/payroll/tax-rules', { ...schedule, effective_from: '2026-01-01', brackets: untaxed });
  for (const name of ['Flour', 'Cake']) {
    await add('/products', name, { sku: name, purchase_price: String(PRICE[name]?.(0)), selling_price: '50' });
  }
  // A till sold it by its name alone.
  await add('/products', 'Tea', { sku: 'Tea', selling_price: '50', negative_stock: 'allow' });
  const lines = [{ component_product_id: ids.Flour, quantity: '2' }];
  const cake = { product_id: ids.Cake, code: 'CAKE', batch_size: '1', status: 'active', lines, operations: [] };
  ids.recipe = (await owner.post('/boms', cake)).id;
  for (const name of ['Ayesha', 'Bilal']) await add('/customers', name);
  for (const name of ['Mills', 'Karim']) await add('/suppliers', name);
  await add('/locations', 'Godown', { code: 'GD' });
  ids.Shop = (await owner.get('/locations')).find((place: Answer) => place.id !== ids.Godown).id;
  for (const { id, code } of await owner.get('/accounts')) ids[code] = id;
  for (const [name, code] of Object.entries({ cash: '1014', bank: '1015', third: '1016' })) {
    await add('/bank-accounts', name, { code, currency: 'PKR' });
  }
  await add('/employees', 'Imran', { employee_no: 'E1', hire_date: '2026-01-01' });
  const pay = { effective_from: '2026-01-01', currency: 'PKR', base_salary_minor: '100000' };
  await owner.post(`/employees/${ids.Imran}/compensation`, pay);
  await add('/employees', 'Sana', { employee_no: 'E2', hire_date: '2026-01-01' });
  const asset = { purchase_date: '2026-01-02', cost: '90', useful_life_months: 9 };
  for (const name of ['Oven', 'Mixer']) await add('/fixed-assets', name, asset);
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  let isBefore = false;
  const post = async (path: string, body?: object) => {
    if (!ASKS.test(path)) return owner.post(path, body);
    return owner.post(path, { ...body, keeps_count: null }).catch((error) => {
      if (!(error instanceof RefusedCall) || error.code !== 'COUNTED_SINCE') throw error;
      return owner.post(path, { ...body, keeps_count: isBefore });
    });
  };
  return {
    ...shop,
    ids,
    owner: { ...owner, post },
    saying(is, enter) {
      isBefore = is;
      return enter();
    },
  };
}
