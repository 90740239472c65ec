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

/**
 * The emails of those who may go on here when a session has ended and the page must stay: first whoever left the work. An
 * owner's sales may wait here, too, from before somebody of the staff signed in.
 */
export function leftWork(): readonly string[] {
  if (recordsOwner()) return [];
  const owner = globalThis.DodevaVhell?.leftBy?.();
  const isOwn = last !== undefined && keptByPage(last.owner) > 0;
  if (!owner && !isOwn) return [];
  return [...new Set([owner, last?.email].filter((email) => email !== undefined))];
}

export const comeBack = (email: string | undefined): Promise<boolean> => signInAgain(email);
