/*
 * Decides, route by route, whether the server's answer to a payment, document, payroll or
 * production write proves that this write was saved. confirmResult merges the table with the
 * operations rows and hands it to judge together with the path, body, answer and sender. A row is
 * a check called with the value, the whole submission and the field name, so it can hold one
 * answer field against the body, the path ids or another answer field. The table is built while
 * the module loads: shared const checks must stand above it, while the helpers below it can be
 * used there because function declarations are hoisted.
 */
import { monthDays } from '../../../../packages/shared/calendar-day.ts';
import { isDecimal, isDigits, isSignedDecimal } from '../../../../packages/shared/exact-text.ts';
import { isUuid } from '../../../../packages/shared/uuid.ts';
import { fieldsOf, isCount, isCurrencyCode, isIdentityText, sameId } from '../../answers/answer-reading.ts';
import {
  all,
  type Check,
  count,
  digest,
  digits,
  either,
  flag,
  ifSent,
  is,
  isPresent,
  list,
  namesDocument,
  optional,
  pathId,
  pathText,
  type ResultRules,
  sent,
  sentId,
  sentOr,
  shows,
  uuid,
} from './proof.ts';

/**
 * Matches 0, 000 and 0.00, but not 0.10, an empty text or a signed zero. Callers wrap the value in
 * String(), so a missing amount becomes the text "undefined" and takes the non-zero branch, where
 * an entry id is demanded.
 */
const ZERO = /^0+(?:\.0+)?$/;

const idIfAny = optional(either(is(null), uuid));

/**
 * Several kinds of document share this check and each fills in different reversal ids, so none of
 * those is required; the path id and the void status carry the proof. An id that is given must
 * still be well formed, and an empty reversal_entry_ids list passes.
 */
const documentReversed = shows({
  id: pathText,
  status: is('void'),
  reversal_entry_id: idIfAny,
  revenue_reversal_id: idIfAny,
  cogs_reversal_id: idIfAny,
  entry_id: idIfAny,
  return_id: idIfAny,
  reversal_entry_ids: optional((value) => Array.isArray(value) && value.every(isUuid)),
});

/**
 * When the request chose an id for the reversing entry, the answer must carry exactly that id.
 * Without one in the body, a well-formed uuid is enough. Unlike paymentReversed, a replay gets no
 * exemption here.
 */
const adjustmentReversed = shows({
  id: pathText,
  status: is('void'),
  reversal_entry_id: all(uuid, (value, { body }) => !body.id || value === body.id),
});

const saved = shows({ id: sentId(), replayed: flag });

/** What a work order was charged with; its own id is made by the server. */
const productionCharged = shows({
  id: uuid,
  production_order_id: pathId(),
  total_cost_minor: digits,
  // A charge of nothing makes no journal entry, so a total of 0 must come without an entry id,
  // while a total of 1500 must come with a uuid. An entry id beside a zero total fails the check.
  journal_entry_id: (value, { answer }) =>
    ZERO.test(String(answer.total_cost_minor)) ? !isPresent(value) : isUuid(value),
});

/**
 * Applies to /payments when the body has a party_id; other payments are judged by namesDocument.
 * Fields are held against what was sent, so an answer about a different payment fails even if it
 * is well formed.
 */
const partyPayment = shows({
  id: sentId(),
  party_id: sentId(),
  cash_account_id: sentId(),
  direction: sent(),
  payment_date: sent(),
  currency: sent(),
  payment_method: sent(),
  // The first comparison matters: two unreadable amounts both become undefined and would otherwise
  // count as equal.
  amount: (value, { body }) => plainDecimal(value) !== undefined && plainDecimal(value) === plainDecimal(body.amount),
  reference: (value, { body }) => plainReference(value) === plainReference(body.reference),
  status: is('posted', 'pending_approval'),
  // A payment that awaits approval must say null outright; leaving the field out fails, as does an
  // entry id on a payment not yet posted.
  posted_entry_id: (value, { answer }) => (answer.status === 'posted' ? isUuid(value) : value === null),
});

/**
 * The entry id has to match the one sent only when this request made the reversal. On a replay, or
 * when the payment was already reversed, the entry may bear another id, so a uuid is enough.
 */
const paymentReversed = shows({
  id: pathId(),
  replayed: flag,
  status: is('void'),
  reversal_entry_id: all(
    uuid,
    (value, { body, answer }) =>
      !body.id || answer.replayed === true || answer.already_reversed === true || sameId(value, body.id),
  ),
});

/** What somebody else took back first is taken back all the same, and this request has nothing left to do. */
const namesReversal: Check = (value, submitted, name) =>
  submitted.answer.already_reversed === true || namesDocument(value, submitted, name);

/**
 * The first part proves the run and its entry; the second decides whether this particular payment
 * was made or there was nothing left to pay.
 */
const payrollPaid: Check = all(
  shows({ id: pathId(), journal_entry_id: uuid, paid_minor: digits }),
  (_, { body, answer }) => {
    // A payment that is named must be the one that was sent, if the body carried an id.
    if (isPresent(answer.payment_id)) {
      return isUuid(answer.payment_id) && (!body.id || sameId(answer.payment_id, body.id));
    }
    // Without a payment id, the answer passes only as a replay of a request to pay the whole rest,
    // with nothing remaining. Had the body asked for an amount_minor of 5000, the same answer
    // would fail, since nothing shows that this sum was paid.
    return !isPresent(body.amount_minor) && answer.replayed === true && answer.remaining_minor === '0';
  },
);

/**
 * The pattern on as_of checks the shape of the day, and the day is compared when the body has one.
 * The second part makes posted, entry_id and adjustment agree with each other.
 */
const allowance = all(
  shows({
    currency: isCurrencyCode,
    as_of: all((value) => typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value), ifSent(sent())),
    target: signedDecimal,
    held: signedDecimal,
    adjustment: signedDecimal,
  }),
  (_, { body, answer: { posted, entry_id, adjustment, target, held } }) => {
    const changesNothing = ZERO.test(String(adjustment));
    // An adjustment of 0.00 must leave no entry, and target and held must be the same text: 100.00
    // against 100.0 fails.
    if (changesNothing) return posted === false && entry_id === null && target === held;
    // Any other adjustment, such as 20.00, must be posted under the id that the request chose.
    return posted === true && isUuid(entry_id) && entry_id === body.id;
  },
);

/** Money, documents, payroll and production. A route without a row is proved by the id of its document alone. */
export const LEDGER_RESULTS = {
  '/payments': (value, submitted, name) =>
    (submitted.body.party_id ? partyPayment : namesDocument)(value, submitted, name),
  '/payments/{id}/reverse': paymentReversed,
  '/payments/{id}/apply-advance': shows({
    id: pathId(),
    replayed: flag,
    allocation_id: sentId('id'),
    // A first answer must apply more than zero; a replay may report any value. isDigits has to
    // come before BigInt, which throws on text that is not a number.
    applied_minor: (value, { answer }) => answer.replayed === true || (isDigits(value) && BigInt(value) > 0n),
  }),
  '/payments/{id}/allocations/{id}/release': shows({ id: pathId(), replayed: flag, allocation_id: pathId(1) }),
  '/payment-requests/{id}/receive': all(
    shows({
      id: pathId(),
      replayed: flag,
      request: shows({ id: pathId(), status: is('paid', 'open') }),
      receipt: shows({ id: pathId() }),
    }),
    (_, { answer }) =>
      fieldsOf(answer.receipt).status === (fieldsOf(answer.request).status === 'paid' ? 'posted' : 'pending_approval'),
  ),
  '/payment-approvals/{id}/approve': shows({
    id: pathId(),
    // The approver must be the person who sent the request, so an approval by somebody else does
    // not confirm this one.
    approved_by: (value, { user }) => value === user(),
    approved_at: (value) => typeof value === 'string' && !Number.isNaN(Date.parse(value)),
    posted: flag,
    // With posted false the entry id is not looked at; with posted true it must be a uuid.
    entry_id: (value, { answer }) => answer.posted === false || isUuid(value),
  }),
  '/disbursement-approvals/{id}/approve': shows({
    id: pathId(),
    approvedBy: (value, { user }) => value === user(),
    status: is('posted'),
    postedEntryId: uuid,
  }),

  '/sales/{id}/reverse': documentReversed,
  '/purchases/{id}/reverse': documentReversed,
  '/returns/{id}/reverse': documentReversed,
  '/purchase-returns/{id}/reverse': documentReversed,
  '/stock-adjustments/{id}/reverse': documentReversed,
  '/delivery-challans/{id}/reverse': documentReversed,
  '/purchases/{id}/reverse-services': shows({
    id: pathId(),
    status: is('void'),
    entry_id: uuid,
    replayed: flag,
    stock_removed: count,
  }),
  '/invoices/{id}/reverse': all(shows({ id: pathId(), replayed: flag }), namesReversal),
  '/bills/{id}/reverse': all(shows({ id: pathId(), replayed: flag }), namesReversal),
  '/expenses/{id}/reverse': all(shows({ expense_id: pathText, id: uuid }), namesReversal),
  '/journal/{id}/reverse': all(shows({ original_id: pathText, id: uuid }), namesReversal),
  '/journal/{id}/correct': shows({ original_id: pathId(), replacement_id: sentId('id'), reversal_id: uuid, id: uuid }),
  '/refunds/{id}/reverse': adjustmentReversed,
  '/write-offs/{id}/reverse': adjustmentReversed,
  '/cashbook/{id}/reverse': shows({ id: sentId(), original_id: pathId(), replayed: flag }),

  '/stock-adjustments': shows({ id: sentId(), replayed: flag, line_count: countsItems }),
  // What the till has sold by its name keeps the id that it has.
  '/products': shows({ id: uuid }),
  '/products/{id}/adjust': shows({ id: sentId(), adjustmentNo: isIdentityText }),
  '/purchase-orders/{id}/receive': all(
    shows({
      id: sentId(),
      billNo: isIdentityText,
      totalMinor: digits,
      currency: all(isCurrencyCode, (value, { body }) => body.currency === undefined || value === body.currency),
      status: optional(is('posted')),
    }),
    (_, { answer }) => isUuid(answer.entryId ?? answer.postedEntryId),
  ),

  '/credit-notes': all(shows({ entry_id: uuid }), namesDocument),
  '/credit-notes/{id}/redeem': shows({ id: pathText, entry_id: uuid }),
  '/credit-notes/{id}/void': shows({
    id: pathText,
    status: is('void'),
    released: isDecimal,
    // Strict both ways: 0.00 released demands null, and 25.00 released demands an entry id.
    entry_id: (value, { answer }) => (ZERO.test(String(answer.released)) ? value === null : isUuid(value)),
  }),
  '/receivables/allowance': allowance,

  '/opening-balances': saved,
  '/opening-balances/money': saved,
  '/loans/repayments': saved,
  '/recurring': shows({
    id: sentId(),
    frequency: sent(),
    debit_account_id: sent(),
    credit_account_id: sent(),
    currency: sent(),
    max_runs: sentOr(null),
    recognition: sentOr(false),
  }),
  '/budgets': shows({
    id: sentId(),
    plan_id: all(uuid, ifSent(sentId())),
    period_start: (value, { body }) => value === monthDays(body.period)?.start,
    // If the period yields no month, both expected days are undefined, and an answer lacking both
    // days would match. Asking for a present period_end prevents that.
    period_end: (value, { body }) => isPresent(value) && value === monthDays(body.period)?.end,
  }),
  '/fiscal-periods/{id}/close': periodIs('closed'),
  '/fiscal-periods/{id}/lock': periodIs('locked'),

  '/production-orders': shows({ id: uuid, product_id: sentId(), bom_id: sentId(), status: is('planned') }),
  '/production-orders/{id}/material-issue': productionCharged,
  '/production-orders/{id}/labor': productionCharged,
  '/production-orders/{id}/overhead': productionCharged,
  '/production-orders/{id}/complete': productionCharged,
  '/production-orders/{id}/close': shows({ id: pathId(), status: either(is('completed'), is('cancelled')) }),
  '/production-completions/{id}/reverse': shows({
    id: pathId(),
    reversal_id: sentId('id'),
    order_id: uuid,
    reversal_entry_id: either(is(null), sentId('id')),
    replayed: flag,
  }),
  '/mrp/run': shows({ run: shows({ id: uuid, status: is('completed') }), requirements: list, planned_orders: list }),
  '/boms/{id}/activate': materialList({ id: pathId(), status: is('active') }),
  '/boms/{id}/revisions': materialList({
    id: all(uuid, (value, { ids }) => !sameId(value, ids[0])),
    status: is('draft'),
  }),

  '/payroll/runs/{id}/post': shows({ id: pathId(), status: is('posted'), journal_entry_id: uuid }),
  '/payroll/runs/{id}/pay': payrollPaid,
  '/payroll/runs/{id}/reverse': all(shows({ id: pathId(), status: is('reversed') }), (_, { answer }) =>
    isUuid(answer.reversal_entry_id ?? answer.journal_entry_id),
  ),
  '/payroll/payment-batches/{id}/pay': shows({
    id: pathId(),
    status: is('paid', 'reconciled'),
    journal_entry_id: uuid,
  }),
  '/payroll/settlements/{id}/reverse': shows({
    id: pathId(),
    reversal_entry_id: all(uuid, (value, { body }) => !body.id || sameId(value, body.id)),
  }),
  '/payroll/advances': shows({
    id: uuid,
    advance_no: sentId('id'),
    employee_id: sentId(),
    posted_entry_id: uuid,
  }),
  '/payroll/advances/{id}/reverse': shows({ id: pathId(), reversal_entry_id: sentId('id'), replayed: flag }),
  '/payroll/advances/{id}/write-off': shows({
    id: pathId(),
    journal_entry_id: sentId('id'),
    written_off_minor: digits,
  }),
  '/payroll/advances/{id}/repay': shows({ id: pathId(), journal_entry_id: sentId('id'), paid_back_minor: digits }),
  '/payroll/tax-remittances': shows({
    journal_entry_id: sentId('id'),
    employee_tax_minor: digits,
    employer_tax_minor: digits,
  }),
} satisfies ResultRules;

/**
 * Closing and locking differ in status alone. Both need the id of the check made at closing, and
 * bank and tax must each be verified as true.
 */
function periodIs(status: string) {
  return shows({
    id: pathId(),
    status: is(status),
    close_check_id: uuid,
    verified: shows({ bank: is(true), tax: is(true) }),
  });
}

/**
 * The given checks apply to the nested bom, not to the top of the answer. Activation expects the
 * bom of the path, a revision expects a new one.
 */
function materialList<Checks extends Readonly<Record<string, Check>>>(bom: Checks) {
  return shows({ bom: shows(bom), revision: digest, lines: list, operations: list });
}

/** Lines that were counted and found right may be left out; every other item has one. */
function countsItems(value: unknown, { body: { items } }: { body: Readonly<Record<string, unknown>> }): boolean {
  // Anything but a list of items fails here, before its length is used.
  if (!Array.isArray(items) || !isCount(value)) return false;
  const uncounted = items.filter((item) => fieldsOf(item).counted_qty === undefined).length;
  // With three items of which two have a counted_qty, one to three lines pass. If all three were
  // counted there must still be one line, so an empty list of items can never pass.
  return value >= Math.max(1, uncounted) && value <= items.length;
}

/**
 * Checks are called with three arguments; this hands on the value alone.
 */
function signedDecimal(value: unknown): boolean {
  return isSignedDecimal(value);
}

/** One text for equal amounts: 010.50 and 10.5 are the same. */
function plainDecimal(value: unknown): string | undefined {
  if (!isDecimal(value)) return undefined;
  const [whole = '', fraction = ''] = value.split('.');
  // The lookahead keeps the last digit of the whole part, so 000 becomes "0." and not ".". The
  // point stays even without a fraction, which makes 7 and 7.00 both "7.".
  return `${whole.replace(/^0+(?=\d)/, '')}.${fraction.replace(/0+$/, '')}`;
}

/**
 * A reference that is missing, null or blank counts as the same empty text, and surrounding spaces
 * do not matter.
 */
function plainReference(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
