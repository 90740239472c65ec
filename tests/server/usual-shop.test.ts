/*
 * Reads long lists from a server piece by piece and compares what arrives with the rows in the
 * business's SQLite book. The first test pages through each list by page number and by offset,
 * then once more while new sales arrive. The second follows answers that name their own
 * continuation. Both open a copy of the same large shop, so the expected numbers are counted from
 * the book rather than written here.
 */
import { expect, test } from 'vitest';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { openSqlite } from '../../server/sqlite.ts';
import type { Answer, Client } from './harness.ts';
import { device } from './ledger/device.ts';
import { openUsualShop } from './usual-shop.ts';

/** What stands in each list, as the book has it. */
const LISTS = {
  '/sales': 'id FROM sales',
  '/sales?status=void': "id FROM sales WHERE status = 'void'",
  '/purchases': 'id FROM purchases',
  '/payments': 'id FROM payments',
  '/expenses': 'id FROM expenses',
  '/returns': "id FROM server_documents WHERE kind = 'return'",
  '/stock-transfers': "id FROM server_documents WHERE kind = 'stock_transfer'",
  '/journal': 'id FROM journal_entries',
  '/audit-logs': 'seq AS id FROM server_audit',
  '/products': 'id FROM products',
  '/products?sort=selling_price': 'id FROM products',
  '/products?sort=stock_qty': 'id FROM products',
  '/products?q=چاول': "id FROM products WHERE name LIKE '%چاول%'",
  '/customers': "id FROM parties WHERE party_type = 'customer'",
  '/customers?q=احمد': "id FROM parties WHERE party_type = 'customer' AND display_name LIKE '%احمد%'",
  '/suppliers': "id FROM parties WHERE party_type = 'supplier'",
  '/parties': 'id FROM parties',
} as const;

/**
 * Lists answer in three shapes: a bare array, an object with rows, or one with logs.
 */
const rowsOf = (answer: Answer): Answer[] => (Array.isArray(answer) ? answer : (answer.rows ?? answer.logs));

/** Follows a list to its end, which is an empty page. */
async function idsOf(owner: Client, list: string, ask: (page: number) => string): Promise<string[]> {
  const ids: string[] = [];
  // The end is the first page without rows, so a short page is not yet taken for the last.
  for (let page = 0, wasEmpty = false; !wasEmpty; page += 1) {
    const rows = rowsOf(await owner.get(`${list}${list.includes('?') ? '&' : '?'}${ask(page)}`));
    ids.push(...rows.map(({ id }) => String(id)));
    wasEmpty = rows.length === 0;
    // A list that ignored its page or offset would never come up empty; this stops the loop.
    if (page > 1000) throw new Error(`${list} has no end`);
  }
  return ids;
}

const SIZE = 97;
/**
 * Pages count from 1 and offsets from 0: for page 1 of the loop these give page=2 and offset=97,
 * the same rows.
 */
const byPage = (page: number) => `page=${page + 1}&pageSize=${SIZE}`;
const byOffset = (page: number) => `limit=${SIZE}&offset=${page * SIZE}`;

test('each list, followed to its end, has every record once, though hundreds are of one moment', async () => {
  const { server, owner } = await openUsualShop();
  const book = openSqlite(await server.bookOf(owner));
  for (const [list, records] of Object.entries(LISTS)) {
    const wanted = book.all(`SELECT ${records}`).map(({ id }) => String(id));
    // A list with hardly any records would pass without proving anything.
    expect(wanted.length, list).toBeGreaterThan(7);
    for (const ask of [byPage, byOffset]) {
      const ids = await idsOf(owner, list, ask);
      // Sorted, because the order of the list is not the point; a record that came twice would
      // show in the length.
      expect([list, ids.length, ids.toSorted()]).toEqual([list, wanted.length, wanted.toSorted()]);
    }
  }

  // Others sell meanwhile: what moves on to the next page stands there again, and nothing is missing.
  const wanted = book.all('SELECT id FROM sales').map(({ id }) => String(id));
  const [item] = await owner.get('/products?limit=1');
  const sell = () => owner.post('/sales', { items: [{ product_id: item.id, qty: '1', unit_price: '9' }] });
  const ids = new Set<string>();
  // Runs one page beyond the old length. Each round adds a sale and pushes the older ones back by
  // one, so the last of them stand past the old end.
  for (let page = 0; page * SIZE < wanted.length + SIZE; page += 1) {
    await sell();
    for (const { id } of await owner.get(`/sales?${byOffset(page)}`)) ids.add(id);
  }
  expect(wanted.filter((id) => !ids.has(id))).toEqual([]);
  book.close();
});

/** Answers that say themselves where they go on. */
const READ_ON: Record<
  string,
  [rows: string, next: (answer: Answer, count: number) => string | false | null, records: string]
> = {
  '/reports/stock-history?as_of=2026-03-10&limit=300': [
    'items',
    ({ has_more, next_cursor, snapshot_revision }) =>
      has_more && `cursor=${next_cursor}&expected_revision=${snapshot_revision}`,
    'FROM products',
  ],
  '/compliance/retention-plan?as_of=2046-03-10': [
    'contacts',
    ({ next_cursor }) => next_cursor && `cursor=${next_cursor}`,
    'FROM parties',
  ],
  '/sync/conflicts?limit=40': [
    'conflicts',
    ({ total }, count) => count < total && `offset=${count}`,
    'FROM server_conflicts',
  ],
};

test('an answer that says where it goes on leaves nothing out', async () => {
  const { server, owner } = await openUsualShop();
  // Sales of products that the book does not know, to be kept as conflicts. 150 of them need more
  // than three pages of 40.
  const unknown = Array.from({ length: 150 }, () => ({ id: uuidv7(), items: [{ product_id: uuidv7(), qty: '1' }] }));
  const till = device(owner);
  await till.push(unknown.map((sale) => till.operation('sale', sale)));
  const book = openSqlite(await server.bookOf(owner));
  for (const [path, [name, next, records]] of Object.entries(READ_ON)) {
    const ids: string[] = [];
    // Starts with nothing to add and goes on as long as next gives a string; false or null ends
    // it.
    for (let more: string | false | null = ''; typeof more === 'string'; ) {
      const answer = await owner.get(`${path}&${more}`);
      ids.push(...answer[name].map(({ id, product_id }: Answer) => id ?? product_id));
      // The count so far serves as the offset where an answer has just a total: after 40 conflicts
      // comes offset=40.
      more = next(answer, ids.length);
    }
    const { n } = book.get(`SELECT COUNT(*) AS n ${records}`) ?? {};
    // The length shows what is missing, the set what came twice; both must equal the count in the
    // book.
    expect([path, ids.length, new Set(ids).size]).toEqual([path, n, n]);
  }
  book.close();
});
