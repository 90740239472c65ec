import { fieldsOf, isList, must } from '../services/answers/answer-reading.ts';
import type { Place } from './page.ts';

/** Whether the person's role has all of these permissions. */
export type Permits = (...names: readonly string[]) => boolean;

/**
 * What the person may do, so that nobody writes what the server would refuse:
 *
 *   const may = await readPermissions(page);
 *   actionButton('new', 'New booking', { isOff: !may('appointment.manage', 'customer.view') });
 */
export async function readPermissions(place: Pick<Place, 'get'>): Promise<Permits> {
  const [me, roles] = await Promise.all([place.get('/auth/me'), place.get('/roles')]);
  const own = readList(roles)
    .map(fieldsOf)
    .find(({ role }) => role === fieldsOf(me).role);
  const held = new Set(readList(own?.permissions));
  return (...names) => names.every((name) => held.has(name));
}

/** Whether an entry of the journal opens for this person. */
export const mayReadJournal = (): boolean => globalThis.ZarlenBusinessAccess?.may('GET', '/journal/:id') !== false;

const readList = must(isList, 'Your permissions are unavailable. Sign in again.');
