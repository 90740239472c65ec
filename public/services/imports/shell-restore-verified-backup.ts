/*
 * Sends the checked backup to be restored and shows the outcome in the review panel. Checks of the
 * sign-in, the upload queue, the typed name and the reason come first, and each ends the attempt
 * with a toast. After the wait, the panel is written to only while the write guard still holds.
 * The pending backup is kept in the shared daily state until a restore has succeeded, so a failed
 * one can be tried again.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import type { DailyState } from '../../shared/daily-state.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { SyncBuckets } from '../../shared/shell-queue.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { withProgress } from './backup-progress.ts';
import { RestoreUncertain, restoreBackup } from './restore-backup.ts';
import { isShellQueueEmpty, OUTCOME_MS } from './shell-start-fresh-on-server.ts';

interface RestoreNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly DAILY_STATE: Pick<DailyState, 'pendingVerifiedBackup'>;
  readonly S: Pick<ShellSettings, 'tenant'>;
  assertCanonicalRestoreQueueClear(): void;
  backupSession(): Readonly<TenantIdentity> | null;
  dailyWriteGuard(host: Element): () => boolean;
  esc(value: unknown): string;
  pendingCount(): number | null;
  syncBuckets(): SyncBuckets;
  toast(phrase: Phrase, ms?: number): void;
}

/** Puts the books of the checked backup in the place of the server's, once the person has confirmed it by name. */
export type RestoreVerifiedBackup = () => Promise<void>;

declare global {
  var DodevaVhellRestoreVerifiedBackup: ShellFunctionModule<RestoreNeeds, RestoreVerifiedBackup> | undefined;
}

const restoreModule = (platform: Pick<Platform, 'storage' | 'timers'>) =>
  shellFunctionModule(
    {
      $: true,
      DAILY_STATE: true,
      S: true,
      assertCanonicalRestoreQueueClear: true,
      backupSession: true,
      dailyWriteGuard: true,
      esc: true,
      pendingCount: true,
      syncBuckets: true,
      toast: true,
    },
    (needs: RestoreNeeds) =>
      async function restoreVerifiedBackup() {
        const { $, DAILY_STATE, S, toast } = needs;
        const context = needs.backupSession();
        const pending = DAILY_STATE.pendingVerifiedBackup;
        const host = $('#backupReview');
        // The generation is compared as well as the business, so a backup checked under an earlier
        // sign-in to the same business doesn't count. The check is used again after a restore with
        // an uncertain end.
        const isSameSignIn = () => pending?.generation === globalThis.ZarlenTenantSession?.generation();
        if (!context || !host || pending?.tenantId !== context.tenantId || !isSameSignIn()) {
          return toast('Verify the backup again for this business');
        }
        // Tells the person before anything starts. `assertAllSent` repeats the test, as new work
        // may be queued in the meantime.
        if (!isShellQueueEmpty(needs)) {
          return toast('Something on this device isn’t uploaded yet. Sync first, then bring the backup back');
        }
        // Compared without trimming, so a space at the end is enough to be refused.
        if ($<HTMLInputElement>('#backupConfirm')?.value !== S.tenant) {
          return toast('Type this business name exactly to confirm');
        }
        const reopen_closed_periods = $<HTMLInputElement>('#backupReopen')?.checked === true;
        const reason = $<HTMLInputElement>('#backupReason')?.value.trim() ?? '';
        if (reopen_closed_periods && !reason) return toast('Give a reason for reopening closed periods');

        // Disabled before the first wait, so that a second click can't start a second restore.
        // Only a failure enables it again.
        const button = $<HTMLButtonElement>('#backupReview [data-daily="backup-restore"]');
        if (button) button.disabled = true;
        // Taken before the wait, as it has to tell afterwards whether the panel is still the one
        // this restore began in.
        const isInPlace = needs.dailyWriteGuard(host);
        const progress = host.querySelector('[data-progress]');
        try {
          const order = { backup: pending.backup, reopen_closed_periods, reason };
          const restore = restoreBackup(platform, order, {
            isCurrent: isInPlace,
            // Throws where the checks above show a toast, because it is called from within the
            // restore and has to stop it.
            assertAllSent() {
              needs.assertCanonicalRestoreQueueClear();
              if (!isShellQueueEmpty(needs)) {
                throw new Error('Something on this device isn’t uploaded yet. Sync first, then bring the backup back.');
              }
            },
          });
          const answer = await withProgress(restore, platform.timers, (done) => isInPlace() && tell(progress, done));
          // The restore has ended by now, but the panel is no longer this one's to write to, so
          // the outcome isn't shown there.
          if (!isInPlace()) return;
          DAILY_STATE.pendingVerifiedBackup = null;
          // Must come before the toast, which takes its words from the panel.
          showOutcome(host, answer);
          // The screen that asks for the rebuild covers it.
          toast(host.textContent, OUTCOME_MS);
        } catch (error) {
          if (button) button.disabled = false;
          progress?.replaceChildren();
          // Here it isn't known whether the books were replaced, so no "Restore failed" is shown.
          // The toast doesn't need the panel and appears even when the person has left it, but
          // only under the same sign-in.
          if (error instanceof RestoreUncertain) {
            if (isSameSignIn()) toast(error.message, OUTCOME_MS);
            return;
          }
          if (!isInPlace()) return;
          // Repeated failures leave one note, with the latest reason.
          host.querySelector('[data-failure]')?.remove();
          const message = reasonOf(error, say('server unavailable'));
          // The reason may come from outside and is parsed as HTML below, so it has to be escaped.
          const text = `${inMarkup('Restore failed:').markup} <span dir="auto">${needs.esc(message)}</span>`;
          host.insertAdjacentHTML('afterbegin', `<div class="note warn" role="alert" data-failure>${text}</div>`);
        }
      },
  );

export const installRestoreVerifiedBackup = (platform: Pick<Platform, 'storage' | 'timers'>) =>
  publish('DodevaVhellRestoreVerifiedBackup', restoreModule(platform));

function showOutcome(host: HTMLElement, answer: unknown): void {
  // An answer that isn't a record still counts as completed and reads "Restore completed: ? rows."
  const { restored_rows, statistics_warning } = isRecord(answer) ? answer : {};
  tell(
    host,
    ['Restore completed: {rows} rows.', { rows: String(restored_rows ?? '?') }],
    'The books on this device are the old ones now. Rebuild this device, so that it gets the new ones.',
    ...(typeof statistics_warning === 'string' && statistics_warning ? [statistics_warning] : []),
  );
}
