import type { Platform } from '../../platform/platform.ts';
import type { Stamp } from './history-marks.ts';

const MOST_KEPT = 128;

/** Keeps the newest things under random keys, each for the business and sign-in in which it was noted. */
export interface OwnedMemory<Kept> {
  add(value: Kept): string;
  /** Nothing of another business or sign-in. */
  find(key: string | undefined): Kept | undefined;
  clear(): void;
}

export function createMemory<Kept>(
  random: Platform['random'],
  stamp: () => Stamp,
  isOurs: (noted: Stamp | undefined) => boolean,
): OwnedMemory<Kept> {
  const kept = new Map<string, Kept & { owner: Stamp }>();
  return {
    add(value) {
      const key = random.uuid();
      kept.set(key, { ...value, owner: stamp() });
      for (const oldest of kept.keys()) {
        if (kept.size <= MOST_KEPT) break;
        kept.delete(oldest);
      }
      return key;
    },
    find(key) {
      const found = key === undefined ? undefined : kept.get(key);
      return isOurs(found?.owner) ? found : undefined;
    },
    clear: () => kept.clear(),
  };
}
