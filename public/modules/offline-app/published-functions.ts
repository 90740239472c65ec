import type { MessageChannel } from '../../shared/manual-message.ts';
import { publishForOthers } from '../../shared/publish.ts';
import { shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { Shell } from './context.ts';

/** Functions of the shell that other pages and the phone application build by a public name. They need no values for it. */
export function installPublishedFunctions(shell: Shell) {
  const functions = {
    // The dashboard.
    RenderAttention: shell.renderAttention,
    RenderActionCentre: shell.renderActionCentre,
    RenderBriefing: shell.renderBriefing,
    RenderDirectorView: shell.renderDirectorView,
    RenderManagementTrends: shell.renderManagementTrends,
    RefreshFromLedger: shell.refreshFromLedger,
    LedgerWarnings: shell.ledgerWarnings,
    // Registers, reports and the chart of accounts.
    RenderTxnDrawn: shell.renderTxn,
    RenderMobileJournals: shell.renderMobileJournals,
    RenderCOADrawn: shell.renderCOA,
    RemapAccountCodes: shell.remapAccountCodes,
    RenderAssets: shell.renderAssets,
    CheckPayrollGate: shell.checkPayrollGate,
    BpDraw: shell.renderBoardPack,
    ExportBoardPackPdf: shell.exportBoardPackPdf,
    /** Says whether there are figures for the reports. */
    BuildHubDrawn() {
      shell.buildHub();
      return shell.canonicalFiguresReady();
    },
    // What posts.
    OpenMoneyJournal: shell.openMoneyJournal,
    PostReturn: shell.postReturn,
    ReverseDocument: shell.reverseDocument,
    // Daily pages.
    RenderDailyHome: shell.renderDailyHome,
    DailyReminderReview: shell.dailyReminderReview,
    DailyScheduleReviewedReminders: shell.dailyScheduleReviewedReminders,
    DailyOpenShareReview: (...given: Parameters<Shell['dailyOpenShareReview']>) =>
      shell.dailyOpenShareReview(...given).element,
    DailyShareReminder: ({ dataset }: HTMLElement, way: MessageChannel) =>
      shell.dailyShareReminder(Number(dataset.value), way),
    DailyShareBalance: shell.dailyShareBalance,
    ExportDailyStatementPdf: shell.issueStatement,
  };

  publishForOthers(
    Object.fromEntries(
      Object.entries(functions).map(([name, call]) => [`DodevaVhell${name}`, shellFunctionModule({}, () => call)]),
    ),
  );
  return {};
}
