import { isRecord } from '../../../packages/shared/record.ts';
import type { Phrase } from '../../core/phrases.ts';
import type { Timers } from '../../platform/platform.ts';

const ASKED_EVERY_MS = 2_000;

/** How far the server is with a backup of this business, up to 1; nothing where it is at work on none, or nobody knows. */
async function serverProgress(): Promise<number | undefined> {
  const answer = await globalThis.ZarlenUploader?.get('/backup/progress').catch(() => undefined);
  return isRecord(answer) && typeof answer.done === 'number' ? answer.done : undefined;
}

/** Says how far the server is, for as long as somebody waits for `work`. Small books are done before the first word. */
export function withProgress<T>(work: Promise<T>, { wait }: Timers, show: (phrase: Phrase) => void): Promise<T> {
  let isOver = false;
  const watch = async () => {
    for (;;) {
      await wait(ASKED_EVERY_MS);
      const done = isOver ? undefined : await serverProgress();
      if (isOver) return;
      if (done === undefined) continue;
      show(['The server is at work on the backup: {percent}% is done.', { percent: Math.floor(done * 100) }]);
    }
  };
  void watch();
  return work.finally(() => {
    isOver = true;
  });
}

/** A line may break before the books of years are there, and the server goes on. */
export async function untilServerIsDone({ wait }: Timers): Promise<void> {
  while ((await serverProgress()) !== undefined) await wait(ASKED_EVERY_MS);
}
