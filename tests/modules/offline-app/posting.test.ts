/*
 * Checks that sales and purchases written by the shell are accepted by the real accounting engine,
 * with the same tax figures on both sides. openDesk fills a device book with tax rates and a
 * registration status, publishes the offline services as globals and opens a shell whose lists
 * hold two goods. sell then builds an invoice from the shell's own rates and writes it through to
 * the engine. The shell and the engine each get their own copy of the registration history, and
 * the two must agree.
 */
import { Window } from 'happy-dom';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { installStorage } from '../../../public/modules/offline-app/book/storage.ts';
import { installTillLocation } from '../../../public/modules/offline-app/counter/till-location.ts';
import { installTaxState } from '../../../public/modules/offline-app/settings/tax-state.ts';
import { installWriteThrough } from '../../../public/modules/offline-app/sync/post-documents.ts';
import { installRecordMarks } from '../../../public/modules/offline-app/sync/record-marks.ts';
import { installUpload } from '../../../public/modules/offline-app/sync/upload.ts';
import { installPosting } from '../../../public/services/ledger/shell-posting.ts';
import { createV6OfflineCreate } from '../../../public/services/offline/offline-authority.ts';
import { offlineSalesContext } from '../../../public/services/offline/offline-sales-caches.ts';
import { createOfflineStockDrafts } from '../../../public/services/offline/offline-stock-policy-drafts.ts';
import { createWriteThrough } from '../../../public/services/offline/post-to-engine.ts';
import type { StockItem } from '../../../public/shared/shell-records.ts';
import { idOf, SHOP } from '../../database/book.ts';
import { DAY, remember } from '../../database/posting/till.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openCounter } from '../../services/offline/offline-counter.ts';
import { openShell } from './shell.ts';

// No DOM environment is declared for these tests, so a document is made here. The two globals are
// cleared beforehand because unstubbing would not remove them.
beforeEach(() => {
  vi.stubGlobal('document', new Window().document);
  for (const name of ['ZarlenTill', 'DodevaVhellPosting']) Reflect.deleteProperty(globalThis, name);
});
afterEach(() => void vi.unstubAllGlobals());

/** The shell in front of the real engine, with rice for 10.00, and tea for 4.00 that is zero-rated. */
function openDesk(registration: string) {
  const { book } = openCounter();
  // Rates are in parts per million: '100000' is 10 percent. The mode is exclusive, so tax is added
  // on top of the price.
  const rule = (tax_code: string, rate_ppm: string) => ({
    tax_code,
    rate_ppm,
    mode: 'exclusive',
    valid_from: '2026-01-01',
    review_state: 'recorded',
  });
  remember(book, offlineSalesKeys.context(SHOP), {
    version: 1,
    tenantId: SHOP,
    rates: [rule('STD', '100000'), rule('ZERO', '0')],
    location: { history: [{ effective_from: '2026-01-01', registration_status: registration }] },
    settings: { functional_currency: 'PKR' },
  });
  const platform = fakePlatform({ now: `${DAY}T09:00:00.000Z` });
  // The engine works on the same book that was filled above, so the rates remembered there are the
  // ones it finds when a sale is posted.
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create: createV6OfflineCreate(() => book, offlineEngine) });
  vi.stubGlobal('__ZarlenWriteThrough', createWriteThrough(platform, createOfflineStockDrafts(platform)));
  vi.stubGlobal('__ZarlenOfflineSales', { context: offlineSalesContext });
  vi.stubGlobal('__zarlenZeroTaxCode', true);
  installPosting();
  const shell = openShell(
    '',
    [installStorage, installRecordMarks, installUpload, installWriteThrough, installTaxState, installTillLocation],
    platform,
  );
  // The server has told of them since the device book was filled, and nobody can read how many there are.
  const told = { s: '0.30000000000000004', upto: 9, sy: DAY };
  // t is 1 for taxed goods and 0 for zero-rated ones. The uid comes from idOf, so the lists name
  // the goods by id and not just by code.
  const item = (name: string, p: string, t: 0 | 1): StockItem => ({ c: name, n: name, p, t, uid: idOf(name), ...told });
  shell.D.items = [item('rice', '10.00', 1), item('tea', '4.00', 0)];
  // The shell's side of the registration that the book's sales context already holds.
  shell.S.taxLocationPolicy = [{ effective_from: '2026-01-01', registration_status: registration, country_code: 'PK' }];

  /** As the counter does it. */
  function sell(...codes: string[]) {
    // An unknown code is rated as an empty item instead of failing here.
    const rates = codes.map((code) => shell.rateFor(shell.item(code) ?? {}));
    const ln = codes.map((c) => ({ c, q: '1', r: shell.item(c)?.p ?? '' }));
    // One line whose rate differs from the general one is enough to make the invoice mixed.
    const mixed = rates.some((rate) => rate !== shell.S.gst);
    return shell.writeThroughSale({ no: 'INV-1', calculationVersion: 2, rate: shell.S.gst, mixed, ln }, null);
  }
  return { shell, sell };
}

// Rice and tea come to 14.00. Registered, only the rice is taxed: 10 percent of 10.00 is 1.00,
// total 15.00. Tea alone stays at 4.00. For the business that is not registered the tax covers the
// whole 14.00, which gives 1.40 and 15.40.
test.each([
  ['registered', ['rice', 'tea'], { subtotal: '14.00', tax_amount: '1.00', total: '15.00' }],
  ['registered', ['tea'], { tax_amount: '0.00', total: '4.00' }],
  ['not_registered', ['rice', 'tea'], { tax_amount: '1.40', total: '15.40' }],
])('the engine takes what the shell posts for a business that is %s: %j', (registration, codes, figures) => {
  const { shell, sell } = openDesk(registration);
  // Whatever rate the settings page still shows.
  for (const gst of [18, 10]) {
    shell.S.gst = gst;
    expect(sell(...codes)).toMatchObject({ ok: true, result: figures });
  }
});

test('goods that the download has brought to the lists only are bought and sold', () => {
  const { shell, sell } = openDesk('registered');
  // Unlike rice and tea these are new to the shell's lists, with the whole stock of '3' also under
  // fed.
  const goods = (c: string): StockItem => ({
    c,
    n: c,
    p: '4.00',
    t: 1,
    s: '3',
    fed: '3',
    upto: 9,
    uid: idOf(c),
    sy: DAY,
  });
  shell.D.items.push(goods('salt'), goods('sugar'));
  expect(sell('salt')).toMatchObject({ ok: true });
  const mill = { c: 'MILL', n: 'Ravi Mills', uid: idOf('mill'), sy: DAY };
  // The supplier is handed over directly and stands in no list. The bill is for 2 at 2.00 with a
  // rate of zero.
  const bill = { no: 'GRN-1', taxRatePpm: 0, ln: [{ c: 'sugar', q: '2', r: '2.00' }] };
  expect(shell.writeThroughPurchase(bill, mill)).toMatchObject({ ok: true });
});
