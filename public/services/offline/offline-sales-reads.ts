import { offlineSalesKeys, type ServiceCatalogue } from '../../../packages/accounting-core/offline-sales-context.ts';
import { usualHere } from '../../../packages/database/offline/usual-account.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { localPartyBalance } from '../../../packages/database/reads/balances.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { pageMoney } from '../../shared/money.ts';
import { repeated } from '../../shared/repeated.ts';
import { dataUnavailable, offlineSalesBook, readSetting } from './offline-sales-book.ts';
import { offlineSalesContext, parseJson } from './offline-sales-caches.ts';
import { listProducts } from './offline-sales-products.ts';

type Answer = (book: LocalBook, query: URLSearchParams) => unknown;

const ANSWERS: Readonly<Record<string, Answer>> = {
  '/tax/rates': (book) => offlineSalesContext(book).rates,
  '/tax/location': (book) => offlineSalesContext(book).location,
  '/settings': (book) => offlineSalesContext(book).settings,
  '/accounts': listAccounts,
  '/locations': (book) => listOwn(book, 'warehouses', 'AND active = 1 ORDER BY is_default DESC, code'),
  '/services': listServices,
  '/products': listProducts,
  '/customers': (book) => listParties(book, 'customer'),
  '/suppliers': (book) => listParties(book, 'supplier'),
};

const PARTY = /^\/parties\/([^/]+)$/;

/** Answers a read of the sales screens from the device book, in the shape that the server gives it. */
export async function readOfflineSales(path: string): Promise<unknown> {
  const book = offlineSalesBook();
  const { pathname, searchParams } = new URL(path, 'http://device');
  const route = pathname.replace(/^\/api(?=\/)/, '');
  if ((searchParams.get('tenant_id') ?? book.identity.tenantId) !== book.identity.tenantId) {
    throw new Error('Tenant mismatch');
  }
  const party = PARTY.exec(route)?.[1];
  if (party) return readParty(book, decodeURIComponent(party));
  const answer = Object.hasOwn(ANSWERS, route) ? ANSWERS[route] : undefined;
  if (answer) return answer(book, searchParams);
  throw new ApiError(`This screen is not available offline (${route}). Reconnect to use it; nothing was queued.`, {
    status: 503,
    code: 'OFFLINE_ROUTE_UNSUPPORTED',
  });
}

/** Rows of this business. What the server has deleted stays in the book for its documents alone. */
const listOwn = (book: LocalBook, table: string, rest: string): SqlRow[] =>
  book
    .raw()
    .all(`SELECT * FROM ${table} WHERE tenant_id = ? AND sync_state <> 'deleted' ${rest}`, [book.identity.tenantId]);

function listAccounts(book: LocalBook) {
  const usual = [usualHere(book, 'cash')?.id, usualHere(book, 'bank')?.id];
  return listOwn(book, 'accounts', 'AND active = 1 ORDER BY code').map((account) => ({
    ...account,
    is_usual: usual.includes(String(account.id)),
  }));
}

function listParties(book: LocalBook, type: 'customer' | 'supplier') {
  const parties = listOwn(
    book,
    'parties',
    `AND party_type = '${type}' AND archived_at IS NULL ORDER BY display_name, id`,
  );
  const namesakes = repeated(parties.map(({ display_name }) => String(display_name)));
  const owed = ({ id }: SqlRow) => localPartyBalance(book.raw(), String(id)) * (type === 'customer' ? 1 : -1);
  return parties.map((party) => ({
    ...party,
    name: party.display_name,
    // The others are told apart without it, and there may be thousands.
    ...(namesakes.has(String(party.display_name)) && {
      balance: pageMoney().format(BigInt(owed(party)), String(party.currency)),
    }),
  }));
}

function readParty(book: LocalBook, id: string) {
  const sql = 'SELECT * FROM parties WHERE id = ? AND tenant_id = ?';
  const party = book.raw().get(sql, [id, book.identity.tenantId]);
  if (!party) throw new ApiError('This customer isn’t on this device yet. Connect and sync.', { status: 404 });
  return { ...party, partyType: party.party_type, displayName: party.display_name };
}

function listServices(book: LocalBook) {
  const text = readSetting(book, offlineSalesKeys.services(book.identity.tenantId));
  if (text === undefined) {
    throw dataUnavailable('the service catalogue and revenue accounts', 'OFFLINE_SERVICE_DATA_UNAVAILABLE');
  }
  const invalid = 'a valid service catalogue';
  const catalogue = parseJson(text, invalid);
  if (!isCatalogue(catalogue)) throw dataUnavailable(invalid);
  return catalogue.rows.filter(({ active }) => active === true || active === 1);
}

const isCatalogue = (value: unknown): value is ServiceCatalogue => isRecord(value) && Array.isArray(value.rows);
