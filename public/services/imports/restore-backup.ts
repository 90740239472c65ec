import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { isServerRefusal, oldBooksBlocker, openBookForReplacement } from './shell-start-fresh-on-server.ts';

/** What both screens that restore a backup have in common: the server's check of it, and the restore itself. */

/** What the server found in a backup. */
export interface BackupCheck {
  readonly valid: boolean;
  readonly problems: readonly unknown[];
  readonly warnings: readonly unknown[];
  readonly summary: Readonly<Record<string, unknown>>;
}

/** Says whether a file is of this business, which the server would refuse only after all of it was sent. */
export const isBackupOf = (backup: unknown, tenantId: string | undefined): backup is object =>
  isRecord(backup) && tenantId !== undefined && backup.tenant_id === tenantId;

/** Says whether an answer of the server is worth keeping as a backup. */
export const isWholeBackupOf = (backup: unknown, tenantId: string | undefined): backup is Record<string, unknown> =>
  isRecord(backup) && isBackupOf(backup, tenantId) && Boolean(backup.checksum && backup.data);

/** Has the server check whether the books of a backup could take the place of those of now. Changes nothing. */
export async function checkBackup(backup: object): Promise<BackupCheck> {
  const answer = await globalThis.ZarlenUploader?.post('/backup/verify', backup);
  const { valid, problems, warnings, summary } = isRecord(answer) ? answer : {};
  if (!Array.isArray(problems) || !Array.isArray(warnings)) throw new Error(say('Verification result is incomplete'));
  return { valid: valid === true, problems, warnings, summary: isRecord(summary) ? summary : {} };
}

/** How much there is in a backup, and of when. */
export function backupSummary({ summary: { rows, tables, created_at } }: BackupCheck): Phrase {
  const known = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? value : say('unknown'));
  const date = typeof created_at === 'string' ? fmt.moment(created_at) : say('date unavailable');
  return ['{rows} rows · {tables} tables · {date}', { rows: known(rows), tables: known(tables), date }];
}

/** A restore as the person has confirmed it. */
export interface RestoreOrder {
  readonly backup: object;
  readonly reopen_closed_periods: boolean;
  readonly reason: string;
}

/** Where a restore was confirmed. */
export interface RestoreScreen {
  /** The person still looks at what they have confirmed. */
  isCurrent(): boolean;
  /** Fails while something of this device hasn't reached the server: the restore would leave it nowhere to go. */
  assertAllSent(): void;
}

/** No answer came: the server may have the books of the backup by now. */
export class RestoreUncertain extends Error {}

const UNCERTAIN =
  'It isn’t known whether the backup was brought back. Open the pages again and compare the figures before you go on.';
const UNCERTAIN_FOR_STAFF =
  'No answer came, so the backup may have been restored or not. Open the pages again and compare the figures before anybody records anything.';

/** By backup: the generation of the books that a restore without an answer set out to replace. */
const unanswered = new WeakMap<object, number>();

/**
 * Puts the books of a checked backup in the place of the server's. The book of this device is of no use then, and waits for
 * a rebuild; also where nobody knows, which fails as `RestoreUncertain`. Any other failure has changed nothing.
 */
export async function restoreBackup(
  platform: Pick<Platform, 'storage'>,
  order: RestoreOrder,
  { isCurrent, assertAllSent }: RestoreScreen,
): Promise<unknown> {
  const uploader = globalThis.ZarlenUploader;
  if (!uploader) throw new Error('This page did not start completely. Reload it.');
  const owner = businessOwner();
  const holdsBook = !isHostedAccess();
  const blockOldBooks = holdsBook ? oldBooksBlocker(platform) : () => {};
  const epoch = await uploader.serverEpoch();
  // It did get through. Once more, it would take away what others have recorded since.
  if (epoch !== (unanswered.get(order.backup) ?? epoch)) return {};
  if (holdsBook) {
    await openBookForReplacement(isCurrent, 'Something has changed meanwhile. Nothing was brought back; try again.');
    assertAllSent();
  }
  try {
    const answer = await uploader.post('/backup/restore', { ...order, confirm: true });
    // The server's books are others now, whatever the page shows meanwhile.
    blockOldBooks();
    return answer;
  } catch (cause) {
    if (isServerRefusal(cause)) throw cause;
    blockOldBooks();
    // Each restore begins a new generation of the books.
    const now = await uploader.serverEpoch().catch(() => epoch);
    if (owner.holds() && now !== epoch) return {};
    unanswered.set(order.backup, epoch);
    throw new RestoreUncertain(say(holdsBook ? UNCERTAIN : UNCERTAIN_FOR_STAFF), { cause });
  }
}
