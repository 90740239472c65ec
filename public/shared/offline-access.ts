import { fullBookAllowed } from './roles.ts';

export { fullBookAllowed };

/** True for a signed-in person whose role works against the server only. */
export function isHostedAccess(): boolean {
  const identity =
    globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_AUTH_CONTEXT ?? globalThis.__ZARLEN_ME__;
  return Boolean(identity && !fullBookAllowed(identity.role));
}
