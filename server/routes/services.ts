/*
 * Lists the services of a business, adds new ones and replaces the terms of one that exists. Both
 * writes read the same members and pass them through `termsOf`, so the ledger gets a complete set
 * of terms whichever way they came. The answer to an addition is read back from the ledger.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { emptyOr, flag, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { type Call, defineRoutes, get, post, put } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { addService, changeService, findService, SERVICES, type ServiceTerms } from '../ledger/services.ts';
import { askedBefore } from '../ledger/versions.ts';

/** The work that a business sells, and buys, beside its goods. */

const terms = {
  code: emptyOr(text(40)),
  name: text(200, { min: 1 }),
  description: emptyOr(text(2000)),
  pricing_model: optional(oneOf('fixed', 'hourly', 'quote')),
  price: emptyOr(amount),
  hourly_rate: emptyOr(amount),
  duration_minutes: emptyOr(whole({ min: 1, max: 10_080 })),
  revenue_account_id: emptyOr(id),
  expense_account_id: emptyOr(id),
  taxable: optional(flag),
};

export default defineRoutes(
  get('/services', { query: SERVICES.query }, (call) => SERVICES.list(call, call.query)),

  post('/services', { body: record({ id: optional(id), ...terms }) }, (call) => {
    const { id: serviceId = uuidv7() } = call.body;
    // The id is settled first, since both the look for an earlier sending and the addition go by
    // it. A repetition adds nothing and is told the service as it stands. A body without an id
    // gets a fresh one with each request, so its repetition has another id.
    if (!askedBefore(call, serviceId, call.body)) addService(call, serviceId, termsOf(call, call.body));
    return findService(call, serviceId);
  }),

  put('/services/:id', { body: record({ ...terms, expected_version: optional(whole()) }) }, (call) =>
    changeService(call, call.params.id, termsOf(call, call.body), call.body.expected_version),
  ),
);

/** The form sends the whole service: what it leaves out is empty. */
function termsOf(call: Call, body: ReturnType<ReturnType<typeof record<typeof terms>>>): ServiceTerms {
  // On a change, too, what is left out is reset and not kept: the model to 'fixed', both prices to
  // that of '0'. `taxable` is 0 for an explicit false alone, so an absent one gives 1.
  return {
    code: body.code?.trim() ?? null,
    name: body.name.trim(),
    description: body.description?.trim() ?? null,
    pricing_model: body.pricing_model ?? 'fixed',
    price_minor: priceOf(call, body.price ?? '0'),
    hourly_rate_minor: priceOf(call, body.hourly_rate ?? '0'),
    duration_minutes: body.duration_minutes ?? null,
    revenue_account_id: body.revenue_account_id ?? null,
    expense_account_id: body.expense_account_id ?? null,
    taxable: body.taxable === false ? 0 : 1,
  };
}
