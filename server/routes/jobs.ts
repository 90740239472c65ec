/*
 * Takes in jobs for customers, moves them between statuses and turns them into invoices. The
 * handlers translate the request's field names and amounts into what the ledger's job functions
 * expect, and those do the work. After adding a job or setting its status, the job is read again
 * for the answer.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, id, list, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, patch, post } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { addJob, invoiceJob, jobsQuery, listJobs, readJob, SET_STATUSES, setJobStatus } from '../ledger/jobs/jobs.ts';
import { addCustomerOf, newCustomer } from '../ledger/new-customer.ts';
import { quantity } from '../ledger/read-amounts.ts';

/** Work that is done for customers, and its invoices. */

const line = record({
  service_id: id,
  quantity,
  unit_price: amount,
  discount: optional(amount),
  tax_amount: optional(amount),
});

/**
 * A new job may name no status but draft; other statuses are set through the patch route. It needs
 * at least one line.
 */
const job = record({
  id: optional(id),
  title: text(200, { min: 1 }),
  customer_id: id,
  new_customer: newCustomer,
  status: optional(oneOf('draft')),
  lines: list(line, { min: 1, max: 500 }),
});

/**
 * Shared by the status change and the invoice, with which a caller can say which state of the job
 * it has seen.
 */
const expected_revision = optional(text(64));

const invoice = record({ invoice_date: optional(day), expected_revision, expected_total: optional(amount) });

export default defineRoutes(
  get('/jobs', { query: jobsQuery }, (call) => listJobs(call, call.query)),
  get('/jobs/:id', { query: record({ invoice_date: optional(day) }) }, (call) =>
    readJob(call, call.params.id, call.query.invoice_date),
  ),

  post('/jobs', { body: job }, (call) => {
    // The customer may come new in the same request, so addCustomerOf runs before addJob, which
    // refers to the customer by id. A line without discount or tax counts them as '0'.
    const { id: jobId = uuidv7(), title, customer_id: customerId, lines } = call.body;
    addCustomerOf(call, call.body);
    addJob(call, {
      id: jobId,
      title: title.trim(),
      customerId,
      lines: lines.map(({ service_id, quantity: qty, unit_price, discount = '0', tax_amount = '0' }) => ({
        serviceId: service_id,
        qty,
        priceMinor: priceOf(call, unit_price),
        discountMinor: priceOf(call, discount),
        taxMinor: priceOf(call, tax_amount),
      })),
    });
    return { ...readJob(call, jobId), line_count: lines.length };
  }),

  patch('/jobs/:id/status', { body: record({ status: oneOf(...SET_STATUSES), expected_revision }) }, (call) => {
    setJobStatus(call, call.params.id, call.body.status, call.body.expected_revision);
    return readJob(call, call.params.id);
  }),

  post('/jobs/:id/invoice', { body: invoice }, (call) => {
    // Without a date the invoice gets today's. The expected revision and total are passed on as
    // sent, undefined if missing.
    const { invoice_date: date = call.today, expected_revision: seen, expected_total: expectedTotal } = call.body;
    return invoiceJob(call, call.params.id, { date, seen, expectedTotal });
  }),
);
