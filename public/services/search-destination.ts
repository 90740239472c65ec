import type { PagePath } from '../shared/pages.ts';
import type { SearchDestination } from '../shared/search-navigation.ts';
import { isDocumentId } from './document-identity.ts';
import { financialDate } from './financial-summary.ts';
import { moduleForRoute } from './module-routes.ts';
import type { SearchKind } from './search/header-search-records.ts';

/** The screen of a record that can be searched for. */
export interface RecordDestination extends SearchDestination {
  readonly kind: SearchKind;
  readonly id: string;
  /** The parameter with the id, where that isn't `id`. */
  readonly key?: string;
  /** The address of the place, always written in the same way. */
  readonly hash: string;
}

interface Screen extends Pick<SearchDestination, 'label'> {
  readonly path: PagePath;
  readonly section: string;
  /** The parameter with the record's id; `id` when there is none. */
  readonly key?: string;
  readonly tab?: string;
  /** Where it isn't the module of the page. Null: the record is shown whatever the business uses. */
  readonly module?: string | null;
}

const SCREENS: Readonly<Record<SearchKind, Screen>> = {
  customer_assets: { path: '/vehicles', label: 'Customer asset', section: 'more' },
  jobs: { path: '/services', key: 'job', label: 'Service job', section: 'more' },
  appointments: {
    path: '/services',
    key: 'booking',
    label: 'Service booking',
    section: 'more',
    module: 'appointments',
  },
  fixed_assets: { path: '/fixed-assets', label: 'Fixed asset register', section: 'more' },
  production_orders: { path: '/manufacturing', label: 'Production order', section: 'more' },
  purchase_orders: { path: '/purchases', key: 'orderId', label: 'Purchase order', section: 'more' },
  customer_orders: { path: '/sales', key: 'customerOrder', tab: 'cpo', label: 'Customer order', section: 'more' },
  sales_orders: { path: '/sales', key: 'salesOrder', tab: 'so', label: 'Sales order', section: 'more' },
  delivery_challans: { path: '/sales', key: 'challan', tab: 'dc', label: 'Delivery challan', section: 'more' },
  journals: { path: '/journal', label: 'Journal entry', section: 'more' },
  customers: { path: '/customers', label: 'Customer ledger', section: 'parties' },
  suppliers: { path: '/suppliers', label: 'Supplier ledger', section: 'parties' },
  accounts: { path: '/ledger', key: 'acc', tab: 'gl', label: 'General Ledger', section: 'more' },
  products: { path: '/inventory', label: 'Stock movements', section: 'stock' },
  invoices: { path: '/invoicing', label: 'Invoice', section: 'more' },
  bills: { path: '/bills', label: 'Bill', section: 'more' },
  sales: { path: '/sales', tab: 'invoices', label: 'Sales receipt', section: 'more' },
  purchases: { path: '/purchases', label: 'Purchase', section: 'more', module: null },
};

/** The documents that have a screen, by what the journal calls them. */
export const DOCUMENTS_OF_ENTRIES: Readonly<Record<string, SearchKind>> = {
  sale: 'sales',
  sale_cogs: 'sales',
  service_sale: 'sales',
  purchase: 'purchases',
  invoice: 'invoices',
  bill: 'bills',
  manual: 'journals',
};

/** The address of the document that posted an entry. Undefined where it has no screen. */
export function documentAddress(sourceType: unknown, id: unknown): string | undefined {
  const kind = DOCUMENTS_OF_ENTRIES[String(sourceType)];
  return kind && isDocumentId(String(id)) ? searchDestination({ kind, id }).hash : undefined;
}

const KINDS = Object.keys(SCREENS) as SearchKind[];

/** Where a found record is shown. Fails with a sentence for the person when it has no screen. */
export function searchDestination(row: object | null | undefined): RecordDestination {
  const { kind, id } = (row ?? {}) as Partial<Record<string, unknown>>;
  const known = KINDS.find((name) => name === kind);
  if (!known || typeof id !== 'string' || !isDocumentId(id)) {
    throw new Error('This record cannot be opened from here.');
  }
  return destinationOf(known, id);
}

/** The record that an address names. Null when it names none; fails when it names one in a way that isn't certain. */
export function destinationFromHash(hash: string): RecordDestination | null {
  const [path, query = '', ...more] = hash.replace(/^#/, '').split('?');
  const given = new URLSearchParams(query);
  const [kind, ...others] = KINDS.filter((name) => SCREENS[name].path === path && given.has(keyOf(name)));
  if (!kind) return null;
  if (others.length > 0) throw new Error('Selected record type is ambiguous.');

  const key = keyOf(kind);
  const [id = '', ...moreIds] = given.getAll(key);
  if (more.length > 0 || moreIds.length > 0 || !isDocumentId(id)) {
    throw new Error('Selected record identifier is invalid.');
  }
  const { tab } = SCREENS[kind];
  const [givenTab = tab, ...moreTabs] = given.getAll('tab');
  const allowed = [key, ...(tab ? ['tab'] : []), ...(kind === 'accounts' ? PERIOD : [])];
  if ([...given.keys()].some((name) => !allowed.includes(name)) || moreTabs.length > 0 || givenTab !== tab) {
    throw new Error('Selected record filters are unsupported or ambiguous.');
  }
  return destinationOf(kind, id, readPeriod(given));
}

const PERIOD = ['from', 'to'];

const keyOf = (kind: SearchKind) => SCREENS[kind].key ?? 'id';

function destinationOf(kind: SearchKind, id: string, period: readonly string[][] = []): RecordDestination {
  const { tab, path, module = moduleForRoute(path), ...screen } = SCREENS[kind];
  const record = [keyOf(kind), id];
  const tabs = tab ? [['tab', tab]] : [];
  const parameters = kind === 'accounts' ? [...tabs, record, ...period] : [record, ...tabs];
  const params = String(new URLSearchParams(parameters));
  return { path, ...screen, ...(module && { module }), kind, id, params, hash: `#${path}?${params}` };
}

/** The days between which a ledger is shown, as parameters of its address. */
function readPeriod(given: URLSearchParams): string[][] {
  const period = PERIOD.flatMap((name) =>
    given.getAll(name).map((day) => {
      if (given.getAll(name).length > 1 || financialDate(day) !== day) {
        throw new Error('Selected ledger date is invalid.');
      }
      return [name, day];
    }),
  );
  const [from, to] = PERIOD.map((name) => given.get(name));
  if (from && to && from > to) throw new Error('Selected ledger date range is reversed.');
  return period;
}
