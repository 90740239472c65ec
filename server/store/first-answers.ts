/*
 * Holds replies in sealed rows that count for 60 seconds. The mark is sealed together with its
 * reply, so SQL can filter by time alone, and a lookup opens the live rows one after another until
 * a mark matches.
 */
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { Reply } from '../http/route.ts';
import type { Migration } from './migrations.ts';
import type { Secrets } from './secrets.ts';

/** What people were answered before they were signed in, for a minute. It opens an account, so it is kept sealed. */
export interface FirstAnswers {
  find(mark: string, now: Date): Reply | undefined;
  keep(mark: string, answer: Reply, now: Date): Reply;
}

const KEPT_MS = 60_000;

export const firstAnswersMigration: Migration = {
  id: '2027-01-01 first answers',
  sql: 'CREATE TABLE first_answers (sealed TEXT NOT NULL, ends_at INTEGER NOT NULL)',
};

export const createFirstAnswers = (file: SqliteLike, secrets: Secrets): FirstAnswers => ({
  find(mark, now) {
    for (const { sealed } of file.all('SELECT sealed FROM first_answers WHERE ends_at > ?', [now.getTime()])) {
      const { answer, ...of } = JSON.parse(secrets.open(String(sealed)));
      if (of.mark === mark) return new Reply(answer.body, answer);
    }
    return undefined;
  },
  keep(mark, answer, now) {
    // Clears out the rows that `find` already skips by the opposite condition. An answer kept at
    // 1,000 ms is found until 60,999 and can be deleted from 61,000 on.
    file.run('DELETE FROM first_answers WHERE ends_at <= ?', [now.getTime()]);
    file.run('INSERT INTO first_answers VALUES (?, ?)', [
      secrets.seal(JSON.stringify({ mark, answer })),
      now.getTime() + KEPT_MS,
    ]);
    return answer;
  },
});
