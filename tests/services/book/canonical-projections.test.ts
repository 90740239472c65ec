/*
 * Checks the figures that are laid over the shell's parties and banks. `refresh()` works on the
 * records in the global `D`; from then on, reading `a` or `b` asks the device book through
 * `__ZarlenCanonicalRead`. `openShop()` posts a real sale and journal entry, so the expected
 * amounts follow from postings, while the records hold other figures on purpose. The reader is
 * looked up when it is needed, which lets a test replace it after the projections were created.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { canonicalReads } from '../../../public/local/canonical-reads.ts';
import { type Part, takeParts } from '../../../public/services/book/book-parts.ts';
import { createCanonicalProjections } from '../../../public/services/book/canonical-projections.ts';
import { createV6OfflineCreate } from '../../../public/services/offline/offline-authority.ts';
import type { BankRegister, Party, ShellBook } from '../../../public/shared/shell-records.ts';
import { idOf } from '../../database/book.ts';
import { DAY } from '../../database/posting/till.ts';
import { moneyIn } from '../../shared/money/fixture.ts';
import { openCounter } from '../offline/offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const NO_BOOK = expect.objectContaining({ code: 'NO_CANONICAL_BOOK' });
/**
 * No posting gives 999, so a balance that still shows it was not read from the book.
 */
const bank = (c: string, x: string): BankRegister => ({ c, n: c, x, t: 'Bank', b: 999 });

/** The buyer owes 3.50 since today; 20 went from the bank into the drawer. */
function openShop() {
  const { book } = openCounter();
  const create = createV6OfflineCreate(() => book, offlineEngine);
  // One unit at 3.50 with no tax leaves the buyer owing 3.50.
  const sale = { id: idOf('sale'), sale_date: DAY, customer_id: idOf('buyer'), tax_rate_ppm: 0 };
  create('/sales', { ...sale, items: [{ product_id: idOf('rice'), qty: '1', unit_price: '3.50' }] });
  const lines = [
    { accountCode: '1000', debit: '20' },
    { accountCode: '1010', credit: '20' },
  ];
  // The drawer, 1000, goes up by 20 and the bank, 1010, down to -20.
  create('/journal', { id: idOf('moved'), entry_date: DAY, lines });
  const reader = { ...canonicalReads(offlineEngine, () => book), snapshotStatus: () => ({ ready: true }) };
  const buyer: Party = { c: 'CUST-1', n: 'Ayesha', uid: idOf('buyer'), sy: 'then', obm: '0', a: ['7', 0, 0, 0] };
  // Has no `sy`, unlike the buyer, and so keeps its own `a` through a refresh until a test sets
  // one.
  const typed: Party = { c: 'CUST-2', n: 'Bilal', uid: idOf('new'), obm: '500', a: ['5', 0, 0, 0] };
  const D = {
    accounts: [{ c: '1000' }, { c: '1010' }, { c: '3000' }],
    customers: [buyer, typed],
    suppliers: [{ ...buyer }],
    banks: [bank('BNK-CASH', ''), bank('HBL', 'Habib'), bank('UBL', '1010'), bank('MCB', '3000')],
  } as unknown as ShellBook;
  vi.stubGlobal('D', D);
  vi.stubGlobal('Money', moneyIn('PKR'));
  vi.stubGlobal('__ZarlenCanonicalRead', reader);
  const projections = createCanonicalProjections({ clock: { now: () => Date.parse(DAY) } } as never);
  return { D, buyer, typed, reader, projections };
}

test('what a customer owes and an account holds is read from the device book, whatever the records hold', () => {
  const { D, buyer, typed, projections } = openShop();
  // The second call meets records that already carry the figures and must succeed as well.
  expect([projections.refresh(), projections.refresh()]).toEqual([true, true]);
  // The assignment is accepted but changes nothing: the next read gives 3.5 from the book again.
  buyer.a = [1, 2, 3, 4];
  expect([buyer.a, typed.a]).toEqual([
    [3.5, 0, 0, 0],
    ['5', 0, 0, 0],
  ]);
  // HBL names no listed account and ends up on 1010 together with UBL. Neither can claim that
  // balance, so both show null and are marked as shared.
  const held = () => D.banks.map(({ b, balanceShared }) => [b, balanceShared]);
  expect(held()).toEqual([
    [20, false],
    [null, true],
    [null, true],
    [0, false],
  ]);
  // Without HBL, the bank UBL is alone on 1010 and shows its -20, with no refresh in between:
  // sharing is worked out at each read.
  D.banks.splice(1, 1);
  expect(held()[1]).toEqual([-20, false]);
  typed.sy = 'now';
  projections.refresh();
  expect(typed.a).toEqual([0, 0, 0, 0]);
});

test('thousands of customers get their figures piece by piece, the last one too', async () => {
  const { D, buyer, projections } = openShop();
  D.customers = Array.from({ length: 1_001 }, () => ({ ...buyer }));
  const known = () => D.customers.filter((each) => '__canonicalProjection' in each).length;
  const ready = projections.refreshInTurns();
  // The first 200 are done before the call returns. At 200 a turn, 1,001 customers leave a single
  // one for the last turn, where a wrong bound would lose it.
  expect(known()).toBe(200);
  await ready;
  expect(known()).toBe(1_001);
});

test('a book that is missing refuses the figures, and stops no save', () => {
  const { D, buyer, projections } = openShop();
  vi.stubGlobal('__ZarlenCanonicalRead', undefined);
  expect(projections.refresh()).toBe(false);
  expect(() => buyer.a).toThrow(NO_BOOK);
  expect(() => D.banks[0]?.b).toThrow(NO_BOOK);
  expect(D.banks[0]?.balanceShared).toBe(false);

  const saved = { c: 'CUST-1', n: 'Ayesha', uid: idOf('buyer'), sy: 'then', obm: '0' };
  // Reading `a` throws here, and all three ways of copying read each enumerable field. They
  // succeed because `a` is not enumerable, which also keeps it out of what is saved.
  expect([structuredClone(buyer), JSON.parse(JSON.stringify(buyer)), { ...buyer }]).toEqual([saved, saved, saved]);
  const customers = Array.from({ length: 1_001 }, () => ({ ...buyer, a: [] }));
  Object.assign(D, { customers });
  const save = (before?: readonly Part[]) => takeParts({ v: 1, data: { customers } }, before, () => 'new')?.parts ?? [];
  // Has to come before the first save: it takes the plain `a: []` out of the fields that are
  // stored, even with no book to read.
  projections.refresh();
  const [part, ...others] = save();
  expect(part?.values[0]).toEqual(Object.values(saved));
  // Unchanged rows give back the very same part, so the laid-over figures don't make a customer
  // look changed.
  expect(part && save([part, ...others])[0]).toBe(part);
});

test('one drawing reads each party once, and nobody can change what the next one gets', () => {
  const { D, buyer, reader, projections } = openShop();
  const partyAging = vi.fn(reader.partyAging);
  vi.stubGlobal('__ZarlenCanonicalRead', { ...reader, partyAging });
  // One object for the whole test stands for one drawing; what was read is remembered on it.
  const cache = {};
  vi.stubGlobal('__ZarlenReadCache', () => cache);
  projections.refresh();
  // Shortens the array that this read handed out. The next read still has four figures, so callers
  // don't share one array.
  buyer.a?.pop();
  expect([buyer.a, D.suppliers[0]?.a]).toEqual([
    [3.5, 0, 0, 0],
    [0, 0, 0, 0],
  ]);
  // One call for the customer and one for the supplier, though the buyer's figures were read
  // twice.
  expect(partyAging).toHaveBeenCalledTimes(2);
});

// Paisa are divided by 100: 1234567 gives 12345.67. 9007199254740992 is one above the largest safe
// integer and is refused as such. 9007199254740991 is that largest integer, but near
// 90071992547409.91 neighbouring doubles lie 1/64 apart, wider than one paisa, so the divided
// amount is refused.
test.each([
  ['1234567', 12345.67],
  ['9007199254740992', 'Unsafe canonical minor-unit value'],
  ['9007199254740991', 'Canonical amount cannot be represented exactly by this legacy view'],
])('a balance of %s paisa is %s', (balance, shown) => {
  const { D, reader, projections } = openShop();
  vi.stubGlobal('__ZarlenCanonicalRead', { ...reader, accountBalanceByCode: () => balance });
  projections.refresh();
  const read = () => D.banks[0]?.b;
  if (typeof shown === 'string') expect(read).toThrow(shown);
  else expect(read()).toBe(shown);
});
