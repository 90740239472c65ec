import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Party } from '../../../shared/shell-records.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';

/** Since when each customer or supplier owes what. */
export interface AgedPartiesFunctions {
  /**
   * Fails where the book can't say it. Those of a large shop take a phone seconds: the first of them come at once, and the page
   * is drawn again when all are read.
   */
  agedParties(kind: PartyKind): AgedParties;
}

export type PartyKind = 'deb' | 'cred';

export interface AgedParties {
  /** All of them, or the first. */
  readonly parties: readonly Party[];
  /** What they owe by days past due, by their ids. */
  readonly bands: ReadonlyMap<string, readonly string[]>;
  /** False while the others are being read: there are no totals yet. */
  readonly isWhole: boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends AgedPartiesFunctions {}
}

/** In an old shop each of them has dozens of entries, which lie all over its book, and a tap waits for one step. */
const TOGETHER = 10;
/** As many as a phone shows below the figures. */
const FIRST = 5;
/** Who is aged by then comes with the first frame. */
const AT_ONCE_MS = 20;

const SIDES = {
  deb: { list: 'customers', page: 'debtors' },
  cred: { list: 'suppliers', page: 'creditors' },
} as const;

export function installAgedParties(shell: Shell): AgedPartiesFunctions {
  const { D, platform } = shell;

  function readyReader(): CanonicalReader {
    const reader = shell.canonicalRead();
    readyBook(reader);
    return reader;
  }

  function sideOf(kind: PartyKind): () => AgedParties {
    const { list, page } = SIDES[kind];
    const isCustomer = kind === 'deb';
    /** What was read last, on which visit. */
    let known: { readonly all: AgedParties; readonly visit: number } | undefined;
    onRelease(platform.page, 'identity', () => {
      known = undefined;
    });

    const pageOfIt = () => [page, 'report'].find((id) => shell.shownPage() === id);
    const book = bookRead<AgedParties>(shell, {
      place: `#${kind}Table`,
      isShown: () => pageOfIt() !== undefined,
      about: () => [shell.isoToday()],
      async read(rest) {
        let aged = NOBODY;
        for (aged of ageInSteps(readyReader(), D[list], { isCustomer, day: shell.isoToday() })) await rest();
        return aged;
      },
      tell(outcome) {
        // What can't be read says so when it is asked for in one piece.
        known = outcome.ok ? { all: outcome.value, visit: shell.routeRevision() } : undefined;
        shell.redrawPage(pageOfIt() ?? page);
      },
    });

    return () => {
      const reader = readyReader();
      const asked = { isCustomer, day: shell.isoToday() };
      if (book.isCurrent())
        return known?.all ?? { ...NOBODY, parties: D[list], bands: reader.agingOfParties(isCustomer, asked.day) };
      const end = platform.clock.elapsed() + AT_ONCE_MS;
      let first = NOBODY;
      for (first of ageInSteps(reader, D[list], asked)) if (platform.clock.elapsed() >= end) break;
      const visit = shell.routeRevision();
      if (first.isWhole) known = { all: first, visit };
      else book.ask();
      // A list that somebody reads doesn't shrink below them when something changes; a later visit begins anew.
      return !first.isWhole && known?.visit === visit ? { ...known.all, isWhole: false } : first;
    };
  }

  const sides = { deb: sideOf('deb'), cred: sideOf('cred') };
  return { agedParties: (kind) => sides[kind]() };
}

const NOBODY: AgedParties = { parties: [], bands: new Map(), isWhole: true };

/** Ages them little by little: each step gives all that are known by then. */
export function* ageInSteps(
  reader: CanonicalReader,
  parties: readonly Party[],
  { isCustomer, day }: { readonly isCustomer: boolean; readonly day: string },
): Generator<AgedParties> {
  const bands = new Map<string, readonly string[]>();
  for (let [at, next] = [0, FIRST]; at < parties.length; [at, next] = [next, next + TOGETHER]) {
    const ids = parties.slice(at, next).flatMap(({ uid }) => uid ?? []);
    for (const [id, own] of reader.agingOfParties(isCustomer, day, ids)) bands.set(id, own);
    const isWhole = next >= parties.length;
    yield { parties: isWhole ? parties : parties.slice(0, next), bands, isWhole };
  }
}
