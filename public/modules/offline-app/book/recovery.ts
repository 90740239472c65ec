import { busy } from '../../../core/busy-button.ts';
import { html } from '../../../core/markup.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { saveKeptRecords } from '../../../services/book/device-rebuild/kept-records-file.ts';
import type { KeptRecordEntry } from '../../../services/book/device-rebuild/quarantine.ts';
import { RebuildError } from '../../../services/book/device-rebuild/rebuild-error.ts';
import { toldDocuments } from '../../../services/book/device-rebuild/told-documents.ts';
import type { RebuildSummary } from '../../../services/book/device-rebuild.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { enteredAlike, type KeptRow, keptListMarkup, keptRows, stillMissing } from './kept-list.ts';

/**
 * The screen that covers the shell while this device needs a rebuild, and the file of the kept records. The sync screen
 * shows and hides it.
 */
export interface RecoveryFunctions {
  /** Saves the records that a rebuild kept; `say` shows a message where the caller wants it. */
  downloadKeptRecords(say: (text: string) => void): Promise<void>;
  /** Shows them, and the button for that file, while there are such records. */
  keptRecordsUI(): void;
  /** How many of them nobody has entered again, as far as this device knows. */
  keptToEnter(): number;
}

declare module '../context.ts' {
  interface ShellFunctions extends RecoveryFunctions {}
}

const GUARD = html`<section id="recoveryGuard" role="alertdialog" aria-modal="true" aria-labelledby="recoveryTitle" hidden>
  <h2 id="recoveryTitle" tabindex="-1">This device needs the new books</h2>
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
  const { onTap } = formControls({ ...shell, $: shell.$, $$: shell.$$, tap: () => shell.tap() });
  const writeTo = (selector: string) => (text: string) => {
    const line = $(selector);
    if (line) line.textContent = text;
  };

  let read: { readonly index: string; readonly records: readonly KeptRecordEntry[] } | undefined;
  /** The ids of what somebody has entered again, as the server said last. */
  let settled: ReadonlySet<string> = new Set();
  let toEnter = 0;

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
      // What failed before belongs to the old books, and only a download that succeeds says so.
      void shell.callIfThere('pullNow');
    } catch (error) {
      tell(status, ...reasonsOf(error), 'Nothing was uploaded; you can try again.');
    } finally {
      done();
    }
  }

  /**
   * Whoever rebuilt the device in a page of a later release has a book that the server's own release can't open. They have decided
   * already, so it is made once more without another tap.
   */
  async function goOnRebuilding(): Promise<void> {
    if (globalThis.__ZARLEN_CANONICAL_BOOT__?.state !== 'failed') return;
    const owner = businessOwner();
    const last = fieldsOf(stored(businessKeys.rebuild));
    if (!last.done_at || last.epoch !== (await globalThis.ZarlenUploader?.serverEpoch())) return;
    const button = $<HTMLButtonElement>('#recoveryRebuild');
    if (button && !button.disabled && owner.holds()) await rebuild(button);
  }

  async function downloadKeptRecords(write: (text: string) => void): Promise<void> {
    const service = globalThis.ZarlenDeviceRebuild;
    if (!service) return;
    try {
      const records = await service.keptRecords();
      if (records.length > 0) {
        await saveKeptRecords(records, platform);
      } else write(say('Nothing has been kept on this device yet; the rebuild keeps a copy first.'));
    } catch (error) {
      write(`${say('Could not read the kept records:')} ${reasonOf(error, 'unknown error')}`);
    }
  }

  /** Reads what was kept, asks what somebody has entered again by now, and shows the rest. `entered`: what the person says of it. */
  async function refreshKept(entered: readonly string[] = []): Promise<void> {
    const owner = businessOwner();
    const service = globalThis.ZarlenDeviceRebuild;
    if (!service || indexed().length === 0) return showKept([]);
    if (read?.index !== JSON.stringify(indexed())) {
      const records = await service.keptRecords();
      if (!owner.holds()) return;
      // What was kept for the life of an earlier page is no longer there.
      read = { index: JSON.stringify(indexed()), records };
      $('#keptDl')?.classList.toggle('hide', records.length === 0);
    }
    const { records } = read;
    if (records.length > 0 && globalThis.ZarlenUploader?.isAuthenticated()) {
      const answer = fieldsOf(await globalThis.ZarlenUploader.post('/sync/after-restore', { entered }));
      if (!owner.holds()) return;
      settled = new Set(Array.isArray(answer.entered) ? answer.entered.map(String) : []);
    }
    const rows = stillMissing(keptRows(records, settled), shell.D);
    const old = records.flatMap(({ record }) => record?.documents ?? []);
    const book = rows.length > 0 && old.length > 0 ? globalThis.__ZARLEN_V6_LOCAL__ : undefined;
    showKept(rows, book ? enteredAlike(rows, toldDocuments(book.raw()), old) : undefined);
  }

  function showKept(rows: readonly KeptRow[], alike: ReadonlyMap<string, string> = new Map()): void {
    const list = $('#keptList');
    if (list) {
      list.innerHTML = keptListMarkup(rows, alike);
      list.hidden = rows.length === 0;
    }
    if (toEnter === rows.length) return;
    toEnter = rows.length;
    shell.callIfThere('renderAttention');
  }

  /** The old books may have been damaged. Their file is there all the same. */
  const refresh = () =>
    void refreshKept().catch((error) => console.warn('[recovery] the kept records cannot be listed:', error));

  function stored(base: string): unknown {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    return tenantId && platform.storage.local.readJson(businessKey(base, tenantId));
  }

  function indexed(): readonly unknown[] {
    const index = stored(businessKeys.quarantineIndex);
    return Array.isArray(index) ? index : [];
  }

  function keptRecordsUI(): void {
    $('#keptDl')?.classList.toggle('hide', indexed().length === 0);
    refresh();
  }

  async function noteEntered(button: HTMLButtonElement): Promise<void> {
    const done = busy(button);
    try {
      await refreshKept([button.dataset.entered ?? '']);
    } catch (error) {
      tell($('#keptStat'), reasonOf(error, 'The server could not be reached.'));
    } finally {
      done();
    }
  }

  onTap('#recoveryRebuild', rebuild);
  onTap('#recoveryKept', () => downloadKeptRecords(writeTo('#recoveryStatus')));
  onTap('#recoverySignOut', () => $('#signOut')?.click());
  onTap('#keptDl', () => downloadKeptRecords(writeTo('#keptStat')));
  // Another rebuild is due: the message speaks of the one before.
  listen(platform.page, 'zarlen:sync-epoch-changed', () => {
    $('#recoveryStatus')?.replaceChildren();
    // The staff goes on selling meanwhile.
    void globalThis.ZarlenDeviceRebuild?.tellNumbers().catch(() => {});
    void goOnRebuilding().catch(() => {});
  });
  listen(platform.page, 'zarlen:sync-epoch-restored', keptRecordsUI);
  listen(platform.page, 'zarlen:book-ready', keptRecordsUI);
  $('#keptList')?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('[data-entered]');
    if (button) void noteEntered(button);
  });
  onRelease(platform.page, 'identity', () => {
    read = undefined;
    settled = new Set();
    showKept([]);
  });
  return { downloadKeptRecords, keptRecordsUI, keptToEnter: () => toEnter };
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
    ...(missing.length + kept.records > 0
      ? (['What to enter again stands under Sync & Backup.'] satisfies Phrase[])
      : []),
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
