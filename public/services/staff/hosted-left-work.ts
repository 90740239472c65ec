import { isRecord } from '../../../packages/shared/record.ts';
import { toast } from '../../core/toast.ts';
import type { Platform } from '../../platform/platform.ts';
import { sessionKeys } from '../../shared/storage-keys.ts';
import { keptByPage } from '../offline/kept-by-page.ts';
import { recordsOwner } from '../offline/offline-records.ts';
import { enteredIn } from '../reviews/entered-fields.ts';
import { signInAgain } from '../session/sign-in-again.ts';

/**
 * Without a PIN, what staff entered without a connection waits in this page alone. When their session ends by itself they
 * sign in here: a new page would have lost it.
 */

let last: string | undefined;
/** The emails of all who have worked on this page, by the owner of their entries. */
const people = new Map<string, string>();

/** Notes whose work this is. Call it whenever the frame is drawn. */
export function rememberPerson(): void {
  const email = globalThis.ZarlenTenantSession?.context()?.email;
  const owner = recordsOwner();
  if (!email || !owner) return;
  last = email;
  people.set(owner, email);
}

/** They have agreed to what goes with the page. */
export function forgetPerson(): void {
  last = undefined;
  people.clear();
}

/**
 * The emails of those who may go on here when a session has ended and the page must stay: first whoever left the work. An
 * owner's sales may wait here, too, from before somebody of the staff signed in.
 */
export function leftWork(): readonly string[] {
  if (recordsOwner()) return [];
  const owner = globalThis.DodevaVhell?.leftBy?.();
  const staff = [...people].flatMap(([of, email]) => (keptByPage(of) > 0 ? [email] : []));
  const left = owner ? [owner, ...staff] : staff;
  return left.length > 0 ? [...new Set(last ? [...left, last] : left)] : [];
}

/** Call it before the business is let go. Whoever signs out, or goes on to another business, begins anew. */
export function rememberPlace({ storage }: Platform): void {
  const person = globalThis.ZarlenTenantSession?.context();
  if (!person || !last || globalThis.ZarlenUploader?.isAuthenticated()) return;
  const form = document.querySelector<HTMLFormElement>('#overlay-root > :last-child:not([data-dialog-closed]) form');
  const isBegun = form && enteredIn(form).some(({ isGiven }) => !isGiven);
  const place = { address: location.hash, form: isBegun ? form.querySelector('h2')?.textContent.trim() : undefined };
  storage.session.write(sessionKeys.leftPlace(person), JSON.stringify(place));
}

/** The page on which the session of whoever signs in now had ended by itself. Says which entry they haven't finished there. */
export function leftPlace({ storage }: Platform): string | undefined {
  const person = globalThis.ZarlenTenantSession?.context();
  if (!person) return undefined;
  const key = sessionKeys.leftPlace(person);
  const place = storage.session.readJson(key);
  storage.session.remove(key);
  if (!isRecord(place)) return undefined;
  if (place.form) toast(['You have not finished this entry: {form}', { form: String(place.form) }]);
  return String(place.address);
}

export const comeBack = (email: string | undefined): Promise<boolean> => signInAgain(email);
