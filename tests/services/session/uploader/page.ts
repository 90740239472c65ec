import { vi } from 'vitest';
import { createUploader } from '../../../../public/services/session/uploader.ts';
import { createTenantSession } from '../../../../public/services/tenant-session.ts';
import { listen, type PageEventName } from '../../../../public/shared/events.ts';
import type { TenantIdentity } from '../../../../public/shared/tenant-identity.ts';
import { type FakeOptions, fakePlatform } from '../../../fakes/platform.ts';

export const karim = { id: 'karim', tenant_id: 'a'.repeat(36), shop_name: 'Karim General Store', role: 'owner' };
export const me = { ...karim, currency: 'pkr', email: 'karim@example.pk', timezone: 'Asia/Karachi', modules: ['pos'] };

/** Karim as the page knows him after a sign-in. */
export const identity: TenantIdentity = {
  userId: 'karim',
  email: 'karim@example.pk',
  tenantId: karim.tenant_id,
  businessId: karim.tenant_id,
  businessName: 'Karim General Store',
  role: 'owner',
  currency: 'PKR',
  timezone: 'Asia/Karachi',
  modules: ['pos'],
  regulated_stock_requires_connection: false,
};

/** A page with its uploader, and a server that knows Karim. End the test with `vi.unstubAllGlobals()`. */
export function openPage(options: FakeOptions = {}) {
  const platform = fakePlatform(options);
  const { network, page } = platform;
  const openBook = vi.fn(async () => true);
  const enterHosted = vi.fn(async () => true);
  const updateCachedAuth = vi.fn(async () => {});
  vi.stubGlobal('ZarlenTenantSession', createTenantSession(platform));
  vi.stubGlobal('ZarlenOfflineAuth', { updateCachedAuth });
  vi.stubGlobal('__zarlenBootCanonicalDatabase', openBook);
  vi.stubGlobal('__zarlenEnterHosted', enterHosted);
  network.answer('POST /api/auth/login', { body: { user: karim, ...(options.phone && { token: 'bearer-1' }) } });
  network.answer('GET /api/auth/me', { body: me });
  network.answer('GET /api/regulated-stock-access', { body: { regulated_stock_requires_connection: false } });
  network.answer('POST /api/sync/handshake', { body: { data_epoch: 0 } });
  network.answer('POST /api/auth/logout', { body: {} });

  const events: PageEventName[] = [];
  const heard = ['zarlen:session-cleared', 'zarlen:sync-epoch-changed', 'zarlen:sync-epoch-restored'] as const;
  for (const name of heard) listen(page, name, () => events.push(name));

  const uploader = createUploader(platform, async () => {});
  return {
    platform,
    network,
    uploader,
    openBook,
    enterHosted,
    updateCachedAuth,
    /** What was announced about the session and the data epoch. */
    events,
    /** What the server was asked, as `GET /api/settings`, from the given request on. */
    asked: (from = 0) => network.requests.slice(from).map(({ method, path }) => `${method} ${path}`),
    signIn: () => uploader.signIn('karim@example.pk', 'a password'),
  };
}

/** An answer that waits until the test lets it go. */
export function heldAnswer(body: unknown, status = 200) {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const answer = async () => {
    await released;
    return { status, body };
  };
  return { answer, release };
}
