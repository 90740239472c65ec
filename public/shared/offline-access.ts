/** Owners and accountants keep the whole book on the device and may work without the server. */
export function fullBookAllowed(role: string | null | undefined): boolean {
  return role === 'owner' || role === 'accountant';
}

/** True for a signed-in person whose role works against the server only. */
export function isHostedAccess(): boolean {
  const identity =
    globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_AUTH_CONTEXT ?? globalThis.__ZARLEN_ME__;
  return Boolean(identity && !fullBookAllowed(identity.role));
}
