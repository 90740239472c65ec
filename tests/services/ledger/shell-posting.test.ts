/*
 * Checks how drafts of sales, purchases, payments and journal entries become request bodies for
 * the engine, and which drafts are refused before it is asked. `openSeam` builds the dependencies
 * with an authority that accepts everything and records each path and body in `asked`. The helpers
 * `sell`, `buy` and `pay` fill in a valid minimum, so that a test states only what matters to it.
 * Refusals mostly come back as an answer with a reason; a durable payment without its storage
 * rejects instead.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { documentPosting } from '../../../public/services/ledger/shell-posting.ts';
import { installToMinor } from '../../../public/services/values/shell-to-minor.ts';
import type {
  DocumentDependencies,
  PaymentDraft,
  PostingAuthority,
  PurchaseDraft,
  SaleDraft,
} from '../../../public/shared/document-posting.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { Party, ShellSettings } from '../../../public/shared/shell-records.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Having a `srv` is what lets Ali pass as known to the server, whatever its text. Bilal has a uid
 * too, but no `srv`, and is refused.
 */
const ali: Party = { c: 'CUST-001', n: 'Ali', uid: 'ali', srv: 'before his phone was changed' };
const unsent: Party = { c: 'CUST-002', n: 'Bilal', uid: 'bilal' };
/**
 * For goods the mark is `sy`: NEW has a uid and is still refused. `t` picks the rate in `rateFor`,
 * 0 for milk and 18 for rice.
 */
const items = [
  { c: 'RICE', n: 'Rice', uid: 'rice', sy: 'known', t: 1 as const },
  { c: 'MILK', n: 'Milk', uid: 'milk', sy: 'known', t: 0 as const },
  { c: 'NEW', n: 'New', uid: 'new' },
];
const rice = { c: 'RICE', q: '2', r: '1,250.00' };
const milk = { c: 'MILK', q: '0.5', r: '80' };

/** The shell with its engine; the engine takes everything, and what it was asked stands in `asked`. */
function openSeam(changes: Partial<DocumentDependencies> = {}) {
  vi.stubGlobal('Money', createMoney({ engine: () => ({ getCurrency }), identities: () => [] }));
  Reflect.deleteProperty(globalThis, 'DodevaVhellToMinor');
  const S = { cur: 'PKR', gst: 18 } as ShellSettings;
  const asked: [path: string, body: object][] = [];
  const answer = { ok: true, id: 'posted', result: { total: '1.00' } };
  // The two ways answer differently: the plain one at once and without `engaged`, the durable one
  // by a promise with `engaged: true`. That is how a test can tell which of them was taken.
  const authority: PostingAuthority = {
    writeThrough(path, body) {
      asked.push([path, body]);
      return answer;
    },
    async writeThroughDurable(path, body) {
      asked.push([path, body]);
      return { ...answer, engaged: true };
    },
  };
  const deps: DocumentDependencies = {
    authority,
    S,
    item: (code) => items.find(({ c }) => c === code),
    toMinor: installToMinor().create({ S }),
    rateFor: ({ t }) => (t === 0 ? 0 : 18),
    // Percent to parts per million: 18 gives 180,000. What is no number gives null, and the rate
    // is then left out of the body.
    ratePpm: (percent) => (Number.isFinite(Number(percent)) ? Number(percent) * 10_000 : null),
    // The id is written into the record itself, so a record that has one keeps it when it is
    // posted again.
    ensureUid: (record) => (record.uid ??= 'minted'),
    wireMethod: () => 'bank',
    zeroTaxCode: true,
    tillLocation: () => null,
    isoToday: () => '2026-03-02',
    // Every day of 2025 lies in a closed period; other days, or none, are open.
    closedPeriodFor: (day) => (day?.startsWith('2025') ? { n: '2025', from: '', to: '', st: 'closed' } : null),
    ...changes,
  };
  return { deps, asked };
}

const sell = (deps: DocumentDependencies, sale: Partial<SaleDraft>, customer = ali) =>
  documentPosting.sale(deps, { no: 'INV-1', rate: 18, ...sale }, customer);
const buy = (deps: DocumentDependencies, bill: Partial<PurchaseDraft>, supplier = ali) =>
  documentPosting.purchase(deps, { no: 'BILL-1', ...bill }, supplier);
const pay = (deps: DocumentDependencies, payment: Partial<PaymentDraft>, party = ali) =>
  documentPosting.payment(deps, { no: 'RCP-1', dir: 1, amt: '500', ...payment }, party);

// The unsent customer comes with an empty list of lines, so the party is checked before the lines.
// The price '12,50' is refused although '1,250.00' passes: a comma may only group thousands. The
// tax of 2 ** 53 is one above the largest safe integer.
test.each<[string, (deps: DocumentDependencies) => unknown]>([
  ['customer-not-yet-on-server', (deps) => sell(deps, { ln: [] }, unsent)],
  ['no-lines', (deps) => sell(deps, {})],
  ['product-not-yet-on-server', (deps) => sell(deps, { ln: [rice, { ...rice, c: 'NEW' }] })],
  [
    'unconvertible-line',
    (deps) =>
      sell(deps, {
        ln: [
          { ...rice, q: '0.000' },
          { ...rice, c: 'GONE' },
        ],
      }),
  ],
  ['unconvertible-line', (deps) => sell(deps, { ln: [{ ...rice, r: '12,50' }] })],
  ['missing-tax-rate', (deps) => documentPosting.sale(deps, { no: '', mixed: true, ln: [rice] }, null)],
  ['supplier-not-yet-on-server', (deps) => buy(deps, { ln: [rice] }, unsent)],
  ['Supplier tax amount is outside the supported range', (deps) => buy(deps, { ln: [rice], taxMinor: 2 ** 53 })],
  [
    'Durable purchase storage is unavailable. Keep this draft and reconnect.',
    (deps) => buy({ ...deps, authority: {} }, { ln: [rice], durable: true }),
  ],
  ['party-not-yet-on-server', (deps) => documentPosting.paymentDurable(deps, { no: '', dir: 1 }, unsent)],
  ['unconvertible-amount', (deps) => pay(deps, { amt: '0.00' })],
  ['period-closed', (deps) => pay(deps, { dt: '2025-12-31' })],
  ['no-bridge', (deps) => pay({ ...deps, authority: undefined }, {})],
])('refused before the engine is asked: %s', async (reason, post) => {
  const { deps, asked } = openSeam();
  // `await` takes plain answers and promises alike, so one table serves both the direct and the
  // durable calls.
  expect(await post(deps)).toEqual({ ok: false, reason, engaged: false });
  expect(asked).toEqual([]);
});

test('a quantity is a plain number above zero', () => {
  const { deps } = openSeam();
  const passes = (q: string) => sell(deps, { ln: [{ ...rice, q }] }).ok;
  expect(['0.5', '12', '1.23456'].map(passes)).toEqual([true, true, true]);
  // `some` has to be false, so not one of these may pass. '1,000' fails as a quantity, though a
  // price may be written with such a comma.
  expect(['00', '0.0', '.5', '1.', '1,000', '-1', '1e3'].some(passes)).toBe(false);
});

test('a sale declares one rate, or one for each line where they differ', () => {
  const { deps, asked } = openSeam({ tillLocation: () => 'godown' });
  // The price '1,250.00' goes out as 125,000 minor units, and the rate of 18 as 180,000.
  const sale: SaleDraft = { no: 'INV-1', rate: 18, ln: [rice], discountMinor: '500', calculationVersion: 2 };
  expect(documentPosting.sale(deps, sale, null)).toMatchObject({ ok: true, id: 'posted', engaged: false });
  // The same record again is the same document.
  documentPosting.sale(deps, sale, null);
  // Rates differ between rice and milk, so each line carries its own and the sale as a whole has
  // none.
  sell(deps, { mixed: true, ln: [rice, milk] });
  // This rate can't be read, so the body names none; the sale isn't refused for it.
  sell(deps, { rate: 'unknown', ln: [milk] });

  const [first, again, mixed, unreadable] = asked.map(([, body]) => body);
  expect(first).toEqual({
    calculation_version: 2,
    id: 'minted',
    customer_id: null,
    sale_date: '2026-03-02',
    discount_minor: '500',
    items: [{ product_id: 'rice', qty: '2', unit_price_minor: 125_000 }],
    warehouse_id: 'godown',
    tax_rate_ppm: 180_000,
  });
  expect(again).toEqual(first);
  expect(mixed).not.toHaveProperty('tax_rate_ppm');
  expect(mixed).toMatchObject({
    customer_id: 'ali',
    items: [{ tax_rate_ppm: 180_000 }, { product_id: 'milk', qty: '0.5', tax_rate_ppm: 0, tax_code: 'ZERO' }],
  });
  expect(unreadable).not.toHaveProperty('tax_rate_ppm');
});

test('a purchase declares the rate of the business, and names zero-rated goods only for who is registered', async () => {
  const { deps, asked } = openSeam();
  // Rice and milk together go out at 180,000, while milk alone, below, goes out at 0. The tax
  // given as the text '0' becomes the number 0.
  await buy(deps, { ln: [rice, milk], taxMinor: '0', priceMode: 'inclusive' });
  expect(await buy(deps, { ln: [milk], durable: true })).toMatchObject({ ok: true, engaged: true });
  // Still a rate of 0, but without the code ZERO, which depends on `zeroTaxCode`.
  await buy({ ...deps, zeroTaxCode: false }, { ln: [milk] });
  expect(asked.map(([, body]) => body)).toEqual([
    expect.objectContaining({ supplier_id: 'ali', tax_rate_ppm: 180_000, tax_minor: 0, price_mode: 'inclusive' }),
    expect.objectContaining({ tax_rate_ppm: 0, tax_code: 'ZERO' }),
    expect.not.objectContaining({ tax_code: 'ZERO' }),
  ]);
});

test('a payment names its source and what it settles; without a device that can keep it, it fails', async () => {
  const { deps, asked } = openSeam();
  // A `dir` of -1 makes it a disbursement; `sourceId` becomes the cash account, and the amount
  // '500' becomes 50,000 minor units.
  pay(deps, { dir: -1, sourceId: 'till', purchaseId: 'bill', dt: '2026-03-01' });
  expect(asked).toEqual([
    [
      '/payments',
      {
        id: 'minted',
        direction: 'disbursement',
        party_id: 'ali',
        payment_date: '2026-03-01',
        amount_minor: 50_000,
        method: 'bank',
        cash_account_id: 'till',
        purchase_id: 'bill',
      },
    ],
  ]);
  const payment = { no: '', dir: 1, amt: 5 };
  // Rejects, where a durable purchase without storage only answers `ok: false`. A caller has to be
  // ready for both.
  await expect(documentPosting.paymentDurable({ ...deps, authority: {} }, payment, ali)).rejects.toThrow(
    'Durable local payment review is unavailable. Update the app; nothing was posted.',
  );
});

test('the engine’s own answer is handed on, because its reason may change later', () => {
  const refusal = { ok: false, reason: 'PHARMACY_CONNECTION_REQUIRED', engaged: true };
  // `toBe` asks for the very same object: a copy would keep the old reason if the engine changed
  // it later.
  expect(documentPosting.create({ authority: { writeThrough: () => refusal } }, '/sales', {})).toBe(refusal);
  const authority = { writeThrough: () => ({ ok: false }) };
  // An answer without a reason can't be handed on as it is; it is completed with 'refused' and
  // `engaged: false`.
  expect(documentPosting.create({ authority }, '/sales', {})).toEqual({ ok: false, reason: 'refused', engaged: false });
});

test.each([true, false])('an unbalanced entry is refused; the engine is there: %s', (engaged) => {
  // A `journalBody` of null means that the entry can't be put into a body. Whether the engine is
  // there is asked separately and only reported in `engaged`.
  const authority = { journalBody: () => null, isWriteThroughEnabled: () => engaged };
  expect(documentPosting.journal({ authority }, {})).toEqual({ ok: false, reason: 'unconvertible-amount', engaged });
  expect(documentPosting.journal({ authority: {} }, {}).reason).toBe('no-bridge');
});
