import { lastReceiptIn } from '../../../shared/receipt-number.ts';

/** As many sales as a shop makes in days. */
const LOOKED_AT = 1_000;

/**
 * The highest number of this till's series that the device book knows. A power cut takes away what the browser was still writing
 * about the last receipt, and a phone that was put back to an earlier day has forgotten more.
 */
export function lastReceipt(series: string, latest = LOOKED_AT): number {
  const { __ZARLEN_V6_LOCAL__: book } = globalThis;
  return book ? lastReceiptIn(book.raw(), series, latest) : 0;
}

/** The sales lie packed, and the first one made here would read them all at once. */
export function* receiptsAhead(): Generator<void> {
  for (let latest = 100; latest <= LOOKED_AT; latest += 100) {
    yield;
    lastReceipt('INV', latest);
  }
}
