import { test as base, vi } from 'vitest';
import { createHttpClient } from '../../../public/services/api/http-client.ts';
import type { PageEventName } from '../../../public/shared/events.ts';
import type { HttpClient } from '../../../public/shared/http-client.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

/** A page with somebody signed in, its HTTP client, and stand-ins for the units that the client looks up. */
export interface Page extends FakePlatform {
  client: HttpClient;
  address: { hash: string };
  /** The signed-in person. A new record is a new sign-in. */
  signIn(role: string): void;
  signOut(): void;
  /** Notes every such event from now on. */
  hear(...names: PageEventName[]): { name: string; detail: unknown }[];
}

export const test = base.extend('page', async ({ task: _task }, { onCleanup }): Promise<Page> => {
  // Stubbed globals outlive a test, so they are removed here before the next one sets up its own.
  onCleanup(() => void vi.unstubAllGlobals());
  const platform = fakePlatform();
  const address = { hash: '#/sales' };
  let context: Partial<TenantIdentity> | null = null;
  let generation = 0;
  let bearer = true;

  // Both are functions, so the client sees the present values and not those from when the stub was
  // made.
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => generation });
  vi.stubGlobal('ZarlenUploader', {
    isAuthenticated: () => bearer && context !== null,
    captureAuthentication: () => () => {},
    // `page` is declared further down; that works because the arrow function isn't called until
    // the page exists.
    invalidateSession: () => page.signOut(),
  });
  vi.stubGlobal('ZarlenSubmissionRecovery', {
    // The options are spread last, so headers that a caller passes replace the kept key
    // altogether.
    recoveryOptions: (options: object) => ({ headers: { 'Idempotency-Key': 'kept' }, ...options }),
    // Runs the submission straight away and stores nothing.
    durableSubmission: (path: string, options: object, run: (kept: object) => unknown) => run({ path, ...options }),
    pendingSubmissions: async () => [],
  });

  const page: Page = Object.assign(platform, {
    client: createHttpClient(platform, address).client,
    address,
    signIn(role: string) {
      // Counts up even for the same person, so work begun under an older sign-in can be told
      // apart.
      generation += 1;
      bearer = true;
      context = { tenantId: 'shop', userId: 'ayesha', role, currency: 'PKR' };
    },
    signOut() {
      generation += 1;
      bearer = false;
      context = null;
      // Sent last, so listeners already find the session empty.
      platform.page.window.dispatchEvent(new Event('zarlen:session-cleared'));
    },
    hear(...names: PageEventName[]) {
      const heard: { name: string; detail: unknown }[] = [];
      for (const name of names) {
        platform.page.window.addEventListener(name, (event) => {
          // An event without details reports null; it is noted as undefined.
          heard.push({ name, detail: (event as CustomEvent).detail ?? undefined });
        });
      }
      return heard;
    },
  });
  page.signIn('owner');
  return page;
});
