/*
 * Decides whether the server's answer to a rental write really reflects what was sent. Each route
 * pattern in RENTAL_RESULTS has a check that holds the answer against the path and the request
 * body, and rentalResultMatches lets judge apply the table. Routes with the same shape of answer
 * share a check, so a change to a shared one affects several routes.
 */
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { fieldsOf, minorOf } from './answers/answer-reading.ts';
import {
  all,
  type Check,
  digits,
  flag,
  is,
  judge,
  linesShow,
  money,
  moneyWithTax,
  next,
  pathId,
  type ResultRules,
  sent,
  sentId,
  shows,
  text,
  uuid,
} from './recovery/submission-results/proof.ts';

const changed = { id: pathId(), version: next() };

/**
 * The event date counts only if the body has one. For checked_out it must equal the answer's
 * checkout_date, for any other status its return_date.
 */
const statusChanged: Check = all(
  shows({ ...changed, status: sent(), status_reason: sent('reason') }),
  (_, { body, answer }) =>
    !body.event_date || body.event_date === (body.status === 'checked_out' ? answer.checkout_date : answer.return_date),
);

/**
 * Serves both billing and its reversal, so the two answers must carry the same fields.
 */
const billed = shows({
  contract_id: pathId(),
  charge_id: sentId(),
  sale_id: uuid,
  invoice_no: text,
  net_minor: money('expected_net', 'invoice_date'),
  total_minor: moneyWithTax('invoice_date'),
});

/** What was received is held, what was refunded isn't any more. */
const depositMoved: Check = (value, { body, answer }) => {
  // The currency is taken from the answered movement. A receipt of 50.00 at two decimals must show
  // 5000, any other kind -5000. The digits test stands before BigInt, which throws on text that
  // isn't a number.
  const amount = minorOf(body.amount, fieldsOf(answer.movement).currency, body.movement_date);
  return isSignedDigits(value) && BigInt(value) === (body.kind === 'receipt' ? amount : -amount);
};

/**
 * The route's own fields are spread last and so replace the defaults: a new deposit swaps the
 * plain digits test of delta_minor for depositMoved, while a reversal keeps it.
 */
const deposit = (movement: Readonly<Record<string, Check>>) =>
  shows({
    contract_id: pathId(),
    replayed: flag,
    held_minor: digits,
    movement: shows({
      id: sentId(),
      contract_id: pathId(),
      reason: sent(),
      delta_minor: isSignedDigits,
      ...movement,
    }),
  });

export const RENTAL_RESULTS = {
  '/rentals': shows({
    id: uuid,
    version: is(1),
    kind: sent(),
    identity: sent(),
    description: sent(),
    active: is(true),
  }),
  '/rentals/{id}/archive': shows({ ...changed, active: is(false), archive_reason: sent('reason') }),
  '/contracts': shows({
    id: uuid,
    version: is(1),
    asset_id: sentId(),
    customer_id: sentId(),
    service_id: sentId(),
    title: sent(),
    start_date: sent(),
    end_date: sent(),
    status: is('reserved'),
    deposit_minor: money('deposit_amount', 'start_date'),
    charges: linesShow(({ charges }) => byFirstDay(charges), {
      id: uuid,
      from_date: sent(),
      to_date: sent(),
      net_minor: money('amount', 'to_date'),
    }),
  }),
  '/contracts/{id}/status': statusChanged,
  '/contracts/{id}/status/{id}/reverse': statusChanged,
  '/contracts/{id}/bill': billed,
  '/contracts/{id}/bill/{id}/reverse': billed,
  '/contracts/{id}/deposits': deposit({
    kind: sent(),
    reverses_id: is(null),
    cash_account_id: sentId(),
    liability_account_id: sentId(),
    movement_date: sent(),
    delta_minor: depositMoved,
  }),
  '/contracts/{id}/deposits/{id}/reverse': deposit({
    kind: is('reversal'),
    reverses_id: pathId(1),
    movement_date: sent('expected_reversal_date'),
  }),
} satisfies ResultRules;

/** True when the answer proves that this very write on a rental asset or agreement was saved. */
export function rentalResultMatches(path: string, body: unknown, result: unknown): boolean {
  // A check that throws, for instance on an unreadable amount, proves nothing and therefore counts
  // as false.
  try {
    return judge(RENTAL_RESULTS, { path, body, answer: result, user: () => '' });
  } catch {
    return false;
  }
}

/** An agreement keeps its charges by their first day. */
function byFirstDay(charges: unknown): unknown {
  if (!Array.isArray(charges)) return undefined;
  const firstDay = (charge: unknown) => String(fieldsOf(charge).from_date);
  // Sorts a copy, so the request body keeps its order. Comparing as text gives calendar order for
  // days written year first: charges sent for the 15th and the 1st are held against the answer as
  // 1st, 15th.
  return [...charges].sort((one, other) => (firstDay(one) < firstDay(other) ? -1 : 1));
}
