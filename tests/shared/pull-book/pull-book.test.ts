/*
 * Feeds hand-made server changes to the shell's book and checks the rows that come out, from
 * single amounts up to whole pages. A test opens a book, often with some rows held already, passes
 * changes through `apply`, and then reads the lists or the returned counts and cursor. Several
 * cases send the same change twice, because neither a row nor a quantity may come out doubled.
 * Rows marked `fresh` still wait to be sent, so their names and amounts stand against the
 * server's. Globals stubbed for one test are put back after it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { pullBook } from '../../../public/services/book/pull-book.ts';
import type { SalesInvoice, ShellBook } from '../../../public/shared/shell-records.ts';
import { apply, change, contentOf, openShellBook } from './shell-book.ts';

// The stock cases end with a till that sells in the godown. If that stub stayed, the later test of
// a new device would leave out the goods of the main shop.
afterEach(() => void vi.unstubAllGlobals());

const { fromMinor, putDoc, putParty } = pullBook;

// The currency sets the number of decimals: none for JPY, three for KWD, two for PKR and for no
// currency at all. Surrounding spaces and leading zeros are accepted. The largest safe integer,
// 9007199254740991, passes as yen, but as rupees it would need sixteen digits with two decimals,
// which a double can't keep apart. One more is refused as malformed before any decimals matter.
test.each([
  [500, 'JPY', 500],
  ['500', 'KWD', 0.5],
  [' -0012 ', 'PKR', -0.12],
  [125_000n, undefined, 1250],
  ['9007199254740991', 'JPY', 9007199254740991],
  ['999999999999999', 'PKR', 9_999_999_999_999.99],
  ['9007199254740991', 'PKR', 'PULL_AMOUNT_UNREPRESENTABLE'],
  ['9007199254740992', 'JPY', 'PULL_AMOUNT_MALFORMED'],
  ['12.5', 'PKR', 'PULL_AMOUNT_MALFORMED'],
  [1.5, 'PKR', 'PULL_AMOUNT_MALFORMED'],
  ['', 'PKR', 'PULL_AMOUNT_MISSING'],
])('%s minor units of %s are shown as %s', (minor, currency, shown) => {
  openShellBook();
  // The type of the last column chooses the check: a number is the expected result, a string is
  // the code of the expected error.
  if (typeof shown === 'number') expect(fromMinor(minor, currency)).toBe(shown);
  else expect(() => fromMinor(minor, currency)).toThrow(expect.objectContaining({ code: shown }));
});

/**
 * Without a second argument the credit field is absent rather than undefined, since spreading
 * undefined adds nothing. The unbalanced entry below thus has 100 debit against 90 credit.
 */
const line = (debit_minor: string, credit_minor?: string) => ({ debit_minor, ...(credit_minor && { credit_minor }) });
/**
 * The total of 1000 minor units is 10 in a currency with two decimals, which is the `amt` that
 * later tests look for.
 */
const sale = (more: object = {}) => ({
  id: 's1',
  invoice_no: 'INV-000001',
  customer_id: 'p1',
  total_minor: '1000',
  ...more,
});

// These changes touch money, stock or a kind that the book doesn't know. Passing over one would
// leave totals wrong with nothing to show for it, so the download stops instead of skipping.
test.each([
  ['a sale that says nothing', change('sale:CREATE'), { syncFailClosed: true }],
  ['a kind of a later release', change('loan:CREATE', { id: 'l' }), { syncFailClosed: true }],
  ['a sale without its total', change('sale:CREATE', sale({ total_minor: null })), { code: 'PULL_AMOUNT_MISSING' }],
  ['a movement of nothing', change('stock_movement:CREATE', { id: 'm', qty_delta: '1' }), { syncFailClosed: true }],
  [
    'a payment that may go either way',
    change('payment:CREATE', { id: 'p', amount_minor: '1', direction: 'transfer' }),
    { message: 'Canonical payment direction is unavailable.' },
  ],
  [
    'an entry that does not balance',
    change('journal_entry:CREATE', { id: 'j', lines: [line('100'), line('0', '90')] }),
    { code: 'PULL_JOURNAL_UNBALANCED' },
  ],
])('%s stops the download where it stands', (_, refused, error) => {
  const book = openShellBook();
  const before = change('sale:CREATE', sale());
  // Where `syncFailClosed` is expected, the error must also carry the cursor of the last change
  // that was applied, so that the caller knows where to go on. The other rows are checked by code
  // or message alone.
  const failure = expect.objectContaining('syncFailClosed' in error ? { ...error, cursor: before.server_seq } : error);
  expect(() => apply([before, refused, change('sale:CREATE', sale({ id: 's2' }))], book)).toThrow(failure);
  // The sale before the refused change stays in the book and isn't rolled back, while the sale
  // after it is never reached.
  expect(book.invoices.map(({ uid }) => uid)).toEqual(['s1']);
});

test('a name that cannot be read is passed over, and the rest of the page arrives', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const book = openShellBook();
  // An opening balance of 1.5 minor units is malformed. In a party this costs one row, whereas a
  // sale with an unreadable total stops everything.
  const unreadable = change('party:CREATE', { id: 'p', opening_balance_minor: '1.5' });
  const changes = [change('product:UPDATE'), unreadable, change('sale:CREATE', sale())];
  // Two changes are skipped, the product without content and the unreadable party, yet the cursor
  // goes to the end of the page. They are therefore not asked for again.
  expect(apply(changes, book)).toMatchObject({ skipped: 2, invoices: 1, cursor: changes[2]?.server_seq });
  // One warning for two skipped changes: not everything that is passed over is worth a message.
  expect(warn).toHaveBeenCalledOnce();
});

test('what this device has not sent yet is never replaced, in any list', () => {
  // The same `uid` and code stand in every list, so each change below meets a held row by its id
  // as well as by its number. What protects the row is `fresh` alone.
  const edited = { uid: 'x', c: 'x', n: 'Edited here', fresh: 1 as const };
  const document = { uid: 'x', no: '1', amt: '5', fresh: 1 as const };
  const book = openShellBook({
    accounts: [{ ...edited, k: 'asset', s: '', b: 0 }],
    customers: [edited],
    items: [{ ...edited, s: '3' }],
    employees: [edited],
    assets: [edited],
    invoices: [document],
    payments: [{ ...document, dir: 1 }],
    returns: [document],
  });
  const before = contentOf(book);
  // One content serves all eight kinds, as it carries the number field and the amount field of
  // each. All its names and amounts differ from those held, so that any replacement would show.
  const told = {
    id: 'x',
    code: 'x',
    sku: 'x',
    employee_no: 'x',
    asset_code: 'x',
    invoice_no: '1',
    payment_no: '1',
    return_no: '1',
    name: 'Server',
    display_name: 'Server',
    direction: 'receipt',
    total_minor: '900',
    amount_minor: '900',
    cost_minor: '900',
  };
  const kinds = ['account', 'party', 'product', 'employee', 'fixed_asset', 'sale', 'payment', 'return'];
  const all = (operation: string) => kinds.map((kind) => change(`${kind}:${operation}`, told));
  // `accountInUse` answers no, so a deleted account can't survive merely because something still
  // needs it.
  apply([...all('UPDATE'), ...all('DELETE')], book, { accountInUse: () => false });
  // Additional marks on a row are tolerated here, but a changed value or a missing row is not.
  expect(contentOf(book)).toMatchObject(before as object);
});

test('customers of one name stay two, and one that was made here keeps its code', () => {
  // The first customer is known to the server by `uid` and has a code of its own. The second has
  // no `uid` yet, and its code is the id under which the server will tell of it.
  const book = openShellBook({
    customers: [
      { c: 'CUST-1', uid: 'p1', n: 'Ayesha', obm: '1' },
      { c: 'p2', n: 'Bilal', fresh: 1 },
    ],
  });
  const party = (id: string, display_name: string) =>
    change('party:UPDATE', { id, display_name, opening_balance_minor: '25000' });
  // The names of p1 and p3 differ in case and spacing only, and count as the same name. They stay
  // two rows, both marked `nameDup`. The unsent p2 takes over its `uid` but keeps the name Bilal,
  // and p1 keeps the code CUST-1.
  apply([party('p1', 'Ayesha Khan'), party('p2', 'Server'), party('p3', ' ayesha  KHAN')], book);
  expect(book.customers).toMatchObject([
    { c: 'CUST-1', uid: 'p1', n: 'Ayesha Khan', obm: '25000', nameDup: 1 },
    { c: 'p2', uid: 'p2', n: 'Bilal' },
    { c: 'p3', uid: 'p3', obm: '25000', nameDup: 1 },
  ]);
  // Two customers bear the name, so the search by name gives nothing instead of picking one of
  // them. By code or id there is no such doubt.
  expect(pullBook.partyByUniqueName(book.customers, 'Ayesha Khan')).toBeUndefined();
  expect(pullBook.partyById(book.customers, 'CUST-1')?.uid).toBe('p1');
  // With p3 renamed the name is unique again, and the mark must go from the first row. It follows
  // the names held at the moment and isn't kept once set.
  apply([party('p3', 'Another')], book);
  expect(putParty(book.customers, { c: 'p1', n: 'Ayesha Khan' })).toBe(1);
  expect(book.customers[0]).not.toHaveProperty('nameDup');
});

// An equal id makes two rows the same sale even if the numbers differ, and the server's number is
// then taken. An equal number does so only where the held row has no id and isn't an invoice.
// Otherwise the sale gets a row of its own beside the held one.
test.each([
  ['the same sale under its own number', { uid: 's1', no: 'INV-1043' }, 1, 'INV-000001'],
  ['an older sale of that number without an id', { no: 'INV-000001' }, 1, 'INV-000001'],
  ['another sale of that number', { uid: 's9', no: 'INV-000001' }, 2, 'INV-000001'],
  ['an invoice of that number', { no: 'INV-000001', res: 'invoice' as const }, 2, 'INV-000001'],
])('a sale of the server meets %s', (_, held, rows, no) => {
  const invoices = [{ ...held, cust: 'CUST-1', ln: [{ c: 'RICE', q: '2' }] }];
  const book = openShellBook({ invoices });
  apply([change('sale:CREATE', sale())], book);
  // The list is changed in place. Code that holds a reference to the array would otherwise go on
  // reading the old rows.
  expect(book.invoices).toBe(invoices);
  expect(invoices).toHaveLength(rows);
  // The customer and the lines that the device holds survive the merge, because the server's sale
  // says nothing of lines. Only a merged row takes the amount, 1000 minor units shown as 10.
  expect(invoices[0]).toMatchObject({ no, cust: 'CUST-1', ln: [{ c: 'RICE' }], ...(rows === 1 && { amt: 10 }) });
  // A document without a number can't be entered, and the count of changed rows stays at zero.
  expect(putDoc(invoices, { uid: 'without a number' }, 'no')).toBe(0);
});

test('a sale that was sent between two portions of a download comes back as itself', () => {
  const own: SalesInvoice = { no: 'TILL-7', amt: '10' };
  const book = openShellBook({ invoices: [own] });
  // `known` is carried from one portion to the next. Between the two, one held row gets its id and
  // another row is added, neither of which the map has seen.
  const known = new Map();
  apply([change('sale:CREATE', sale())], book, { known });
  own.uid = 's7';
  book.invoices.push({ no: 'TILL-8', uid: 's8' });
  // All three sales bear the number INV-000001, so they can be told apart by id alone. Each must
  // find the row that has its id now, even though the map was filled earlier; a stale map would
  // add a second row.
  apply(
    ['s7', 's8', 's1'].map((id) => change('sale:CREATE', sale({ id }))),
    book,
    { known },
  );
  expect(book.invoices.map(({ uid }) => uid)).toEqual(['s7', 's1', 's8']);
});

/**
 * The quantity starts as the number 0.1. It becomes a string as soon as it is counted anew, so the
 * type in the expectations below also tells whether the stock was touched.
 */
const salt = (more: object = {}) => ({
  c: 'SALT',
  uid: 'i1',
  n: 'Salt',
  s: 0.1 as string | number,
  sy: 'then',
  ...more,
});
const adjustment = (qty_delta: unknown, more: object = {}) => ({
  id: 'a1',
  adjustment_no: 'ADJ-1',
  warehouse_id: 'main',
  items: [{ sku: 'SALT', qty_delta }],
  ...more,
});
const places = [
  { c: 'main', n: 'Shop', def: 1 as const },
  { c: 'godown', n: 'Godown' },
];

// Quantities are added as decimals: 0.1 and 0.2 give exactly 0.3, where floating point would give
// a little more. Taking back undoes what was counted before, so 0.1 less 4 plus 4 is 0.1 again, as
// a string. If the adjustment arrives void at first, nothing is undone and the number stays as it
// was. An unknown warehouse counts, since leaving it out could hide goods.
test.each<[string, unknown[], { s: string | number; till?: string }]>([
  ['is added exactly', [adjustment('0.2')], { s: '0.3' }],
  ['is added once, however often it comes', [adjustment('5'), adjustment('5')], { s: '5.1' }],
  ['may leave less than nothing', [adjustment(-0.3)], { s: '-0.2' }],
  ['comes back when it is taken back', [adjustment('-4'), adjustment('-4', { status: 'void' })], { s: '0.1' }],
  ['that was taken back before never counted', [adjustment('-4', { status: 'void' })], { s: 0.1 }],
  ['elsewhere is not sold here', [adjustment('5', { warehouse_id: 'godown' })], { s: 0.1 }],
  ['in a place that nobody knows yet counts', [adjustment('5', { warehouse_id: 'new' })], { s: '5.1' }],
  ['is counted where this till sells', [adjustment('5')], { s: 0.1, till: 'godown' }],
])('stock that was counted %s', (_, adjustments, { s, till }) => {
  // Undefined, as in all rows but the last, leaves the choice to the warehouse marked `def`, here
  // the main one.
  vi.stubGlobal('ZarlenTill', { location: () => till });
  const book = openShellBook({ warehouses: places, items: [salt()] });
  apply(
    adjustments.map((each) => change('stock_adjustment:CREATE', each as object)),
    book,
  );
  expect(book.items[0]?.s).toBe(s);
  // The document enters its list once in all these cases, also where its goods are not counted for
  // this place.
  expect(book.adjustments).toHaveLength(1);
});

test('an item with an unsent edit gets its stock too, and still waits to be sent', () => {
  const { sy: _, ...unsent } = salt({ fresh: 1 });
  const book = openShellBook({ items: [unsent] });
  // The scaled quantity has four decimals, so 25000 is 2.5 and the stock becomes 2.6. The row must
  // keep `fresh` and get no `sy`, or the unsent edit would pass for a sent one.
  apply([change('stock_movement:CREATE', { id: 'm1', product_id: 'i1', qty_delta_scaled: '25000' })], book);
  expect(book.items).toEqual([{ ...unsent, s: '2.6' }]);
});

test('opening stock that this device sent itself is not added to what it counted', () => {
  const book = openShellBook({ items: [salt({ oso_doc: 'o1' }), salt({ uid: 'i2', c: 'TEA' })] });
  const opening = (id: string) => ({ id, items: ['i1', 'i2'].map((product_id) => ({ product_id, qty: '5' })) });
  // `oso_doc` names the opening document that this device sent. For salt it is o1, whose 5 are in
  // the count already. Tea has no such mark and gets 5 added to 0.1, once, although the document
  // comes twice.
  apply([change('opening_stock:CREATE', opening('o1')), change('opening_stock:CREATE', opening('o1'))], book);
  expect(book.items.map(({ s }) => s)).toEqual([0.1, '5.1']);
});

test('opening stock that came from another device takes the place of what was counted here, less what was sold since', () => {
  // Counted 7.5 at first and 6 now, so 1.5 went out since. The server's 7 less 1.5 is 5.5. The
  // document named on the row is another one than o1, so o1 replaces the first count instead of
  // confirming it.
  const book = openShellBook({ items: [salt({ s: '6', oq: '7.5', oso_doc: 'refused' })] });
  apply([change('opening_stock:CREATE', { id: 'o1', items: [{ product_id: 'i1', qty: '7' }] })], book);
  expect(book.items[0]?.s).toBe('5.5');
});

test('what another till had bought before the first count on this device is taken off its opening stock once', () => {
  const book = openShellBook({ items: [salt({ s: '8', oq: '8', oso_doc: 'o1' })] });
  const opening = (id: string, qty: string) =>
    change('opening_stock:CREATE', { id, items: [{ product_id: 'i1', qty }] });
  // The first document is the device's own and changes nothing. The second is then a correction
  // that is added, 8 less 10, rather than a new first count that would replace the 8. Its
  // repetition has no effect.
  apply([opening('o1', '8'), opening('o2', '-10'), opening('o2', '-10')], book);
  expect(book.items[0]?.s).toBe('-2');
});

test('a new device counts what others sell and buy, and its own sales once', () => {
  const book = openShellBook({ warehouses: places });
  const goods = (qty: string, more = {}) => ({ total_minor: '1', items: [{ product_id: 'i1', qty }], ...more });
  const sold = (id: string, qty: string, more = {}) =>
    change('sale:CREATE', goods(qty, { id, invoice_no: id, warehouse_id: 'main', ...more }));
  const tell = (...changes: SyncChange[]) => {
    apply(changes, book);
    return book.items[0]?.s;
  };
  // For the main shop this is 10 opened, 2.5 sold and 4 bought, thus 11.5. The godown's documents
  // and the sale that arrives void leave the figure alone.
  const first = [
    change('product:CREATE', { id: 'i1', sku: 'SALT' }),
    change('opening_stock:CREATE', goods('10', { id: 'o1' })),
    change('opening_stock:CREATE', goods('30', { id: 'o2', warehouse_id: 'godown' })),
    sold('s1', '2.5'),
    sold('elsewhere', '1', { warehouse_id: 'godown' }),
    sold('taken back before', '1', { status: 'void' }),
    change('purchase:CREATE', goods('4', { id: 'b1', bill_no: '1' })),
  ];
  expect(tell(...first)).toBe('11.5');
  expect(tell(...first)).toBe('11.5');
  // Only the step from valid to void gives the goods back: 11.5 and 2.5 are 14.
  expect(tell(change('sale:UPDATE', goods('2.5', { id: 's1', invoice_no: 's1', status: 'void' })))).toBe('14');

  // The till sold one.
  Object.assign(book.items[0] ?? {}, { s: '13' });
  // The till took its own sale off when it was made, from 14 to 13. When that sale comes back
  // through the feed the stock must stay at 13, while the next one, made elsewhere, takes 3 more.
  expect(tell(sold('own', '1'))).toBe('13');
  expect(tell(sold('s2', '3'))).toBe('10');
  // The device book, which reads the same feed, told the list first.
  Object.assign(book.invoices.at(-1) ?? {}, { st: 'void' });
  // The row says void before this change arrives, and the 3 must still come back. The status in
  // the list alone is thus no proof that the stock has been put right.
  expect(tell(change('sale:UPDATE', goods('3', { id: 's2', invoice_no: 's2', status: 'void' })))).toBe('13');
});

test('the items of a category take its new name along', () => {
  const book = openShellBook({ items: [salt({ g: 'Tea' }), salt({ uid: 'i2', c: 'OIL', g: 'Oils' })] });
  const category = (name: string) => change('category:UPDATE', { id: 'g1', name });
  // Items hold the name of their category, not its id. The first change teaches the book that g1
  // is called Tea, and the second can then find the items under the old name.
  apply([category('Tea'), category('Tea & coffee')], book);
  expect(book.items.map(({ g }) => g)).toEqual(['Tea & coffee', 'Oils']);
  // Unsorted items stand under that name, too.
  const unsorted = openShellBook({ items: [salt({ g: 'General' })] });
  // An item under General may belong to no category at all, and its row can't tell. A renamed
  // category of that name therefore takes no items along.
  apply([category('General'), category('Groceries')], unsorted);
  expect(unsorted.items.map(({ g }) => g)).toEqual(['General']);
});

test('an item is known by its id, and by its code where two devices made it', () => {
  const book = openShellBook({
    items: [salt(), salt({ c: 'TEA', uid: 'mine' }), salt({ c: 'OIL', uid: 'old', arch: 1 })],
  });
  const product = (id: string, sku: string, more = {}) => change('product:CREATE', { id, sku, name: sku, ...more });
  // The category comes last in the page, yet the item that refers to it ends up with its name. A
  // held item ignores `qty_on_hand`, so 0.1 stays and not 9, whereas a new row begins with the 12
  // it is told. An archived row doesn't give its code away to be merged, so OIL stands there
  // twice.
  apply(
    [
      product('i1', 'SALT-1', { category_id: 'g1', qty_on_hand: '9' }),
      product('theirs', 'TEA', { tax_class: 'zero', barcode: '' }),
      product('new', 'OIL', { qty_on_hand: '12' }),
      change('category:CREATE', { id: 'g1', name: 'Spices' }),
    ],
    book,
  );
  expect(book.items).toMatchObject([
    { uid: 'i1', c: 'SALT-1', g: 'Spices', s: 0.1 },
    { uid: 'theirs', c: 'TEA', t: 0, bc: '' },
    { uid: 'old', c: 'OIL', arch: 1 },
    { uid: 'new', c: 'OIL', g: 'General', s: '12', t: 1, so: 'server', arch: 0 },
  ]);
});

test('what this device gave a code by itself makes room for what another one called so', () => {
  // Salt is `fresh` and holds a code that the server uses for Rice. It must step aside to the next
  // free code, and ITM-002 is taken, so it becomes ITM-003.
  const book = openShellBook({
    items: [salt({ c: 'ITM-001', n: 'Salt', fresh: true }), salt({ c: 'ITM-002', n: 'Oil' })],
  });
  const own = { k: 'asset', s: '', fresh: true } as const;
  book.accounts.push({ ...own, c: '1020', n: 'Loan to driver', b: 0 }, { ...own, c: '1040', n: 'Till', b: '5.00' });
  apply(
    [
      change('product:CREATE', { id: 'theirs', sku: 'ITM-001', name: 'Rice' }),
      change('account:CREATE', { id: 'safe', code: '1020', name: 'Safe', type: 'Asset' }),
      change('account:CREATE', { id: 'till', code: '1040', name: 'Till', type: 'Asset' }),
    ],
    book,
  );
  expect(book.items.map(({ c, n }) => `${c} ${n}`)).toEqual(['ITM-003 Salt', 'ITM-002 Oil', 'ITM-001 Rice']);
  // Accounts step aside by tens, from 1020 to 1030 and from 1040 to 1050. The two called Till stay
  // apart in spite of the equal name, so the 5.00 held here isn't merged into the server's
  // account.
  const heads = ['1030 Loan to driver', '1050 Till', '1020 Safe', '1040 Till'];
  expect(book.accounts.slice(-4).map(({ c, n }) => `${c} ${n}`)).toEqual(heads);
});

test('a retired account goes when nothing on this device needs it any more', () => {
  const book = openShellBook();
  const { accounts } = book;
  const count = accounts.length;
  const needed = new Set(['6150']);
  // The set is read at the moment of the call, so the test can release an account later by
  // clearing it.
  const options = { accountInUse: (code: string) => needed.has(code) };
  const account = (code: string, more = {}) => ({ id: `id ${code}`, code, name: code, type: 'Income', ...more });
  apply([change('account:CREATE', account('6150')), change('account:CREATE', account('6160'))], book, options);
  expect(accounts.slice(count)).toMatchObject([{ k: 'revenue', s: '', b: 0 }, { c: '6160' }]);

  const retired = [
    change('account:UPDATE', account('6150', { active: false })),
    change('account:DELETE', null, { entity_id: 'id 6160' }),
  ];
  // The first account is told to be inactive, the second is deleted without content and found by
  // its id. Both count as changed, and repeating the page changes no account.
  expect(apply(retired, book, options)).toMatchObject({ accounts: 2, skipped: 1, cursor: retired[1]?.server_seq });
  expect(apply(retired, book, options)).toMatchObject({ accounts: 0, skipped: 1 });
  // 6150 is still needed and is only archived, while 6160 is gone.
  expect(accounts.slice(count)).toMatchObject([{ c: '6150', arch: 1 }]);
  needed.clear();
  // No change is needed for this: a page without content is enough to drop the archived account
  // once nothing needs it.
  expect(apply([], book, options)).toMatchObject({ accounts: 1 });
  // Deleted here before the feed tells that it was made.
  book.acctTombs = [{ c: '6170', uid: 'id 6170' }];
  // The deletion made here outlives a later message that the account was created. Without
  // `acctTombs` the account would come back.
  apply([change('account:CREATE', account('6170'))], book, options);
  expect(accounts).toHaveLength(count);
  expect(book.accounts).toBe(accounts);
});

test('what the server deleted leaves the lists, with or without its content', () => {
  const book = openShellBook();
  apply([change('sale:CREATE', sale()), change('sale:CREATE', sale({ id: 's2', invoice_no: '2' }))], book);
  // A deletion may come without content, as the entity id is enough to find the row. A sale's
  // creation without content stops the download instead.
  const gone = [change('sale:DELETE', null, { entity_id: 's1' }), change('sale:DELETE', sale({ id: 's2' }))];
  expect(apply(gone, book)).toMatchObject({ invoices: 2, cursor: gone[1]?.server_seq });
  expect(book.invoices).toEqual([]);
});

// Some shown values are worked out. Of 10 ordered, 4 are delivered and 6 invoiced; the greater one
// counts, which leaves 4, and the second line adds 0.1. The challan shows the first line's 2.5 as
// `q` and the sum of all three, 3.75, as `qText`. Sixty months of use are 5 years. Money stands
// both as shown and in minor units, and a missing credit limit stays null beside the 0.00 that is
// shown.
test.each<[string, keyof ShellBook, object, object]>([
  ['party', 'suppliers', { party_type: 'supplier', credit_limit_minor: null }, { lim: '0.00', clm: null, p: '—' }],
  [
    'party',
    'customers',
    { erased_at: '2026-01-01', credit_limit_minor: '5000' },
    { lim: '50.00', clm: '5000', arch: 1 },
  ],
  ['bank_account', 'banks', { institution: 'HBL', account_code: '1011' }, { t: 'Bank', x: '1011' }],
  ['warehouse', 'warehouses', { is_default: true, active: false }, { def: 1, arch: 1 }],
  ['fiscal_period', 'periods', { start_date: '2026-01-01', status: 'closed' }, { from: '2026-01-01', st: 'closed' }],
  [
    'employee',
    'employees',
    { employee_no: 'E1', base_salary_minor: '100000' },
    { b: 1000, al: 0, alm: '0', d: 'Staff' },
  ],
  [
    'attendance',
    'attendance',
    { employee_id: 'e', work_date: '2026-03-01', overtime_minutes: 30 },
    { c: 'e|2026-03-01', ot: 30 },
  ],
  [
    'customer_order',
    'salesOrders',
    { order_no: 'SO-1', items: [{ ordered_qty: '10', delivered_qty: 4, invoiced_qty: '6' }, { ordered_qty: 0.1 }] },
    { left: 4.1, lines: 2, st: 'pending' },
  ],
  [
    'customer_order',
    'purchaseOrders',
    { order_no: 'PO-1', kind: 'purchase_order', cancelled_at: 'now' },
    { st: 'cancelled' },
  ],
  [
    'delivery_challan',
    'gdns',
    {
      challan_no: 'DC-1',
      cost_minor: '900',
      sale_id: 's1',
      items: [{ product_name: 'Rice', qty: '2.5' }, { qty: '1' }, { qty: '0.25' }],
    },
    { item: 'Rice +2 more', q: '2.5', qText: '3.75', val: 9, valm: '900', paper: true },
  ],
  [
    'fixed_asset',
    'assets',
    { asset_code: 'A', cost_minor: '900', useful_life_months: 60, status: 'disposed' },
    { life: 5, acc: 0, costm: '900', arch: 1 },
  ],
  [
    'credit_note',
    'creditNotes',
    { credit_no: 'C', original_minor: '9', balance_minor: '4', status: 'void' },
    { bal: 0.04, arch: 1 },
  ],
  [
    'bill',
    'bills',
    { bill_number: 'B-1', amount_total_minor: '500', party_id: 'p' },
    { res: 'bill', amt: 5, sup: 'p' },
  ],
  [
    'payment',
    'payments',
    { payment_no: 'P', amount_minor: '5', direction: 'OUT', party_id: 'p', payment_date: 'day' },
    { dir: -1, sup: 'p', dt: 'day' },
  ],
  ['expense', 'journal', { amount_minor: '500', notes: 'Tea' }, { nar: 'Tea', dr: 5, cr: 5 }],
])('a %s enters %s', (kind, list, told, shown) => {
  const book = openShellBook();
  // Some lists aren't empty in a new book, so only the rows after the earlier ones are compared.
  const before = book[list]?.length ?? 0;
  // Creating the same record twice must leave one row, which the comparison with a list of one
  // proves.
  for (const _ of [1, 2]) apply([change(`${kind}:CREATE`, { id: 'x', name: 'Name', ...told })], book);
  expect(book[list]?.slice(before)).toEqual([expect.objectContaining({ uid: 'x', sy: expect.any(String), ...shown })]);
});
