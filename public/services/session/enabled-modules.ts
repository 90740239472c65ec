/**
 * The modules that the business uses; nothing while nobody knows them. The shell's list follows the settings at once, the
 * sign-in has that of its day.
 */
export const enabledModules = (): readonly string[] | undefined =>
  globalThis.__ZARLEN_MODULES__ ?? globalThis.ZarlenTenantSession?.context()?.modules;
