/*
 * Reads the audit log a page at a time, together with the values by which it can be filtered.
 * `readTrail` lets the server filter as long as it can be reached. When the device holds no copy
 * of that very question, it takes the latest entries instead and filters them here, and
 * `isFromCopy` tells the two cases apart. Both ways go through `readPage`, so the caller gets the
 * same shape.
 */
import type { Place } from '../../components/page.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { validators } from '../../services/response-validators.ts';
import { codeOf } from '../../shared/reason-of.ts';
import { textFinder } from '../../shared/search-text.ts';

/** What the trail is asked for. An empty text asks for nothing. */
export const NO_FILTERS = { entity_type: '', action: '', user_id: '', q: '', start_date: '', end_date: '' };
/**
 * Its keys serve as parameters of the request, as names of the form fields and, apart from `q` and
 * the two dates, as fields of an entry in `matches`. A new key has to fit all of these.
 */
export type TrailFilters = Readonly<typeof NO_FILTERS>;

export interface Facets {
  readonly entityTypes: readonly string[];
  readonly actions: readonly string[];
  readonly userIds: readonly string[];
  /** By the person's id. */
  readonly emails: ReadonlyMap<string, string>;
}

export interface TrailPage {
  readonly rows: readonly (Fields & { readonly id: string })[];
  readonly count: number;
  readonly offset: number;
  readonly limit: number;
  /** The device looked through the latest entries alone, for want of a connection. */
  readonly isFromCopy: boolean;
}

const LOGS = 'GET /audit-logs';
export const PAGE_SIZE = 50;

export function readFacets(answer: unknown): Facets {
  const found = validators.object(answer, 'GET /audit-logs/facets', { entity_types: [], actions: [], user_ids: [] });
  // `people` isn't among the defaults above; if it is missing, the map of addresses is simply
  // empty.
  const people = listOf(found.people).map(fieldsOf);
  return {
    entityTypes: textsOf(found.entity_types),
    actions: textsOf(found.actions),
    userIds: textsOf(found.user_ids),
    emails: new Map(people.map(({ id, email }) => [String(id), String(email)])),
  };
}

/** Without a connection, what was never asked before is looked for in the latest entries that the device has kept. */
export async function readTrail(
  { get }: Pick<Place, 'get'>,
  filters: TrailFilters,
  offset: number,
): Promise<TrailPage> {
  // Filters left empty stay out of the address, so without any the first page is asked for by the
  // limit and the offset alone.
  const asked = Object.entries(filters).filter(([, value]) => value !== '');
  const query = new URLSearchParams([['limit', String(PAGE_SIZE)], ['offset', String(offset)], ...asked]);
  try {
    return { ...readPage(await get(`/audit-logs?${query}`)), isFromCopy: false };
  } catch (error) {
    // Other failures go on to the caller: just the missing copy is a reason to look further.
    if (codeOf(error) !== 'OFFLINE_COPY_MISSING') throw error;
    // The same address as that of the first page without filters, limit=50&offset=0, so a copy
    // kept from there can answer it. If there is none either, this throws.
    const latest = readPage(await get(`/audit-logs?limit=${PAGE_SIZE}&offset=0`));
    const rows = latest.rows.filter((log) => matches(log, filters));
    // The count is that of the matches, not of the whole log, and the offset starts again at 0
    // whatever page was asked for.
    return { rows, count: rows.length, offset: 0, limit: latest.limit, isFromCopy: true };
  }
}

function readPage(answer: unknown): Omit<TrailPage, 'isFromCopy'> {
  const { logs, pagination } = validators.object(answer, LOGS, { logs: [], pagination: {} });
  const { total = 0, offset = 0, limit = PAGE_SIZE } = fieldsOf(pagination);
  // An entry without an id gets its place on the page, since the table needs one for each row.
  const rows = listOf(logs).map((log, at) => ({ ...fieldsOf(log), id: String(fieldsOf(log).id ?? at) }));
  return { rows, count: Number(total), offset: Number(offset), limit: Number(limit) };
}

function matches(log: Fields, { q, start_date, end_date, ...exact }: TrailFilters): boolean {
  // The moment is turned into the business's day before it is compared. Days written year first
  // sort as text, so 2026-01-15 lies before 2026-02-01. An empty start lets everything through by
  // itself; an empty end has to be let through by the condition below.
  const day = fiscalToday(Date.parse(String(log.created_at)));
  return (
    Object.entries(exact).every(([name, value]) => value === '' || log[name] === value) &&
    textFinder(q)(String(log.reference ?? '')) &&
    day >= start_date &&
    (end_date === '' || day <= end_date)
  );
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
const textsOf = (value: unknown) => listOf(value).filter((text) => typeof text === 'string');
