import { priceSale } from '../../../packages/database/offline/sale-pricing.ts';
import type { OfflineSale } from '../../../packages/database/offline/sale-terms.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { confirmDate } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { postSale } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { partId } from '../money/split-payments.ts';
import { SALES } from './sales.ts';

/** What is billed: a completed job, a period of a rental, an hour of work. */
interface BillingSource {
  readonly kind: string;
  readonly id: string;
  /** What people know it by. */
  readonly name: string;
}

/**
 * Bills a source as one sale, through the same posting as every other. It is never billed twice, whoever asks and whether or
 * not the last answer came; once its sale was taken back it may be billed anew.
 *
 * ```ts
 * post('/jobs/:id/invoice', { body }, (call) => {
 *   const job = findJob(call, call.params.id);
 *   const terms = { customerId: job.customer_id, saleDate: call.body.invoice_date, taxMinor: job.tax_minor, serviceLines };
 *   return { job_id: job.id, ...billSource(call, { kind: 'job', id: job.id, name: job.job_no }, terms) };
 * }),
 * ```
 *
 * An order is billed in parts: each names the id of its sale, by which a repeat is known. With `expectedNetMinor` only what the
 * person reviewed is billed.
 */
export function billSource(
  call: Call,
  source: BillingSource,
  terms: Omit<OfflineSale, 'currency'> & { readonly saleDate: string },
  expectedNetMinor?: number,
) {
  const sale = { ...terms, currency: call.tenant.currency };
  const { totalMinor, taxMinor } = priceSale(sale);
  const netMinor = totalMinor - taxMinor;
  if (expectedNetMinor !== undefined && expectedNetMinor !== netMinor) {
    refuse(409, 'AMOUNT_CHANGED', `${source.name} comes to ${majorText(call, netMinor)} now. Review it again.`);
  }
  const billings = billingsOf(call, source);
  const present = billings.find(({ status }) => status !== 'void');
  if (present && (present.total_minor !== totalMinor || present.sale_date !== terms.saleDate)) {
    refuse(409, 'ALREADY_BILLED', `${source.name} is billed already, as ${present.invoice_no}.`);
  }
  confirmDate(call, terms.saleDate);
  const id = terms.id ?? String(present?.id ?? saleIdOf(source, billings.length));
  const { replayed } = postSale(call, { ...sale, id });
  if (!replayed) recordChange(call, { entity: 'sale', id, action: 'post', reference: source.name });
  return {
    sale_id: id,
    invoice_no: SALES.find(call, id)?.invoice_no,
    currency: sale.currency,
    net_minor: String(netMinor),
    total_minor: String(totalMinor),
    replayed,
  };
}

/** The sales that a source was billed as: the last one holds, all before it were taken back. */
export function billingsOf(call: LedgerCall, source: Omit<BillingSource, 'name'>): SqlRow[] {
  const sales: SqlRow[] = [];
  for (;;) {
    const sale = SALES.find(call, saleIdOf(source, sales.length));
    if (!sale) return sales;
    sales.push(sale);
  }
}

const saleIdOf = ({ kind, id }: Omit<BillingSource, 'name'>, at: number) => partId(`${kind}:${id}`, at);
