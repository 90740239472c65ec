/*
 * Turns one query into rows and a line about them. While the browser reports a connection the
 * server is asked first, and this device's records stand in when the request fails or its answer
 * can't be used; without a connection only the device is searched. Refused access and a canceled
 * request end the search without local records. The wording depends on which path led to the local
 * search.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { readSearchAnswer, readSearchResults, type SearchResultRow } from './header-search-records.ts';

/** The records that were found, and a line about them. */
export interface Finding {
  readonly rows: readonly SearchResultRow[];
  readonly message: string;
  readonly isFailure?: boolean;
}

interface SearchedPlaces {
  get(path: string, options: { signal: AbortSignal }): Promise<unknown>;
  /** Searches the records of this device for a folded text. */
  local(query: string): unknown;
  /** What can't be opened isn't offered. */
  canOpen(row: SearchResultRow): boolean;
}

/**
 * Typed as unknown so that `includes` takes whatever status a caught error carries.
 */
const ACCESS_CHANGED: readonly unknown[] = [401, 403, 404];

/** Searches the server, or this device where that can't be reached or gives no answer that can be used. */
export async function findRecords(query: string, signal: AbortSignal, places: SearchedPlaces): Promise<Finding> {
  const { get, local, canOpen } = places;
  if (!browserPlatform().network.online()) return offline(await findLocal(local, query));
  try {
    const answer = await get(`/search?q=${encodeURIComponent(query)}`, { signal });
    // Thrown into the catch below, so an unconfirmed answer leads to the local search.
    if (!isRecord(answer) || answer.source !== 'online') throw new Error('Online search source is unconfirmed');
    const found = readSearchAnswer(answer).filter(canOpen);
    return { rows: found, message: found.length > 0 ? 'Online results' : 'No matching online records.' };
  } catch (error) {
    // Anything can be thrown; what isn't an object becomes an empty one, since destructuring null
    // would throw here.
    const { status, name, code } = (error instanceof Object ? error : {}) as Record<string, unknown>;
    if (ACCESS_CHANGED.includes(status)) return { rows: [], message: 'Sign in again to search.', isFailure: true };
    if (name === 'AbortError' || code === 'REQUEST_CANCELLED') {
      return { rows: [], message: 'Search canceled. Edit the search to retry.' };
    }
    return unanswered(await findLocal(local, query));
  }
}

/**
 * Undefined means that the device couldn't be searched, an empty array that it was searched
 * without a match.
 */
function unanswered(found: readonly SearchResultRow[] | undefined): Finding {
  if (!found) {
    return { rows: [], message: 'Nothing can be searched now. Connect and try again.', isFailure: true };
  }
  const what = found.length > 0 ? 'Showing local records; may be outdated.' : 'No local results available.';
  return { rows: found, message: `Online search failed. ${what} Retry by editing the search.`, isFailure: true };
}

function offline(found: readonly SearchResultRow[] | undefined): Finding {
  if (!found) {
    return { rows: [], message: 'Nothing can be searched offline now. Connect and try again.', isFailure: true };
  }
  if (found.length > 0) return { rows: found, message: 'Offline · local records on this device; may be outdated.' };
  return { rows: [], message: 'Offline: nothing found on this device.' };
}

/** Nothing when this device can't be searched. */
async function findLocal(local: SearchedPlaces['local'], query: string): Promise<SearchResultRow[] | undefined> {
  try {
    // Rows are checked inside the try: one invalid local row makes the whole result undefined.
    return readSearchResults(await local(query), 'local');
  } catch {
    return undefined;
  }
}
