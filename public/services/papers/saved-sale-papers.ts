import { isRecord } from '../../../packages/shared/record.ts';
import type { DeliveryResult } from '../../core/save-file.ts';
import { ui } from '../../core/ui.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';
import { fiscalClock } from '../fiscal-date.ts';
import { validators } from '../response-validators.ts';
import { savedSaleCustomer } from '../sale-customer.ts';
import type { OwnedWorkflow } from '../view-workflow.ts';
import { printArea } from './print-area.ts';
import { SETTLED_BY } from './receipt-share.ts';
import { reviewedDocumentIdentity } from './reviewed-letterhead.ts';
import { exportSavedSalePdf, type PaperChoice, salePaper } from './sale-document.ts';
import { fillPrintArea } from './sale-print.ts';
import type { SaleDocumentKind } from './sale-reading.ts';
import { printThermalReceipt } from './thermal-receipt.ts';

export type NamedSale = Record<string, unknown> & { customer_id?: string | null };

interface PaperOf {
  readonly id: string;
  /** By which the person knows the sale, where it was shown. */
  readonly number?: string;
  readonly noun: SaleDocumentKind;
  /** What went back over the counter: a till knows it of its latest sale, and a restaurant of its orders. */
  readonly change?: string;
}

/** The papers of the sale that a dialog or a search shows. Each is made from the sale as the server has it now, and only while it is the same. */
export function savedSalePapers(
  { active, assertActive, get }: Pick<OwnedWorkflow, 'active' | 'assertActive' | 'get'>,
  { id, number, noun, change }: PaperOf,
) {
  const platform = browserPlatform();

  async function read(action: '' | '/print' | '/export'): Promise<NamedSale> {
    const path = `/sales/${encodeURIComponent(id)}${action}`;
    const sale: NamedSale = validators.itemWithChildren(await get(path), `GET ${path}`);
    if (!Array.isArray(sale.items) || sale.items.length === 0) throw new Error('Receipt lines are unavailable');
    const isSame = sale.id === id && (!number || sale.invoice_no === number);
    if (!isSame) throw new Error(`Selected ${noun} identity has changed`);
    // The customer may have a paper already, under the number of the till.
    const known: NamedSale = { ...sale, invoice_no: receiptNumberIn(sale.notes) ?? sale.invoice_no };
    return savedSaleCustomer(known, { get });
  }

  /** With all that its customer reads on paper: the hour, how it was paid, and the change. */
  async function readForPaper(action: '/print' | '/export') {
    const sale = await read(action);
    const payment_method = SETTLED_BY[String(sale.payment_method)] ?? '—';
    return { ...sale, sale_date: soldOn(sale), payment_method, change };
  }

  /** The settings, with the letterhead that they confirm. */
  async function readBusiness() {
    let settings: Record<string, unknown> = {};
    const reviewed = await reviewedDocumentIdentity({
      isCurrent: active,
      async getSettings() {
        const answered = await get('/settings');
        if (isRecord(answered)) settings = answered;
        return answered;
      },
      platform,
    });
    return { settings, ...reviewed };
  }

  return {
    read,

    /** A phone shares the paper instead of printing it. */
    async print(layout: PaperChoice): Promise<void> {
      const sale = await readForPaper('/print');
      const { settings, identity, note } = await readBusiness();
      assertActive();
      if (platform.phone) {
        const paper = salePaper(layout);
        await exportSavedSalePdf(async () => sale, settings, paper, 'share', platform, undefined, assertActive);
        return;
      }
      // A hint for the person who prints the paper. It doesn't stand on it.
      if (note) ui.toast(note);
      if (noun === 'invoice') {
        fillPrintArea(sale, settings, { identity, layout });
        printArea();
      } else if (!printThermalReceipt(sale, settings, identity)) {
        throw new Error('Printing is unavailable on this screen');
      }
    },

    async deliver(kind: SaleDocumentKind, action: 'download' | 'share'): Promise<DeliveryResult['status']> {
      const { settings } = await readBusiness();
      const sale = () => readForPaper('/export');
      return (await exportSavedSalePdf(sale, settings, kind, action, platform, undefined, assertActive)).status;
    },
  };
}

/** On the business's clock. Of a sale that was entered on another day, nobody knows the hour. */
function soldOn({ sale_date: day, sold_at: moment }: NamedSale): unknown {
  const clock = fiscalClock(Date.parse(String(moment)));
  return clock.startsWith(`${day}T`) ? clock : day;
}
