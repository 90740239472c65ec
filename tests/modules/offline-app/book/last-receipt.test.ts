// @vitest-environment happy-dom
import { IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { offlineSale } from '../../../../packages/database/posting/sale.ts';
import { installLocalDocuments } from '../../../../public/modules/offline-app/forms/local-documents.ts';
import { receiptNote } from '../../../../public/shared/receipt-number.ts';
import { ownedKeys } from '../../../../public/shared/storage-keys.ts';
import { idOf } from '../../../database/book.ts';
import { karim } from '../../../fakes/karim.ts';
import { openDevice } from '../../../sync/appliers/feed.ts';
import { newBrowser, openShop, type Page, PIN } from '../owner.ts';

// Each test gets a browser of its own and the key range class of fake-indexeddb as a global, which
// the hook below takes away again.
beforeEach(() => {
  newBrowser();
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * Goes through the PIN gate of the reloaded page. Both waits are needed, since the PIN can be
 * typed only once the gate is shown, and the book opens some time after the press. Go on with the
 * returned page, not with the one passed in.
 */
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
  // Without notes the key is left out altogether, so the sale isn't handed a `notes` that is
  // undefined.
  offlineSale(device, { saleDate: '2026-03-09', items, ...(notes && { notes }) });
}

test('a sale that only the device book has kept keeps its number', async () => {
  const page = await openShop(installLocalDocuments);
  const later = await reopen(page);
  // The count kept in the browser stands at 1, so the 1052 expected below can come only from the
  // sales in the device book.
  later.platform.storage.local.write(ownedKeys.documentNumbers(karim.tenantId), '{"till":1}');
  const device = openDevice();
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', device);
  // Just the first note is made by `receiptNote`. The third names a higher number in free text;
  // were it counted, the next receipt would be INV-9001 and not 1051 + 1.
  for (const notes of [receiptNote('INV-1051'), undefined, 'Receipt INV-9000 attached', 'Receipt attached']) {
    sellIn(device, notes);
  }
  expect(later.shell.nextNo('inv', 'INV')).toBe('INV-1052');
});
