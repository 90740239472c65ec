import type { SqlStatements } from '../packages/database/sqlite-like.ts';

/** Where every day of a shop leaves rows, for years. */
const GROWING = new Set([
  ...['sales', 'sale_items', 'sale_service_items', 'purchases', 'purchase_items', 'expenses'],
  ...['payments', 'payment_allocations', 'payment_document_allocations', 'payment_allocation_history'],
  ...['journal_entries', 'journal_lines', 'journal_aging_context', 'journal_cash_flow_evidence', 'stock_movements'],
  ...['server_feed', 'server_operations', 'server_posted_entries', 'server_audit', 'server_parts'],
  ...['server_documents', 'server_document_details', 'server_billings', 'server_restaurant_orders'],
]);

/** What may read all of them, since its answer is made of them all. */
const OF_THE_WHOLE = [
  // A backup, and how long it will be.
  / NOT INDEXED$|^SELECT COUNT\(\*\) AS n FROM \w+$/,
  // A word that people look for may stand anywhere.
  /GLOB '\*\[\^ -~\]\*'| searched LIKE /,
  // What is on hand is the sum of what came and went.
  /SUM\([^)]*qty_delta_scaled/,
  // What each party owes, by its documents; who wasn't heard of for years; what is entered twice; what goods cost last.
  /CAST\(open AS TEXT\)|WITH posted AS|MIN\(ABS\(julianday|MAX\(p\.purchase_date/,
  // The trail of changes: how many there are, and of what kinds.
  /^SELECT (COUNT\(\*\)|DISTINCT|user_id) .*FROM server_audit/,
  // What all expenses of a category came to, and what a device should hold by now.
  /AS category, SUM\(|GROUP BY kind, entity_id UNION ALL/,
  // How many entries there are: SQLite counts a whole table by its smallest index, page by page.
  /^SELECT \(SELECT COUNT\(\*\) FROM journal_entries\) - \(SELECT/,
  // Few sales are ever taken back, and their index has no others.
  /AS taken_back_on FROM sales/,
  // Only open orders are in that index.
  /status NOT IN \('settled', 'cancelled'\)/,
];

/**
 * What SQLite does for a statement that costs more with every document of the business, whatever is asked: it reads a table
 * of documents whole, or through an index by the business alone, which is the same. The book may be empty: its statistics tell
 * SQLite of five years (`packages/database/statistics.ts`).
 */
export function readsWhole(book: SqlStatements, sql: string): string[] {
  const text = sql.trim().replace(/\s+/g, ' ');
  if (OF_THE_WHOLE.some((pattern) => pattern.test(text))) return [];
  const steps = explain(book, sql);
  const isSorted = (parent: unknown) =>
    steps.some((step) => step.parent === parent && /^USE TEMP B-TREE FOR (ORDER|GROUP) BY/.test(String(step.detail)));
  const tables = new Map<string, string[]>();
  for (const [, table = '', alias = table] of text.matchAll(/\b(?:FROM|JOIN|UPDATE|INTO) (\w+)(?: (?:AS )?(\w+))?/gi)) {
    for (const name of [table, alias]) tables.set(name, [...(tables.get(name) ?? []), table]);
  }
  return steps.flatMap(({ detail, parent }) => {
    const [, scanned, searched] = /^(?:SCAN (\w+)|SEARCH (\w+) .*\(tenant_id=\?\)$)/.exec(String(detail)) ?? [];
    const name = scanned ?? searched;
    if (!name || !(tables.get(name) ?? [name]).some((table) => GROWING.has(table))) return [];
    // Read in the order of an index, it stops at the last row that is asked for.
    return text.includes(' LIMIT ') && !isSorted(parent) ? [] : [`${detail}: ${text.slice(0, 300)}`];
  });
}

function explain(book: SqlStatements, sql: string) {
  try {
    return book.all(`EXPLAIN QUERY PLAN ${sql}`);
  } catch (error) {
    // It belongs to another file, or to a table that is gone with its question.
    if (/no such table/.test(String(error))) return [];
    throw error;
  }
}
