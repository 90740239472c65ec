import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';

/** A device uploads for the person who first did so from it. Another one uploads under an id of their own. */
export function claimUploader({ book, session }: Call, deviceId: string): void {
  book.run('INSERT INTO server_uploaders VALUES (?, ?) ON CONFLICT DO NOTHING', [deviceId, session.personId]);
  const owner = book.get('SELECT person_id FROM server_uploaders WHERE device_id = ?', [deviceId]);
  if (owner?.person_id === session.personId) return;
  refuse(403, 'DEVICE_OWNED_BY_ANOTHER_USER', 'This device uploads for somebody else.');
}

export interface DeviceDetails {
  readonly device_id: string;
  readonly platform: string;
  readonly model?: string | undefined;
  readonly app_version?: string | undefined;
}

export function registerDevice({ book, session, now }: Call, device: DeviceDetails): void {
  book.run(
    `INSERT INTO server_devices (device_id, person_id, platform, model, app_version, last_seen_at)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET platform = excluded.platform, model = excluded.model,
       app_version = excluded.app_version, last_seen_at = excluded.last_seen_at`,
    [
      device.device_id,
      session.personId,
      device.platform,
      device.model ?? null,
      device.app_version ?? null,
      now.toISOString(),
    ],
  );
}

/** The devices that this person registered, the latest first. */
export const listDevices = ({ book, session }: Call) =>
  book.all(
    `SELECT device_id, platform, model, app_version, last_seen_at FROM server_devices
     WHERE person_id = ? ORDER BY last_seen_at DESC`,
    [session.personId],
  );
