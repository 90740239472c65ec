// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { CanonicalReader } from '../../../public/local/canonical-reads.ts';
import { installReportFiles } from '../../../public/modules/offline-app/book/report-files.ts';
import { installReportScreen } from '../../../public/modules/offline-app/reports/report-screen.ts';
import { REPORT_CARDS } from '../../../public/services/reports/report-cards.ts';
import { lacksDocuments } from '../../../public/shared/device-book.ts';
import { putOff } from '../../../public/shared/put-off.ts';
import type { SalesInvoice } from '../../../public/shared/shell-records.ts';
import { openShell } from './shell.ts';

afterEach(() => void vi.unstubAllGlobals());

const MARKUP = `<section id="p-report" class="on"><h1 id="repTitle"></h1><p id="repSub"></p><div id="repBody"></div>
  <button id="repCsv"></button><button id="repPrint"></button></section>`;
const unsent: SalesInvoice = { no: '1', dt: '2026-03-02', amtm: '500', taxm: '0', v6: true };
const nothing = { quantity: 0n, revenue: 0n, cost: 0n };

/** A large shop right behind the PIN. */
function openReports(isWhole = true) {
  // Answers only some questions. A report that asks for anything else throws, which the test over
  // all report cards allows for.
  const reader: Partial<CanonicalReader> = {
    available: () => true,
    snapshotStatus: () => ({ ready: true, partial: false, pending: 0 }) as never,
    salesByDay: () => [{ day: '2026-03-02', count: 1, gross: 500n, tax: 0n }],
    goodsSold: () => ({ revenue: 0n, items: [], total: nothing }),
    agingOfParties: () => new Map(),
  };
  vi.stubGlobal('__ZarlenCanonicalRead', reader);
  let tellRead = () => {};
  const read = new Promise<void>((resolve) => {
    tellRead = resolve;
  });
  const shell = openShell(MARKUP, [
    installReportFiles,
    installReportScreen,
    () => ({
      agedParties: () => ({ parties: shell.D.customers, bands: new Map(), isWhole }),
      reportNeeds: () => ({
        ...{ read: shell.canonicalRead, D: shell.D, heads: [], currency: 'PKR' },
        ...{ day: '2026-03-10', month: 'March 2026', taxRates: [] },
      }),
      areDocumentsComing: () => lacksDocuments(shell.D),
      documentsForTap: async () => shell.D.invoices.length > 0,
      // While documents are missing, each call also arranges for the report to be drawn again once
      // `read` resolves, so `tellRead` is what brings the second draw.
      awaitsDocuments() {
        const isComing = lacksDocuments(shell.D);
        if (isComing) void read.then(() => shell.drawReport());
        return isComing;
      },
      redrawPage: () => shell.drawReport(),
      go: () => {},
    }),
  ]);
  // The function runs only when something reads `shell.D.invoices`. That is how `isRead` can tell
  // whether a report has touched the documents.
  putOff(shell.D, 'invoices', () => [unsent]);
  const isRead = () => !lacksDocuments(shell.D);
  const warning = () => shell.$('#repTable tr.warn')?.textContent ?? '';
  return { shell, isRead, tellRead, warning };
}

test.each(['sale-sum', 'sale-item', 'ar-age'])('%s doesn’t wait for the documents of years', (key) => {
  const { shell, isRead } = openReports();
  shell.renderReport(key);
  expect(shell.$('#repTable .total')?.textContent).toContain('Total');
  // The total came from the reader's sums per day, so the invoices are still unread.
  expect(isRead()).toBe(false);
});

test.each(REPORT_CARDS.map(({ k }) => k))('%s holds up no phone for the documents of years', (key) => {
  const { shell } = openReports();
  const read: string[] = [];
  for (const name of ['invoices', 'bills', 'payments'] as const) {
    // Replaces the put-off invoices of `openReports`, so that reading any of the three lists
    // leaves its name in `read`.
    putOff(shell.D, name, () => {
      read.push(name);
      return [];
    });
  }
  // Only the reading matters here. A list touched before the report throws is still recorded.
  try {
    shell.renderReport(key);
  } catch {
    // This book answers few questions.
  }
  expect(read).toEqual([]);
});

test('a report of documents that are still being read has no figures before them', async () => {
  const { shell, tellRead } = openReports();
  const body = () => shell.$('#repBody')?.textContent;
  shell.renderReport('sale-cust');
  expect([body(), shell.S.curRep]).toEqual(['No figures to show yet.', null]);
  // Reading the property makes the documents present. The redraw that `tellRead` brings would
  // otherwise find them still missing and go on waiting.
  void shell.D.invoices;
  tellRead();
  await vi.waitFor(() => expect(body()).toContain('Total'));
});

test('a report is whole once the documents are there', async () => {
  const { shell, tellRead, warning } = openReports();
  shell.renderReport('sale-sum');
  // This report does show something before the documents are there, but its subtitle says so, and
  // `curRep` stays null until it is whole.
  expect([shell.$('#repSub')?.textContent, shell.S.curRep]).toEqual([expect.stringContaining('updating'), null]);
  void shell.D.invoices;
  tellRead();
  // The warning counts the one invoice in `unsent`. It can appear only after the invoices have
  // been read.
  await vi.waitFor(() => expect(warning()).toContain('1 unsynced invoice'));
  expect([shell.$('#repSub')?.textContent, shell.S.curRep]).toEqual([
    expect.not.stringContaining('updating'),
    'sale-sum',
  ]);
});

test.each(['sale-sum', 'ar-age'])('a file of %s is whole at any time', async (key) => {
  // `isWhole` is false, so the aged parties count as incomplete, while the sales summary is
  // incomplete because its invoices are put off. Neither sets `curRep` when drawn, but the export
  // does.
  const { shell } = openReports(false);
  shell.renderReport(key);
  expect(shell.S.curRep).toBe(null);
  await shell.exportReportCSV();
  expect(shell.S.curRep).toBe(key);
});
