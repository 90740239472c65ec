// @vitest-environment happy-dom
import { IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlineSale } from '../../../../packages/database/posting/sale.ts';
import { noteCounted } from '../../../../public/modules/offline-app/book/document-counts.ts';
import { installLocalDocuments } from '../../../../public/modules/offline-app/forms/local-documents.ts';
import { makerOf } from '../../../../public/shared/put-off.ts';
import { receiptNote } from '../../../../public/shared/receipt-number.ts';
import type { SalesInvoice } from '../../../../public/shared/shell-records.ts';
import { idOf } from '../../../database/book.ts';
import { karim } from '../../../fakes/karim.ts';
import { openDevice } from '../../../sync/appliers/feed.ts';
import { newBrowser, openShop, type Page, PIN } from '../owner.ts';

beforeEach(() => {
  newBrowser();
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
});
afterEach(() => void vi.unstubAllGlobals());

async function reopen(page: Page) {
  const later = await page.reload();
  await later.session.activate(karim);
  await vi.waitFor(() => expect(later.gate()).toBe('Enter your PIN'));
  later.type(PIN);
  later.press('#pinGo');
  await vi.waitFor(() => expect(later.shell.bookIsOpen()).toBe(true));
  return later;
}

/** Sells in the device book; `notes` hold the number of the receipt. */
function sellIn(device: ReturnType<typeof openDevice>, notes?: string) {
  device.db.run("UPDATE products SET negative_stock = 'allow'");
  const items = [{ productId: idOf('rice'), qty: '1', unitPriceMinor: 3000 }];
  offlineSale(device, { saleDate: '2026-03-09', items, ...(notes && { notes }) });
}

test('right after the PIN no receipt gets a number of another till, however many sold without one since', async () => {
  const page = await openShop(installLocalDocuments);
  const others = Array.from({ length: 12_000 }, (_, at) => ({ no: `INV-${at}`, uid: `s${at}`, sy: 'then' }));
  page.shell.D.invoices = [
    { no: 'INV-000001', ref: 'INV-5000', uid: 'first', sy: 'then' },
    ...others,
  ] as SalesInvoice[];
  await page.shell.persistNow();

  const later = await reopen(page);
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', openDevice());
  expect(later.shell.nextNo('inv', 'INV')).toBe('INV-5001');
  expect(makerOf(later.shell.D, 'invoices'), 'nobody waits for the sales of all years').toBeDefined();
});

test('a sale that only the device book has kept keeps its number', async () => {
  const page = await openShop(installLocalDocuments);
  const later = await reopen(page);
  const device = openDevice();
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', device);
  for (const notes of [receiptNote('INV-1051'), undefined, 'Receipt INV-9000 attached', 'Receipt attached']) {
    sellIn(device, notes);
  }
  expect(later.shell.nextNo('inv', 'INV')).toBe('INV-1052');
});

test.for([
  ['none of the payments', true, true],
  ['all of them once, where an older release has saved them', false, false],
] as const)('right after the PIN the number of a payment needs %s', async ([, isCounted, isPutOff]) => {
  const page = await openShop(installLocalDocuments);
  const { D } = page.shell;
  D.payments = Array.from({ length: 12_000 }, (_, at) => ({
    no: `RCT-${at}`,
    uid: `p${at}`,
    sy: 'then',
    dir: at % 3 ? 1 : -1,
  }));
  await page.shell.persistNow();

  const later = await reopen(page);
  if (!isCounted) noteCounted(later.shell.D, false);
  const numbers = [
    later.shell.nextNo('rcpt', 'RCT'),
    later.shell.nextNo('pay', 'PAY'),
    later.shell.nextNo('rcpt', 'RCT'),
  ];
  expect(numbers).toEqual(['RCT-8906', 'PAY-4319', 'RCT-8907']);
  expect(makerOf(later.shell.D, 'payments') !== undefined).toBe(isPutOff);
});
