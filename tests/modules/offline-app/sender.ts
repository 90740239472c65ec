/*
 * Joins the shell's upload modules, the uploader and a mocked book on one `platform`, so that
 * tests can follow a document from the shell to the network. The globals are set before the shell
 * is built, and signing in comes last. The mocks in `book` are handed back, so a test can change
 * an answer or count calls.
 */
import { Window } from 'happy-dom';
import { vi } from 'vitest';
import { installStorage } from '../../../public/modules/offline-app/book/storage.ts';
import { installWriteThrough } from '../../../public/modules/offline-app/sync/post-documents.ts';
import { installRecordMarks } from '../../../public/modules/offline-app/sync/record-marks.ts';
import { installUpload } from '../../../public/modules/offline-app/sync/upload.ts';
import { installBuildOps } from '../../../public/services/sync/shell-build-ops.ts';
import { installSyncBuckets } from '../../../public/services/sync/shell-sync-buckets.ts';
import { installUploadRun } from '../../../public/services/sync/shell-upload-run.ts';
import { inEnglish } from '../../../public/shared/fill-message.ts';
import type { SyncPresentation } from '../../../public/shared/sync-presentation.ts';
import { openPage } from '../../services/session/uploader/page.ts';
import { openShell } from './shell.ts';

/**
 * A shell that sends, with the real uploader below it; Karim is signed in. Works without a DOM around it, so that the real
 * server can stand behind the network. End the test with `vi.unstubAllGlobals()`.
 */
export async function openSender() {
  vi.stubGlobal('document', new Window().document);
  const page = openPage({ now: '2026-03-10T07:00:00.000Z' });
  const { platform, uploader } = page;
  // Clears what an earlier call may have left behind, as `vi.unstubAllGlobals()` restores only
  // what was set with `vi.stubGlobal`.
  for (const name of ['DodevaVhellSyncBuckets', 'DodevaVhellBuildOps', 'DodevaVhellUploadRun']) {
    Reflect.deleteProperty(globalThis, name);
  }
  installSyncBuckets();
  installBuildOps();
  installUploadRun(platform);
  vi.stubGlobal('ZarlenUploader', uploader);
  // Counts what the shell holds, as there is no device book.
  const snapshot: SyncPresentation['snapshot'] = (readShell) => {
    const { ready, blocked } = readShell();
    return { pending: ready.length, held: blocked.length, retrying: 0, byType: {} };
  };
  vi.stubGlobal('DodevaVyncPresentation', { snapshot });

  // By default the book is open, no documents are awaited and each save succeeds.
  const book = {
    persist: vi.fn(),
    persistNow: vi.fn(async () => true),
    persistAll: vi.fn(async () => true),
    bookIsOpen: vi.fn(() => true),
    areDocumentsComing: vi.fn(() => false),
    documentsForTap: vi.fn(async () => true),
    documentsRead: vi.fn(async () => {}),
    syncUI: vi.fn(),
    pullInPause: vi.fn(async () => {}),
    refreshCounterStock: vi.fn(async () => 0),
    shownPage: vi.fn(() => 'pos'),
    isAtWork: vi.fn(() => false),
  };
  const shell = openShell(
    '',
    [installStorage, installRecordMarks, installUpload, installWriteThrough, () => book],
    platform,
  );
  await page.signIn();
  // `why` sorts the documents anew at each call, so ask again after a change.
  return { ...page, shell, book, why: () => shell.syncBuckets().blocked.map(({ why }) => inEnglish(why)) };
}

export type Sender = Awaited<ReturnType<typeof openSender>>;
