import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { SpokenAccount } from '../voice-entry.ts';
import { significant } from './words.ts';

/** Finds the accounts that a sentence names, and remembers which names fit several of them equally. */
export interface AccountMatch {
  /** Strict: all words of the phrase are in the account's name. Otherwise the other way round counts too. */
  find(phrase: string, pool: readonly SpokenAccount[], strict?: boolean): SpokenAccount | null;
  /** The accounts that fitted a name equally well, so that `find` chose none; null if there were none. */
  among(name: string): readonly string[] | null;
}

export function accountMatch(): AccountMatch {
  const ties: { words: readonly string[]; names: readonly string[] }[] = [];

  function find(phrase: string, pool: readonly SpokenAccount[], strict = false): SpokenAccount | null {
    const wanted = significant(phrase);
    if (wanted.length === 0) return null;
    const [only] = wanted.length === 1 ? wanted : [];
    const isKind = isWayToPay(only);
    const usual = isKind && pool.find(({ m, u }) => u && m === only);
    if (usual) return usual;
    const candidates = (isKind ? pool.filter(({ m }) => !m || m === only) : pool).flatMap((account) => {
      const own = significant(account.n);
      const found = wanted.filter((word) => own.includes(word)).length;
      const fits = found === wanted.length || (!strict && own.every((word) => wanted.includes(word)));
      if (own.length === 0 || !fits) return [];
      return { account, own, score: 10 * found - Math.abs(own.length - wanted.length) };
    });
    const highest = Math.max(...candidates.map(({ score }) => score));
    const best = candidates.filter(({ score }) => score === highest);
    if (best.length > 1) {
      const named = candidates.filter(({ own }) => wanted.every((word) => own.includes(word)));
      ties.push({ words: wanted, names: (named.length > 0 ? named : best).map(({ account }) => account.n) });
      return null;
    }
    return best[0]?.account ?? null;
  }

  return {
    find,
    among(name) {
      const words = significant(name);
      return ties.find((tie) => tie.words.every((word) => words.includes(word)))?.names ?? null;
    },
  };
}
