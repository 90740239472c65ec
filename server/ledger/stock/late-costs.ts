import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { type NewEntry, postJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { findOwn, type OwnKind, updateDocument } from '../own-documents.ts';
import { assignLots } from '../pharmacy/lot-moves.ts';
import { followingMaterial, workAccountOf } from '../production/made-goods.ts';
import { IN_A_STEP, nextUnsettled, settleCosts, settleProduct } from './settling.ts';
import { unitCostOf } from './stock-cost.ts';

/** Assigns lots and posts late costs. Belongs at the end of each transaction that may have moved goods. */
export function settleMoves(call: LedgerCall): void {
  assignLots(call);
  postLateCosts(call);
}

/**
 * Posts costs that are known only after the goods have moved, because they were sold before they came or their purchase was typed
 * wrongly. Each document gets its difference on its own day, and those that took the goods further get their part.
 */
export function postLateCosts(call: LedgerCall): void {
  const { book } = call;
  const sold: MovedGoods[] = [];
  const others = new Map<string, MovedGoods>();
  const followMaterial = followingMaterial(call);
  for (;;) {
    settleCosts(call);
    const late = book.all(
      `SELECT m.rowid AS at, m.*, l.more FROM (
         SELECT movement_id, SUM(cost_minor) AS more, MIN(rowid) AS place FROM server_late_costs
         GROUP BY movement_id HAVING SUM(cost_minor) <> 0
       ) l JOIN stock_movements m ON m.id = l.movement_id ORDER BY l.place`,
    );
    book.run('DELETE FROM server_late_costs');
    if (late.length === 0) break;
    const unborne = followMaterial(late.filter(({ source_type }) => source_type === 'production_issue'));
    for (const movement of late) {
      const more = BigInt(Number(movement.more));
      FOLLOW[String(movement.source_type)]?.(call, movement, more);
      const goods = { ...goodsOf(movement), more };
      if (movement.source_type === 'sale') sold.push(goods);
      else {
        const lost = unborne.get(String(movement.id)) ?? 0n;
        addTo(others, { ...goods, more: more + lost });
        addTo(others, { ...goods, more: -lost, isLost: true });
      }
    }
  }
  for (const goods of others.values()) postCost(call, goods);
  if (sold.length > 0) postSold(call, sold);
}

/** Does the next step for goods that thousands of sales wait for. */
export function settleNext(call: LedgerCall): void {
  call.book.transaction(() => {
    const productId = nextUnsettled(call.book);
    if (productId === undefined) return;
    settleProduct(call, productId, IN_A_STEP);
    postLateCosts(call);
  });
}

/** Takes over what a device has done. What it leaves of the costs of late sales is worked out once, at the end. */
export function settlingOnce<T>(call: LedgerCall, work: () => T): T {
  const waiting = () =>
    call.book.all('SELECT product_id AS id FROM server_unsettled WHERE is_long').map(({ id }) => String(id));
  const before = new Set(waiting());
  const done = work();
  const own = waiting().filter((id) => !before.has(id));
  if (own.length > 0) {
    call.book.transaction(() => {
      for (const id of own) settleProduct(call, id);
      postLateCosts(call);
    });
  }
  return done;
}

/** Posts now what would follow in steps, so that a period that is about to close has all costs of its sales. */
export function settleAll(call: LedgerCall): void {
  for (let id = nextUnsettled(call.book); id !== undefined; id = nextUnsettled(call.book)) settleProduct(call, id);
  postLateCosts(call);
}

/** Added up, so that a document and its reversal on the same day cancel out. */
function addTo(all: Map<string, MovedGoods>, goods: MovedGoods): void {
  const key = [goods.id, goods.productId, goods.from, goods.isLost].join(' ');
  all.set(key, { ...goods, ...all.get(key), more: goods.more + (all.get(key)?.more ?? 0n) });
}

/** What else has to show the new cost of a movement, by the kind of its document. */
const FOLLOW: Readonly<Record<string, (call: LedgerCall, movement: SqlRow, more: bigint) => unknown>> = {
  sale: followSale,
  stock_adjustment: followDocument,
  delivery_challan: followDocument,
  stock_transfer: (call, movement, more) =>
    Number(movement.qty_delta_scaled) < 0 && followDocument(call, movement, more),
};

function followSale(call: LedgerCall, { source_id = null, product_id = null }: SqlRow, more: bigint): void {
  const { book } = call;
  book.run('UPDATE sales SET cogs_minor = COALESCE(cogs_minor, 0) - ? WHERE id = ?', [more, source_id]);
  book.run(
    `UPDATE sale_items SET cogs_minor = COALESCE(cogs_minor, 0) - ?1 WHERE sale_id = ?2 AND line_no =
       (SELECT MIN(line_no) FROM sale_items WHERE sale_id = ?2 AND product_id = ?3)`,
    [more, source_id, product_id],
  );
}

interface Costed {
  readonly items: readonly { readonly unit_cost_minor?: number; readonly total_cost_minor?: string }[];
}

/** Writes the new cost into the document, on the line to which the movement belongs. */
function followDocument(call: LedgerCall, movement: SqlRow, more: bigint): void {
  const { source_type, source_id, total_cost_minor, qty_delta_scaled } = movement;
  const document = findOwn<Costed>(call, source_type as OwnKind, String(source_id));
  if (!document) return;
  const [cost, qty] = [magnitude(BigInt(Number(total_cost_minor))), magnitude(BigInt(Number(qty_delta_scaled)))];
  const line = Number(String(movement.id).split(':').at(-1));
  const items = document.content.items.map((item, at) => {
    if (at !== line) return item;
    if (item.total_cost_minor !== undefined) return { ...item, total_cost_minor: String(cost) };
    return { ...item, unit_cost_minor: unitCostOf(cost, qty) };
  });
  const grows = source_type === 'stock_adjustment' ? more : -more;
  updateDocument(call, document, {
    totalMinor: document.totalMinor + exactToNumber(grows, 'A cost'),
    content: { ...document.content, items },
  });
}

interface MovedGoods extends ReturnType<typeof goodsOf> {
  readonly more: bigint;
  /** Whether nothing else bears it. */
  readonly isLost?: boolean;
}

const goodsOf = ({ source_type, source_id, product_id, movement_date }: SqlRow) => ({
  type: String(source_type),
  id: String(source_id),
  productId: String(product_id),
  from: String(movement_date),
});

/** Posts one entry a day for all sales: a purchase may have gone into thousands. `costPostedTogether` tells their parts. */
function postSold(call: LedgerCall, sold: readonly MovedGoods[]): void {
  const days = new Map<string, string>();
  const byDay = new Map<string, MovedGoods[]>();
  for (const one of sold) {
    const date = days.get(one.from) ?? reversalDay(call, one.from);
    days.set(one.from, date);
    const ofDay = byDay.get(date) ?? [];
    byDay.set(date, ofDay);
    ofDay.push(one);
  }
  for (const [date, ofDay] of byDay) {
    const more = sum(ofDay.map((one) => one.more));
    const [id = '', ...others] = new Set(ofDay.map((one) => one.id));
    const isAlone = others.length === 0;
    postDifference(call, {
      date,
      more,
      other: AccountCode.CostOfGoodsSold,
      ...(isAlone && { reference: referenceOf(call, 'sale', id) }),
      source: isAlone ? { type: 'sale_cogs', id } : { type: 'stock_cost', id: uuidv7() },
    });
    for (const { productId, from, more } of ofDay) moveCost(call.book, productId, { from, to: date, costMinor: more });
  }
  for (const id of new Set(sold.map(({ id }) => id))) publishChange(call, 'sale', 'UPDATE', id);
}

/** What a sale cost beyond its own entries: its part of those that it shares with other sales. */
export function costPostedTogether({ book, tenant }: LedgerCall, saleId: string): bigint {
  const row = book.get(
    `SELECT COALESCE(cogs_minor, 0) - (
       SELECT COALESCE(SUM(l.credit_minor - l.debit_minor), 0) FROM journal_entries e
       JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id AND a.code = '${AccountCode.Inventory}'
       WHERE e.tenant_id = ?1 AND e.source_type = 'sale_cogs' AND e.source_id = ?2 AND +e.state = 'final') AS cost
     FROM sales WHERE id = ?2`,
    [tenant.id, saleId],
  );
  return BigInt(Number(row?.cost ?? 0));
}

function postCost(call: LedgerCall, { type, id, productId, from, more, isLost }: MovedGoods): void {
  const other = more !== 0n && (isLost ? AccountCode.InventoryAdjustment : accountOf(call, { type, id, productId }));
  if (!other) return;
  const date = reversalDay(call, from);
  // With this source, the entry is reversed together with its document.
  const source = { type: `${type === 'stock_count' ? 'stock_adjustment' : type}_cogs`, id };
  postDifference(call, { date, more, other, reference: referenceOf(call, type, id), source });
  moveCost(call.book, productId, { from, to: date, costMinor: more });
}

function referenceOf({ book }: LedgerCall, type: string, id: string): string | undefined {
  const named = book.get(
    `SELECT COALESCE((SELECT invoice_no FROM sales WHERE id = ?2),
       (SELECT reference FROM journal_entries WHERE source_type = ?1 AND source_id = ?2 LIMIT 1)) AS reference`,
    [type, id],
  );
  return named?.reference == null ? undefined : String(named.reference);
}

interface Difference extends Pick<NewEntry, 'date' | 'reference' | 'memo' | 'source'> {
  /** How much more the stock is worth. */
  readonly more: bigint;
  readonly other: string;
}

export function postDifference(call: LedgerCall, { more, other, ...entry }: Difference): void {
  if (more === 0n) return;
  const [debit, credit] = more > 0n ? [AccountCode.Inventory, other] : [other, AccountCode.Inventory];
  postJournalEntry(call, {
    memo: entryNote('Cost of goods, put right later'),
    ...entry,
    lines: [
      { account: debit, debit: magnitude(more) },
      { account: credit, credit: magnitude(more) },
    ],
  });
}

/** The account on the other side of a document's entry for stock. A transfer has none. */
function accountOf(
  call: LedgerCall,
  { type, id, productId }: Pick<MovedGoods, 'type' | 'id' | 'productId'>,
): string | undefined {
  if (type === 'stock_transfer') return undefined;
  if (type === 'opening_balance') return AccountCode.OpeningBalanceEquity;
  if (type === 'production_issue' || type === 'production_completion')
    return workAccountOf(call, type, id) ?? AccountCode.CostOfGoodsSold;
  if (type === 'stock_count') {
    const count = call.book.get('SELECT 1 FROM server_counts WHERE source_id = ? AND product_id = ? AND is_first', [
      id,
      productId,
    ]);
    return count ? AccountCode.OpeningBalanceEquity : AccountCode.InventoryAdjustment;
  }
  if (type !== 'stock_adjustment') return AccountCode.CostOfGoodsSold;
  const { is_opening, items = [] } = findOwn<FirstGoods>(call, 'stock_adjustment', id)?.content ?? {};
  const isFirst = items.some((item) => item.product_id === productId && item.is_first);
  return is_opening || isFirst ? AccountCode.OpeningBalanceEquity : AccountCode.InventoryAdjustment;
}

/** What an adjustment says of goods that were there when the book began. */
interface FirstGoods {
  readonly is_opening?: boolean;
  readonly items?: readonly { readonly product_id: string; readonly is_first?: boolean }[];
}

/**
 * Costs that the ledger has on another day than the stock movement, so that the stock's value at the end of a day agrees with the
 * ledger.
 */
function moveCost(
  book: SqliteLike,
  productId: string,
  { from, to, costMinor }: { readonly from: string; readonly to: string; readonly costMinor: bigint },
): void {
  if (from === to) return;
  const common = { product_id: productId };
  insert(book, 'server_moved_costs', { ...common, day: from, cost_minor: -costMinor });
  insert(book, 'server_moved_costs', { ...common, day: to, cost_minor: costMinor });
}
