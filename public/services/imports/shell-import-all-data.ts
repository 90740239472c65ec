/*
 * Takes a chosen file through a short local look, a check by the server and a review card, all
 * shown in one host element. A file that is no backup, or is of another business, is turned away
 * before its whole content is sent. Nothing is restored here: a backup that passes is left in
 * `DAILY_STATE.pendingVerifiedBackup`, and the card offers the button for the next step. Each wait
 * is followed by a test that the host may still be written to.
 */
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import type { DailyState } from '../../shared/daily-state.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { withProgress } from './backup-progress.ts';
import { type BackupCheck, backupSummary, checkBackup, isBackupOf, readHead } from './restore-backup.ts';

interface ImportNeeds {
  $(selector: string): HTMLElement | null;
  readonly DAILY_STATE: Pick<DailyState, 'pendingVerifiedBackup'>;
  readonly S: Pick<ShellSettings, 'tenant'>;
  attr(value: unknown): string;
  backupSession(): Readonly<TenantIdentity> | null;
  dailyButton(label: string, action: string): TrustedMarkup;
  dailyWriteGuard(host: Element): () => boolean;
  esc(value: unknown): string;
}

/** Lets the server check the backup in a file, and shows what it holds before anything is restored. */
export type ImportAllData = (file: File) => Promise<void>;

declare global {
  var DodevaVhellImportAllData: ShellFunctionModule<ImportNeeds, ImportAllData> | undefined;
}

const A_LIST = 'This is a list, not a backup. Import it in Settings, under "Import filled sheets".';
/** Said of a list in place of a backup: accountants import their lists on the same page. */
const A_LIST_HERE = 'This is a list, not a backup. Import it below, under "Import filled sheets".';

const importModule = (platform: Pick<Platform, 'timers'>) =>
  shellFunctionModule(
    {
      $: true,
      DAILY_STATE: true,
      S: true,
      attr: true,
      backupSession: true,
      dailyButton: true,
      dailyWriteGuard: true,
      esc: true,
    },
    (needs: ImportNeeds) =>
      async function importAllData(file: File) {
        const { $, DAILY_STATE, backupSession, dailyWriteGuard } = needs;
        const context = backupSession();
        const host = $('#backupReview');
        if (!context || !host) return;
        // Cleared before the first wait, so a file that fails any later step can't leave an
        // earlier backup standing as the verified one.
        DAILY_STATE.pendingVerifiedBackup = null;
        tell(host, 'Reading and verifying backup…');
        const isInPlace = dailyWriteGuard(host);
        // Two failures are kept apart: `null` means that reading threw, `undefined` that the
        // content doesn't begin and end like a JSON object.
        const head = await readHead(file).catch(() => null);
        if (!isInPlace()) return;

        if (head === null) return tell(host, 'Could not read that file');
        if (head === undefined) {
          // Only the file's name decides whether it is called a list, in either case of letters:
          // "Items.CSV" gets the hint, "items.xlsx" the general message.
          const aList = $('#p-sync #csvFile') ? A_LIST_HERE : A_LIST;
          return tell(host, /\.csv$/i.test(file.name) ? aList : 'This is not a readable JSON backup');
        }
        const { tenantId } = context;
        // Also refuses a head in which no business was found, since `undefined` never equals the
        // tenant's id.
        if (!isBackupOf(head, tenantId)) {
          return tell(host, 'Backup belongs to another business or has no business identity');
        }
        try {
          // Progress may be reported after the person has moved on, so the callback asks the guard
          // each time too.
          const answer = await withProgress(
            checkBackup(file),
            platform.timers,
            (done) => isInPlace() && tell(host, done),
          );
          if (!isInPlace()) return;
          if (!answer.valid) return showRefusal(host, answer.problems);
          // The session's generation is stored beside the backup and the tenant, which ties the
          // check to the session in which it was made; without a session object it is 0.
          const generation = globalThis.ZarlenTenantSession?.generation() ?? 0;
          DAILY_STATE.pendingVerifiedBackup = { backup: file, tenantId, generation };
          host.innerHTML = reviewCard(needs, answer);
          // The summary's paragraph exists only once the card is in the host, so this must follow
          // the assignment of `innerHTML`.
          tell(host.querySelector('[data-summary]'), backupSummary(answer));
        } catch (error) {
          // A late failure is dropped as well, or it would overwrite what the host shows by then.
          if (!isInPlace()) return;
          host.textContent = `${say('Verification failed:')} ${reasonOf(error, say('server unavailable'))}`;
        }
      },
  );

export const installImportAllData = (platform: Pick<Platform, 'timers'>) =>
  publish('DodevaVhellImportAllData', importModule(platform));

function showRefusal(host: HTMLElement, problems: readonly unknown[]): void {
  const box = document.createElement('div');
  box.className = 'note warn';
  // The problems come from the server's answer and are set as text, so markup in them is shown and
  // not interpreted.
  box.textContent = `${say('Backup cannot be restored:')} ${problems.join('; ')}`;
  host.replaceChildren(box);
}

/**
 * Builds the card as a string, so the business name and the warnings pass through `esc` or `attr`
 * first. The summary and progress paragraphs start empty and are found by their data attributes.
 */
function reviewCard({ S, attr, dailyButton, esc }: ImportNeeds, { warnings }: BackupCheck): string {
  // `more` goes into the tag as it stands: whoever calls this must escape any value in it, as the
  // placeholder below does.
  const field = (id: string, label: string, more: string) =>
    `<div class="fld"><label for="${id}">${inMarkup(label).markup}</label><input id="${id}" ${more}></div>`;
  return `<div class="card">
    <b>${inMarkup('Verified backup for').markup} <span data-no-i18n>${esc(S.tenant)}</span></b>
    <p class="hint" data-summary></p>
    ${warnings.length > 0 ? `<div class="note warn" dir="auto">${esc(warnings.join('; '))}</div>` : ''}
    <p>${inMarkup('Restoring replaces this business’s current records. Export the current book first.').markup}</p>
    ${field('backupConfirm', 'Type the business name to confirm', `autocomplete="off" placeholder="${attr(S.tenant)}"`)}
    <label class="check"><input type="checkbox" id="backupReopen">${inMarkup('Reopen closed periods if required').markup}</label>
    ${field('backupReason', 'Reason if reopening a closed period', 'maxlength="500"')}
    <p class="hint" role="status" data-progress></p>
    <div class="answers">${dailyButton('Restore verified backup', 'backup-restore').markup}${dailyButton('Cancel', 'backup-cancel').markup}</div>
  </div>`;
}
