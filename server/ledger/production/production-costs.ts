import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, negated, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { type EntryNote, entryNote } from '../../../public/shared/entry-notes.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { checkPeriod, confirmDate } from '../accounts/periods.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { entriesOf } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { type Entered, postEntered } from '../stock/late-moves.ts';
import { costedLines, keepLatestCost, unitCostOf } from '../stock/stock-cost.ts';
import { moveStock, publishMovements } from '../stock/stock-moves.ts';
import { returnStock } from '../voids.ts';
import { findBom, isBackflushed, materialsFor } from './boms.ts';
import { changePast } from './made-goods.ts';
import { accountOfWork, openCost, shortBy, waitingMaterial } from './order-costs.ts';
import { type Component, componentsOf, FINER, findProductionOrder, readProductionOrder } from './production-orders.ts';
import { productionAccount } from './production-settings.ts';

/**
 * Work in progress holds what an order has cost and nobody has received yet: materials as they leave the stock, then the work
 * and the overhead. Finished goods take their part of it into the stock. So the account is always worth the open orders.
 */

/** Work is often written down on the morning after, and the stock may have been counted in between. */
type Written = Pick<Entered, 'keepsCount' | 'enteredAt'> & { readonly date: string };

const enteredOf = ({ date: day, keepsCount, enteredAt }: Written) => ({
  day,
  keepsCount,
  enteredAt,
  isDated: true,
});

export interface MaterialIssue extends Written {
  readonly productId: string;
  readonly qty: bigint;
  /** Why more was used than the bill of materials says. */
  readonly excess?: string | undefined;
}

export function issueMaterial(call: Call, orderId: string, issue: MaterialIssue) {
  const { productId, qty, date, excess } = issue;
  const order = needOpen(call, orderId, date);
  const component = componentsOf(call, orderId).find((one) => one.productId === productId);
  if (!component)
    refuse(422, 'NOT_A_COMPONENT', ['This product is no component of {order}.', { order: String(order.order_no) }]);
  const left = component.required - component.issued;
  if (qty > left) {
    if (excess === undefined) {
      const rest = quantityText(left > 0n ? left : 0n);
      refuse(409, 'MATERIAL_BOM_EXCEEDED', [
        'The bill of materials leaves {rest} of {name} to issue.',
        { rest, name: component.name },
      ]);
    }
    if (!excess.trim()) {
      refuse(400, 'MATERIAL_VARIANCE_REASON_REQUIRED', 'Say why more was used than the bill of materials says.');
    }
  }
  return takeMaterial(call, order, component, qty, issue, excess?.trim());
}

function takeMaterial(call: Call, order: SqlRow, component: Component, qty: bigint, written: Written, reason?: string) {
  const id = uuidv7();
  const shelf = { productId: component.productId, placeId: String(order.warehouse_id) };
  return postEntered(call, { ...enteredOf(written), id, moves: [{ ...shelf, moved: qty }] }, () =>
    useMaterial(call, order, { id, shelf, qty, date: written.date, reason }),
  );
}

interface Use extends Pick<Charge, 'id' | 'date' | 'reason'> {
  readonly shelf: { readonly productId: string; readonly placeId: string };
  readonly qty: bigint;
}

function useMaterial(call: Call, order: SqlRow, { id, shelf, qty, date, reason }: Use) {
  const { book, tenant } = call;
  const orderId = String(order.id);
  const { unitCostMinor, valueMinor } = costedLines(call)(shelf, qty);
  const cost = negated(valueMinor);
  moveStock(call, { type: 'production_issue', id, date, movementType: 'production_issue' }, [
    { ...shelf, qty: -qty, unitCostMinor, valueMinor },
  ]);
  publishMovements(call, 'production_issue', id);
  insert(book, 'production_material_issues', {
    id,
    tenant_id: tenant.id,
    production_order_id: orderId,
    product_id: shelf.productId,
    quantity_scaled: Number(qty) * FINER,
    unit_cost_minor: unitCostMinor,
    total_cost_minor: cost,
    issue_date: date,
  });
  book.run(
    `UPDATE production_material_reservations SET issued_qty_scaled = issued_qty_scaled + ?
     WHERE production_order_id = ? AND component_product_id = ?`,
    [Number(qty) * FINER, orderId, shelf.productId],
  );
  return charge(call, order, {
    id,
    type: 'production_issue',
    part: 'material',
    cost,
    date,
    credit: AccountCode.Inventory,
    reason,
  });
}

/** What is worked out by a rate, and the part of a unit in which it is measured. */
const RATED = {
  // Minutes have two decimals, and the rate is that of an hour.
  labor: { measured: 'minutes_scaled', parts: 6000n, credit: 'default_labor_payable_account_id' },
  overhead: { measured: 'basis_quantity_scaled', parts: 1_000_000n, credit: 'default_overhead_applied_account_id' },
} as const;

export function bookAtRate(
  call: Call,
  orderId: string,
  part: keyof typeof RATED,
  { amount, rateMinor, date }: { readonly amount: number; readonly rateMinor: number; readonly date: string },
) {
  const { measured, parts, credit } = RATED[part];
  const order = needOpen(call, orderId, date);
  const id = uuidv7();
  const cost = exactToNumber(divRound(BigInt(amount) * BigInt(rateMinor), parts), 'A cost');
  insert(call.book, `production_${part}_entries`, {
    id,
    tenant_id: call.tenant.id,
    production_order_id: orderId,
    [measured]: amount,
    rate_minor: rateMinor,
    total_cost_minor: cost,
    entry_date: date,
  });
  return charge(call, order, {
    id,
    type: `production_${part}`,
    part,
    cost,
    date,
    credit: productionAccount(call, credit),
  });
}

interface Charge {
  readonly id: string;
  readonly type: string;
  readonly part: 'material' | 'labor' | 'overhead';
  readonly cost: number;
  readonly date: string;
  readonly credit: string;
  readonly reason?: string | undefined;
}

/** Brings a cost into the order, and into the account of the work in progress. */
function charge(call: Call, order: SqlRow, { id, type, part, cost, date, credit, reason }: Charge) {
  const orderId = String(order.id);
  call.book.run(
    `UPDATE production_orders SET actual_${part}_minor = actual_${part}_minor + ?, status = 'in_progress',
       actual_start = COALESCE(actual_start, ?) WHERE id = ?`,
    [cost, date, orderId],
  );
  const journal_entry_id = postCost(call, order, { id, type, date, cost, memo: reason }, [
    accountOfWork(call, orderId),
    credit,
  ]);
  enterInstead(call, order, { id, part, date });
  const after = { [part]: cost, ...(reason && { reason }) };
  recordChange(call, { entity: 'production_order', id: orderId, action: 'post', after });
  return { id, production_order_id: orderId, total_cost_minor: String(cost), journal_entry_id };
}

/** A cost that was taken back after finished goods had taken it with them, and when it had come. */
interface TakenBack {
  readonly part: string;
  readonly place: string;
  /** What they bear until the right one is entered, if that isn't it. */
  readonly by?: string;
}

const takenBackOf = (call: LedgerCall, orderId: string): readonly TakenBack[] =>
  readDetails<{ takenBack: readonly TakenBack[] }>(call, orderId).takenBack ?? [];

/**
 * Enters a cost in place of one that was taken back, so that the goods that were finished since bear it. One of a later day is
 * for further goods, if there are any to come.
 */
function enterInstead(call: LedgerCall, order: SqlRow, { id, part, date }: Pick<Charge, 'id' | 'part' | 'date'>): void {
  const orderId = String(order.id);
  const isAllMade = order.completed_qty_scaled === order.planned_qty_scaled;
  const made = unreversed(call, orderId);
  const bearerOf = ({ place }: TakenBack) => made.find((one) => String(one.id) > place);
  const all = takenBackOf(call, orderId);
  const instead = all.find(
    (one) => one.part === part && (isAllMade || date <= String(bearerOf(one)?.completed_date ?? '')),
  );
  const place = instead?.place ?? (isAllMade && made[0]?.id);
  if (!place) return;
  changePast(call, order, () => {
    if (instead?.by) keepDetails(call, instead.by, { place: null });
    keepDetails(call, id, { place });
  });
  const rest = all.filter((one) => one !== instead);
  keepDetails(call, orderId, { takenBack: rest });
  if (!isAllMade) return;
  const finished = made.map((one) => String(one.completed_date)).sort()[0] ?? null;
  if (shortBy(call, orderId) > 0n) {
    refuse(409, 'COST_AFTER_COMPLETION', [
      'The goods of {order} were finished on {date}. Choose that day, or an earlier one.',
      { order: String(order.order_no), date: String(finished) },
    ]);
  }
  if (rest.some(({ by }) => !by)) return;
  call.book.run("UPDATE production_orders SET status = 'completed', actual_end = ? WHERE id = ?", [finished, orderId]);
}

/**
 * What may have been entered in place of a cost before that was taken back: the last one that no goods bear yet, of a day on which
 * theirs weren't finished. It is surely the right one if it is of an earlier day, or of the same amount.
 */
function standIn(call: LedgerCall, table: string, wrong: SqlRow, bearer: SqlRow) {
  const finished = String(bearer.completed_date);
  const dayOf = ({ issue_date, entry_date }: SqlRow) => String(issue_date ?? entry_date);
  const found = call.book
    .all(`SELECT * FROM ${table} WHERE production_order_id = ? AND id > ? ORDER BY id DESC`, [
      wrong.production_order_id ?? null,
      String(unreversed(call, String(wrong.production_order_id)).at(-1)?.id),
    ])
    .find(
      (one) =>
        one.product_id === wrong.product_id &&
        dayOf(one) <= finished &&
        !readDetails<{ place: string }>(call, String(one.id)).place,
    );
  return (
    found && {
      id: String(found.id),
      isSure: dayOf(found) < finished || found.total_cost_minor === wrong.total_cost_minor,
    }
  );
}

const unreversed = ({ book }: LedgerCall, orderId: string): SqlRow[] =>
  book.all(
    `SELECT * FROM production_completions c WHERE production_order_id = ? AND NOT EXISTS (
       SELECT 1 FROM server_completion_reversals WHERE completion_id = c.id) ORDER BY id`,
    [orderId],
  );

/** What the entries say of themselves, in the journal and when somebody searches for the order. */
const NOTES: Readonly<Record<string, EntryNote>> = {
  production_issue: 'Material for {order}',
  production_labor: 'Labour on {order}',
  production_overhead: 'Overhead of {order}',
  production_completion: 'Finished goods of {order}',
};

function postCost(
  call: LedgerCall,
  order: SqlRow,
  { id, type, date, cost, memo }: Pick<Charge, 'id' | 'type' | 'date' | 'cost'> & { memo?: string | undefined },
  [debit, credit]: readonly [string, string],
): string | null {
  if (cost === 0) return null;
  const note = NOTES[type];
  return postJournalEntry(call, {
    date,
    reference: String(order.order_no),
    memo: note && entryNote(note, { order: memo ? `${order.order_no}: ${memo}` : String(order.order_no) }),
    source: { type, id },
    lines: [
      { account: debit, debit: cost },
      { account: credit, credit: cost },
    ],
  });
}

export interface Completion extends Written {
  readonly qty: bigint;
  /** Why the goods cost nothing. */
  readonly zeroCostReason?: string | undefined;
}

/** Takes finished goods into the stock, for what they have cost. */
export function completeProduction(call: Call, orderId: string, completion: Completion) {
  const id = uuidv7();
  const { product_id, warehouse_id } = findProductionOrder(call, orderId);
  const moves = [{ productId: String(product_id), placeId: String(warehouse_id), moved: -completion.qty }];
  return postEntered(call, { ...enteredOf(completion), id, moves }, () => finish(call, orderId, id, completion));
}

function finish(call: Call, orderId: string, id: string, { qty, zeroCostReason, ...written }: Completion) {
  const { date } = written;
  const { book, tenant } = call;
  const planned = BigInt(Number(findProductionOrder(call, orderId).planned_qty_scaled));
  const made = takeBackflushed(call, orderId, qty, written);

  const order = findProductionOrder(call, orderId);
  const open = openCost(call, orderId);
  const waiting = made === planned ? 0n : waitingMaterial(call, order, made);
  const cost = exactToNumber(open > waiting ? open - waiting : 0n, 'A cost');
  if (cost === 0 && !zeroCostReason?.trim()) {
    refuse(409, 'ZERO_PRODUCTION_COST_REVIEW_REQUIRED', [
      'Nothing that {order} has cost is left for these goods. Book their material or labour, or say why they cost nothing.',
      { order: String(order.order_no) },
    ]);
  }
  const unitCostMinor = unitCostOf(BigInt(cost), qty);
  const shelf = { productId: String(order.product_id), placeId: String(order.warehouse_id) };
  moveStock(call, { type: 'production_completion', id, date, movementType: 'production_receipt' }, [
    { ...shelf, qty, unitCostMinor, valueMinor: cost },
  ]);
  publishMovements(call, 'production_completion', id);
  insert(book, 'production_completions', {
    id,
    tenant_id: tenant.id,
    production_order_id: orderId,
    quantity_scaled: Number(qty),
    unit_cost_minor: unitCostMinor,
    total_cost_minor: cost,
    completed_date: date,
  });
  needCostBefore(call, order, date);
  book.run(
    `UPDATE production_orders SET completed_qty_scaled = ?, status = ?, actual_end = ?,
       actual_start = COALESCE(actual_start, ?) WHERE id = ?`,
    [Number(made), made === planned ? 'completed' : 'in_progress', made === planned ? date : null, date, orderId],
  );
  keepLatestCost(call, shelf.productId);
  const wip = accountOfWork(call, orderId);
  const type = 'production_completion';
  const journal_entry_id = postCost(call, order, { id, type, date, cost, memo: zeroCostReason }, [
    AccountCode.Inventory,
    wip,
  ]);
  const after = { quantity: quantityText(qty), cost, ...(zeroCostReason && { reason: zeroCostReason }) };
  recordChange(call, { entity: 'production_order', id: orderId, action: 'post', after });
  return {
    id,
    production_order_id: orderId,
    quantity: quantityText(qty),
    unit_cost_minor: String(unitCostMinor),
    total_cost_minor: String(cost),
    journal_entry_id,
  };
}

/** For so many more pieces, takes what the bill says is taken by itself, as far as nobody has issued it. Gives how many these make. */
function takeBackflushed(call: Call, orderId: string, qty: bigint, written: Written): bigint {
  const order = needOpen(call, orderId, written.date);
  const made = BigInt(Number(order.completed_qty_scaled)) + qty;
  const left = BigInt(Number(order.planned_qty_scaled)) - made + qty;
  if (qty > left) {
    refuse(409, 'PRODUCTION_QTY_EXCEEDED', [
      'Of {order} no more than {left} is left to make.',
      { order: String(order.order_no), left: quantityText(left) },
    ]);
  }
  const bom = findBom(call, String(order.bom_id));
  const used = materialsFor(call, bom, made, isBackflushed);
  for (const component of componentsOf(call, String(order.id))) {
    const missing = (used.get(component.productId) ?? 0n) - component.issued;
    if (missing > 0n) takeMaterial(call, order, component, missing, written);
  }
  return made;
}

/** Goods can't be finished on a day before their cost: a month's end would show less than nothing in progress. */
function needCostBefore(call: LedgerCall, order: SqlRow, date: string): void {
  if (shortBy(call, String(order.id)) === 0n) return;
  refuse(409, 'COMPLETED_BEFORE_COST', [
    'What these goods of {order} cost was booked for days after {date}. Choose a later date.',
    { order: String(order.order_no), date },
  ]);
}

/** What a person reviews before finished goods are taken back, or why they can't be. */
export function completionDraft(call: ReadCall, id: string): object | string {
  const { production_order_id: orderId } = findCompletion(call, id);
  const { production_order, completions } = readProductionOrder(call, String(orderId));
  const completion = completions.find((one) => one.id === id);
  if (completion?.reversal_id) return `This completion of ${production_order.order_no} was reversed before.`;
  return {
    completion_id: id,
    order_id: production_order.id,
    order_no: production_order.order_no,
    quantity: completion?.quantity,
    total_cost_minor: completion?.total_cost_minor,
    date: reversalDay(call, String(completion?.completed_date)),
  };
}

export const findCompletion = ({ book, tenant }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM production_completions WHERE id = ? AND tenant_id = ?', [id, tenant.id]) ??
  refuse(404, 'COMPLETION_NOT_FOUND', 'There is no such completion.');

/** Takes finished goods back out of the stock. What they had cost is work in progress again. */
export function reverseCompletion(call: Call, id: string, reversalId: string, reason: string) {
  const { book } = call;
  const completion = findCompletion(call, id);
  const reversedOn = reversalDay(call, String(completion.completed_date));
  const orderId = String(completion.production_order_id);
  const [entry, ...later] = entriesOf(call, 'production_completion', id);
  const answer = { id, order_id: orderId, reversal_id: reversalId, reversal_entry_id: entry ? reversalId : null };
  const known = book.get('SELECT reversal_id FROM server_completion_reversals WHERE completion_id = ?', [id]);
  if (known) {
    if (known.reversal_id === reversalId) return { ...answer, replayed: true };
    refuse(409, 'ALREADY_REVERSED', 'This completion was reversed before.');
  }
  // Said first: these goods bear no cost any more that changes by this.
  insert(book, 'server_completion_reversals', { completion_id: id, reversal_id: reversalId, reversed_on: reversedOn });
  book.run(
    `UPDATE production_orders SET completed_qty_scaled = completed_qty_scaled - ?, status = 'in_progress',
       actual_end = NULL WHERE id = ?`,
    [completion.quantity_scaled ?? null, orderId],
  );
  keepDetails(call, id, { undone: uuidv7() });
  returnStock(call, 'production_completion', id);
  publishMovements(call, 'production_completion', id);
  if (entry) reverseJournalEntry(call, entry, { id: reversalId, memo: reason });
  else checkPeriod(call, reversedOn);
  for (const one of later) reverseJournalEntry(call, one, { memo: reason });
  keepLatestCost(call, String(findProductionOrder(call, orderId).product_id));
  recordChange(call, { entity: 'production_order', id: orderId, action: 'reverse', after: { reason } });
  return { ...answer, replayed: false };
}

/** Takes material, labour or overhead off an order again, and off the goods that were finished with it. */
export function undoProductionCost(call: Call, id: string): void {
  const { book } = call;
  const [table, part] = [
    ['production_material_issues', 'material'],
    ['production_labor_entries', 'labor'],
    ['production_overhead_entries', 'overhead'],
  ].find(([name]) => book.get(`SELECT 1 FROM ${name} WHERE id = ?`, [id])) ?? ['', ''];
  const cost = table ? book.get(`SELECT * FROM ${table} WHERE id = ?`, [id]) : undefined;
  if (!cost) return;
  const amount = Number(cost.total_cost_minor);
  const order = findProductionOrder(call, String(cost.production_order_id));
  const [orderId, number] = [String(order.id), String(order.order_no)];
  const place = readDetails<{ place: string }>(call, id).place ?? id;
  const bearer = unreversed(call, orderId).find((made) => String(made.id) > place);
  const instead = bearer && standIn(call, String(table), cost, bearer);
  const others = takenBackOf(call, orderId).filter(({ by }) => by !== id);
  const isOpen = bearer && !instead?.isSure;
  keepDetails(call, orderId, { takenBack: isOpen ? [...others, { part, place, by: instead?.id }] : others });
  changePast(call, order, () => {
    if (instead) keepDetails(call, instead.id, { place });
    book.run(`DELETE FROM ${table} WHERE id = ?`, [id]);
    if (part !== 'material') return;
    book.run(
      `UPDATE production_material_reservations SET issued_qty_scaled = issued_qty_scaled - ?
       WHERE production_order_id = ? AND component_product_id = ?`,
      [cost.quantity_scaled ?? null, orderId, cost.product_id ?? null],
    );
  });
  if (shortBy(call, orderId) > 0n) {
    refuse(409, 'PRODUCTION_COST_RECEIVED', [
      'Finished goods of {order} took this cost with them. Take back their completion first.',
      { order: number },
    ]);
  }
  if (part === 'material') {
    // The entry itself is taken back by whoever asks for this; its cost may have been put right since.
    const [, ...later] = entriesOf(call, 'production_issue', id);
    returnStock(call, 'production_issue', id);
    publishMovements(call, 'production_issue', id);
    for (const one of later) reverseJournalEntry(call, one);
  }
  book.run(
    `UPDATE production_orders SET actual_${part}_minor = actual_${part}_minor - ?, status = 'in_progress', actual_end = NULL
     WHERE id = ?`,
    [amount, orderId],
  );
  recordChange(call, {
    entity: 'production_order',
    id: orderId,
    action: 'reverse',
    after: { [String(part)]: -amount },
  });
}

/**
 * Ends an order of which nothing more is made. What it has cost beyond its finished goods is lost: it goes out of the work in
 * progress. `spoilt` pieces were begun, and have taken their material. An order of which nothing was made and nothing is open
 * never happened.
 */
export function closeProductionOrder(call: Call, id: string, spoilt = 0n): void {
  const { book, tenant, today } = call;
  const order = findProductionOrder(call, id);
  if (order.status === 'completed' || order.status === 'cancelled') return;
  if (spoilt > 0n) takeBackflushed(call, id, spoilt, { date: today });
  const open = exactToNumber(openCost(call, id), 'A cost');
  const isMade = spoilt > 0n || Number(order.completed_qty_scaled) > 0;
  if (open !== 0 && !isMade) {
    refuse(409, 'PRODUCTION_COST_OPEN', [
      '{order} has costs already. Take them back in the journal first, then cancel it.',
      { order: String(order.order_no) },
    ]);
  }
  if (open !== 0) {
    const lost = { id: uuidv7(), type: 'production_overhead', date: today };
    insert(book, 'production_overhead_entries', {
      id: lost.id,
      tenant_id: tenant.id,
      production_order_id: id,
      basis_quantity_scaled: 0,
      rate_minor: 0,
      total_cost_minor: -open,
      entry_date: today,
    });
    book.run('UPDATE production_orders SET actual_overhead_minor = actual_overhead_minor - ? WHERE id = ?', [open, id]);
    postCost(call, order, { ...lost, cost: open }, [AccountCode.InventoryAdjustment, accountOfWork(call, id)]);
  }
  const status = isMade ? 'completed' : 'cancelled';
  book.run('UPDATE production_orders SET status = ?, actual_end = ? WHERE id = ?', [status, isMade ? today : null, id]);
  recordChange(call, { entity: 'production_order', id, action: 'update', after: { status } });
}

function needOpen(call: Call, id: string, date: string): SqlRow {
  const order = findProductionOrder(call, id);
  if (order.status === 'planned')
    refuse(409, 'PRODUCTION_NOT_RELEASED', ['Release {order} first.', { order: String(order.order_no) }]);
  if (order.status !== 'released' && order.status !== 'in_progress') {
    refuse(409, 'PRODUCTION_CLOSED', [
      '{order} is closed: nothing more can be posted to it.',
      { order: String(order.order_no) },
    ]);
  }
  confirmDate(call, date);
  checkPeriod(call, date);
  return order;
}
