/*
 * Fills one business through the server's own paths and returns the ids by path, so that a test
 * can ask for one record of each kind. The steps build on each other: parties, goods and accounts
 * come first, then the papers that name their ids, then the steps that carry those papers on. Many
 * of these steps send the version that they expect, so one more or one fewer change to such a
 * record breaks the calls after it. Whatever the server refuses is thrown and ends the filling.
 */
import { randomUUID } from 'node:crypto';
import type { Client } from './harness.ts';

/** One of each kind of record, by the path that reads it: `shop['/sales']` is the id of a sale. */
export type FullShop = Readonly<Record<string, string>>;

/** A business that has used everything once. */
export async function openFullShop(owner: Client): Promise<FullShop> {
  // One id for each path: a second `add` on the same path replaces the first id. Records that
  // shouldn't do so are sent with `owner.post` instead.
  const shop: Record<string, string> = {};
  /** Posts a record under an id of its own, or takes the one that the server gives. */
  const add = async (path: string, body: object) => {
    // The body comes after the new id, so an id in the body would win. What is kept is the id in
    // the answer, not the one that was sent.
    const { id } = await owner.post(path, { id: randomUUID(), ...body });
    shop[path] = id;
    return id as string;
  };
  const modules: { id: string }[] = await owner.get('/modules');
  await owner.post('/modules/enable', { modules: modules.map(({ id }) => id) });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  // Gives undefined for a code that the business doesn't have; nothing stops here, only a later
  // call that needs the id.
  const accountOf = (wanted: string) => accounts.find(({ code }) => code === wanted)?.id;
  const [cash, capital, sales, costs] = ['1000', '3000', '4000', '6900'].map(accountOf);
  // Read before the second location is added, so the list can't yet hold Godown, to which goods
  // are moved further down.
  const [main] = await owner.get('/locations');

  const party_id = await add('/customers', { name: 'Ayesha', phone: '0300 1234567', opening_balance: '12.5' });
  const supplier_id = await add('/suppliers', { name: 'Mills', opening_balance: '100' });
  const prices = { purchase_price: '100', selling_price: '150.5' };
  const product_id = await add('/products', { name: 'Rice', ...prices, opening_qty: '99.5' });
  const service_id = await add('/services', { name: 'Delivery', pricing_model: 'quote', expense_account_id: costs });
  await add('/categories', { name: 'Food' });
  const godown = await add('/locations', { name: 'Godown', code: 'GD' });
  const bank = await add('/bank-accounts', { code: '1011', name: 'Bank', opening_balance: '500' });
  // Names the cash account that is there already. It is posted without `add`, so `/bank-accounts`
  // keeps the id of Bank.
  const till = await owner.post('/bank-accounts', { account_id: cash, name: 'Till' });

  // Before any tax this comes to 2.5 × 150.5 + 20 − 10 = 386.25.
  const sale_id = await add('/sales', {
    customer_id: party_id,
    items: [{ product_id, qty: '2.5', unit_price: '150.5' }],
    service_items: [{ service_id, qty: '1', unit_price: '20' }],
    discount: '10',
  });
  const purchase_id = await add('/purchases', {
    supplier_id,
    items: [{ product_id, qty: '10', unit_cost: '90' }],
    service_items: [{ service_id, qty: '1', unit_cost: '50' }],
  });
  // Shared by the invoice, the bill and the quotation: 2 × 75 = 150 each, so the payments of 50
  // below settle only a part of the invoice and the bill.
  const line = { quantity: '2', unit_price: '75' };
  const invoice = await add('/invoices', {
    party_id,
    issue_date: '2026-03-10',
    due_date: '2026-03-31',
    items: [{ ...line, description: 'Repair', account_id: sales }],
  });
  const bill = await add('/bills', {
    party_id: supplier_id,
    issue_date: '2026-03-10',
    items: [{ ...line, description: 'Rent', account_id: costs }],
  });
  for (const path of [`/invoices/${invoice}`, `/bills/${bill}`]) {
    await owner.post(`${path}/post`);
    const paid = await owner.post(`${path}/payment`, { amount: '50', payment_method: 'cash' });
    // This key holds the id of the invoice or the bill, so a reader of the map has to build it
    // from `shop['/invoices']` or `shop['/bills']`.
    shop[`${path}/payment`] = paid.paymentId;
  }
  await add('/payments', { party_id, amount: '40', payment_method: 'cash', accounting_treatment: 'advance' });
  await add('/expenses', { amount: '25', payment_method: 'cash' });
  await add('/returns', { sale_id, items: [{ product_id, qty: '1' }] });
  await add('/purchase-returns', { purchase_id, items: [{ product_id, qty: '1' }] });
  await add('/quotations', { party_id, lines: [{ ...line, description: 'Shelves', tax_percent: '0' }] });
  await add('/payment-requests', { party_id, amount: '12.5' });
  await add('/credit-notes', { party_id, amount: '15' });
  await add('/stock-adjustments', { reason: 'Broken', items: [{ product_id, qty_delta: '-1' }] });
  const places = { from_warehouse_id: main.id, to_warehouse_id: godown };
  await add('/stock-transfers', { ...places, reason: 'Full', items: [{ product_id, qty: '5' }] });
  await add('/delivery-challans', { reason: 'A sample', items: [{ product_id, qty: '1' }] });
  // The two sides are the same amount written in two ways, 10.50 and 10.5, and have to balance all
  // the same.
  await add('/journal', {
    reference: 'J-1',
    lines: [
      { account_id: cash, debit: '10.50' },
      { account_id: capital, credit: '10.5' },
    ],
  });
  const limit = { account_id: costs, period: '2026-03', limit_amount: '1000' };
  // One answer brings two ids, of the budget and of its plan. Both are put into the map near the
  // end, each under its own path.
  const { id: cap, plan_id: plan } = await owner.post('/budgets', limit);
  const asset = { name: 'Van', purchase_date: '2026-03-01', cost: '900', useful_life_months: 60 };
  await add('/fixed-assets', asset);
  const rent = { title: 'Rent', frequency: 'Monthly', amount: '50', next_run_date: '2026-04-01' };
  await add('/recurring', { ...rent, debit_account_id: costs, credit_account_id: cash });
  await owner.post('/cashbook/move', { from: bank, to: till.id, amount: '10' });
  // The figures have to agree: 50000 minor units less the 10.00 of the only row, which is 1000,
  // leaves 49000. They also fit the book, where Bank opened with 500 and has just given 10 to the
  // till.
  const statement = {
    ...{
      bank_account_id: bank,
      date_format: 'YYYY-MM-DD',
      decimal_separator: '.',
      content: 'Date,Amount\n2026-03-10,-10',
    },
    opening_balance_minor: '50000',
    closing_balance_minor: '49000',
  };
  // The dry run gives the token that the real import hands back, with the same statement both
  // times.
  const { preview_token } = await owner.post('/bank/statements/import', { ...statement, dry_run: true });
  const stored = await owner.post('/bank/statements/import', { ...statement, dry_run: false, preview_token });
  shop['/bank/statements'] = stored.statement_id;
  const employee_id = await add('/employees', { employee_no: 'E1', name: 'Imran' });
  const lent = { amount_minor: '20000', installment_minor: '5000', from_account: 'cash' };
  await add('/payroll/advances', { employee_id, ...lent });

  const promised = { customer_id: party_id, items: [{ product_id, ordered_qty: '4', unit_price: '150' }] };
  const customerOrder = await add('/customer-pos', { ...promised, discount: '10' });
  // Delivers 2 of the 4 that were ordered, so the order stays open in part. The purchase order
  // below is received in part too, 2 of 5.
  await owner.post(`/customer-pos/${customerOrder}/deliver`, { items: [{ product_id, qty: '2' }] });
  await add('/sales-orders', { customer_id: party_id, items: [{ product_id, qty: '3', unit_price: '150' }] });
  const order = await add('/purchase-orders', { supplier_id, items: [{ product_id, qty: '5', unit_cost: '80' }] });
  // The server gives the lines their ids, so the order is read back before a line can be received.
  const { items } = await owner.get(`/purchase-orders/${order}`);
  await owner.post(`/purchase-orders/${order}/receive`, {
    items: [{ order_line_id: items[0].id, qty_receiving: '2' }],
  });
  const message = { channel: 'whatsapp', template: 'Hello Ayesha', amount: '12.50' };
  await add('/reminders', { ...message, party_id, scheduled_at: '2026-03-11T09:00:00.000Z' });
  const staff_id = await add('/staff', { name: 'Sana' });
  const visit = { customer_id: party_id, service_id };
  await add('/jobs', { ...visit, title: 'Repair', lines: [{ service_id, quantity: '1', unit_price: '20' }] });
  await add('/appointments', { ...visit, staff_id, starts_at: '2026-03-10T10:00:00Z', duration_minutes: 30 });
  await add('/tables', { name: 'T1', seats: 4 });
  const menu_id = await add('/menu', { name: 'Pulao', product_id, unit_price: '250' });
  const lunch = await add('/orders', {
    title: 'Lunch',
    table_id: shop['/tables'],
    lines: [{ menu_id, quantity: '2' }],
  });
  // The order of the keys is the order of the steps, and each value is the path that takes the
  // step. The versions sent are 1 to 4, which leaves the order at version 5 for its settlement
  // below.
  const steps = { sent: 'status', preparing: 'kitchen', ready: 'kitchen', served: 'status' };
  for (const [at, [status, road]] of Object.entries(steps).entries()) {
    await owner.post(`/orders/${lunch}/${road}`, { expected_version: at + 1, status, reason: 'Next' });
  }
  const car = await add('/vehicles', {
    customer_id: party_id,
    kind: 'vehicle',
    identity: 'LEA-1234',
    description: 'Blue',
  });
  const brakes = await add('/job-cards', {
    asset_id: car,
    title: 'Brakes',
    parts: [{ product_id, quantity: '1', unit_price: '150' }],
    labour: [{ service_id, quantity: '1', unit_price: '50', discount: '5' }],
  });
  // Two steps, sent with versions 1 and 2, so the bill expects version 3.
  for (const [at, status] of ['approved', 'completed'].entries()) {
    const step = { expected_version: at + 1, status, reason: 'Next', approval_reference: 'By phone' };
    await owner.post(`/job-cards/${brakes}/status`, step);
  }
  // The net is 150 for the part and 50 − 5 for the labour, 195 in all.
  await owner.post(`/job-cards/${brakes}/bill`, {
    expected_version: 3,
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    tax_amount: '0',
    expected_net: '195',
  });
  const project = await add('/projects', { ...visit, title: 'Shop front', billing_mode: 'time', rate: '600' });
  // Reads the version just before each call, so these steps needn't count along as those of the
  // orders do. They have to be awaited one by one, or two of them would send the same version.
  const work = async (what: string, body: object) =>
    owner.post(`/projects/${project}${what}`, {
      expected_version: (await owner.get(`/projects/${project}`)).version,
      ...body,
    });
  const { task } = await work('/tasks', { title: 'Drawings', staff_id });
  const { time } = await work('/time', { task_id: task.id, work_date: '2026-03-10', minutes: 5, notes: 'Plan' });
  await work(`/time/${time.id}/review`, { status: 'approved', reason: 'Seen' });
  await work('/expenses', { expense_id: (await owner.get('/expenses'))[0].id });
  // Five minutes at 600 an hour make 50. The time was approved above, before it is billed.
  await work('/bill', {
    time_ids: [time.id],
    expected_net: '50',
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    tax_amount: '0',
  });
  const yearly = await add('/expense-schedules', {
    title: 'Insurance',
    frequency: 'Yearly',
    start_date: '2026-03-10',
    terms: {
      account_code: '6900',
      category: 'rent',
      amount: '10',
      tax_amount: '0',
      tax_code: 'STD',
      payment_method: 'ap',
      party_id: supplier_id,
      notes: 'Shop 4',
    },
  });
  // The revision is read, not assumed, and the run is for the very day on which the schedule
  // starts.
  const { revision: expected_revision } = await owner.get(`/expense-schedules/${yearly}`);
  await owner.post(`/expense-schedules/${yearly}/run`, { expected_revision, scheduled_for: '2026-03-10' });
  const asset_id = await add('/rentals', { kind: 'equipment', identity: 'Pots', description: 'For weddings' });
  const hired = { from_date: '2026-03-10', to_date: '2026-03-10', amount: '90' };
  const hire = await add('/contracts', {
    ...visit,
    asset_id,
    title: 'Wedding',
    start_date: '2026-03-10',
    end_date: '2026-03-10',
    deposit_amount: '50',
    charges: [hired],
  });
  // The check-out takes the contract from version 1 to 2, which the bill then expects. The charge
  // is read back for the id that the server gave it.
  const agreed = { expected_version: 1, reason: 'Agreed' };
  await owner.post(`/contracts/${hire}/status`, { ...agreed, status: 'checked_out', event_date: '2026-03-10' });
  const [charge] = (await owner.get(`/contracts/${hire}`)).charges;
  await owner.post(`/contracts/${hire}/bill`, {
    expected_version: 2,
    charge_id: charge.id,
    expected_net: '90',
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    tax_amount: '0',
  });
  const session = await owner.post('/cashier-sessions');
  // Two plates at 250 make 500, tendered exactly. The order has waited at version 5 since it was
  // served, because settling needs the session opened just above.
  await owner.post(`/orders/${lunch}/settle`, {
    expected_version: 5,
    session_id: session.id,
    sale_date: '2026-03-10',
    expected_net: '500',
    payment_method: 'cash',
    tendered: '500',
    tax_code: 'STD',
    tax_amount: '0',
  });
  // Posted without `add`, so that `/products` stays the id of Rice, which is in stock.
  const cake = await owner.post('/products', { name: 'Rice cake' });
  await add('/work-centers', { code: 'OVEN', name: 'Oven', labor_rate: '300' });
  const batch = { product_id: cake.id, code: 'CAKE', batch_size: '10' };
  // A batch of 10 cakes takes 0.5 of rice, so the 20 that are planned need 1, which is what is
  // issued below.
  const bom_id = await add('/boms', { ...batch, lines: [{ component_product_id: product_id, quantity: '0.5' }] });
  const dates = { planned_start: '2026-03-10', planned_end: '2026-03-10' };
  const batches = { ...dates, order_no: 'MO-0001', product_id: cake.id, bom_id, planned_qty: '20' };
  const production = `/production-orders/${await add('/production-orders', batches)}`;
  const wip = await add('/accounts', { code: '1250', name: 'Work in Progress', type: 'Asset' });
  const heads = { wip, inventory: accountOf('1200'), finished_goods: accountOf('1200') };
  // Each key of `heads` becomes a field, such as `wip` to `default_wip_account_id`. The settings
  // are written before the production order is released, and goods are issued only after that.
  await owner.put('/manufacturing/settings', {
    ...Object.fromEntries(Object.entries(heads).map(([name, id]) => [`default_${name}_account_id`, id])),
    default_labor_payable_account_id: accountOf('2200'),
    default_overhead_applied_account_id: costs,
  });
  await owner.post(`${production}/release`);
  await owner.post(`${production}/material-issue`, { product_id, quantity: '1' });
  await owner.post(`${production}/complete`, { quantity: '20' });
  const { rows } = await owner.get('/delivery-notes');
  Object.assign(shop, { '/budgets': cap, '/budget-plans': plan });
  shop['/consolidation/entities'] = (await owner.get('/auth/me')).tenant_id;
  // The spread comes first, so the entries below win. `/accounts` held the account for work in
  // progress until here and becomes cash.
  return {
    ...shop,
    '/delivery-notes': rows[0].id,
    '/accounts': String(cash),
    '/ledger/gl': String(cash),
    '/parties': party_id,
  };
}
