import { openToWrite } from '../sqlite.ts';
import { openBeside } from '../store/data-folder.ts';
import { createPeople } from '../store/people.ts';
import type { AskedApart } from './apart.ts';
import { commit, replyOf } from './commit.ts';
import type { Call, Reply, Route } from './route.ts';

/** What a write needs beside what a read does. */
export interface AskedWrite extends Pick<Call, 'headers' | 'session' | 'submission'> {
  readonly method: Route['method'];
  readonly dataDir: string;
}

/** What a thread does for a write: the same as the one that posts, with connections of its own. */
export function writeBook(
  route: Route,
  { file, tenant, now, today, role, params, query, body }: AskedApart,
  { dataDir, headers, session, submission }: AskedWrite,
): Reply {
  const handle = route.handle as (call: object) => unknown;
  const book = openToWrite(file);
  let folder: ReturnType<typeof openBeside> | undefined;
  const write = { book, tenant: { ...tenant, book }, now, today, session, headers, warnings: [] };
  const call = {
    ...write,
    ...{ submission, role, params, query, body },
    /** Opened only when it is used, which is rare. */
    get people() {
      folder ??= openBeside(dataDir);
      return createPeople(folder.people, folder.secrets);
    },
  };
  try {
    let answer: Reply | undefined;
    const written = <T>(work: () => T) => {
      const done = commit(write, submission, work);
      answer = done.answer;
      return done.value;
    };
    const value = route.ownWrites ? handle({ ...call, write: written }) : written(() => handle(call));
    return answer ?? replyOf(value);
  } finally {
    folder?.people.close();
    // Brings the write from the log into the book now, not with somebody's next sale.
    book.close();
  }
}
