// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { posMoney } from '../../../public/services/till/shell-pos-money.ts';
import { emptyCounter } from '../../../public/shared/counter-state.ts';
import { type SyncStatus, send } from '../../../public/shared/events.ts';
import { putOff } from '../../../public/shared/put-off.ts';
import type { Party, ReviewedTaxRate } from '../../../public/shared/shell-records.ts';
import { openCounter, rule } from './counter.ts';

afterEach(() => vi.unstubAllGlobals());

/**
 * Parts of a million: 170,000 is 17 %, as 2.00 taxed by this rule gives 0.34.
 */
const STD = 170_000;
const three = [{}, {}, {}];

// By the device's own rate the discount is split over the lines, leaving 0.67, 0.66 and 0.67; 17 %
// of each rounds to 0.11, so the tax is 0.33. By one rule the tax is taken from the whole 2.00,
// which gives 0.34 and leaves the lines without discount. With tax in the price the customer pays
// 2.00, of which 2.00 × 17 / 117 = 0.29 is tax; 1.71 remains, and 2.71 before the discount.
test.each<[string, ReviewedTaxRate[], object, string[]]>([
  [
    'by the device’s own rate',
    [],
    { sub: '3.00', taxable: '2.00', tax: '0.33', total: '2.33' },
    ['0.33', '0.34', '0.33'],
  ],
  [
    'by one rule',
    [rule('STD', STD)],
    { sub: '3.00', taxable: '2.00', tax: '0.34', total: '2.34' },
    ['0.00', '0.00', '0.00'],
  ],
  [
    'with tax in the price',
    [rule('STD', STD, 'inclusive')],
    { sub: '2.71', taxable: '1.71', tax: '0.29', total: '2.00' },
    [],
  ],
])('three things at 1.00 less 1.00, taxed %s', (_case, rules, totals, discounts) => {
  const till = openCounter(three, rules);
  const quote = till.calc(
    till.D.items.map(({ c }) => ({ c, q: '1' })),
    '1.00',
  );
  expect(quote).toMatchObject({ ...totals, disc: '1.00', round: '0.00' });
  expect(quote.calculationVersion).toBe(rules.length > 0 ? 2 : undefined);
  // The row for tax in the price has no expected discounts, so its lines are not compared.
  if (discounts.length > 0) expect(quote.lines.map((line) => till.majorOf(line.discountMinor))).toEqual(discounts);
});

test('a bill is priced exactly or not at all', () => {
  // The codes follow the order: I0 is taxed, I1 has the rate 0, and I2 has a price that is no
  // number.
  const goods = [{ p: '33.33' }, { t: 0 as const, p: '10' }, { p: 'ten' }];
  const till = openCounter(goods, [rule('STD', STD), rule('ZERO', 0)]);
  const lines = [
    { c: 'I0', q: '1.5' },
    { c: 'I1', q: '1' },
  ];
  // 33.33 × 1.5 is 49.995 and rounds to 50.00; with the 10.00 of I1 that makes 60.00. Tax falls on
  // the 50.00 alone, 8.50 at 17 %.
  expect(till.calc(lines)).toMatchObject({
    sub: '60.00',
    tax: '8.50',
    lines: [{ subtotal: '50.00' }, { taxMinor: 0n }],
  });
  expect(() => till.calc([{ c: 'I2', q: '1' }])).toThrow('A POS line has an invalid price or tax rate');
  expect(() => till.calc(lines, '1.005')).toThrow('The bill discount PKR has 2 decimal places');

  // I1 needs a rule for the rate 0. Without one the whole bill is refused rather than priced with
  // a guess.
  till.S.taxReviewedRates = [rule('STD', STD)];
  expect(() => till.calc(lines)).toThrow('unique reviewed ZERO tax rule');
  // With this policy no ZERO rule is asked for: STD applies to both goods, and 17 % of 60.00 is
  // 10.20.
  till.S.taxLocationPolicy = [
    { effective_from: '2026-01-01', registration_status: 'not_registered', country_code: 'PK' },
  ];
  expect(till.calc(lines).tax).toBe('10.20');
  // Two rules with the same code are as bad as none, since nothing says which of them holds.
  till.S.taxReviewedRates = [rule('STD', STD), rule('STD', 0)];
  expect(() => till.calc(lines)).toThrow('unique reviewed STD tax rule');
  vi.stubGlobal('ZarlenV6OfflineEngine', undefined);
  expect(() => till.calc(lines)).toThrow('Canonical sale calculator is unavailable');
  // An empty bill has a total even though the calculator was taken away just above.
  expect(till.calc([])).toMatchObject({ totalMinor: 0n, lines: [] });
});

test('what people hand over, and what they get back', () => {
  const money = { currencyExponent: () => 2, format: (minor: unknown) => String(minor) };
  const offered = (total: bigint) => posMoney.tenders(total, money, 'PKR');
  // Amounts are in hundredths: for 1,234.50 the offer is the exact sum, then 1,500, 2,000 and
  // 5,000.
  expect(offered(123_450n)).toEqual(['123450', '150000', '200000', '500000']);
  // A sum that is already round isn't offered twice, so 1,000 is followed directly by 5,000.
  expect(offered(100_000n)).toEqual(['100000', '500000']);
  expect(offered(0n)).toEqual([]);
  expect(posMoney.tenders(1234n, money, 'GBP')).toEqual(['1234', '1500', '2000', '5000']);
  // The steps go with the currency and its decimals: 1234 is 12.34 in GBP and leads to 15, 20 and
  // 50, whereas in JPY it is 1,234 whole yen and leads to 1,500, 2,000 and 5,000.
  expect(posMoney.tenders(1234n, { ...money, currencyExponent: () => 0 }, 'JPY')).toEqual([
    '1234',
    '1500',
    '2000',
    '5000',
  ]);

  const till = openCounter([{ p: '1234.50', t: 0 }]);
  till.tap('[data-add]');
  const change = (typed: string) => {
    till.type('#posTender', typed);
    return till.$('#posChange')?.textContent;
  };
  // 1,500 less 1,234.50 gives 265.50 back, with the comma accepted. An amount with three decimals
  // counts as nothing handed over, just like an empty field, so the whole bill is still short.
  expect([change('1,500'), change('1500.005'), change('')]).toEqual([
    '265.50',
    'short by 1,234.50',
    'short by 1,234.50',
  ]);
  till.tap('[data-tender="1500.00"]');
  expect(till.$<HTMLInputElement>('#posTender')?.value).toBe('1500.00');
});

// The meter is the share of the limit in use after the bill, rounded up and held at 100: 905,000
// of 1,000,000 shows 91. A negative balance is an advance of the customer. Without a limit a bill
// may use up the 50,000 exactly, but one unit more is refused.
test.each([
  ['within the limit', 600_000, '1000000', 300_000n, { available: 400_000n, after: 900_000n, meter: 90 }, null, null],
  ['rounded up', 600_000, '1000000', 305_000n, { meter: 91 }, null, null],
  ['over the limit', 600_000, '1000000', 500_000n, { over: true, meter: 100 }, /over the credit limit/, null],
  ['without a limit, out of an advance', -50_000, null, 50_000n, { over: false, meter: 0 }, null, null],
  ['without a limit', -50_000, null, 50_001n, { over: true }, /no credit limit/, /no credit limit/],
])('a bill on account %s', (_case, balance, clm, total, state, forCashier, forOwner) => {
  const customer = { c: 'CUST-001', n: 'Ahmed', uid: 'ahmed', clm };
  const credit = posMoney.credit(customer, total, { partyBalance: () => balance });
  expect(credit).toMatchObject(state);
  // The cashier comes first, then the owner. Over a limit only the cashier is refused; with no
  // limit at all both are.
  const refusals = [true, false].map((isCashier) => posMoney.refusal(credit, isCashier) ?? '');
  expect(refusals).toEqual([forCashier, forOwner].map((text) => (text ? expect.stringMatching(text) : '')));
});

test('the bill takes what the stock has', () => {
  const till = openCounter([{ s: '0.5' }, { s: '-1' }, { s: 5 }, { s: 'many' }]);
  till.addLine('I0');
  // The first tap already took all there is, half a unit instead of a whole one, and the second
  // adds nothing.
  till.addLine('I0');
  expect([till.bill(), till.said()]).toEqual([['I0 0.5'], 'Only 0.5 in stock']);
  // Goods with a stock below zero get no line and no new message: the old one still stands, and I1
  // is absent from the bill further down.
  till.addLine('I1');
  expect(till.said()).toBe('Only 0.5 in stock');
  till.addLine('I3');
  expect(till.said()).toBe('Stock quantity is unavailable');

  for (let times = 0; times < 5; times += 1) till.addLine('I2');
  // Five are on the bill when the stock falls to 3. Asking for one more then brings the line down
  // to 3 instead of up to 6.
  till.setStock('I2', '3');
  till.chgLine('I2', 1);
  expect([till.bill(), till.said()]).toEqual([['I0 0.5', 'I2 3'], 'Only 3 in stock']);
  till.setStock('I2', '0');
  till.chgLine('I2', 1);
  expect(till.said()).toBe('Stock quantity is unavailable');
  // Taking off works even with a stock of 0. I2 goes from 3 to 2, and the line of I0 disappears,
  // as 0.5 less 1 leaves nothing.
  till.chgLine('I2', -1);
  till.chgLine('I0', -1);
  expect(till.bill()).toEqual(['I2 2']);
});

test.each(['exclusive', 'inclusive'] as const)(
  'a discount never exceeds the bill, and what can’t be priced still comes off it: tax %s',
  (mode) => {
    const till = openCounter([{}], [rule('STD', STD, mode)]);
    for (let times = 0; times < 3; times += 1) till.addLine('I0');
    till.type('#posDisc', '2.9');
    expect(till.COUNTER_STATE.disc).toBe('2.9');
    till.type('#posDisc', '2.50');
    // Three things at 1.00 allow at most 3.00. The refused 3.01 stays in the field, marked as
    // invalid, even when the page is drawn again, while the counter goes on with the last good
    // value, 2.50.
    till.type('#posDisc', '3.01');
    expect(till.$('#posDisc')?.getAttribute('aria-invalid')).toBe('true');
    expect(till.COUNTER_STATE.disc).toBe('2.50');
    till.posAll();
    expect(till.$<HTMLInputElement>('#posDisc')?.value).toBe('3.01');
    // With one thing less the bill would be 2.00 and the discount of 2.50 would exceed it, so the
    // quantity stays at 3.
    till.chgLine('I0', -1);
    expect([till.bill(), till.said()]).toEqual([['I0 3'], 'Reduce the bill discount before reducing item quantities.']);

    // From here no rule fits the goods and the bill can't be priced. Adding is refused, the total
    // is a dash and the sale can't be completed.
    till.S.taxReviewedRates = [rule('ZERO', 0)];
    till.chgLine('I0', 1);
    expect(till.said()).toMatch(
      /^Bill was not changed: Synchronize a unique reviewed STD.*Settings → Accounting & Taxes/,
    );
    till.posAll();
    expect(till.$('#posTotal')?.textContent).toBe('—');
    expect(till.$('#posPayWarn')?.textContent).toContain('Synchronize a unique reviewed STD');
    expect(till.$<HTMLButtonElement>('#posComplete')?.disabled).toBe(true);
    // Taking one off is allowed now, though the same step was refused above for the discount.
    // Otherwise nobody could get rid of goods that block the bill.
    till.chgLine('I0', -1);
    expect(till.bill()).toEqual(['I0 2']);
  },
);

test('goods are drawn when the typing pauses, and at once for whoever goes on to them', async () => {
  const till = openCounter([{ n: 'Rice' }, { n: 'Tea' }, { n: 'Teapot' }]);
  till.posAll();
  const search = till.$<HTMLInputElement>('#posQ');
  const shown = () => till.$$('#posGrid b').map(({ textContent }) => textContent);
  const type = async (text: string) => {
    // Each letter sets the longer text, sends its own event and lets 20 ms pass, as quick typing
    // does.
    for (let end = 1; end <= text.length; end += 1) {
      if (search) search.value = text.slice(0, end);
      search?.dispatchEvent(new Event('input', { bubbles: true }));
      await till.platform.advance(20);
    }
  };
  await type('teapot');
  // Six letters took 120 ms and still nothing is drawn, so each letter starts the pause again. The
  // 20 ms after the last one and the 80 below make the 100 ms after which the goods appear.
  expect(shown()).toEqual(['Rice', 'Tea', 'Teapot']);
  await till.platform.advance(80);
  expect(shown()).toEqual(['Teapot']);
  await type('rice');
  // The arrow key leads on to the goods, so they must be up to date without the pause; no time is
  // advanced here.
  search?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }));
  expect(shown()).toEqual(['Rice']);
});

// An Arabic keyboard has other characters for kaf and yeh than an Urdu one, though they look much
// alike, and many people leave out accents. Both spellings have to count as equal in the search,
// and the words may stand in the middle of the name.
test.each([
  ['كي پتي', 'چائے کی پتی'],
  ['nestle', 'Nestlé'],
])('who types "%s" at the till finds %s', async (typed, name) => {
  const till = openCounter([{ n: 'چائے کی پتی' }, { n: 'Nestlé' }, { n: 'Rice' }]);
  till.posAll();
  const search = till.$<HTMLInputElement>('#posQ');
  if (search) search.value = typed;
  search?.dispatchEvent(new Event('input', { bubbles: true }));
  await till.platform.advance(100);
  expect(till.$$('#posGrid b').map(({ textContent }) => textContent)).toEqual([name]);
});

test.each([
  ['a phone', true, ['Rice', 'Tea']],
  ['a wider screen', false, ['Rice', 'Tea', 'Salt', 'Sack']],
])('the first goods at the till of %s stay in their places when the others are read', (_, matches, first) => {
  vi.stubGlobal('matchMedia', () => ({ matches }));
  const till = openCounter([{ n: 'Rice' }, { n: 'Sack', p: '0' }, { n: 'Tea' }, { n: 'Salt', g: 'Spices' }]);
  const { items } = till.D;
  // The first three goods can be had ahead of the list, Salt only with the rest of it.
  putOff(till.D, 'items', () => items, { ahead: items.slice(0, 3), parts: [{ name: 'salt', rows: items.slice(3) }] });
  const shown = (selector: string) => till.$$(selector).map(({ textContent }) => textContent);
  till.posAll();
  // A phone draws from the goods ahead and leaves out Sack: with a price of 0 it comes last, and
  // Salt would later push it from its place. A wider screen shows everything at once.
  expect(shown('#posGrid b')).toEqual(first);
  expect(shown('#posCats button')).toHaveLength(matches ? 2 : 3);
  // Reading the property makes the full list, so the next drawing has all four goods and the group
  // of Salt too.
  expect(till.D.items).toHaveLength(4);
  till.posAll();
  expect(shown('#posGrid b')).toEqual(['Rice', 'Tea', 'Salt', 'Sack']);
  expect(shown('#posCats button')).toHaveLength(3);
});

test('the goods on a bill stay the same when a download gives them other codes', () => {
  const till = openCounter([{ c: 'ITM-001', n: 'Salt' }]);
  const [salt] = till.D.items;
  till.COUNTER_STATE.cart = [{ c: 'ITM-001', q: '2' }];
  till.holdBill();
  till.COUNTER_STATE.cart = [{ c: 'ITM-001', q: '1' }];
  // A bill refers to goods by code alone. The change has to run inside `keepBillItems`, which
  // carries the lines over to the new code; otherwise ITM-001 would now sell Rice, both on the
  // open bill and on the held one.
  till.keepBillItems(() => {
    Object.assign(salt ?? {}, { c: 'ITM-002' });
    till.D.items.push({ c: 'ITM-001', n: 'Rice' });
  });
  expect([till.bill(), till.COUNTER_STATE.held[0]?.cart]).toEqual([['ITM-002 1'], [{ c: 'ITM-002', q: '2' }]]);
});

test('no customer of a business that goes stays at the till', () => {
  const shell = openCounter([{}]);
  const { D, COUNTER_STATE } = shell;
  D.customers.push({ c: 'C-1', n: 'Ahmed' } as Party);
  COUNTER_STATE.cmode = 'credit';
  shell.posPay();
  const offered = () => shell.$$('#posCust option').map(({ textContent }) => textContent);
  expect(offered()).toContain('Ahmed (C-1)');
  D.customers.length = 0;
  Object.assign(COUNTER_STATE, emptyCounter());
  // Clearing the list and the counter leaves the options already drawn in the page. `emptyPages`
  // has to take those away as well.
  shell.emptyPages();
  expect(offered()).not.toContain('Ahmed (C-1)');
});

test('bills are held and come back, the last one first', () => {
  const till = openCounter([{}, {}]);
  till.D.customers = [{ c: 'CUST-002', n: 'Bilal' }];
  till.recallBill();
  expect(till.said()).toBe('No held bills');
  till.addLine('I0');
  till.holdBill();
  till.addLine('I1');
  till.tap('[data-cmode="credit"]');
  expect(till.$('[data-cmode][aria-pressed="true"]')?.dataset.cmode).toBe('credit');
  till.tap('[data-pay="account"]');
  // The bill is held with a customer, payment on account and 50 handed over. All but the money
  // comes back below: the tender starts at 0 again.
  Object.assign(till.COUNTER_STATE, { cust: 'CUST-002', tender: '50' });
  till.tap('#posHold2');
  expect([till.said(), till.$('#posHoldN')?.textContent, till.bill()]).toEqual(['Bill held · 2 on hold', '2', []]);

  till.tap('[data-cmode="walkin"]');
  expect(till.COUNTER_STATE.pay).toBe('cash');
  till.recallBill();
  expect(till.COUNTER_STATE).toMatchObject({ cmode: 'credit', cust: 'CUST-002', pay: 'account', tender: 0 });
  // A bill is on the counter now, so another recall is refused and I1 stays; replacing it would
  // lose it.
  till.recallBill();
  expect([till.said(), till.bill()]).toEqual(['Hold or clear the current bill before recalling another.', ['I1 1']]);
});

/**
 * The unfinished sale is looked for under this id, in the device book and in the queue of unsent
 * records.
 */
const SALE = '00000000-0000-7000-8000-000000000001';
test.each([
  ['the book has it', { inBook: { 1: 1 } }, 'The last sale was saved', []],
  ['it waits in the queue of a browser that keeps no book', { unsent: [{ entity_id: SALE }] }, 'was saved', []],
  ['there is none', { unsent: [{ entity_id: 'another' }] }, 'nothing was sold', ['I0 2']],
])(
  'the page ended while it stored a sale: %s',
  async (_, { inBook, unsent }: { inBook?: object; unsent?: object[] }, told, bill) => {
    const kept = { cart: [{ c: 'I0', q: '2' }], disc: 0, cmode: 'walkin', cust: null, pay: 'cash', bank: '' };
    const drafts = {
      // One function serves two kinds of data: under `unsent-records` it gives the queue, under
      // other ids the kept bill, which was open when the page ended and carries the id of its
      // sale.
      loadCommandState: async (id: string) =>
        id === 'unsent-records' ? unsent : [{ ...kept, wasOpen: true, saleId: SALE }],
      saveCommandState: vi.fn(async () => {}),
      discardCommandState: vi.fn(async () => {}),
    };
    vi.stubGlobal('ZarlenCommandDrafts', drafts);
    vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: { tenantId: 'shop' }, raw: () => ({ get: () => inBook }) });
    // The browser counts as one that keeps no book in just those cases that have a queue. The
    // first case must find the sale in the book itself.
    const till = openCounter([{}], [], [() => ({ bookSessionOnly: () => unsent !== undefined })]);
    send(till.platform.page, 'zarlen:book-ready');
    await vi.waitFor(() => expect(till.said()).toContain(told));
    expect(till.bill()).toEqual(bill);
    // The next visit doesn't hear of this sale again.
    const settled = bill.length > 0 ? drafts.saveCommandState : drafts.discardCommandState;
    await till.platform.advance(1_000);
    await vi.waitFor(() => expect(settled).toHaveBeenCalledOnce());
    expect(JSON.stringify(settled.mock.calls)).not.toContain(SALE);
  },
);

test('a bill that came back goes again once the server’s copy of its sale is there, unless it has changed', async () => {
  const kept = { cart: [{ c: 'I0', q: '2' }], disc: 0, cmode: 'walkin', cust: null, pay: 'cash', bank: '' };
  const drafts = {
    loadCommandState: async () => [{ ...kept, wasOpen: true, saleId: SALE }],
    saveCommandState: async () => {},
    discardCommandState: async () => {},
  };
  vi.stubGlobal('ZarlenCommandDrafts', drafts);
  // What the book answers when asked for the sale. It changes while the counter is open, as when a
  // download brings in the server's copy.
  let inBook: object | undefined;
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: { tenantId: 'shop' }, raw: () => ({ get: () => inBook }) });
  // The first round leaves the restored bill as it was, and the second adds one more I0 to it.
  for (const [added, left] of [
    [[], []],
    [['I0'], ['I0 3']],
  ]) {
    inBook = undefined;
    const till = openCounter([{}]);
    send(till.platform.page, 'zarlen:book-ready');
    await vi.waitFor(() => expect(till.bill()).toEqual(['I0 2']));
    for (const code of added ?? []) till.addLine(code);
    // A sync that didn't bring the sale changes nothing. Only the next one, with the sale in the
    // book, clears the bill.
    send(till.platform.page, 'zarlen:sync:complete', {} as SyncStatus);
    expect(till.said()).toContain('nothing was sold');
    inBook = { 1: 1 };
    send(till.platform.page, 'zarlen:sync:complete', {} as SyncStatus);
    // Both rounds hear that the sale was saved, but the changed bill stays with its 3: someone has
    // worked on it since, and it may be for the next customer.
    expect([till.bill(), till.said()]).toEqual([left, expect.stringContaining('The last sale was saved')]);
  }
});

test('a bill that lay on the counter when the page or the session ended lies there again', async () => {
  // `kept` plays the storage that outlives the page. It is the only link between the two counters
  // below.
  let kept: unknown = [];
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => kept,
    saveCommandState: async (_: string, bills: unknown) => {
      // Storing a clone keeps later changes of the bill in memory from reaching what was saved.
      kept = structuredClone(bills);
    },
  });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: { tenantId: 'shop' }, raw: () => ({ get: () => undefined }) });
  const before = openCounter([{}, {}]);
  send(before.platform.page, 'zarlen:book-ready');
  before.tap('[data-add="I0"]');
  before.holdBill();
  before.tap('[data-add="I1"]');
  // Saving follows the change with a delay, so time has to pass before both bills, the held and
  // the open one, are stored.
  await before.platform.advance(1_000);
  await vi.waitFor(() => expect(kept).toHaveLength(2));

  const after = openCounter([{}, {}]);
  send(after.platform.page, 'zarlen:book-ready');
  // Each bill returns to its own place: I1 to the counter, I0 to those on hold.
  await vi.waitFor(() => expect(after.bill()).toEqual(['I1 1']));
  expect(after.$('#posHoldN')?.textContent).toBe('1');
});

test('a kept bill has the same goods and customer when others have their codes by now', async () => {
  let kept: unknown = [];
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => kept,
    saveCommandState: async (_: string, bills: unknown) => {
      kept = structuredClone(bills);
    },
  });
  const before = openCounter([{ uid: 'salt' }]);
  before.D.customers = [{ c: 'CUST-001', n: 'Ali', uid: 'ali' }];
  send(before.platform.page, 'zarlen:book-ready');
  before.tap('[data-add="I0"]');
  before.COUNTER_STATE.cust = 'CUST-001';
  before.holdBill();
  await before.platform.advance(1_000);
  await vi.waitFor(() => expect(kept).toHaveLength(1));

  // A browser that stores no book begins with an empty one.
  const after = openCounter([{ uid: 'rice' }]);
  // In the second browser I0 is rice and CUST-001 is Noor. Going by the codes alone, the held bill
  // would sell the wrong goods to the wrong customer.
  after.D.customers = [{ c: 'CUST-001', n: 'Noor', uid: 'noor' }];
  send(after.platform.page, 'zarlen:book-ready');
  await vi.waitFor(() => expect(after.COUNTER_STATE.held).toHaveLength(1));
  // Salt and Ali arrive under other codes but with their old uids, and the held bill moves to
  // these codes by the uid.
  after.keepBillItems(() => {
    after.D.items.push({ c: 'I7', n: 'Salt', uid: 'salt' });
    after.D.customers.push({ c: 'ali', n: 'Ali', uid: 'ali' });
  });
  expect(after.COUNTER_STATE.held).toMatchObject([{ cart: [{ c: 'I7', q: '1' }], cust: 'ali' }]);
});

test('changes of the bill are undone until the sale is posted', () => {
  const till = openCounter([{}, {}]);
  till.addLine('I0');
  till.addLine('I1');
  till.type('#posDisc', '1');
  const [undo, redo] = ['#p-pos [data-undo="undo"]', '#p-pos [data-undo="redo"]'] as const;
  // The discount was typed last, yet the step on offer is still the adding of the second item.
  expect(till.$(undo)?.title).toBe('Undo: Add Item 1');
  const his = { cmode: 'credit', cust: 'CUST-001', pay: 'account' } as const;
  Object.assign(till.COUNTER_STATE, his);
  till.tap('#posClear');
  // Nobody buys on the account of the last customer.
  expect(till.COUNTER_STATE).toMatchObject({ cmode: 'walkin', cust: null, pay: 'cash' });
  till.tap(undo);
  // Undoing the clearing brings back the discount and, checked next, the customer and the way to
  // pay, not just the lines.
  expect([till.bill(), till.COUNTER_STATE.disc, till.said()]).toEqual([['I0 1', 'I1 1'], '1', 'Undone: Clear bill']);
  expect(till.COUNTER_STATE).toMatchObject(his);
  till.tap(undo);
  expect(till.bill()).toEqual(['I0 1']);
  till.tap(redo);
  expect(till.bill()).toEqual(['I0 1', 'I1 1']);

  // While a sale is under review its bill must stay as it is, so undo only shows a message and
  // both lines remain.
  till.COUNTER_STATE.saleReview = { no: 'INV-1', id: 'sale' };
  till.tap(undo);
  expect([till.said(), till.bill().length]).toEqual(['Finish or cancel the sale being completed first.', 2]);
  till.COUNTER_STATE.saleReview = null;
  // Holding the bill ends its history; undoing past this point would bring back lines that also
  // lie on hold.
  till.holdBill();
  expect(till.$(undo)?.getAttribute('aria-disabled')).toBe('true');
});

test('a sale lowers the stock unless something else has changed it', () => {
  const till = openCounter([{ s: '5' }, { s: 2 }, { s: 'many' }, { s: '9' }]);
  // The snapshot is taken before the sale for 3 of each item. The stock of I3 changes from 9 to 20
  // between snapshot and posting.
  const sold = till.counterStockSnapshot(till.D.items.map(({ c }) => ({ c, q: '3' })));
  till.setStock('I3', '20');
  till.applyCounterStockSnapshot(sold);
  // 5 becomes 2, and 2 falls to -1, as this step doesn't stop at zero. A stock that is no number
  // stays as it is, and I3 keeps the 20, since taking the sale off again could count it twice.
  expect(till.D.items.map(({ s }) => s)).toEqual(['2', '-1', 'many', '20']);
});
