/*
 * Answers who owes money to or is owed by the business, as full reports or as sums alone, and
 * pages through the trade with one customer or supplier. The paged routes first resolve the party,
 * then ask the sales or purchases for a page filtered by it, and add whether more follows.
 */
import { digits, oneOf, optional, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { readCollections, readDueSums } from '../ledger/money/collections.ts';
import { readDoubleRecordings } from '../ledger/money/double-recordings.ts';
import { readParty } from '../ledger/parties.ts';
import { PURCHASES } from '../ledger/purchases/purchases.ts';
import { SALES } from '../ledger/sales/sales.ts';

/** Who owes what, and what was traded with one party, to be leafed through. */

const query = record({ page: optional(digits({ min: 1, max: 1_000_000 })) });
/**
 * Used both to cut the pages and to work out whether another follows; the two must agree.
 */
const pageSize = 25;

/** The first page of the day asks for the sums alone. */
const mayBeSums = { query: record({ only: optional(oneOf('sums')) }) } as const;

/**
 * Page 2 of 50 rows gives 2 * 25 < 50, which is false, so it is the last; with 51 rows a third
 * page follows.
 */
const withMore = <Page extends { readonly page: number; readonly total: number }>(page: Page) => ({
  ...page,
  has_more: page.page * pageSize < page.total,
});

export default defineRoutes(
  get('/reports/collections', mayBeSums, (call) => (call.query.only ? readDueSums : readCollections)(call, 'customer')),
  get('/reports/supplier-collections', mayBeSums, (call) =>
    (call.query.only ? readDueSums : readCollections)(call, 'supplier'),
  ),
  get('/reports/ar-ap-families', readDoubleRecordings),

  get('/customers/:id/sales', { query }, (call) => {
    // The party is read as a customer before any sales are, and the filter takes the id from that
    // record, not from the path.
    const { id: customer_id } = readParty(call, call.params.id, 'customer');
    return withMore(SALES.page(call, { customer_id: String(customer_id), page: call.query.page, pageSize }));
  }),
  get('/suppliers/:id/purchases', { query }, (call) => {
    const { id: supplier_id } = readParty(call, call.params.id, 'supplier');
    return withMore(PURCHASES.page(call, { supplier_id: String(supplier_id), page: call.query.page, pageSize }));
  }),
);
