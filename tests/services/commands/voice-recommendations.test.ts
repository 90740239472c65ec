// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { insert } from '../../../packages/database/insert.ts';
import { canonicalReads } from '../../../public/local/canonical-reads.ts';
import { installVoiceRecommendations } from '../../../public/services/commands/voice-recommendations.ts';
import { createV6OfflineCreate } from '../../../public/services/offline/offline-authority.ts';
import { idOf, SHOP } from '../../database/book.ts';
import { DAY } from '../../database/posting/till.ts';
import { openCounter } from '../offline/offline-counter.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  // `unstubAllGlobals` restores only what was stubbed through vitest, so this global has to be
  // deleted by hand.
  Reflect.deleteProperty(globalThis, 'ZarlenVoiceRecommendations');
});

/** Ayesha Traders owe 5.50 for one sale; Ayesha is another customer. */
function openBooks() {
  const counter = openCounter();
  const { book } = counter;
  const { db } = book;
  const party = { tenant_id: SHOP, party_type: 'customer', currency: 'PKR' };
  // One name is the beginning of the other, so a reader that stops at 'Ayesha' would pick the
  // wrong customer.
  insert(db, 'parties', { ...party, id: idOf('ayesha'), display_name: 'Ayesha' });
  const items = [{ product_id: idOf('rice'), qty: '2', unit_price: '2.50' }];
  // 2 × 2.50 is 5.00, and 100,000 parts per million of tax add 0.50, which makes the 5.50 owed.
  const sale = { id: idOf('sale'), sale_date: DAY, customer_id: idOf('buyer'), tax_rate_ppm: 100_000, items };
  createV6OfflineCreate(() => book, offlineEngine)('/sales', sale);
  // Sets a number that the spoken words can name.
  db.run("UPDATE sales SET invoice_no = 'INV-22'");
  const reads = canonicalReads(offlineEngine, () => book);
  // The reads are marked ready here, because a snapshot that isn't ready counts as no book.
  vi.stubGlobal('__ZarlenCanonicalRead', { ...reads, snapshotStatus: () => ({ ready: true }) });
  return { ...counter, ...installVoiceRecommendations() };
}

// Each case gives the words, then kind, amount, debit, credit and party, then whether the
// settlement was verified. 5 fits within the 5.50 owed and is verified; 6 is more than is owed, so
// the credit account stays open. The same happens to Ayesha, who has no sale. An invoice number
// that isn't in the book leaves even the amount open, and two names in one sentence leave the
// party out.
test.each([
  ['received 5 from Ayesha Traders in cash', 'receipt 5 1000 1100 Ayesha Traders', true],
  ['received 5 from Ayesha Traders in cash against invoice INV-22', 'receipt 5 1000 1100 Ayesha Traders', true],
  ['Ayesha Traders paid 5 in cash against invoice INV-22', 'receipt 5 1000 1100 Ayesha Traders', true],
  ['received 6 from Ayesha Traders in cash', 'receipt 6 1000 - Ayesha Traders', false],
  ['received 5 from Ayesha Traders against invoice 23', 'receipt - - - Ayesha Traders', false],
  ['received 5 from Ayesha in cash', 'receipt 5 1000 - Ayesha', false],
  ['received 5 from Ayesha and Ayesha Traders in cash', 'receipt 5 1000 -', undefined],
  ['Ayesha Traders received 5 in cash', 'payment 5 - -', undefined],
  ['Ayesha Traders ko 5 ka maal udhaar diya', 'sale 5 1100 4000 Ayesha Traders', undefined],
  ['sold 5 bags to Ayesha Traders', 'sale - 1100 4000 Ayesha Traders', undefined],
])('%s', (words, expected, isVerified) => {
  const { kind, amount, debit, credit, party, settlementVerified } = openBooks().read(words);
  // Open places become '-', but a missing party is dropped, so 'receipt 5 1000 -' names nobody.
  const shown = [kind, amount ?? '-', debit?.code ?? '-', credit?.code ?? '-', party?.name].filter(Boolean).join(' ');
  expect([shown, settlementVerified]).toEqual([expected, isVerified]);
});

// A day named in the words, a tax, a deposit and a loan are not settled on the device, even where
// amount and party are plain.
test.each([
  'kal Ayesha Traders se 5 mile',
  'received 5 from Ayesha Traders on 3 march',
  'paid 5 tax',
  'paid a deposit of 5 to Ayesha',
  'borrowed 5 from Ayesha Traders in cash',
])('%s is for the server', (words) => expect(openBooks().read(words).requiresOnline).toBe(true));

test('the book is read for its own keepers alone', () => {
  const { signIn, render, read } = openBooks();
  const area = document.createElement('div');
  // Blank words give null and leave the area empty, with no message.
  expect(render(area, ' ')).toBeNull();
  expect(area.childElementCount).toBe(0);
  expect(render(area, 'received 5 from Ayesha Traders in cash')?.kind).toBe('receipt');
  // The invoice is listed with all that is open on it, 5.50, while the proposal covers just the 5
  // that was said.
  expect(area.textContent).toContain('Open INV-22 · 2026-03-02 · PKR 5.50');
  expect(area.textContent).toContain('Proposed totals: Debit 5 · Credit 5.');
  // The role changes after the recommendations were installed, so it has to be looked up at each
  // call and not remembered from the start.
  signIn({ role: 'cashier' });
  expect(render(area, 'received 5 from Ayesha Traders in cash')).toBeNull();
  expect(area.textContent).toContain('With your role this needs the internet.');
  // Without an open book `read` throws, whereas a role that isn't allowed only made `render` give
  // null.
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', null);
  expect(() => read('paid 5')).toThrow('Open and unlock the current business book before matching accounts.');
});

test('without its balance a party is never taken to owe nothing', () => {
  const { read } = openBooks();
  // Taken away after `openBooks` has set it. The book with its parties is still there and only the
  // balances are gone; that must block the entry with a reason, since reading a missing balance as
  // zero would give a false answer.
  vi.stubGlobal('__ZarlenCanonicalRead', undefined);
  expect(read('received 5 from Ayesha Traders in cash').blockingReason).toMatch(/^It isn’t known here what is owed/);
});
