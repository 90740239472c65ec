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

/** Parties who are aged before a tap has waited too long. */
const TOGETHER = 100;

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

  const idsOf = (parties: readonly Party[]) => parties.flatMap(({ uid }) => uid ?? []);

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
        const [reader, day, parties] = [readyReader(), shell.isoToday(), D[list]];
        const ids = idsOf(parties);
        const bands = new Map<string, readonly string[]>();
        for (let at = 0; at < ids.length; at += TOGETHER) {
          for (const [id, own] of reader.agingOfParties(isCustomer, day, ids.slice(at, at + TOGETHER)))
            bands.set(id, own);
          await rest();
        }
        return { parties, bands, isWhole: true };
      },
      tell(outcome) {
        // What can't be read says so when it is asked for in one piece.
        known = outcome.ok ? { all: outcome.value, visit: shell.routeRevision() } : undefined;
        shell.redrawPage(pageOfIt() ?? page);
      },
    });

    return () => {
      const reader = readyReader();
      const day = shell.isoToday();
      const parties = D[list];
      if (parties.length > TOGETHER && book.isCurrent() && known) return known.all;
      if (parties.length <= TOGETHER || book.isCurrent()) {
        return { parties, bands: reader.agingOfParties(isCustomer, day), isWhole: true };
      }
      book.ask();
      // A list that somebody reads doesn't shrink below them when something changes; a later visit begins anew.
      if (known?.visit === shell.routeRevision()) return { ...known.all, isWhole: false };
      const first = parties.slice(0, TOGETHER);
      return { parties: first, bands: reader.agingOfParties(isCustomer, day, idsOf(first)), isWhole: false };
    };
  }

  const sides = { deb: sideOf('deb'), cred: sideOf('cred') };
  return { agedParties: (kind) => sides[kind]() };
}
