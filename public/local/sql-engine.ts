import type { SqlJsStatic } from 'sql.js';

const ENGINE = '/vendor/sql-wasm-browser.wasm';

let starting: Promise<SqlJsStatic> | undefined;

/** Starts SQLite when a book is first opened, once for the page. A start that failed is tried again. */
export function startSqlEngine(): Promise<SqlJsStatic> {
  starting ??= start().catch((cause) => {
    starting = undefined;
    throw new Error('The SQL engine is not loaded. Check the connection and try again.', { cause });
  });
  return starting;
}

async function start(): Promise<SqlJsStatic> {
  // Fetched here, because the engine would remember a failed download until the page is reloaded.
  const [{ default: initSqlJs }, answer] = await Promise.all([import('sql.js'), fetch(ENGINE)]);
  if (!answer.ok) throw new Error(`${ENGINE} answered ${answer.status}`);
  return initSqlJs({ wasmBinary: await answer.arrayBuffer() });
}
