/*
 * Decides whether a server answer confirms a pharmacy request that was sent. The path picks a
 * family, the shared checks compare kind, ids and fingerprint, and then the family's own rule
 * compares the saved record with the request body. Anything that doesn't fit or can't be read
 * comes out as false, not as an error.
 */
import { QTY_SCALE } from '../../packages/accounting-core/calculators/exact-units.ts';
import { scaleDecimal } from '../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { isUuid } from '../../packages/shared/uuid.ts';
import { fieldsOf, isDigest, minorOf } from './answers/answer-reading.ts';
import type { Fields } from './recovery/submission-results/proof.ts';

type Proves = (record: Fields, body: Fields, currency: string | undefined) => boolean;

/**
 * The minus sign is allowed because a write-off is saved as a negative stock change.
 */
const QUANTITY = /^-?\d+(?:\.\d{1,4})?$/;
const RECEIPT_AMOUNTS = new Set(['unit_cost', 'tax_amount', 'expected_total']);

/** By the last segment of the path and the server's name for the record. */
const FAMILIES: readonly { segment: string; kind: string; isPriced?: boolean; proves: Proves }[] = [
  { segment: 'country-reviews', kind: 'country_reviews', proves: holdsBody },
  { segment: 'dispensers', kind: 'dispensers', proves: holdsBody },
  { segment: 'medicines', kind: 'medicines', proves: holdsBody },
  { segment: 'batch-events', kind: 'batch_events', proves: holdsBody },
  { segment: 'receipts', kind: 'receipts', isPriced: true, proves: holdsReceipt },
  { segment: 'writeoffs', kind: 'writeoffs', isPriced: true, proves: holdsWriteOff },
];

/** True when the answer proves that this very pharmacy record was saved. Its ids must agree to the letter. */
export function pharmacyResultMatches(
  path: string,
  body: unknown,
  answer: unknown,
  currency: string | undefined,
): boolean {
  // The slash makes the whole last segment count. A path that ends in anything else, even a query
  // string, finds no family and proves nothing.
  const family = FAMILIES.find(({ segment }) => path.endsWith(`/${segment}`));
  if (!family || !isRecord(body) || !isRecord(answer) || !isRecord(answer.record)) return false;
  const { kind, id, record, replayed, request_fingerprint: fingerprint } = answer;
  const isSameRequest =
    kind === family.kind &&
    isUuid(id) &&
    id === body.id &&
    id === record.id &&
    typeof replayed === 'boolean' &&
    isDigest(fingerprint) &&
    fingerprint === record.request_fingerprint &&
    (!family.isPriced || answer.currency === currency);
  // The quantity reader throws on text it can't read. Caught here, that means "not proved".
  try {
    return isSameRequest && family.proves(record, body, currency);
  } catch {
    return false;
  }
}

function holdsBody(record: Fields, body: Fields): boolean {
  // Strict equality: 5 and "5" differ. Extra fields in the record do no harm, since only those of
  // the body are looked up.
  return Object.entries(body).every(([name, value]) => record[name] === value);
}

/** A received batch keeps the terms of its request, no more and no fewer. */
function holdsReceipt({ terms: saved }: Fields, body: Fields, currency: string | undefined): boolean {
  const terms = fieldsOf(saved);
  const minor = (amount: unknown) => minorOf(amount, currency, body.movement_date);
  // The loop only sees names in the body, so the equal count is what catches an extra saved term.
  return (
    Object.keys(terms).length === Object.keys(body).length &&
    Object.entries(body).every(([name, value]) => {
      const term = terms[name];
      if (RECEIPT_AMOUNTS.has(name)) return minor(term) === minor(value);
      // Quantities are compared by value, so "2.5" and "2.50" agree; both are 25000.
      return name === 'quantity' ? medicineUnits(term) === medicineUnits(value) : term === value;
    })
  );
}

function holdsWriteOff(record: Fields, body: Fields, currency: string | undefined): boolean {
  return (
    record.lot_id === body.lot_id &&
    record.movement_date === body.movement_date &&
    record.reason === body.reason &&
    medicineUnits(record.qty_delta) === -medicineUnits(body.quantity) &&
    isSignedDigits(record.expected_cost_minor) &&
    BigInt(record.expected_cost_minor) === minorOf(body.expected_cost, currency, body.movement_date)
  );
}

/** Ten-thousandths of a piece. */
function medicineUnits(quantity: unknown): bigint {
  if (typeof quantity !== 'string' || !QUANTITY.test(quantity)) throw new Error('Medicine quantity is unavailable');
  return scaleDecimal(quantity, QTY_SCALE);
}
