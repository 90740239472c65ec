// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installDispatchForm } from '../../../public/modules/offline-app/forms/dispatch-form.ts';
import { installEntryDraft } from '../../../public/modules/offline-app/forms/entry-draft.ts';
import { installItemForm } from '../../../public/modules/offline-app/forms/item-forms.ts';
import { installPartyForms } from '../../../public/modules/offline-app/forms/party-forms.ts';
import { installReceiveStock } from '../../../public/modules/offline-app/forms/receive-stock.ts';
import { installReturnForm } from '../../../public/modules/offline-app/forms/return-form.ts';
import { installWayBack } from '../../../public/modules/offline-app/forms/way-back.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import type { AuthorityResult } from '../../../public/shared/authority-result.ts';
import type { PurchaseDraft } from '../../../public/shared/document-posting.ts';
import { send } from '../../../public/shared/events.ts';
import { closeForms, openForms, uid } from './forms.ts';

afterEach(closeForms);

type Body = Readonly<Record<string, unknown>>;
/**
 * An answer is computed from the posted body, because it has to repeat the id that the form chose.
 */
type Answering = (body: Body) => object;

/**
 * Opens the dispatch, return and purchase forms on a small book whose records differ in what the
 * forms check. `post` and `buy` have no answer of their own and give undefined, so a test must set
 * one before it saves an entry that gets that far.
 */
function open(isPurchasing = true) {
  const post = vi.fn<(path: string, body: object) => Promise<object>>();
  const buy = vi.fn<(bill: PurchaseDraft) => Promise<AuthorityResult>>();
  const forms = openForms([installDispatchForm, installReturnForm, installReceiveStock], {
    writeThroughPurchase: buy,
    tillLocation: () => null,
    refreshCounterStock: async () => 0,
    pullNow: async () => 0,
    // 170,000 parts per million are 17%, the rate that `rateFor` and `serverStdRate` give below,
    // so the tax sources agree.
    taxOf: () => ({ code: 'STD', ppm: 170_000, mode: 'exclusive' }),
    rateFor: () => 17,
    serverStdRate: () => 17,
    moduleIsEnabled: () => isPurchasing,
    moduleGateText: () => 'Purchasing is off',
  });
  const get = vi.fn(async (_path: string): Promise<unknown> => ({}));
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => false, post, get });
  const { shell } = forms;
  const { D } = shell;
  shell.S.taxReviewedRates = [];
  // Rice can be dispatched: five in stock at a cost of 390.00. Salt lacks the `uid` and `sy` that
  // the others carry, and the stock of oil is no number, so each of these two is refused for a
  // reason of its own.
  D.items = [
    { c: 'RICE', n: 'Rice', s: '5', k: '390.00', uid: 'rice', sy: '1' },
    { c: 'SALT', n: 'Salt', s: '9' },
    { c: 'OIL', n: 'Oil', uid: 'oil', sy: '1', s: 'many' },
  ];
  D.customers = [{ c: 'CUST-001', n: 'Bilal', uid: 'bilal', sy: '1' }];
  D.suppliers = [{ c: 'SUPP-001', n: 'Ravi', uid: 'ravi', sy: '1' }];
  // The same rice stands on it twice.
  const ln = [1.25, '0.75'].map((q) => ({ c: 'RICE', q, r: '450' }));
  // One quantity is a number and the other a text. Together they make 1.25 + 0.75 = 2, the most
  // that can come back from this sale.
  D.invoices = [{ no: 'INV-7', uid: 'sale', sy: '1', party: 'Bilal', ln }];
  return {
    ...forms,
    post,
    get,
    buy,
    // Queues one reply per post, used up in the order given. An error rejects the post, a function
    // answers it from its body. Once the queue is empty a further post gets undefined, so an
    // unexpected second request doesn't pass for a success.
    answer: (...answers: readonly (Answering | Error)[]) => {
      for (const one of answers) {
        post.mockImplementationOnce(async (_, body) => {
          if (one instanceof Error) throw one;
          return one(body as Body);
        });
      }
    },
    // Looked up at each call, so that a button drawn anew is read and not an earlier one.
    button: () => shell.$<HTMLButtonElement>('#formSave'),
  };
}

const goods = { item: 'RICE', quantity: '2', reason: 'Samples' };
/**
 * The cost is 2 × 390.00 = 780.00, which fits `goods`. What is passed in `more` comes last and
 * therefore can replace even the id that was repeated from the body.
 */
const dispatched =
  (more: object = {}): Answering =>
  ({ id }) => ({ id, challan_no: 'DC-1', cost: '780.00', currency: 'PKR', replayed: false, ...more });
/**
 * `fetch` rejects with a TypeError when the network fails. The sender then can't know whether the
 * server has posted the dispatch, unlike with an ApiError, which is an answer.
 */
const lost = new TypeError('Failed to fetch');

// Each row spoils one field of a dispatch that is otherwise valid. 5.0001 exceeds the stock of 5
// by the smallest step of four decimals, and the reason of a single space shows that blanks don't
// count as text.
test.for([
  [{ item: 'SALT' }, 'Dispatch was not posted: Salt has not reached the server yet'],
  [{ item: 'OIL' }, 'Dispatch was not posted: stock quantity is unavailable'],
  [{ quantity: '5.0001' }, 'Only 5 of Rice in stock'],
  [{ quantity: '' }, 'Quantity: enter a quantity'],
  [{ reason: ' ' }, 'Enter the reason these goods are leaving'],
] as const)('a dispatch with %j isn’t sent: %s', async ([typed, message]) => {
  const { shell, write, save, said, post } = open();
  shell.openForm('gdn');
  write({ ...goods, ...typed });
  await save();
  expect([said(), post.mock.calls]).toEqual([message, []]);
});

test('a dispatch is posted, listed, and taken from stock', async () => {
  const { shell, write, save, said, post, answer, isOpen, go } = open();
  answer(dispatched());
  shell.openForm('gdn');
  write({ ...goods, customer: 'CUST-001', vehicle: 'LEA 1' });
  await save();
  expect([said(), isOpen(), go.mock.lastCall]).toEqual(['DC-1 · 2 × Rice dispatched at cost 780.00', false, ['gdn']]);
  expect(post.mock.calls).toEqual([
    [
      '/delivery-challans',
      {
        ...{
          id: uid(1),
          reason: 'Samples',
          dispatch_date: shell.isoToday(),
          customer_id: 'bilal',
          vehicle_no: 'LEA 1',
        },
        items: [{ product_id: 'rice', qty: '2' }],
      },
    ],
  ]);
  // 5 − 2 = 3 remain, and nothing is left waiting for a confirmation.
  expect([shell.D.items[0]?.s, shell.D.unsettled]).toEqual(['3', []]);
  // `valm` holds the cost in minor units: 780.00 becomes 78000.
  expect(shell.D.gdns).toMatchObject([
    { no: 'DC-1', party: 'Bilal', cust: 'bilal', q: '2', valm: '78000', uid: uid(1) },
  ]);
});

// After a lost answer the dispatch may exist on the server, so the same body with the same id has
// to be sent until an answer settles it. A new id could take the goods out twice.
test('a dispatch whose answer got lost goes out again unchanged, also after the form or the page was closed', async () => {
  const { shell, write, save, said, post, answer, button, field } = open();
  const refused = new ApiError('The period is closed', { status: 409 });
  // Four posts get these in turn: no answer, a refusal, an answer with a foreign id, and one that
  // says the dispatch was there before. The press while offline uses up none of them.
  answer(lost, refused, dispatched({ id: 'another' }), dispatched({ replayed: true }));
  shell.openForm('gdn');
  write({ ...goods, customer: 'CUST-001' });
  await save();
  expect(said()).toBe('Dispatch confirmation unavailable: the server could not be reached');
  // The fields are locked, because a changed quantity under the same id would no longer be the
  // dispatch that may have been posted.
  expect([button()?.textContent, button()?.disabled, field('quantity')?.disabled]).toEqual([
    ...['Retry same dispatch', false, true],
  ]);

  // The book was read again, and its records have changed.
  shell.D.unsettled = JSON.parse(JSON.stringify(shell.D.unsettled));
  // The rice now carries `arch`, yet the form must still show it, since the waiting dispatch names
  // it.
  Object.assign(shell.D.items[0] ?? {}, { arch: 1 });
  shell.openForm('gdn');
  const chosen = (name: string) => field(name)?.querySelector('[selected]')?.getAttribute('value');
  expect([chosen('customer'), chosen('item'), field('quantity')?.value, field('reason')?.value]).toEqual([
    ...['CUST-001', 'RICE', '2', 'Samples'],
  ]);
  // Being offline is noticed before the post. The button stays usable, so the person can retry as
  // soon as the connection is back.
  shell.S.online = false;
  await save();
  expect([said(), button()?.disabled]).toEqual(['Connect to the internet to post a dispatch', false]);
  shell.S.online = true;
  await save();
  expect([said(), button()?.textContent]).toEqual([
    ...['Dispatch confirmation unavailable: The period is closed', 'Retry same dispatch'],
  ]);
  // The answer names another id than the one sent, so it proves nothing about this dispatch, which
  // goes on waiting.
  await save();
  expect(said()).toMatch(/confirmation is incomplete/);
  await save();
  expect(said()).toBe('DC-1 · 2 × Rice dispatched at cost 780.00');
  // Four posts were made, and as texts they are all equal, so the set has a single member.
  expect(new Set(post.mock.calls.map((call) => JSON.stringify(call))).size).toBe(1);
  // The server had it all along, and said so in the stock that came since.
  expect([shell.D.items[0]?.s, shell.D.unsettled]).toEqual(['5', []]);
});

test('a dispatch that is posted while its person signs in anew is told at the next press, and sent once', async () => {
  const { shell, write, save, said, post, answer } = open();
  // The new session is another object but inherits from the old one, so what is read from it still
  // works while a comparison by identity fails.
  const signInAnew = () => vi.stubGlobal('ZarlenTenantSession', Object.create(globalThis.ZarlenTenantSession ?? null));
  // The session changes while the post is under way, so the answer arrives under another session
  // than the one that sent it.
  answer((body) => {
    signInAnew();
    return dispatched()(body);
  });
  shell.openForm('gdn');
  write(goods);
  await save();
  // The second press tells the result that came with the first. One answer was queued, and the
  // call count of 1 proves that nothing was posted again.
  await save();
  expect([said(), post.mock.calls.length]).toEqual(['DC-1 · 2 × Rice dispatched at cost 780.00', 1]);
  expect([shell.D.items[0]?.s, shell.D.unsettled]).toEqual(['3', []]);
});

// A refusal after a lost answer doesn't show what became of the first attempt. The form therefore
// asks for the dispatch by its id, and a 404 is what allows it to drop the entry.
test('a dispatch that got no answer and is then refused is given up once the server has none', async () => {
  const { shell, write, save, said, get, answer, isOpen } = open();
  answer(lost, new ApiError('Not enough stock', { status: 422 }));
  shell.openForm('gdn');
  write(goods);
  await save();
  get.mockRejectedValueOnce(new ApiError('There is no such dispatch', { status: 404 }));
  await save();
  expect(get.mock.calls).toEqual([[`/delivery-challans/${uid(1)}`]]);
  // The form closes and nothing stays unsettled, though the message still gives the reason of the
  // refusal.
  expect([said(), isOpen(), shell.D.unsettled]).toEqual([
    ...['Dispatch confirmation unavailable: Not enough stock', false, []],
  ]);
});

// Here the very first post was answered, so it is certain that nothing was posted. The fields stay
// open, and the corrected dispatch gets a new id: `uid(2)` after `uid(1)`.
test('a refused dispatch can be corrected and sent as a new one', async () => {
  const { shell, write, save, post, answer, button, field } = open();
  answer(new ApiError('The period is closed', { status: 409 }), dispatched());
  shell.openForm('gdn');
  write(goods);
  await save();
  expect([button()?.textContent, field('quantity')?.disabled]).toEqual(['Complete Dispatch', false]);
  write({ quantity: '1' });
  await save();
  expect(post.mock.calls.map(([, body]) => (body as Body).id)).toEqual([uid(1), uid(2)]);
  expect(shell.D.items[0]?.s).toBe('4');
});

// The limit of 2 is the sum of both rice lines of the invoice. 3 exceeds it, 1.23456 has five
// decimals, and 0.00 is a valid number that returns nothing.
test.for([
  ['3', 'Cannot return 3 of RICE — the invoice had 2'],
  ['1.23456', 'Return quantity for RICE: use a number with up to four decimal places'],
  ['0.00', 'Enter a quantity to return'],
  ['1.50', 'SRN-1 · Returned against INV-7 · Give back 790.00 in cash'],
] as const)('%s of 2 come back: %s', async ([typed, message]) => {
  const { shell, write, save, said, post, answer } = open();
  answer(({ id }) => ({ id, return_no: 'SRN-1', total: '790.00', given_back: 'cash', replayed: false }));
  // With the prefix `u:` the sale is named by its uid. The next test names it by its number, and
  // both ways must find it.
  shell.S.returnInv = 'u:sale';
  shell.openForm('return');
  write({ 'goods-rice': typed, reason: 'Damaged', sellable: 'yes' });
  await save();
  expect(said()).toBe(message);
  const isPosted = message.startsWith('SRN');
  // Sellable goods go back into stock: 5 + 1.5 = 6.5. A return that isn't posted leaves the 5
  // alone.
  expect(shell.D.items[0]?.s).toBe(isPosted ? '6.5' : '5');
  if (!isPosted) return;
  // The typed 1.50 is sent as 1.5, and as one item although the invoice has the rice on two lines.
  const items = [{ product_id: 'rice', qty: '1.5' }];
  const body = { id: uid(1), sale_id: 'sale', return_date: shell.isoToday(), reason: 'Damaged', items };
  expect(post.mock.calls).toEqual([['/returns', body]]);
});

test('a return that waits for a manager is settled', async () => {
  const { shell, write, save, said, answer, isOpen } = open();
  // This answer has neither the id nor a return number. It still counts as settled, because the
  // request now lies with the manager and sending it again would ask twice.
  answer(() => ({ pending_approval: true, approval_id: 'a', message: 'Sent for approval.' }));
  shell.S.returnInv = 'INV-7';
  shell.openForm('return');
  write({ 'goods-rice': '1', reason: 'Damaged', sellable: 'yes' });
  await save();
  expect([said(), isOpen(), shell.D.unsettled]).toEqual(['Sent for approval.', false, []]);
});

// Goods that come in

const bought = { supplier: 'SUPP-001', item: 'RICE', quantity: '10', price: '400' };

test('goods are received as the item that was chosen, though another one has its code by now', async () => {
  const { shell, write, save, said, buy } = open();
  buy.mockImplementation(async ({ uid: id = '' }) => ({ ok: true, id, result: { total: '4680.00' } }));
  shell.openForm('grn');
  write(bought);
  const [rice] = shell.D.items;
  // The chosen rice gets a new code and salt takes over the old one while the form is open. A form
  // that looked the item up by its code on saving would receive salt.
  Object.assign(rice ?? {}, { c: 'ITM-002' });
  shell.D.items.push({ c: 'RICE', n: 'Salt', uid: 'salt', sy: 'now' });
  await save();
  expect(said()).toContain('10 × Rice at 400.00');
  // The line of the bill carries the code that the rice has now, not the one it was chosen by.
  expect(shell.D.bills).toMatchObject([{ ln: [{ c: 'ITM-002' }] }]);
});

test('where purchasing is off no goods are received: the server would refuse what this device has posted', () => {
  const { shell, button } = open(false);
  shell.openForm('grn');
  expect([shell.$('#formBody')?.textContent.trim(), button()?.disabled]).toEqual(['Purchasing is off', true]);
});

test('goods are received at what the book posted, and the average cost follows', async () => {
  const { shell, write, save, said, buy, field } = open();
  // The server's figures fit the entry: 10 × 400.00 = 4,000.00 for the goods, and with 680.00 tax
  // 4,680.00 in total.
  buy.mockImplementation(async ({ uid: id = '' }) => {
    return { ok: true, id, result: { total: '4680.00', inventory_cost: '4000.00' } };
  });
  shell.openForm('grn');
  write(bought);
  expect([field('value')?.textContent, field('posts')?.textContent]).toEqual([
    ...['4,680.00', 'Tax at 17%: 680.00. The goods are in your stock at 4,000.00.'],
  ]);
  // The price now contains the tax: 4,000.00 / 1.17 = 3,418.80 for the goods, which leaves 581.20
  // as tax. The amount owed stays 4,000.00.
  write({ priceMode: 'inclusive' });
  expect([field('value')?.textContent, field('posts')?.textContent]).toEqual([
    ...['4,000.00', 'Tax at 17%: 581.20. The goods are in your stock at 3,418.80.'],
  ]);
  // The supplier's 660 differs from the calculated 680.00, so the form speaks up before anything
  // is saved. The field is emptied again below, so the purchase is saved with the calculated tax.
  write({ priceMode: 'exclusive', claimedTax: '660' });
  expect(field('posts')?.textContent).toMatch(/^At this rate the tax is PKR 680\.00,/);
  write({ claimedTax: '' });
  await save();
  expect(said()).toContain('-43 · 10 × Rice at 400.00 = 4,000.00 · owed 4,680.00 with tax');
  // The average cost weighs old and new stock: (5 × 390.00 + 4,000.00) / 15 = 396.67, rounded from
  // 396.666….
  expect(shell.D.items[0]).toMatchObject({ s: '15', k: '396.67' });
  expect(shell.D.bills).toMatchObject([
    {
      no: expect.stringMatching(/^GRN.*-43$/),
      sup: 'SUPP-001',
      src: 'grn',
      v6: true,
      uid: uid(1),
      amtm: '468000',
      taxRatePpm: 170_000,
      ln: [{ c: 'RICE', q: '10', r: '400.00' }],
    },
  ]);
});

// Zero is accepted as a price nowhere in this table because it isn't tried; the rows cover an
// empty price, a quantity of zero, a rate just over 100%, a negative tax, and a zero rate for an
// item that isn't zero-rated for tax by default.
test.for([
  [{ price: '' }, 'Unit Cost: enter an amount'],
  [{ quantity: '0' }, 'Qty: must be more than zero'],
  [{ rate: '100.1' }, 'Enter a valid tax rate from 0 to 100%'],
  [{ claimedTax: '-1' }, 'Supplier tax amount: cannot be negative'],
  [{ rate: '0' }, /^The purchase was not saved: "Rice" is marked zero-rated/],
] as const)('goods with %j aren’t posted: %s', async ([typed, message]) => {
  const { shell, write, save, said, buy } = open();
  shell.openForm('grn');
  write({ ...bought, ...typed });
  await save();
  // A pattern is used where the message goes on after the part that matters here; the others must
  // match in full.
  expect(said()).toEqual(typeof message === 'string' ? message : expect.stringMatching(message));
  expect(buy).not.toHaveBeenCalled();
});

// A failed save can leave the purchase in the device's book all the same. Entering it again must
// then reuse its id, so that the book can recognise it.
test('a purchase that the book holds although it wasn’t stored isn’t bought again', async () => {
  const { shell, write, save, said, buy } = open();
  const inBook = new Set<unknown>();
  const book = { get: (_: string, [id]: unknown[]) => (inBook.has(id) ? { 1: 1 } : undefined) };
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { identity: { tenantId: 't1' }, raw: () => ({ ...book, all: () => [] }) });
  // The id enters the book before the failure is reported, which is the case that a plain failure
  // wouldn't show.
  buy.mockImplementation(async ({ uid }) => {
    inBook.add(uid);
    return { ok: false, engaged: true, reason: 'The device is full' };
  });
  const enter = async (more: object = {}) => {
    shell.openForm('grn');
    write({ ...bought, rate: '17', ...more });
    await save();
  };
  await enter();
  expect(said()).toBe('The purchase was not saved: The device is full');
  await save();
  await enter();
  await enter({ quantity: '11' });
  // Pressing save again and entering the same purchase in a fresh form both keep `uid(1)`. With 11
  // in place of 10 it is another purchase and gets `uid(2)`.
  expect(buy.mock.calls.map(([{ uid }]) => uid)).toEqual([uid(1), uid(1), uid(1), uid(2)]);
});

test('who adds the first supplier while receiving goods goes on there, with supplier and goods chosen', async () => {
  const { shell, write, save, field } = openForms(
    [installEntryDraft, installWayBack, installPartyForms, installReceiveStock],
    { taxOf: () => ({ code: 'STD', ppm: 0, mode: 'exclusive' }), rateFor: () => 0 },
  );
  shell.S.taxReviewedRates = [];
  shell.D.items = [
    { c: 'RICE', n: 'Rice', s: '5' },
    { c: 'SALT', n: 'Salt', s: '0' },
  ];
  // The goods form is opened from this button, and `data-record` is what tells it that salt is
  // meant.
  shell.root.insertAdjacentHTML('beforeend', '<div id="p-pos"><button data-record="SALT"></button></div>');
  const press = (selector: string, kind: string) => {
    const control = shell.$(selector);
    if (control) shell.openFormFrom(control, kind);
  };
  // Right after the PIN a form waits for the device book.
  vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'initializing' });
  // Booting the database is what ends the waiting state. Until then the form body has no control
  // that leads to another sheet, which the check before `waitUntil` relies on.
  vi.stubGlobal('ZarlenDB', { boot: async () => vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'booted' }) });
  press('#p-pos button', 'grn');
  const isAsked = () => shell.$('#formBody [data-sheet]') !== null;
  expect(isAsked()).toBe(false);
  await vi.waitUntil(isAsked);
  press('#formBody [data-sheet]', 'supplier');
  write({ name: 'Ravi' });
  await save();
  // The new supplier's code is read from the book, since the test doesn't choose it. Salt must
  // survive the detour through the supplier form.
  expect([field('supplier')?.value, field('item')?.value]).toEqual([shell.D.suppliers[0]?.c, 'SALT']);
});

test('an unfinished entry goes on with the records that were meant, whoever has their codes by now', async () => {
  const { shell, write, field } = openForms(
    [installEntryDraft, installPartyForms, installItemForm, installReceiveStock],
    {
      taxOf: () => ({ code: 'STD', ppm: 0, mode: 'exclusive' }),
      rateFor: () => 0,
      taxRegistrationOn: () => 'registered',
    },
  );
  const [rice, salt] = [
    { c: 'ITM-001', n: 'Rice', s: '5', p: '100', uid: 'rice' },
    { c: 'ITM-002', n: 'Salt', s: '0', p: '20' },
  ];
  shell.D.items = [rice, salt];
  shell.S.taxReviewedRates = [];
  shell.D.suppliers = [{ c: 'SUPP-001', n: 'Ravi', sy: 'now' }];
  // The default value is evaluated before the body runs, so the draft is taken while the sheet is
  // still open. The trip through JSON leaves plain data without references to the records, as
  // storage would.
  const leave = (draft = shell.entryNow()) => {
    shell.closeSheets();
    if (!draft) throw new Error('No entry is open');
    return JSON.parse(JSON.stringify(draft));
  };
  shell.openForm('grn');
  write({ item: 'ITM-001', quantity: '3' });
  const bought = leave();
  shell.openForm('item', rice);
  write({ name: 'Rice 5 kg' });
  const edited = leave();

  // Others took the code, set a new price and sold some.
  Object.assign(rice, { c: 'ITM-003', s: '4', p: '120' });
  // Oil now has the code under which the rice was chosen, so a draft that kept the code alone
  // would go on with oil.
  shell.D.items.push({ c: 'ITM-001', n: 'Oil', s: '9', uid: 'oil' });
  shell.resumeEntry(bought);
  expect([field('item')?.value, field('quantity')?.value]).toEqual(['ITM-003', '3']);
  shell.resumeEntry(edited);
  // The name was typed and is kept. The price was left as it stood at 100, so it follows the
  // record to 120 and the resumed form doesn't undo the change.
  expect([field('name')?.value, field('price')?.value]).toEqual(['Rice 5 kg', '120']);
  // The rice is gone from the book. The choice becomes empty rather than falling to another item,
  // and the person has to choose again.
  shell.D.items = [salt];
  shell.resumeEntry(bought);
  expect(field('item')?.value).toBe('');
});

test('a half-entered return goes on with its sale and its goods, though others of them came back meanwhile', () => {
  const { shell, write, field } = openForms([installEntryDraft, installReturnForm]);
  shell.D.items = ['rice', 'salt'].map((uid) => ({ c: uid.toUpperCase(), n: uid, s: '5', uid, sy: '1' }));
  const ln = ['RICE', 'SALT'].map((c) => ({ c, q: '2', r: '450' }));
  shell.D.invoices = ['7', '8'].map((no) => ({ no: `INV-${no}`, uid: `sale-${no}`, sy: '1', party: 'Bilal', ln }));
  shell.S.returnInv = 'u:sale-7';
  shell.openForm('return');
  write({ 'goods-salt': '1', reason: 'Damaged' });
  const left = JSON.parse(JSON.stringify(shell.entryNow()));
  shell.closeSheets();

  // Another sale is set as the current one, so the draft has to bring its own sale back.
  shell.S.returnInv = 'u:sale-8';
  // Both rice of the first sale have come back, 2 of 2, so the form has no field for them any
  // more, while the salt keeps its 1.
  shell.D.returns = [{ no: 'SRN-1', saleUid: 'sale-7', back: [{ c: 'RICE', q: '2' }] }] as typeof shell.D.returns;
  shell.resumeEntry(left);
  expect(shell.returnInvoice()?.no).toBe('INV-7');
  expect([field('goods-rice'), field('goods-salt')?.value, field('reason')?.value]).toEqual([null, '1', 'Damaged']);
});

test('an unfinished entry is no longer offered once it was entered anew', async () => {
  // Holds what the draft store would keep. The functions below read and write this variable, so
  // the test can see when the draft is discarded.
  let kept: unknown = { kind: 'supplier', fields: [['form-name', 'Ravi Traders', null]] };
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => kept,
    async saveCommandState(_: string, entry: unknown) {
      kept = entry;
    },
    async discardCommandState() {
      kept = undefined;
    },
  });
  const { shell, write, save } = openForms([installEntryDraft, installPartyForms]);
  // The offer of the unfinished entry needs the dashboard to appear on, and it is looked for only
  // after the book is ready.
  shell.root.insertAdjacentHTML('beforeend', '<section id="p-dashboard"></section>');
  send(shell.platform.page, 'zarlen:book-ready');
  await vi.waitFor(() => expect(shell.$('#entryDraft')).not.toBeNull());
  const enter = async (kind: string, name: string) => {
    shell.openForm(kind);
    write({ name });
    await save();
    await vi.waitFor(() => expect(shell.$('#formSheet.on')).toBeNull());
  };
  // Saving an entry of another kind must leave the kept draft alone; saving the supplier it
  // describes removes both the offer and the draft.
  await enter('customer', 'Bilal');
  expect(kept).toMatchObject({ kind: 'supplier' });
  await enter('supplier', 'Ravi Traders');
  expect([shell.$('#entryDraft'), kept]).toEqual([null, undefined]);
});
