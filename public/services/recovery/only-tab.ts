import type { Platform } from '../../platform/platform.ts';
import { onRelease } from '../../shared/release-events.ts';
import { recordOwner } from './sealed-store.ts';

/** What this tab has asked for. Somebody may leave a screen and come back before the browser has answered. */
const asked = new Map<string, Promise<boolean>>();

/**
 * Two tabs would send one unfinished entry twice: what lies on the device belongs to the first that asks, until that one is
 * closed or its person has gone.
 */
export function isOnlyTab({ locks, page }: Pick<Platform, 'locks' | 'page'>, kind: string): Promise<boolean> {
  const name = `${kind}:${recordOwner()?.scope}`;
  const known = asked.get(name);
  if (known) return known;
  if (!locks) return Promise.resolve(true);
  const lock = locks.take(name);
  const answer = lock.then((release) => release !== null);
  asked.set(name, answer);
  const forget = () => {
    stop();
    if (asked.get(name) === answer) asked.delete(name);
    lock.then((release) => release?.()).catch(() => {});
  };
  const stop = onRelease(page, 'record', forget);
  // The other tab may be closed by the next time.
  answer.then((isOnly) => isOnly || forget(), forget);
  return answer;
}
