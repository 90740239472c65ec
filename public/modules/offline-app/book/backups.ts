/*
 * Exports a backup of the business to a file, and lists or requests the backups that the server
 * stores, telling progress and outcome on a status line. Each action starts with `begin`, which
 * ties it to the business at hand, and asks `isCurrent` after its waits, so that a late answer
 * can't overwrite a line that now belongs to something else. Creating a stored backup ends in a
 * fresh check of the list, and `hasFailed` carries the result of the last check over to the next
 * remote change.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import { fmt } from '../../../core/fmt.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { withProgress } from '../../../services/imports/backup-progress.ts';
import { DAILY_FAILED, fetchBackup, missedDaysIn } from '../../../services/imports/restore-backup.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { workingOnline } from './restore.ts';

/** Backups that the server makes: one to keep as a file, and those that it stores itself. */
export interface BackupFunctions {
  exportAllData(): Promise<void>;
  refreshBackupStatus(): Promise<void>;
}

/**
 * Extends the shell's type only; the functions themselves are what `installBackups` returns.
 */
declare module '../context.ts' {
  interface ShellFunctions extends BackupFunctions {}
}

export function installBackups(shell: Shell): BackupFunctions {
  const { $ } = shell;
  const { page, timers } = shell.platform;
  const { onTap } = formControls(shell);
  const button = $<HTMLButtonElement>('#backupCreate');

  /** Who works with backups now, and the line that tells about them. Null without a connection; the person is told. */
  function begin(line: string, context = shell.backupSession()) {
    const status = $(line);
    if (!context || !status) return null;
    // The guard is made before anything is awaited, so it stands for the moment at which the work
    // began.
    return { tenantId: context.tenantId, status, isCurrent: shell.dailyWriteGuard(status) };
  }

  const failed = (what: string, error: unknown): Phrase => [
    what,
    { reason: reasonOf(error, say('server unavailable')) },
  ];

  async function exportAllData(): Promise<void> {
    const work = begin('#lastSnap');
    if (!work) return;
    const { tenantId, status, isCurrent } = work;
    tell(status, 'Making the backup…');
    try {
      // Progress that arrives after the work has lost its line is dropped here.
      const showProgress = (done: Phrase) => isCurrent() && tell(status, done);
      // A backup that comes without a row count shows a dash in the final message.
      const { file, rows = '—' } = await withProgress(fetchBackup('/backup', tenantId), timers, showProgress);
      if (!isCurrent()) return;
      const name = `dodevav-verified-${shell.stamp()}.json`;
      const isSaved = await shell.saveFile(name, file, 'application/json');
      if (!isCurrent()) return;
      const when = momentText(new Date(shell.platform.clock.now()).toISOString());
      // `saveFile` can end without a saved file and without an error, so that case has its own
      // message beside the catch.
      tell(
        status,
        isSaved
          ? ['Export prepared {when} · {rows} rows. Keep the downloaded file safe.', { when, rows }]
          : 'The backup was not saved. Export it again.',
      );
    } catch (error) {
      if (isCurrent()) tell(status, failed('Export failed: {reason}', error));
    }
  }

  /** The server goes on trying, and the line stays until it has one. */
  let hasFailed = false;
  // Quiet, so that the line doesn't jump back to "Checking…" with each remote change.
  listen(page, 'zarlen:remote-change', () => {
    if (hasFailed && shell.shownPage() === 'sync') void checkBackups(workingOnline(shell), true);
  });

  async function checkBackups(context: ReturnType<typeof workingOnline>, isQuiet = false): Promise<void> {
    // No connection must arrive here as null: undefined would make `begin` take its default and
    // ask `backupSession` after all.
    const work = begin('#cloudBackupStatus', context);
    if (!work) return tell($('#cloudBackupStatus'), 'Connect and sign in to check backups');
    const { status, isCurrent } = work;
    if (!isQuiet) tell(status, 'Checking stored backups…');
    try {
      const answer = await globalThis.ZarlenUploader?.get('/cloud-backups');
      if (!isCurrent()) return;
      // Without an uploader the answer is undefined, which ends as an incomplete list and not as
      // "no backup stored".
      const backups = isRecord(answer) ? answer.backups : undefined;
      if (!Array.isArray(backups)) throw new Error(say('Backup list is incomplete'));
      // The newest comes first.
      const latest = backups.filter(isRecord).find(({ expired }) => !expired);
      const last: Phrase = latest
        ? [
            'Latest cloud backup: {when} · {rows} rows',
            { when: momentText(String(latest.created_at)), rows: rowsOf(latest) },
          ]
        : 'No current cloud backup is stored';
      // One missed day is enough. The warning then stands before the latest backup, and remote
      // changes cause new checks until an answer reports none.
      hasFailed = missedDaysIn(answer) > 0;
      tell(status, ...(hasFailed ? [DAILY_FAILED] : []), last);
      // Reached only when a proper list has come; a failed check leaves the button as it was.
      if (button) button.disabled = false;
    } catch (error) {
      if (isCurrent()) tell(status, failed('Could not check backups: {reason}', error));
    }
  }

  /** Opening the page asks for it too: there the line says enough. */
  const refreshBackupStatus = () => checkBackups(workingOnline(shell));

  async function createCloudBackup(): Promise<void> {
    const work = begin('#cloudBackupStatus');
    if (!work) return;
    const { status, isCurrent } = work;
    if (button) button.disabled = true;
    tell(status, 'Saving cloud backup…');
    try {
      // `Promise.resolve` gives `withProgress` a promise even when there is no uploader; the
      // undefined answer then fails the `id` check below.
      const kept = Promise.resolve(globalThis.ZarlenUploader?.post('/cloud-backups', {}));
      const answer = await withProgress(kept, timers, (done) => isCurrent() && tell(status, done));
      if (!isCurrent()) return;
      if (!isRecord(answer) || !answer.id)
        throw new Error(say('It isn’t known whether the backup was saved. Check the backups'));
      // Replaces the progress text with what the server now lists. An error in that read is told
      // by `checkBackups` itself, so it isn't reported as a failed backup.
      await refreshBackupStatus();
    } catch (error) {
      if (isCurrent()) tell(status, failed('Backup failed: {reason}', error));
    } finally {
      // Also when the work is no longer current, or the button would stay disabled.
      if (button) button.disabled = false;
    }
  }

  onTap('#expAll', exportAllData);
  // A tap goes by `backupSession`, which tells the person when there is no connection;
  // `refreshBackupStatus` goes by `workingOnline` and leaves that to the line.
  $('#backupRefresh')?.addEventListener('click', () => checkBackups(shell.backupSession()));
  button?.addEventListener('click', createCloudBackup);
  return { exportAllData, refreshBackupStatus };
}

const momentText = (moment: string) => fmt.moment(moment);

/**
 * A count of 0 is shown as 0; only a missing value or one of another type becomes a dash.
 */
const rowsOf = ({ row_count: rows }: Readonly<Record<string, unknown>>) =>
  typeof rows === 'number' || typeof rows === 'string' ? rows : '—';
