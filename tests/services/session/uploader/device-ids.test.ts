/*
 * Checks the ids under which a device uploads and the stamps that order its changes.
 * createDeviceIds works with the storage and clock of the fake platform and with the person in the
 * LiveSession, whom comes replaces. A second instance on the same platform stands for a reload:
 * what it knows must have come from storage.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createDeviceIds } from '../../../../public/services/session/uploader/device-ids.ts';
import { LiveSession } from '../../../../public/services/session/uploader/session.ts';
import { type FakePlatform, fakePlatform } from '../../../fakes/platform.ts';

let platform: FakePlatform;
let live: LiveSession;

beforeEach(() => {
  platform = fakePlatform();
  live = new LiveSession(platform);
});

const nobody = { token: null, tenantId: 'shop-1', shopName: '', role: 'owner', email: '', issuedAt: 0 };
const comes = (userId: string) => live.replace({ ...nobody, userId });

test('each person of a device uploads under an id of their own, and keeps it', () => {
  const ids = createDeviceIds(platform, live);
  const install = ids.deviceId();
  // The first person takes over the id that the installation already had; the next one gets a new
  // id.
  comes('karim');
  expect(ids.deviceId()).toBe(install);
  comes('sana');
  const sana = ids.deviceId();
  expect(sana).not.toBe(install);

  const afterReload = createDeviceIds(platform, live);
  expect(afterReload.deviceId()).toBe(sana);
  comes('karim');
  expect(afterReload.deviceId()).toBe(install);
});

test('ids that are none are replaced', () => {
  const { local } = platform.storage;
  local.write('dodevav_device_id', 'device-1');
  local.write('dodevav_device_ids_v2', '{"karim":"device-1"}');
  comes('karim');
  // device-1 is not in UUID form, so neither the entry of the device nor that of karim is taken
  // over.
  const id = createDeviceIds(platform, live).deviceId();
  expect(id).toMatch(/^[0-9a-f-]{36}$/);
  expect(local.read('dodevav_device_id')).toBe(id);
});

test.each(['nothing', 'writes', 'everything'] as const)(
  'a refused id is replaced once and doesn’t come back when the storage refuses %s',
  (refuses) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const ids = createDeviceIds(platform, live);
    comes('karim');
    const refused = ids.deviceId();
    platform.storage.local.refuses = refuses;
    expect(ids.replaceRefusedDeviceId(refused)).toBe(true);
    // The refused id is no longer the current one, so a second report of it must not replace the
    // replacement.
    expect(ids.replaceRefusedDeviceId(refused)).toBe(false);
    const replacement = ids.deviceId();
    expect(replacement).not.toBe(refused);
    expect(ids.deviceId()).toBe(replacement);
  },
);

test('stamps keep the order of the changes, over a full counter and a clock that is set back', () => {
  const clock = { ...platform.clock, now: () => 4_096 };
  const ids = createDeviceIds({ ...platform, clock }, live);
  // 4,096 is 1000 in hexadecimal, padded to twelve digits, and the first stamp has the counter at
  // 0001.
  expect(ids.nextHlc()).toBe(`000000001000:0001:${ids.deviceId().slice(0, 8)}`);
  // With the stamp above these make 65,536. The counter runs on through both clock changes,
  // reaches ffff on the last but one and wraps to 0000 on the last, so the time part must rise
  // there to keep the order.
  const stamps = Array.from({ length: 65_535 }, (_, at) => {
    if (at === 100) clock.now = () => 9_000;
    if (at === 200) clock.now = () => 5_000;
    return ids.nextHlc();
  });
  expect(stamps).toEqual([...stamps].sort());
  expect(stamps.at(-1)?.split(':')[1]).toBe('0000');
});

test('an edit counts as later than what the person saw, on a device whose clock is slow', () => {
  // One hour ahead of the device's clock. Fixed widths make comparing stamps as text the same as
  // comparing the time and then the counter.
  const seen = `${(platform.clock.now() + 3_600_000).toString(16).padStart(12, '0')}:0007:server`;
  createDeviceIds(platform, live).noteSeen(seen);
  const before = createDeviceIds(platform, live);
  // The third edit comes from another instance, so the last stamp has to be in storage too.
  const edits = [before.nextHlc(), before.nextHlc(), createDeviceIds(platform, live).nextHlc()];
  expect([seen, ...edits]).toEqual([seen, ...edits].sort());
});
