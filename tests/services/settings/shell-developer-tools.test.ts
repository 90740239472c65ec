/*
 * Checks that the developer tools switch follows what the device's local storage holds, and that
 * listeners are told at each set.
 */
import { expect, test } from 'vitest';
import { createDeveloperTools } from '../../../public/services/settings/shell-developer-tools.ts';
import { listen } from '../../../public/shared/events.ts';
import { localKeys } from '../../../public/shared/storage-keys.ts';
import { fakePlatform } from '../../fakes/platform.ts';

test('developer tools are on for the whole device, and only when somebody turned them on', () => {
  const platform = fakePlatform();
  const tools = createDeveloperTools(platform);
  const seen: boolean[] = [];
  listen(platform.page, 'zarlen:developer-tools-changed', () => seen.push(tools.enabled()));

  expect(tools.enabled()).toBe(false);
  tools.set(true);
  tools.set(false);
  platform.storage.local.write(localKeys.developerTools, 'true');
  expect(tools.enabled()).toBe(false);
  platform.storage.local.remove(localKeys.developerTools);

  platform.storage.local.refuses = 'writes';
  tools.set(true);
  // Each set sends the event, also the last one, whose write was refused. The listener reads
  // enabled again at that moment and so gets false, not the wished-for true.
  expect(seen).toEqual([true, false, false]);
});
