import { insert, insertAll } from '../../../packages/database/insert.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { divRound, magnitude } from '../../../packages/shared/decimal.ts';
import { asMeant, readSteps } from './as-meant.ts';
import { settleRest } from './goods-ahead.ts';
import { type Lived, liveThrough, type Step, type Terms } from './lived-through.ts';
import { needPatience } from './patience.ts';
import type { Layer } from './shelf.ts';
import { fromTheFirst, sinceSettled } from './since-settled.ts';
import { costOfSome, type Goods } from './some-goods.ts';

/**
 * Corrects what the movements of a product cost, after goods came late or got another cost, or its cost price was typed anew. It
 * goes through them without the news and with it, and adds the difference to each movement. `postLateCosts` posts it.
 */
export function reprice(
  book: SqliteLike,
  productId: string,
  grown: ReadonlyMap<string, bigint> = new Map(),
  typedBefore?: Terms['typedMinor'],
): void {
  settleRest(book, productId);
  const news = new Set(book.all('SELECT movement_id FROM server_uncounted_movements').map((row) => row.movement_id));
  const { steps, isAll, ...terms } = sinceSettled(book, productId, { news, grown, isTyped: typedBefore !== undefined });
  needPatience(book, steps.length);
  const believed = asMeant(
    steps
      .filter(({ id }) => !news.has(id))
      .map((step) => ({ ...step, worthMinor: step.worthMinor - (grown.get(step.id) ?? 0n) })),
  );
  const charged = new Map(believed.map(({ id, worthMinor }) => [id, worthMinor]));
  const { worth: before, ahead } = liveThrough(believed, {
    ...terms,
    typedMinor: typedBefore ?? terms.typedMinor,
  });
  const meant = asMeant(steps);
  const lived = liveThrough(meant, terms);
  const posted = new Map<string, bigint>();
  const changes = new Map<string, bigint>();
  const otherThan = ({ id, worthMinor }: Step) =>
    (charged.get(id) ?? worthMinor) - (before.get(id) ?? lived.worth.get(id) ?? worthMinor);
  const isCancelled = cancelledBy(meant, otherThan);
  for (const step of meant) {
    const { id, sourceId, qty, worthMinor, cameBy, hasOwnCost } = step;
    const is = lived.worth.get(id) ?? worthMinor;
    // Books of earlier releases may have charged another cost. That difference stays, unless the cost would fall below zero.
    const other = isCancelled(step) ? 0n : keptOf(otherThan(step), ahead.get(id), lived.ahead.get(id));
    const alone = hasOwnCost ? worthMinor : (is + other) * qty < 0n ? is : is + other;
    const now = cameBy ? -(posted.get(cameBy) ?? -alone) : alone;
    posted.set(id, now);
    changes.set(sourceId, (changes.get(sourceId) ?? 0n) + now - worthMinor);
  }
  const takenBack = new Set(meant.filter(({ type }) => type === 'reversal').map(({ sourceId }) => sourceId));
  for (const { id, sourceId, worthMinor } of meant) {
    // A document and its reversal cancel out, so neither needs a new cost.
    if (takenBack.has(sourceId) && changes.get(sourceId) === 0n) posted.set(id, worthMinor);
    changeCost(book, id, (posted.get(id) ?? worthMinor) - worthMinor, { isFollowed: true });
  }
  keepLayers(book, productId, {
    ...lived,
    known: terms.known,
    sources: isAll ? undefined : steps.map(({ sourceId }) => sourceId),
    steps: meant,
    posted,
  });
}

/**
 * How much stays of the difference between what a movement was charged and what the method says. Of goods that were sold before
 * they came, it is the part of those still missing, as long as their expected cost is the same.
 */
function keptOf(difference: bigint, before: Goods | undefined, now: Goods | undefined): bigint {
  if (!before) return difference;
  if (!now || magnitude(costOfSome(before, now.qty) - now.costMinor) > 1n) return 0n;
  return divRound(difference * now.qty, before.qty);
}

/** Tells the movements of documents whose difference to the calculated cost was taken back together with them. */
function cancelledBy(steps: readonly Step[], differenceOf: (step: Step) => bigint): (step: Step) => boolean {
  const sums = new Map(steps.filter(({ type }) => type === 'reversal').map(({ sourceId }) => [sourceId, 0n]));
  for (const step of steps) {
    const sum = sums.get(step.sourceId);
    if (sum !== undefined) sums.set(step.sourceId, sum + differenceOf(step));
  }
  return ({ sourceId }) => sums.get(sourceId) === 0n;
}

/** Builds the layers of a product anew, at the costs that its movements already have. */
export function layProduct(book: SqliteLike, productId: string): void {
  const steps = asMeant(readSteps(book, productId));
  const posted = new Map(steps.map(({ id, worthMinor }) => [id, worthMinor]));
  keepLayers(book, productId, { ...liveThrough(steps, fromTheFirst(book, productId)), known: [], steps, posted });
}

/** Changes what received goods are worth. `postLateCosts` then passes its part on to what has left of them. */
export const repriceReceipt = (book: SqliteLike, movementId: string, more: bigint): void =>
  changeCost(book, movementId, more);

/** Adds `more` to the cost of a movement. `postLateCosts` brings it into the ledger. */
export function changeCost(book: SqliteLike, movementId: string, more: bigint, { isFollowed = false } = {}): void {
  if (more === 0n) return;
  book.run('UPDATE stock_movements SET total_cost_minor = COALESCE(total_cost_minor, 0) + ? WHERE id = ?', [
    more,
    movementId,
  ]);
  insert(book, 'server_late_costs', { movement_id: movementId, cost_minor: more, is_followed: Number(isFollowed) });
}

interface Kept extends Lived {
  /** The layers that were there before `steps`. */
  readonly known: readonly Layer[];
  /** The documents of `steps`, whose layers are replaced. Without it, all layers of the product are. */
  readonly sources?: readonly string[] | undefined;
  readonly steps: readonly Step[];
  /** What each movement is worth in the book, by its id. */
  readonly posted: ReadonlyMap<string, bigint>;
}

function keepLayers(book: SqliteLike, productId: string, kept: Kept): void {
  const layers = [...kept.layers];
  /** By place, how far movements differ from their calculated cost. The layers take this up, to have the same total. */
  const rests = new Map<string, bigint>();
  const taken = kept.draws.filter(({ qty }) => qty > 0n);
  const ahead = taken.filter(({ layer }) => layer.qty < 0n);
  const drawOf = new Map([...taken, ...ahead].map((draw) => [draw.stepId, draw]));
  const moreOf = ({ id }: Step) => (kept.posted.get(id) ?? 0n) - (kept.worth.get(id) ?? 0n);
  const isCancelled = cancelledBy(kept.steps, moreOf);
  for (const step of kept.steps) {
    const { id, placeId } = step;
    const more = moreOf(step);
    if (more === 0n || isCancelled(step)) continue;
    const draw = drawOf.get(id);
    if (draw) draw.costMinor -= more;
    if (draw && draw.layer.qty < 0n) draw.layer.costMinor += more;
    else rests.set(placeId, (rests.get(placeId) ?? 0n) + more);
  }
  for (const [placeId, more] of rests) {
    const [dearest] = layers
      .filter((layer) => layer.placeId === placeId && layer.qty > 0n)
      .sort((one, other) => Number(other.costMinor - one.costMinor));
    if (dearest) dearest.costMinor += more;
    else if (more !== 0n) layers.push({ placeId, day: '', sourceId: '', no: layers.length, qty: 0n, costMinor: more });
  }
  const own = kept.sources ? JSON.stringify(kept.sources) : null;
  const isOwn = '(?2 IS NULL OR source_id IN (SELECT value FROM json_each(?2)))';
  book.run(
    `DELETE FROM server_stock_draws WHERE ${isOwn} AND layer_id IN (SELECT id FROM server_stock_layers WHERE product_id = ?1)`,
    [productId, own],
  );
  book.run(`DELETE FROM server_stock_layers WHERE product_id = ?1 AND ${isOwn}`, [productId, own]);
  book.run(
    'DELETE FROM server_uncounted_movements WHERE movement_id IN (SELECT id FROM stock_movements WHERE product_id = ?)',
    [productId],
  );
  const first = Number(book.get('SELECT COALESCE(MAX(id), 0) + 1 AS id FROM server_stock_layers')?.id);
  const isKnown = kept.known.length;
  const ids = new Map(layers.map((layer, at) => [layer, at < isKnown ? layer.no : first + at - isKnown]));
  for (const { no, qty, costMinor } of layers.slice(0, isKnown)) {
    book.run('UPDATE server_stock_layers SET qty = ?, cost_minor = ? WHERE id = ?', [qty, costMinor, no]);
  }
  insertAll(
    book,
    'server_stock_layers',
    { product_id: productId },
    layers.slice(isKnown).map((layer) => ({
      id: ids.get(layer) ?? null,
      place_id: layer.placeId,
      received_on: layer.day,
      source_id: layer.sourceId,
      qty: layer.qty,
      cost_minor: layer.costMinor,
    })),
  );
  const draws = kept.draws.filter(({ qty, costMinor }) => qty !== 0n || costMinor !== 0n);
  insertAll(
    book,
    'server_stock_draws',
    {},
    draws.map(({ sourceId, layer, qty, costMinor }) => ({
      source_id: sourceId,
      layer_id: ids.get(layer) ?? null,
      qty,
      cost_minor: costMinor,
    })),
  );
}
