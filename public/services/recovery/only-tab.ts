import type { Platform } from '../../platform/platform.ts';
import { onRelease } from '../../shared/release-events.ts';
import { recordOwner } from './sealed-store.ts';

/** The locks that this tab holds. */
const held = new Set<string>();

/**
 * Two tabs would send one unfinished entry twice: what lies on the device belongs to the first that asks, until that one is
 * closed or its person has gone.
 */
export async function isOnlyTab({ locks, page }: Pick<Platform, 'locks' | 'page'>, kind: string): Promise<boolean> {
  const name = `${kind}:${recordOwner()?.scope}`;
  if (!locks || held.has(name)) return true;
  const release = await locks.take(name);
  if (!release) return false;
  held.add(name);
  const stop = onRelease(page, 'record', () => {
    stop();
    held.delete(name);
    release();
  });
  return true;
}
