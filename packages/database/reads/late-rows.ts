/** How a long list is read whose ends are looked at most. */
interface LateReads<Row> {
  /** The first ones; and the last ones, the last of them first. */
  readonly first: (count: number) => readonly Row[];
  readonly last: (count: number) => readonly Row[];
  readonly all: () => readonly Row[];
}

/** What is on a page before anybody scrolls. */
const AT_AN_END = 100;
/** To read a shorter one whole takes no longer. */
const SHORT = 1000;

/** Gives a row by its place, and reads no more than is looked at: the ends of a list at once, all of it for its middle. */
export function lateRows<Row>(length: number, reads: LateReads<Row>): (at: number) => Row | undefined {
  let first: readonly Row[] | undefined;
  let last: readonly Row[] | undefined;
  let all: readonly Row[] | undefined;
  return (at) => {
    if (!all && length > SHORT) {
      if (at < AT_AN_END) {
        first ??= reads.first(AT_AN_END);
        return first[at];
      }
      if (at >= length - AT_AN_END) {
        last ??= reads.last(AT_AN_END);
        return last[length - 1 - at];
      }
    }
    all ??= reads.all();
    return all[at];
  };
}
