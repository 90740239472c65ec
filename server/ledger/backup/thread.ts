import { once } from 'node:events';
import { parentPort, type Worker } from 'node:worker_threads';
import { endThread } from '../../end-thread.ts';
import { refusalOf } from '../../http/errors.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Migration } from '../../store/migrations.ts';
import { OWN_MIGRATIONS } from '../../store/up-to-date.ts';
import { type BackupLink, type BackupOrder, takeBackup } from './backup.ts';

type News =
  | { readonly done: number }
  | { readonly needsBook: true }
  | { readonly answer: object }
  | { readonly refusal: Pick<Refusal, keyof Refusal> };

/** What a thread does that tries or restores a backup. */
export async function takeBackupApart(order: BackupOrder, families: readonly Migration[]): Promise<void> {
  const send = (news: News) => parentPort?.postMessage(news);
  try {
    const answer = await takeBackup(order, [...OWN_MIGRATIONS, ...families], {
      tell: (done) => send({ done }),
      async takeBook() {
        send({ needsBook: true });
        if (parentPort) await once(parentPort, 'message');
      },
    });
    send({ answer });
  } catch (error) {
    const { name, status, code, message, details } = refusalOf(error);
    if (status >= 500) console.error(error);
    send({ refusal: { name, status, code, message, details } });
  }
}

/** The books of years are tried in a few minutes; a forged backup may never end. */
const LONGEST_MS = 30 * 60_000;

/** The answer of a thread that works on a backup, once it has let go of the book. */
export function hearThread(thread: Worker, { tell, takeBook }: BackupLink): Promise<object> {
  return new Promise((resolve, reject) => {
    let end = () => reject(new Error('The work on a backup ended without an answer.'));
    const limit = setTimeout(() => void endThread(thread), LONGEST_MS).unref();
    thread.on('message', async (news: News) => {
      if ('done' in news) tell(news.done);
      else if ('answer' in news) end = () => resolve(news.answer);
      else if ('refusal' in news) {
        const { status, code, message, details } = news.refusal;
        end = () => reject(new Refusal(status, code, message, details));
      } else {
        // Its books are sound, and take the place of others now: that is finished.
        clearTimeout(limit);
        await takeBook();
        thread.postMessage('taken');
      }
    });
    thread.once('error', reject);
    thread.once('exit', () => {
      clearTimeout(limit);
      end();
    });
  });
}
