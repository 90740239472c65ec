/*
 * Restores a backup in two stages: the file is unsealed if need be and checked, then a dialog
 * collects a typed confirmation and starts the replacement. `restoreFromFile` hands a readable
 * blob to `review`, which rejects a file without a usable head or of another business before the
 * longer check begins. Nothing is replaced until the dialog is submitted, and the page reloads
 * after a restore that went through or whose outcome is uncertain.
 */
import type { Page } from '../../../components/page.ts';
import { openRecordDialog } from '../../../components/record-dialog.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import { html, safeHtml } from '../../../core.ts';
import { browserPlatform } from '../../../platform/browser-platform.ts';
import { withProgress } from '../../../services/imports/backup-progress.ts';
import {
  backupSummary,
  checkBackup,
  isBackupOf,
  RestoreUncertain,
  readHead,
  restoreBackup,
} from '../../../services/imports/restore-backup.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { isSealed, openSealed } from './sealed-file.ts';

/** People read what it says before the application begins anew. */
const RELOAD_AFTER_MS = 900;

/** Shows how far the server is, for as long as it is at work. */
export type Follow = <T>(work: Promise<T>) => Promise<T>;

/** Has the server check the backup in a file, and shows what it holds before the person lets it replace the books. */
export async function restoreFromFile(page: Page, file: File, businessName: string, follow: Follow): Promise<void> {
  try {
    // `openSealed` resolves to undefined when the person cancels the password dialog, so the
    // restore then ends quietly instead of as a failure.
    const backup = (await isSealed(file)) ? await openSealed(file, page) : file;
    if (backup !== undefined) await review(page, backup, businessName, follow);
  } catch (error) {
    // Covers unsealing and checking up to the opening of the dialog. `review` does not wait for
    // the dialog to be submitted, so what `save` throws later does not pass through here.
    throw new Error(say(['Restore failed: {reason}', { reason: reasonOf(error) }]), { cause: error });
  }
}

async function review(page: Page, backup: Blob, businessName: string, follow: Follow): Promise<void> {
  const head = await readHead(backup);
  if (!head) throw new Error('This file is no backup of Zarlen, or it is damaged.');
  if (!isBackupOf(head, globalThis.ZarlenTenantSession?.context()?.tenantId)) {
    throw new Error('Backup belongs to another business or has no business identity');
  }
  page.toast('Reading and verifying backup…', 'info');
  const platform = browserPlatform();
  const check = await follow(checkBackup(backup));
  // The check was awaited and the page may have been left meanwhile, so this stands before a
  // dialog is opened on it.
  page.assertActive();
  if (!check.valid) throw new Error(check.problems.join(' '));

  const dialog = page.dialog();
  // Shared by `save`, which sets it, and `changed`, which reads it to decide on the reload.
  let isReplaced = false;
  const form = openRecordDialog(dialog, {
    isNew: false,
    icon: 'restore',
    title: 'Restore this backup?',
    fields: html`<p>${inMarkup('ALL current data will be replaced by the backup contents.')}</p>
      <p class="muted">${inMarkup(backupSummary(check))}</p>
      ${safeHtml(check.warnings.length > 0 ? html`<p class="note warn" dir="auto">${check.warnings.join(' ')}</p>` : '')}
      <label class="f">${inMarkup('Type the business name to confirm')}<input name="business" required autocomplete="off" placeholder="${businessName}" dir="auto"></label>
      <label class="check"><input type="checkbox" name="reopen">${inMarkup('Reopen closed periods if required')}</label>
      <label class="f">${inMarkup('Reason if reopening a closed period')}<input name="reason" maxlength="500" dir="auto"></label>
      <p class="muted" role="status" data-progress></p>`,
    submit: 'Restore',
    working: 'Restoring…',
    ends: { leave: 'Cancel' },
    bodyOf(typed) {
      const order = {
        backup,
        reopen_closed_periods: typed.has('reopen'),
        reason: String(typed.get('reason') ?? '').trim(),
      };
      // Compared as typed, without trimming, so "Acme " does not confirm "Acme". The reason is
      // trimmed, so one of spaces alone counts as missing when closed periods are to be reopened.
      if (typed.get('business') !== businessName) throw new Error('Type this business name exactly to confirm');
      if (order.reopen_closed_periods && !order.reason) throw new Error('Give a reason for reopening closed periods');
      return order;
    },
    async save(order) {
      try {
        const restore = restoreBackup(platform, order, { isCurrent: dialog.active, assertAllSent });
        await withProgress(restore, platform.timers, (done) => tell(form.querySelector('[data-progress]'), done));
        isReplaced = true;
      } catch (error) {
        // An uncertain outcome counts as replaced, because the screen may then show books that are
        // gone. Any other failure leaves this false, and `changed` plans no reload. The error is
        // thrown on in both cases.
        isReplaced = error instanceof RestoreUncertain;
        throw error;
      }
    },
    saved: 'Backup restored — reloading…',
    changed() {
      if (isReplaced) platform.timers.after(RELOAD_AFTER_MS, () => location.reload());
    },
  });
}

/** The shell knows what of this device still waits. */
function assertAllSent(): void {
  // Without the shell there is no way to ask what still waits on the device, so the restore is
  // refused rather than carried on unchecked.
  const assert = globalThis.DodevaVhell?.assertAllSent;
  if (!assert) throw new Error('Unlock the books on this device first.');
  assert();
}
