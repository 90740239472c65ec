import { MAX_REBUILD_CHANGES } from '../../../../packages/sync/wire.ts';
import { say } from '../../../core/phrases.ts';
import type { OpeningBooks } from '../../../shared/opening-books.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { pullBook } from '../pull-book.ts';
import { pageTracker } from './page-tracker.ts';
import { stop } from './rebuild-error.ts';

/** A shell book that was downloaded from the first change on, beside the one in use. */
export interface StagedBook {
  readonly book: ShellBook;
  readonly cursor: number;
  /** How many changes it was made of. */
  readonly rows: number;
  readonly byType: Record<string, string[]>;
}

const PAGE_SIZE = MAX_REBUILD_CHANGES;
const MAX_PAGES = 10_000;

interface Sources {
  readonly tenantId: string;
  readonly uploader: Pick<Uploader, 'pull'>;
  readonly shell: Pick<OpeningBooks, 'blankBook' | 'accountInUse'>;
  readonly book: Pick<typeof pullBook, 'apply'>;
  verify(): void;
  say(text: string): void;
}

export async function stageWorkingCopy({ tenantId, uploader, shell, ...attempt }: Sources): Promise<StagedBook> {
  const book = shell.blankBook();
  const tracker = pageTracker(tenantId);
  let rows = 0;
  let cursor = 0;
  for (let pages = 1; ; pages += 1) {
    const page = await uploader.pull(cursor, PAGE_SIZE);
    attempt.verify();
    tracker.add(page, cursor);
    if (page.changes.length > 0) {
      const counts = attempt.book.apply(page.changes, book, { accountInUse: shell.accountInUse });
      if (counts.cursor > page.cursor) stop('A downloaded row is beyond its page');
      rows += page.changes.length;
    }
    cursor = page.cursor;
    attempt.say(rows === 1 ? say('Downloaded 1 change…') : say(['Downloaded {count} changes…', { count: rows }]));
    if (!page.has_more) return { book, cursor, rows, byType: tracker.byType() };
    if (pages > MAX_PAGES) stop('The download did not finish');
  }
}
