import { fmt } from '../../../core/fmt.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import { type DocumentLease, documentLease } from '../../../services/document-delivery.ts';
import {
  fileWords,
  printableReport,
  type ReportOwner,
  type ReportPaper,
  reportCSV,
} from '../../../services/files/shell-exports.ts';
import type { SaveFile } from '../../../services/files/shell-save-file.ts';
import { fiscalTime } from '../../../services/fiscal-date.ts';
import { type DocumentIssue, issueDocument } from '../../../services/papers/issue-document.ts';
import type { DocumentAction } from '../../../services/report-document-access.ts';
import type { DrawnReport, ReportState } from '../../../shared/drawn-report.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Reports and ledgers as files. They hold the very figures that the person saw, or nothing is written. */
export interface ReportFileFunctions {
  saveFile: SaveFile;
  /** Today, as it stands in the names of files. */
  stamp(): string;
  exportReportCSV(): Promise<void>;
  exportReportPrintable(): Promise<void>;
  /** Asks for the right to print or export a report. Gives a check for the moment before it leaves the screen. */
  authorizeShellReport(name: string, actions: readonly DocumentAction[], isCurrent: () => boolean): Promise<() => void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReportFileFunctions {}
  interface ShellStates {
    readonly REPORT_STATE: ReportState;
  }
}
declare module '../../../shared/shell-records.ts' {
  interface ShellSettings {
    /** The report on the screen; null when its card had no figures to show yet. */
    curRep?: string | null;
    /** The ledger on the screen, and its title. */
    ledKey?: string;
    ledTitle?: string;
  }
}

const CSV = 'text/csv;charset=utf-8';
/** The tab needs a moment to lay the page out. */
const PRINT_AFTER_MS = 400;
const LEDGER_COLUMNS = ['Date', 'Ref', 'Description', 'Contra', 'Debit', 'Credit', 'Balance'];

/** A report as the person saw it when they asked for a file. */
interface SeenReport {
  readonly key: string;
  readonly report: DrawnReport;
  readonly lease: DocumentLease;
  readonly isShown: () => boolean;
  /** The same figures still stand there, if in a newer drawing. */
  readonly isCurrent: () => boolean;
}

export function installReportFiles(shell: Shell): ReportFileFunctions {
  const { $, S, REPORT_STATE, platform, toast } = shell;
  const { onTap } = formControls(shell);
  /** One file after the other. */
  let isPending = false;

  const saveFile = shellForwarder(() => globalThis.DodevaVhellSaveFile, shell);
  const stamp = () => shell.isoToday();
  const owner = (): ReportOwner => ({ currency: S.cur, business: S.tenant });
  const isPageShown = (page: string) => $(`#p-${page}`)?.classList.contains('on') === true;
  const nameOf = (title: string, ending: string) => `${fileWords(title)}-${stamp()}.${ending}`;

  /** A file isn't made of a part. Once the rest of its documents is read, the report is drawn again, unless somebody has left it. */
  async function drawRest(): Promise<boolean> {
    const isWanted = (await shell.documentsForTap()) && isPageShown('report');
    if (isWanted) shell.drawWholeReport();
    return isWanted;
  }
  const isPart = () => S.curRep === null && shell.areDocumentsComing();

  async function authorizeShellReport(
    name: string,
    actions: readonly DocumentAction[],
    isCurrent: () => boolean,
  ): Promise<() => void> {
    const { authorizeReportAction, reportSources } = await import('../../../services/report-document-access.ts');
    return authorizeReportAction(reportSources(name), actions, { root: platform.page, isCurrent, offline: !S.online });
  }

  function seenReport(): SeenReport | null {
    const key = S.curRep;
    const report = key ? REPORT_STATE.R?.[key] : undefined;
    if (!key || !report) {
      const none: Phrase =
        key === null ? 'This report has no figures to export yet — sign in and sync first' : 'Open a report first';
      toast(none);
      return null;
    }
    const figures = JSON.stringify(report);
    const lease = documentLease(platform.page);
    const isShown = () => lease() && S.curRep === key && isPageShown('report');
    const isCurrent = () => {
      const shown = REPORT_STATE.R?.[key];
      return isShown() && (shown === report || JSON.stringify(shown) === figures);
    };
    return { key, report, lease, isShown, isCurrent };
  }

  async function issueReport<Prepared>(
    as: DocumentIssue<Prepared, unknown>['as'],
    prepare: (report: DrawnReport, isCurrent: () => boolean) => Prepared | Promise<Prepared>,
    issue: (prepared: Prepared, report: DrawnReport) => unknown,
  ): Promise<boolean> {
    if (isPending) return false;
    const seen = seenReport();
    if (!seen) return false;
    isPending = true;
    try {
      const { key, report, isCurrent } = seen;
      await issueDocument({
        as,
        authorize: (actions) => authorizeShellReport(key, actions, isCurrent),
        prepare: () => prepare(report, isCurrent),
        issue: (prepared) => issue(prepared, report),
      });
      return true;
    } catch (error) {
      if (seen.isCurrent()) toast(reasonOf(error, say('unknown error')));
      else if (seen.isShown()) {
        toast('The figures changed while this was being prepared. Check the report and try again.');
      }
      return false;
    } finally {
      isPending = false;
    }
  }

  async function exportReportCSV(): Promise<void> {
    shell.drawWholeReport();
    if (isPart() && !(await drawRest())) return;
    await issueReport(
      'file',
      (report) => reportCSV(report, owner()),
      (content, { n }) => saveFile(nameOf(n, 'csv'), content, CSV),
    );
  }

  /** A business whose letterhead can't be had just now still prints its figures, under its name. */
  async function paperNow(isCurrent: () => boolean): Promise<ReportPaper> {
    const made = `${fmt.date(stamp())} ${fiscalTime(platform.clock.now())}`;
    try {
      const { identity, note } = await shell.confirmedLetterhead(isCurrent);
      return { ...owner(), identity, note, made };
    } catch (error) {
      if (!isCurrent()) throw error;
      return { ...owner(), made };
    }
  }

  async function exportReportPrintable(): Promise<void> {
    if (isPending) return;
    shell.drawWholeReport();
    if (isPart() && !(await drawRest())) return;
    if (!seenReport()) return;
    // Only a press may open a tab, and the answer about the rights comes too late for that.
    const tab = platform.phone?.files ? null : globalThis.open('', '_blank');
    const isIssued = await issueReport(
      'print',
      async (report, isCurrent) => {
        const content = printableReport(report, await paperNow(isCurrent));
        tab?.document.write(content);
        tab?.document.close();
        if (tab) await platform.timers.wait(PRINT_AFTER_MS);
        return content;
      },
      (content, { n }) => (tab ? tab.print() : saveFile(nameOf(n, 'html'), content, 'text/html;charset=utf-8')),
    );
    if (!isIssued) tab?.close();
  }

  async function exportLedger(button: HTMLButtonElement): Promise<void> {
    if (button.disabled) return;
    // Rows are read when somebody looks. If others have sold since the page was drawn, they don't come to its total.
    shell.redrawPage('ledger');
    const ledger = shell.shownLedger();
    if (!ledger) {
      toast('This ledger has no figures to export yet');
      return;
    }
    const lease = documentLease(platform.page);
    const isCurrent = () => lease() && shell.shownLedger()?.figures === ledger.figures && isPageShown('ledger');
    button.disabled = true;
    try {
      const rows = ledger.rows();
      await issueDocument({
        as: 'file',
        authorize: (actions) => authorizeShellReport('gl', actions, isCurrent),
        prepare: () => rows,
        issue: () => saveFile(nameOf(S.ledTitle || 'ledger', 'csv'), shell.toCSV(LEDGER_COLUMNS, rows), CSV),
      });
    } catch (error) {
      toast(reasonOf(error, say('unknown error')));
    } finally {
      button.disabled = false;
    }
  }

  onTap('#repCsv', exportReportCSV);
  onTap('#repPrint', exportReportPrintable);
  onTap('#ledCsv', exportLedger);

  return { saveFile, stamp, exportReportCSV, exportReportPrintable, authorizeShellReport };
}
