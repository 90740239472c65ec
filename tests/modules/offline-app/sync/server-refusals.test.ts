// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { type SendOperations, uploadBatch } from '../../../../public/local/outbox-upload.ts';
import { installServerRefusals } from '../../../../public/modules/offline-app/sync/server-refusals.ts';
import { type SyncPresentation, send } from '../../../../public/shared/events.ts';
import { openBook } from '../../../database/book.ts';
import { openShell } from '../shell.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a sale that the server refuses is named at once, unlike one of an earlier visit, and so is what somebody left out', async () => {
  // The id old is in the waiting list before the first presentation, so it counts as refused on an
  // earlier visit and the toast stays empty for it. The test changes this array later, and
  // syncStatus reads it anew at each call.
  const refused: string[] = ['old'];
  const lastError = 'Refused by the server: The period is closed.';
  const syncStatus = () => ({ waiting: Object.fromEntries(refused.map((id) => [id, { lastError }])) });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', { syncStatus });
  const shell = openShell('', [installServerRefusals]);
  shell.D.invoices = [{ uid: 'tea', no: 'INV-1043' }];
  const present = () =>
    send(shell.platform.page, 'zarlen:sync-presented', { held: refused.length } as SyncPresentation);
  const said = () => shell.$('#toast')?.textContent;
  present();
  expect(said()).toBe('');
  refused.push('tea');
  present();
  expect(said()).toBe('INV-1043 was refused by the server: The period is closed. It stays under Sync & Backup.');
  // Two that arrive together are told by number. The number is 2 although the list now holds four,
  // because old and tea don't count again.
  refused.push('rice', 'oil');
  present();
  expect(said()).toContain('2 records were refused by the server');

  const book = openBook();
  const payload = { id: 'tea' };
  book.mutate({ entityType: 'party', entityId: 'tea', operationType: 'CREATE', payload, apply: () => {} });
  // A rejected answer that also says dropped counts both ways: the upload reports 1 uploaded and 1
  // dropped.
  const drop: SendOperations = async (sent) =>
    sent.map(({ op_id }) => ({ op_id, status: 'rejected', reason: null, dropped: true }));
  expect(await uploadBatch(book, drop)).toMatchObject({ uploaded: 1, dropped: 1 });
  // Index 1 is tea, behind old. With its refusal gone from the waiting list, the next toast has to
  // come from the drop.
  refused.splice(1, 1);
  present();
  expect(said()).toContain('INV-1043 · This was dropped already, and is not in the books. Before you enter it again');
});
