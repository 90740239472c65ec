/*
 * Turns sales, purchases, payments and journal entries from the shell into request bodies and
 * hands them to the `authority` in `deps`, whose answer goes back to the caller. Each body is
 * checked while it is built, and the first thing that can't be sent throws a `Refusal`, which
 * `orRefused` makes into a normal result with `ok: false`. Plain writes go through `create`,
 * durable ones through `writeThroughDurable`. A draft gets its id from `ensureUid` only after
 * these checks, so a refused draft hasn't been given one here.
 */
import type { PaymentColumns } from '../../../packages/database/posting/payment.ts';
import type { PurchaseColumns } from '../../../packages/database/posting/purchase-terms.ts';
import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import type { AuthorityResult } from '../../shared/authority-result.ts';
import type {
  DocumentDependencies,
  DocumentPosting,
  PaymentDraft,
  PurchaseDraft,
  SaleDraft,
} from '../../shared/document-posting.ts';
import { isOnServer } from '../../shared/on-server.ts';
import { publish } from '../../shared/publish.ts';
import { receiptNote } from '../../shared/receipt-number.ts';
import type { DocumentLine, Party, StockItem } from '../../shared/shell-records.ts';

/** Why a document isn't posted: a word for the program, or a sentence. Nothing has been asked of the engine yet. */
class Refusal extends Error {}

/**
 * Plain decimal text above zero: `2`, `0.5` and `10.00` pass. The lookahead turns away `0` and
 * `0.00`, and the rest turns away signs, `.5`, `5.` and exponents such as `1e-7`.
 */
const QUANTITY = /^(?!0+(?:\.0+)?$)\d+(?:\.\d+)?$/;

/**
 * The methods reach `create` through this constant and not through `this`, so they still work when
 * taken off the object.
 */
export const documentPosting: DocumentPosting = {
  create({ authority }, path, body) {
    if (!authority?.writeThrough) return refused('no-bridge');
    const answer = authority.writeThrough(path, body);
    // The very same record: the engine may still write its reason anew.
    if (typeof answer.engaged === 'boolean') return answer;
    // An answer that doesn't say whether the engine was engaged counts as not engaged. A failure
    // always leaves with a reason: `{ ok: false }` becomes `{ ok: false, engaged: false, reason:
    // 'refused' }`.
    return { ...answer, engaged: false, ...(!answer.ok && { reason: answer.reason || 'refused' }) };
  },

  journal(deps, spec) {
    const { authority } = deps;
    if (!authority?.journalBody) return refused('no-bridge');
    const body = authority.journalBody(spec);
    if (body) return documentPosting.create(deps, '/journal', body);
    // The later `engaged` replaces the false from `refused`, so the caller learns whether
    // write-through is on although this entry couldn't be converted. Without the method it is
    // false.
    return { ...refused('unconvertible-amount'), engaged: authority.isWriteThroughEnabled?.() === true };
  },

  sale: (deps, sale, customer) =>
    orRefused(() => documentPosting.create(deps, '/pos/checkout', saleBody(deps, sale, customer))),

  purchase: (deps, bill, supplier) =>
    orRefused(() => {
      // Built before the roads part, so a durable bill is refused for the same reasons as a plain
      // one.
      const body = purchaseBody(deps, bill, supplier);
      if (!bill.durable) return documentPosting.create(deps, '/purchases', body);
      // A durable bill never falls back to `create`: with no durable road, or no answer from it,
      // the person is told to keep the draft.
      const stored = deps.authority?.writeThroughDurable?.('/purchases', body);
      return stored ?? refused('Durable purchase storage is unavailable. Keep this draft and reconnect.');
    }),

  payment: (deps, payment, party) =>
    orRefused(() => documentPosting.create(deps, '/payments', paymentBody(deps, payment, party))),

  async paymentDurable(deps, payment, party, owns) {
    return orRefused(() => {
      const body = paymentBody(deps, payment, party);
      const stored = deps.authority?.writeThroughDurable?.('/payments', body, owns && { current: owns });
      if (stored) return stored;
      // Not a `Refusal`, so `orRefused` throws it again and the promise rejects. A caller must
      // handle both a rejection and a result with `ok: false`.
      throw new Error('Durable local payment review is unavailable. Update the app; nothing was posted.');
    });
  },
};

export const installPosting = () => publish('DodevaVhellPosting', documentPosting);

const refused = (reason: string): AuthorityResult => ({ ok: false, reason, engaged: false });

/**
 * Takes a function because the body must be built inside the `try`. Only what is thrown while
 * `post` runs is caught; if it returns a promise, a later rejection goes to the caller untouched.
 */
function orRefused<Answer>(post: () => Answer): Answer | AuthorityResult {
  try {
    return post();
  } catch (error) {
    if (error instanceof Refusal) return refused(error.message);
    throw error;
  }
}

/** The sale as the engine takes it. Its tax is stated as a rule, and the engine computes the amount. */
function saleBody(deps: DocumentDependencies, sale: SaleDraft, customer: Party | null): object {
  const { rateFor, ratePpm, zeroTaxCode, tillLocation, ensureUid, isoToday } = deps;
  // A sale may have no customer at all and then goes out with `customer_id: null`. One that is
  // named must already be on the server.
  if (customer && !isOnServer(customer)) throw new Refusal('customer-not-yet-on-server');
  const items = readLines(deps, sale.ln, (item, qty, unit_price_minor) => {
    const line = { product_id: item.uid, qty, unit_price_minor };
    if (!sale.mixed) return line;
    // In a mixed sale each line carries its own rate and the sale carries none, so one unreadable
    // rate refuses the whole document.
    const tax_rate_ppm = ratePpm(rateFor(item));
    if (tax_rate_ppm === null) throw new Refusal('unconvertible-tax-rate');
    // The server wants more than a rate of 0 for a line that isn't taxed.
    const isZeroRated = item.t === 0 && tax_rate_ppm === 0 && zeroTaxCode;
    return { ...line, tax_rate_ppm, ...(isZeroRated && { tax_code: 'ZERO' }) };
  });
  // Compared with undefined and null, because a rate of 0 is a valid answer and must pass.
  if (sale.rate === undefined || sale.rate === null) throw new Refusal('missing-tax-rate');
  // One that can't be read is left out, never sent as 0: the engine refuses the sale then.
  const tax_rate_ppm = sale.mixed ? null : ratePpm(sale.rate);
  const warehouse_id = tillLocation();
  return {
    ...(sale.calculationVersion === 2 && { calculation_version: 2 }),
    id: ensureUid(sale),
    customer_id: customer?.uid ?? null,
    sale_date: sale.dt || isoToday(),
    discount_minor: sale.discountMinor || 0,
    items,
    ...(customer && isCalendarDay(sale.due) && { due_date: sale.due }),
    ...(warehouse_id && { warehouse_id }),
    ...(tax_rate_ppm !== null && { tax_rate_ppm }),
    ...(sale.way && { payment_method: sale.way }),
    ...(sale.ref && { notes: receiptNote(sale.ref) }),
  } satisfies SaleColumns<'currency' | 'warehouseId' | 'notes' | 'dueDate' | 'taxMinor'>;
}

function purchaseBody(deps: DocumentDependencies, bill: PurchaseDraft, supplier: Party | null): object {
  const { S, item, ratePpm, zeroTaxCode, tillLocation, ensureUid, isoToday } = deps;
  if (!isOnServer(supplier)) throw new Refusal('supplier-not-yet-on-server');
  const items = readLines(deps, bill.ln, ({ uid }, qty, unit_cost_minor) => ({
    product_id: uid,
    qty,
    unit_cost_minor,
  }));
  // `readLines` has already refused a bill without lines, so `every` can't be true merely because
  // there is nothing to check.
  const isZeroRated = bill.ln?.every(({ c }) => item(c)?.t === 0);
  // The bill's own rate comes first, even when it is 0, which `||` would skip. Next comes 0 when
  // all the goods are zero-rated, and last the general rate in `S.gst`.
  const tax_rate_ppm = bill.taxRatePpm ?? (isZeroRated ? 0 : ratePpm(S.gst));
  const tax = claimedTax(bill);
  const warehouse_id = tillLocation();
  // The order of the spreads counts: `ZERO` stands after the bill's own `taxCode` and replaces it
  // when all the goods are zero-rated and the rate is 0.
  return {
    id: ensureUid(bill),
    supplier_id: supplier.uid,
    purchase_date: bill.dt || isoToday(),
    items,
    ...(warehouse_id && { warehouse_id }),
    tax_rate_ppm,
    ...(bill.taxCode && { tax_code: bill.taxCode }),
    ...(bill.priceMode && { price_mode: bill.priceMode }),
    ...tax,
    keeps_count: bill.keepsCount ?? null,
    ...(isZeroRated && tax_rate_ppm === 0 && zeroTaxCode && { tax_code: 'ZERO' }),
  } satisfies PurchaseColumns<'currency' | 'warehouseId' | 'taxMinor'>;
}

/** What the supplier says the tax is; the engine compares it with its own figure. */
function claimedTax({ taxMinor }: PurchaseDraft): { tax_minor?: number } {
  // No claim leaves the key out, whereas a claim of 0 is sent as 0.
  if (taxMinor === undefined || taxMinor === null) return {};
  // Text that isn't all digits becomes NaN and fails the next check. So does `9007199254740992`,
  // which is all digits but one above the largest safe integer.
  const tax_minor = isDigits(String(taxMinor)) ? Number(taxMinor) : Number.NaN;
  if (!Number.isSafeInteger(tax_minor)) throw new Refusal('Supplier tax amount is outside the supported range');
  return { tax_minor };
}

function paymentBody(deps: DocumentDependencies, payment: PaymentDraft, party: Party | null): object {
  const { toMinor, closedPeriodFor, ensureUid, isoToday, wireMethod } = deps;
  const { amt, dir, dt, mode, sourceId, reference, saleId, purchaseId } = payment;
  if (!isOnServer(party)) throw new Refusal('party-not-yet-on-server');
  const amount_minor = toMinor(amt);
  // The amount is always positive. Which way the money goes is told by `dir` alone, where 0 counts
  // as a receipt.
  if (amount_minor === null || amount_minor <= 0) throw new Refusal('unconvertible-amount');
  if (closedPeriodFor(dt)) throw new Refusal('period-closed');
  return {
    id: ensureUid(payment),
    direction: dir >= 0 ? 'receipt' : 'disbursement',
    party_id: party.uid,
    payment_date: dt || isoToday(),
    amount_minor,
    method: wireMethod(mode),
    ...(sourceId && { cash_account_id: String(sourceId) }),
    ...(reference && { reference: String(reference) }),
    ...(saleId && { sale_id: String(saleId) }),
    ...(purchaseId && { purchase_id: String(purchaseId) }),
  } satisfies PaymentColumns<'currency' | 'cashAccountId' | 'reference'>;
}

/** Reads the lines in turn. The first one that the server wouldn't understand refuses the document. */
function readLines<Line>(
  { item: find, toMinor }: DocumentDependencies,
  lines: readonly DocumentLine[] | undefined,
  read: (item: StockItem & { uid: string }, qty: string, unitMinor: number) => Line,
): Line[] {
  if (!lines?.length) throw new Refusal('no-lines');
  return lines.map(({ c, q, r }) => {
    const item = find(c);
    if (!isOnServer(item)) throw new Refusal('product-not-yet-on-server');
    // Only a price that can't be converted is refused below; a price of 0 passes, unlike a
    // quantity of 0.
    const unitMinor = toMinor(String(r));
    // The quantity stays text all the way, so no arithmetic can round it: 2.5 is sent as `2.5`.
    const qty = String(q);
    if (unitMinor === null || !QUANTITY.test(qty)) throw new Refusal('unconvertible-line');
    return read(item, qty, unitMinor);
  });
}
