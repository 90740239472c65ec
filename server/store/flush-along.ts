import { open } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';

/** The logs of books that other threads write. */
const logs = new Set<string>();
let isAtWork = false;
const PAUSE_MS = 50;

/**
 * Brings to the disk bit by bit what another thread writes to a book, until the returned function is called. Otherwise gigabytes
 * go there at the end, and every shop that saves a sale waits behind them.
 */
export function flushAlong(book: string): () => void {
  // The book's own file mustn't be opened here: closing it would end the locks that SQLite holds on it.
  const log = `${book}-wal`;
  logs.add(log);
  if (!isAtWork) void flush();
  return () => void logs.delete(log);
}

/** One after the other: what else the server does with files needs its threads, too. */
async function flush(): Promise<void> {
  isAtWork = true;
  while (logs.size > 0) {
    for (const log of logs) await flushOne(log).catch(() => {});
    await pause(PAUSE_MS, undefined, { ref: false });
  }
  isAtWork = false;
}

async function flushOne(log: string): Promise<void> {
  const file = await open(log, 'r');
  try {
    await file.datasync();
  } finally {
    await file.close();
  }
}
