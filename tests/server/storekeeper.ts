/**
 * Models stock in the plainest way, as a list of single pieces for each place, each with its own
 * cost and the lot it came in. `bring` and `giveBack` add pieces, `take` sorts and removes them,
 * and all three store the result through `put`, which evens out costs under WAC. What earlier
 * calls drew or gave back is remembered by document name, so calls must come in the order of the
 * events.
 */
export type Method = 'FIFO' | 'LIFO' | 'WAC';

/** Things that came together. */
interface Lot {
  readonly date: string;
  readonly at: number;
  readonly place: string;
  readonly document: string;
}

export interface Piece {
  readonly lot: Lot;
  cost: number;
}

export const worth = (pieces: readonly Piece[]): number => pieces.reduce((sum, { cost }) => sum + cost, 0);

/** A storekeeper who writes its cost on every single piece. */
export function storekeeper(method: Method) {
  const shelves = new Map<string, Piece[]>();
  const lotsOf = new Map<string, Set<Lot>>();
  /** The lots into which a document gave things back, one for each thing. */
  const givenBy = new Map<string, Lot[]>();
  let lots = 0;

  const shelf = (place: string) => shelves.get(place) ?? [];
  // Under WAC each piece is copied with the average, so pieces handed out earlier keep their cost.
  // For an empty list the average is NaN, but no piece receives it.
  const put = (place: string, pieces: Piece[]) => {
    const average = worth(pieces) / pieces.length;
    shelves.set(place, method === 'WAC' ? pieces.map((piece) => ({ ...piece, cost: average })) : pieces);
  };

  return {
    worth: () => worth([...shelves.values()].flat()),
    count: (place: string) => shelf(place).length,
    /** What things cost there, or in all places; nothing where none is left. */
    average(place: string): number | undefined {
      // A shelf worth nothing is passed over like an empty one, and the average of all places is
      // used instead. Worth above zero also means there is a piece to divide by.
      const pieces = [shelf(place), [...shelves.values()].flat()].find((some) => worth(some) > 0);
      return pieces && worth(pieces) / pieces.length;
    },
    bring(place: string, document: string, date: string, costs: readonly number[]) {
      const lot = { date, at: ++lots, place, document };
      put(place, [...shelf(place), ...costs.map((cost) => ({ lot, cost }))]);
    },
    /** Things go back to where they lay; in another place they are a lot of their own. */
    giveBack(place: string, document: string, pieces: readonly Piece[]) {
      const moved = new Map<Lot, Lot>();
      // Pieces of one lot stay together: each foreign lot gets a single new lot here, with its old
      // date but a new place, document and arrival number.
      const lotHere = (lot: Lot) => {
        if (lot.place === place) return lot;
        if (!moved.has(lot)) moved.set(lot, { ...lot, place, document, at: ++lots });
        return moved.get(lot) as Lot;
      };
      const back = pieces.map((piece) => ({ ...piece, lot: lotHere(piece.lot) }));
      givenBy.set(
        document,
        back.map(({ lot }) => lot),
      );
      put(place, [...shelf(place), ...back]);
    },
    take(
      place: string,
      qty: number,
      drawnBy: string,
      undone?: { document: string; brought: number; restAt?: number },
    ): Piece[] {
      const drawn = lotsOf.get(drawnBy) ?? new Set();
      const given = method === 'WAC' || !undone ? [] : [...(givenBy.get(undone.document) ?? [])];
      // Each match is struck from `given`, so only as many pieces are marked as were given back.
      // If two pieces of a lot came back and five lie there, two are marked.
      const isBack = new Set(
        shelf(place).filter(({ lot }) => given.includes(lot) && given.splice(given.indexOf(lot), 1)),
      );
      const isOwn = ({ lot }: Piece) => undone !== undefined && (lot.document === undone.document || drawn.has(lot));
      const sign = method === 'LIFO' ? -1 : 1;
      const order = shelf(place).toSorted(
        (a, b) =>
          Number(isBack.has(b)) - Number(isBack.has(a)) ||
          Number(isOwn(b)) - Number(isOwn(a)) ||
          sign * (a.lot.date.localeCompare(b.lot.date) || a.lot.at - b.lot.at),
      );
      const [taken, left, all] = [order.slice(0, qty), order.slice(qty), worth(order)];
      lotsOf.set(drawnBy, new Set([...drawn, ...taken.map(({ lot }) => lot)]));
      // Undoing under WAC takes out what was brought, not the average. Of 10 pieces worth 100,
      // undoing 4 brought for 60 leaves 40 on 6. Had they been brought for 130, with `restAt` 12,
      // the 6 left would keep 72 and 28 would go. If neither fits, the average stands.
      if (method === 'WAC' && undone && left.length > 0) {
        const rest = (undone.restAt ?? 0) * left.length;
        const gone = undone.brought <= all ? undone.brought : rest > 0 && rest <= all ? all - rest : undefined;
        for (const piece of gone === undefined ? [] : taken) piece.cost = Number(gone) / qty;
        for (const piece of gone === undefined ? [] : left) piece.cost = (all - Number(gone)) / left.length;
      }
      put(place, left);
      return taken;
    },
  };
}
