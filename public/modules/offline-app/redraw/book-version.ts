import type { Shell } from '../context.ts';

const LOOK_AT_THE_DAY_MS = 60_000;

/** Counts the changes of the book. A new day is one, too: what is due, and what "today" means, changes at midnight by itself. */
export interface BookVersion {
  now(): number;
  rise(): void;
}

/** `onNewDay`: somebody may sell past midnight without leaving the page. */
export function countChanges(shell: Shell, onNewDay: () => void): BookVersion {
  let version = 0;
  let day: string | undefined;
  /** Whoever asks for the version notices the new day, and what is on the screen is still that of the old one. */
  let isNewDay = false;

  function now(): number {
    const today = shell.isoToday();
    if (day !== today) {
      version += 1;
      isNewDay = day !== undefined;
    }
    day = today;
    return version;
  }

  shell.platform.timers.every(LOOK_AT_THE_DAY_MS, () => {
    if (day !== undefined) now();
    if (isNewDay) onNewDay();
    isNewDay = false;
  });
  return {
    now,
    rise() {
      version += 1;
    },
  };
}
