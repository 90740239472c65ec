import { keptByPage } from '../offline/kept-by-page.ts';
import { recordsOwner } from '../offline/offline-records.ts';
import { signInAgain } from '../session/sign-in-again.ts';

/**
 * Without a PIN, what staff entered without a connection waits in this page alone. When their session ends by itself they
 * sign in here: a new page would have lost it.
 */

let last: { readonly email: string; readonly owner: string } | undefined;

/** Belongs to every drawing of the frame. */
export function rememberPerson(): void {
  const email = globalThis.ZarlenTenantSession?.context()?.email;
  const owner = recordsOwner();
  if (email && owner) last = { email, owner };
}

/** They have agreed to what goes with the page. */
export function forgetPerson(): void {
  last = undefined;
}

export const leftWork = (): boolean => !recordsOwner() && last !== undefined && keptByPage(last.owner) > 0;

export const comeBack = (): Promise<boolean> => signInAgain(last?.email);
