import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';
import { openWorkshop, WIP } from './workshop.ts';

const orderFor = (shop: { chair: string; bom_id: string }, planned_qty: string, order_no = 'MO-0001') => ({
  id: randomUUID(),
  order_no,
  product_id: shop.chair,
  bom_id: shop.bom_id,
  planned_qty,
  planned_start: '2026-03-10',
  planned_end: '2026-03-12',
  currency: 'PKR',
});

const onHand = async (owner: Client, id: string) => (await owner.get(`/products/${id}`)).stock_qty_exact;

test('what an order costs is work in progress until its goods are finished, and again when they are taken back', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  expect(await owner.get('/manufacturing/settings')).toMatchObject({ enabled: false, planning_horizon_days: 30 });
  await expect(owner.get('/boms')).rejects.toMatchObject({ status: 409, code: 'MODULE_NOT_ENABLED' });
  const shop = await openWorkshop(owner);
  const order = await proved(owner, '/production-orders', orderFor(shop, '4'));
  const path = `/production-orders/${order.id}`;
  const issue = (product_id: string, quantity: string, more = {}) =>
    owner.post(`${path}/material-issue`, { product_id, quantity, currency: 'PKR', ...more });
  await expect(issue(shop.leg, '1')).rejects.toMatchObject({ code: 'PRODUCTION_NOT_RELEASED' });
  await owner.post(`${path}/release`, {});

  expect(await issue(shop.leg, '16')).toMatchObject({ production_order_id: order.id, total_cost_minor: '16000' });
  await issue(shop.board, '8');
  await expect(issue(shop.board, '1')).rejects.toMatchObject({ status: 409, code: 'MATERIAL_BOM_EXCEEDED' });
  await expect(issue(shop.board, '1', { allow_over_issue: true })).rejects.toMatchObject({
    status: 400,
    code: 'MATERIAL_VARIANCE_REASON_REQUIRED',
  });
  // A step that comes again under another key, because the first answer was lost, is posted once.
  const work = { id: randomUUID(), minutes: '90', rate_minor: '20000' };
  const { id: worked } = await owner.post(`${path}/labor`, work);
  expect(await owner.post(`${path}/labor`, work)).toMatchObject({ id: worked });
  await owner.post(`${path}/overhead`, { basis_quantity: '1.5', rate_minor: '1000' });
  // 160.00 for legs, 266.64 for boards, 300.00 for work and 15.00 for the workshop.
  expect(await balances(owner, WIP, '2210', '5900')).toEqual(['741.64', '-300.00', '-15.00']);
  await expectAgreement(owner);

  // The materials of the other three chairs stay on the bench.
  const first = await owner.post(`${path}/complete`, { quantity: '1', completed_date: '2026-03-10' });
  expect(first).toMatchObject({ unit_cost_minor: '42166', total_cost_minor: '42166' });
  expect(await balances(owner, WIP)).toEqual(['319.98']);
  const last = await owner.post(`${path}/complete`, { quantity: '3' });
  expect(last).toMatchObject({ total_cost_minor: '31998', unit_cost_minor: '10666' });
  expect(await balances(owner, WIP)).toEqual(['0']);
  expect(await onHand(owner, shop.chair)).toBe('4');
  await expectAgreement(owner);

  const undo = { id: randomUUID(), reason: 'Counted wrongly', expected_reversal_date: '2026-03-10' };
  await proved(owner, `/production-completions/${last.id}/reverse`, undo);
  expect(await balances(owner, WIP)).toEqual(['319.98']);
  const detail = await owner.get(path);
  expect(detail.production_order).toMatchObject({ status: 'in_progress', completed_qty: '1' });
  expect(detail.completions).toMatchObject([
    { id: last.id, quantity: '3', total_cost_minor: '31998', reversal_id: undo.id, reversal_date: '2026-03-10' },
    { id: first.id, reversal_id: null },
  ]);
  expect(await onHand(owner, shop.chair)).toBe('1');
  await expectAgreement(owner);

  // A chair that was sold can't go back into the work.
  await owner.post('/sales', {
    items: [{ product_id: shop.chair, qty: '1', unit_price: '900' }],
    amount_received: '900',
  });
  await expect(
    owner.post(`/production-completions/${first.id}/reverse`, { ...undo, id: randomUUID() }),
  ).rejects.toMatchObject({ status: 409, code: 'INSUFFICIENT_STOCK' });
  await expectAgreement(owner);
});

test('materials that nobody issues by hand leave the stock with the finished goods', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner, { issue_method: 'backflush', scrap_percent: '25' });
  const { id } = await owner.post('/production-orders', orderFor(shop, '4'));
  await owner.post(`/production-orders/${id}/release`, {});
  const completed = await owner.post(`/production-orders/${id}/complete`, { quantity: '2' });
  expect(completed).toMatchObject({ total_cost_minor: '10000' });
  expect(await onHand(owner, shop.leg)).toBe('90');
  await owner.post(`/production-orders/${id}/complete`, { quantity: '2' });
  expect((await owner.get(`/production-orders/${id}`)).components).toMatchObject([
    { required_qty: '20', issued_qty: '20', status: 'issued' },
    { required_qty: '8', issued_qty: '0', status: 'reserved' },
  ]);
  expect(await balances(owner, WIP)).toEqual(['0']);
  await expectAgreement(owner);
});

test('no cost goes to an account that has left the chart: another one has to be chosen first', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  const { id } = await owner.post('/production-orders', orderFor(shop, '1'));
  await owner.post(`/production-orders/${id}/release`, {});
  const { default_wip_account_id: wip, ...others } = await owner.get('/manufacturing/settings');
  await owner.delete(`/accounts/${wip}`);
  await owner.put(`/accounts/${others.default_labor_payable_account_id}`, {
    code: '2210',
    name: 'Production Wages Payable',
    type: 'Liability',
    active: false,
  });
  expect(await owner.get('/manufacturing/settings')).toMatchObject({
    default_wip_account_id: null,
    default_labor_payable_account_id: null,
    default_overhead_applied_account_id: others.default_overhead_applied_account_id,
  });
  await expect(
    owner.post(`/production-orders/${id}/material-issue`, { product_id: shop.leg, quantity: '4' }),
  ).rejects.toMatchObject({ code: 'PRODUCTION_ACCOUNTS' });
});

test('no cost goes to an account that is held against the tax report, a bank statement or what parties owe', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  await openWorkshop(owner);
  const { id: tax } = await owner.post('/accounts', { code: '1310', name: 'Provincial tax', type: 'Asset' });
  await owner.post('/tax/codes', { code: 'PRA', name: 'PRA', tax_type: 'purchase', receivable_account_id: tax });
  const accounts: Answer[] = await owner.get('/accounts');
  const settings = await owner.get('/manufacturing/settings');
  const choose = (name: string, code: string) =>
    owner.put('/manufacturing/settings', { ...settings, [name]: accounts.find((one) => one.code === code)?.id });
  for (const code of ['1010', '1100', '1300', '1310']) {
    await expect(choose('default_wip_account_id', code), code).rejects.toMatchObject({ code: 'PRODUCTION_ACCOUNT' });
  }
  for (const code of ['2000', '2100', '2140']) {
    const chosen = choose('default_labor_payable_account_id', code);
    await expect(chosen, code).rejects.toMatchObject({ code: 'PRODUCTION_ACCOUNT' });
  }
  await choose('default_labor_payable_account_id', '2200');
  await choose('default_overhead_applied_account_id', '6100');

  // One that came to be such an account later, or was chosen in an earlier release.
  await owner.post('/tax/codes', {
    code: 'KPRA',
    tax_type: 'purchase',
    receivable_account_id: settings.default_wip_account_id,
  });
  expect(await owner.get('/manufacturing/settings')).toMatchObject({ default_wip_account_id: null });
});

test('goods that cost nothing are received only with a reason', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  const { id } = await owner.post('/production-orders', orderFor(shop, '1'));
  await owner.post(`/production-orders/${id}/release`, {});
  const complete = (more = {}) => owner.post(`/production-orders/${id}/complete`, { quantity: '1', ...more });
  await expect(complete()).rejects.toMatchObject({ status: 409, code: 'ZERO_PRODUCTION_COST_REVIEW_REQUIRED' });
  expect(await complete({ zero_cost_reason: 'Made of scraps' })).toMatchObject({
    total_cost_minor: '0',
    journal_entry_id: null,
  });
  await expectAgreement(owner);
});

test('finished goods take the cost of what went into them, from the account on which it stands', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  const { id } = await owner.post('/production-orders', orderFor(shop, '4'));
  const act = (action: string, body: object) => owner.post(`/production-orders/${id}/${action}`, body);
  await act('release', {});
  // One board of nine is spoilt. The legs of the first chair are old stock; those of the others cost a tenth.
  const spoilt = { allow_over_issue: true, variance_reason: 'One split' };
  await act('material-issue', { product_id: shop.board, quantity: '9', ...spoilt });
  await act('material-issue', { product_id: shop.leg, quantity: '4' });
  expect(await act('complete', { quantity: '1' })).toMatchObject({ total_cost_minor: '13999' });
  await owner.post('/stock-adjustments', { reason: 'Burnt', items: [{ product_id: shop.leg, qty_delta: '-96' }] });
  await owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id: shop.leg, qty: '12', unit_cost: '1' }] });
  server.pass({ days: 1 });
  await act('material-issue', { product_id: shop.leg, quantity: '12' });

  const { id: other } = await owner.post('/accounts', { code: '1251', name: 'Other work', type: 'Asset' });
  const settings = await owner.get('/manufacturing/settings');
  await owner.put('/manufacturing/settings', { ...settings, default_wip_account_id: other });
  await expect(act('complete', { quantity: '3', completed_date: '2026-03-10' })).rejects.toMatchObject({
    code: 'COMPLETED_BEFORE_COST',
  });
  const second = await act('complete', { quantity: '1' });
  expect(second).toMatchObject({ total_cost_minor: '7066' });
  expect(await balances(owner, WIP, '1251')).toEqual(['141.32', '0']);

  // The next one to be found costs as much as the chair that was made and the one that was bought since, on average.
  await owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id: shop.chair, qty: '1', unit_cost: '50' }] });
  await owner.post(`/production-completions/${second.id}/reverse`, { reason: 'Counted wrongly' });
  const [before] = await balances(owner, '1200');
  await owner.post('/stock-adjustments', { reason: 'Found', items: [{ product_id: shop.chair, qty_delta: '1' }] });
  expect(Number((await balances(owner, '1200'))[0]) - Number(before)).toBe(95);
  await expectAgreement(owner);
});

test('a new version of a bill of materials is a draft until it takes the place of the old one', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { bom, bom_id, chair, leg } = await openWorkshop(owner);
  const { revision } = await owner.get(`/boms/${bom_id}`);
  const terms = { ...bom, yield_factor: '1', scrap_percent: '0', effective_from: '2026-03-01', batch_size: '2.5' };
  const draft = await owner.post(`/boms/${bom_id}/revisions`, { ...terms, expected_revision: revision });
  expect(draft.bom).toMatchObject({ version: 2, status: 'draft', batch_size: '2.5', code: 'CHAIR' });

  const path = `/boms/${draft.bom.id}`;
  const edited = await owner.put(path, { ...terms, effective_to: '2026-03-09', expected_revision: draft.revision });
  await expect(owner.put(path, { ...terms, expected_revision: draft.revision })).rejects.toMatchObject({
    code: 'RECORD_CHANGED',
  });
  const activate = ({ revision: seen }: Answer) => owner.post(`${path}/activate`, { expected_revision: seen });
  await expect(activate(edited)).rejects.toMatchObject({ code: 'BOM_NOT_EFFECTIVE' });
  await activate(await owner.put(path, { ...terms, expected_revision: edited.revision }));
  const versions = async (query = '') =>
    (await owner.get(`/boms${query}`)).map((one: Answer) => `${one.version} ${one.status}`);
  expect(await versions()).toEqual(['2 active']);
  expect(await versions('?versions=all')).toEqual(['2 active', '1 superseded']);
  await expect(owner.put(path, terms)).rejects.toMatchObject({ code: 'BOM_NOT_DRAFT' });
  const circle = { ...bom, product_id: leg, code: 'LEG', lines: [{ component_product_id: chair, quantity: '1' }] };
  await expect(owner.post('/boms', circle)).rejects.toMatchObject({ code: 'BOM_CIRCULAR' });
});

test('a plan says what to make and what to buy for it, and orders nothing', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  await owner.put(`/products/${shop.chair}`, { name: 'Chair', min_stock: '25' });
  const ordered = { product_id: shop.chair, ordered_qty: '15', unit_price: '900', discount: '0', tax_percent: '0' };
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  await owner.post('/customer-pos', {
    id: randomUUID(),
    po_no: '',
    customer_id,
    currency: 'PKR',
    discount: '0',
    tax_amount: '0',
    po_date: '2026-03-10',
    delivery_date: '2026-03-20',
    items: [ordered],
  });
  await owner.post('/production-orders', orderFor(shop, '10'));
  const plan = await proved(owner, '/mrp/run', { horizon_days: 30 });
  // Fifteen are ordered and 25 must be there, so thirty more than the ten that are planned: 160 legs and 80 boards.
  expect(plan.planned_orders).toMatchObject([
    { product_id: shop.chair, kind: 'make', quantity: '30' },
    { product_id: shop.board, kind: 'buy', quantity: '30' },
    { product_id: shop.leg, kind: 'buy', quantity: '60' },
  ]);
  expect(await owner.get('/purchase-orders')).toMatchObject({ total: 0 });
});

test('wrong labour is put right also once the goods were sold: they bear what is entered in its place', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner);
  const { id } = await owner.post('/production-orders', orderFor(shop, '4'));
  const act = (action: string, body: object) => owner.post(`/production-orders/${id}/${action}`, body);
  await act('release', {});
  await act('material-issue', { product_id: shop.leg, quantity: '16' });
  const wrong = await act('labor', { minutes: '60', rate_minor: '1500000' });
  await act('complete', { quantity: '4' });
  const items = [{ product_id: shop.chair, qty: '1', unit_price: '900' }];
  await owner.post('/sales', { items, amount_received: '900' });
  expect(await balances(owner, WIP, '5000')).toEqual(['0', '3790.00']);

  await owner.post(`/journal/${wrong.journal_entry_id}/reverse`, {});
  expect(await balances(owner, WIP, '5000', '2210')).toEqual(['0', '40.00', '0']);
  await act('labor', { minutes: '60', rate_minor: '15000' });
  expect(await balances(owner, WIP, '5000', '2210')).toEqual(['0', '77.50', '-150.00']);
  expect((await owner.get(`/production-orders/${id}`)).production_order).toMatchObject({ status: 'completed' });
  expect(await owner.get('/reports/products?from=2026-03-01&to=2026-03-31')).toMatchObject([{ profit: '822.50' }]);
  await expectAgreement(owner);
});

test.for([
  ['labour that is larger than what waits', 'labor', { minutes: '60', rate_minor: '500000' }],
  ['labour that is smaller', 'labor', { minutes: '60', rate_minor: '60000' }],
  ['overhead', 'overhead', { basis_quantity: '1', rate_minor: '90000' }],
  ['spoilt material', 'material-issue', { quantity: '500', allow_over_issue: true, variance_reason: 'Typed' }],
] as const)(
  '%s, put right while an order is half made, leaves no trace in any of its goods',
  async ([, action, wrong], { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    const shop = await openWorkshop(owner);
    await owner.post('/purchases', {
      tax_rate_ppm: 0,
      items: [{ product_id: shop.leg, qty: '1000', unit_cost: '10' }],
    });
    const { id } = await owner.post('/production-orders', orderFor(shop, '20'));
    const act = (name: string, body: object) => owner.post(`/production-orders/${id}/${name}`, body);
    const terms = { product_id: shop.leg };
    await act('release', {});
    if (action !== 'material-issue') await act('material-issue', { ...terms, quantity: '80' });
    const slip = await act(action, { ...terms, ...wrong });
    await act('complete', { quantity: '2' });
    await act('labor', { minutes: '60', rate_minor: '7000' });
    await owner.post('/sales', {
      items: [{ product_id: shop.chair, qty: '1', unit_price: '900' }],
      amount_received: '900',
    });

    await owner.post(`/journal/${slip.journal_entry_id}/reverse`, {});
    const right = {
      labor: { minutes: '60', rate_minor: '50000' },
      overhead: { basis_quantity: '1', rate_minor: '50000' },
    };
    const material = { ...terms, quantity: '80' };
    await act(action, action === 'material-issue' ? material : right[action]);
    const own = action === 'material-issue' ? 80 : 580;
    expect(await balances(owner, '5000', WIP)).toEqual([(own / 2).toFixed(2), '790.00']);
    await act('complete', { quantity: '18' });
    const { completions } = await owner.get(`/production-orders/${id}`);
    expect(completions).toMatchObject([{ total_cost_minor: '79000' }, { total_cost_minor: `${own}00` }]);
    expect(await balances(owner, WIP)).toEqual(['0']);
    await expectAgreement(owner);
  },
);

test('what was spoilt has taken its material when the order is closed, also where nothing was finished', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const shop = await openWorkshop(owner, { issue_method: 'backflush' });
  const start = async (order_no: string) => {
    const { id } = await owner.post('/production-orders', orderFor(shop, '10', order_no));
    await owner.post(`/production-orders/${id}/release`, {});
    return (action: string, body: object) => owner.post(`/production-orders/${id}/${action}`, body);
  };
  const some = await start('MO-1');
  await some('complete', { quantity: '7' });
  await expect(some('close', { spoilt_qty: '4' })).rejects.toMatchObject({ code: 'PRODUCTION_QTY_EXCEEDED' });
  expect(await some('close', { spoilt_qty: '2' })).toMatchObject({ status: 'completed', completed_qty: '7' });
  expect([await onHand(owner, shop.leg), ...(await balances(owner, WIP, '5100'))]).toEqual(['64', '0', '80.00']);

  const none = await start('MO-2');
  expect(await none('close', { spoilt_qty: '10' })).toMatchObject({ status: 'completed', completed_qty: '0' });
  expect([await onHand(owner, shop.leg), ...(await balances(owner, WIP, '5100'))]).toEqual(['24', '0', '480.00']);
  await expectAgreement(owner);
});
