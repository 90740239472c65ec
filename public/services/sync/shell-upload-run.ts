import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { UploadSummary } from '../../../packages/sync/wire.ts';
import { type Phrase, say, sayFilled } from '../../core/phrases.ts';
import type { Clock, Platform } from '../../platform/platform.ts';
import type { OutboxDrainResult } from '../../shared/authority-result.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { onHand } from '../../shared/pull-book/stock.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ReadyEntry, SyncBuckets, UploadRunResult } from '../../shared/shell-queue.ts';
import type { AccountDeletion, AccountHead, ShellBook, StockItem, SyncMarks } from '../../shared/shell-records.ts';
import type { BuiltOperation } from './shell-build-ops.ts';

interface RunNeeds {
  readonly D: ShellBook;
  acctOf(code: string): AccountHead | null;
  buildOps(ready: readonly ReadyEntry[]): BuiltOperation[];
  drainV6Outbox(onStatus?: (message: string) => void): Promise<OutboxDrainResult>;
  isoToday(): string;
  persist(): void;
  persistAll(current: () => boolean): Promise<boolean>;
  syncBuckets(): SyncBuckets;
  toast(phrase: Phrase): void;
  v6Reasons(result: OutboxDrainResult): string[];
}

type UploadRun = (onStatus?: (message: string) => void) => Promise<UploadRunResult>;

declare global {
  /**
   * Sends what this device holds for the server, the offline engine's queue included, and marks exactly what the server
   * took. Everything else stays queued. Only one may run at a time: call the shell's `uploadNow`.
   */
  var DodevaVhellUploadRun: ShellFunctionModule<RunNeeds, UploadRun> | undefined;
}

const USES = {
  D: true,
  acctOf: true,
  buildOps: true,
  drainV6Outbox: true,
  isoToday: true,
  persist: true,
  persistAll: true,
  syncBuckets: true,
  toast: true,
  v6Reasons: true,
} as const;

const runModule = (clock: Clock) =>
  shellFunctionModule(
    USES,
    (needs: RunNeeds) =>
      async function uploadRun(onStatus: (message: string) => void = () => {}) {
        const uploader = globalThis.ZarlenUploader;
        if (!uploader) throw new Error('The sync module did not load.');
        if (!uploader.isAuthenticated()) throw new Error('Sign in before uploading.');
        const owner = businessOwner();
        const { ready, blocked, unsupported } = needs.syncBuckets();
        const held = { blocked: blocked.length, unsupported };
        if (ready.length === 0) return { ...resultOf(needs, await needs.drainV6Outbox(onStatus)), ...held };

        const operations = needs.buildOps(ready);
        noteOpenings(needs, operations);
        onStatus(say('Saving before upload…'));
        // The ids must outlive a lost answer, or the next run would send the same records as new ones.
        const isStored = await needs.persistAll(owner.holds);
        owner.verify();
        if (!isStored) {
          throw new Error(
            'Could not save this batch to the device before uploading. Free some space and try again — nothing has been sent.',
          );
        }
        onStatus(say('Registering this device…'));
        const drained = await needs.drainV6Outbox(onStatus);
        owner.verify();
        await uploader.handshake();
        owner.verify();

        const count = operations.length;
        onStatus(count === 1 ? say('Uploading 1 record…') : say(['Uploading {count} records…', { count }]));
        const summary = await uploader.push(
          operations.map(({ _ref, ...operation }) => operation),
          (done, total) => onStatus(say(['Processed {done} of {total} upload results…', { done, total }])),
        );
        // Another business's lists may be open by now. The next run of this one is told that the server has them.
        if (owner.holds()) settle(needs, operations, summary, clock.iso());
        return { ...resultOf(needs, drained, summary), ...held, hasRecords: true };
      },
  );

export const installUploadRun = ({ clock }: Pick<Platform, 'clock'>) =>
  publish('DodevaVhellUploadRun', runModule(clock));

const ONE = '{number} was refused by the server: {reason} It stays under Sync & Backup.';
const MANY = '{count} records were refused by the server: {reason} They stay under Sync & Backup.';

/** The device's own book gives its reasons without a full stop, and another sentence follows. */
export const refusalSentence = (reason: string): string => sayFilled(reason).replace(/[^.!?؟۔]$/, '$&.');

/** The sentence for what had been called saved; `number` and `reason` are those of the first. */
export function refusedByServer(count: number, number?: string, reason?: string | null): Phrase {
  const values = { number: number ?? say('A record'), count, reason: refusalSentence(reason ?? '') };
  return [count === 1 ? ONE : MANY, values];
}

const NOT_DELETED = '{account} is back, the server did not delete it: {reason}';

const NOTHING_SENT: UploadSummary = { applied: [], duplicate: [], rejected: [], failed: [], serverSeq: null };

function resultOf({ v6Reasons }: RunNeeds, drained: OutboxDrainResult, summary = NOTHING_SENT) {
  const { applied, duplicate, rejected, failed, authLost = false } = summary;
  const reasons = [...rejected, ...failed].flatMap(({ reason }) => reason || []);
  const mayBeRefused = rejected.length > 0 || (drained.failed > 0 && !drained.error);
  return {
    applied: applied.length + drained.uploaded,
    duplicate: duplicate.length,
    rejected: rejected.length,
    failed: failed.length + drained.failed,
    reasons: [...reasons, ...v6Reasons(drained)],
    authLost,
    held: drained.held !== undefined,
    unanswered: failed.length + drained.failed > 0 && !mayBeRefused,
  };
}

/** Operations of whose refusal the person has heard. They go up again with every run. */
const told = new Set<string>();

function nameOf(entry: ReadyEntry): string | undefined {
  if (entry.kind === 'opening') return undefined;
  const { n, no }: { n?: unknown; no?: unknown } = entry.e;
  return typeof n === 'string' ? n : typeof no === 'string' ? no : undefined;
}

/** Marks what the server took, and takes back deletions that it refused. What it doesn't name stays as it is. */
function settle(needs: RunNeeds, operations: readonly BuiltOperation[], summary: UploadSummary, at: string): void {
  const { D, persist } = needs;
  const sent = new Map(operations.map((operation) => [operation.op_id, operation]));
  for (const { op_id, entity_id } of [...summary.applied, ...summary.duplicate]) {
    const operation = sent.get(op_id);
    if (!operation) continue;
    accept(needs, operation, at);
    if (operation._ref.kind === 'product' && entity_id) standFor(needs, operation._ref.e, entity_id);
  }
  const refused: { entry: ReadyEntry; reason: string | null }[] = [];
  for (const { op_id, dropped, reason } of summary.rejected) {
    const operation = sent.get(op_id);
    if (operation?._ref.kind === 'acctdel') undelete(needs, operation._ref.e, at, reason);
    else if (operation && dropped) takeBack(needs, operation, at);
    else if (operation && !told.has(op_id)) refused.push({ entry: operation._ref, reason });
    told.add(op_id);
  }
  const [first] = refused;
  if (first) needs.toast(refusedByServer(refused.length, nameOf(first.entry), first.reason));
  if (D.acctTombs) D.acctTombs = D.acctTombs.filter(({ sy }) => !sy);
  persist();
}

/**
 * The server tells of every opening stock, and a pull adds what isn't listed here to the items. This device has counted its
 * own already, so they are listed before anybody can know whether the server took them.
 */
function noteOpenings({ D, isoToday }: RunNeeds, operations: readonly BuiltOperation[]): void {
  D.openingStock ??= [];
  const known = new Set(D.openingStock.map(({ no }) => no));
  for (const { entity_id: no, _ref: entry } of operations) {
    if (entry.kind === 'opening' && !known.has(no)) {
      D.openingStock.push({ no, dt: isoToday(), lines: entry.lines.length });
    }
  }
}

function accept({ D }: RunNeeds, { op_id, entity_id, _ref: entry }: BuiltOperation, at: string): void {
  if (entry.kind === 'opening') {
    for (const { e } of entry.lines) e.so = at;
    const opening = D.openingStock?.find(({ no }) => no === entity_id);
    if (opening) opening.sy = at;
  } else if (entry.e.oid === op_id) {
    entry.e.sy = at;
    entry.e.fresh = false;
    delete entry.e.ed;
  } else {
    // Edited meanwhile: the server knows the record, and the edit still has to go.
    entry.e.srv = at;
  }
}

/** Another device had entered the same thing before, and the server goes on with that one: so does this device. */
function standFor({ D }: RunNeeds, item: StockItem, id: string): void {
  if (item.uid === id) return;
  if (!D.items.some(({ uid }) => uid === id)) item.uid = id;
  // The list has that item, too. This one is archived and not removed, because documents here name it.
  else Object.assign(item, { arch: 1, s: '0' });
}

/**
 * A person has dropped this change on the server. What the server has of the record comes with the next pull; what it never
 * had goes, as no other document can name it yet.
 */
function takeBack({ D }: RunNeeds, { op_id, _ref: entry }: BuiltOperation, at: string): void {
  if (entry.kind === 'opening') {
    for (const { e, qty } of entry.lines) Object.assign(e, { so: at, s: quantityText(onHand(e.s) - onHand(qty)) });
    return;
  }
  const record: SyncMarks = entry.e;
  // Edited meanwhile: that is another change.
  if (record.oid !== op_id) return;
  if (record.srv) Object.assign(record, { sy: at, fresh: false, ed: undefined });
  const { accounts, customers, suppliers, items, assets, employees, returns, gdns = [] } = D;
  const { invoices, bills, payments } = D;
  const parties = [customers, suppliers, employees];
  const documents = [invoices, bills, payments, returns, gdns];
  const lists: SyncMarks[][] = record.srv ? [] : [accounts, ...parties, items, assets, ...documents];
  for (const list of lists) {
    const place = list.indexOf(record);
    if (place >= 0) list.splice(place, 1);
  }
}

function undelete({ D, acctOf, toast }: RunNeeds, deletion: AccountDeletion, at: string, reason: string | null): void {
  deletion.sy = at;
  if (!deletion.was || acctOf(deletion.c)) return;
  D.accounts.push(deletion.was);
  const account = `${deletion.c} ${deletion.was.n}`;
  toast([NOT_DELETED, { account, reason: say(reason ?? 'no reason given') }]);
}
