// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { installBackups } from '../../../public/modules/offline-app/book/backups.ts';
import { installClearLists } from '../../../public/modules/offline-app/book/clear-lists.ts';
import { installReportFiles } from '../../../public/modules/offline-app/book/report-files.ts';
import { installDailyControls } from '../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../public/modules/offline-app/daily/daily-guards.ts';
import { installSaveFile } from '../../../public/services/files/shell-save-file.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { karim } from '../../fakes/karim.ts';
import { fakePlatform } from '../../fakes/platform.ts';

import { openShell, type TestShell } from './shell.ts';

const MARKUP = `
  <div id="overlay-root"></div>
  <section id="p-report" class="on"><button id="repCsv"></button><button id="repPrint"></button></section>
  <section id="p-ledger" class="on"><button id="ledCsv"></button>
  </section>
  <p id="lastSnap"></p><p id="cloudBackupStatus"></p><button id="backupCreate"></button><button id="expAll"></button>
  <button data-clear="debtors"></button><p id="clearNote"></p><button data-cur="customers"></button>`;

let shell: TestShell;
let saved: { name: string; text: Promise<string> }[];
let authorize: ReturnType<typeof vi.fn>;
const markCleared = vi.fn();
const drawWholeReport = vi.fn();
/**
 * Counts the real lists of the shell, so the answer changes when a test clears one.
 */
const bookIsEmpty = () => shell.D.customers.length + shell.D.items.length === 0;
const setPullCursor = vi.fn();
const identity: TenantIdentity = karim;

beforeEach(() => {
  const platform = fakePlatform();
  // Removed before installSaveFile runs, so that nothing from the test before is there when this
  // test's platform is installed.
  Reflect.deleteProperty(globalThis, 'DodevaVhellSaveFile');
  installSaveFile(platform);
  saved = [];
  const blobs: Blob[] = [];
  // Each blob gets its index as its address: push returns the new length, so the first one becomes
  // blob:0. The click below cuts off the five characters of "blob:" and finds the same blob again.
  vi.spyOn(URL, 'createObjectURL').mockImplementation((blob) => `blob:${blobs.push(blob as Blob) - 1}`);
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    // Nothing is really downloaded. A click on a link counts as one saved file, and its text stays
    // a promise that the test awaits.
    saved.push({ name: this.download, text: blobs[Number(this.href.slice(5))]?.text() ?? Promise.resolve('') });
  });
  authorize = vi.fn(async () => {});
  const policy = {};
  vi.stubGlobal('ZarlenBusinessAccess', { authorize, snapshot: () => policy });
  vi.stubGlobal('ZarlenTenantSession', { context: () => identity, generation: () => 1 });
  const shownLedger = () => ({ figures: 'Rent', rows: () => [['2026-08-01', 'JV-1', '=Rent']] });
  const others = {
    shownLedger,
    drawWholeReport,
    areDocumentsComing: () => false,
    redrawPage: vi.fn(),
    persist: vi.fn(),
    bookIsEmpty,
    markCleared,
    setPullCursor,
    backupSession: () => identity,
  };
  const sections = [
    installReportFiles,
    installDailyControls,
    installDailyGuards,
    installBackups,
    installClearLists,
    () => others,
  ];
  shell = openShell(MARKUP, sections, platform);
  Object.assign(shell.S, { tenant: 'Karim Store', cur: 'PKR' });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const toast = () => shell.$('#toast')?.textContent;
const press = (selector: string) => shell.$(selector)?.click();
/** Spreadsheets know the letters of Urdu only behind it. */
const MARK = '\uFEFF';
/**
 * The n of 1 marks Amount as a column of numbers, which decides what may stay as it is: -1,250.00
 * is written unchanged there, while =Sales in the text column gets an apostrophe in front, so that
 * a spreadsheet doesn't run it as a formula. The dash among the numbers becomes an empty cell.
 */
const report = {
  n: 'Profit & Loss',
  sub: 'March',
  cols: [{ h: 'Head' }, { h: 'Amount', n: 1 }],
  rows: [{ c: ['=Sales', '-1,250.00'] }, { c: ['2026-03-01', '-1,250.00'] }, { c: ['Rent', '—'] }],
} as const;

describe('a report goes out', () => {
  beforeEach(() => {
    shell.REPORT_STATE.R = { pl: report };
    shell.S.curRep = 'pl';
  });

  test('once, with whose figures they are, and runs in no spreadsheet', async () => {
    // The second call starts while the first still waits for authorize. It must be dropped, or the
    // user gets the same file twice.
    await Promise.all([shell.exportReportCSV(), shell.exportReportCSV()]);
    expect(saved).toHaveLength(1);
    expect(saved[0]?.name).toBe('profit-loss-2026-03-02.csv');
    expect(await saved[0]?.text).toBe(
      `${MARK}${[
        'Head,Amount,Currency,Business,Report scope',
        `'=Sales,"-1,250.00",PKR,Karim Store,March`,
        '2026-03-01,"-1,250.00",PKR,Karim Store,March',
        'Rent,,PKR,Karim Store,March',
      ].join('\r\n')}`,
    );
    expect(authorize).toHaveBeenCalledWith('reports.pl', 'export', { offline: false });
  });

  test('also when equal figures were drawn again meanwhile, but never when they changed', async () => {
    // Swaps the report while the right to export is being checked, since that wait is the gap in
    // which figures can change.
    const redraw = (pl: object) =>
      authorize.mockImplementationOnce(async () => Object.assign(shell.REPORT_STATE, { R: { pl } }));
    // The clone is another object with equal content, so the check has to compare what the figures
    // say and not which object holds them. The April version differs in sub alone, and that is
    // enough to refuse the export.
    redraw(structuredClone(report));
    await shell.exportReportCSV();
    expect(saved).toHaveLength(1);
    redraw({ ...report, sub: 'April' });
    await shell.exportReportCSV();
    expect(saved).toHaveLength(1);
    expect(toast()).toBe('The figures changed while this was being prepared. Check the report and try again.');
  });

  test('with rows and total of one moment, though others have sold since it was drawn', async () => {
    const rows = [{ c: ['Sales', '-1,500.00'] }];
    // The report is drawn afresh before the file is made. The new rows appear in that step, so
    // -1,500.00 in the file shows that the figures drawn earlier were not used.
    drawWholeReport.mockImplementationOnce(() => Object.assign(shell.REPORT_STATE, { R: { pl: { ...report, rows } } }));
    await shell.exportReportCSV();
    expect(await saved[0]?.text).toContain('Sales,"-1,500.00"');
  });

  test('not without the right, and not before there is one', async () => {
    authorize.mockRejectedValueOnce(new Error('Your role may not export this.'));
    await shell.exportReportCSV();
    expect(toast()).toBe('Your role may not export this.');
    shell.S.curRep = null;
    await shell.exportReportCSV();
    expect(toast()).toBe('This report has no figures to export yet — sign in and sync first');
    expect(saved).toEqual([]);
  });

  test('as a file where the browser opens no tab for printing', async () => {
    vi.stubGlobal('open', () => null);
    await shell.exportReportPrintable();
    expect(saved[0]?.name).toBe('profit-loss-2026-03-02.html');
    // The s flag lets the pattern run over line breaks, so it also fixes the order: the amount of
    // the first row, then the date written out for reading, then the amount beside it.
    expect(await saved[0]?.text).toMatch(/<td class="num">-1,250.00<.*<bdi>1 Mar 2026<.*<td class="num">-1,250.00</s);
  });
});

test('a ledger goes out as it is shown', async () => {
  press('#ledCsv');
  await vi.waitFor(() => expect(saved).toHaveLength(1));
  // The row has three cells under seven headings and isn't padded; just the text that begins with
  // an equals sign is changed.
  expect(await saved[0]?.text).toBe(
    `${MARK}Date,Ref,Description,Contra,Debit,Credit,Balance\r\n2026-08-01,JV-1,'=Rent`,
  );
});

describe('a verified backup', () => {
  const backup = { tenant_id: 'shop-1', row_count: 7, data: { sales: [] }, checksum: 'abc' };
  const fileOf = (content: object) => new Blob([JSON.stringify(content)]);

  test('is saved as the server gave it, and only that of this business', async () => {
    const get = vi.fn(async (): Promise<unknown> => fileOf(backup));
    vi.stubGlobal('ZarlenUploader', { get });
    await shell.exportAllData();
    expect(saved[0]?.name).toBe('dodevav-verified-2026-03-02.json');
    expect(JSON.parse((await saved[0]?.text) ?? '')).toEqual(backup);
    expect(shell.$('#lastSnap')?.textContent).toContain('7 rows. Keep the downloaded file safe.');
    // The content is checked before it is saved. This backup is complete but belongs to shop-2 and
    // not to the business that is signed in, so it is refused and the count of files stays at one.
    get.mockResolvedValueOnce(fileOf({ ...backup, tenant_id: 'shop-2' }));
    await shell.exportAllData();
    expect(shell.$('#lastSnap')?.textContent).toBe('Export failed: The server’s backup was incomplete. Try again.');
    expect(saved).toHaveLength(1);
  });

  test('is never called prepared when the file was not saved', async () => {
    vi.stubGlobal('ZarlenUploader', { get: async () => fileOf(backup) });
    // Throws once, at the step where the file would get its address: the backup has arrived but
    // can't be saved. The status must say so, since the user may rely on having a copy.
    vi.mocked(URL.createObjectURL).mockImplementationOnce(() => {
      throw new Error('No space');
    });
    await shell.exportAllData();
    expect(shell.$('#lastSnap')?.textContent).toBe('The backup was not saved. Export it again.');
  });

  test('is stored on the server, and the newest that holds is named', async () => {
    // The newer one has expired, so the status names the older one with 8 rows; taking the first
    // of the list would show 9.
    const backups = [
      { created_at: '2026-03-02T08:00:00Z', row_count: 9, expired: true },
      { created_at: '2026-03-01T08:00:00Z', row_count: 8, expired: false },
    ];
    vi.stubGlobal('ZarlenUploader', {
      isAuthenticated: () => true,
      get: async () => ({ backups }),
      post: async () => ({ id: 'b' }),
    });
    press('#backupCreate');
    const status = shell.$('#cloudBackupStatus');
    await vi.waitFor(() => expect(status?.textContent).toContain('Latest cloud backup: '));
    expect(status?.textContent).toContain('8 rows');
  });
});

test('emptying a list names what comes back and what would be lost, and asks first', async () => {
  // Three records go: two customers and one invoice. Ali has sy and returns with the next sync,
  // Bilal has none and would be lost. The invoice counts in the total, but in neither of the other
  // two numbers.
  shell.D.customers = [
    { c: 'A', n: 'Ali', uid: 'a', sy: 'now' },
    { c: 'B', n: 'Bilal' },
  ];
  shell.D.invoices = [{ no: 'I-1', v6: 1 }];
  press('[data-clear="debtors"]');
  const question = shell.$('#overlay-root .dialog');
  expect(question?.textContent).toContain('Remove 3 customers and the invoices raised on them from this device?');
  expect(question?.textContent).toContain('1 of them are on the server');
  expect(question?.textContent).toContain('1 of them were never uploaded and would be lost for good.');
  expect(shell.D.customers).toHaveLength(2);
  press('[data-c="1"]');
  await vi.waitFor(() => expect(shell.D.customers).toEqual([]));
  await vi.waitFor(() => expect(toast()).toBe('Debtors cleared on this device'));
  expect(markCleared).toHaveBeenCalled();
  expect(shell.$('#clearNote')?.textContent).toBe('Removed 3 debtors · 1 will return on the next sync');
});

// The cases differ in whether a customer is left. The result must be the same for both, so the
// restart of the sync can't depend on the book being empty.
test.for([
  ['other lists are left', [{ c: 'A', n: 'Ali' }]],
  ['the book is empty then', []],
] as const)('what is on the server comes back with all that moved its stock: %s', ([, customers]) => {
  Object.assign(shell.D, { customers: [...customers], items: [{ c: 'T', n: 'Tea', sy: 'now' }] });
  shell.D.openingStock = [{ no: 'opening' }];
  expect(shell.clearCategory('stock')).toMatchObject({ total: 1, synced: 1 });
  expect(shell.D).toMatchObject({ customers, items: [], openingStock: [] });
  // From zero the next sync reads everything again. From a later point, records that the device
  // had already received would not come back.
  expect(setPullCursor).toHaveBeenCalledWith(0);
});

test('a list goes out in the form in which it can be imported, without balances', async () => {
  // The limit in clm is in the smallest unit, so 90000 becomes 900.00. A dash as phone turns into
  // an empty cell, the archived customer is left out, and opening_balance stays empty although Ali
  // has an obm. His phone number gets an apostrophe because it begins with a plus.
  shell.D.customers = [
    { c: 'A', n: 'Ali', p: '+92 300', clm: '90000', obm: '5' },
    { c: 'B', n: 'Bilal', p: '—', arch: 1 },
    { c: 'C', n: 'Noor', p: '—' },
  ];
  await shell.downloadCurrent('customers');
  expect(await saved[0]?.text).toBe(
    `${MARK}name,code,phone,opening_balance,credit_limit\r\nAli,A,'+92 300,,900.00\r\nNoor,C,,,`,
  );
});
