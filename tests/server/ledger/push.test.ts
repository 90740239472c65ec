/*
 * Drives the server's sync upload through simulated devices and checks what ends up in the books,
 * the stock and the list of refused operations. A device builds an operation stamped with its own
 * clock, sends it in a push that answers applied, duplicate or rejected for an operation, and
 * pulls the changes after a given sequence number. The shop most tests open holds 20 units of rice
 * that cost 100.00 and sell for 150.00; the expected figures follow from that, with minor amounts
 * in hundredths, so 15_000 is 150.00. Refusals are read and settled over the conflict routes, and
 * tests about stamps move the server's clock between steps, so the order of those steps matters.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { limitRefused } from '../../../server/ledger/sync/conflicts.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { type Answer, type Client, test } from '../harness.ts';
import { expectAgreement } from '../proved.ts';
import { device, openShop, purchaseOf } from './device.ts';

test('a pushed sale is posted for good, with its stock and its cost', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  // Opening the shop leaves changes of its own, so the last sequence number before the sale is the
  // mark from which the later pull starts.
  const before = (await till.pull()).at(-1).server_seq;
  const terms = sale('2');
  await till.do(['sale', terms]);

  const changes = await till.pull(before);
  // The feed keeps an order: the document comes before its journal entries, so a device that
  // replays it knows the sale by the time its postings arrive.
  expect(changes.map(({ op_type }) => op_type)).toEqual([
    'sale:CREATE',
    'journal_entry:CREATE',
    'journal_entry:CREATE',
  ]);
  // Two units at 150.00 make 30000, and two at a cost of 100.00 make 20000. Amounts come back as
  // strings of minor units, and the item keeps the id that the device gave it.
  expect(changes[0].payload).toMatchObject({
    id: terms.id,
    invoice_no: 'INV-000001',
    customer_name: 'Ayesha Traders',
    total_minor: '30000',
    cogs_minor: '20000',
    items: [{ id: terms.items[0]?.id, product_id: rice, qty: '2', line_total_minor: '30000' }],
  });
  expect(changes[1].payload).toMatchObject({ state: 'final', source_type: 'sale', source_id: terms.id });
  const { balanced, rows } = await owner.get('/ledger/trial-balance');
  expect(balanced).toBe(true);
  const net = Object.fromEntries(
    rows.map((row: { code: string; d: string; c: string }) => [row.code, `${row.d} ${row.c}`]),
  );
  // The debit of 2000.00 on 1200 and the credit on 3900 are the opening stock, 20 at 100.00. The
  // sale adds 300.00 to 1100 and 4000, and moves its cost of 200.00 from 1200 to 5000.
  expect(net).toEqual({
    1100: '300.00 0.00',
    1200: '2000.00 200.00',
    3900: '0.00 2000.00',
    4000: '0.00 300.00',
    5000: '200.00 0.00',
  });
});

test('a document is posted once, whatever is sent again and from where', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  const terms = sale('2');
  const [first] = await till.do(['sale', terms]);
  const otherDevice = device(owner);
  // The first entry is the very operation that the till sent, the second a new operation around
  // the same document. Both have to be recognised, one by the operation's id and the other by the
  // document's.
  const again = [first ?? {}, otherDevice.operation('sale', terms)];
  // Three operations go up but two answers are expected, because the first stands in the upload
  // twice and is answered once.
  expect((await otherDevice.push([...again, first ?? {}])).results).toMatchObject([
    { status: 'duplicate' },
    { status: 'duplicate' },
  ]);
  // The same document id with 3 units instead of 2 is no repeat. It must be rejected rather than
  // answered as a duplicate, or the device would believe that its new terms were stored.
  const changed = till.operation('sale', { ...sale('3'), id: terms.id });
  expect((await till.push([changed])).results).toMatchObject([{ status: 'rejected' }]);
  const { rows } = await owner.get('/ledger/trial-balance');
  // Income stays at 300.00. A second posting would show 600.00, and the changed one 450.00 in
  // place of the first or 750.00 on top of it.
  expect(rows.find(({ code }: { code: string }) => code === '4000').c).toBe('300.00');
});

test('what a device sold or sent out is taken, also where the rest was delivered on an order meanwhile', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale, buyer, rice } = await openShop(owner);
  const line = { product_id: rice, ordered_qty: '19', unit_price: '150' };
  const order = await owner.post('/customer-pos', { customer_id: buyer, items: [line] });
  // Delivering 19 on the order leaves 1 of the 20 units free to sell, so neither the sale of 2 nor
  // the dispatch of 3 would fit if uploads were held to the free quantity.
  await owner.post(`/customer-pos/${order.id}/deliver`, { items: [{ product_id: rice, qty: '19' }] });
  const samples = { id: randomUUID(), reason: 'Samples', dispatch_date: '2026-03-10', customer_id: null };
  await till.do(
    ['sale', sale('2')],
    ['delivery_challan', { ...samples, items: [{ product_id: rice, qty: '3.0000' }] }],
  );
  // Stock is 20 - 2 - 3 = 15, and the sellable quantity is 15 - 19 = -4. A negative figure is
  // accepted here because the goods have already left the shop.
  expect(await owner.get(`/products/${rice}`)).toMatchObject({ stock_qty: '15', sellable_qty: '-4' });
});

test('what a device sent first is known again when a screen sends it', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, buyer, rice } = await openShop(owner);
  const sold = sale('2');
  const [payment, challan] = [randomUUID(), randomUUID()];
  const paid = { direction: 'receipt', party_id: buyer, payment_date: '2026-03-10' };
  const goods = { reason: 'Samples', dispatch_date: '2026-03-10' };
  // The payment names no sale and leaves the allocation to the server, which puts its 100.00 on
  // the one open sale. The request from the screen further down names that allocation outright and
  // still has to match.
  await till.do(
    ['sale', sold],
    ['payment', { ...paid, id: payment, amount_minor: 10_000, method: 'cash', allocation_policy: 'oldest-first' }],
    ['delivery_challan', { ...goods, id: challan, customer_id: null, items: [{ product_id: rice, qty: '1.0000' }] }],
  );
  const before = await owner.get('/ledger/trial-balance');
  const allocations = [{ kind: 'sale', document_id: sold.id, amount: '100' }];
  const { logs } = await owner.get(`/audit-logs/payment/${payment}`);
  expect(logs).toMatchObject([{ action: 'post', reference: 'RCP-000001', user_email: owner.email }]);
  // The same payment in the terms of a screen: a decimal amount instead of minor units,
  // payment_method instead of method, and a written allocation. Only the id and the meaning agree,
  // so a comparison of raw fields would miss the repeat.
  const again = { ...paid, id: payment, amount: '100', payment_method: 'cash', allocations };
  expect(await owner.post('/payments', again)).toMatchObject({ id: payment, replayed: true });
  // An id that is already taken, with 200 instead of 100, is an error and no replay; otherwise the
  // caller would take the second amount for posted.
  await expect(owner.post('/payments', { ...again, amount: '200' })).rejects.toMatchObject({
    code: 'IDEMPOTENCY_CONFLICT',
  });
  // The quantity '1' has to equal the stored '1.0000', and a customer that is left out has to
  // equal one sent as null.
  const sent = { ...goods, id: challan, items: [{ product_id: rice, qty: '1' }] };
  expect(await owner.post('/delivery-challans', sent)).toMatchObject({ id: challan, replayed: true });
  // Comparing the whole trial balance shows that neither replay nor the conflicting request posted
  // anything.
  expect(await owner.get('/ledger/trial-balance')).toEqual(before);
});

test('each operation stands for itself, in the order in which it was done', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, buyer } = await openShop(owner);
  // Built first and therefore stamped first, though it goes last in the upload. The payment built
  // after it has the later stamp.
  const good = till.operation('sale', sale('1'));
  // Both sides are 100, so an entry made here is balanced, and a refusal must come from the
  // account or from what a caller adds to it.
  const journal = (account_code: string) => ({
    id: randomUUID(),
    lines: [
      { account_code, debit_minor: 100 },
      { account_code: '3000', credit_minor: 100 },
    ],
  });
  const payment = till.operation('payment', {
    id: randomUUID(),
    direction: 'receipt',
    party_id: buyer,
    payment_date: '2026-03-10',
    amount_minor: 15_000,
    method: 'cheque',
    allocation_policy: 'oldest-first',
    allocations: [],
  });
  // A mixed upload: the payment, eleven operations that are each wrong in one way, a deletion of
  // something unknown, and the good sale. None of the faulty ones may stop or undo its neighbours.
  const operations = [
    payment,
    { ...till.operation('sale', sale('1')), payload: '{"id": broken' },
    { ...till.operation('sale', sale('1')), entity_id: null },
    { ...till.operation('sale', sale('1')), hlc: 'yesterday' },
    till.operation('spaceship', { id: randomUUID() }),
    till.operation('sale', sale('5000')),
    till.operation('sale', { ...sale('1'), customer_id: randomUUID() }),
    till.operation('sale', { ...sale('1'), sale_date: 'tomorrow' }),
    till.operation('journal_entry', {
      id: randomUUID(),
      lines: [
        { account_code: '1000', debit_minor: 100 },
        { account_code: '3000', credit_minor: 99 },
      ],
    }),
    // Nobody owes it.
    till.operation('journal_entry', journal('1100')),
    till.operation('journal_entry', { ...journal('1000'), currency: 'USD' }),
    till.operation('sale', { ...sale('1'), currency: 'RUPEES' }),
    // It never came, or is gone already.
    till.operation('product', { id: randomUUID() }, 'DELETE'),
    good,
  ];
  const { results } = await till.push(operations);
  expect(results).toHaveLength(operations.length);
  // Answers are looked up by operation id, since the server works in the order of the stamps and
  // the answers need not stand in the order of the upload.
  const statusOf = new Map(results.map(({ op_id, status }: { op_id: string; status: string }) => [op_id, status]));
  expect(operations.map(({ op_id }) => statusOf.get(op_id))).toEqual([
    'applied',
    ...Array.from({ length: 11 }, () => 'rejected'),
    'duplicate',
    'applied',
  ]);
  // The payment was stamped after the sale that it settles: it finds it, though it stood before it in the upload.
  const changes = await till.pull();
  const paid = changes.find(({ op_type }) => op_type === 'payment:CREATE').payload;
  expect(paid).toMatchObject({ method: 'cheque', amount_minor: '15000' });
  expect((await owner.get('/ledger/trial-balance')).balanced).toBe(true);
});

test('what two devices gave one code by themselves stays two things, with the stock and the postings of each', async ({
  server,
}) => {
  const owner = await server.signUp();
  const [phone, office] = [device(owner), device(owner)];
  // Every call makes fresh ids for the product and its stock list, so a match with an earlier
  // product can come from nothing but its code and name.
  const made = (name: string, sku: string, qty: string) => {
    const id = randomUUID();
    const stock = { id: randomUUID(), items: [{ product_id: id, qty, unit_cost_minor: 100 }] };
    return [['product', { id, sku, name, selling_price_minor: 200 }] as const, ['opening_stock', stock] as const];
  };
  const head = (name: string, code: string) => ['account', { id: randomUUID(), code, name, type: 'Asset' }] as const;
  // The phone comes first and keeps its codes. Salt and the loan account from the office then find
  // ITM-001 and 1020 taken by things of another name, and move on to ITM-002 and 1030.
  await phone.do(...made('Rice', 'ITM-001', '7'), head('Safe at home', '1020'), ...made('Ghee', '8964000', '1'));
  await office.do(...made('Salt', 'ITM-001', '5'), head('Loan to driver', '1020'));
  // The same list on another device counts the same bags; another count can't be told from a mistake.
  for (const [qty, status] of [
    ['7', 'duplicate'],
    ['8', 'rejected'],
  ] as const) {
    const again = made('Rice', 'ITM-001', qty).map(([kind, terms]) => office.operation(kind, terms));
    // The product is known both times. Its opening stock matches at 7, the quantity that the phone
    // counted, whereas 8 contradicts that count and is refused instead of being added.
    expect((await office.push(again)).results).toMatchObject([{ status: 'duplicate' }, { status }]);
  }
  // A barcode means one thing, and so does a name.
  const known = [...made('Ghee 1 kg', '8964000', '1').slice(0, 1), ...made(' rice ', 'ITM-001', '1').slice(0, 1)];
  // The slices dropped the opening stock lists, so these two operations change names alone and the
  // counts below stay at 1 and 7. They match by different routes: the first by its code despite a
  // new name, the second by its name despite spaces and case.
  await office.push(known.map(([kind, terms]) => office.operation(kind, terms)));
  // Two boxes of one name with money in both are two.
  const [, box] = head('Safe at home', '1020');
  // The new box also asks for 1020 but carries an opening balance of 300. It ends up as a third
  // account under 1040, the next code after 1030.
  await office.do(['account', { ...box, opening_balance_minor: 300 }]);

  const goods = (await owner.get('/products')).map(({ sku, name, stock_qty }: Answer) => [sku, name, stock_qty]);
  expect(goods.sort()).toEqual([
    ['8964000', 'Ghee 1 kg', '1'],
    ['ITM-001', ' rice ', '7'],
    ['ITM-002', 'Salt', '5'],
  ]);
  const heads = (await owner.get('/accounts')).filter(({ code }: Answer) => ['1020', '1030', '1040'].includes(code));
  expect(heads.map(({ name }: Answer) => name)).toEqual(['Safe at home', 'Loan to driver', 'Safe at home']);
});

test('what a device posts to its own account never falls on the one that had its code first', async ({ server }) => {
  const owner = await server.signUp();
  /** Opens two accounts under codes that every device would give, and posts to both. */
  async function postTo(asset: string, expense: string, amount: number, namesIds = true) {
    const desk = device(owner);
    const safe = { id: randomUUID(), code: '1020', name: asset, type: 'Asset' };
    const tea = { id: randomUUID(), code: '6010', name: expense, type: 'Expense' };
    // The lines carry the code that the device believes in, even where the server gives the
    // account another one. The account id beside it settles which account is meant.
    const lines = [
      { account_code: safe.code, debit_minor: amount, ...(namesIds && { account_id: safe.id }) },
      { account_code: '1000', credit_minor: amount },
    ];
    const spent = { expense_date: '2026-03-10', amount_minor: amount, expense_account_code: tea.code };
    // The accounts go up in the same push as the documents that use them, so their ids must be
    // matched to the server's accounts before the journal entry and the expense are posted.
    const { results } = await desk.push([
      desk.operation('account', safe),
      desk.operation('account', tea),
      desk.operation('journal_entry', { id: randomUUID(), entry_date: '2026-03-10', lines }),
      desk.operation('expense', { id: randomUUID(), ...spent, ...(namesIds && { expense_account_id: tea.id }) }),
    ]);
    // Refusals carry a reason. Comparing the filtered list with an empty one lets a failure print
    // the reasons themselves.
    expect(results.filter(({ reason }: Answer) => reason)).toEqual([]);
  }
  await postTo('Safe at home', 'Tea', 100);
  await postTo('Loan to driver', 'Fines', 1_000);
  // The first two again, which this device has under ids of its own.
  await postTo('Safe at home', 'Tea', 10_000);
  // An earlier release names nothing but codes.
  await postTo('Safe at home', 'Tea', 100_000, false);

  const { rows } = await owner.get('/ledger/trial-balance');
  // Account 1020 gets 1.00 + 100.00 + 1000.00 = 1101.00 from the first, third and fourth call, and
  // 1030 gets the 10.00 of the second. Account 1000 pays for both the entry and the expense in
  // every call, hence 2 × 1111.00 = 2222.00.
  expect(rows.map(({ code, d, c }: Answer) => `${code} ${d} ${c}`)).toEqual([
    '1000 0.00 2222.00',
    '1020 1101.00 0.00',
    '1030 10.00 0.00',
    '6010 1101.00 0.00',
    '6020 10.00 0.00',
  ]);
});

test('who may not do it on a screen may not push it either', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  // Even an empty upload is refused, so a cashier is turned away at the door and not operation by
  // operation.
  await expect(device(cashier).push([])).rejects.toMatchObject({ status: 403, code: 'HOSTED_ACCESS_REQUIRED' });
  await expect(cashier.get('/sync/pull')).rejects.toMatchObject({ status: 403 });

  const accountant = await server.hire(owner, 'accountant');
  const desk = device(accountant);
  // An accountant may sync, but not edit a product. The right is checked per operation: the edit
  // is rejected while the sale beside it is posted.
  const edit = desk.operation('product', { id: rice, name: 'Gold', field_hlc: { name: desk.stamp() } }, 'UPDATE');
  const { results } = await desk.push([edit, desk.operation('sale', sale('1'))]);
  expect(results).toMatchObject([
    { status: 'rejected', reason: expect.stringContaining('Your role may not do this.') },
    { status: 'applied' },
  ]);

  // The till's id already belongs to the owner. Another user of the same shop may not upload under
  // it, whatever the accountant's rights are elsewhere.
  const taken = device(accountant, till.id);
  await expect(taken.push([])).rejects.toMatchObject({ status: 403, code: 'DEVICE_OWNED_BY_ANOTHER_USER' });
  // One upload of 201 operations is refused as a whole with 413, before any single operation gets
  // an answer.
  const many = Array.from({ length: 201 }, () => till.operation('sale', sale('1')));
  await expect(till.push(many)).rejects.toMatchObject({ status: 413 });
  // The second argument is the data epoch that the device believes in. A wrong one is refused even
  // with nothing to upload, so a device cannot carry on against books that have since been
  // replaced.
  await expect(till.push([], 7)).rejects.toMatchObject({ status: 409, code: 'DATA_EPOCH_CHANGED' });
});

test('an item keeps the category that its device named', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, till } = await openShop(owner);
  const at = till.stamp();
  const tea = { id: randomUUID(), sku: 'TEA', name: 'Tea', category_name: 'Drinks', field_hlc: { category_id: at } };
  // 'Drinks' and 'drinks' must lead to one category, spelled as it was first sent. The field is
  // stamped as category_id although the payload names it by category_name.
  await till.do(['product', tea], ['product', { ...tea, id: rice, sku: 'RICE', category_name: 'drinks' }]);
  const named = async () => (await owner.get('/products')).map((product: Answer) => product.category_name);
  expect(await named()).toEqual(['Drinks', 'Drinks']);

  // The device doesn't know its new name yet.
  const [{ id: drinks }] = await owner.get('/categories');
  await owner.put(`/categories/${drinks}`, { name: 'Hot drinks' });
  // The payload still says 'Drinks', but the price alone is stamped. The old name must therefore
  // neither create a second category nor take the product out of the renamed one.
  const dearer = { ...tea, selling_price_minor: 900, field_hlc: { selling_price_minor: till.stamp() } };
  await till.push([till.operation('product', dearer, 'UPDATE')]);
  expect(await owner.get('/categories')).toHaveLength(1);
  expect(await named()).toEqual(['Hot drinks', 'Hot drinks']);
  expect((await till.pull()).at(-1)).toMatchObject({ op_type: 'product:UPDATE', payload: { category_id: drinks } });
});

test('of two edits the later one of each field wins, whichever arrives first', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, till } = await openShop(owner);
  const phone = device(owner);
  // Stamps begin with the time as hexadecimal digits of fixed width, so sorting them as text sorts
  // them by time. This gives a loser and a winner whichever device made which.
  const [early, late] = [till.stamp(), phone.stamp()].sort();
  const name = (name: string, at = '') => ({ id: rice, sku: 'RICE', name, field_hlc: { name: at } });
  // The second field_hlc replaces the one from name(), and the price of 1 is left without a stamp
  // on purpose.
  await phone.do(['product', { ...name('Basmati', late), selling_price_minor: 1, field_hlc: { name: late } }]);
  // The older edit arrives second and loses. It counts as a duplicate and not as a refusal, so
  // nothing is left for a person to settle.
  expect((await till.push([till.operation('product', name('Old rice', early))])).results).toMatchObject([
    { status: 'duplicate' },
  ]);
  const latest = async () => (await till.pull()).filter(({ entity_id }) => entity_id === rice).at(-1).payload;
  // The price came without a stamp: nobody edited it.
  expect(await latest()).toMatchObject({ name: 'Basmati', selling_price_minor: '15000', version: 2 });
  // The till shows its own name until it is told that another one holds.
  expect((await till.pull()).filter(({ entity_id }) => entity_id === rice)).toHaveLength(3);

  // Twelve hexadecimal digits of milliseconds, padded so that the text sorts by time. Taken at its
  // word, a stamp from next year would beat every edit until then.
  const nextYear = Date.parse('2027-03-10').toString(16).padStart(12, '0');
  await phone.do(['product', name('From the future', `${nextYear}:0000:phone`)]);
  const unstamped = phone.operation('product', { id: rice, sku: 'RICE', name: 'From further on' });
  // A clock that is only minutes fast must not hold up those who correct it either.
  const soon = (server.now().getTime() + 240_000).toString(16).padStart(12, '0');
  // The operation is stamped 4 minutes ahead and the till corrects the name after 1 minute. By the
  // bare stamps the phone would win, 4 against 1, yet 'Rice' has to hold.
  const ahead = { ...unstamped, hlc: `${soon}:0001:phone` };
  await phone.push([ahead]);
  server.pass({ minutes: 1 });
  const now = server.now().getTime().toString(16).padStart(12, '0');
  await till.do(['product', name('Rice', `${now}:0000:till`)]);
  expect((await latest()).name).toBe('Rice');

  // The phone had no answer, and kept its name when this one came.
  const { length } = await till.pull();
  await phone.push([ahead]);
  // Sending the passed-over edit again must not change the product, but it does add one change
  // that repeats the name in force, so that the phone drops its own.
  expect((await till.pull(length)).map(({ payload }) => payload.name)).toEqual(['Rice']);

  // Nor had it one when the office had set another price before, which it passed over as well.
  await owner.put(`/products/${rice}`, { name: 'Rice', selling_price: '180' });
  server.pass({ minutes: 1 });
  // The name is stamped and the price is not: 15_000 is merely what the phone still shows after
  // the office set 180.
  const renamed = phone.operation('product', { ...name('Rice 5 kg', phone.stamp()), selling_price_minor: 15_000 });
  await phone.push([renamed]);
  server.pass({ minutes: 1 });
  const { length: heard } = await till.pull();
  await phone.push([renamed]);
  // The repeat adds a single change with the office's 18000, so the phone learns the price it
  // missed as well as the fate of its own edit.
  expect((await till.pull(heard)).map(({ payload }) => payload.selling_price_minor)).toEqual(['18000']);
});

test('an old debt stays as it was corrected last, whichever device sends first', async ({ server }) => {
  const owner = await server.signUp();
  const { buyer } = await openShop(owner);
  const phone = device(owner);
  const edit = (opening_balance_minor: number) => {
    // Moving the clock inside the helper gives every edit a later stamp than the one built before
    // it, regardless of when they are pushed.
    server.pass({ minutes: 1 });
    const at = `${server.now().getTime().toString(16).padStart(12, '0')}:0000:phone`;
    return phone.operation('party', { id: buyer, opening_balance_minor, field_hlc: { opening_balance_minor: at } });
  };
  const balance = async () => (await owner.get('/customers'))[0].balance;
  const [early, late] = [edit(30_000), edit(50_000)];
  await phone.push([late]);
  // The edit to 300.00 was built a minute before the one to 500.00 and arrives after it, so the
  // balance must stay at 500.00.
  await phone.push([early]);
  expect(await balance()).toBe('500.00');
  // A newer edit with a smaller amount wins, which shows that the stamp decides and not the size.
  // The old debt is replaced by it, not added to.
  await phone.push([edit(20_000)]);
  expect(await balance()).toBe('200.00');
  await expectAgreement(owner);
});

test('a customer who is mended while on a slow way to the server stays mended, also where the clock is fast', async ({
  server,
}) => {
  const owner = await server.signUp();
  const phone = device(owner);
  const id = randomUUID();
  // The phone's clock runs 10 minutes fast throughout, so its stamps cannot be compared directly
  // with the server's time.
  const now = () => `${(server.now().getTime() + 600_000).toString(16).padStart(12, '0')}:0000:phone`;
  const saved = (display_name: string, opening_balance_minor: number) => {
    const field_hlc = { display_name: now(), opening_balance_minor: now() };
    return phone.operation('party', { id, party_type: 'customer', display_name, opening_balance_minor, field_hlc });
  };
  // In true time this save happens at 0 s and arrives at 8 s, while the correction is made at 3 s
  // and arrives at 9 s. If the first save were dated by its arrival, it would look newer than the
  // correction, and the old name and 300.00 would stay.
  const entered = { ...saved('Bilal', 30_000), hlc: now() };
  server.pass({ seconds: 3 });
  const mended = saved('Bilal Tandoor', 50_000);
  server.pass({ seconds: 5 });
  await phone.push([entered]);
  // The hlc of the correction is taken at 8 s, when it is sent, while its fields keep their stamps
  // from 3 s. The gap between them tells how long the edit had waited.
  const hlc = now();
  server.pass({ seconds: 1 });
  await phone.push([{ ...mended, hlc }]);
  expect(await owner.get('/customers')).toMatchObject([{ name: 'Bilal Tandoor', balance: '500.00' }]);
});

test('an edit that waited on a phone whose clock is fast is no newer than it was', async ({ server }) => {
  const owner = await server.signUp();
  const { rice } = await openShop(owner);
  const phone = device(owner);
  const fast = () => `${(server.now().getTime() + 240_000).toString(16).padStart(12, '0')}:0000:phone`;
  const edit = (name: string, at: string) =>
    phone.operation('product', { id: rice, sku: 'RICE', name, field_hlc: { name: at } }, 'UPDATE');
  server.pass({ minutes: 1 });
  // Edited at minute 1 with a clock 4 minutes fast, so the field is stamped 5. The office changes
  // the name at minute 2, truly later but with a smaller number.
  const waiting = edit('Old rice', fast());
  server.pass({ minutes: 1 });
  await owner.put(`/products/${rice}`, { name: 'Basmati', selling_price: '150' });
  server.pass({ minutes: 5 });
  // The upload at minute 7 has an hlc of 11, which is 6 minutes after the field's stamp. Counting
  // those 6 back from 7 puts the edit at minute 1, before the office's change at 2, so 'Basmati'
  // holds.
  await phone.push([{ ...waiting, hlc: fast() }]);
  const name = async () => (await owner.get(`/products/${rice}`)).name;
  expect(await name()).toBe('Basmati');

  // What is edited after it holds, though the stamps of one upload are nearly the same.
  await phone.push(['Rice', 'Rice 5 kg'].map((text) => ({ ...edit(text, fast()), hlc: fast() })));
  expect(await name()).toBe('Rice 5 kg');
});

test('two devices that make the same product sell one and the same', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, sale } = await openShop(owner);
  const phone = device(owner);
  const twin = randomUUID();
  // The sale in this upload names the phone's own id for the rice. The server has to match that id
  // to the existing product before it posts the sale, and the entity_id in the answer tells the
  // phone which one it is.
  const { results } = await phone.push([
    phone.operation('product', { id: twin, sku: 'RICE', name: 'Rice', selling_price_minor: 1, field_hlc: {} }),
    phone.operation(
      'sale',
      sale('1', { items: [{ id: randomUUID(), product_id: twin, qty: '1', unit_price_minor: 15_000 }] }),
    ),
  ]);
  expect(results).toMatchObject([{ status: 'duplicate', entity_id: rice }, { status: 'applied' }]);
});

test('a refused operation waits for a person, once, and can be tried again', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  // Fifty are sold where 20 are in stock, so the sale is refused. Pushing it twice has to leave
  // one conflict, as the total of 1 below shows.
  const refused = till.operation('sale', sale('50'));
  await till.push([refused]);
  await till.push([refused]);
  const { conflicts, total } = await owner.get('/sync/conflicts');
  expect(total).toBe(1);
  expect(conflicts).toMatchObject([{ op_id: refused.op_id, entity_type: 'sale', reason: 'rejected' }]);
  expect(await owner.get('/sync/conflict-stats')).toEqual({ total: 1, by_reason: { rejected: 1 }, recent_24h: 1 });
  const path = `/sync/conflicts/${conflicts[0].id}`;
  // A retry runs the same checks again. With the stock still at 20 it fails, and the conflict
  // stays open.
  await expect(owner.post(`${path}/resolve`, { resolution: 'retry' })).rejects.toMatchObject({ code: 'STILL_REFUSED' });

  const other = till.operation('sale', sale('60'));
  await till.push([other]);
  // 20 + 40 = 60 units are enough for the waiting sale of 50 but leave 10, so the sale of 60
  // cannot follow. It was not tried by itself when the goods came in, and remains as the one open
  // conflict.
  await till.do(['purchase', purchaseOf(rice, '40')]);
  expect(await owner.post(`${path}/resolve`, { resolution: 'retry' })).toMatchObject({ resolution: 'retry' });
  const [left] = (await owner.get('/sync/conflicts')).conflicts;
  expect(left.op_id).toBe(other.op_id);
  await owner.post('/sync/conflicts/bulk-resolve', { ids: [left.id], resolution: 'ignored' });
  // A settled conflict leaves the list and the total but can still be read by its id.
  expect(await owner.get(`/sync/conflicts/${left.id}`)).toMatchObject({ resolution: 'ignored' });
  expect((await owner.get('/sync/conflicts')).total).toBe(0);
  await expect(owner.get(`/sync/conflicts/${randomUUID()}`)).rejects.toMatchObject({ status: 404 });

  // The device that shows a dropped edit is told what holds.
  const edit = till.operation('product', { id: rice, sku: 'RICE', name: 'R'.repeat(201) });
  await till.push([edit]);
  const [{ id }] = (await owner.get('/sync/conflicts')).conflicts;
  await owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'ignored' });
  // Once somebody has ignored the refusal, the same operation is answered with dropped, which
  // marks it as final. The product is also told again in the feed, so the name of 201 letters
  // gives way to 'Rice' on the device.
  expect((await till.push([edit])).results).toMatchObject([{ status: 'rejected', dropped: true }]);
  expect((await till.pull()).at(-1)).toMatchObject({ op_type: 'product:UPDATE', payload: { id: rice, name: 'Rice' } });
});

test('of what was too much to keep, people read why it was refused, and who has the rest: it comes back with the next upload', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  const refused = till.operation('sale', sale('50'));
  await till.push([refused]);
  const book = openSqlite(await server.bookOf(owner));
  // Trims the refused uploads directly in the shop's book, with a limit so small that the payload
  // cannot stay. The handle is closed before the server is asked again.
  limitRefused({ book }, { size: 1 });
  book.close();
  const [{ id, server_message }] = (await owner.get('/sync/conflicts')).conflicts;
  const retry = () => owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'retry' });
  // Without the payload there is nothing to post, so a retry is refused with a code of its own.
  // The message that explains the first refusal has to survive the trimming.
  await expect(retry()).rejects.toMatchObject({ code: 'CONTENT_ON_DEVICE' });
  expect(await owner.get(`/sync/conflicts/${id}`)).toMatchObject({ server_message, original_payload: null });

  // This upload must come before the purchase: the stock is still too low, so it is refused again
  // and merely brings the payload back under the same conflict. After the purchase the upload
  // itself would post the sale, and the retry would prove nothing.
  await till.push([refused]);
  await till.do(['purchase', purchaseOf(rice, '40')]);
  expect(await retry()).toMatchObject({ resolution: 'retry' });
});

test('what was sold before its month was closed is posted today, once, at the tax of its day', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  for (const [rate_percent, valid_from] of [
    ['17', '2026-01-01'],
    ['18', '2026-03-01'],
  ]) {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, mode: 'exclusive', valid_from });
  }
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const months: Answer[] = await owner.get('/fiscal-periods');
  // The year is split into months first, so that February can be locked while March, in which the
  // test's today lies, stays open.
  await owner.post(`/fiscal-periods/${months.find(({ startDate }) => startDate === '2026-02-01')?.id}/lock`, {});
  const items = [{ id: randomUUID(), product_id: rice, qty: '2', unit_price_minor: 15_000, tax_code: 'STD' }];
  // Setting tax_minor to undefined takes out the amount that sale() would give, which leaves the
  // tax to be worked out from the code and the day.
  const sold = till.operation('sale', sale('2', { sale_date: '2026-02-28', tax_minor: undefined, items }));
  const returned = till.operation('return', {
    id: randomUUID(),
    sale_id: sold.entity_id,
    return_date: '2026-03-02',
    items: [{ product_id: rice, qty: '1' }],
  });
  const written = till.operation('journal_entry', {
    id: randomUUID(),
    entry_date: '2026-02-27',
    memo: 'Tea for February',
    lines: [
      { account_code: '6900', debit_minor: 700 },
      { account_code: '1000', credit_minor: 700 },
    ],
  });
  // The sale and the entry fall into the locked month. The return is dated in open March but is
  // refused too, as the sale that it refers to has not been posted.
  const { results } = await till.push([sold, returned, written]);
  expect(results.map(({ reason }: Answer) => reason)).toContain(
    'The books of 2026-02-28 were closed before this arrived. It can still be posted under Sync Conflicts.',
  );
  const { conflicts } = await owner.get('/sync/conflicts');
  const conflictOf = ({ op_id }: { op_id: string }) => conflicts.find((one: Answer) => one.op_id === op_id);
  expect(conflictOf(sold)).toMatchObject({ closed_day: '2026-02-28', is_today_open: true });

  // Without a second argument this settles the sale. The ids come from the list read above, so a
  // conflict can be addressed again after it has left the open ones.
  const settle = (resolution: string, { id } = conflictOf(sold)) =>
    owner.post(`/sync/conflicts/${id}/resolve`, { resolution });
  expect(await settle('today')).toMatchObject({ resolution: 'retry' });
  // Settling again in a way that means the same is harmless, whether as 'today' or as 'retry'.
  // Ignoring a sale that is already posted contradicts it and is an error.
  await settle('today');
  await settle('retry');
  await expect(settle('ignored')).rejects.toMatchObject({ code: 'SETTLED_OTHERWISE' });
  expect((await till.push([sold])).results).toMatchObject([{ status: 'duplicate' }]);
  const { rows } = await owner.get('/sales?page=1&pageSize=10');
  // Two at 150.00 are 300.00, and the 17 percent of 28 February makes 351.00. The rate of the
  // posting day, 18 percent, would give 354.00. One row shows that the repeats posted nothing
  // more.
  expect(rows).toMatchObject([{ id: sold.entity_id, sale_date: '2026-03-10', total: '351.00' }]);
  expect(conflictOf(written)).toMatchObject({ closed_day: '2026-02-27', is_today_open: true });
  expect(await settle('today', conflictOf(written))).toMatchObject({ resolution: 'retry' });
  expect(await owner.get(`/journal/${written.entity_id}`)).toMatchObject({ date: '2026-03-10' });
  // It came back before the day under which its sale stands now.
  expect(await settle('retry', conflictOf(returned))).toMatchObject({ resolution: 'retry' });
  await expectAgreement(owner);
});

test('what a device sold and bought by a tax or with a service that was changed since comes to what was paid', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  const rate = (rate_percent: string, mode: string, valid_from: string) =>
    owner.post('/tax/rates', { tax_code: 'STD', rate_percent, mode, valid_from });
  // Four rates under one code: the percentage and the mode change in turn, so neither alone tells
  // what a device used. On the day of the test it is 18 percent inclusive, which fits none of the
  // documents below.
  await rate('18', 'exclusive', '2026-01-01');
  await rate('17', 'exclusive', '2026-02-01');
  await rate('17', 'inclusive', '2026-03-01');
  await rate('18', 'inclusive', '2026-03-05');
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: service_id } = await owner.post('/services', { name: 'Delivery', price: '10' });
  // The service is switched off after it was made, and the sale that names it must still be taken.
  await owner.put(`/services/${service_id}`, { name: 'Delivery', price: '10', active: false });
  const line = { id: randomUUID(), product_id: rice, qty: '2' };
  // The device worked with 17 percent on top: 300.00 + 51.00 + 10.00 for the untaxed service =
  // 361.00. Its own totals in client_computed are what point to that rate, since 18 percent on top
  // would give a tax of 54.00.
  const sold = sale('2', {
    tax_minor: undefined,
    items: [{ ...line, unit_price_minor: 15_000, tax_code: 'STD' }],
    service_items: [{ id: randomUUID(), service_id, qty: '1.0000', unit_price_minor: 1000, tax_rate_ppm: 0 }],
    client_computed: { total_minor: 36_100, tax_minor: 5_100 },
  });
  // The lines and the rate of 170_000 ppm, 17 percent, are the same in both bills. With 200.00 of
  // goods, a total of 234.00 means tax on top, while 200.00 means tax within: 20000 × 17 / 117
  // rounds to 2906.
  const bought = (total_minor: number, tax_minor: number) => ({
    ...purchaseOf(rice, '2'),
    tax_rate_ppm: 170_000,
    client_computed: { total_minor, tax_minor },
  });
  await till.do(['sale', sold], ['purchase', bought(23_400, 3_400)], ['purchase', bought(20_000, 2_906)]);
  expect((await owner.get('/sales')).map(({ total }: Answer) => total)).toEqual(['361.00']);
  const bills: Answer[] = await owner.get('/purchases');
  expect(bills.map(({ total }) => total).sort()).toEqual(['200.00', '234.00']);
});

test('money that settled a refused sale waits for it, and leaves others to what was paid for them', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale, rice, buyer } = await openShop(owner);
  // Of the first one more was sold than the server knows of.
  const [large, small] = [sale('21'), sale('1')];
  const pay = (of: { id: string }, amount_minor: number, allocation_policy: string) =>
    till.operation('payment', {
      id: randomUUID(),
      party_id: buyer,
      direction: 'receipt',
      payment_date: '2026-03-10',
      amount_minor,
      allocation_policy,
      allocations: [{ sale_id: of.id, amount_minor }],
    });
  const sales = [till.operation('sale', large), till.operation('sale', small)];
  // The first payment is exactly the price of the refused sale, 21 × 15_000. Its policy of
  // oldest-first would allow the money to fall on the small sale, which must not happen while the
  // sale it names is waiting.
  const payments = [pay(large, 315_000, 'oldest-first'), pay(small, 15_000, 'named')];
  const statuses = async () =>
    (await till.push([...sales, ...payments])).results.map(({ status }: Answer) => status).join(' ');
  expect(await statuses()).toBe('rejected applied rejected applied');
  const { conflicts } = await owner.get('/sync/conflicts');
  const [{ name: party_name }]: Answer[] = await owner.get('/customers');
  const waiting = { entity_type: 'payment', party_name, amount: '3150.00' };
  expect(conflicts).toEqual(expect.arrayContaining([expect.objectContaining(waiting)]));
  await till.do(['purchase', purchaseOf(rice, '5')]);
  // After the purchase, 19 + 5 = 24 units cover the 21. Sending everything again posts the refused
  // pair and reports the other two as duplicates, so a device may simply repeat an upload that was
  // taken in part.
  expect(await statuses()).toBe('applied duplicate applied duplicate');
  expect((await owner.get('/sales')).map(({ balance_due }: Answer) => balance_due)).toEqual(['0.00', '0.00']);
  await expectAgreement(owner);
});

test('what can never be taken over is refused, and salaries in it are told to nobody who may not see them', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  const employee = till.operation('employee', {
    id: randomUUID(),
    name: 'A'.repeat(300),
    base_salary_minor: 5_000_000,
  });
  // An object whose toString is a number throws when it is turned into text, so even wording a
  // message about this field can fail.
  const odd = till.operation('sale', sale('1', { discount_minor: { toString: 1 } }));
  // 60,000 nested arrays sent as text: code that walks the value by recursion can run out of
  // stack. It has to be answered as rejected, without taking the other two operations down with
  // it.
  const deep = { ...till.operation('sale', {}), payload: `${'['.repeat(60_000)}${']'.repeat(60_000)}` };
  const { results } = await till.push([employee, odd, deep]);
  expect(results.map(({ status }: Answer) => status)).toEqual(['rejected', 'rejected', 'rejected']);

  const told = async (client: Client) => JSON.stringify(await client.get('/sync/conflicts'));
  expect(await told(owner)).toContain('base_salary_minor');
  const viewer = await server.hire(owner, 'viewer');
  // The viewer may read the conflicts, but the employee's payload must not show its salary. The
  // price from the sale beside it stays visible, which proves that the list was not simply
  // emptied.
  expect(await told(viewer)).not.toContain('base_salary_minor');
  expect(await told(viewer)).toContain('unit_price_minor');
  // The screens offer what the server takes.
  for (const [client, may_settle] of [
    [owner, true],
    [await server.hire(owner, 'manager'), false],
    [await server.hire(owner, 'accountant'), false],
  ] as const) {
    const [conflict] = (await client.get('/sync/conflicts')).conflicts;
    expect(conflict).toMatchObject({ may_settle });
    const settled = client.post(`/sync/conflicts/${conflict.id}/resolve`, { resolution: 'ignored' });
    // may_settle has to agree with what the route does. The owner's request goes through, and the
    // other two get 403 although they can see the conflict.
    if (may_settle) await settled;
    else await expect(settled).rejects.toMatchObject({ status: 403 });
  }
});

test('goods that a device bought before it heard that they were deleted are in the list again', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/products', { name: 'Tea', sku: 'TEA', selling_price: '10' });
  await owner.delete(`/products/${id}`);
  // The device still buys under the id of the deleted product. The purchase is taken and brings
  // the product back under that id with a stock of 2.
  await device(owner).do(['purchase', purchaseOf(id, '2')]);
  expect(await owner.get('/products')).toMatchObject([{ id, sku: 'TEA', stock_qty: '2' }]);
});

test('a service that a device sold before it heard that its income account was deleted is sold', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, rice } = await openShop(owner);
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '0', valid_from: '2026-01-01' });
  const income = { code: '4150', name: 'Deliveries', type: 'Income' };
  const { id: revenue_account_id } = await owner.post('/accounts', income);
  const { id: service_id } = await owner.post('/services', { name: 'Delivery', price: '10', revenue_account_id });
  // The service is written again without the income account before that account is deleted, so the
  // sale below is the one place that still names it.
  await owner.put(`/services/${service_id}`, { name: 'Delivery', price: '10' });
  await owner.delete(`/accounts/${revenue_account_id}`);
  const taxed = { tax_code: 'STD', tax_rate_ppm: 0, price_mode: 'exclusive', qty: '1.0000', unit_price_minor: 1000 };
  const sold = sale('1', {
    calculation_version: 2,
    tax_minor: undefined,
    items: [{ id: randomUUID(), product_id: rice, ...taxed }],
    service_items: [{ id: randomUUID(), service_id, revenue_account_id, ...taxed }],
  });
  await till.do(['sale', sold]);
  const { rows } = await owner.get('/ledger/trial-balance');
  // The rice and the service are 10.00 each. Both land on 4000, so the service's income falls back
  // there when its own account is gone.
  expect(rows.find(({ code }: { code: string }) => code === '4000').c).toBe('20.00');
});

test('what a device spent or received through accounts before it heard that they were deleted or closed stands there', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, buyer } = await openShop(owner);
  const open = (code: string, name: string) => owner.post('/accounts', { code, name, type: 'Expense' });
  const [tea, fuel] = [await open('6950', 'Tea'), await open('6960', 'Fuel')];
  const bank = await owner.post('/bank-accounts', { code: '1015', name: 'Savings' });
  // The bank account is deleted by its account_id, the ledger account behind it, and not by the id
  // of the bank record.
  for (const id of [tea.id, fuel.id, bank.account_id]) await owner.delete(`/accounts/${id}`);
  // Its code stands for something else by now.
  await open('6950', 'Rickshaw');
  const [gifts, closed] = [
    await open('6970', 'Gifts'),
    { code: '6970', name: 'Gifts', type: 'Expense', active: false },
  ];
  await owner.put(`/accounts/${gifts.id}`, closed);
  // Both the id and the old code are sent. The id has to win, because 6950 now belongs to
  // 'Rickshaw' and the 7.00 would otherwise be booked there.
  const lines = [
    { account_id: tea.id, account_code: '6950', debit_minor: 700 },
    { account_id: gifts.id, account_code: '6970', debit_minor: 200 },
    { account_code: '1000', credit_minor: 900 },
  ];
  // The 400 is what the expense takes. The payment sets its amount_minor after the spread, so 900
  // replaces it, and the account ends at 9.00 - 4.00 = 5.00.
  const money = { cash_account_id: bank.account_id, amount_minor: 400 };
  await till.do(
    ['journal_entry', { id: randomUUID(), entry_date: '2026-03-10', lines }],
    ['expense', { id: randomUUID(), expense_account_id: fuel.id, payment_method: 'bank', ...money }],
    [
      'payment',
      { id: randomUUID(), party_id: buyer, direction: 'receipt', method: 'bank', ...money, amount_minor: 900 },
    ],
  );
  const { rows }: Answer = await owner.get('/ledger/trial-balance');
  const balances = rows.map(({ name, net_debit }: Answer) => `${name} ${net_debit}`);
  expect(balances).toEqual(expect.arrayContaining(['Tea 7.00', 'Fuel 4.00', 'Gifts 2.00', 'Savings 5.00']));
  // It was the main account at a bank. What others pay by bank must not go there again.
  expect(await owner.get('/bank-accounts')).toMatchObject([{ name: 'Savings', is_main: false }]);
});

test('a text that is too long is said, and posted with its beginning once somebody presses Retry', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { till, rice } = await openShop(owner);
  const lines = [
    { account_code: '1000', debit_minor: 500 },
    { account_code: '4000', credit_minor: 500 },
  ];
  const entry = {
    id: uuidv7(),
    entry_date: '2026-03-10',
    currency: 'PKR',
    memo: `Rent ${'m'.repeat(3_000_000)}`,
    lines,
  };
  const written = till.operation('journal_entry', entry);
  const renamed = till.operation('product', { id: rice, sku: 'RICE', name: `Rice ${'r'.repeat(300)}` });
  expect((await till.push([written, renamed])).results).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  const conflicts: Answer[] = (await owner.get('/sync/conflicts')).conflicts;
  // The memo alone has 3,000,005 characters. The list has to stay small all the same, and still
  // show the amount of 5.00 so that people know what they are deciding on.
  expect(JSON.stringify(conflicts).length).toBeLessThan(20_000);
  expect(conflicts.find(({ op_id }) => op_id === written.op_id)).toMatchObject({
    code: 'TEXT_TOO_LONG',
    amount: '5.00',
  });
  for (const { id } of conflicts) {
    expect(await owner.post(`/sync/conflicts/${id}/resolve`, { resolution: 'retry' })).toMatchObject({
      resolution: 'retry',
    });
  }
  // Retry accepts the loss of the tail and stores the first 10,000 characters.
  expect((await owner.get(`/journal/${entry.id}`)).memo).toHaveLength(10_000);
  // The devices still hold the full texts, which differ from what was stored. They must
  // nevertheless count as duplicates, or the same entry would be refused again at every upload.
  expect((await till.push([written, renamed])).results).toMatchObject([
    { status: 'duplicate' },
    { status: 'duplicate' },
  ]);
});

test('whatever a refused upload holds, people can read what was refused', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  // Values that break careless readers: objects and arrays that throw when turned into text, empty
  // ones, wrong types, and a number far beyond whole-number precision.
  const strange: unknown[] = [{ toString: 1 }, [{ valueOf: 1, toString: 1 }], {}, [], -1, '', null, true, 1e300];
  const fields = [
    ...[
      'customer_id',
      'party_id',
      'sale_date',
      'entry_date',
      'amount_minor',
      'client_computed',
      'total_minor',
      'lines',
    ],
    ...['items', 'id', 'notes', 'currency', 'memo', 'party_type', 'direction', 'sale_id'],
  ];
  const kinds = [
    'sale',
    'payment',
    'journal_entry',
    'party',
    'return',
    'delivery_challan',
    'opening_stock',
    'unheard of',
  ];
  // Eight kinds times nine values make 72 operations, each with the same odd value in sixteen
  // fields at once. The 500 units exceed the stock, and the entity_id is set afterwards because
  // 'id' is one of the spoiled fields.
  const all = kinds.flatMap((kind) =>
    strange.map((value) => ({
      ...till.operation(kind, { ...sale('500'), ...Object.fromEntries(fields.map((field) => [field, value])) }),
      entity_id: uuidv7(),
    })),
  );
  const lines = [{ debit_minor: { toString: 1, valueOf: 1 } }, null, 1];
  const single = [{ customer_id: { toString: 1 } }, { lines }].map((more) => till.operation('sale', sale('500', more)));
  // Sent as text because of '__proto__': in an object literal that key would set the prototype and
  // vanish from the JSON, while parsed text yields an ordinary property of that name.
  const inText = {
    ...till.operation('sale', sale('500')),
    payload: '{"customer_id":{"toString":1},"__proto__":{"a":1}}',
  };
  await till.push([...all, ...single, inText]);
  const { total } = await owner.get('/sync/conflicts');
  expect(total).toBeGreaterThan(all.length / 2);
  // Reading page by page reaches each stored refusal. A single one that cannot be shown fails the
  // request for its page, and with it the test.
  for (let offset = 0; offset < total; offset += 50) await owner.get(`/sync/conflicts?offset=${offset}`);
});

test('documents with thousands of lines come one by one, so the tills of the shop sell in between', async ({
  server,
}) => {
  const desk = device(await server.signUp());
  const long = () => {
    const line = (at: number) =>
      at % 2 ? { account_code: '3000', credit_minor: 1 } : { account_code: '1000', debit_minor: 1 };
    // Even positions debit 1 and odd ones credit 1, so 3000 lines balance at 1500 a side.
    const lines = Array.from({ length: 3000 }, (_, at) => line(at));
    return desk.operation('journal_entry', { id: randomUUID(), entry_date: '2026-03-10', lines });
  };
  const [one, other] = [long(), long()];
  // Together the two entries have 6000 lines and are refused with 413. One payload is sent as text
  // to show that its lines count in that form too.
  await expect(desk.push([one, { ...other, payload: JSON.stringify(other.payload) }])).rejects.toMatchObject({
    status: 413,
  });
  for (const each of [one, other]) expect((await desk.push([each])).results).toMatchObject([{ status: 'applied' }]);
});
