import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';
import type { LetterheadSettings } from './letterhead.ts';
import { printArea } from './print-area.ts';
import { exportSavedSalePdf } from './sale-document.ts';
import { fillPrintArea } from './sale-print.ts';

interface Reprint {
  get(path: string): Promise<unknown>;
  readonly settings: LetterheadSettings;
  readonly platform: Platform;
  /** Throws once the business or its person has gone. */
  assertCurrent(): void;
}

/** Gives the customer the receipt of a saved sale once more, under the number that stood on the first one. */
export async function reprintSale(id: string, { get, settings, platform, assertCurrent }: Reprint): Promise<void> {
  async function read() {
    const sale = await get(`/sales/${id}/print`);
    if (!isRecord(sale) || sale.id !== id) throw new Error('Selected receipt identity has changed');
    return { ...sale, invoice_no: receiptNumberIn(sale.notes) ?? sale.invoice_no };
  }
  if (platform.phone) {
    await exportSavedSalePdf(read, settings, 'receipt', 'share', platform, undefined, assertCurrent);
    return;
  }
  const sale = await read();
  assertCurrent();
  fillPrintArea(sale, settings);
  printArea();
}
