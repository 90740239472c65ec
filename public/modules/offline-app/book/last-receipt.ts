import { makerOf } from '../../../shared/put-off.ts';
import { lastReceiptIn } from '../../../shared/receipt-number.ts';
import type { SalesInvoice, ShellBook } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

type Numbered = Pick<Shell, 'D' | 'SEQ'>;

/** The first and the last sale of the list when it was looked through. */
const ends = new WeakMap<ShellBook, readonly (SalesInvoice | undefined)[]>();

/**
 * `SEQ` learns the receipts of the listed sales, also of those that others made. It is saved with the list, so after the PIN the
 * next number needs none of the sales that are still being read. Most may have no receipt, so those of all years are looked
 * through, but only once: what is sold here comes to the front of the list then, and what others sell to its end.
 */
export function learnReceipts({ D, SEQ }: Numbered): void {
  if (makerOf(D, 'invoices')) return;
  const { invoices } = D;
  const [first, last] = ends.get(D) ?? [];
  const from = first ? invoices.indexOf(first) : -1;
  const to = last ? invoices.lastIndexOf(last) : -1;
  ends.set(D, [invoices[0], invoices.at(-1)]);
  const isKnown = from >= 0 && to >= 0;
  learnFrom(isKnown ? [...invoices.slice(0, from), ...invoices.slice(to + 1)] : invoices, SEQ);
}

/** How many sales a slow phone looks at before a tap has waited too long. */
const AT_ONCE = 8_000;

/** Looks through the sales of all years ahead, step by step: the first one sold here would wait for it. */
export function* receiptsAhead({ D, SEQ }: Numbered): Generator<void> {
  if (makerOf(D, 'invoices')) return;
  const seen = D.invoices.slice();
  for (let at = 0; at < seen.length; at += AT_ONCE) {
    learnFrom(seen.slice(at, at + AT_ONCE), SEQ);
    yield;
  }
  ends.set(D, [seen[0], seen.at(-1)]);
  // They lie packed, and the first sale reads them.
  for (let latest = 100; latest <= SALES_AHEAD; latest += 100) {
    yield;
    lastInDeviceBook(latest);
  }
}

function learnFrom(sales: readonly SalesInvoice[], SEQ: Numbered['SEQ']): void {
  for (const { ref } of sales) {
    const number = ref?.startsWith('INV-') ? Number(ref.slice(4)) : 0;
    if (number > (SEQ.inv || 0) && Number.isSafeInteger(number)) SEQ.inv = number;
  }
}

/** The device book may have sales that the lists still lack, such as the last one before the page ended. */
const SALES_AHEAD = 1_000;

/** The highest number that a receipt has, as far as this device knows. */
export function lastReceipt(shell: Numbered): number {
  learnReceipts(shell);
  return Math.max(shell.SEQ.inv || 0, lastInDeviceBook(SALES_AHEAD));
}

function lastInDeviceBook(latest: number): number {
  const { __ZARLEN_V6_LOCAL__: book } = globalThis;
  return book ? lastReceiptIn(book.raw(), latest) : 0;
}
