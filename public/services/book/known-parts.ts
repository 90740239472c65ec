import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import type { Vault } from '../../shared/vault.ts';
import { isAsItWas, makePartsAhead, type Part, takeParts, unreadNames } from './book-parts.ts';

/** The parts of large books as they were last saved or read: of the next save, these needn't be made again. */
export interface KnownParts extends Pick<Vault, 'prepare' | 'isAsSaved'> {
  /** Takes the book as it is now. See `takeParts`. */
  take(key: string, payload: unknown, changed?: ReadonlySet<unknown>): ReturnType<typeof takeParts>;
  set(key: string, parts: readonly Part[]): void;
  delete(key: string): void;
  clear(): void;
}

const LONGEST_TURN_MS = 10;

export function createKnownParts({ clock, random }: Platform): KnownParts {
  const books = new Map<string, readonly Part[]>();
  /** The head names all parts at each save, so their names are short. */
  const newName = () => random.uuid().slice(-12);

  /** Before parts are made, the stored ones note how they were, and `changed` gets a row of each that has changed since. */
  function* partsAhead(
    payload: unknown,
    before: readonly Part[] = [],
    changed?: unknown[],
  ): Iterable<Part | undefined> {
    const unread = unreadNames(payload);
    for (const part of before) {
      if (unread.has(part.name)) continue;
      void part.values;
      if (changed && !isAsItWas(part)) changed.push(part.rows[0]);
      yield;
    }
    yield* makePartsAhead(payload, before, newName);
  }

  return {
    take(key, payload, changed) {
      const taken = takeParts(payload, books.get(key), newName, changed);
      if (taken) books.set(key, taken.parts);
      return taken;
    },
    async prepare(key, payload, isCurrent, changed) {
      const before = books.get(key);
      const made: Part[] = [];
      let began = clock.elapsed();
      for (const part of partsAhead(payload, before, changed)) {
        if (part) made.push(part);
        if (clock.elapsed() - began < LONGEST_TURN_MS) continue;
        await nextTurn();
        // Another save has made them meanwhile, or the book has gone.
        if (!isCurrent() || books.get(key) !== before) return false;
        began = clock.elapsed();
      }
      if (made.length > 0) books.set(key, [...(before ?? []), ...made]);
      return true;
    },
    async isAsSaved(key, rest) {
      const seen = new Set<Part>();
      // Each sale saves some parts anew. To begin again then, a till in a large shop would never come to the end.
      const next = () => books.get(key)?.find((part) => !seen.has(part));
      let began = Number.NEGATIVE_INFINITY;
      for (let part = next(); part; part = next()) {
        if (clock.elapsed() - began >= LONGEST_TURN_MS) {
          if (!(await rest())) return true;
          began = clock.elapsed();
          continue;
        }
        if (!isAsItWas(part)) return false;
        seen.add(part);
      }
      return true;
    },
    set: (key, parts) => void books.set(key, parts),
    delete: (key) => void books.delete(key),
    clear: () => books.clear(),
  };
}
