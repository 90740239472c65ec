/*
 * Jobs are kept as documents with their lines in JSON, and a completed one is billed as a sale.
 * Amounts are in minor units, and a line's saved tax is what comes on top of its price. Billing
 * first works out the lines' tax anew for the invoice's day, then finds the tax code that fits,
 * and passes both on to billSource. People can't set "invoiced": tellJob and the list derive it
 * from a sale that isn't void, so voiding that sale brings the stored status back.
 */
import { PPM } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { taxInside } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { coversDay, ratePpm, serviceTaxCode } from '../../../packages/accounting-core/tax-review.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import type { Job } from '../../../public/modules/jobs/job-row.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { ServiceJob } from '../../../public/services/service-record-contract.ts';
import { JOB_STATUSES } from '../../../public/shared/work-orders.ts';
import { recordChange } from '../../business/audit.ts';
import { permissionsOf } from '../../business/roles.ts';
import { digits, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { majorText, priceOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { LedgerCall } from '../feed.ts';
import { keepDocument, type OwnDocument, ownList, readOwn, repeatedOwn, updateDocument } from '../own-documents.ts';
import { needListed } from '../parties.ts';
import { billingsOf, billSource, billTerms, needExpected } from '../sales/billing.ts';
import { keepLineTaxes } from '../sales/returnable.ts';
import { type EnteredLine, priceWork } from '../sales/work-line.ts';
import { findService } from '../services.ts';
import { worthOf } from '../stock/stock-moves.ts';
import { everyTaxRate, rateSince, taxRates, taxRuleOn } from '../tax/tax-rates.ts';
import { needLatest, withRevision } from '../versions.ts';

/** Work for a customer. It is billed by itself, once it is completed; until then it posts nothing. */
export interface NewJob {
  readonly id: string;
  readonly title: string;
  readonly customerId: string;
  readonly lines: readonly NewJobLine[];
  /**
   * Left out, it is a draft. jobFromBooking passes "completed", so that its job can be invoiced at
   * once.
   */
  readonly status?: 'draft' | 'completed';
}

export interface NewJobLine extends EnteredLine {
  readonly serviceId: string;
  readonly taxMinor: number;
}

interface Content {
  readonly title: string;
  readonly lines: readonly JobLine[];
}

/**
 * The service's name is copied when the job is saved, so the line keeps it after the service is
 * renamed. Whether the service is taxable isn't copied; that is looked up again when billing.
 */
interface JobLine {
  readonly service_id: string;
  readonly service_name: string;
  readonly qty: string;
  readonly price_minor: number;
  readonly discount_minor: number;
  readonly tax_minor: number;
}

/** What a person can set. A job is invoiced as long as its sale stands. */
export const SET_STATUSES = JOB_STATUSES.filter((status) => status !== 'invoiced');

export function addJob(call: Call, job: NewJob): void {
  const { id, title, customerId, lines, status = 'draft' } = job;
  if (repeatedOwn(call, 'job', id, job)) return;
  needListed(call, customerId, 'customer');
  // All lines are built before a number is drawn, so a service that isn't found refuses the job
  // before anything is written.
  const content: Content = { title, lines: lines.map((line) => lineOf(call, line)) };
  keepDocument<Content>(call, {
    id,
    kind: 'job',
    number: nextNumber(call, 'JOB'),
    date: call.today,
    partyId: customerId,
    totalMinor: totalOf(content.lines),
    status,
    asked: job,
    content,
  });
  recordChange(call, { entity: 'job', id, action: 'create' });
}

function lineOf(call: Call, { serviceId, qty, priceMinor, discountMinor, taxMinor }: NewJobLine): JobLine {
  const service = findService(call, serviceId);
  if (!service) refuse(422, 'SERVICE_NOT_FOUND', 'One of the services is not in the list of this business.');
  const { qtyScaled } = priceWork(service.name, { qty, priceMinor, discountMinor });
  const rule = service.taxable ? taxRuleOn(call, workTaxCode(call, call.today), call.today) : undefined;
  const price = BigInt(worthOf(priceMinor, qtyScaled) - discountMinor);
  // Whoever names the tax that the price holds adds nothing to it.
  const isInside = rule?.mode === 'inclusive' && BigInt(taxMinor) === taxInside([price], ratePpm(rule));
  // At 18 percent held in the price, a line of 11800 entered with a tax of 1800 is saved with 0.
  // Otherwise worth would add the tax a second time and come to 13600. Another amount is saved as
  // it was entered.
  return {
    service_id: serviceId,
    service_name: service.name,
    qty: quantityText(qtyScaled),
    price_minor: priceMinor,
    discount_minor: discountMinor,
    tax_minor: isInside ? 0 : taxMinor,
  };
}

/**
 * Two at 5000, less 500, plus 1710 of tax, are 11210. Taking tax_minor off again gives the net
 * price, which taxedOn and invoiceJob rely on.
 */
const worth = ({ qty, price_minor, discount_minor, tax_minor }: JobLine) =>
  worthOf(price_minor, qtyToScaled(qty)) - discount_minor + tax_minor;

const totalOf = (lines: readonly JobLine[]) => lines.reduce((total, line) => total + worth(line), 0);

export function setJobStatus(
  call: Call,
  id: string,
  status: (typeof SET_STATUSES)[number],
  seen: string | undefined,
): void {
  const job = readOwn<Content>(call, 'job', id);
  if (job.status === status) return;
  // The sale is asked for through tellJob because the stored status doesn't tell of it: an
  // invoiced job is still "completed" in its document. Cancelled is final, while the other
  // statuses may follow each other in either direction.
  const { revision, sale_id } = tellJob(call, job);
  needLatest(job.number, revision, seen);
  if (sale_id) refuse(409, 'JOB_INVOICED', ['{number} is invoiced. Take back its sale first.', { number: job.number }]);
  if (job.status === 'cancelled') refuse(409, 'JOB_CANCELLED', ['{number} was cancelled.', { number: job.number }]);
  updateDocument(call, job, { status });
  const [before, after] = [{ status: job.status }, { status }];
  recordChange(call, { entity: 'job', id, action: 'update', before, after });
}

/** The code under which services are taxed on a day: many businesses have one of their own for them. */
export const workTaxCode = (call: LedgerCall, date: string): string => serviceTaxCode(taxRates(call), date) ?? 'STD';

/** A job may have been saved with the standard tax, before services had their own: that is what its customer was told. */
function chargedCode(
  call: LedgerCall,
  date: string,
  job: { taxable: number; taxMinor: number; lines: number },
): string {
  // With 10000 taxable and 1600 of tax over two lines, a service code at 5 percent expects 500 and
  // doesn't fit, while STD at 16 percent expects 1600 and does, so STD is taken. The difference
  // may be 2 here, one for each line. Where neither fits, the service code stays.
  const code = workTaxCode(call, date);
  const isCharged = (one: string) => {
    const due = (job.taxable * Number(taxRuleOn(call, one, date)?.rate_ppm ?? 0)) / 1_000_000;
    // Each line was rounded for itself.
    return Math.abs(due - job.taxMinor) <= job.lines;
  };
  return job.taxMinor > 0 && !isCharged(code) && isCharged('STD') ? 'STD' : code;
}

/**
 * An invoice charges the tax of its own day, where a line was saved with that of the day on which the job was written down.
 * What somebody typed otherwise stays.
 */
function taxedOn(call: LedgerCall, written: OwnDocument<Content>, date: string): JobLine[] {
  // A wrong rate may have been put right since.
  const rates = everyTaxRate(call).filter((rate) => coversDay(rate, written.date));
  // The rates of the service code come before those of STD, so that find prefers the service code
  // where a saved tax would fit both.
  const former = [workTaxCode(call, written.date), 'STD'].flatMap((code) =>
    rates.filter((rate) => rate.tax_code === code),
  );
  return written.content.lines.map((line) => {
    // Without tax, a line is left alone if its service is untaxed or no longer found. One with tax
    // goes on, even if its service has since become untaxed.
    if (line.tax_minor === 0 && findService(call, line.service_id)?.taxable !== true) return line;
    const net = BigInt(worth(line) - line.tax_minor);
    const taxBy = (ppm: bigint) => Number(divRound(net * ppm, PPM));
    const isTaxed = line.tax_minor > 0;
    const charged = former.find((rate) => isTaxed && Math.abs(taxBy(ratePpm(rate)) - line.tax_minor) <= 1);
    // A tax that fits no former rate was typed by hand and is passed on as 1n, to tell it from a
    // line without tax, which has 0n. If rateSince then has no rate to give, the line stays as it
    // was saved.
    const ppm = charged ? ratePpm(charged) : isTaxed ? 1n : 0n;
    const present = charged?.tax_code ?? workTaxCode(call, date);
    const rate = rateSince(call, { code: present, ppm }, { written, date });
    if (rate === undefined) return line;
    // Prices that hold their tax are worked out with the invoice.
    const isInside = line.tax_minor === 0 && taxRuleOn(call, present, date)?.mode === 'inclusive';
    return isInside ? line : { ...line, tax_minor: taxBy(rate) };
  });
}

/** Bills a completed job, as one sale on credit. */
export function invoiceJob(
  call: Call,
  id: string,
  { date, seen, expectedTotal }: { date: string; seen: string | undefined; expectedTotal?: string | undefined },
) {
  const job = readOwn<Content>(call, 'job', id);
  // For a job already billed, the revision check is skipped and the stored status is still
  // "completed", so a repeated request gets as far as billSource.
  const { revision, sale_id } = tellJob(call, job);
  // Whoever asks again for the same invoice is told of it.
  if (!sale_id) needLatest(job.number, revision, seen);
  if (job.status !== 'completed')
    refuse(409, 'JOB_NOT_COMPLETED', ['Complete {number} first.', { number: job.number }]);
  const lines = taxedOn(call, job, date);
  // The total is compared after the tax was worked out for the invoice's day, so it has to be the
  // one that readJob tells for that same day, not the saved one.
  if (expectedTotal !== undefined) needExpected(call, job.number, totalOf(lines), priceOf(call, expectedTotal));
  const isTaxable = ({ service_id }: JobLine) => findService(call, service_id)?.taxable === true;
  // Net prices of the taxable lines alone, since chargedCode measures the tax against them. The
  // tax below is summed over all lines, as a line may carry some although its service is no longer
  // taxable.
  const prices = lines.filter(isTaxable).map((line) => worth(line) - line.tax_minor);
  const taxable = prices.reduce((sum, price) => sum + price, 0);
  const taxMinor = lines.reduce((sum, line) => sum + line.tax_minor, 0);
  const tax_code = chargedCode(call, date, { taxable, taxMinor, lines: lines.length });
  const bill = { invoice_date: date, tax_code, tax_amount: majorText(call, taxMinor) };
  // The tax stands as it was reviewed. Where none comes on top, prices that hold theirs are posted without it.
  const { terms, lineTax } = billTerms(call, bill, prices, { isCharged: true });
  const billed = billSource(
    call,
    { kind: 'job', id, name: job.number },
    {
      ...terms,
      customerId: job.partyId,
      notes: `${job.number} · ${job.content.title}`,
      serviceLines: lines.map((line) => ({
        serviceId: line.service_id,
        qty: line.qty,
        unitPriceMinor: line.price_minor,
        discountMinor: line.discount_minor,
        ...lineTax(isTaxable(line)),
      })),
    },
  );
  // The sale's id is needed, so this follows the billing. Each line's own tax is handed over, in
  // the order of the service lines above.
  if (taxMinor > 0) keepLineTaxes(call, billed.sale_id, { lines: lines.map((line) => ({ taxMinor: line.tax_minor })) });
  return { job_id: id, ...billed };
}

/**
 * The same rule as in tellJob, written for SQL, where r is the job's document. Both have to change
 * together, or the status filter would find jobs that are then shown with another status.
 */
const INVOICED = `EXISTS (SELECT 1 FROM server_billings b JOIN sales s ON s.id = b.sale_id
  WHERE b.kind = 'job' AND b.source_id = r.id AND s.status <> 'void')`;

const JOBS = ownList(
  'job',
  (call) => (job: OwnDocument<Content>) => {
    const { id, title, job_no, customer_id, customer_name, status, currency, total } = tellJob(call, job);
    return { id, title, job_no, customer_id, customer_name, status, currency, total } satisfies ReadAs<Job>;
  },
  {
    search: ['r.number', 'p.display_name', "r.content ->> 'title'"],
    filters: {
      status: [oneOf(...JOB_STATUSES), `CASE WHEN ${INVOICED} THEN 'invoiced' ELSE r.status END = ?`],
      cursor: [digits()],
    },
  },
);

export const jobsQuery = JOBS.query;

/** A page of jobs, and where the next ones begin. */
export function listJobs(call: ReadCall, { limit = 20, cursor = 0, ...asked }: ReturnType<typeof JOBS.query>) {
  // One row more than the page is asked for, to see whether others follow: with a limit of 20, a
  // 21st row makes has_more true and the next cursor "20". The cursor counts rows to skip and is
  // no id.
  const rows = JOBS.rows(call, { ...asked, limit: limit + 1, offset: cursor });
  const has_more = rows.length > limit;
  return { items: rows.slice(0, limit), has_more, next_cursor: has_more ? String(cursor + limit) : null };
}

/** A job with its lines. With a day, they and the total are those of an invoice of that day. */
export function readJob(call: ReadCall, id: string, invoicedOn?: string) {
  const saved = readOwn<Content>(call, 'job', id);
  const invoiced = invoicedOn === undefined ? undefined : taxedOn(call, saved, invoicedOn);
  // The revision comes from the saved job, and only total and lines are replaced by those of the
  // invoice's day. So what was read here can be passed to invoiceJob, both as the revision seen
  // and as the expected total.
  const job = { ...tellJob(call, saved), ...(invoiced && tellLines(call, invoiced)) };
  const isOpen = !['completed', 'invoiced', 'cancelled'].includes(job.status);
  const mayComplete = isOpen && permissionsOf(call.role).includes('job.create');
  return { ...job, allowed_actions: mayComplete ? ['complete'] : [] } satisfies ReadAs<ServiceJob>;
}

function tellJob(call: ReadCall, { id, number, partyId, partyName, status, content }: OwnDocument<Content>) {
  // Voided sales are passed over, so a job whose sale was voided shows its stored status and can
  // be changed or billed again.
  const sale = billingsOf(call, { kind: 'job', id }).find((one) => one.status !== 'void');
  return withRevision({
    id,
    job_no: number,
    title: content.title,
    customer_id: partyId,
    customer_name: partyName,
    status: sale ? 'invoiced' : status,
    currency: call.tenant.currency,
    sale_id: sale ? String(sale.id) : null,
    ...tellLines(call, content.lines),
  });
}

const tellLines = (call: ReadCall, lines: readonly JobLine[]) => ({
  total: majorText(call, totalOf(lines)),
  lines: lines.map((line) => ({
    service_id: line.service_id,
    service_name: line.service_name,
    quantity_exact: line.qty,
    unit_price: majorText(call, line.price_minor),
    discount: majorText(call, line.discount_minor),
    tax_amount: majorText(call, line.tax_minor),
  })),
});
