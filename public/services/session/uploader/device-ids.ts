import { decodeHlc, encodeHlc, LOGICAL_MAX } from '../../../../packages/shared/hlc.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { isUuid } from '../../../../packages/shared/uuid.ts';
import type { Platform } from '../../../platform/platform.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { LiveSession } from './session.ts';

/** Under which ids the people of this device upload, and the ids and stamps of what they queue. */
export interface DeviceIds {
  /** Before a sign-in: the id of the install. */
  deviceId(): string;
  /** Gives the person another id. False when the refused one is no longer theirs, so that one refusal replaces one id. */
  replaceRefusedDeviceId(refusedId: string): boolean;
  newOpId(): string;
  /** Later than every stamp before it on this page, also when the clock is set back. */
  nextHlc(): string;
  /**
   * Takes in the stamp of a change that came from the server. What a person edits after seeing it must count as later,
   * or a device whose clock is slow loses its edits to those that they correct.
   */
  noteSeen(stamp: string): void;
}

export function createDeviceIds(
  { clock, random, storage: { local } }: Pick<Platform, 'clock' | 'random' | 'storage'>,
  live: LiveSession,
): DeviceIds {
  let installId: string | null = null;
  /** Ids that the storage did not take. They win, or an id that the server refused would come back. */
  let unsaved: Record<string, unknown> = {};
  let lastTime = 0;
  let counter = 0;
  // This page counts anew: what it stamps must be later than what the last one stamped.
  noteTime(Number(local.read(localKeys.serverTimeSeen)) || 0);

  function noteTime(seen: number): void {
    if (seen < Math.max(lastTime, clock.now())) return;
    lastTime = seen + 1;
    local.write(localKeys.serverTimeSeen, String(lastTime));
  }

  function installDeviceId(): string {
    if (installId) return installId;
    const stored = local.read(localKeys.uploadDevice);
    installId = isUuid(stored) ? stored : random.uuid();
    if (installId !== stored) local.write(localKeys.uploadDevice, installId);
    return installId;
  }

  function idsByUser(): Record<string, unknown> {
    const stored = local.readJson(localKeys.uploadDevices);
    return { ...(isRecord(stored) && stored), ...unsaved };
  }

  function keep(userId: string, deviceId: string): void {
    const ids = { ...idsByUser(), [userId]: deviceId };
    unsaved = local.write(localKeys.uploadDevices, JSON.stringify(ids)) ? {} : ids;
  }

  function deviceId(): string {
    const userId = live.session?.userId;
    if (!userId) return installDeviceId();
    const { [userId]: own, ...others } = idsByUser();
    if (isUuid(own)) return own;
    // The server binds an id to the first person who uploads under it, so nobody gets another's.
    const isTaken = Object.values(others).includes(installDeviceId());
    const id = isTaken ? random.uuid() : installDeviceId();
    keep(userId, id);
    return id;
  }

  return {
    deviceId,
    replaceRefusedDeviceId(refusedId) {
      const userId = live.session?.userId;
      if (!userId || deviceId() !== refusedId) return false;
      keep(userId, random.uuid());
      console.warn('[sync] This device id belongs to another user; registered a separate identity for this account.');
      return true;
    },
    newOpId: () => random.uuid(),
    nextHlc() {
      counter = (counter + 1) % (LOGICAL_MAX + 1);
      lastTime = Math.max(clock.now(), counter === 0 ? lastTime + 1 : lastTime);
      return encodeHlc({ physical: lastTime, logical: counter, node: deviceId().replaceAll('-', '').slice(0, 8) });
    },
    noteSeen: (stamp) => noteTime(decodeHlc(stamp)?.physical ?? 0),
  };
}
