import { say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { openingOr } from '../../shared/device-book.ts';
import { publish } from '../../shared/publish.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { DeviceAPI, type DeviceDetails, type DevicePlatform } from '../api/device-api.ts';

declare global {
  var syncStatusManager: SyncStatusManager | undefined;
  /** The version that a build may name in place of the usual one. */
  var APP_VERSION: string | undefined;
}

/** What a browser tells of itself. Only some know the model. */
export interface BrowserDescription {
  readonly userAgent: string;
  readonly userAgentData?: { readonly model?: string };
}

const USUAL_VERSION = '6.0.0';
const MOBILE = /mobile|android|iphone|ipad|ipod|webos|blackberry|windows phone/;

/**
 * Who this device is among the registered ones, and what waits on it. Its id is for that list alone: uploads and the
 * device book have ids of their own.
 */
export class SyncStatusManager {
  readonly deviceId: string;
  readonly platform: DevicePlatform;
  /** The server's last answer, and when it arrived, in milliseconds since 1970. */
  syncStatus: unknown = null;
  lastSync: number | null = null;
  readonly #platform: Platform;
  readonly #browser: BrowserDescription;
  readonly #api: DeviceAPI;

  constructor(platform: Platform, browser: BrowserDescription = navigator, api = new DeviceAPI(platform)) {
    this.#platform = platform;
    this.#browser = browser;
    this.#api = api;
    this.deviceId = this.getOrCreateDeviceId();
    this.platform = this.getPlatform();
  }

  getOrCreateDeviceId(): string {
    const { clock, random, storage } = this.#platform;
    const known = this.deviceId || storage.local.read(localKeys.registeredDevice);
    if (known) return known;
    const id = `device-${clock.now()}-${random.fraction().toString(36).slice(2, 9)}`;
    storage.local.write(localKeys.registeredDevice, id);
    return id;
  }

  getDeviceId(): string {
    return this.deviceId;
  }

  getPlatform(): DevicePlatform {
    const agent = this.#browser.userAgent.toLowerCase();
    if (!MOBILE.test(agent)) return 'web';
    return agent.includes('android') ? 'android' : 'ios';
  }

  getAppVersion(): string {
    return globalThis.APP_VERSION || USUAL_VERSION;
  }

  getDeviceModel(): string {
    return this.#browser.userAgentData?.model || this.#browser.userAgent;
  }

  async registerDevice(options: DeviceDetails = {}): Promise<unknown> {
    const answer = await this.#api.registerDevice(this.deviceId, this.platform, {
      app_version: options.app_version || this.getAppVersion(),
      model: options.model || this.getDeviceModel(),
    });
    this.#platform.storage.local.write(localKeys.deviceRegistered, 'true');
    return answer;
  }

  isDeviceRegistered(): boolean {
    return this.#platform.storage.local.read(localKeys.deviceRegistered) === 'true';
  }

  async getSyncStatus(): Promise<unknown> {
    this.syncStatus = await this.#api.getSyncStatus();
    this.lastSync = this.#platform.clock.now();
    return this.syncStatus;
  }

  listDevices() {
    return this.#api.listDevices();
  }

  /** What waits on this device, in a few words. */
  getSyncStatusDisplay(): string {
    const { pending, held } = globalThis.ZarlenOpeningBooks?.queueSnapshot() ?? {};
    if (typeof pending !== 'number' || typeof held !== 'number') return say(openingOr('Device queue unavailable'));
    if (held > 0) return say(['{count} pending · {held} held for review', { count: pending, held }]);
    if (pending > 0) return say(['{count} pending upload', { count: pending }]);
    return say('No pending uploads. Downloaded records may still need checking.');
  }
}

export const installSyncStatusManager = (platform: Platform) =>
  publish('syncStatusManager', new SyncStatusManager(platform), { freeze: false });
