import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { type Phrase, say, sayFilled } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { untilServerIsDone } from './backup-progress.ts';
import { isServerRefusal, oldBooksBlocker, openBookForReplacement } from './shell-start-fresh-on-server.ts';

/** What both screens that restore a backup have in common: the server's check of it, and the restore itself. */

/** What the server found in a backup. */
export interface BackupCheck {
  readonly valid: boolean;
  readonly problems: readonly unknown[];
  readonly warnings: readonly unknown[];
  readonly summary: Readonly<Record<string, unknown>>;
}

/** What a backup says of itself. */
export interface BackupHead {
  readonly tenantId: string | undefined;
  readonly rows: string | undefined;
  /** Whether the backup has its checksum, which comes last. */
  readonly isWhole: boolean;
}

/** On how many days the server's daily backup has failed since the last one that it keeps, by its list of them. */
export const missedDaysIn = (answer: unknown): number => Number(isRecord(answer) && answer.missed_days) || 0;

export const DAILY_FAILED =
  'The last daily backup failed. The server tries again every 15 minutes. If this message stays, whoever runs the server should look at its disk.';

/** How many bytes of a backup say what it is. */
const HEAD = 64 * 1024;

/** Nothing of a file that is no JSON. It isn't read whole: the books of years are longer than a text can be. */
export async function readHead(file: Blob): Promise<BackupHead | undefined> {
  const [head, end] = await Promise.all([file.slice(0, HEAD).text(), file.slice(-HEAD).text()]);
  if (!/^\s*\{/.test(head) || !/\}\s*$/.test(end)) return undefined;
  return {
    tenantId: /"tenant_id"\s*:\s*"([^"]*)"/.exec(head)?.[1],
    rows: /"row_count"\s*:\s*(\d+)/.exec(head)?.[1],
    isWhole: /"checksum"\s*:\s*"[^"]+"\s*\}\s*$/.test(end),
  };
}

/** Says whether a file is of this business, which the server would refuse only after all of it was sent. */
export const isBackupOf = (head: BackupHead, tenantId: string | undefined): boolean =>
  tenantId !== undefined && head.tenantId === tenantId;

/** Has the server make a backup of this business, and gives it as a file that is worth keeping. */
export async function fetchBackup(path: string, tenantId?: string): Promise<{ file: Blob; rows: string | undefined }> {
  const file = await globalThis.ZarlenUploader?.get(path, { asFile: true });
  const head = file instanceof Blob ? await readHead(file) : undefined;
  if (file instanceof Blob && head?.isWhole && isBackupOf(head, tenantId)) {
    return { file, rows: head.rows };
  }
  throw new Error(say('The server’s backup was incomplete. Try again.'));
}

/** Has the server check whether the books of a backup could take the place of those of now. Changes nothing. */
export async function checkBackup(backup: Blob): Promise<BackupCheck> {
  const answer = await globalThis.ZarlenUploader?.post('/backup/verify', backup);
  const { valid, problems, warnings, summary } = isRecord(answer) ? answer : {};
  if (!Array.isArray(problems) || !Array.isArray(warnings)) throw new Error(say('Verification result is incomplete'));
  return {
    valid: valid === true,
    problems: problems.map((one) => sayFilled(String(one))),
    warnings,
    summary: isRecord(summary) ? summary : {},
  };
}

/** How much there is in a backup, and of when. */
export function backupSummary({ summary: { rows, tables, created_at } }: BackupCheck): Phrase {
  const known = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? value : say('unknown'));
  const date = typeof created_at === 'string' ? fmt.moment(created_at) : say('date unavailable');
  return ['{rows} rows · {tables} tables · {date}', { rows: known(rows), tables: known(tables), date }];
}

/** A restore as the person has confirmed it. */
export interface RestoreOrder {
  readonly backup: Blob;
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

/** The generation of the books that a restore without an answer set out to replace, by its backup. */
const unanswered = new WeakMap<Blob, number>();

/**
 * Puts the books of a checked backup in the place of the server's. The book of this device is of no use then, and waits for
 * a rebuild; also where nobody knows, which fails as `RestoreUncertain`. Any other failure has changed nothing.
 */
export async function restoreBackup(
  platform: Pick<Platform, 'storage' | 'timers'>,
  { backup, ...order }: RestoreOrder,
  { isCurrent, assertAllSent }: RestoreScreen,
): Promise<unknown> {
  const uploader = globalThis.ZarlenUploader;
  if (!uploader) throw new Error('This page did not start completely. Reload it.');
  const owner = businessOwner();
  const holdsBook = !isHostedAccess();
  const blockOldBooks = holdsBook ? oldBooksBlocker(platform) : () => {};
  const epoch = await uploader.serverEpoch();
  // It did get through. Once more, it would take away what others have recorded since.
  if (epoch !== (unanswered.get(backup) ?? epoch)) return {};
  if (holdsBook) {
    await openBookForReplacement(isCurrent, 'Something has changed meanwhile. Nothing was brought back; try again.');
    assertAllSent();
  }
  try {
    const confirmed = JSON.stringify({ ...order, confirm: true }).slice(1);
    const answer = await uploader.post('/backup/restore', new Blob(['{"backup":', backup, ',', confirmed]));
    // The server's books are others now, whatever the page shows meanwhile.
    blockOldBooks();
    return answer;
  } catch (cause) {
    if (isServerRefusal(cause)) throw cause;
    blockOldBooks();
    await untilServerIsDone(platform.timers);
    // Each restore begins a new generation of the books.
    const now = await uploader.serverEpoch().catch(() => epoch);
    if (owner.holds() && now !== epoch) return {};
    unanswered.set(backup, epoch);
    throw new RestoreUncertain(say(holdsBook ? UNCERTAIN : UNCERTAIN_FOR_STAFF), { cause });
  }
}
