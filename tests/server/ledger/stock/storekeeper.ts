import type { Happening } from '../../../../server/ledger/stock/replay.ts';

interface Piece {
  cost: number;
  /** The document that brought it, and when. */
  readonly from: string;
  readonly at: number;
}

/** What something has changed: how many pieces came, or below zero left, and what they are worth. */
interface Told {
  readonly pieces: number;
  readonly worth: number;
}

const worthOf = (pieces: readonly Piece[]): number => pieces.reduce((sum, { cost }) => sum + cost, 0);

/**
 * A storekeeper who writes its cost on every single piece, and knows what is still to come. What is moved here after it was sold has
 * its cost only then.
 */
export function storekeeper(method: string, history: readonly Happening[]): Told[] {
  const count = ({ qty }: { readonly qty: bigint }) => Math.abs(Number(qty)) / 10_000;
  const piecesOf = (one: Happening, worth: number): Piece[] =>
    Array.from({ length: count(one) }, () => ({ cost: worth / count(one), from: one.id, at: one.at }));
  /** What will come, as far as nobody has had it before. */
  const coming = new Map(
    history.flatMap((one) => {
      const isComing = one.qty > 0n && (one.kind === 'bought' || one.kind === 'moved');
      return isComing ? [[one, piecesOf(one, Number(one.price?.costMinor ?? 0))]] : [];
    }),
  );
  /** Those of a transfer that were sold before it. */
  const ahead = new Map<Happening, Piece[]>();
  const first = history.find(({ price }) => price && price.costMinor > 0n)?.price;
  let price = first ? Number(first.costMinor) / count(first) : 0;
  let isBought = false;
  let isTyped = false;
  let last: number | undefined;
  const shelves = new Map<string, Piece[]>();
  /** What left though it never came, and what the last count had missed. */
  const never = new Map<string, Piece[]>();
  const lost = new Map<string, Piece[]>();
  /** Costs for which no piece is left: the next that come bear them, or a count ends them. */
  const rests = new Map<string, number>();
  const taken = new Map<string, Piece[]>();
  const at = (all: Map<string, Piece[]>, place: string) => {
    const pieces = all.get(place) ?? [];
    all.set(place, pieces);
    return pieces;
  };
  const average = (pieces: readonly Piece[]) => (worthOf(pieces) > 0 ? worthOf(pieces) / pieces.length : undefined);
  const level = (pieces: readonly Piece[]) => {
    const cost = worthOf(pieces) / pieces.length;
    for (const piece of pieces) piece.cost = cost;
  };

  /** Each piece lies where it leaves in its turn: the next one first. */
  const put = (place: string, pieces: readonly Piece[]) => {
    const shelf = at(shelves, place);
    const rest = rests.get(place) ?? 0;
    if (pieces.length > 0) rests.delete(place);
    const first = pieces.filter(({ cost }) => cost === pieces[0]?.cost);
    for (const piece of first) piece.cost += rest / first.length;
    for (const piece of pieces) {
      const isNext = (other: Piece) => (method === 'LIFO' ? other.at <= piece.at : other.at >= piece.at);
      const next = shelf.findIndex(isNext);
      shelf.splice(next < 0 ? shelf.length : next, 0, piece);
    }
    if (method === 'WAC') level(shelf);
  };
  const take = (place: string, many: number, from?: string): Piece[] => {
    const shelf = at(shelves, place);
    const own = shelf.filter((piece) => piece.from === from && method !== 'WAC');
    const pieces = [...own, ...shelf.filter((piece) => !own.includes(piece))].slice(0, many);
    shelves.set(
      place,
      shelf.filter((piece) => !pieces.includes(piece)),
    );
    return pieces;
  };
  /** Of some that lie together and have no order, so each is worth the same. */
  const some = (all: Map<string, Piece[]>, place: string, many: number): Piece[] => {
    level(at(all, place));
    return at(all, place).splice(0, many);
  };
  const find = (one: Happening, many: number): Piece[] => {
    const missed = at(lost, one.placeId);
    const again = one.kind !== 'counted' ? [] : missed.splice(Math.max(0, missed.length - many)).reverse();
    const own = one.price && Number(one.price.costMinor) / count(one.price);
    const others = own ?? average(at(shelves, one.placeId)) ?? average([...shelves.values()].flat()) ?? (last || price);
    return [
      ...again,
      ...Array.from({ length: many - again.length }, () => ({ cost: others, from: one.id, at: one.at })),
    ];
  };

  const told = history.map((one, now) => {
    const { id, placeId, kind, of } = one;
    const many = count(one);
    if (kind === 'priced') {
      if (!isBought) price = Number(one.price?.costMinor) / count(one.price ?? one);
      isTyped = true;
      return { pieces: 0, worth: 0 };
    }
    if (kind === 'counted') {
      const there = some(never, placeId, Number.POSITIVE_INFINITY);
      const more = many - at(shelves, placeId).length;
      const found = more > 0 ? find(one, more) : [];
      const gone = more < 0 ? take(placeId, -more) : [];
      const worth = worthOf(there) + worthOf(found) - worthOf(gone) - (rests.get(placeId) ?? 0);
      rests.delete(placeId);
      put(placeId, found);
      lost.set(placeId, gone);
      if (gone.length > 0) last = worthOf(gone) / gone.length;
      if (one.price && !isBought && !isTyped) price = Number(one.price.costMinor) / count(one.price);
      return { pieces: more + there.length, worth };
    }
    const arrived = coming.get(one);
    if (arrived) {
      const worth = one.price ? Number(one.price.costMinor) : worthOf(taken.get(id) ?? []);
      if (kind === 'bought') [price, isBought] = [worth / many, true];
      coming.delete(one);
      for (const piece of [...arrived, ...(ahead.get(one) ?? [])]) piece.cost = worth / many;
      // What never came had been there.
      const there = some(never, placeId, arrived.length);
      const rest = worthOf(arrived) - worthOf(there);
      arrived.splice(0, there.length);
      rests.set(placeId, (rests.get(placeId) ?? 0) + rest - worthOf(arrived));
      put(placeId, arrived);
      taken.set(id, piecesOf(one, worth));
      return { pieces: many, worth };
    }
    if (one.qty > 0n) {
      const there = some(never, placeId, many);
      const left = many - there.length;
      const back =
        of &&
        taken
          .get(of.id)
          ?.toReversed()
          .slice(count({ qty: of.before }))
          .slice(0, left);
      const pieces =
        back?.map(({ cost }) => ({ cost, from: id, at: method === 'LIFO' ? (of?.at ?? 0) : 0 })) ?? find(one, left);
      const worth = worthOf(there) + worthOf(pieces);
      put(placeId, pieces);
      return { pieces: many, worth };
    }
    const shelf = at(shelves, placeId);
    const before = worthOf(shelf);
    const pieces = take(placeId, many, of?.id);
    const own =
      of &&
      taken
        .get(of.id)
        ?.toReversed()
        .slice(count({ qty: of.before }))
        .slice(0, many);
    if (method === 'WAC' && own && shelf.length > many && before >= worthOf(own)) {
      // The others are worth again what they were without these.
      for (const other of at(shelves, placeId)) other.cost = (before - worthOf(own)) / (shelf.length - many);
      for (const [place, piece] of pieces.entries()) piece.cost = own[place]?.cost ?? 0;
    }
    for (const later of history.slice(now + 1)) {
      if (later.placeId !== placeId) continue;
      if (later.kind === 'counted') break;
      if (kind === 'moved' && later.kind === 'moved') continue;
      const early = coming.get(later)?.splice(0, many - pieces.length) ?? [];
      if (later.kind === 'moved') {
        for (const piece of early) piece.cost = price;
        ahead.set(later, [...(ahead.get(later) ?? []), ...early]);
      }
      pieces.push(...early);
    }
    while (pieces.length < many) {
      const piece = { cost: price, from: '', at: one.at };
      pieces.push(piece);
      at(never, placeId).push({ ...piece });
    }
    taken.set(id, pieces);
    if (kind !== 'moved') last = worthOf(pieces) / many;
    return {
      pieces: -many,
      get worth() {
        return -worthOf(pieces);
      },
    };
  });
  return told;
}
