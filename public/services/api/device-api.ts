/*
 * Registers a device with the sync endpoints and reads back the sync status and the list of
 * devices. The public calls differ only in path, request and reader; they hand these to one
 * private helper that sends, turns a refusal into an error, reads the JSON, and logs and rethrows
 * whatever failed.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Network, Platform } from '../../platform/platform.ts';
import { publish } from '../../shared/publish.ts';
import { callFailure, callServer } from './sync-server-call.ts';

declare global {
  var deviceAPI: DeviceAPI | undefined;
}

const PLATFORMS = ['android', 'ios', 'web'] as const;

export type DevicePlatform = (typeof PLATFORMS)[number];

export interface DeviceDetails {
  model?: string | null;
  app_version?: string | null;
}

/** A device that the business has registered, as the settings page lists it. */
export interface RegisteredDevice {
  readonly device_id: string;
  readonly platform: string;
  readonly last_seen_at: string | null;
}

/** Tells the server of this device and asks it for the others, and for how the sync stands there. */
export class DeviceAPI {
  readonly basePath = '/sync';
  readonly #network: Network;

  constructor({ network }: Pick<Platform, 'network'>) {
    this.#network = network;
  }

  registerDevice(
    deviceId: string,
    platform: DevicePlatform = 'web',
    { model, app_version }: DeviceDetails = {},
  ): Promise<unknown> {
    return this.#ask('Failed to register device', '/device', () => {
      // Checked inside the callback, which the helper runs within its `try`: a wrong platform
      // rejects the promise and is logged like a failed call, and nothing is sent.
      if (!PLATFORMS.includes(platform)) throw new Error(`Invalid platform: ${platform}`);
      // `||` makes an empty string null too, so a model of '' goes out as null.
      const body = { device_id: deviceId, platform, model: model || null, app_version: app_version || null };
      return { method: 'POST', body: JSON.stringify(body) };
    });
  }

  getSyncStatus(): Promise<unknown> {
    return this.#ask('Failed to get sync status', '/status');
  }

  listDevices(): Promise<{ devices: RegisteredDevice[] }> {
    return this.#ask('Failed to list devices', '/devices', undefined, (answer) => {
      // Only the envelope is checked. The entries of `devices` are passed on as they came.
      if (isRecord(answer) && Array.isArray(answer.devices)) return answer as { devices: RegisteredDevice[] };
      throw new Error('Failed to list devices: incomplete response');
    });
  }

  /**
   * Without `read`, the parsed answer is merely cast to `Result`, so its shape is for the caller
   * to check.
   */
  async #ask<Result = unknown>(
    failed: string,
    path: string,
    request: () => RequestInit = () => ({}),
    read: (answer: unknown) => Result = (answer) => answer as Result,
  ): Promise<Result> {
    try {
      const answer = await callServer(this.#network, this.basePath + path, request());
      if (!answer.ok) throw await callFailure(failed, answer);
      return read(await answer.json());
    } catch (error) {
      console.error(`[DeviceAPI] ${failed}`, error);
      throw error;
    }
  }
}

export const installDeviceApi = (platform: Platform) => publish('deviceAPI', new DeviceAPI(platform));
