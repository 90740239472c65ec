/*
 * Offers the books as files, takes them back from one, and lists the backups that the server
 * keeps. The history is read before anything is drawn, and without it the card doesn't appear. It
 * is then shared by the handlers in serve: a new snapshot or a daily backup that works again
 * replaces it and draws the list anew, and a download looks up its day there. Long work goes
 * through follow, which writes its progress on one line of the card.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { type DeliveryResult, saveFile } from '../../core/save-file.ts';
import { downloadFile, fmt, html, safeHtml, ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { asSent, isFilledText, must, readRows, recordOf } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { withProgress } from '../../services/imports/backup-progress.ts';
import { DAILY_FAILED, fetchBackup, missedDaysIn } from '../../services/imports/restore-backup.ts';
import { validators } from '../../services/response-validators.ts';
import { keepFresh } from '../../services/sync/keep-fresh.ts';
import { BACKUP_LIMITS, KEPT_BACKUPS } from '../../shared/backup-limits.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { type Follow, restoreFromFile } from './backup/restore-dialog.ts';
import { exportSealed } from './backup/sealed-file.ts';
import type { SettingsCard } from './card.ts';
import { sectionRead } from './desk.ts';
import { saveAutomaticSetting, switchMarkup } from './switch.ts';

/**
 * Each key is at once the name of the action, the end of the CSV address and the start of the file
 * name. It must differ from the other actions of the card, since these handlers are spread in last
 * and would replace one of the same name.
 */
const TABLES = {
  products: 'CSV: products',
  sales: 'CSV: sales',
  customers: 'CSV: customers',
  suppliers: 'CSV: suppliers',
};

/** The books as a file and back, and what the server keeps of them by itself. */
export const backupCard: SettingsCard = {
  title: 'Backup & Restore',
  async open(desk) {
    const { page } = desk;
    // Used for the first drawing, after a snapshot, and while the daily backup is failing.
    const readHistory = () => sectionRead(page, '/backup/history', keptBackups);
    let history = await readHistory();
    if (!history) return undefined;
    const about: Phrase = [
      'The server keeps one with the first work of each day, and the last {count} of them.',
      { count: KEPT_BACKUPS },
    ];
    const daily = switchMarkup(desk, 'auto_backup', 'Automatic daily backup', about);
    return {
      markup: html`${safeHtml(daily)}
        ${safeHtml(filesMarkup())}
        <p class="muted">${inMarkup(BACKUP_LIMITS)}</p>
        <p class="muted" role="status" data-progress></p>
        <input type="file" accept=".json,.enc.json" hidden>
        <h4 aria-level="3">${inMarkup('Backup history')}</h4>
        <div data-history></div>`,

      serve(card) {
        const list = part(card, '[data-history]');
        drawHistory(list, history);
        // The server goes on trying. Until it has one the list stays, as does whoever is in it.
        keepFresh(page, async () => {
          // Asked again only while the daily backup has failed. A read that fails counts as no
          // news, and the list is drawn anew only once the failure is over.
          const now = history?.hasFailed ? await readHistory().catch(() => undefined) : undefined;
          if (!now || now.hasFailed) return;
          history = now;
          drawHistory(list, history);
        });
        saveAutomaticSetting(desk, card, 'auto_backup', (isOn) =>
          page.toast(isOn ? 'Automatic daily backup enabled' : 'Automatic backup disabled'),
        );

        const line = part(card, '[data-progress]');
        // The line is emptied whether the work succeeds or fails; the result or the error still
        // reaches the caller.
        const follow: Follow = (work) =>
          withProgress(work, browserPlatform().timers, (done) => tell(line, done)).finally(() =>
            line.replaceChildren(),
          );

        const picker = part<HTMLInputElement>(card, '[type="file"]');
        picker.addEventListener('change', async () => {
          // Taken out before the picker is cleared, since clearing empties its list of files.
          // Without a choice it is undefined and nothing is restored.
          const [file] = picker.files ?? [];
          // The same file may be chosen again.
          picker.value = '';
          // Nothing waits for the promise of an event listener, so a failure has to be told here.
          try {
            if (file) await restoreFromFile(page, file, desk.value('business_name'), follow);
          } catch (error) {
            page.toast(reasonOf(error), 'error');
          }
        });

        serveActions(page, card, {
          sealed: () => exportSealedBackup(page, follow),
          plain: () => follow(saveBackup(page, '/api/backup/export', today())),
          async snapshot() {
            const answer = await follow(server().post('/backup/snapshot', {}));
            // A snapshot can take long, and the page may have been left meanwhile.
            page.assertActive();
            const { filename } = readSnapshot(answer);
            page.toast(['Backup saved: {name}', { name: filename }]);
            history = await readHistory();
            drawHistory(list, history);
          },
          restore: () => picker.click(),
          kept(id) {
            // The file is named after the day the backup was made, the first ten characters of its
            // time. If the list no longer has it, today's date is used.
            const made = history?.backups.find((backup) => backup.id === id)?.created_at ?? today();
            return saveBackup(page, `/api/cloud-backups/${encodeURIComponent(id)}`, made.slice(0, 10));
          },
          ...Object.fromEntries(
            Object.keys(TABLES).map((table) => [
              table,
              () => downloadFile(`${table}-${today()}.csv`, `/api/backup/csv/${table}`),
            ]),
          ),
        });
      },
    };
  },
};

/** Only for who may read the books whole. */
const filesMarkup = () => html`<div class="toolbar">
    ${safeHtml(actionButton('sealed', 'Encrypted Backup (JSON)', { icon: 'lock', isMain: true }))}
    ${safeHtml(actionButton('plain', 'Standard JSON', { icon: 'download' }))}
    ${safeHtml(actionButton('snapshot', 'Snapshot DB', { icon: 'file' }))}
    ${safeHtml(actionButton('restore', 'Restore JSON', { icon: 'unlock' }))}
  </div>
  <div class="toolbar">
    ${safeHtml(
      Object.entries(TABLES)
        .map(([table, label]) => rowAction(table, label, { icon: 'download' }))
        .join(''),
    )}
    ${safeHtml(rowAction('', 'Export SQLite File (.db)', { isOff: true }))}
    ${safeHtml(rowAction('', 'Restore SQLite File (.db)', { isOff: true }))}
  </div>
  <p class="muted">${inMarkup('This server doesn’t offer that file. Use the other backup.')}</p>`;

/** The page's own calls are given up after some seconds. The books of years take longer. */
function server(): Uploader {
  // Looked up at each use rather than on loading, so only the snapshot fails when the uploader
  // isn't there.
  const { ZarlenUploader: uploader } = globalThis;
  if (!uploader) throw new Error('This page did not start completely. Reload it.');
  return uploader;
}

/**
 * Worked out at each call, so a page left open past midnight names its files by the new day.
 */
const today = () => fiscalToday(browserPlatform().clock.now());

const NOT_SAVED = 'The backup was not saved.';

/**
 * The address is given whole, with /api in front, unlike those for sectionRead, fetchBackup and
 * the uploader.
 */
async function saveBackup(page: Page, address: string, day: string): Promise<void> {
  const { status } = await downloadFile(`riridarez-backup-${day}.json`, address);
  tellDelivery(page, status, 'Backup downloaded', 'The backup was not saved. Export it again.');
}

const exportSealedBackup = (page: Page, follow: Follow) =>
  exportSealed(page, {
    // Reads the books with the progress shown. The tenant of the session goes along, or undefined
    // where there is none.
    async read() {
      const made = fetchBackup('/backup/export', globalThis.ZarlenTenantSession?.context()?.tenantId);
      const { file } = await follow(made);
      return file;
    },
    async deliver(file) {
      // The books were read and sealed in between, so the page is checked again before a file is
      // handed over.
      page.assertActive();
      const { status } = await saveFile(file, `riridarez-encrypted-backup-${today()}.enc.json`);
      tellDelivery(page, status, 'Backup saved', NOT_SAVED);
    },
  });

/** Who sent the share sheet away has no file. */
function tellDelivery(page: Page, status: DeliveryResult['status'], saved: Phrase, dismissed: Phrase): void {
  // Only 'canceled' means that there is no file; any other status is told as saved.
  if (status === 'canceled') page.toast(dismissed, 'warn');
  else page.toast(saved);
}

const readSnapshot = recordOf(
  { filename: must(isFilledText, 'Snapshot response was incomplete') },
  'Snapshot response was incomplete',
);

const HISTORY_INCOMPLETE = 'Backup list is incomplete';
const filled = must(isFilledText, HISTORY_INCOMPLETE);
/**
 * The three texts must be filled. is_whole is taken as sent, because the table tells null, false
 * and true apart.
 */
const readKept = recordOf(
  { id: filled, origin: filled, created_at: filled, ...asSent('is_whole') },
  HISTORY_INCOMPLETE,
);
type KeptBackup = ReturnType<typeof readKept>;

interface History {
  readonly backups: readonly KeptBackup[];
  readonly hasFailed: boolean;
}

/**
 * One missed day is enough: 0 gives false, and 2 gives true.
 */
function keptBackups(answer: unknown): History {
  const { backups } = validators.requiredObject(answer, 'GET /backup/history', ['backups']);
  const rows = readRows(validators.requiredArray(backups, 'GET /backup/history.backups'), readKept);
  return { backups: rows, hasFailed: missedDaysIn(answer) > 0 };
}

const OWN_FILES = 'Some backups are incomplete. A file that you saved in those days may be, too: save a new one.';

/**
 * An origin that isn't listed here is shown as the server wrote it.
 */
const ORIGINS: Readonly<Record<string, string>> = { automatic: 'Automatic', manual: 'By hand' };

const historyTable = recordTable<KeptBackup>('Backup history', [
  {
    title: 'Made',
    cell: ({ created_at }) => fmt.moment(created_at),
    below: { title: 'Number', cell: ({ id }) => id },
  },
  { title: 'Origin', cell: ({ origin }) => (ORIGINS[origin] ? inMarkup(ORIGINS[origin]) : ownText(origin)) },
  {
    title: 'Actions',
    // null and false are tested separately, since one is a backup not checked yet and the other
    // one known to be incomplete. Neither gets a download button.
    cell({ is_whole }) {
      if (is_whole === null) return inMarkup('Not checked yet');
      if (is_whole === false) return inMarkup('This backup is incomplete and can’t be restored.');
      return rowActions(rowAction('kept', 'Download', { icon: 'download' }));
    },
  },
]);

/**
 * Draws from nothing each time, so it can be called again after every read.
 */
function drawHistory(host: HTMLElement, { backups, hasFailed }: History = { backups: [], hasFailed: false }): void {
  host.replaceChildren();
  if (backups.length > 0) historyTable.draw(host, { rows: backups });
  else host.innerHTML = ui.empty({ icon: 'archive', title: 'No backups yet.' });
  // Each note goes to the top, so the one written last stands first: a failed daily backup comes
  // above the warning about incomplete ones.
  const note = (text: string) =>
    host.insertAdjacentHTML('afterbegin', html`<p class="note" role="status">${inMarkup(text)}</p>`);
  if (backups.some(({ is_whole }) => is_whole === false)) note(OWN_FILES);
  if (hasFailed) note(DAILY_FAILED);
}
