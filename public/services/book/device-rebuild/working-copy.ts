import { MAX_REBUILD_CHANGES } from '../../../../packages/sync/wire.ts';
import { say } from '../../../core/phrases.ts';
import type { Platform } from '../../../platform/platform.ts';
import type { OpeningBooks } from '../../../shared/opening-books.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { pullBook } from '../pull-book.ts';
import { takeFirstGoods, takeReadyLists } from '../shell-pull-once.ts';
import { pageTracker } from './page-tracker.ts';
import { stop } from './rebuild-error.ts';

/** A shell book that was downloaded from the first change on, beside the one in use. */
export interface StagedBook {
  readonly book: ShellBook;
  readonly cursor: number;
  /** How many changes it was made of. */
  readonly rows: number;
  /** The ids of each kind, where it was made of changes alone. */
  readonly byType: Record<string, string[]> | undefined;
}

const PAGE_SIZE = MAX_REBUILD_CHANGES;
const MAX_PAGES = 10_000;

interface Sources {
  readonly tenantId: string;
  readonly uploader: Pick<Uploader, 'pull'>;
  readonly shell: Pick<OpeningBooks, 'blankBook' | 'accountInUse'>;
  readonly book: Pick<typeof pullBook, 'apply'>;
  readonly clock: Platform['clock'];
  /** How many records the server has. */
  readonly records: number;
  verify(): void;
  say(text: string): void;
}

export async function stageWorkingCopy({ tenantId, uploader, shell, ...attempt }: Sources): Promise<StagedBook> {
  const book = shell.blankBook();
  const tracker = pageTracker(tenantId);
  // On a slow line each page of changes takes seconds, and a shop of years has dozens.
  const ready = attempt.records > PAGE_SIZE ? await takeReady(book, shell, attempt) : { upto: 0, count: 0 };
  attempt.verify();
  let rows = ready.count;
  let cursor = ready.upto;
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
    if (!page.has_more) return { book, cursor, rows, byType: ready.upto > 0 ? undefined : tracker.byType() };
    if (pages > MAX_PAGES) stop('The download did not finish');
  }
}

/** What a new device begins with: the goods as they are now, and the lists that the server keeps ready. */
async function takeReady(
  D: ShellBook,
  { accountInUse }: Sources['shell'],
  { clock, verify }: Pick<Sources, 'clock' | 'verify'>,
) {
  const needs = {
    D,
    headHasActivity: accountInUse,
    keepBillItems: <Result>(change: () => Result): Result => change(),
    redrawPage() {},
    unsavedRows: () => new Set(),
  };
  const isCurrent = () => {
    verify();
    return true;
  };
  // Nobody sells from this book yet, so neither waits for the other.
  const lists = globalThis.ZarlenUploader?.readyLists().catch(() => null);
  const hasGoods = await takeFirstGoods(needs, clock, isCurrent);
  return hasGoods ? takeReadyLists(needs, clock, isCurrent, lists) : { upto: 0, count: 0 };
}
