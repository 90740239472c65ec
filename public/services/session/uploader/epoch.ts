import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { deviceBookOpened, isBookOpening } from '../../../shared/device-book.ts';
import { send } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import { tillIn } from '../../../shared/receipt-number.ts';
import { businessKeys, localKeys, ownedKeys } from '../../../shared/storage-keys.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import type { DeviceIds } from './device-ids.ts';
import type { LiveSession } from './session.ts';
import type { Transport } from './transport.ts';

/**
 * The server counts the generations of a business's books: each restore or reset begins a new one. What a device holds
 * belongs to one generation, and is neither sent nor topped up once the server has moved on; it waits for a rebuild.
 */
export interface DataEpoch {
  /** This business's book is stale or being rebuilt. */
  isBlocked(): boolean;
  isRebuilding(): boolean;
  markChanged(): void;
  /** Fails while the book is blocked; a pull may go on during a rebuild. */
  requireCurrentBook(forPull?: boolean): void;
  /** The epoch of what this device holds. */
  stored(forPull?: boolean): number;
  /** Names this device to the server and gives its answer unchecked. */
  askServer(): Promise<unknown>;
  /** Fails, and marks the book stale, when the server's answer is of another epoch. Gives the answer. */
  check(reply: unknown): Promise<EpochReply>;
  /** The server refused a request for its epoch. Never fails. */
  refused(): Promise<void>;
  /** The epoch by which something is downloaded. A new device takes over that of the server first: it would be refused before. */
  forDownload(): Promise<number>;
  /** Call it at a sign-in: once the books are open, a device that holds nothing takes the server's epoch. */
  learn(open: () => Promise<unknown>): Promise<void>;
  server(): Promise<number>;
  beginRebuild(epoch: number): void;
  finishRebuild(): void;
}

interface EpochReply {
  readonly data_epoch: number;
}

/** The books are open by then. */
const LONGEST_WAIT_MS = 5_000;
/**
 * Who asks again has heard the first answer. Until then a copy of this till, such as a phone that was set up from its backup, passes for
 * it and gives the same receipt numbers. Not at once: a power cut takes away what the browser wrote in the last seconds.
 */
const HEARD_AFTER_MS = 60_000;

const CLIENT_VERSION = '6.0.0-shell';

/** Repeating a handshake or an upload is safe, so a silent server ends it and frees what waits behind it. */
export const SYNC_DEADLINE_MS = 120_000;

const STALE = '1';
const REBUILDING = 'rebuilding';
const DAMAGED = 'DATA_EPOCH_DAMAGED';

export function createDataEpoch(
  { page, storage: { local }, timers }: Pick<Platform, 'page' | 'storage' | 'timers'>,
  live: LiveSession,
  { request }: Transport,
  { deviceId }: Pick<DeviceIds, 'deviceId'>,
): DataEpoch {
  /** The business whose book this page found stale, also when the storage took no mark. */
  let blockedTenant: string | null = null;
  let refusal: Promise<void> | null = null;
  /** How many rebuilds this page has begun. What was asked before the last one tells nothing of the new books. */
  let rebuilds = 0;
  let learning: Promise<void> | undefined;

  const activeTenant = () => globalThis.ZarlenTenantSession?.context()?.tenantId;

  function keyOf(base: string): string {
    const session = globalThis.ZarlenTenantSession;
    if (!session) throw new Error('Open a business before syncing.');
    return session.key(base);
  }

  /** Null: the book is current, or nobody can tell. */
  function marker(): string | null {
    return activeTenant() ? (local.read(keyOf(businessKeys.recoveryRequired)) ?? null) : null;
  }

  const isRebuilding = () => marker() === REBUILDING;

  function isBlocked(): boolean {
    const tenantId = activeTenant() ?? live.session?.tenantId;
    if (!tenantId) return false;
    return blockedTenant === tenantId || [STALE, REBUILDING].includes(marker() ?? '');
  }

  function requireCurrentBook(forPull = false): void {
    if (!isBlocked() || (forPull && isRebuilding())) return;
    throw epochChanged(
      'The books on the server were restored, so this device must get its books anew. What waits here is kept.',
    );
  }

  function stored(forPull = false): number {
    requireCurrentBook(forPull);
    const text = local.read(keyOf(businessKeys.dataEpoch));
    if (text === undefined) throw storageUnavailable();
    if (text === null) return 0;
    const epoch = Number(text);
    if (isEpoch(epoch) && String(epoch) === text) return epoch;
    const message = 'The saved data version is damaged; keep local records and recover this device.';
    throw new ApiError(message, { code: DAMAGED });
  }

  function markChanged(): void {
    const tenantId = live.session?.tenantId;
    if (!tenantId || blockedTenant === tenantId) return;
    blockedTenant = tenantId;
    if (activeTenant() === tenantId) local.write(keyOf(businessKeys.recoveryRequired), STALE);
    send(page, 'zarlen:sync-epoch-changed');
  }

  /** True when the server's epoch is the device's own: it was before, or the device holds nothing that it could spoil. */
  async function adoptIfNothingHeld(epoch: unknown): Promise<boolean> {
    if (!isEpoch(epoch) || !globalThis.ZarlenTenantSession) return false;
    const key = keyOf(businessKeys.dataEpoch);
    const isToRebuild = () => local.read(keyOf(businessKeys.recoveryRequired)) !== null;
    if (isToRebuild()) return false;
    // What a device holds without knowing of an epoch is of the first one.
    if (local.read(key) === null && epoch > 0) {
      const owner = live.owner();
      // The till of a new device comes before its device book, and only that knows that nothing is held.
      await deviceBookOpened();
      if (!owner.holds() || isToRebuild()) return false;
    }
    const known = local.read(key);
    if (known !== null) return known === String(epoch);
    return (epoch === 0 || globalThis.__zarlenDeviceHoldsBook?.() === false) && local.write(key, String(epoch));
  }

  async function isOfThisBook(reply: unknown): Promise<boolean> {
    const epoch = isRecord(reply) ? reply.data_epoch : undefined;
    if (!isRebuilding() && (await adoptIfNothingHeld(epoch))) return true;
    return Number.isSafeInteger(epoch) && epoch === stored(isRebuilding());
  }

  async function check(reply: unknown): Promise<EpochReply> {
    const owner = live.owner();
    if (await isOfThisBook(reply)) return reply as EpochReply;
    if (owner.holds()) markChanged();
    throw epochChanged(
      'The books on the server were restored. This device must get its books anew before it can sync. What waits here is kept.',
    );
  }

  async function askServer(): Promise<unknown> {
    const before = rebuilds;
    const device = deviceId();
    // One id for all people of this browser, who number their papers in one row.
    const id = local.read(localKeys.uploadDevice);
    const key = ownedKeys.documentNumbers(live.session?.tenantId ?? '');
    const given = () => fieldsOf(local.readJson(key));
    const timesTold = () => Number(given().told) || 0;
    const reply = await request('/api/sync/handshake', {
      method: 'POST',
      body: {
        deviceId: device,
        clientVersion: CLIENT_VERSION,
        ...(id && { till: { id, number: tillIn(given()), told: timesTold() } }),
      },
      timeoutMs: SYNC_DEADLINE_MS,
      repeats: true,
    });
    const { number: till, told } = fieldsOf(fieldsOf(reply).till);
    // Another tab may have been told since.
    if (Number(told) > timesTold()) local.write(key, JSON.stringify({ ...given(), till, told }));
    if (before === rebuilds) return reply;
    throw epochChanged('This device has begun to get its books anew.');
  }

  async function adoptServerEpoch(): Promise<void> {
    const owner = live.owner();
    const before = rebuilds;
    // Also of a device that holds something: it may have taken over the server's epoch since it sent what was refused.
    const reply = await askServer().catch(() => null);
    // Another business may be open by now, or a new book: neither is the one that was refused.
    if (!owner.holds() || before !== rebuilds) return;
    const epoch = isRecord(reply) ? reply.data_epoch : undefined;
    // On a slow line the refusal of the old book comes during the rebuild, which hears by itself of one that concerns it.
    const isOfRebuild = () => epoch === undefined || local.read(keyOf(businessKeys.dataEpoch)) === String(epoch);
    if (!(isRebuilding() ? isOfRebuild() : await adoptIfNothingHeld(epoch)) && owner.holds()) markChanged();
  }

  async function learn(open: () => Promise<unknown>): Promise<void> {
    const owner = live.owner();
    const ask = () => askServer().catch(() => NO_ANSWER);
    // The answer comes while the books open, and before that with all goods, which keeps a server busy.
    const isTill = fullBookAllowed(live.session?.role);
    const early = isTill ? ask() : NO_ANSWER;
    if (isTill) timers.after(HEARD_AFTER_MS, () => owner.holds() && !isBlocked() && ask());
    await open();
    const taken = takeAnswer();
    learning = taken.catch(() => {});
    // One that a bad line has swallowed must not keep anybody from open books: each sync asks for their epoch as well. Nor does the
    // till of a new device wait for its book.
    if (!isBookOpening()) await Promise.race([taken, timers.wait(LONGEST_WAIT_MS)]);
    else taken.catch((error) => console.warn('[epoch] could not be learned:', messageOf(error)));

    async function takeAnswer(): Promise<void> {
      if ((await early) === NO_ANSWER || !owner.holds() || isBlocked()) return;
      try {
        if (await isOfThisBook(await early)) return;
        // Somebody may have taken long for the PIN, and rebuilt the device in another tab meanwhile.
        const reply = await ask();
        if (reply !== NO_ANSWER && owner.holds() && !isBlocked()) await check(reply);
      } catch (error) {
        const code = error instanceof ApiError ? error.code : undefined;
        // Only somebody who is signed in can rebuild the device, so this must not end the sign-in.
        if (code === DAMAGED) markChanged();
        else if (code !== 'DATA_EPOCH_CHANGED') throw error;
      }
    }
  }

  return {
    isBlocked,
    isRebuilding,
    markChanged,
    requireCurrentBook,
    stored,
    askServer,
    check,
    refused() {
      // Asking may be refused for the same reason.
      refusal ??= adoptServerEpoch().finally(() => {
        refusal = null;
      });
      return refusal;
    },
    learn,
    async forDownload() {
      const isNew = learning && local.read(keyOf(businessKeys.dataEpoch)) === null;
      if (isNew) await Promise.race([learning, timers.wait(LONGEST_WAIT_MS)]);
      return stored(true);
    },
    async server() {
      if (!live.isAuthenticated()) throw new Error('Sign in before rebuilding this device.');
      const reply = await askServer();
      if (isRecord(reply) && isEpoch(reply.data_epoch)) return reply.data_epoch;
      throw new Error('The server did not state its data version; nothing was changed.');
    },
    beginRebuild(epoch) {
      if (!isEpoch(epoch)) throw new Error('Invalid data version');
      // The mark comes first: under the new epoch alone the old book would pass for the current one.
      local.mustWrite(keyOf(businessKeys.recoveryRequired), REBUILDING);
      local.mustWrite(keyOf(businessKeys.dataEpoch), String(epoch));
      blockedTenant = null;
      rebuilds += 1;
    },
    finishRebuild() {
      if (!isRebuilding()) throw new Error('No verified rebuild is in progress; sync stays paused.');
      if (!local.remove(keyOf(businessKeys.recoveryRequired))) throw storageUnavailable();
      blockedTenant = null;
      send(page, 'zarlen:sync-epoch-restored');
    },
  };
}

const NO_ANSWER = Symbol('no answer');

const isEpoch = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

const epochChanged = (message: string) => new ApiError(message, { code: 'DATA_EPOCH_CHANGED' });

const storageUnavailable = () =>
  new Error('Device storage is unavailable; syncing would risk losing the restore boundary.');
