/*
 * Pins how a device names itself, registers with the sync service and words the state of its
 * upload queue. Managers and API objects are built on a fake platform that is fresh for each test;
 * its network hands out queued answers in order and records what was sent. Assertions on those
 * records show both what reached the wire and what was stopped before it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { DeviceAPI } from '../../../public/services/api/device-api.ts';
import { SyncStatusManager } from '../../../public/services/sync/sync-status-manager.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

let platform: FakePlatform;
const desktop = { userAgent: 'Mozilla/5.0 (X11; Linux x86_64)' };

beforeEach(() => {
  platform = fakePlatform();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Vitest runs the returned function after the test, so a queue stubbed for one row is gone
  // before the next.
  return () => vi.unstubAllGlobals();
});

test('a device has one registration id, and counts as registered once the server took it', async () => {
  platform.network.answer('POST /api/sync/device', { status: 403, body: { error: 'Forbidden' } }, { body: { ok: 1 } });
  const manager = new SyncStatusManager(platform, desktop);
  expect(manager.getDeviceId()).toMatch(/^device-1772442000000-[\da-z]{1,7}$/);
  // A second manager on the same platform finds the id of the first, so the id outlives the object
  // that made it.
  expect(new SyncStatusManager(platform, desktop).deviceId).toBe(manager.deviceId);

  await expect(manager.registerDevice()).rejects.toThrow('Failed to register device: HTTP 403 — Forbidden');
  expect(manager.isDeviceRegistered()).toBe(false);
  expect(await manager.registerDevice({ model: 'Till 2' })).toEqual({ ok: 1 });
  expect(manager.isDeviceRegistered()).toBe(true);
  expect(platform.network.requests.at(-1)?.body).toEqual({
    device_id: manager.deviceId,
    platform: 'web',
    model: 'Till 2',
    app_version: '6.0.0',
  });
});

test('an unknown platform is never sent, and a list must be one', async () => {
  const api = new DeviceAPI(platform);
  // The cast gets the value past the compiler; the refusal has to come at run time, before a
  // request is made.
  await expect(api.registerDevice('d', 'windows' as 'web')).rejects.toThrow('Invalid platform: windows');
  expect(platform.network.requests).toHaveLength(0);
  // An empty list is a valid answer, while null in its place counts as an incomplete one.
  platform.network.answer('GET /api/sync/devices', { body: { devices: null } }, { body: { devices: [] } });
  await expect(api.listDevices()).rejects.toThrow('Failed to list devices: incomplete response');
  expect(await api.listDevices()).toEqual({ devices: [] });
});

test.each([
  ['Mozilla/5.0 (iPad; CPU OS 17_0)', 'ios'],
  ['BlackBerry9700/5.0', 'ios'],
  ['Mozilla/5.0 (Linux; Android 14) Mobile', 'android'],
  [desktop.userAgent, 'web'],
])('%s is taken for %s', (userAgent, name) => {
  expect(new SyncStatusManager(platform, { userAgent }).platform).toBe(name);
});

test.each([
  [{ pending: 0, held: 2 }, '0 pending · 2 held for review'],
  [{ pending: 3, held: 0 }, '3 pending upload'],
  [{ pending: 0, held: 0 }, 'No pending uploads. Downloaded records may still need checking.'],
  [{ pending: null, held: null }, 'Device queue unavailable'],
  [undefined, 'Device queue unavailable'],
])('a queue of %o reads "%s"', (facts, text) => {
  // For the undefined row the global itself is undefined, which must read the same as a queue with
  // null counts.
  vi.stubGlobal('ZarlenOpeningBooks', facts && { queueSnapshot: () => facts });
  expect(new SyncStatusManager(platform, desktop).getSyncStatusDisplay()).toBe(text);
});
