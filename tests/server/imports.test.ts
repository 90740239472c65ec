/*
 * Brings lists into a fresh business through the import paths and checks two things: how many rows
 * were created, updated, skipped or rejected, and what the trial balance says afterwards. Most
 * tests send a list, change something in the list or in the book, and send it again, since the
 * rule under test is mainly that a repeat neither doubles records nor posts money twice. The
 * sample rows are shared by the tests, which works because each test has a server and a data
 * folder of its own.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { encodeHlc, Hlc } from '../../packages/shared/hlc.ts';
import { type Answer, type Client, test } from './harness.ts';
import { device } from './ledger/device.ts';

/**
 * Goods travel under `products` in the body, the lists of the other paths under `rows`.
 */
const bodyOf = (path: string, rows: readonly object[]) =>
  path === '/products/bulk-import' ? { products: rows } : { rows };

/**
 * Puts the counts in a fixed order for short comparisons: [0, 1, 0, 0] is one row updated and
 * nothing else.
 */
const counted = ({ created, updated, skipped, rejected }: Answer) => [created, updated, skipped, rejected];

/**
 * Gives the net balance by account code, with debits positive and credits negative. The amounts
 * are in whole units, so 25_000 minor units in a row show as 250 here. Calling it is a check in
 * itself, as a book that doesn't balance fails the test.
 */
async function balances(owner: Client): Promise<Record<string, number>> {
  const { balanced, rows } = await owner.get('/ledger/trial-balance');
  expect(balanced).toBe(true);
  return Object.fromEntries(rows.map(({ code, net_debit, net_credit }: Answer) => [code, net_debit - net_credit]));
}

/**
 * The id is made once, when the module loads, so each use of this row within a test means the same
 * person.
 */
const ali = {
  id: randomUUID(),
  name: 'Ali',
  phone: '0300-1234567',
  opening_balance_minor: 25_000,
  credit_limit_minor: null,
};
/**
 * Carries no id, so the code and the name have to tell the goods. Its opening stock is worth 2.5 ×
 * 120 = 300.
 */
const sugar = {
  sku: 'SUGAR',
  name: 'Sugar',
  selling_price: '150.00',
  purchase_price: '120.00',
  opening_qty: '2.5',
  category_name: 'Grocery',
  tax_class: 'standard',
};
const rent = {
  id: randomUUID(),
  date: '2026-03-02',
  reference: 'JV-1',
  narration: 'Rent',
  debit_account: '6000',
  credit_account: '1000',
  amount_minor: 4_500,
};

test('a list that comes twice adds nothing the second time, and its balances are posted once', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting', 'services'] });
  // The order counts where one list needs another: the rate for GST comes after the tax code that
  // it names.
  const lists: readonly [path: string, row: object][] = [
    ['/import/customers', ali],
    ['/import/suppliers', { name: 'Karachi Mills', opening_balance_minor: 9_800 }],
    ['/products/bulk-import', sugar],
    ['/import/accounts', { code: '1020', name: 'Second bank', type: 'Asset', opening_balance_minor: 700 }],
    ['/import/journal', rent],
    ['/import/categories', { name: 'Drinks' }],
    ['/import/dimensions', { type: 'department', code: 'SALES', name: 'Sales' }],
    ['/import/services', { name: 'Delivery', code: 'SVC-1', price_minor: 50_000, taxable: true }],
    ['/import/tax-codes', { code: 'GST', name: 'Sales tax', tax_type: 'sales', recoverable: false }],
    ['/import/tax-rates', { tax_code: 'GST', rate_percent: 17, mode: 'exclusive', valid_from: '2026-01-01' }],
    ['/import/bank-accounts', { account_code: '1010', name: 'Meezan', institution: '' }],
    ['/import/employees', { name: 'Bilal', employee_no: 'EMP-001', phone: '0300-1112222', hire_date: '2026-01-01' }],
  ];
  for (const [path, row] of lists) {
    // The path is compared along with the counts, so that a failure tells which list it was.
    expect([path, ...counted(await owner.post(path, bodyOf(path, [row])))]).toEqual([path, 1, 0, 0, 0]);
  }
  const posted = await balances(owner);
  // Every opening balance has its other side in 3900: −250 for the customer, +98 for the supplier,
  // −300 for the sugar and −7 for the bank, −459 together. The journal row touches only 6000 and
  // 1000.
  expect(posted).toMatchObject({
    1100: 250,
    2000: -98,
    1200: 300,
    1020: 7,
    6000: 45,
    1000: -45,
    3900: -250 + 98 - 300 - 7,
  });

  // These bodies carry no `import_id`, so the skipping can't come from a stored answer: each row
  // has to be recognised by what it says, also where it has no id.
  for (const [path, row] of lists) {
    expect([path, ...counted(await owner.post(path, bodyOf(path, [row])))]).toEqual([path, 0, 0, 1, 0]);
  }
  expect(await balances(owner)).toEqual(posted);
  // The number of the employee finds the record. The position is new, so the row counts as an
  // update and not as skipped.
  const promoted = { name: 'Bilal', employee_no: 'EMP-001', position: 'Cashier' };
  expect(counted(await owner.post('/import/employees', { rows: [promoted] }))).toEqual([0, 1, 0, 0]);
});

test('the repeat of a part whose answer was lost gets that answer; another body under its id is refused', async ({
  server,
}) => {
  const owner = await server.signUp();
  // Two rows that both say only Ali are two people within one list. The nameless row is rejected
  // alone, and rows are counted from 1.
  const part = { import_id: randomUUID(), rows: [{ name: 'Ali' }, { name: 'Ali' }, { name: '' }] };
  const first = await owner.post('/import/customers', part);
  expect(first).toMatchObject({
    imported: 2,
    created: 2,
    rejected: 1,
    results: [{ ok: true }, {}, { row: 3, ok: false }],
  });
  // The whole answer has to be the same, the rejected row included, and there are still two
  // customers and not four.
  expect(await owner.post('/import/customers', part)).toEqual(first);
  expect(await owner.get('/customers')).toHaveLength(2);
  // The id stands for one body: the same id with other rows is refused as a whole.
  await expect(owner.post('/import/customers', { ...part, rows: [] })).rejects.toMatchObject({ status: 409 });
});

test('a list brings nobody a second time whose name or number was corrected', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/import/customers', { rows: [ali] });
  await owner.post('/customers', { name: 'Noor' });
  // The first row has the known number in another notation, the second the known name with the
  // same opening balance: both are held back as alike. The third has only the name in common and
  // is a new person. The last two share a number or a name but say `is_other`, so they are added.
  const rows = [
    { name: 'Ali Khan', phone: '+92 300 1234567' },
    { name: 'Ali', phone: '0321-7654321', opening_balance_minor: 25_000 },
    { name: 'Ali', phone: '0321-7654321' },
    { name: 'Bilal', phone: '0300-1234567', is_other: true },
    { name: 'Noor', phone: '0333-1234567', is_other: true },
  ];
  const { results, created } = await owner.post('/import/customers', { rows });
  // `Array(3)` spreads to three times undefined, which is the code of a row that was accepted.
  expect(results.map(({ code }: Answer) => code)).toEqual(['PARTY_ALIKE', 'PARTY_ALIKE', ...Array(3)]);
  expect(created).toBe(3);
});

test('a blank cell empties nothing, and the posted balance of a customer is never changed by a list', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/import/customers', { rows: [{ ...ali, credit_limit_minor: 90_000 }] });
  await owner.post('/products/bulk-import', { products: [sugar] });

  // Found by its id. Only the name is given, so the row is an update that leaves the phone, the
  // balance and the limit of 900 as they were.
  const blank = { id: ali.id, name: 'Ali Raza', phone: null, opening_balance_minor: null, credit_limit_minor: null };
  expect(counted(await owner.post('/import/customers', { rows: [blank] }))).toEqual([0, 1, 0, 0]);
  expect(await owner.get('/customers')).toMatchObject([
    { name: 'Ali Raza', phone: '0300-1234567', balance: '250.00', credit_limit: '900.00' },
  ]);
  // Null for the purchase price and '0' for the opening stock change neither: 120.00 and 2.5
  // remain, and only the selling price moves.
  const dearer = { sku: 'SUGAR', name: 'Sugar', selling_price: '160', purchase_price: null, opening_qty: '0' };
  expect(counted(await owner.post('/products/bulk-import', { products: [dearer] }))).toEqual([0, 1, 0, 0]);
  expect(await owner.get('/products')).toMatchObject([
    { selling_price: '160.00', purchase_price: '120.00', stock_qty: '2.5', category_name: 'Grocery' },
  ]);

  // The customer's posted 25_000 can't become 1. The opening stock of goods can still be put
  // right, and the row after it is refused because its quantity is a number where text is wanted.
  const [customer, item] = [
    await owner.post('/import/customers', { rows: [{ ...ali, opening_balance_minor: 1 }] }),
    await owner.post('/products/bulk-import', {
      products: [
        { ...sugar, opening_qty: '3' },
        { ...sugar, opening_qty: 1.5 },
      ],
    }),
  ];
  expect(customer.results).toMatchObject([{ ok: false, code: 'OPENING_POSTED' }]);
  expect(item.errors).toMatchObject([{ row: 2, code: 'INVALID_FIELD' }]);
  // 1200 is now 3 × 120 = 360, so the corrected stock replaced the old 300 and wasn't added to it.
  expect(await balances(owner)).toMatchObject({ 1100: 250, 1200: 360 });
});

test('a list that was mended puts right what its first version said of the opening stock, as long as it can mean that', async ({
  server,
}) => {
  const owner = await server.signUp();
  // Returns the code of the first error, undefined where the row was taken, together with the
  // balances, so one comparison covers both.
  const bring = async (opening_qty: string, purchase_price: string) => {
    const { errors } = await owner.post('/products/bulk-import', {
      products: [{ ...sugar, opening_qty, purchase_price }],
    });
    return [errors[0]?.code, await balances(owner)];
  };
  await bring('100', '500');
  // The first version was worth 100 × 500 = 50,000. The mended one replaces it with 10 × 50 = 500
  // and leaves no trace of the old value in the balances.
  expect(await bring('10', '50')).toEqual([undefined, { 1200: 500, 3900: -500 }]);
  const [{ id: product_id }] = await owner.get('/products');
  const items = [{ product_id, qty: '2', unit_price: '60' }];
  await owner.post('/sales', { tax_rate_ppm: 0, payment_method: 'cash', items });
  // What was sold gets its cost, too.
  const sold = { 1000: 120, 4000: -120 };
  // At the new cost of 40 the opening is worth 400. The 2 that were sold move 80 of it to 5000,
  // and the 8 that are left keep 320 in 1200.
  expect(await bring('10', '40')).toEqual([undefined, { ...sold, 1200: 320, 3900: -400, 5000: 80 }]);
  // By now it may say how much there is left.
  expect(await bring('8', '40')).toEqual(['OPENING_STOCK_EXISTS', { ...sold, 1200: 320, 3900: -400, 5000: 80 }]);
  // What one costs is the price of the last purchase from now on.
  await owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id, qty: '1', unit_cost: '70' }] });
  // 1200 grows by the purchase alone, 320 + 70 = 390. The row is taken without an error, but the
  // opening stays at 10 × 40.
  expect(await bring('10', '70')).toMatchObject([undefined, { 1200: 390, 3900: -400, 5000: 80 }]);
});

test('a list of what lay on the shelves brings new goods and first stock, and changes nothing that is known', async ({
  server,
}) => {
  const owner = await server.signUp();
  const known = { name: 'Soap', sku: 'SOAP', purchase_price: '30', selling_price: '45', min_stock: '2' };
  await owner.post('/products', known);
  // `opening_date` marks the rows of this kind of list. The blank fields stand for cells that are
  // empty in the file.
  const open = {
    sku: '',
    barcode: '',
    category_name: '',
    brand: '',
    unit: 'pcs',
    opening_date: '2026-03-01T00:00:00Z',
  };
  const products = [
    {
      ...open,
      name: ' soap ',
      sku: 'SOAP',
      purchase_price: '0.00',
      selling_price: '0.00',
      opening_qty: '4',
      min_stock: '0',
    },
    {
      ...open,
      name: 'Ghee',
      brand: 'Dalda',
      purchase_price: '500.00',
      selling_price: '550.00',
      opening_qty: '1.5',
      min_stock: '3',
    },
    { ...open, name: 'Salt', purchase_price: '0.00', selling_price: '20.00', opening_qty: '2', min_stock: '0' },
  ];
  const first = await owner.post('/products/bulk-import', { products });
  // Ghee is created, Soap updated and Salt rejected, since it has stock but no cost. The answer
  // lists the two products that were taken.
  expect([counted(first), first.products.length]).toEqual([[1, 1, 0, 1], 2]);
  expect(first.errors).toMatchObject([{ row: 3, code: 'COST_REQUIRED' }]);
  // Soap was found in spite of the spaces and the small letter in its name. Its zeros for the
  // prices and the minimum count as not filled in, so 45.00 and 2 stay.
  expect(await owner.get('/products')).toMatchObject([
    { name: 'Ghee', brand: 'Dalda', stock_qty: '1.5', min_stock: '3', purchase_price: '500.00' },
    { name: 'Soap', stock_qty: '4', min_stock: '2', selling_price: '45.00' },
  ]);
  // Soap comes in at its known price, 4 × 30 = 120, and Ghee at 1.5 × 500 = 750, which makes 870.
  expect(await balances(owner)).toEqual({ 1200: 870, 3900: -870 });

  // The till makes goods without a minimum.
  await owner.post('/products', { name: 'Tea', purchase_price: '5', selling_price: '6' });
  // Tea has no minimum yet and takes the 7, which is the one update. Soap has its 2 already, so
  // its row is skipped.
  const levels = ['Tea', 'Soap'].map((name) => ({ ...products[0], name, sku: '', opening_qty: '0', min_stock: '7' }));
  expect(counted(await owner.post('/products/bulk-import', { products: levels }))).toEqual([0, 1, 1, 0]);
  expect(await owner.get('/products')).toMatchObject([{}, { min_stock: '2' }, { name: 'Tea', min_stock: '7' }]);

  // Another list that begins to count at the same code.
  const other = { ...products[1], name: 'Lipstick', sku: 'SOAP' };
  expect((await owner.post('/products/bulk-import', { products: [other] })).errors).toMatchObject([
    { error: 'The code SOAP belongs to Soap. Write that name in the file, or give this item another code.' },
  ]);

  // Whose name was corrected in the file is the same thing.
  await owner.post('/products', { name: 'Lux', barcode: '8901111111111' });
  const renamed = { ...products[1], name: 'Lux rose', barcode: '8901111111111' };
  expect((await owner.post('/products/bulk-import', { products: [renamed] })).errors).toMatchObject([
    { error: 'The barcode 8901111111111 belongs to Lux. Write that name in the file, or leave the barcode out.' },
  ]);

  // The same by the other list, where the row says no day.
  const listed = { sku: 'SKU-1002', name: 'Lux rose', barcode: '8901111111111', opening_qty: '2', purchase_price: '5' };
  expect((await owner.post('/products/bulk-import', { products: [listed] })).errors).toMatchObject([
    { code: 'BARCODE_TAKEN' },
  ]);
  // With the name right, the barcode leads to Lux and the row may give it a code. The same barcode
  // on a row for Soap is refused, because it would then belong to two products.
  const coded = { ...listed, name: 'Lux', sku: 'LUX', opening_qty: '0' };
  expect(counted(await owner.post('/products/bulk-import', { products: [coded] }))).toEqual([0, 1, 0, 0]);
  expect(
    (await owner.post('/products/bulk-import', { products: [{ ...coded, sku: 'SOAP', name: 'Soap' }] })).errors,
  ).toMatchObject([{ code: 'BARCODE_TAKEN' }]);

  // Also without a code, and whatever became of the first answer.
  const [ghee] = await owner.get('/products?q=Ghee');
  await owner.put(`/products/${ghee.id}`, { name: 'Desi ghee' });
  // Ghee has another name now and its row has no code, yet the repeat is skipped and no second
  // Ghee appears. Only Salt is still rejected.
  expect(counted(await owner.post('/products/bulk-import', { products }))).toEqual([0, 0, 2, 1]);

  const { id } = await owner.post('/products', { ...known, name: 'Old soap', sku: 'OLD' });
  await owner.patch(`/products/${id}/status`, { active: false });
  // A row that changes nothing is skipped even for an archived product. The row below, which
  // brings stock for it, is refused.
  const unchanged = { products: [{ sku: 'OLD', name: 'Old soap' }] };
  expect(counted(await owner.post('/products/bulk-import', unchanged))).toEqual([0, 0, 1, 0]);
  const late = { ...products[1], name: 'Oil', opening_date: '2062-03-01' };
  const lost = [{ ...products[0], name: 'Old soap', sku: 'OLD', purchase_price: '30.00' }, late];
  expect((await owner.post('/products/bulk-import', { products: lost })).errors).toMatchObject([
    { row: 1, code: 'PRODUCT_ARCHIVED' },
    { row: 2, code: 'FUTURE_DATE_CONFIRMATION_REQUIRED' },
  ]);
  expect(await balances(owner)).toEqual({ 1200: 870, 3900: -870 });

  // A list that was exported with the stock of today.
  const { id: tea } = await owner.post('/products', { ...known, name: 'Tea', sku: 'TEA' });
  // Bought on 2026-03-10, the day at which the server's clock starts.
  await owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id: tea, qty: '6', unit_cost: '30' }] });
  const bought = { ...products[0], name: 'Tea', sku: 'TEA', purchase_price: '30.00', opening_qty: '6' };
  const bring = (opening_date: string) =>
    owner.post('/products/bulk-import', { products: [{ ...bought, opening_date }] });
  // Opening stock of the same day would count the 6 a second time, so the row is refused. Dated
  // the day before, it lies ahead of the purchase and is taken as stock of its own.
  expect((await bring('2026-03-10')).errors).toMatchObject([{ row: 1, code: 'STOCK_CAME_BEFORE' }]);
  expect(counted(await bring('2026-03-09'))).toEqual([0, 1, 0, 0]);
});

test('goods whose codes lost their zeros in a spreadsheet are known again by their names', async ({ server }) => {
  const owner = await server.signUp();
  // Hides the `sugar` of the module within this test: here the code with its zeros is what
  // matters.
  const sugar = { name: 'Sugar', sku: '007', purchase_price: '90.00', selling_price: '100.00', opening_qty: '5' };
  await owner.post('/products/bulk-import', { products: [{ ...sugar, ...ON_THE_SHELVES }] });
  // Both rows say 7 where the book has 007. The name tells them apart: one is the known sugar in
  // capitals, the other something new.
  const back = { ...sugar, sku: '7', name: 'SUGAR' };
  const other = { ...sugar, sku: '7', name: 'Salt' };
  expect(counted(await owner.post('/products/bulk-import', { products: [{ ...back, ...ON_THE_SHELVES }] }))).toEqual([
    0, 0, 1, 0,
  ]);
  // Without a date the row may also change the name, so it counts as an update this time. Salt is
  // created under the code 7 as it stands.
  expect(counted(await owner.post('/products/bulk-import', { products: [back, other] }))).toEqual([1, 1, 0, 0]);
  // The sugar keeps 007 and its stock of 5; the returned row neither shortened the code nor added
  // its 5 again.
  expect(await owner.get('/products')).toMatchObject([
    { sku: '7', name: 'Salt', stock_qty: '5' },
    { sku: '007', name: 'SUGAR', stock_qty: '5' },
  ]);
});

test('an exported list that a spreadsheet has saved changes nothing', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/customers', { name: 'Ali', phone: '+923001234567', tax_number: '0012345' });
  // The plus sign and the leading zeros are gone, as when a spreadsheet takes the text for
  // numbers. The row has to count as skipped; an update would mean that the damaged values were
  // written.
  const people = [{ id, name: 'Ali', phone: '923001234567', tax_number: '12345' }];
  expect(counted(await owner.post('/import/customers', { rows: people }))).toEqual([0, 0, 1, 0]);
  const tea = { name: 'Tea', sku: 'TEA', barcode: '012345678905', selling_price: '50.00', purchase_price: '40.00' };
  await owner.post('/products', tea);
  // What the list shows of every item, whether somebody has entered it or not.
  const goods = [{ ...tea, barcode: '12345678905', unit: 'pcs', min_stock: '0' }];
  expect(counted(await owner.post('/products/bulk-import', { products: goods }))).toEqual([0, 0, 1, 0]);
});

test('a second list brings the prices that the first one lacked, and changes none that is set', async ({ server }) => {
  const owner = await server.signUp();
  // Fills the same row with other prices. The code is blank, so each call finds the tea by its
  // name.
  const bring = (purchase_price: string, selling_price: string, opening_qty = '0') => {
    const tea = { name: 'Tea', sku: '', purchase_price, selling_price, opening_qty, ...ON_THE_SHELVES };
    return owner.post('/products/bulk-import', { products: [tea] }).then(counted);
  };
  // Created without any price; the zeros stand for prices that are still lacking, and the next
  // list fills them.
  expect(await bring('0.00', '0.00')).toEqual([1, 0, 0, 0]);
  expect(await bring('40.00', '50.00', '3')).toEqual([0, 1, 0, 0]);
  // Only what the stock had cost is put right.
  expect(await bring('41.00', '55.00', '3')).toEqual([0, 1, 0, 0]);
  expect(await bring('41.00', '55.00', '3')).toEqual([0, 0, 1, 0]);
  expect(await owner.get('/products')).toMatchObject([
    { purchase_price: '40.00', selling_price: '50.00', stock_qty: '3' },
  ]);
  // The stock is worth 3 × 41 = 123 after the correction, although the product still shows the
  // purchase price of 40.00 that was set first.
  expect(await balances(owner)).toEqual({ 1200: 123, 3900: -123 });
});

/**
 * The last spread in the rows above, so its blanks win over their fields. It may stand below its
 * uses because the tests run only after the whole module has been read.
 */
const ON_THE_SHELVES = {
  barcode: '',
  category_name: '',
  brand: '',
  unit: 'pcs',
  min_stock: '0',
  opening_date: '2026-03-01',
};

test('a row that can’t be posted is named, and the others are', async ({ server }) => {
  const owner = await server.signUp();
  // Each of the first three rows has one fault: an account that doesn't exist, a receivable
  // without a party, and no date. They get ids of their own so as not to pass for repeats of
  // `rent`.
  const rows = [
    { ...rent, id: randomUUID(), credit_account: '1234' },
    { ...rent, id: randomUUID(), debit_account: '1100' },
    { ...rent, id: randomUUID(), date: '' },
    rent,
  ];
  const checked = await owner.post('/import/journal', { rows, check_only: true });
  expect(await balances(owner), 'a check leaves nothing').not.toHaveProperty('6000', 45);
  const { results, imported } = await owner.post('/import/journal', { rows });
  // The trial run and the real one have to agree row by row, so that what a user was shown before
  // is what then happens.
  expect([imported, results]).toEqual([1, checked.results]);
  expect(results.map(({ code = 'posted' }: Answer) => code)).toEqual([
    'ACCOUNT_MISSING',
    'PARTY_REQUIRED',
    'INVALID_FIELD',
    'posted',
  ]);
  expect(await balances(owner)).toMatchObject({ 6000: 45 });
});

test('entries that were taken back come in again, and those that another file brought are named first', async ({
  server,
}) => {
  const owner = await server.signUp();
  const [january, february] = [randomUUID(), randomUUID()];
  // Sends the same entry at several places of a file and returns how many were created and how
  // many were named as alike. The ids depend on the place only, so both files send the same ones:
  // `file` and `place` together tell the entries apart.
  const bring = async (file: string, places: readonly number[], more = {}) => {
    const rows = places.map((place) => ({ ...rent, id: uuidOf(place), file, place, ...more }));
    const answer = await owner.post('/import/journal', { rows });
    return [answer.created, answer.results.filter(({ alike }: Answer) => alike).length];
  };
  expect(await bring(january, [0, 1])).toEqual([2, 0]);
  expect(await bring(january, [0, 1]), 'the same file again').toEqual([0, 0]);
  // Three equal rows meet two equal entries in the book: two are named as alike and held back, and
  // the third is new.
  expect(await bring(february, [0, 1, 2]), 'a mended list').toEqual([1, 2]);
  // As a further part of a list that was already begun, the same two rows are taken without the
  // comparison. With the two of January and the one before, that makes five entries.
  expect(await bring(february, [0, 1], { is_further: true }), 'the next part of a list').toEqual([2, 0]);
  expect(await bring(february, [0, 1, 2])).toEqual([0, 0]);
  expect(await balances(owner)).toMatchObject({ 6000: 5 * 45 });

  const [wrong] = await owner.get('/journal?source_type=manual');
  await owner.post(`/journal/${wrong.id}/reverse`, {});
  // Reversing frees the place, so exactly that entry comes in again. The call after it finds all
  // of them in the book.
  expect(await bring(february, [0, 1, 2])).toEqual([1, 0]);
  expect(await bring(february, [0, 1, 2])).toEqual([0, 0]);

  // Who corrected an entry has it in the books.
  const [other] = await owner.get('/journal?source_type=manual');
  const accounts = await owner.get('/accounts');
  const lineOn = (wanted: string, side: object) => ({
    account_id: accounts.find(({ code }: Answer) => code === wanted).id,
    ...side,
  });
  // The corrected entry balances at 54 in place of 45. It still holds its place in the file, so
  // the list doesn't bring the old amount back.
  const lines = [lineOn('6000', { debit: '54' }), lineOn('1000', { credit: '54' })];
  await owner.post(`/journal/${other.id}/correct`, { reason: 'Typed wrongly', date: rent.date, lines });
  expect(await bring(february, [0, 1, 2])).toEqual([0, 0]);
  expect(await balances(owner)).toMatchObject({ 6000: 4 * 45 + 54 });
});

/**
 * Only places 0 to 9 give a well-formed id, as one digit is left for them.
 */
const uuidOf = (place: number) => `00000000-0000-8000-a000-00000000000${place}`;

test('the rates of a tax come in whichever way they are sorted', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/import/tax-codes', { rows: [{ code: 'GST' }] });
  const rate = (rate_percent: number, valid_from: string) => ({ tax_code: 'GST', rate_percent, valid_from });
  // Sorted neither up nor down, so a later rate can come before an earlier one, and the ends have
  // to be worked out again as each finds its neighbours.
  const rows = [rate(18, '2026-02-01'), rate(17, '2025-07-01'), rate(16, '2024-07-01'), rate(19, '2026-03-01')];
  expect(counted(await owner.post('/import/tax-rates', { rows }))).toEqual([4, 0, 0, 0]);
  const rates: Answer[] = await owner.get('/tax/rates');
  // Each rate ends on the day before the next one starts, such as 2026-02-28 before 2026-03-01,
  // and the last has no end. Sorting works on the text, which dates in this form allow.
  expect(rates.map(({ valid_from, valid_to }) => [valid_from, valid_to]).sort()).toEqual([
    ['2024-07-01', '2025-06-30'],
    ['2025-07-01', '2026-01-31'],
    ['2026-02-01', '2026-02-28'],
    ['2026-03-01', null],
  ]);
});

test('opening balances that are posted already are named, for the rest to be posted without them', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/import/customers', { rows: [ali] });
  // The first line repeats the 250 that the import of Ali has posted.
  const lines = [
    { account_code: '1100', party_id: ali.id, debit: '250' },
    { account_code: '1000', debit: '50' },
    { account_code: '3900', credit: '300' },
  ];
  const entry = { id: randomUUID(), entry_date: '2026-03-10', lines };
  await expect(owner.post('/opening-balances', entry)).rejects.toMatchObject({
    code: 'OPENING_POSTED',
    body: { lines: [0] },
  });
  // Without the 250 the credit has to shrink from 300 to 50 to balance. The id can be used again
  // because the refused entry wasn't stored.
  const rest = { ...entry, lines: [lines[1], { account_code: '3900', credit: '50' }] };
  expect(await owner.post('/opening-balances', rest)).toEqual({ id: entry.id, replayed: false });
  expect(await owner.post('/opening-balances', rest)).toEqual({ id: entry.id, replayed: true });
  expect(await balances(owner)).toMatchObject({ 1000: 50, 1100: 250 });

  const { id: taken_back_by } = await owner.post(`/journal/${entry.id}/reverse`, {});
  // Sending an entry that was reversed doesn't post it again. The answer says which entry took it
  // back, and only a new id brings the balance in once more.
  expect(await owner.post('/opening-balances', rest)).toEqual({ id: entry.id, replayed: true, taken_back_by });
  await owner.post('/opening-balances', { ...rest, id: randomUUID() });
  expect(await balances(owner)).toMatchObject({ 1000: 50, 1100: 250 });
});

test('whoever may not add a record may not import a list of them', async ({ server }) => {
  const owner = await server.signUp();
  const cashier = await server.hire(owner, 'cashier');
  await expect(cashier.post('/import/journal', { rows: [rent] })).rejects.toMatchObject({ status: 403 });
  const accountant = await server.hire(owner, 'accountant');
  expect(await accountant.post('/import/customers', { rows: [ali] })).toMatchObject({ created: 1 });
  // Refused even with no rows at all, so the permission is checked on its own and not row by row.
  await expect(accountant.post('/import/tax-codes', { rows: [] })).rejects.toMatchObject({ status: 403 });
});

test('what the owner keeps from a role goes by no other door', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  // Brought with no opening balance, so the book has no postings and the check for empty balances
  // further down means something.
  await owner.post('/import/customers', { rows: [{ ...ali, opening_balance_minor: 0 }] });
  const accountant = await server.hire(owner, 'accountant');
  const { policy } = await owner.get('/capabilities');
  const kept = ['parties.customers.edit', 'accounting.opening.create', 'accounting.journals.create'];
  // The whole policy is sent back with only the denials changed.
  await owner.put('/capabilities', { ...policy, role_denied: { accountant: kept } });

  const edited = { ...ali, opening_balance_minor: 0, phone: '0300-7654321' };
  // Changing a known customer, setting a credit limit and opening with a balance are all refused,
  // each on its own row. Sana needs none of these rights and is added.
  const rows = [edited, { name: 'Noor', credit_limit_minor: 700_000 }, { name: 'Zain', opening_balance_minor: 5 }];
  const { results } = await accountant.post('/import/customers', { rows: [...rows, { name: 'Sana' }] });
  expect(results.map(({ ok }: Answer) => ok)).toEqual([false, false, false, true]);

  const opening = { name: 'Hina', opening_balance: '5' };
  const head = { code: '1050', type: 'Asset' };
  for (const [path, body] of [
    ['/customers', opening],
    ['/suppliers', opening],
    ['/accounts', { ...head, ...opening }],
    ['/bank-accounts', { ...head, ...opening }],
    ['/loans/repayments', {}],
    ['/recurring', {}],
  ] as const) {
    // The last two bodies are empty, so a 403 and not a complaint about fields shows that the
    // right is checked first.
    await expect(accountant.post(path, body), path).rejects.toMatchObject({ status: 403 });
  }
  const phone = device(accountant);
  const omar = { id: randomUUID(), party_type: 'customer', display_name: 'Omar', opening_balance_minor: 500 };
  const renamed = { id: ali.id, party_type: 'customer', display_name: 'Ali Raza' };
  // The edit gets a stamp five minutes later than the import, so it can't lose merely for being
  // the older change; what rejects it has to be the missing right.
  server.pass({ minutes: 5 });
  const hlc = encodeHlc(new Hlc(phone.id).now(server.now().getTime()));
  const edit = { ...phone.operation('party', renamed), hlc };
  const { results: pushed } = await phone.push([phone.operation('party', omar), edit]);
  expect(pushed[0].reason).toContain('may not enter opening balances');
  expect(pushed[1].status).toBe('rejected');
  // None of the refused ways has posted anything, not even in part.
  expect(await balances(owner)).toEqual({});
  await accountant.post('/customers', { name: 'Hina', opening_balance: '0' });

  // Openings alone write no costs.
  const { policy: latest } = await owner.get('/capabilities');
  // Replaces the earlier denials, so openings are allowed again and only journals are kept back.
  // An opening on 6000 would be a cost by another name and is refused; one on 1000 goes through.
  await owner.put('/capabilities', { ...latest, role_denied: { accountant: ['accounting.journals.create'] } });
  const open = (account_code: string) =>
    accountant.post('/opening-balances', {
      lines: [
        { account_code, debit: '5' },
        { account_code: '3900', credit: '5' },
      ],
    });
  await expect(open('6000')).rejects.toMatchObject({ status: 403 });
  await open('1000');
});

test('what another thread writes counts at once: a long list that brings stock, and a backup that comes back', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { ...sugar, opening_qty: '0' });
  // A new id for each sale, so that none is taken for the repeat of an earlier one.
  const sell = (qty: string) =>
    owner.post('/sales', { id: randomUUID(), items: [{ product_id, qty, unit_price: '150' }], payment_method: 'cash' });
  await expect(sell('1')).rejects.toMatchObject({ message: expect.stringContaining('not enough') });

  const others = Array.from({ length: 600 }, (_, at) => ({ ...sugar, sku: `S-${at}`, name: `Sugar of kind ${at}` }));
  const products = [{ ...sugar, opening_qty: '5' }, ...others];
  // Guards the test itself: a shorter list might not take the way through the other thread that is
  // meant here.
  expect(JSON.stringify(products).length).toBeGreaterThan(64 * 1024);
  expect(counted(await owner.post('/products/bulk-import', { products }))).toEqual([600, 1, 0, 0]);
  // Taken while there are 5 in stock. After selling them and restoring, the same 5 can be sold
  // again, which fails if the server still goes by the stock from before.
  const backup = await owner.get('/backup');
  await sell('5');
  await expect(sell('1')).rejects.toMatchObject({ message: expect.stringContaining('not enough') });
  await owner.post('/backup/restore', { backup, confirm: true });
  await sell('5');
});

test('people who are called alike stay apart, however long their list takes', async ({ server }) => {
  const owner = await server.signUp();
  // 800 names, five times each, and nothing else to tell the people apart. The second time, each
  // of the five has to be matched with one of its own, or the list would add people or report too
  // few as skipped.
  const rows = Array.from({ length: 4_000 }, (_, at) => ({ name: `محمد علی ${at % 800}` }));
  const add = async () => counted(await owner.post('/import/customers', { rows }));
  expect([await add(), await add()]).toEqual([
    [4_000, 0, 0, 0],
    [0, 0, 4_000, 0],
  ]);
});

test('a long list comes in by short steps, between which the tills sell', async ({ server }) => {
  const owner = await server.signUp();
  const { id: product_id } = await owner.post('/products', { ...sugar, opening_qty: '5' });
  const products = Array.from({ length: 550 }, (_, at) => ({ ...sugar, sku: `S${at}`, name: `Goods ${at}` }));
  // Not awaited, so the sale below is sent while the list is still being worked on.
  const list = owner.post('/products/bulk-import', { products });
  await owner.post('/sales', { id: randomUUID(), items: [{ product_id, qty: '1', unit_price: '150' }] });
  // The finished list makes 551 products with the one from before. Fewer than 500 at this point
  // proves that the sale was answered in the middle of it and not after.
  expect((await owner.get('/products')).length).toBeLessThan(500);
  const answer = await list;
  expect(counted(answer)).toEqual([550, 0, 0, 0]);
  // The row numbers run from 1 to 550 without a break, so the steps don't start counting anew.
  expect(answer.products.map(({ row }: Answer) => row)).toEqual(products.map((_, at) => at + 1));
});
