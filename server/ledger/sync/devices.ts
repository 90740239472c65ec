import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { receiptNote, seriesOf } from '../../../public/shared/receipt-number.ts';
import { isBusy, refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { withoutWaiting } from '../../sqlite.ts';

/** A device uploads for the person who first did so from it. Another one uploads under an id of their own. */
export function claimUploader({ book, session }: Call, deviceId: string): void {
  book.run('INSERT INTO server_uploaders VALUES (?, ?) ON CONFLICT DO NOTHING', [deviceId, session.personId]);
  const owner = book.get('SELECT person_id FROM server_uploaders WHERE device_id = ?', [deviceId]);
  if (owner?.person_id === session.personId) return;
  refuse(403, 'DEVICE_OWNED_BY_ANOTHER_USER', 'This device uploads for somebody else.');
}

/** A till as it names itself: which one it was, 0 if none, and how often it has been told so. */
export interface KnownTill {
  readonly id: string;
  readonly number: number;
  readonly told: number;
}

/**
 * Which till of the business a device is: it numbers its receipts without a connection, in a series of its own. Undefined where the book
 * can't be written now, as on a full disk: there people must still get in.
 */
export function tillOf({ book }: Pick<Call, 'book'>, till: KnownTill): Omit<KnownTill, 'id'> | undefined {
  let row: SqlRow | undefined;
  try {
    withoutWaiting(book, () => {
      row = book.transaction(() => book.get(TELL_TILL, [till.id, till.number, till.told]) ?? addTill(book, till));
    });
  } catch (error) {
    if (!isBusy(error)) console.error('A till was not told its series:', error);
  }
  return row && { number: Number(row.number), told: Number(row.told) };
}

/**
 * Each answer counts on. Whoever names a count that is gone is a copy of the till, such as a phone that was set up from the backup of
 * another one. The last count but one is none yet: an answer may be lost, or what the browser wrote before a power cut.
 */
const TELL_TILL = `UPDATE server_tills SET told = MAX(told, ?3) + 1, told_before = ?3 WHERE number = (
    SELECT number FROM server_tills WHERE device_id = ?1 AND (told_before = ?3 OR (number = ?2 AND told <= ?3))
    ORDER BY number = ?2 DESC LIMIT 1)
  RETURNING number, told`;

/** How many further tills the lost days may have had, after the books were put back to an earlier one. */
const LOST_TILLS = 100;

/**
 * One that was a certain till stays it, unless another is that by now. Otherwise it gets the next series, of which nobody has a receipt:
 * earlier releases have numbered those of all tills in the first, and the books may have come from another server.
 */
function addTill(book: SqliteLike, { id, number: was, told }: KnownTill): SqlRow | undefined {
  const last = Number(book.get('SELECT MAX(number) AS last FROM server_tills')?.last ?? 0);
  const isFree = !book.get('SELECT 1 FROM server_tills WHERE number = ?', [was]);
  let number = was;
  if (was === 0 || was > last + LOST_TILLS || !isFree) {
    const given = new Set(book.all(GIVEN, [`${receiptNote('INV')}*-[0-9]*`]).map(({ series }) => series));
    number = last + 1;
    while (given.has(receiptNote(seriesOf('INV', number)))) number += 1;
  }
  const add =
    'INSERT INTO server_tills (number, device_id, told, told_before) VALUES (?, ?, ?, ?) RETURNING number, told';
  return book.get(add, [number, id, told + 1, told]);
}

const GIVEN = "SELECT DISTINCT substr(notes, 1, instr(notes, '-') - 1) AS series FROM sales WHERE notes GLOB ?";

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
