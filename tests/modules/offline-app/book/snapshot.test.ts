/*
 * Checks how a long list of invoices is read after the rest of a book, so that a large shop can
 * start with its goods. The shared book holds a maker in place of the list, set by `putOff`; the
 * list comes into being when someone reads the property or when the reading in the background
 * reaches it. Some tests drive that reading directly with `readPutOff`, others through
 * `createDocumentsBehind`, which also waits for the state of the device book. A fake platform
 * supplies the time there, so nothing moves on until a test advances it.
 */
import { expect, test, vi } from 'vitest';
import { createDocumentsBehind } from '../../../../public/modules/offline-app/book/documents-behind.ts';
import { emptyBook } from '../../../../public/modules/offline-app/book/records.ts';
import { readPutOff, replaceLists } from '../../../../public/modules/offline-app/book/snapshot.ts';
import { makerOf, putOff } from '../../../../public/shared/put-off.ts';
import type { SalesInvoice } from '../../../../public/shared/shell-records.ts';
import { fakePlatform } from '../../../fakes/platform.ts';

/** A shop's sales, of which the first came back from the server, behind its goods. */
function putOffBook() {
  const sales = Array.from({ length: 9_000 }, (_, at) => ({ no: `INV-${at}`, uid: `s${at}`, sy: 'then' }));
  const data = { items: [{ c: 'TEA', n: 'Tea' }], invoices: [] as SalesInvoice[] };
  // The uid `s0` occurs twice, first as INV-0 and last as INV-9000. That makes 9,001 rows but
  // 9,000 different sales, and the tests tell by the count whether the two copies were merged.
  putOff(data, 'invoices', () => [...sales, { no: 'INV-9000', uid: 's0', sy: 'now' }]);
  const book = emptyBook();
  replaceLists(book, data);
  return { book, copy: { payload: { v: 1, data } } };
}

test('the sales of a large shop follow behind its goods, and come whole, with what is sold meanwhile', async () => {
  const { book, copy } = putOffBook();
  // `makerOf` tells whether the list is still put off. Looking at `book.invoices` instead would
  // make the list and spoil the test.
  const make = makerOf(book, 'invoices');
  expect([book.items.length, make !== undefined]).toEqual([1, true]);
  // A sale made meanwhile goes in front by wrapping the earlier maker, which is called only when
  // the list is needed. Dropping the earlier maker here would lose all older sales.
  putOff(book, 'invoices', () => [{ no: 'INV-9001', uid: 'new' } as SalesInvoice, ...(make?.() ?? [])]);
  await readPutOff(book, copy, async () => true);
  // 9,000 different sales and the new one make 9,001. INV-9000 stands second because the later
  // copy of `s0` takes the place of the first.
  expect([makerOf(book, 'invoices'), book.invoices.length]).toEqual([undefined, 9_001]);
  expect(book.invoices.slice(0, 2).map(({ no }) => no)).toEqual(['INV-9001', 'INV-9000']);
});

test('who reads sales before they are there has all of them, and keeps what is changed there', async () => {
  const { book, copy } = putOffBook();
  let seen: SalesInvoice[] = [];
  await readPutOff(book, copy, async () => {
    // Reading the property in the middle of the background work makes the list at once, with both
    // copies of `s0`, hence 9,001 rows.
    seen = book.invoices;
    Object.assign(seen[0] ?? {}, { no: 'INV-CHANGED' });
    return true;
  });
  expect(seen).toHaveLength(9_001);
  // It must be the very same array: if the reading put its own list there at the end, the change
  // made to the first sale would be gone.
  expect(book.invoices).toBe(seen);
  expect(book.invoices[0]?.no).toBe('INV-CHANGED');
});

test('the device book, without which nobody can sell, opens before the sales of a large shop are read', async () => {
  const { book, copy } = putOffBook();
  const platform = fakePlatform();
  const documents = createDocumentsBehind({ D: book, SEQ: {}, platform } as never);
  // While this state is `initializing` the reading holds back, so after five seconds the sales are
  // still to come. Once it is `booted` they follow, merged to 9,000.
  vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'initializing' });
  documents.follow(copy as never, () => true);
  await platform.advance(5_000);
  expect(documents.areComing()).toBe(true);
  vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'booted' });
  await platform.advance(5_000);
  expect([documents.areComing(), book.invoices.length]).toEqual([false, 9_000]);
  vi.unstubAllGlobals();
});

test('a device book that takes very long to open holds up the sales of a large shop only once', async () => {
  const { book, copy } = putOffBook();
  const platform = fakePlatform();
  let steps = 0;
  // Each takes a slow phone some time.
  const clock = { ...platform.clock, elapsed: () => platform.clock.elapsed() + 10 * steps };
  // Each call counts as one step and puts the clock 10 ms ahead; the twentieth returns false,
  // which ends the reading.
  const readOn = () => {
    steps += 1;
    return steps < 20;
  };
  const documents = createDocumentsBehind({ D: book, SEQ: {}, platform: { ...platform, clock } } as never);
  vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'initializing' });
  documents.follow({ ...copy, readOn } as never, () => true);
  // The device book never gets past `initializing` here. The test before shows that one wait may
  // outlast five seconds, so twenty waits would not fit into fifteen; all twenty steps are reached
  // only if the waiting isn't repeated at each.
  await platform.advance(15_000);
  expect([steps, documents.areComing()]).toEqual([20, false]);
  vi.unstubAllGlobals();
});
