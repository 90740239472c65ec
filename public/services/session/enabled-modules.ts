/**
 * The modules that the business uses; nothing while nobody knows them. The shell's list follows the settings at once, the
 * sign-in has that of its day.
 */
export const enabledModules = (): readonly string[] | undefined =>
  globalThis.__ZARLEN_MODULES__ ?? globalThis.ZarlenTenantSession?.context()?.modules;

const RECORDS = { inventory: '/products', services: '/services' } as const;

/**
 * Whether the business trades in goods or in services, and this person may see them. What isn't used is neither read nor
 * offered: a module can be off, and so can its list alone.
 */
export function tradesIn(module: keyof typeof RECORDS): boolean {
  const access = globalThis.ZarlenBusinessAccess;
  const isWithheld = access?.snapshot() ? !access.may('GET', RECORDS[module]) : false;
  return !isWithheld && (enabledModules()?.includes(module) ?? true);
}
