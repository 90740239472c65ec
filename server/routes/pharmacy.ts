/*
 * Serves the pharmacy screens: the state of today's reviews, the lists of medicines and lots, and
 * the posts that record reviews, medicines, receipts, batch events and write-offs. The readers
 * settle the form of a body, needReviewTerms then checks the country and days of the three kinds
 * that hold for a span of time, and the ledger stores the record. What the ledger gives back
 * passes through noted, which writes the audit entry for a new record and returns it as the
 * answer. A quote for a write-off goes around noted and leaves no audit entry here.
 */
import { SHORTEST_BASIS } from '../../public/shared/written-reasons.ts';
import { type AuditEntry, recordChange } from '../business/audit.ts';
import { day, flag, id, Misfit, oneOf, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, type Reader } from '../http/route.ts';
import { amount } from '../ledger/amounts.ts';
import {
  EXPIRY,
  LOTS,
  OPENING,
  quoteWriteOff,
  readLot,
  receiveLot,
  reviewBatch,
  writeOff,
} from '../ledger/pharmacy/lots.ts';
import { MEDICINES, readMedicine, registerMedicine } from '../ledger/pharmacy/medicines.ts';
import { pharmacyMigration } from '../ledger/pharmacy/migration.ts';
import { keepRecord, tellRecord } from '../ledger/pharmacy/records.ts';
import { countryOn, countryReview, dispenserReview } from '../ledger/pharmacy/reviews.ts';

/** Medicines that are sold without a prescription: who may, which, and every lot of them from its receipt to its end. */

const words = (max = 1000, min = 1) => text(max, { min });
/**
 * Takes exactly 64 hexadecimal digits, in capitals or not, and keeps them as they were typed.
 * Anyone who compares two digests has to allow for the case.
 */
const digest: Reader<string> = (value) => {
  if (!/^[\da-f]{64}$/i.test(String(value))) throw new Misfit('must be a SHA-256 of 64 characters');
  return String(value);
};
const reason = words(2000, SHORTEST_BASIS);

/**
 * A plain object and not a reader, so that three bodies can spread it in. The code must have
 * exactly two characters, since the longest and the shortest length are both 2.
 */
const review = { id, country_code: text(2, { min: 2 }), effective_from: day, valid_until: day };

/**
 * Four of the fields accept a single value each. The caller must state these terms in words, and a
 * body with other terms is refused rather than read as these.
 */
const countryReviewBody = record({
  ...review,
  review_state: oneOf('operator_review_recorded'),
  dispensing_scope: oneOf('reviewed_otc_only'),
  expiry_policy: oneOf('before_expiry_day'),
  allocation_policy: oneOf('fefo'),
  source_reference: words(2000),
  evidence_sha256: digest,
  reviewer_reference: words(),
  notes: words(4000, SHORTEST_BASIS),
});

/**
 * Unlike a country review, this one may also say revoked. A withdrawal is thus recorded through
 * the same route and with the same fields as a permission.
 */
const dispenserBody = record({
  ...review,
  user_id: text(100, { min: 1 }),
  review_state: oneOf('operator_review_recorded', 'revoked'),
  license_reference: words(),
  evidence_sha256: digest,
  reason,
});

const medicineBody = record({
  ...review,
  product_id: id,
  regulatory_class: oneOf('otc'),
  additional_sale_restrictions: flag,
  registration_reference: words(),
  classification_reference: words(2000),
});

/**
 * Up to twelve digits, then at most four decimals: '12.5', '0' and '0.0001' pass, while '.5',
 * '12.', '-1' and '1.23456' do not. It stays text, so no digit is lost to rounding.
 */
const quantity: Reader<string> = (value) => {
  if (!/^\d{1,12}(\.\d{1,4})?$/.test(String(value))) throw new Misfit('must be a quantity');
  return String(value);
};

const receiptBody = record({
  id,
  medicine_id: id,
  warehouse_id: id,
  movement_date: day,
  // The value of OPENING may stand where a supplier's id would. It is compared first, so it never
  // reaches the id reader.
  supplier_id: (value: unknown) => (value === OPENING ? OPENING : id(value)),
  batch_no: words(200),
  expires_on: day,
  quantity,
  unit_cost: amount,
  tax_code: words(32),
  tax_amount: amount,
  expected_total: amount,
});

/**
 * Names the medicine and the batch number and no lot, so the new status is asked for the batch as
 * a whole.
 */
const eventBody = record({
  id,
  medicine_id: id,
  batch_no: words(200),
  reason,
  status: oneOf('quarantined', 'recalled', 'released'),
});

/**
 * Shared by the quote and the write-off, so what was quoted can be sent again unchanged, with an
 * id, the expected cost and a reason added.
 */
const writeOffTerms = { lot_id: id, movement_date: day, quantity };

export const migrations = [pharmacyMigration];

/**
 * In the first route a missing country or review is turned into null, because JSON drops a key
 * whose value is undefined. Members are limited to active staff, and their email is told as the
 * name.
 */
export default defineRoutes(
  get('/pharmacy', { query: MEDICINES.query }, (call) => ({
    today: call.today,
    country: countryOn(call, call.today) ?? null,
    profile: countryReview(call, call.today) ?? null,
    dispenser: dispenserReview(call, call.session.personId, call.today) ?? null,
    members: call.people.staff
      .list(call.tenant.id)
      .filter(({ isActive }) => isActive)
      .map(({ personId, email }) => ({ user_id: personId, full_name: email })),
    medicines: MEDICINES.rows(call, call.query),
  })),
  get('/pharmacy/records/:kind/:id', (call) => tellRecord(call, call.params.kind, call.params.id)),

  post('/pharmacy/country-reviews', { body: countryReviewBody }, (call) => {
    // Runs before keepRecord, so a review that is refused is not stored.
    needReviewTerms(call, call.body);
    return noted(call, keepRecord(call, 'country_reviews', call.body), {
      entity: 'pharmacy_review',
      reference: call.body.country_code,
    });
  }),
  post('/pharmacy/dispensers', { body: dispenserBody }, (call) => {
    needReviewTerms(call, call.body);
    const member = call.people.staff.list(call.tenant.id).find(({ personId }) => personId === call.body.user_id);
    // Someone unknown and someone no longer active get the same answer. Past this line member is
    // certain to exist, which the email below relies on.
    if (!member?.isActive) refuse(404, 'MEMBER_NOT_FOUND', 'Nobody with this account works here.');
    return noted(call, keepRecord(call, 'dispensers', call.body), {
      entity: 'dispenser_review',
      reference: member.email,
      after: { state: call.body.review_state },
    });
  }),
  post('/pharmacy/medicines', { body: medicineBody }, (call) => {
    needReviewTerms(call, call.body);
    // Arguments are worked out from left to right: the medicine is registered first, and only then
    // can readMedicine find its name.
    return noted(call, registerMedicine(call, call.body), {
      entity: 'medicine',
      reference: readMedicine(call, call.body.id).name,
    });
  }),

  get('/batches', { query: LOTS.query }, (call) => ({ today: call.today, lots: LOTS.rows(call, call.query) })),
  get('/expiry', { query: EXPIRY.query }, (call) => ({ today: call.today, lots: EXPIRY.rows(call, call.query) })),
  get('/batches/:id', (call) => readLot(call, call.params.id)),

  post('/pharmacy/receipts', { body: receiptBody }, (call) =>
    noted(call, receiveLot(call, call.body), { entity: 'medicine_lot', reference: call.body.batch_no }),
  ),
  post('/pharmacy/batch-events', { body: eventBody }, (call) =>
    noted(call, reviewBatch(call, call.body), {
      entity: 'medicine_batch',
      reference: call.body.batch_no,
      after: { status: call.body.status, reason: call.body.reason },
    }),
  ),
  post('/pharmacy/writeoff-quote', { body: record(writeOffTerms) }, (call) => quoteWriteOff(call, call.body)),
  post('/pharmacy/writeoffs', { body: record({ id, ...writeOffTerms, expected_cost: amount, reason }) }, (call) =>
    noted(call, writeOff(call, call.body), { entity: 'stock_adjustment', after: { reason: call.body.reason } }),
  ),
);

/** A review is of the country in which the business is taxed, and covers some days. */
function needReviewTerms(
  call: Call,
  terms: { readonly country_code: string; readonly effective_from: string; readonly valid_until: string },
): void {
  // The country is that of today, even for a review that starts later. When no country is set, no
  // code can match and every review is refused.
  if (terms.country_code !== countryOn(call, call.today)) {
    refuse(409, 'COUNTRY_CHANGED', 'Choose an effective tax country in business settings first.');
  }
  // Compared as text, which gives the right order for days written year first. Equal days pass, so
  // a review may cover a single day.
  if (terms.effective_from > terms.valid_until) {
    refuse(422, 'BAD_RANGE', 'The first day must not be after the last.');
  }
}

/** Leaves it in the trail who recorded what. */
function noted(
  call: Call,
  saved: ReturnType<typeof tellRecord>,
  entry: Pick<AuditEntry, 'entity' | 'reference' | 'after'>,
): typeof saved {
  // A replayed record already has its entry, so a repeat adds none. The id and the action come
  // after the spread and hold for every entry.
  if (!saved.replayed) recordChange(call, { ...entry, id: saved.id, action: 'create' });
  return saved;
}
