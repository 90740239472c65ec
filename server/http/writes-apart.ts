import type { Worker } from 'node:worker_threads';
import type { Businesses } from '../store/businesses.ts';
import { type AskedApart, openLines, openReadsApart } from './apart.ts';
import type { FairTurns } from './fair-turns.ts';
import { needAsker } from './refusal.ts';
import { Reply, type Route } from './route.ts';
import type { AskedWrite } from './write-book.ts';

/** Runs writes that may take long beside the thread that posts. */
export interface WritesApart {
  write(asked: Omit<AskedApart, 'write'>, terms: Omit<AskedWrite, 'dataDir'>, isGone: () => boolean): Promise<Reply>;
  close(): Promise<unknown>;
}

interface Terms {
  readonly dataDir: string;
  readonly businesses: Businesses;
  readonly turns: FairTurns;
}

/** How many such writes go on at once. */
const MOST = 3;
/** To clear the books of years takes a minute on a busy machine. */
const LONGEST_MS = 10 * 60_000;

/** Runs each of them in one transaction. The other requests of the business wait for it, but only once it has a thread. */
export function openWritesApart(
  routes: readonly Route[],
  { dataDir, businesses, turns }: Terms,
  start?: () => Worker,
): WritesApart {
  const threads = openReadsApart(routes, start, LONGEST_MS);
  const [ofOne, ofAll] = [openLines(1), openLines(MOST)];
  return {
    async write(asked, terms, isGone) {
      const { id } = asked.tenant;
      const lent = () => businesses.lendBook(id, () => threads.read({ ...asked, write: { ...terms, dataDir } }));
      const told = await ofOne(id, async () => {
        // Between two of them the business's other requests get in.
        await turns.wait(id);
        needAsker(isGone);
        return ofAll('', () => turns.hold(id, lent));
      });
      const { body, ...more }: Reply = JSON.parse(String(told));
      return new Reply(body, more);
    },
    close: threads.close,
  };
}
