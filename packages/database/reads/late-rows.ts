/** How a long list is read whose ends are looked at most. */
interface LateReads<Row> {
  /** The first ones; and the last ones, the last of them first. */
  readonly first: (count: number) => readonly Row[];
  readonly last: (count: number) => readonly Row[];
  readonly all: () => readonly Row[];
  /** The rows around a place, where they can be read without all others. */
  readonly around?: (place: number) => Stretch<Row> | undefined;
}

interface Stretch<Row> {
  /** The place of its first row. */
  readonly from: number;
  readonly rows: readonly Row[];
}

/** What is on a page before anybody scrolls, and then a screen more. */
const AT_AN_END = 60;
/** How many rows a list has that is read whole: that takes no longer. */
const SHORT = 1000;

/**
 * Gives a row by its place, and reads no more than is looked at: the ends of a list at once, and for its middle what is around.
 * How long the list is need only be known to who looks further than its beginning.
 */
export function lateRows<Row>(lengthOf: () => number, reads: LateReads<Row>): (at: number) => Row | undefined {
  let first: readonly Row[] | undefined;
  let last: readonly Row[] | undefined;
  let all: readonly Row[] | undefined;
  let stretch: Stretch<Row> | undefined;
  return (at) => {
    if (!all && at < AT_AN_END) {
      first ??= reads.first(AT_AN_END);
      return first[at];
    }
    const length = lengthOf();
    if (!all && length > SHORT) {
      if (at >= length - AT_AN_END) {
        last ??= reads.last(AT_AN_END);
        return last[length - 1 - at];
      }
      if (reads.around) {
        const isHere = stretch && at >= stretch.from && at < stretch.from + stretch.rows.length;
        if (!isHere) stretch = reads.around(at);
        return stretch?.rows[at - stretch.from];
      }
    }
    all ??= reads.all();
    return all[at];
  };
}
