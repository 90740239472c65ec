/*
 * Sends queued operations through uploadBatch() to a small fake server and checks what stays in
 * the queue, in which order, and what is reported. The queue is a real book, filled with one
 * customer for each name, and the server decides by name what it takes over. Later tests cover
 * entries that can't be read, edits of the same record, failing requests, uploads held back until
 * the book is stored, and two uploads at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineUpsertParty } from '../../packages/database/posting/master-records.ts';
import type { SyncOperation, SyncResult } from '../../packages/sync/wire.ts';
import { uploadBatch } from '../../public/local/outbox-upload.ts';
import { holdUploads, installUnconfirmedSaves, releaseUploads } from '../../public/local/unconfirmed-saves.ts';
import { idOf, openBook } from '../database/book.ts';

// The hold test puts its book into globals, which would otherwise stay there for the tests after
// it.
afterEach(() => void vi.unstubAllGlobals());

/** A book in whose queue a customer waits for each name. */
function openQueue(...names: string[]) {
  const book = openBook();
  for (const name of names) {
    book.mutate({
      entityType: 'party',
      entityId: idOf(name),
      operationType: 'CREATE',
      payload: { id: idOf(name), display_name: name },
      apply: () => {},
    });
  }
  // Looks among the waiting operations by entity id, so it has to be called before the operation
  // is sent or its entity_id is changed.
  const opOf = (name: string) => String(book.pending().find((row) => row.entity_id === idOf(name))?.op_id);
  return { book, opOf };
}

const nameOf = ({ payload }: SyncOperation) => String(payload.display_name);

/** A server that takes over what it isn't told to refuse, and answers in its own order. */
function server(refusals: Record<string, SyncResult['status'] | 'silent'> = {}) {
  const sent: string[][] = [];
  const send = async (operations: SyncOperation[]) => {
    // Noted before anything is answered, so refused operations are listed as well. The refusals
    // are read anew at each call, so a test can change the server's mind between two uploads.
    sent.push(operations.map(nameOf));
    const results = operations
      .map((operation) => ({ operation, status: refusals[nameOf(operation)] ?? 'applied' }))
      .filter(
        (answer): answer is { operation: SyncOperation; status: SyncResult['status'] } => answer.status !== 'silent',
      )
      .map(({ operation: { op_id }, status }) => ({
        op_id,
        status,
        reason: status === 'applied' ? null : `${status}!`,
      }));
    // In reverse order, so that answers matched by position instead of op_id would hit the wrong
    // operations.
    return { results: results.reverse() };
  };
  return { sent, send, refusals };
}

test('an operation leaves the queue only when the answer names it as taken over', async () => {
  const { book } = openQueue('Asma', 'Bilal', 'Celina', 'Dawud', 'Erum');
  const { send } = server({ Asma: 'duplicate', Bilal: 'rejected', Celina: 'error', Dawud: 'silent' });
  // A duplicate counts as taken over, since the server has it already: Asma and Erum make 2. The
  // reasons follow the order of the queue, not that of the answer.
  expect(await uploadBatch(book, send)).toEqual({
    held: false,
    uploaded: 2,
    reasons: ['rejected!', 'error!', 'no response for this operation'],
  });
  // Celina, Dawud, Bilal: the refused one has moved behind the others. Dawud, about whom the
  // server said nothing, is charged no attempt.
  expect(book.pending().map(({ attempts, last_error }) => [attempts, last_error])).toEqual([
    [1, 'error!'],
    [0, null],
    [1, 'Refused by the server: rejected!'],
  ]);
  expect(book.queueSummary()).toMatchObject({ pending: 3, retrying: 1, held: 1 });
});

test('refused operations never keep newer ones from going', async () => {
  const { book } = openQueue('Asma', 'Bilal', 'Celina', 'Dawud');
  const { send, sent, refusals } = server({ Asma: 'rejected', Bilal: 'rejected' });
  await uploadBatch(book, send, { limit: 2 });
  await uploadBatch(book, send, { limit: 3 });
  // The first batch is refused whole. In the second the new operations go first, and a refused one
  // only fills the place left by the limit of 3.
  expect(sent).toEqual([
    ['Asma', 'Bilal'],
    ['Celina', 'Dawud', 'Asma'],
  ]);
  refusals.Asma = refusals.Bilal = 'applied';
  await uploadBatch(book, send);
  expect(book.pendingCount()).toBe(0);
});

test('in one run each operation goes once', async () => {
  const { book } = openQueue('Asma', 'Bilal', 'Celina', 'Dawud', 'Erum');
  const { send, sent } = server({ Asma: 'error', Dawud: 'rejected' });
  // Shared by all calls of the run. An operation that failed stays in the queue, so without this
  // set a later batch could take it again.
  const tried = new Set<string>();
  let done: number;
  do {
    const { uploaded, reasons } = await uploadBatch(book, send, { limit: 2, tried });
    // Refused and failed operations count as work done too. A batch in which everything failed
    // must not end the run while others are waiting.
    done = uploaded + reasons.length;
  } while (done > 0);
  expect(sent).toEqual([['Asma', 'Bilal'], ['Celina', 'Dawud'], ['Erum']]);
});

test('an operation that cannot be read is set aside, and the others go', async () => {
  const { book, opOf } = openQueue('Asma', 'Bilal');
  // Both ids are read first, because the update below empties the entity_id by which Bilal's is
  // found.
  const [broken, older] = [opOf('Asma'), opOf('Bilal')];
  book.db.run("UPDATE sync_outbox SET payload = '{' WHERE op_id = ?", [broken]);
  // As the first releases wrote it.
  book.db.run("UPDATE sync_outbox SET entity_type = '', entity_id = '', op_type = 'party:UPDATE' WHERE op_id = ?", [
    older,
  ]);
  const send = vi.fn(server().send);
  const reasons = ['This entry can’t be read. It stays on this device.'];
  expect(await uploadBatch(book, send)).toEqual({ held: false, uploaded: 1, reasons });
  // Type and kind come back from op_type, 'party:UPDATE' giving 'party' and 'UPDATE'. The payload
  // still holds the id.
  expect(send.mock.calls[0]?.[0]).toMatchObject([
    { entity_type: 'party', operation_type: 'UPDATE', entity_id: idOf('Bilal') },
  ]);
  // The broken entry is reported again, yet there is nothing to send, so no request is made and
  // its attempts stay at 1.
  expect(await uploadBatch(book, send)).toEqual({ held: false, uploaded: 0, reasons });
  expect(send).toHaveBeenCalledTimes(1);
  expect(book.pending()).toMatchObject([{ op_id: broken, attempts: 1 }]);
  expect(book.queueSummary()).toMatchObject({ pending: 1, retrying: 0, held: 1 });
});

test('a record that was edited again counts as sent only with its last edit', async () => {
  const { book } = openQueue();
  const party = { id: idOf('Asma'), partyType: 'customer', name: 'Asma' } as const;
  offlineUpsertParty(book, party);
  offlineUpsertParty(book, { ...party, name: 'Asma & Sons' });
  const states: unknown[] = [];
  // With a limit of 1 the two edits go in separate calls. After the first the record still differs
  // from what the server has, so it must stay 'local' until the second is taken over.
  for (const _ of ['first', 'second']) {
    await uploadBatch(book, server().send, { limit: 1 });
    states.push(book.db.get('SELECT sync_state FROM parties')?.sync_state);
  }
  expect(states).toEqual(['local', 'synced']);
});

test('a request that fails leaves the queue as it was', async () => {
  const { book } = openQueue('Asma');
  const before = book.pending();
  await expect(uploadBatch(book, () => Promise.reject(new Error('No connection')))).rejects.toThrow('No connection');
  // No answer says nothing about any operation, so neither attempts nor errors may change.
  expect(book.pending()).toEqual(before);
});

test('nothing goes while a document may not be stored on this device', async () => {
  const { book } = openQueue('Asma');
  const { send, sent } = server();
  // Stands for storing the book. While it gives false, the holds remain and the upload must not
  // start.
  const flush = vi.fn(async () => false);
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
  vi.stubGlobal('ZarlenDB', { db: { getLocalDatabase: () => book, flush } });
  installUnconfirmedSaves();
  const flags = () => [globalThis.__zarlenCounterSaveUnconfirmed, globalThis.__zarlenOfflinePurchaseSaveUnconfirmed];

  holdUploads('purchase', 'first');
  holdUploads('purchase', 'second');
  releaseUploads('first');
  // The flags are for sale and purchase, in this order. Releasing 'first' isn't enough, as
  // 'second' still holds the purchases.
  expect(flags()).toEqual([false, true]);
  expect(await uploadBatch(book, send)).toEqual({ held: true, uploaded: 0, reasons: [] });
  expect(sent).toEqual([]);

  // A document that is posted while the book is being stored may have come too late for it.
  flush.mockImplementationOnce(async () => {
    holdUploads('sale', 'third');
    return true;
  });
  expect(await uploadBatch(book, send)).toMatchObject({ held: true });
  // The successful flush ended the purchase hold but not that of the sale, which was added while
  // it ran. One flush can vouch only for what was there when it began.
  expect(flags()).toEqual([true, false]);
  flush.mockResolvedValue(true);
  expect(await uploadBatch(book, send)).toMatchObject({ held: false, uploaded: 1 });
  expect(flags()).toEqual([false, false]);
});

test('what two send at once is counted by one of them', async () => {
  const { book } = openQueue('Asma', 'Bilal');
  const { send } = server();
  const both = await Promise.all([uploadBatch(book, send), uploadBatch(book, send)]);
  // The server says 'applied' to whoever asks, so counting its answers alone could give 2 and 2.
  // An operation counts for the call that takes it out of the queue.
  expect(both.map(({ uploaded }) => uploaded)).toEqual([2, 0]);
});
