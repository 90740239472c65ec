/*
 * Holds the checks that decide whether answers to budget plan, compliance, restaurant, workshop,
 * project and service writes prove that they were saved. confirmResult spreads this table after
 * the ledger's, so a route found in both would take its row from here. Rows are put together from
 * shared groups of fields, then compared with the path ids and the body, with texts, quantities
 * and times brought to one form first where their writing may differ. The helpers at the end are
 * function declarations because the table refers to them while the module loads.
 */
import { isDigits } from '../../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { isUuid } from '../../../../packages/shared/uuid.ts';
import { fieldsOf, isCount, sameId, sameJson } from '../../answers/answer-reading.ts';
import {
  all,
  count,
  digits,
  type Fields,
  ifSent,
  is,
  later,
  linesShow,
  list,
  money,
  moneyWithTax,
  next,
  pathId,
  type ResultRules,
  sender,
  sent,
  sentId,
  sentOr,
  shows,
  text,
  uuid,
} from './proof.ts';

const MINUTE_MS = 60_000;

/**
 * A new record starts at version 1, so an answer showing a later version does not confirm a
 * creation.
 */
const created = { id: uuid, version: is(1) };
/**
 * The version must follow directly on the one the request was based on. Project rows use later
 * instead, as their version may have moved further.
 */
const changed = { id: pathId(), version: next() };

/**
 * The answer calls the field archive_reason while the body calls it reason, hence the name passed
 * to sent. The same goes for status_reason below.
 */
const archived = shows({ ...changed, active: is(false), archive_reason: sent('reason') });
/**
 * Left as plain fields, not a finished check, so that job cards can add their approval_reference.
 */
const moved = { ...changed, status: sent(), status_reason: sent('reason') };
const statusChanged = shows({ id: pathId(), status: sent() });

/** Others work on it at the same time. */
const projectChanged = { project_id: pathId(), project_version: later };

/** The sale that bills a job or a project: as reviewed, with the tax that was sent. */
const billed = {
  sale_id: uuid,
  invoice_no: text,
  currency: text,
  net_minor: money('expected_net', 'invoice_date'),
  total_minor: moneyWithTax('invoice_date'),
};

/**
 * Inside these line checks, body is the sent line and not the whole request; kind picks the list
 * of the body from which the lines are taken.
 */
const workLines = (kind: string) =>
  linesShow((body) => body[kind], {
    // A line sends either a product or a service, and the answer gives back whichever it was under
    // the one name id.
    id: (value, { body }) => sameId(value, body.product_id ?? body.service_id),
    quantity: (value, { body }) => plainQuantity(value) === plainQuantity(body.quantity),
    net_minor: digits,
    unit_minor: money('unit_price'),
    discount_minor: money('discount'),
  });

/** Budget plans, compliance cases, and the work of restaurants, workshops, projects and services. */
export const OPERATION_RESULTS = {
  '/compliance/cases': complianceCase(),
  '/compliance/cases/{uuid}/erase-contact': complianceCase(),

  '/budget-plans/{id}': shows({
    id: pathId(),
    status: all(is('draft', 'approved', 'archived'), ifSent(sent())),
    control_mode: all(is('track', 'warn', 'block'), ifSent(sent())),
    // The percentage must be a count from 1 to 100 even when none was sent; a sent one must also
    // come back unchanged.
    warn_percent: (value, { body }) =>
      isCount(value) && value >= 1 && value <= 100 && (body.warn_percent === undefined || value === body.warn_percent),
  }),
  '/budget-plans/copy': shows({
    id: all(uuid, (value, { body }) => !sameId(value, body.source_plan_id)),
    status: is('draft'),
    period_start: sent(),
    period_end: sent(),
  }),

  '/tables': shows({ ...created, name: sent(), active: is(true), seats: sent() }),
  '/tables/{id}/archive': archived,
  '/menu': shows({ ...created, name: sent(), active: is(true), product_id: sentId(), unit_minor: money('unit_price') }),
  '/menu/{id}/price': shows({ ...changed, active: is(true), unit_minor: money('unit_price') }),
  '/menu/{id}/archive': archived,
  '/orders': shows({
    ...created,
    // The server counts the rounds of guests who order again, and knows where they sit by now.
    title: (value, asked, name) => (asked.body.joins ? text : sent())(value, asked, name),
    table_id: (value, asked, name) => (asked.body.joins ? uuid : sentOr(null))(value, asked, name),
    status: is('open'),
    terms: linesShow(linesByMenu, {
      menu_id: sentId(),
      product_id: uuid,
      // Trailing zeros are ignored, so 2.500 equals 2.5, but a leading zero still makes a
      // difference here.
      quantity: (value, { body }) => shortQuantity(value) === shortQuantity(body.quantity),
      preparation_note: sentOr(''),
      unit_minor: digits,
      net_minor: digits,
    }),
  }),
  '/orders/{id}/status': shows(moved),
  '/orders/{id}/kitchen': shows(moved),
  '/orders/{id}/move': shows({ ...changed, table_id: sentId(), status_reason: sent('reason') }),
  '/orders/{id}/settle': shows({
    order_id: pathId(),
    sale_id: uuid,
    session_id: sentId(),
    payment_method: sent(),
    net_minor: money('expected_net', 'sale_date'),
    total_minor: moneyWithTax('sale_date'),
    tendered_minor: money('tendered', 'sale_date'),
    // Tendered must be total plus change: 2000 against 1850 needs a change of 150. Payment other
    // than cash must have a change of exactly 0, so tendered equals total. The isDigits tests come
    // first because BigInt throws on a missing or malformed value.
    change_minor: (value, { body, answer: { tendered_minor: tendered, total_minor: total } }) =>
      isDigits(value) &&
      isDigits(tendered) &&
      isDigits(total) &&
      BigInt(tendered) === BigInt(total) + BigInt(value) &&
      (body.payment_method === 'cash' || value === '0'),
  }),

  '/vehicles': shows({
    ...created,
    customer_id: sentId(),
    kind: sent(),
    identity: sent(),
    description: sent(),
    active: is(true),
  }),
  '/vehicles/{id}/archive': archived,
  '/job-cards': shows({
    ...created,
    asset_id: sentId(),
    title: sent(),
    staff_id: sentOr(null),
    replaces_card_id: sentOr(null),
    correction_reason: sentOr(null),
    status: is('estimate'),
    terms: shows({ parts: workLines('parts'), labour: workLines('labour') }),
  }),
  '/job-cards/{id}/status': shows({ ...moved, approval_reference: ifSent(sent()) }),
  '/job-cards/{id}/bill': shows({ card_id: pathId(), ...billed }),

  '/projects': shows({
    ...created,
    title: sent(),
    billing_mode: sent(),
    customer_id: sentId(),
    service_id: sentId(),
    status: is('active'),
    created_by: sender,
    rate_minor: money('rate'),
  }),
  '/projects/{id}/status': shows({ ...changed, status: sent(), closure_reason: sent('reason') }),
  '/projects/{id}/bill': shows({
    project_id: pathId(),
    billing_id: uuid,
    time_ids: all(list, (value, { body }) => sameJson(value, body.time_ids)),
    ...billed,
  }),
  '/projects/{id}/expenses': shows({ ...projectChanged, expense_id: sentId() }),
  '/projects/{id}/tasks': all(
    shows({ ...projectChanged, task: shows({ id: uuid, title: sent(), status: ifSent(sent()) }) }),
    assigned,
  ),
  '/projects/{id}/tasks/{id}/status': shows({
    ...projectChanged,
    task: shows({ id: pathId(1), status: ifSent(sent()) }),
  }),
  '/projects/{id}/time': shows({
    ...projectChanged,
    time: shows({
      id: uuid,
      task_id: sentId(),
      work_date: sent(),
      minutes: sent(),
      notes: sent(),
      status: is('pending'),
    }),
  }),
  '/projects/{id}/time/{id}/review': shows({
    ...projectChanged,
    time: shows({ id: pathId(1), status: sent(), review_reason: sent('reason') }),
  }),

  '/appointments': shows({
    id: uuid,
    staff_id: sent(),
    customer_id: sent(),
    service_id: sent(),
    starts_at: sameInstant,
    // An appointment of 30 minutes must end 1,800,000 ms after the start in the answer. That start
    // is itself compared with the sent one, so the end is tied to the request too.
    ends_at: (value, { body, answer }) =>
      instant(value) - instant(answer.starts_at) === Number(body.duration_minutes) * MINUTE_MS,
  }),
  '/appointments/{id}/status': statusChanged,
  '/appointments/{id}/reschedule': shows({ id: pathId(), starts_at: sameInstant, ends_at: sameInstant }),
  '/jobs': shows({ id: uuid, line_count: count }),
  '/jobs/{id}/status': statusChanged,
  '/jobs/{id}/invoice': shows({ job_id: pathId(), sale_id: uuid, invoice_no: text }),
} satisfies ResultRules;

/**
 * Recording a case and erasing its contact are proved alike. An answer that claims independent
 * verification fails, for that field must be false.
 */
function complianceCase() {
  return shows({
    id: sentId(),
    case_id: sentId(),
    kind: sent(),
    state: sent(),
    revision: next('expected_revision'),
    created_by: sender,
    independently_verified: is(false),
    // Both sides are tidied, so a sent text with spaces around it still matches its trimmed form
    // in the answer.
    payload: (value, { body }) => sameJson(tidied(value), tidied(body.data)),
  });
}

/** The payload as it is compared: texts trimmed, members without a value left out. */
function tidied(value: unknown): unknown {
  if (typeof value === 'string') return value.trim();
  if (Array.isArray(value)) return value.map(tidied);
  if (!isRecord(value)) return value;
  // Zero and false are kept, as they are values: { a: " x ", b: null, c: 0 } becomes { a: "x", c:
  // 0 }. Empty items of a list stay as well, since dropping them would shift the others.
  const filled = Object.entries(value).filter(([, member]) => member !== null && member !== undefined && member !== '');
  return Object.fromEntries(filled.map(([name, member]) => [name, tidied(member)]));
}

/** The kitchen's terms stand in the order of the menu's ids. */
function linesByMenu({ lines }: Fields): unknown {
  if (!Array.isArray(lines)) return undefined;
  const menuId = (line: unknown) => String(fieldsOf(line).menu_id);
  // The copy keeps the request body in its own order, as sort works in place. Lines with the same
  // menu id keep the order in which they were sent.
  return [...lines].sort((one, other) => menuId(one).localeCompare(menuId(other)));
}

/** A task goes to a member of the team, for whom the server finds the staff record, or to the staff that was sent. */
function assigned(_: unknown, { body, answer }: { body: Fields; answer: Fields }): boolean {
  const { staff_id: staff } = fieldsOf(answer.task);
  // With no member named, a task without staff must come back with staff_id null; a missing field
  // is undefined and fails.
  if (!body.assigned_member_id) return staff === (body.staff_id ?? null);
  // The body cannot know which staff record belongs to the member, so that id and the user id need
  // only be well formed.
  return sameId(answer.assigned_member_id, body.assigned_member_id) && isUuid(answer.assigned_user_id) && isUuid(staff);
}

function sameInstant(value: unknown, { body }: { body: Fields }, name: string): boolean {
  // Compares moments and not texts, so 10:00+01:00 equals 09:00Z on the same day.
  return instant(value) === instant(body[name]);
}

/** Milliseconds, or NaN, which equals nothing. */
function instant(value: unknown): number {
  return typeof value === 'string' ? Date.parse(value) : Number.NaN;
}

function shortQuantity(value: unknown): string {
  const written = String(value);
  // Zeros are cut only behind a decimal point: 2.000 becomes 2, while 100 stays whole and does not
  // shrink to 1.
  return written.includes('.') ? written.replace(/\.?0*$/, '') : written;
}

/** Work lines are compared without leading zeros too. */
function plainQuantity(value: unknown): string {
  // The lookahead spares the last digit before the point: 02.50 becomes 2.5, and 0.5 keeps its
  // zero.
  return shortQuantity(value).replace(/^0+(?=\d)/, '');
}
