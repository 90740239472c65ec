/*
 * Exchanges changes, copies and refused operations with devices that keep a book of their own. A
 * handshake tells a device the data epoch and the head of the feed; it then fetches a copy or
 * pulls changes, and pushes its operations. Push, copies and the newer pull check the epoch before
 * they touch the book. Refused operations are listed and settled on the conflict paths, where
 * `resolve` drops one or applies it again. `needFullBook` guards the paths that carry the book,
 * `maySee` and `maySettle` those of the conflicts.
 */
import { pipeline } from 'node:stream';
import { createBrotliDecompress, createGzip } from 'node:zlib';
import { LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import { decodeHlc, encodeHlc } from '../../packages/shared/hlc.ts';
import { COPY_PATH, LISTS_PATH } from '../../packages/sync/copy.ts';
import { MAX_PULL_CHANGES, MAX_PUSH_OPERATIONS, MAX_REBUILD_CHANGES } from '../../packages/sync/wire.ts';
import { fullBookAllowed } from '../../public/shared/offline-access.ts';
import { checkKeys } from '../business/access.ts';
import { recordChange } from '../business/audit.ts';
import { isTooDeep } from '../http/json.ts';
import { digits, flag, id, list, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, LISTS, post, type Reader, Reply } from '../http/route.ts';
import { goOnBehind } from '../ledger/document-numbers.ts';
import { headOf } from '../ledger/feed.ts';
import { enteredAgain, noteEnteredAgain, putBackAt } from '../ledger/sync/after-restore.ts';
import {
  conflictStats,
  datedToday,
  isTaken,
  listConflicts,
  readConflict,
  refusedOperation,
  SETTLING,
  settleConflicts,
} from '../ledger/sync/conflicts.ts';
import { claimUploader, listDevices, registerDevice, tillOf } from '../ledger/sync/devices.ts';
import { checkEpoch, checkPast, dataEpoch, latestChange } from '../ledger/sync/epoch.ts';
import { issueTicket, openEvents } from '../ledger/sync/events.ts';
import { readGoods } from '../ledger/sync/goods.ts';
import { awaitCopy } from '../ledger/sync/keep-copies.ts';
import { readChanges, readManifest } from '../ledger/sync/pull.ts';
import { applyOperation, applyOperations, type Operation } from '../ledger/sync/push.ts';
import type { Migration } from '../store/migrations.ts';

/**
 * What devices that keep the whole book exchange with the server. Earlier releases ask the same paths with other bodies;
 * they are told by the names of the members.
 */

const deviceId = text(200, { min: 1 });

/** Reads a clock stamp into the one width in which they sort as text; older devices wrote them in others. */
const clockStamp: Reader<string> = (value) => {
  // The length is bounded before anything is decoded. A stamp that can't be decoded throws, which
  // `ifReadable` turns into an absent stamp of that one operation.
  const stamp = decodeHlc(text(100)(value));
  if (!stamp) throw new Misfit('must be a clock stamp');
  return encodeHlc(stamp);
};

const content: Reader<Readonly<Record<string, unknown>>> = (value) => {
  // A payload may come as a record or as the JSON text of one. Null needs a test of its own, since
  // its type is 'object' too, and the depth is limited before other code walks through it.
  const payload: unknown = typeof value === 'string' ? JSON.parse(value) : value;
  if (typeof payload !== 'object' || payload === null || isTooDeep(payload)) throw new Misfit('must be a record');
  return payload as Record<string, unknown>;
};

/** What can't be read of an operation is refused with that operation, not with all of them. */
const ifReadable =
  <T>(reader: Reader<T>): Reader<T | undefined> =>
  (value) => {
    // Whatever the reader throws, a misfit or the SyntaxError of broken JSON, leaves the member
    // undefined, and the rest of the upload is read on.
    try {
      return reader(value);
    } catch {
      return undefined;
    }
  };

/**
 * `op_id` alone is not wrapped in `ifReadable`: a refusal needs it to say which operation it
 * means. An upload with an unreadable one is therefore refused as a whole.
 */
const operation: Reader<Operation> = record({
  op_id: text(100, { min: 1 }),
  entity_type: ifReadable(text(100, { min: 1 })),
  entity_id: ifReadable(text(100, { min: 1 })),
  operation_type: ifReadable(oneOf('CREATE', 'UPDATE', 'DELETE')),
  hlc: ifReadable(clockStamp),
  payload: ifReadable(content),
  entered_by: ifReadable(text(100)),
});

/** The latest change that the device has: its number, a colon and its operation. */
const lastChange = text(120);

/** To post so many takes half a second, for which the shop's tills wait. Devices halve what is refused as too large. */
const MOST_LINES = 5000;
/**
 * Counts the entries of lists that lie directly in the payload: 3 items, 2 payments and a note
 * make 5. Lists further down are not counted, and an unreadable payload counts 0.
 */
const linesOf = ({ payload = {} }: Operation): number =>
  Object.values(payload).reduce((sum: number, value) => sum + (Array.isArray(value) ? value.length : 0), 0);

const push = record({
  device_id: optional(deviceId),
  deviceId: optional(deviceId),
  data_epoch: optional(whole()),
  last_change: optional(lastChange),
  /** What the device's clock said then. */
  sent_at: optional(whole()),
  operations: (value) => {
    if (!Array.isArray(value)) throw new Misfit('must be a list');
    // The number of operations is looked at before `list` reads them. Otherwise a long upload
    // would fail there as a misfit, and not with the 413 that makes a device halve it.
    const refuseSize = () => refuse(413, 'BODY_TOO_LARGE', 'Send fewer operations at once.');
    if (value.length > MAX_PUSH_OPERATIONS) refuseSize();
    const operations = list(operation, { max: MAX_PUSH_OPERATIONS })(value);
    const lines = operations.reduce((sum, one) => sum + linesOf(one), 0);
    // Two operations of 3000 lines each make 6000 and are refused. A single one of 6000 passes,
    // because it can't be halved any further and would be stuck on the device.
    return operations.length > 1 && lines > MOST_LINES ? refuseSize() : operations;
  },
});

const sequence = digits();

const older = record({ deviceId: optional(deviceId), fromSequence: sequence, limit: optional(whole({ min: 1 })) });

/** What the series of a document begins with, and its last number. */
const lastOfSeries: Reader<Readonly<Record<string, number>>> = (value) => {
  // `content` lets this come as JSON text too. More than 100 series are refused before one is
  // read, and a single bad name or number refuses them all.
  const numbers = Object.entries(content(value));
  if (numbers.length > 100) throw new Misfit(['must have {min} to {max} entries', { min: 0, max: 100 }]);
  return Object.fromEntries(numbers.map(([series, last]) => [text(30)(series), whole({ max: 999_999_999 })(last)]));
};

/**
 * The first two drop the refused operation. 'retry' applies it again with its own date, 'today'
 * with the date of today.
 */
const resolution = oneOf('accepted', 'ignored', 'retry', 'today');

/** The record stores that the earliest release keeps for itself; it holds no money. */
const STORES: Readonly<Record<string, string>> = { account: 'accounts', party: 'contacts' };

/**
 * SQLite adds a NOT NULL column to a table only with a default, so rows that are there already get
 * an `erased_seq` of 0.
 */
export const migrations: readonly Migration[] = [
  {
    id: '2026-12-28 copies for devices',
    // A copy that ends before this change still has what somebody asked to be forgotten.
    sql: 'ALTER TABLE server_ledger ADD COLUMN erased_seq INTEGER NOT NULL DEFAULT 0',
  },
  {
    id: '2027-01-01 entered again',
    sql: 'CREATE TABLE server_entered_again (id TEXT PRIMARY KEY, noted_at TEXT NOT NULL) WITHOUT ROWID',
  },
  {
    id: '2027-01-02 tills',
    sql: `CREATE TABLE server_tills (
      number INTEGER PRIMARY KEY, device_id TEXT NOT NULL, told INTEGER NOT NULL, told_before INTEGER NOT NULL)`,
  },
];

const COPIED = { who: 'session', ownWrites: true, query: record({ data_epoch: optional(sequence) }) } as const;

async function sendCopy(
  call: Call & { readonly query: { readonly data_epoch: number | undefined } },
  type: string,
  partOf: (copy: { start: number; book: number }) => { start: number; end?: number },
): Promise<Reply> {
  // The role and the epoch are checked before the wait, so a device that may not have a copy
  // doesn't wait for one.
  needFullBook(call);
  checkEpoch(call, call.query.data_epoch ?? 0);
  const copy = await awaitCopy(call);
  if (!copy) return new Reply('', { status: 204, headers: { 'content-type': type } });
  // Both parts lie in one file, the lists from `start` and the book from `book` to the end. The
  // `end` of a read stream is included, hence `book - 1` for the lists: with 100 and 500 they are
  // the bytes 100 to 499. Each part must be a complete Brotli stream, as it is sent or unpacked
  // alone.
  const packed = copy.file.createReadStream(partOf(copy));
  if (call.headers.takesBrotli)
    return new Reply(packed, { headers: { 'content-type': type, 'content-encoding': 'br' } });
  // The file is in Brotli. For a device that doesn't take it, the bytes are unpacked and packed
  // again while they flow, at the quickest level of gzip. `pipeline` closes all three streams when
  // one breaks off, and it demands a callback even where nothing is left to do.
  const unpacked = pipeline(packed, createBrotliDecompress(), createGzip({ level: 1 }), () => {});
  return new Reply(unpacked, { headers: { 'content-type': type, 'content-encoding': 'gzip' } });
}

export default defineRoutes(
  post(
    '/sync/handshake',
    {
      who: 'session',
      ownWrites: true,
      body: record({
        deviceId: optional(deviceId),
        till: optional(record({ id: deviceId, number: whole(), told: whole() })),
      }),
    },
    (call) => {
      const { deviceId: device = null, till } = call.body;
      // A role that may not keep the full book is not refused here; its answer merely lacks
      // `till`.
      return {
        data_epoch: dataEpoch(call),
        deviceId: device,
        serverSequenceNumber: headOf(call),
        // The staff's tills sell with the server, which numbers their sales.
        ...(till && fullBookAllowed(call.role) && { till: tillOf(call, till) }),
      };
    },
  ),

  post('/sync/push', { who: 'session', ownWrites: true, bodyLimit: LISTS, body: push }, (call) => {
    const { operations, data_epoch = 0, device_id, deviceId, last_change, sent_at } = call.body;
    needFullBook(call);
    const device = device_id ?? deviceId;
    if (!device) return refuse(400, 'DEVICE_MISSING', 'The upload does not say from which device it comes.');
    // Both checks stand before `call.write`, so a device of another epoch or another past is
    // turned away before it claims anything. One that names no epoch is taken to be in epoch 0.
    checkEpoch(call, data_epoch);
    checkPast(call, last_change);
    return call.write(() => {
      claimUploader(call, device);
      const now = call.now.getTime();
      // `clockBehind` is the server's time less that of the device, in milliseconds: 10:00:00 here
      // and 9:58:00 there give 120000, and a clock that runs ahead gives a negative number.
      // Without `sent_at` it is 0.
      const results = applyOperations({ ...call, clockBehind: now - (sent_at ?? now) }, operations);
      // The name under which the device gave its id decides the shape of the answer. With
      // `device_id` it gets every result and the new head, read within the same write, so that
      // both describe the feed as this upload left it.
      if (device_id) return { results, server_seq: headOf(call), last_change: latestChange(call) };
      // A duplicate is in the books already and counts as accepted. Of 5 results with 3 applied, 1
      // duplicate and 1 conflict, the device hears of 4 accepted and 1 rejected.
      const refused = results.filter(({ status }) => status !== 'applied' && status !== 'duplicate');
      return {
        accepted: results.length - refused.length,
        rejected: refused.length,
        conflicts: refused,
        sessionId: device,
      };
    });
  }),

  get(
    '/sync/pull',
    {
      who: 'session',
      ownWrites: true,
      query: record({
        since: optional(sequence),
        limit: optional(digits({ min: 1 })),
        data_epoch: optional(sequence),
        last_change: optional(lastChange),
      }),
    },
    (call) => {
      const { since = 0, limit = MAX_PULL_CHANGES, data_epoch = 0, last_change } = call.query;
      needFullBook(call);
      checkEpoch(call, data_epoch);
      checkPast(call, last_change, since);
      // A device may name its own limit, which is cut at `MAX_REBUILD_CHANGES`; one that names
      // none gets `MAX_PULL_CHANGES`. Without `since` the feed is read from 0.
      return readChanges(call, since, Math.min(limit, MAX_REBUILD_CHANGES));
    },
  ),

  // Packed when they were made. A device that gets none takes the feed from its beginning.
  get(COPY_PATH, COPIED, (call) => sendCopy(call, 'application/vnd.sqlite3', ({ book }) => ({ start: book }))),
  get(LISTS_PATH, COPIED, (call) =>
    sendCopy(call, 'application/x-ndjson', ({ start, book }) => ({ start, end: book - 1 })),
  ),

  get('/sync/goods', { who: 'session', query: record({ location: optional(id) }) }, (call) => {
    needFullBook(call);
    return readGoods(call, call.query.location);
  }),

  post('/sync/pull', { who: 'session', body: older }, (call) => {
    const { deviceId, fromSequence, limit = MAX_PULL_CHANGES } = call.body;
    needFullBook(call);
    // For this older body `MAX_PULL_CHANGES` is the default and the ceiling at once.
    const { changes, cursor, has_more } = readChanges(call, fromSequence, Math.min(limit, MAX_PULL_CHANGES));
    if (deviceId) return { changes, toSequence: cursor, hasMore: has_more };
    // Without a `deviceId` the answer holds accounts and contacts alone, under the names of their
    // stores. The cursor still covers everything that was read, so a page of other changes gives
    // an empty list and moves the device on.
    const stored = changes.flatMap(({ entity_type = '', entity_id, op_type, payload }) => {
      const table = STORES[entity_type];
      const operation = op_type.endsWith(':DELETE') ? 'delete' : 'put';
      return table ? [{ table, id: entity_id, operation, data: payload }] : [];
    });
    return { changes: stored, toSequence: cursor };
  }),

  post('/sync/ack', { who: 'session', body: record({ sessionId: text(200), toSequence: sequence }) }, ({ body }) => ({
    acknowledged: true,
    toSequence: body.toSequence,
  })),

  get('/sync/status', { who: 'session' }, (call) => ({
    // The version of each that this server takes. So far there is only the first.
    financial_intents: { sale_amounts_v2: 1, bank_sale: 1, sale_receipts: 1, service_sale: 1, sale_headers: 1 },
    data_epoch: dataEpoch(call),
    server_seq: headOf(call),
    // A device whose book is of a later release learns by it that the server went back.
    schema_version: LOCAL_SCHEMA_VERSION,
    put_back_at: putBackAt(call),
  })),

  get(
    '/sync/manifest',
    { who: 'session', query: record({ data_epoch: optional(sequence), upto: sequence }) },
    (call) => {
      needFullBook(call);
      checkEpoch(call, call.query.data_epoch ?? 0);
      return readManifest(call, call.query.upto);
    },
  ),

  // Of books that were put back to an earlier day: what devices know of the time after it.
  post(
    '/sync/after-restore',
    {
      who: 'session',
      body: record({ numbers: optional(lastOfSeries), entered: optional(list(text(100), { max: 1000 })) }),
    },
    (call) => {
      const { numbers = {}, entered = [] } = call.body;
      needFullBook(call);
      // The ids are noted before the answer is read, so it can take in what this device has just
      // told. Where a member is missing, an empty record or list is passed on.
      goOnBehind(call, numbers);
      noteEnteredAgain(call, entered);
      return { entered: enteredAgain(call) };
    },
  ),

  post(
    '/_diagnostics/device-rebuild',
    {
      who: 'session',
      body: record({ id: text(100), outcome: text(100), phase: optional(text(100)), duration_ms: optional(whole()) }),
    },
    (call) => {
      const { id, outcome, phase = null } = call.body;
      recordChange(call, { entity: 'device_rebuild', id, action: 'update', after: { outcome, phase } });
    },
  ),

  post('/sync/events/ticket', { who: 'session' }, ({ session, now, people }) => ({
    ticket: issueTicket(session, now, people.secrets),
  })),

  get('/sync/events', { who: 'anyone', query: record({ ticket: text(500) }) }, ({ query, now, people }) => {
    // The ticket stands in for the session, which is why the path is open to anyone: a browser's
    // EventSource can't send headers of its own. Where the ticket opens nothing, the request is
    // refused and no stream begins.
    const events = openEvents(query.ticket, now, people) ?? refuse(403, 'TICKET_EXPIRED', 'Ask for a new ticket.');
    return new Reply(events, { headers: { 'content-type': 'text/event-stream; charset=utf-8' } });
  }),

  post(
    '/sync/device',
    {
      who: 'session',
      body: record({
        device_id: deviceId,
        platform: oneOf('android', 'ios', 'web'),
        model: optional(text(500)),
        app_version: optional(text(100)),
      }),
    },
    (call) => {
      registerDevice(call, call.body);
      return { device_id: call.body.device_id, registered: true };
    },
  ),
  get('/sync/devices', { who: 'session' }, (call) => ({ devices: listDevices(call) })),

  get(
    '/sync/conflicts',
    { who: 'session', query: record({ limit: optional(digits({ min: 1, max: 100 })), offset: optional(sequence) }) },
    (call) => {
      maySee(call);
      return listConflicts(call, call.query);
    },
  ),
  get('/sync/conflict-stats', { who: 'session' }, (call) => {
    maySee(call);
    return conflictStats(call);
  }),
  get('/sync/conflicts/:id', { who: 'session' }, (call) => {
    maySee(call);
    return readConflict(call, call.params.id);
  }),
  post(
    '/sync/conflicts/:id/resolve',
    { who: 'session', body: record({ resolution, keeps_count: optional(flag) }) },
    (call) => resolve(call, call.params.id, call.body),
  ),
  post(
    '/sync/conflicts/bulk-resolve',
    {
      who: 'session',
      body: record({ ids: list(id, { min: 1, max: 1000 }), resolution: oneOf('accepted', 'ignored') }),
    },
    (call) => {
      // The body admits only the two answers that drop an operation. Applying again goes one by
      // one through `resolve`, which can tell the reason of a new refusal.
      maySettle(call);
      return { resolved_count: settleConflicts(call, call.body.ids, call.body.resolution) };
    },
  ),
  post('/sync/resolve', { who: 'session', body: record({ conflictId: id, resolution }) }, (call) =>
    resolve(call, call.body.conflictId, call.body),
  ),
);

interface Settling {
  readonly resolution: 'accepted' | 'ignored' | 'retry' | 'today';
  /** What a stock count had seen of it, where that was asked. */
  readonly keeps_count?: boolean | undefined;
}

/**
 * Settles one refused operation and answers with the conflict as it then stands. Dropping goes to
 * `settleConflicts`; 'retry' and 'today' fetch the operation and apply it anew. Either way the
 * outcome is looked up afterwards, since somebody else may have settled it before.
 */
function resolve(call: Call, id: string, { resolution: chosen, keeps_count }: Settling) {
  maySettle(call);
  const isDropped = chosen === 'accepted' || chosen === 'ignored';
  if (isDropped) settleConflicts(call, [id], chosen);
  // Undefined when the operation is dropped or none is found. Then nothing is applied, and the
  // check at the end decides what the person is told.
  const refused = isDropped ? undefined : refusedOperation(call, id);
  const answer = keeps_count === undefined ? {} : { keeps_count };
  // The answer about the count is laid over a new payload, and only if one was given; otherwise a
  // `keeps_count` that the operation brought along stays in force.
  const again = refused && { ...refused, payload: { ...refused.payload, ...answer } };
  const result = again && applyOperation(call, chosen === 'today' ? datedToday(call, again) : again);
  if (result?.reason) refuse(409, 'STILL_REFUSED', result.reason);
  // Somebody else settled it the other way. Without this refusal the person would enter it again, or count on it.
  if (isDropped === isTaken(call, id)) refuse(409, 'SETTLED_OTHERWISE', isDropped ? POSTED : DROPPED);
  // Reached only when wish and books agree: dropped and not taken, or applied and taken. A drop
  // that finds the operation taken was refused with `POSTED`, an application that finds it not
  // taken with `DROPPED`.
  return readConflict(call, id);
}

const POSTED = 'This is in the books already. Do not enter it again.';
const DROPPED =
  'This was dropped already, and is not in the books. Before you enter it again, see whether somebody else has.';

const maySee = ({ tenant, role }: Call) => checkKeys(tenant, role, ['tools.conflicts.view']);
/**
 * `resolve` checks this itself, which covers both paths that lead there; the bulk path has to ask
 * on its own.
 */
const maySettle = ({ tenant, role }: Call) => checkKeys(tenant, role, [SETTLING]);

/** The rest of the staff works against the server, which shows each role what it may see. */
function needFullBook({ role }: Pick<Call, 'role'>): void {
  // Gives nothing back: it returns for a role that may go on and refuses any other, so it has to
  // stand before the first read or write of a path.
  if (fullBookAllowed(role)) return;
  refuse(403, 'HOSTED_ACCESS_REQUIRED', 'Only the owner and accountants keep the whole book on a device.');
}
