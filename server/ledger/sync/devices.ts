import { receiptNote } from '../../../public/shared/receipt-number.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';

/** A device uploads for the person who first did so from it. Another one uploads under an id of their own. */
export function claimUploader({ book, session }: Call, deviceId: string): void {
  book.run('INSERT INTO server_uploaders VALUES (?, ?) ON CONFLICT DO NOTHING', [deviceId, session.personId]);
  const owner = book.get('SELECT person_id FROM server_uploaders WHERE device_id = ?', [deviceId]);
  if (owner?.person_id === session.personId) return;
  refuse(403, 'DEVICE_OWNED_BY_ANOTHER_USER', 'This device uploads for somebody else.');
}

/**
 * Which till of the business a device is: it numbers its receipts without a connection, in a series of its own. One that `was` a
 * certain till stays it, unless another has become that since the books were put back to an earlier day. The first series is for
 * the till that has begun it, where a release has counted without this. Undefined on a full disk: there people must still get in.
 */
export function tillOf({ book }: Pick<Call, 'book'>, device: string, was: number): number | undefined {
  const find = () => Number(book.get('SELECT number FROM server_tills WHERE device_id = ?', [device])?.number);
  const known = find();
  if (known) return known;
  try {
    book.run(ADD_TILL, [device, was, `${receiptNote('INV-')}[0-9]*`]);
    return find();
  } catch (error) {
    console.error('A new till got no series for its receipts:', error);
    return undefined;
  }
}

const ADD_TILL = `INSERT INTO server_tills (device_id, number)
  SELECT ?1, CASE WHEN ?2 > 0 AND NOT EXISTS (SELECT 1 FROM server_tills WHERE number = ?2) THEN ?2
    ELSE 1 + COALESCE(MAX(number), EXISTS (SELECT 1 FROM sales WHERE notes GLOB ?3)) END
  FROM server_tills WHERE true ON CONFLICT (device_id) DO NOTHING`;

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
