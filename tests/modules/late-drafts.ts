import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { vi } from 'vitest';
import { type CommandDrafts, createCommandDrafts } from '../../public/services/recovery/command-drafts.ts';
import type { FakePlatform } from '../fakes/platform.ts';

/** The drafts of a person on a device whose storage answers the page only after so long. What is given back answers at once. */
export function lateDrafts(platform: FakePlatform, ms: number, role = 'owner'): CommandDrafts {
  const context = { tenantId: 'shop', userId: 'karim', role, currency: 'PKR' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 0 });
  vi.stubGlobal('indexedDB', new IDBFactory());
  const drafts = createCommandDrafts(platform);
  const answer = platform.timers.wait(ms);
  const loadCommandState: typeof drafts.loadCommandState = (name) => answer.then(() => drafts.loadCommandState(name));
  vi.stubGlobal('ZarlenCommandDrafts', { ...drafts, loadCommandState });
  return drafts;
}
