import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Step } from './lived-through.ts';
import { noGoods, take } from './some-goods.ts';

/** The latest movements of a product, or all. */
export function readSteps(book: SqliteLike, productId: string, many = -1): Step[] {
  /** By transfer, the ids of the movements that took its goods from the first place, in the order of its lines. */
  const moved = new Map<string, string[]>();
  return book
    .all(
      `SELECT m.rowid AS at, m.id, m.warehouse_id, m.movement_date, m.movement_type, m.qty_delta_scaled, m.total_cost_minor,
         m.unit_cost_minor, m.source_id, d.source_id AS first, d.content ->> '$.is_opening' AS is_opening,
         p.supplier_id, t.details ->> '$.replaced_by' AS replaced_by, t.details ->> '$.counted_at' AS counted_at
       FROM stock_movements m LEFT JOIN server_documents d
         ON m.source_type IN ('return', 'stock_transfer', 'stock_adjustment') AND d.id = m.source_id
       LEFT JOIN purchases p ON m.source_type = 'purchase' AND p.id = m.source_id
       LEFT JOIN server_document_details t ON m.movement_type = 'reversal' AND t.id = m.source_id
       WHERE m.product_id = ? AND m.sync_state <> 'deleted' AND m.qty_delta_scaled <> 0 ORDER BY m.rowid DESC LIMIT ?`,
      [productId, many],
    )
    .reverse()
    .map((row) => {
      const step = stepOf(row);
      if (step.type !== 'transfer') return step;
      const lines = moved.get(step.sourceId) ?? [];
      moved.set(step.sourceId, lines);
      if (step.qty > 0n) return { ...step, cameBy: lines.shift() };
      lines.push(step.id);
      return step;
    });
}

function stepOf(row: SqlRow): Step {
  const type = String(row.movement_type);
  const sourceId = String(row.source_id ?? row.id);
  const first = row.first == null ? undefined : String(row.first);
  const isReversal = type === 'reversal';
  return {
    at: Number(row.at),
    id: String(row.id),
    placeId: String(row.warehouse_id),
    date: String(row.movement_date),
    type,
    qty: BigInt(Number(row.qty_delta_scaled)),
    worthMinor: BigInt(Number(row.total_cost_minor ?? 0)),
    unitCostMinor: BigInt(Number(row.unit_cost_minor ?? 0)),
    hasOwnCost: !isReversal && (RECEIPTS.includes(type) || row.is_opening === 1),
    correctsOpening: row.is_opening === 1,
    takesCountBack: row.counted_at != null,
    isUncosted: type === 'adjustment' && row.unit_cost_minor === null,
    sourceId,
    undone: isReversal ? sourceId : first,
    drawnBy: isReversal ? (first ?? sourceId) : sourceId,
    supplierId: row.supplier_id == null ? undefined : String(row.supplier_id),
    replacedBy: row.replaced_by == null ? undefined : String(row.replaced_by),
  };
}

const RECEIPTS = ['purchase_receipt', 'opening_stock', 'production_receipt'];

/**
 * Leaves out goods that were entered by mistake and taken back. What really came in their place, and was entered before that,
 * moves up to where they stood, and to their day.
 */
export function asMeant(all: readonly Step[]): Step[] {
  const steps = openedOnce(countedRightly(neverGone(all)));
  const places = new Map(steps.map((step, at) => [step, at]));
  const anew = new Map<string, string>();
  const taken = new Set<string>();
  const days = new Map<Step, string>();
  for (const [end, back] of steps.entries()) {
    if (back.type !== 'reversal' || back.qty > 0n || !places.has(back)) continue;
    const own = steps.filter(({ sourceId }) => sourceId === back.sourceId);
    const first = own.find(({ type, qty }) => qty > 0n && (RECEIPTS.includes(type) || type === 'adjustment'));
    if (!first) continue;
    const instead = steps
      .slice(steps.indexOf(first), end)
      .findLast(
        (step) =>
          step.qty > 0n &&
          step.sourceId !== back.sourceId &&
          places.has(step) &&
          (back.replacedBy ? step.sourceId === back.replacedBy : !taken.has(step.sourceId) && isLikely(step, first)),
      );
    const place = places.get(first) ?? 0;
    for (const step of own) places.delete(step);
    if (instead) {
      anew.set(back.sourceId, instead.sourceId);
      taken.add(instead.sourceId);
      for (const step of steps) {
        const isMoved = step.sourceId === instead.sourceId && step.type !== 'reversal';
        if (!isMoved || !places.has(step)) continue;
        places.set(step, Math.min(place, places.get(step) ?? place));
        days.set(step, days.get(first) ?? first.date);
      }
    }
    const worthMinor = own.reduce((total, step) => total + step.worthMinor, 0n);
    // In books of earlier releases, a reversal may have taken out the cost of other goods. That difference stays.
    if (worthMinor !== 0n) places.set({ ...back, qty: 0n, worthMinor }, end);
  }
  if (places.size === steps.length && anew.size === 0) return [...steps];
  const nameOf = (id: string): string => {
    const next = anew.get(id);
    return next ? nameOf(next) : id;
  };
  return [...places]
    .sort(([, one], [, other]) => one - other)
    .map(([step]) => ({
      ...step,
      date: days.get(step) ?? step.date,
      undone: step.undone && nameOf(step.undone),
      drawnBy: nameOf(step.drawnBy),
    }));
}

/**
 * Leaves out what had left only by mistake, where goods went back to their supplier before it was taken back: those were there all
 * the time, and no others went in their place.
 */
function neverGone(all: readonly Step[]): readonly Step[] {
  if (!all.some(({ type }) => type === 'purchase_return')) return all;
  const begun = new Map<string, number>();
  const wrong = new Map<string, { qty: bigint; worthMinor: bigint }>();
  let returnedAt = -1;
  for (const [at, { type, qty, sourceId }] of all.entries()) {
    if (type === 'purchase_return') returnedAt = at;
    const first = begun.get(sourceId) ?? at;
    begun.set(sourceId, first);
    if (type === 'reversal' && qty > 0n && returnedAt > first) wrong.set(sourceId, { qty: 0n, worthMinor: 0n });
  }
  for (const { type, qty, worthMinor, sourceId, undone, drawnBy } of all) {
    // What others refer to stays.
    for (const other of [undone, drawnBy]) if (other && other !== sourceId) wrong.delete(other);
    const total = wrong.get(sourceId);
    if (!total) continue;
    total.qty += qty;
    total.worthMinor += worthMinor;
    if (drawnBy !== sourceId || !(type === 'reversal' || GONE.includes(type))) wrong.delete(sourceId);
  }
  const isWrong = ({ sourceId }: Step) => {
    const total = wrong.get(sourceId);
    return total?.qty === 0n && total.worthMinor === 0n;
  };
  return all.filter((step) => !isWrong(step));
}

const GONE = ['sale', 'dispatch', 'adjustment', 'production_issue'];

/** Whether a purchase came in the place of another one, where nobody has said so. */
const isLikely = ({ type, supplierId, placeId, date }: Step, wrong: Step): boolean =>
  type === 'purchase_receipt' &&
  type === wrong.type &&
  supplierId === wrong.supplierId &&
  placeId === wrong.placeId &&
  date === wrong.date;

/**
 * Opening stock and counts in the quantity to which they were corrected later, or as if they had never been: what was sold meanwhile
 * left that stock, too.
 */
function countedRightly(all: readonly Step[]): readonly Step[] {
  const opening = all.find(({ type }) => type === 'opening_stock');
  const counts = new Map<string, Step>();
  const corrections = new Map<Step, Step[]>();
  for (const step of all) {
    const { type, sourceId, placeId, undone, drawnBy, correctsOpening, takesCountBack } = step;
    const corrected = drawnBy === sourceId ? undone : drawnBy;
    const first = correctsOpening ? opening : counts.get(corrected ?? '');
    if (type === 'adjustment' && !undone) counts.set(sourceId, step);
    if (!first || (first.sourceId === sourceId && !takesCountBack) || first.placeId !== placeId) continue;
    corrections.set(first, [...(corrections.get(first) ?? []), step]);
  }
  const steps = new Map(all.map((step) => [step, step]));
  for (const [first, some] of corrections) {
    const qty = some.reduce((total, step) => total + step.qty, first.qty);
    const worthMinor = some.reduce((total, step) => total + step.worthMinor, first.worthMinor);
    // Another place may have had the rest.
    if (first === opening && qty < 0n) continue;
    for (const step of some) steps.delete(step);
    steps.set(first, { ...first, qty, worthMinor });
  }
  return corrections.size === 0 ? all : [...steps.values()];
}

/**
 * The first count as it was meant: what was sold before it lay there when the book began, and what was bought before it but entered
 * later, and has a negative opening stock, had been counted already.
 */
function openedOnce(all: readonly Step[]): readonly Step[] {
  const isOpening = ({ type }: Step) => type === 'opening_stock';
  const count = all.find(isOpening);
  const isSold = (step: Step) => isOpening(step) && step.sourceId !== count?.sourceId && step.qty > 0n;
  const begun = count && all[0] !== count ? [...all.filter(isSold), ...all.filter((step) => !isSold(step))] : all;
  const isBought = (step: Step) => isOpening(step) && step.qty < 0n;
  if (!begun.some(isBought)) return begun;
  const steps = [...begun];
  for (const [place, { placeId }] of begun.entries()) {
    for (const [at, found] of steps.entries()) {
      const bought = steps[place] as Step;
      if (!isBought(bought)) break;
      const isCount = found.type === 'opening_stock' || (found.type === 'adjustment' && at < place);
      if (!isCount || found.qty <= 0n || found.placeId !== placeId) continue;
      const [{ qty, costMinor } = noGoods()] = take([{ qty: found.qty, costMinor: found.worthMinor }], -bought.qty);
      const more = (step: Step, qty: bigint, worth: bigint) => ({
        ...step,
        qty: step.qty + qty,
        worthMinor: step.worthMinor + worth,
        hasOwnCost: true,
      });
      steps[at] = more(found, -qty, -costMinor);
      steps[place] = more(bought, qty, costMinor);
    }
  }
  return steps.filter(({ qty, worthMinor }) => qty !== 0n || worthMinor !== 0n);
}
