import { isUuid } from '../../../packages/shared/uuid.ts';
import { badge } from '../../core/badge.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { asSent, fieldsOf, isIdentityText, isList, must, recordOf } from '../../services/answers/answer-reading.ts';

/** One receipt of a medicine, or what lies of it in another place. */
export type Lot = ReturnType<typeof readLot>;

const INEXACT = 'Actual lot quantity is unavailable.';
const UNAVAILABLE = 'Pharmacy records are unavailable.';
const known = must(isIdentityText, UNAVAILABLE);
const isQuantity = (value: unknown): value is string => typeof value === 'string' && /^\d+(\.\d{1,4})?$/.test(value);

const readLot = recordOf(
  {
    id: must(isUuid, INEXACT),
    quantity: must(isQuantity, INEXACT),
    medicine_id: known,
    name: known,
    batch_no: known,
    warehouse_name: known,
    status: known,
    expires_on: known,
  },
  UNAVAILABLE,
);

const listIn = must(isList, UNAVAILABLE);

/** A page of lots, with the day by which the server judges them. */
export function readLots(answer: unknown) {
  const { today, lots } = fieldsOf(answer);
  return { today: known(today), rows: listIn(lots).map(readLot) };
}

export type Pharmacy = ReturnType<typeof readPharmacy>;

const readMedicine = recordOf({ id: known, name: known, ...asSent('sku', 'tax_class') }, UNAVAILABLE);
const readMember = recordOf({ user_id: known, ...asSent('full_name') }, UNAVAILABLE);

/** What the business may do with medicines, and which it has. */
export function readPharmacy(answer: unknown) {
  const { today, country, profile, dispenser, members, medicines } = fieldsOf(answer);
  return {
    today: known(today),
    country: isIdentityText(country) ? country : undefined,
    validUntil: fieldsOf(profile).valid_until,
    reviewState: fieldsOf(dispenser).review_state,
    members: listIn(members).map((member) => {
      const { user_id, full_name } = readMember(member);
      return { id: user_id, name: String(full_name || user_id) };
    }),
    medicines: listIn(medicines).map((medicine) => {
      const { id, name, sku, tax_class } = readMedicine(medicine);
      return { id, name: [name, sku].filter(Boolean).join(' · '), isZeroRated: tax_class === 'zero' };
    }),
  };
}

/** Everything that came to a lot and left it, numbered as it happened. */
export const readHistory = (answer: unknown) =>
  listIn(fieldsOf(answer).history).map((move, at) => {
    const { id, source_type, source_id, source_no, qty_delta, movement_date, corrects_id } = fieldsOf(move);
    return {
      id: String(id ?? at),
      number: String(at + 1),
      source: String(source_type ?? '').replaceAll('_', ' '),
      document: String(source_no ?? source_id ?? ''),
      change: String(qty_delta),
      date: movement_date,
      corrects: corrects_id,
    };
  });

/** Whether a lot can be sold, as `MAY_BE_SOLD` on the server has it. It can't on the day on which it expires; one that was recalled goes back all the same. */
export function stateOf({ expires_on, status }: Pick<Lot, 'expires_on' | 'status'>, today: string): TrustedMarkup {
  const [word, tone] = STATES[status] ?? [status, 'plain'];
  const state = badge(word, tone);
  if (expires_on > today) return state;
  const expired = badge('Expired', 'danger');
  return status === 'available' ? expired : safeHtml(html`${expired} ${state}`);
}

const STATES: Readonly<Record<string, readonly [string, 'ok' | 'warn' | 'danger']>> = {
  available: ['Available', 'ok'],
  quarantined: ['Quarantined', 'warn'],
  recalled: ['Recalled', 'danger'],
};
