/** The settings of the business, named and written as the server answers them. */
export interface Settings {
  functional_currency?: string;
  /** What stands for the home currency: a sign, a short word or its code. */
  currency_symbol?: string;
  currency_format?: string;
  dark_mode?: '0' | '1';
  [name: string]: unknown;
}

/** Shared by all screens. After loading or saving the settings, put the server's whole answer here. */
export const state: { settings: Settings } = { settings: {} };

/** True when an action that only the server can do would fail: screens refuse it before they try. */
export function isOffline(): boolean {
  return !globalThis.networkManager?.isOnline || Boolean(globalThis.__ZARLEN_LOCAL__);
}

/** The same for somebody who has pressed a button: where the server was out of reach, it may be back since anybody looked. */
export async function isAway(): Promise<boolean> {
  if (isOffline()) await globalThis.networkManager?.isReached();
  return isOffline();
}
