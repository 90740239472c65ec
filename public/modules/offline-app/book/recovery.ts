import { busy } from '../../../core/busy-button.ts';
import { html } from '../../../core/markup.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { saveKeptRecords } from '../../../services/book/device-rebuild/kept-records-file.ts';
import type { KeptRecordEntry } from '../../../services/book/device-rebuild/quarantine.ts';
import { RebuildError } from '../../../services/book/device-rebuild/rebuild-error.ts';
import type { RebuildSummary } from '../../../services/book/device-rebuild.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { keptListMarkup } from './kept-list.ts';

/**
 * The screen that covers the shell while this device needs a rebuild, and the file of the kept records. The sync screen
 * shows and hides it.
 */
export interface RecoveryFunctions {
  /** Saves the records that a rebuild kept; `say` shows a message where the caller wants it. */
  downloadKeptRecords(say: (text: string) => void): Promise<void>;
  /** Shows the button for that file while there are such records. */
  keptRecordsUI(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends RecoveryFunctions {}
}

const GUARD = html`<section id="recoveryGuard" role="alertdialog" aria-modal="true" aria-labelledby="recoveryTitle" hidden>
  <h2 id="recoveryTitle">This device needs the new books</h2>
  <p>The books on the server were put back to an earlier day, or cleared. What this device shows is from before that.</p>
  <p>What was entered here is kept. Until this device has the new books, nothing is uploaded or downloaded.</p>
  <p id="recoveryStatus" role="status" aria-live="polite"></p>
  <button type="button" class="btn btn--primary" id="recoveryRebuild">Rebuild this device from the server</button>
  <button type="button" class="btn" id="recoveryKept">Download the kept records</button>
  <button type="button" class="btn" id="recoverySignOut">Sign out safely</button>
</section>`;

export function installRecovery(shell: Shell): RecoveryFunctions {
  const { $, platform } = shell;
  $('#dodevaVhell')?.insertAdjacentHTML('beforeend', GUARD);
  $('#keptStat')?.insertAdjacentHTML('afterend', '<div id="keptList" class="hint"></div>');
  const { onTap } = formControls({ ...shell, $: shell.$, $$: shell.$$, tap: () => shell.tap() });
  const writeTo = (selector: string) => (text: string) => {
    const line = $(selector);
    if (line) line.textContent = text;
  };

  async function rebuild(button: HTMLButtonElement): Promise<void> {
    const status = $('#recoveryStatus');
    const service = globalThis.ZarlenDeviceRebuild;
    if (!service) return tell(status, 'The rebuild module did not load. Reload the page and try again.');
    const done = busy(button);
    // What was said of the old books is over once they are rebuilt.
    shell.withdraw('');
    try {
      const outcome = told(await service.run(writeTo('#recoveryStatus')));
      tell(status, ...outcome);
      // The recovery screen has closed by now, so the person is told on the page, too.
      tell($('#keptStat'), ...outcome);
      shell.notice(outcome.map(say).join(' '));
      keptRecordsUI();
      showKept(await service.keptRecords().catch(() => []));
      // What failed before belongs to the old books, and only a download that succeeds says so.
      void shell.callIfThere('pullNow');
    } catch (error) {
      tell(status, ...reasonsOf(error), 'Nothing was uploaded; you can try again.');
    } finally {
      done();
    }
  }

  async function downloadKeptRecords(write: (text: string) => void): Promise<void> {
    const service = globalThis.ZarlenDeviceRebuild;
    if (!service) return;
    try {
      const records = await service.keptRecords();
      if (records.length > 0) {
        showKept(records);
        await saveKeptRecords(records, platform);
      } else write(say('Nothing has been kept on this device yet; the rebuild keeps a copy first.'));
    } catch (error) {
      write(`${say('Could not read the kept records:')} ${reasonOf(error, 'unknown error')}`);
    }
  }

  function showKept(records: readonly KeptRecordEntry[]): void {
    const list = $('#keptList');
    if (!list) return;
    try {
      list.innerHTML = keptListMarkup(records);
    } catch (error) {
      // The old books may have been damaged. Their file is there all the same, and the rebuild has succeeded.
      list.replaceChildren();
      console.warn('[recovery] the kept records cannot be listed:', error);
    }
  }

  /** What was kept for the life of an earlier page is no longer there. */
  async function lookAgain(): Promise<void> {
    keptRecordsUI();
    if ($('#keptDl.hide')) return;
    await globalThis.ZarlenDeviceRebuild?.keptRecords().catch(() => {});
    keptRecordsUI();
  }

  function keptRecordsUI(): void {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const index = tenantId && platform.storage.local.readJson(businessKey(businessKeys.quarantineIndex, tenantId));
    $('#keptDl')?.classList.toggle('hide', !Array.isArray(index) || index.length === 0);
  }

  onTap('#recoveryRebuild', rebuild);
  onTap('#recoveryKept', () => downloadKeptRecords(writeTo('#recoveryStatus')));
  onTap('#recoverySignOut', () => $('#signOut')?.click());
  onTap('#keptDl', () => downloadKeptRecords(writeTo('#keptStat')));
  // Another rebuild is due: the message speaks of the one before.
  listen(platform.page, 'zarlen:sync-epoch-changed', () => $('#recoveryStatus')?.replaceChildren());
  listen(platform.page, 'zarlen:sync-epoch-restored', keptRecordsUI);
  listen(platform.page, 'zarlen:book-ready', () => void lookAgain());
  onRelease(platform.page, 'identity', () => showKept([]));
  return { downloadKeptRecords, keptRecordsUI };
}

const NUMBERS_SHOWN = 5;

function told({ accounts, kept, missing }: RebuildSummary): Phrase[] {
  const numbers = missing.slice(0, NUMBERS_SHOWN).join(', ') + (missing.length > NUMBERS_SHOWN ? ' …' : '');
  const gone: Phrase = [
    '{count} document(s) that had been uploaded are no longer in the server books: {numbers}. They are among the kept records.',
    { count: missing.length, numbers },
  ];
  return [
    ['Rebuilt and verified: {accounts} account balances agree with the server.', { accounts }],
    ['{count} record(s) that never uploaded are kept for download.', { count: kept.records }],
    ...(missing.length > 0 ? [gone] : []),
    'Sync has resumed.',
  ];
}

function reasonsOf(error: unknown): Phrase[] {
  const [first] = error instanceof RebuildError ? error.mismatches : [];
  const difference = first && 'account' in first && first.account;
  return [
    gotNoAnswer(error) ? 'The server could not be reached.' : reasonOf(error, 'The rebuild stopped.'),
    ...(difference ? [['First difference: account {account}.', { account: difference }] satisfies Phrase] : []),
  ];
}
