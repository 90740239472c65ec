import { isRecord } from '../../../packages/shared/record.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { normalizeSearch, phoneText, searchDigits, searchedPhone, textFinder } from '../../shared/search-text.ts';
import { isDocumentId } from '../document-identity.ts';

/** The kinds of records that are searched, with the title under which each is shown. */
export const SEARCH_KINDS = {
  customer_assets: 'Customer asset',
  jobs: 'Service job',
  appointments: 'Service booking',
  fixed_assets: 'Fixed asset',
  production_orders: 'Production order',
  purchase_orders: 'Purchase order',
  customer_orders: 'Customer order',
  sales_orders: 'Sales order',
  delivery_challans: 'Delivery challan',
  journals: 'Journal',
  products: 'Product',
  accounts: 'Account',
  customers: 'Customer',
  suppliers: 'Supplier',
  invoices: 'Invoice',
  bills: 'Bill',
  sales: 'Sale',
  purchases: 'Purchase',
} as const;

export type SearchKind = keyof typeof SEARCH_KINDS;

export interface SearchResultRow {
  /** The record's document id. */
  id: string;
  kind: SearchKind;
  /** The record's number or name. */
  label: string;
  /** A phone number, code or reference. */
  secondary?: string | null;
  source: 'online' | 'local';
}

/** The records of one kind that this device holds, as the shell's book keeps them. */
export type SearchGroup = readonly [kind: SearchKind, records: unknown];

export const MIN_QUERY = 2;
export const MAX_QUERY = 120;
const MOST_OF_A_KIND = 5;
const MOST_RESULTS = 70;
const LONGEST_LABEL = 600;

/** What of this device's records a role may search: only who keeps the whole book has any. */
export function localSearchKinds(role: string | null | undefined): SearchKind[] {
  if (!fullBookAllowed(role)) return [];
  const kinds: SearchKind[] = ['products', 'customers', 'suppliers', 'invoices'];
  return role === 'owner' ? [...kinds, 'bills'] : kinds;
}

/** Reads the rows of an answer. One that isn't right refuses them all. */
export function readSearchResults(data: unknown, source: SearchResultRow['source'] = 'online'): SearchResultRow[] {
  if (!Array.isArray(data) || data.length > MOST_RESULTS) {
    throw new Error('Search returned an incomplete or oversized response');
  }
  const seen = new Set<string>();
  const counts = new Map<SearchKind, number>();
  return data.map((row: unknown) => {
    if (!isResult(row)) throw new Error('Search returned an invalid record');
    const key = `${row.kind} ${row.id.toLowerCase()}`;
    if (seen.has(key)) throw new Error('Search returned duplicate records');
    seen.add(key);
    const count = (counts.get(row.kind) ?? 0) + 1;
    if (count > MOST_OF_A_KIND) throw new Error('Search returned too many records of one type');
    counts.set(row.kind, count);
    return { ...row, source };
  });
}

/**
 * The records of an answer. Orders and challans stand apart in it, and belong before the entries that they made. A car comes
 * behind its owner and before all else that names it.
 */
export function readSearchAnswer({
  results,
  more = [],
  customer_assets: assets = [],
}: Readonly<Record<string, unknown>>): SearchResultRow[] {
  const found = readSearchResults(results);
  const isPerson = ({ kind }: SearchResultRow) => kind === 'customers' || kind === 'suppliers';
  const rows = found.filter((row) => !isPerson(row));
  const entry = rows.findIndex(({ kind }) => kind === 'accounts' || kind === 'journals');
  const at = entry < 0 ? rows.length : entry;
  const cars = readSearchResults(assets);
  return [...found.filter(isPerson), ...cars, ...rows.slice(0, at), ...readSearchResults(more), ...rows.slice(at)];
}

function isResult(row: unknown): row is Omit<SearchResultRow, 'source'> {
  if (!isRecord(row)) return false;
  const { id, kind, label, secondary } = row;
  return (
    isDocumentId(id) &&
    typeof kind === 'string' &&
    Object.hasOwn(SEARCH_KINDS, kind) &&
    typeof label === 'string' &&
    label.trim() !== '' &&
    label.length <= LONGEST_LABEL &&
    (secondary === undefined || secondary === null || typeof secondary === 'string')
  );
}

/** Searches the records of this device. */
export function cachedSearchResults(
  query: unknown,
  groups: readonly SearchGroup[],
  role: string | null | undefined,
): SearchResultRow[] {
  const access = globalThis.ZarlenBusinessAccess;
  if (access && !access.snapshot() && globalThis.ZarlenTenantSession?.context()) {
    throw new Error('Business access for local search is unavailable. Reconnect to refresh.');
  }
  const text = normalizeSearch(query);
  if (text.length < MIN_QUERY || text.length > MAX_QUERY) return [];
  const kinds = localSearchKinds(role);
  const found = groups
    .filter(([kind]) => kinds.includes(kind) && (access?.may('GET', pathOf(kind)) ?? true))
    .flatMap(([kind, records]) => {
      if (!Array.isArray(records)) throw new Error('Local search records are unavailable');
      return findIn(kind, records.filter(isRecord), text);
    });
  return readSearchResults(found, 'local');
}

const pathOf = (kind: SearchKind) => (kind === 'invoices' ? '/sales' : `/${kind}`);

function findIn(kind: SearchKind, records: readonly Record<string, unknown>[], query: string): SearchResultRow[] {
  const found: SearchResultRow[] = [];
  const isParty = kind === 'customers' || kind === 'suppliers';
  const digits = searchDigits(searchedPhone(query));
  const holds = textFinder(query);
  for (const { c, ...known } of records) {
    if (found.length === MOST_OF_A_KIND) break;
    // The book writes the id where there is no code, and that says nothing to anybody.
    const record: Record<string, unknown> = c === known.uid ? known : { c, ...known };
    const row = {
      id: record.uid,
      kind,
      label: firstOf(record, 'n', 'no', 'number', 'c'),
      secondary: String(firstOf(record, ...(isParty ? ['phone', 'p', 'c'] : ['ref', 'c'])) ?? ''),
      source: 'local' as const,
    };
    // A damaged record must not keep the others from being found.
    if (!isResult(row) || found.some(({ id }) => id === row.id)) continue;
    if ((isParty || kind === 'products') && isGone(record)) continue;
    const searched = [row.label, row.secondary, ...SEARCHED.map((name) => record[name])].map((part) => part ?? '');
    const hasPhone =
      isParty && digits.length >= MIN_QUERY && phoneText(String(record.phone || record.p || '')).includes(digits);
    if (hasPhone || holds(searched.join(' '))) found.push(row);
  }
  return found;
}

/** What is searched besides what is shown. */
const SEARCHED = ['bc', 'barcode', 'notes', 'reference', 'external_id', 'obligation_ref', 'po_reference'];

const isGone = ({ arch, archived, archived_at, erased_at, active }: Record<string, unknown>) =>
  Boolean(arch || archived === true || archived === 1 || archived_at || erased_at || active === false || active === 0);

/** The first field that is set; books write a dash where nothing is known. */
const firstOf = (record: Record<string, unknown>, ...names: string[]) =>
  names
    .map((name) => record[name])
    .find((value) => value !== undefined && value !== null && value !== '' && value !== '—');
