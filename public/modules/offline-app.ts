/** The shell: the front end in which owners and accountants work. */

import { html } from '../core/markup.ts';
import type { Platform } from '../platform/platform.ts';
import { listen } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { installBackups } from './offline-app/book/backups.ts';
import { installBookStore } from './offline-app/book/book-store.ts';
import { installCanonicalRead } from './offline-app/book/canonical-read.ts';
import { installClearLists } from './offline-app/book/clear-lists.ts';
import { installImports } from './offline-app/book/imports.ts';
import { installPinGate } from './offline-app/book/pin-gate.ts';
import { emptyBook, newDocumentCounters, newSettings } from './offline-app/book/records.ts';
import { installRecovery } from './offline-app/book/recovery.ts';
import { installReportFiles } from './offline-app/book/report-files.ts';
import { installRestore } from './offline-app/book/restore.ts';
import { installStorage } from './offline-app/book/storage.ts';
import { installUnsentRecords } from './offline-app/book/unsent-records.ts';
import { installUnsettledDocuments } from './offline-app/book/unsettled-documents.ts';
import { finishStart, openSignIn } from './offline-app/boot.ts';
import { installBusinessType } from './offline-app/business-type.ts';
import { createShell, type Section, type Shell } from './offline-app/context.ts';
import { installCounterBill } from './offline-app/counter/counter-bill.ts';
import { installCounterCheckout } from './offline-app/counter/counter-checkout.ts';
import { installHeldBills } from './offline-app/counter/counter-held-bills.ts';
import { installCounterKeys } from './offline-app/counter/counter-keys.ts';
import { installCounterPolicy } from './offline-app/counter/counter-policy.ts';
import { installCounterReceipt } from './offline-app/counter/counter-receipt.ts';
import { installCounterRefusals } from './offline-app/counter/counter-refusals.ts';
import { installSaleReview } from './offline-app/counter/counter-sale-review.ts';
import { installScanner } from './offline-app/counter/counter-scanner.ts';
import { installCounterScreen } from './offline-app/counter/counter-screen.ts';
import { installCounterStock } from './offline-app/counter/counter-stock.ts';
import { installGoodsSetAside } from './offline-app/counter/goods-set-aside.ts';
import { installNewItem } from './offline-app/counter/new-item.ts';
import { installServerSale } from './offline-app/counter/server-sale.ts';
import { installStockValuation } from './offline-app/counter/stock-valuation.ts';
import { installTillLocation } from './offline-app/counter/till-location.ts';
import { installUnpostedUndo } from './offline-app/counter/unposted-undo.ts';
import { installBottomBar } from './offline-app/daily/bottom-bar.ts';
import { installCapabilities } from './offline-app/daily/capabilities.ts';
import { installDailyActions } from './offline-app/daily/daily-actions.ts';
import { installDailyControls } from './offline-app/daily/daily-controls.ts';
import { installDailyGuards } from './offline-app/daily/daily-guards.ts';
import { installDailyHome } from './offline-app/daily/daily-home.ts';
import { installDueLists } from './offline-app/daily/due-lists.ts';
import { installKhata } from './offline-app/daily/khata.ts';
import { installMessageSheet } from './offline-app/daily/message-sheet.ts';
import { installMessageWording } from './offline-app/daily/message-wording.ts';
import { installMoneySheet } from './offline-app/daily/money-sheet.ts';
import { installMoreScreen } from './offline-app/daily/more-screen.ts';
import { installPartyAdvances } from './offline-app/daily/party-advances.ts';
import { installPartyArchive } from './offline-app/daily/party-archive.ts';
import { installPartyBalances } from './offline-app/daily/party-balances.ts';
import { installPartyDocuments } from './offline-app/daily/party-documents.ts';
import { installPartyNotes } from './offline-app/daily/party-notes.ts';
import { installPartyPage } from './offline-app/daily/party-page.ts';
import { installPartyPapers } from './offline-app/daily/party-papers.ts';
import { installPartyRegisters } from './offline-app/daily/party-registers.ts';
import { installPartyShares } from './offline-app/daily/party-shares.ts';
import { installPartyStatement } from './offline-app/daily/party-statement.ts';
import { installPartyWork } from './offline-app/daily/party-work.ts';
import { installPaymentRequests } from './offline-app/daily/payment-requests.ts';
import { installPaymentVouchers } from './offline-app/daily/payment-vouchers.ts';
import { installQuotations } from './offline-app/daily/quotations.ts';
import { installReminderQueue } from './offline-app/daily/reminder-queue.ts';
import { installReminderReview } from './offline-app/daily/reminder-review.ts';
import { installReminderSchedule } from './offline-app/daily/reminder-schedule.ts';
import { installSetupGuide } from './offline-app/daily/setup-guide.ts';
import { installActionCentre } from './offline-app/dashboard/action-centre.ts';
import { installAttention } from './offline-app/dashboard/attention.ts';
import { installBriefing } from './offline-app/dashboard/briefing.ts';
import { installDashboard } from './offline-app/dashboard/dashboard.ts';
import { installDashboardChecks } from './offline-app/dashboard/dashboard-checks.ts';
import { installDirectorView } from './offline-app/dashboard/director-view.ts';
import { installLedgerSource } from './offline-app/dashboard/ledger-source.ts';
import { installTrends } from './offline-app/dashboard/trends.ts';
import { installDashboardWorkspace } from './offline-app/dashboard/workspace.ts';
import { installDelegation } from './offline-app/delegation.ts';
import { installExactFields } from './offline-app/exact-fields.ts';
import { installFacade } from './offline-app/facade.ts';
import { installAccountForms } from './offline-app/forms/account-forms.ts';
import { installAccountHeads } from './offline-app/forms/account-heads.ts';
import { installAssetForms } from './offline-app/forms/asset-forms.ts';
import { installDirectorForms } from './offline-app/forms/director-forms.ts';
import { installDispatchForm } from './offline-app/forms/dispatch-form.ts';
import { installDocumentLetterhead } from './offline-app/forms/document-letterhead.ts';
import { installEntryDraft } from './offline-app/forms/entry-draft.ts';
import { installEntryForms } from './offline-app/forms/entry-forms.ts';
import { installItemForm } from './offline-app/forms/item-forms.ts';
import { installItemValuation } from './offline-app/forms/item-valuation.ts';
import { installLocalDocuments } from './offline-app/forms/local-documents.ts';
import { installPartyForms } from './offline-app/forms/party-forms.ts';
import { installReceiveStock } from './offline-app/forms/receive-stock.ts';
import { installRedirectForms } from './offline-app/forms/redirect-forms.ts';
import { installReturnForm } from './offline-app/forms/return-form.ts';
import { installWayBack } from './offline-app/forms/way-back.ts';
import { installAppearance } from './offline-app/frame/appearance.ts';
import { installCreateSheet } from './offline-app/frame/create-sheet.ts';
import { installDrawers } from './offline-app/frame/drawers.ts';
import { installHandOffs } from './offline-app/frame/hand-offs.ts';
import { installModulePageSection } from './offline-app/frame/module-pages.ts';
import { installModuleScreens } from './offline-app/frame/module-screens.ts';
import { installRouting } from './offline-app/frame/routing.ts';
import { installSearch } from './offline-app/frame/search.ts';
import { installSearchHistory } from './offline-app/frame/search-history.ts';
import { installSheets } from './offline-app/frame/sheets.ts';
import { installStorageAdvice } from './offline-app/frame/storage-advice.ts';
import { installWorkspaceMenu } from './offline-app/frame/workspace-menu.ts';
import { installKernel } from './offline-app/kernel.ts';
import { installAgedParties } from './offline-app/ledgers/aged-parties.ts';
import { installAgeingPages } from './offline-app/ledgers/ageing-pages.ts';
import { installCashPage } from './offline-app/ledgers/cash-page.ts';
import { installChartPage } from './offline-app/ledgers/chart-page.ts';
import { installEntryDialog } from './offline-app/ledgers/entry-dialog.ts';
import { installLedgerPage } from './offline-app/ledgers/ledger-page.ts';
import { installLittleHelpers } from './offline-app/little-helpers.ts';
import { installLookups } from './offline-app/lookups.ts';
import { installMissingScreens } from './offline-app/missing-screens.ts';
import { installCashWarning } from './offline-app/money/cash-warning.ts';
import { installJournalContext } from './offline-app/money/journal-context.ts';
import { installJournalVoucher } from './offline-app/money/journal-voucher.ts';
import { installLocalPayments } from './offline-app/money/local-payments.ts';
import { installMoneyForms } from './offline-app/money/money-forms.ts';
import { installMoneyJournal } from './offline-app/money/money-journal.ts';
import { installPartyPayments } from './offline-app/money/party-payments.ts';
import { installQuickVoice } from './offline-app/money/quick-voice.ts';
import { installSpokenEntry } from './offline-app/money/spoken-entry.ts';
import { installUnconfirmedEntries } from './offline-app/money/unconfirmed-entries.ts';
import { installVoiceHandOff } from './offline-app/money/voice-hand-off.ts';
import { installPublishedFunctions } from './offline-app/published-functions.ts';
import { installPublishedServices } from './offline-app/published-services.ts';
import { installRedraw } from './offline-app/redraw.ts';
import { installDocumentLists } from './offline-app/registers/document-lists.ts';
import { installJournalPage } from './offline-app/registers/journal-page.ts';
import { installReversals } from './offline-app/registers/reversals.ts';
import { installAssetPage } from './offline-app/reports/asset-page.ts';
import { installBoardPackPage } from './offline-app/reports/board-pack-page.ts';
import { installPayrollPage } from './offline-app/reports/payroll-page.ts';
import { installProductionPage } from './offline-app/reports/production-page.ts';
import { installReportHub } from './offline-app/reports/report-hub.ts';
import { installReportNeeds } from './offline-app/reports/report-needs.ts';
import { installReportScreen } from './offline-app/reports/report-screen.ts';
import { installStockRegisters } from './offline-app/reports/stock-registers.ts';
import { installBusinessSwitch } from './offline-app/session/business-switch.ts';
import { installCreateRights } from './offline-app/session/create-rights.ts';
import { installForgottenPassword } from './offline-app/session/forgotten-password.ts';
import { installLeaving } from './offline-app/session/leaving.ts';
import { installLiveSessions } from './offline-app/session/live-sessions.ts';
import { installOfflineEntry } from './offline-app/session/offline-entry.ts';
import { installReconnect } from './offline-app/session/reconnect.ts';
import { installRecoveryCodes } from './offline-app/session/recovery-codes.ts';
import { installSecondStep } from './offline-app/session/second-step.ts';
import { installSession } from './offline-app/session/session.ts';
import { installSignIn } from './offline-app/session/sign-in.ts';
import { installSignOut } from './offline-app/session/sign-out.ts';
import { installSignUp } from './offline-app/session/sign-up.ts';
import { installTenantView } from './offline-app/session/tenant-view.ts';
import { installTwoStep } from './offline-app/session/two-step.ts';
import { installBusinessTimeZone } from './offline-app/settings/business-time-zone.ts';
import { installOwnChoices } from './offline-app/settings/own-choices.ts';
import { installServerSettings } from './offline-app/settings/server-settings.ts';
import { installTaxRateChoice } from './offline-app/settings/tax-rate-choice.ts';
import { installTaxSettings } from './offline-app/settings/tax-settings.ts';
import { installTaxState } from './offline-app/settings/tax-state.ts';
import { installDeviceMerge } from './offline-app/sync/device-merge.ts';
import { installPendingSubmissions } from './offline-app/sync/pending-submissions.ts';
import { installWriteThrough } from './offline-app/sync/post-documents.ts';
import { installPull } from './offline-app/sync/pull.ts';
import { installRecordMarks } from './offline-app/sync/record-marks.ts';
import { installServerRefusals } from './offline-app/sync/server-refusals.ts';
import { installSyncScreen } from './offline-app/sync/sync-screen.ts';
import { installUpload } from './offline-app/sync/upload.ts';

/**
 * Declared with var because TypeScript adds only a var to the type of globalThis; with let or
 * const the reads and writes through globalThis below would not type-check.
 */
declare global {
  /** Starts the shell once the page is parsed. True when it runs, now or by an earlier call; never throws. */
  var bootOfflineApp: (() => boolean) | undefined;
  // Set as soon as the markup is mounted and not taken back when the build fails, so one page gets
  // one attempt at a shell. A call that found no markup leaves it unset and may be repeated.
  var __dodevaVhellStarted: boolean | undefined;
}

/** The sign-in screen has the page for itself while the server says whether somebody is still signed in, at most so long. */
const LONGEST_ALONE_MS = 100;
/** Then it gets a frame or two in which to appear. */
const PAINT_MS = 32;
/** Who types meanwhile waits no longer than this, and for the section that is being built. */
const BUILDS_AT_ONCE_MS = 16;

/** What the sign-in screen shows. It is there before everything else. */
const SIGN_IN: readonly Section[] = [installSignIn, installSession];

/** In the order in which they are built: each may use what stands above it while it is being built. */
const SECTIONS: readonly Section[] = [
  installRecovery,
  installKernel,
  installExactFields,
  installCanonicalRead,
  installLookups,
  installLittleHelpers,
  installSheets,
  installDrawers,
  installRouting,
  installAppearance,
  installBusinessTimeZone,
  installServerSettings,
  installOwnChoices,
  installHandOffs,
  installModuleScreens,
  installModulePageSection,
  installMissingScreens,
  installBusinessSwitch,
  // Daily pages: the clicks on their buttons are theirs alone.
  installDailyActions,
  installDailyControls,
  installDailyGuards,
  installBottomBar,
  installMoreScreen,
  installDailyHome,
  installMoneySheet,
  installSetupGuide,
  installCapabilities,
  installMessageSheet,
  installMessageWording,
  installPartyBalances,
  installPartyRegisters,
  installPartyArchive,
  installKhata,
  installPartyPage,
  installPartyWork,
  installPartyNotes,
  installPartyPapers,
  installPartyDocuments,
  installPartyStatement,
  installPartyAdvances,
  installQuotations,
  installPaymentRequests,
  installPaymentVouchers,
  installDueLists,
  installReminderReview,
  installReminderSchedule,
  installReminderQueue,
  installPartyShares,
  installWorkspaceMenu,
  installMoneyJournal,
  // Ledger, fixed assets, payroll, report cards.
  installChartPage,
  installLedgerPage,
  installCashPage,
  installAgedParties,
  installAgeingPages,
  installEntryDialog,
  installDocumentLists,
  installJournalPage,
  installReversals,
  installReportNeeds,
  installReportHub,
  installReportScreen,
  installBoardPackPage,
  installStockRegisters,
  installProductionPage,
  installAssetPage,
  installPayrollPage,
  installEntryForms,
  installEntryDraft,
  installWayBack,
  installCashWarning,
  installCreateRights,
  installSpokenEntry,
  // Each adds its forms.
  installJournalVoucher,
  installMoneyForms,
  installLocalPayments,
  installUnconfirmedEntries,
  installPartyPayments,
  installAccountHeads,
  installAccountForms,
  installPartyForms,
  installItemForm,
  installItemValuation,
  installAssetForms,
  installReceiveStock,
  installUnsettledDocuments,
  installUnsentRecords,
  installDispatchForm,
  installReturnForm,
  installDirectorForms,
  installRedirectForms,
  installCreateSheet,
  installQuickVoice,
  installVoiceHandOff,
  installOfflineEntry,
  installSyncScreen,
  installBusinessType,
  installDelegation,
  // The counter.
  installUnpostedUndo,
  installCounterBill,
  installCounterScreen,
  installHeldBills,
  installNewItem,
  installScanner,
  installCounterStock,
  installGoodsSetAside,
  installStockValuation,
  installLocalDocuments,
  installCounterPolicy,
  installCounterRefusals,
  installSaleReview,
  installDocumentLetterhead,
  installCounterReceipt,
  installServerSale,
  installCounterCheckout,
  installCounterKeys,
  installTaxState,
  installTaxRateChoice,
  installTillLocation,
  installTaxSettings,
  installSecondStep,
  installSignUp,
  installRecoveryCodes,
  installTwoStep,
  installLiveSessions,
  installForgottenPassword,
  installReconnect,
  installSignOut,
  installTenantView,
  installStorageAdvice,
  installBookStore,
  installPinGate,
  installRedraw,
  installDeviceMerge,
  installDashboard,
  installLedgerSource,
  installAttention,
  installDashboardChecks,
  installActionCentre,
  installBriefing,
  installDirectorView,
  installTrends,
  installDashboardWorkspace,
  installWriteThrough,
  installRecordMarks,
  installUpload,
  installPull,
  installStorage,
  installJournalContext,
  installReportFiles,
  installRestore,
  installBackups,
  installImports,
  installClearLists,
  installSearchHistory,
  installSearch,
  installPendingSubmissions,
  installFacade,
  installPublishedFunctions,
  installPublishedServices,
  installLeaving,
  installServerRefusals,
  finishStart,
];

/** From here on the shell owns the page: the hosted front end, which starts later, only lends it its screens. */
export function installShell(platform: Platform): void {
  // An object that another script has put here keeps its other entries; only a missing one is
  // created. This happens at once, before any wait for the page, so that owns can be read before
  // the shell is built.
  globalThis.DodevaVhell ??= {};
  globalThis.DodevaVhell.owns = true;
  // Tells later callers how the start went. It turns true once the sign-in screen is open and
  // false again if the build fails, even long after bootOfflineApp has returned true.
  let runs = false;

  // Mounts the markup, opens the sign-in screen and leaves the other sections to buildTheRest, so
  // it returns before they are built. True from the first call therefore means that the sign-in
  // screen is open, not that the shell is complete.
  function bootOfflineApp(): boolean {
    // Keeps a second call from building a second shell over the first. While the first call is
    // still opening the sign-in screen, runs is false, so a call from within it gets false.
    if (globalThis.__dodevaVhellStarted) return runs;
    const early = globalThis.ZarlenEarlyShell;
    const root = early?.mount();
    // The started mark isn't set and the hosted front end isn't hidden yet, so after leaving here
    // a later call can try again.
    if (!early || !root) {
      console.error('[zarlenapp] the shell markup did not load');
      return false;
    }
    globalThis.__dodevaVhellStarted = true;
    // release comes before the build and deliver after it, once the sign-in screen is open; keep
    // the two on their sides of the build.
    early.release();
    hideHostedFrontEnd();
    // Serves two moments: the catch below, while this function still runs, and buildTheRest, whose
    // timers and listeners fail after the try has been left and could not reach its catch.
    const fail = (error: unknown) => {
      runs = false;
      console.error('[zarlenapp] init failed', error);
      offerReload(root);
    };
    try {
      const shell = buildShell(platform, root);
      // Not awaited: the promise is only handed on, so that the build can begin when it settles or
      // when the longest wait is over.
      const isAnswered = openSignIn(shell);
      // Set before buildTheRest, so that a failure in there has the last word and runs ends as
      // false.
      runs = true;
      // The mark is optional: without DodevaVtartup the call is skipped and the start goes on.
      globalThis.DodevaVtartup?.mark('login-ready');
      // Only sets up listeners and a wait, then returns; no section is built during this call.
      buildTheRest(shell, isAnswered, fail);
    } catch (error) {
      fail(error);
      return false;
    }
    // Reached only when the sign-in screen opened without an error: the catch above returns first,
    // so after such a failure nothing is delivered.
    early.deliver();
    return true;
  }

  // Published before either way of starting, so that other scripts find it under its global name
  // whether or not the page is parsed yet.
  publish('bootOfflineApp', bootOfflineApp);
  // What starts after this script belongs to the page before the shell is built.
  if (globalThis.__zarlenDomPending ?? document.readyState === 'loading') {
    // With __zarlenDomPending true the start waits, and with false it goes ahead even while
    // readyState says 'loading'. Only when the flag is null or undefined does readyState decide.
    document.addEventListener('DOMContentLoaded', bootOfflineApp, { once: true });
  } else {
    // A deferred script, or a module script that isn't async, normally runs with readyState
    // already 'interactive' and DOMContentLoaded still to come, so without the flag it starts here
    // and doesn't wait for the event.
    bootOfflineApp();
  }
}

/**
 * Gathers the empty book, the settings and the counters into one shell for the sections to share.
 * SIGN_IN goes in apart from SECTIONS because bootOfflineApp opens the sign-in screen before
 * buildNext has been called even once.
 */
function buildShell(platform: Platform, root: HTMLElement): Shell {
  // The book starts empty, and a frozen object could not take in records later.
  const D = publish('D', emptyBook(), { freeze: false });
  return createShell({ platform, root, D, S: newSettings(platform), SEQ: newDocumentCounters() }, SIGN_IN, SECTIONS);
}

/**
 * The sign-in screen can be used while the rest is built behind it, a little at a time. Whoever is faster, by a tap or with
 * a session that still holds, waits for all of it: each section hears of the business from the first moment.
 */
function buildTheRest(shell: Shell, isAnswered: Promise<void>, fail: (error: unknown) => void): void {
  const { clock, page, timers } = shell.platform;
  // Shared by the timer, the click and the tenant reset. After the first error it shuts all three
  // off, so attempt reports one failure and no section is built on top of one that is missing.
  let hasFailed = false;

  // The background build goes through here whichever way it is set off, since an error thrown in a
  // timer or a listener comes too late for the try in bootOfflineApp. It gives no result, so a
  // caller can't tell from it whether the build went well.
  function attempt(build: () => void): void {
    if (hasFailed) return;
    try {
      build();
    } catch (error) {
      // Set before fail is called, so that nothing fail sets off can start the build again.
      hasFailed = true;
      fail(error);
    }
  }

  // Builds sections until the time is used up, then asks for another turn by a timer, until
  // buildNext has nothing more to give. An error ends the chain, because attempt catches it before
  // a new timer is set.
  function buildOn(): void {
    const end = clock.elapsed() + BUILDS_AT_ONCE_MS;
    attempt(() => {
      while (shell.buildNext()) {
        // The clock is read after a section, never in the middle of one, so a slow section
        // overruns the limit. With sections of 5 ms the checks come at 5, 10, 15 and 20: the first
        // three go on, the fourth is past 16 and ends the turn after four sections.
        if (clock.elapsed() < end) continue;
        // Even a wait of 0 ends this task first, which gives the browser a chance to handle typing
        // and to paint before the next sections.
        timers.after(0, buildOn);
        return;
      }
    });
  }

  // Builds what is still left in one go, without minding the time. A background turn that comes
  // later finds nothing to build and sets no further timer.
  const complete = () => attempt(shell.complete);
  // Before the control hears of it: whatever it leads to is there. Who only types waits for nothing.
  const hear = ({ target }: Event) => target instanceof HTMLInputElement || complete();
  // Capturing on the root puts this ahead of the listeners on the controls inside it, so a tapped
  // button finds its sections built. A tap in an input builds nothing, since typing needs none of
  // them. The listener stays on afterwards, so shell.complete must bear being called again with
  // nothing left to do.
  shell.root.addEventListener('click', hear, { capture: true });
  // The first word of a business that opens. Who begins to listen only now doesn't hear it any more.
  const prepare = () => attempt(() => shell.complete() && shell.clearTenantView());
  // Clearing waits until complete gives a true result, so that it reaches the sections that were
  // just built; if building throws, the clearing is skipped too. Listening once is enough: by then
  // the remaining sections have been built or the build has failed.
  listen(page, 'zarlen:tenant-reset', prepare, { once: true });
  // The wait ends with the server's answer or after 100 ms, whichever comes first, and 32 ms are
  // added for painting. An answer after 30 ms starts the build at about 62, no answer at about
  // 132. A tap on a button or a business that opens doesn't wait for this and builds at once.
  Promise.race([isAnswered, timers.wait(LONGEST_ALONE_MS)]).then(() => timers.after(PAINT_MS, buildOn));
}

/** Also what is drawn later: the rule stands above styles that elements carry themselves. */
function hideHostedFrontEnd(): void {
  // The style rule below applies only under this class, so the two belong together: without the
  // class on the root element the rule hides nothing.
  document.documentElement.classList.add('zarlen-shell-owns');
  // The id marks the style as already there, so a second call adds no duplicate. Adding the class
  // twice changes nothing either.
  if (document.getElementById('riridarez-legacy-off')) return;
  const style = document.createElement('style');
  style.id = 'riridarez-legacy-off';
  // The class must stand before each id, since a comma in CSS separates whole selectors. The list
  // begins '.zarlen-shell-owns #loginContainer,.zarlen-shell-owns #app'; an id without the prefix
  // would be hidden with or without the class.
  const others = ['#loginContainer', '#app', '#localBanner', '#fab'].map((id) => `.zarlen-shell-owns ${id}`);
  // Called without an argument, join sets the commas that a selector list needs. Without
  // !important, a display value in an element's own style attribute would win over this rule.
  style.textContent = `${others.join()} { display: none !important; }`;
  document.head.append(style);
}

/** The sign-in screen stands there without what it leads to: say so instead of letting somebody press in vain. */
function offerReload(root: HTMLElement): void {
  // Comes before the search for the box, so that taps are stopped even when the page has no place
  // for the message. Capturing on the root catches them before the controls inside do.
  root.addEventListener('click', stopUnlessReload, { capture: true });
  const box = root.querySelector('#inErr');
  // Without the box there is neither message nor button, and the failure shows only in the
  // console.
  if (!box) return;
  // What the box held before is replaced. The data-reload attribute must match the selector in
  // stopUnlessReload; otherwise the one button offered here would be stopped like the others.
  box.innerHTML = html`<div class="warnbox" role="alert">
    <span data-i18n="The app did not initialize properly.">The app did not initialize properly.</span>
    <button type="button" class="btn" data-reload data-i18n="Retry">Retry</button>
  </div>`;
}

/**
 * Lets a click through only if it lies on or inside an element with data-reload; closest finds the
 * button even when the tap hits something within it. A target that isn't an element is stopped as
 * well.
 */
function stopUnlessReload(event: Event): void {
  // This keeps the event from the controls below the root and from listeners added to the root
  // after this one. It doesn't cancel the browser's own response, so a tapped checkbox still
  // changes.
  if (!(event.target instanceof Element) || !event.target.closest('[data-reload]')) event.stopImmediatePropagation();
}
