/*
 * Keeps the device's choice about developer tools in local storage and publishes the object that
 * reads and changes it under a global name. Each change is announced with an event, so whoever
 * shows the choice can read it again.
 */
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** Whether this device offers the screen for connecting other software. It changes no permission. */
export interface DeveloperTools {
  enabled(): boolean;
  set(on: boolean): void;
}

declare global {
  var ZarlenDeveloperTools: DeveloperTools | undefined;
}

export function createDeveloperTools({ storage: { local }, page }: Platform): DeveloperTools {
  return {
    // Nothing but the exact word 'on' counts, so a device without a stored choice has the tools
    // off.
    enabled: () => local.read(localKeys.developerTools) === 'on',
    set(on) {
      if (on) local.write(localKeys.developerTools, 'on');
      else local.remove(localKeys.developerTools);
      // Sent after the storage has changed, so that a listener calling enabled() gets the new
      // value.
      send(page, 'zarlen:developer-tools-changed');
    },
  };
}

export const installDeveloperTools = (platform: Platform) =>
  publish('ZarlenDeveloperTools', createDeveloperTools(platform));
