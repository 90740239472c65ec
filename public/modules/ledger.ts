/*
 * Draws the page of financial statements, with one tab per statement and a menu to print or export
 * it. Choosing a tab puts a fresh host in place, withdraws the last report and runs the drawing
 * for that tab, which reads through open() and hands its figures back through report(). The
 * variables tab, host, statement and shown are shared by all of this and follow the tab on screen.
 * Export and print start from shown, so they refuse until a drawing has reported. The events in
 * CHANGES renew whichever statement is open.
 */
import { serveActions } from '../components/actions.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { bindExportMenu, exportMenuMarkup } from '../components/statements/export-menu.ts';
import { openTabs, tabBar } from '../components/tabs.ts';
import { element } from '../core/element.ts';
import type { IconName } from '../core/icons.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, icons, isOffline, safeHtml } from '../core.ts';
import { financialDate } from '../services/financial-summary.ts';
import { issueDocument } from '../services/papers/issue-document.ts';
import { authorizeReportAction, reportSources } from '../services/report-document-access.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { listen } from '../shared/events.ts';
import { drawGL } from './ledger/account-ledger.ts';
import { drawAudit } from './ledger/audit-trail.ts';
import { drawBS } from './ledger/balance-sheet.ts';
import { drawPL } from './ledger/profit-and-loss.ts';
import { exportStatement } from './ledger/statement-files.ts';
import { loadingMarkup, ownStatement, type Report, type Statement, type StatementTab } from './ledger/statement-tab.ts';
import { drawTB } from './ledger/trial-balance.ts';

const TABS = [
  ['tb', 'Trial Balance'],
  ['pl', 'Profit & Loss'],
  ['bs', 'Balance Sheet'],
  ['gl', 'General Ledger'],
  ['audit', 'Audit Trail'],
] as const;

/**
 * Keyed by the ids in TABS. The key type is plain string, so a lookup can come back undefined, and
 * show() then draws the trial balance.
 */
const DRAWINGS: Readonly<Record<string, (tab: StatementTab) => Promise<void>>> = {
  tb: drawTB,
  pl: drawPL,
  bs: drawBS,
  gl: drawGL,
  audit: drawAudit,
};

/** Whatever is posted anywhere makes the figures on the screen old. */
const CHANGES = ['zarlen:server-write', 'zarlen:remote-change', 'online', 'zarlen:server-reached'] as const;

/** The statements of the ledger, to read, to print and to take along. Nothing is changed here. */
export const ledgerPage = definePage(async (page) => {
  const { root, params } = page;
  // Runs before any markup is written, so an address with wrong days throws while the page is
  // still untouched.
  checkDays(params);
  const head = pageHead({
    title: 'Financial Statements',
    about: 'Balances, results and audit history',
    buttons: exportMenuMarkup(
      exportItem('print', 'PDF (print or save)', 'printer') +
        exportItem('xlsx', 'Excel (.xlsx)', 'download') +
        exportItem('csv', 'CSV', 'download'),
      icons.download,
    ),
  });
  root.innerHTML = `${head}${tabBar('Financial Statements', TABS, params.get('tab'))}<section class="card"><div data-statement></div></section>`;
  const updateMenu = bindExportMenu(root, page.signal);
  const items = [...root.querySelectorAll<HTMLButtonElement>('.export-menu__item')];
  for (const button of root.querySelectorAll<HTMLElement>('[data-tab]')) {
    // Each tab button keeps its own source and asks for the right to view only. The export items
    // get their source anew in report(), as theirs changes with the tab.
    Object.assign(button.dataset, { reportSource: button.dataset.tab, reportActions: 'view' });
  }

  let tab = '';
  let host = part(root, '[data-statement]');
  let statement: Statement | undefined;
  let shown: Report | undefined;

  /** Also tells for which report the rights count, by which the items are hidden. */
  function report(now?: Report): void {
    // Called without a report it withdraws the last one: the items are disabled and asked() throws
    // until a drawing reports again.
    shown = now;
    for (const item of items) {
      Object.assign(item.dataset, {
        reportSource: tab,
        reportActions: item.dataset.act === 'print' ? 'print,export' : 'export',
      });
      item.disabled = !now;
    }
    globalThis.ZarlenBusinessAccess?.apply([root]);
    updateMenu();
  }

  function show(chosen: string): Promise<void> {
    // Must be set before report() runs below, as that writes the tab into the items as their
    // source.
    tab = chosen;
    // What still comes for the other tab finds its place gone.
    const own = element('div', {});
    own.innerHTML = loadingMarkup();
    host.replaceWith(own);
    host = own;
    report();
    return (DRAWINGS[chosen] ?? drawTB)({
      page,
      host: own,
      params,
      open(read) {
        // Every reading of the statement goes through this wrapper, which ties the menu to its
        // course: off while new figures are fetched, and off after a failure.
        const opened = ownStatement(page, own, async (request) => {
          // In a busy shop the figures are read all the time: what is on the screen can be taken along meanwhile.
          if (!request.isRenewal) report();
          try {
            await read(request);
          } catch (error) {
            // A reading that has been overtaken may fail late. It must not withdraw the report
            // that a newer one has put there. The error is thrown on in either case.
            if (request.active()) report();
            throw error;
          }
        });
        statement = opened;
        return opened.load;
      },
      report(now) {
        // A drawing that ends after the tab was changed still holds its old host, so its figures
        // are dropped instead of being offered under the new tab.
        if (host === own) report(now);
      },
    });
  }

  // Looks up statement when the event comes, so one set of listeners serves whichever tab is open.
  // They end with the page.
  for (const change of CHANGES) listen(window, change, () => statement?.renew(), { signal: page.signal });

  /** What leaves the screen is what the person saw when they asked for it. */
  function asked() {
    // Copies both values at the click. Later changes to shown and tab can then be compared with
    // what was asked for.
    const [asked, of] = [shown, tab];
    if (!asked) throw new Error('No report data ready to export');
    // A renewal makes a new object even when no figure has changed. Comparing the content lets an
    // export go on in that case, and the cheap identity test comes first.
    const isSame = () => shown === asked || JSON.stringify(shown) === JSON.stringify(asked);
    return { asked, tab: of, isCurrent: () => page.active() && tab === of && isSame() };
  }
  const save = (as: 'csv' | 'xlsx') => () => {
    // Called at the click, not when the action is set up, so data is the report of that moment and
    // the same object is both prepared and written.
    const { asked: data, tab: of, isCurrent } = asked();
    return issueDocument({
      as: 'file',
      authorize: (actions) => authorizeReportAction(reportSources(of), actions, { isCurrent, offline: isOffline() }),
      prepare: () => data,
      issue: () => exportStatement(of, as, data),
    });
  };
  serveActions(page, root, {
    csv: save('csv'),
    xlsx: save('xlsx'),
    print() {
      const { asked: ready, tab: reportSource, isCurrent } = asked();
      const getSettings = () => page.get('/settings');
      return printReviewedReport(host, { ready, reportSource, isCurrent, getSettings, offline: isOffline() });
    },
  });

  // Comes last because show() works with host, items and updateMenu, which are all set up above.
  await openTabs(part(root, '.tabs'), show);
}, fromServer);

const exportItem = (name: string, label: string, icon: IconName) =>
  html`<button type="button" role="menuitem" class="export-menu__item" data-act="${name}" disabled>${safeHtml(icons[icon])}${inMarkup(label)}</button>`;

/** An address with days that can't be meant opens nothing: other figures than those asked for would stand there. */
function checkDays(params: URLSearchParams): void {
  for (const name of ['from', 'to', 'as_of']) {
    // getAll finds a day that is given twice, as in ?from=A&from=B, where get would silently take
    // the first. A single day must also come back from financialDate unchanged.
    const days = params.getAll(name);
    if (days.length > 1 || (days[0] !== undefined && financialDate(days[0]) !== days[0])) {
      throw new Error(`Choose one valid statement ${name} date.`);
    }
  }
  const [from, to] = [params.get('from'), params.get('to')];
  // The days are compared as text, which matches their order in time as long as the year stands
  // first, then month and day. Equal days pass, and so does a range with one end open.
  if (from && to && from > to) throw new Error('Statement From must be on or before To.');
}
