import type { Platform } from '../../platform/platform.ts';

/** Puts one unit on the page. What it gives back is for its tests. */
export type Install = (platform: Platform) => unknown;

/**
 * Installs units one after the other. One that fails is reported and left out, and the next ones still start: they look
 * each other up when they need each other, and a till without its charts is better than no till.
 */
export function installInOrder(platform: Platform, units: readonly Install[]): void {
  for (const install of units) {
    try {
      install(platform);
    } catch (error) {
      console.error('[boot] A part of the application did not start:', error);
    }
  }
}
