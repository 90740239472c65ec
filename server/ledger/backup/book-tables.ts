import { countAccountDays } from '../../../packages/database/migrations/account-days.ts';
import { countPartySums } from '../../../packages/database/migrations/party-sums.ts';
import { countSold } from '../../../packages/database/migrations/sold.ts';
import { countStock } from '../../../packages/database/migrations/stock-sums.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { keepGoodsTexts } from '../goods-texts.ts';

/**
 * What a business's file holds beside its books. It belongs to this server and to the people who work there, so it is in
 * no backup, and neither a restore nor a reset touches it. Every other table is part of the books, also one that a family
 * of routes brings later.
 */
const BESIDE_THE_BOOKS: ReadonlySet<string> = new Set([
  // How far the file itself has come.
  'local_schema_version',
  'server_migrations',
  // What the journal, the sales and the stock add up to: counted anew.
  'account_days',
  'party_sums',
  'goods_sold',
  'sales_days',
  'stock_sums',
  // By what goods are found: written anew.
  'server_goods_texts',
  // Copies of the books.
  'server_cloud_backups',
  'server_backups_due',
  // What devices were told; `raiseEpoch` tells them anew.
  'server_feed',
  // Who the business is, how it is set up, and who may do what.
  'server_business',
  'server_settings',
  'server_modules',
  'server_policy',
  // Who did what, from where, and what they were answered.
  'server_audit',
  'server_authors',
  'server_posted_entries',
  'server_submissions',
  'server_refusals',
  'server_command_reviews',
  'server_uploaders',
  'server_devices',
  'server_tills',
]);

/** The tables of the books, each after those that were made before it. */
export const bookTables = (book: SqliteLike): string[] =>
  book
    .all("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite!_%' ESCAPE '!' ORDER BY rowid")
    .map(({ name }) => String(name))
    .filter((name) => !BESIDE_THE_BOOKS.has(name));

export const columnsOf = (book: SqliteLike, table: string): { name: string; type: string }[] =>
  book.all(`PRAGMA table_info(${table})`).map(({ name, type }) => ({ name: String(name), type: String(type) }));

/**
 * Runs work that replaces whole tables. The guards of the book see single postings and refuse to let go of a posted one, so
 * they stand aside until it is done. Call it within a transaction: a failure leaves them, and everything else, as it was.
 */
export function withoutGuards(book: SqliteLike, work: () => void): void {
  const putBack = setGuardsAside(book);
  work();
  putBack();
}

/** Gives what puts them back. For work that takes its time, on a book that nobody else has. */
export function setGuardsAside(book: SqliteLike): () => void {
  const guards = book.all("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  // Rows refer to each other in both directions; what matters is that nothing is missing in the end.
  book.exec('PRAGMA defer_foreign_keys = ON');
  for (const { name } of guards) book.exec(`DROP TRIGGER ${name}`);
  return () => {
    for (const { sql } of guards) book.exec(String(sql));
    // A backup of an earlier release has none yet: they are counted when it is brought up to date.
    if (columnsOf(book, 'account_days').length > 0) Array.from(countAccountDays(book));
    if (columnsOf(book, 'party_sums').length > 0) Array.from(countPartySums(book));
    if (columnsOf(book, 'goods_sold').length > 0) Array.from(countSold(book));
    if (columnsOf(book, 'stock_sums').length > 0) Array.from(countStock(book));
    if (columnsOf(book, 'server_goods_texts').length > 0) keepGoodsTexts(book);
  };
}
