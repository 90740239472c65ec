import type { Platform } from '../platform/platform.ts';

/** A double tap is over by then, and a short sentence read. */
const READS_FOR_MS = 1_000;

/** For a button that tells or asks something before it does its work, and takes the next press for the answer. */
export interface SecondPress {
  /** Belongs where the person is told. */
  asked(): void;
  /** Whether this press can be meant as the answer. After one that came too soon the time begins anew: a key that is held never answers. */
  answers(): boolean;
}

export function secondPress({ clock }: Pick<Platform, 'clock'>): SecondPress {
  let askedAt = Number.NEGATIVE_INFINITY;
  const asked = () => {
    askedAt = clock.elapsed();
  };
  return {
    asked,
    answers() {
      const isRead = clock.elapsed() - askedAt >= READS_FOR_MS;
      if (!isRead) asked();
      return isRead;
    },
  };
}
