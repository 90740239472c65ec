/**
 * The units of the page, in the order in which they start. A unit finds on the page what was installed above it; what
 * stands below it, it looks up when it needs it. Page modules are not here: they load when their page is first opened.
 */
import { installInOrder } from './boot/startup/units.ts';
import { installDatabaseIntegrity } from './local/database-integrity.ts';
import { installDeviceBook } from './local/device-book.ts';
import { installDeviceBookEncryption } from './local/device-book-encryption.ts';
import { installLocalDatabase } from './local/local-database.ts';
import { installOfflineEngine } from './local/offline-engine.ts';
import { installBridgeSync } from './local/sync/bridge-sync.ts';
import { installSync } from './local/sync/install-sync.ts';
import { installUnconfirmedSaves } from './local/unconfirmed-saves.ts';
import { installShell } from './modules/offline-app.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import { installConflictApi } from './services/api/conflict-api.ts';
import { installDeviceApi } from './services/api/device-api.ts';
import { installFutureDate } from './services/api/future-date.ts';
import { installHttpClient } from './services/api/http-client.ts';
import { installNetworkManager } from './services/api/network-manager.ts';
import { installPerformanceLog } from './services/api/performance-log.ts';
import { installStepUp } from './services/api/step-up.ts';
import { installSyncUpload } from './services/api/sync-upload.ts';
import { installApiBase } from './services/api-base.ts';
import { installApprovalNews } from './services/approvals/approval-news.ts';
import { installAuditLogger } from './services/book/audit-logger.ts';
import { installBookLock } from './services/book/book-lock.ts';
import { installCanonicalProjections } from './services/book/canonical-projections.ts';
import { installDeviceRebuild } from './services/book/device-rebuild.ts';
import { installFirstGoods } from './services/book/first-goods.ts';
import { installHydration } from './services/book/hydrate.ts';
import { installPullBook } from './services/book/pull-book.ts';
import { installPullOnce } from './services/book/shell-pull-once.ts';
import { installVault } from './services/book/vault.ts';
import { installAiEntry } from './services/commands/ai-entry.ts';
import { installVoiceEntry } from './services/commands/voice-entry.ts';
import { installVoiceInput } from './services/commands/voice-input.ts';
import { installVoiceRecommendations } from './services/commands/voice-recommendations.ts';
import { installEmptyFields } from './services/dialogs/empty-fields.ts';
import { installNarrowChoices } from './services/dialogs/narrow-choices.ts';
import { installNumberKeys } from './services/dialogs/number-keys.ts';
import { installSecondTap } from './services/dialogs/second-tap.ts';
import { installDismissal } from './services/dismissal.ts';
import { installSaveFile } from './services/files/shell-save-file.ts';
import { installFinancialDisplay } from './services/financial-display.ts';
import { installForestLedger } from './services/forest-ledger.ts';
import { installDateFields } from './services/forms/date-fields.ts';
import { installWriteClient } from './services/forms/shell-write-client.ts';
import { installWriteView } from './services/forms/shell-write-view.ts';
import { installBuildActions } from './services/frame/shell-build-actions.ts';
import { installModulePagesInstaller } from './services/frame/shell-install-module-pages.ts';
import { installInterfaceMode } from './services/frame/shell-interface-mode.ts';
import { installModuleStyles } from './services/frame/shell-module-styles.ts';
import { installShellNavigation } from './services/frame/shell-navigation.ts';
import { installWorkspace } from './services/frame/shell-workspace.ts';
import { installChartShapedFile } from './services/imports/shell-chart-shaped-file.ts';
import { installImport } from './services/imports/shell-import.ts';
import { installImportAllData } from './services/imports/shell-import-all-data.ts';
import { installImportOpeningBalances } from './services/imports/shell-import-opening-balances.ts';
import { installOpeningBalanceLine } from './services/imports/shell-opening-balance-line.ts';
import { installPartyShapedFile } from './services/imports/shell-party-shaped-file.ts';
import { installRestoreVerifiedBackup } from './services/imports/shell-restore-verified-backup.ts';
import { installStartFreshOnServer } from './services/imports/shell-start-fresh-on-server.ts';
import { installLocalJournalRecovery } from './services/ledger/local-journal-recovery.ts';
import { installPosting } from './services/ledger/shell-posting.ts';
import { installReviewedJournal } from './services/ledger/shell-reviewed-journal.ts';
import { installLedgerSummaryContract } from './services/ledger-summary-contract.ts';
import { installMerchantI18n } from './services/merchant-i18n.ts';
import { installManualMessage } from './services/messages/manual-message.ts';
import { installReminderContract } from './services/messages/reminder-contract.ts';
import { installReminderTemplate } from './services/messages/reminder-template.ts';
import { installLocalRouter } from './services/offline/local-router.ts';
import { installOfflineCommands } from './services/offline/offline-commands-queue.ts';
import { installOfflineSales } from './services/offline/offline-sales-registration.ts';
import { installRestaurantOrders } from './services/offline/restaurant-orders-queue.ts';
import { installOfflineCopies } from './services/offline-copies.ts';
import { installOfflineDownload } from './services/offline-download.ts';
import { installOfflineAdapter } from './services/older/local-database-adapter.ts';
import { installAccountingPdf } from './services/papers/accounting-pdf-writer.ts';
import { installPartyBalanceContract } from './services/parties/party-balance-contract.ts';
import { installPartyContext } from './services/parties/party-context.ts';
import { installPartyPaymentPreview } from './services/parties/shell-party-payment-preview.ts';
import { installPermissions } from './services/permissions.ts';
import { installCommandDrafts } from './services/recovery/command-drafts.ts';
import { installBoardPack } from './services/reports/board-pack.ts';
import { installDashboardExpenses } from './services/reports/dashboard-expenses.ts';
import { installDirectorMetrics } from './services/reports/director-metrics.ts';
import { installDashboardVisuals } from './services/reports/financial-picture.ts';
import { installBusinessCapabilities } from './services/rights/business-capabilities-screen.ts';
import { installOfflineAuth } from './services/session/offline-auth.ts';
import { installAskReconnect } from './services/session/shell-ask-reconnect.ts';
import { installAuthControls } from './services/session/shell-auth-controls.ts';
import { installSignUpForm } from './services/session/shell-signup.ts';
import { installUploader } from './services/session/uploader.ts';
import { installDeveloperTools } from './services/settings/shell-developer-tools.ts';
import { installAccessibility } from './services/shell-accessibility.ts';
import { installConfirmCounterSaleStorage } from './services/shell-confirm-counter-sale-storage.ts';
import { installModuleLifecycle } from './services/shell-module-lifecycle.ts';
import { installRefreshCounterStock } from './services/shell-refresh-counter-stock.ts';
import { installStock } from './services/shell-stock.ts';
import { installSubmissionRecovery } from './services/submission-recovery.ts';
import { installBuildOps } from './services/sync/shell-build-ops.ts';
import { installRefreshSyncBadges } from './services/sync/shell-refresh-sync-badges.ts';
import { installSyncBuckets } from './services/sync/shell-sync-buckets.ts';
import { installSyncScreenService } from './services/sync/shell-sync-screen.ts';
import { installUploadRun } from './services/sync/shell-upload-run.ts';
import { installSyncPresentation } from './services/sync/sync-presentation.ts';
import { installReconciliation } from './services/sync/sync-reconciliation.ts';
import { installReconciliationEvidence } from './services/sync/sync-reconciliation-evidence.ts';
import { installSyncStatusManager } from './services/sync/sync-status-manager.ts';
import { installFiledReturnNote } from './services/taxes/filed-return-note.ts';
import { installGstUI } from './services/taxes/shell-gst-ui.ts';
import { installLearnServerTaxRate } from './services/taxes/shell-learn-server-tax-rate.ts';
import { installTenantSession } from './services/tenant-session.ts';
import { installPosScreen } from './services/till/shell-pos.ts';
import { installPosMoney } from './services/till/shell-pos-money.ts';
import { installUndo } from './services/undo-stack.ts';
import { installDeviceDate } from './services/values/device-date.ts';
import { installCalc } from './services/values/shell-calc.ts';
import { installDocumentMoney } from './services/values/shell-document-money.ts';
import { installToMinor } from './services/values/shell-to-minor.ts';
import { installAccountingIntegrity } from './shared/accounting-integrity.ts';
import { installMoney } from './shared/money.ts';
import { installPayBlock } from './shared/pay-block.ts';

// The array holds functions, not results, so building it installs nothing; `browserPlatform()` is
// called once here, and its result goes in with the list. Static imports are evaluated before this
// statement, so top-level code in a unit's module runs before the first install and can't count on
// anything installed here. A new unit needs a place in the array below whatever it reads while it
// installs; the place of its import doesn't matter for that. Three entries are wrapped in arrows
// because they take `import.meta.url`: it is the address of this module, not of the unit's own, so
// moving this entry module changes what they receive.
installInOrder(browserPlatform(), [
  // The server's address and the log of its answers, before anything asks the server.
  () => installApiBase(import.meta.url),
  installPerformanceLog,

  // The offline engine, money and the rules that the server shares.
  installOfflineEngine,
  installMoney,
  installPayBlock,
  installAccountingIntegrity,
  installAuditLogger,

  // The device book, its sync, its lock and vault; the tenant session, the uploader, refresh and rebuild.
  installLocalDatabase,
  installDeviceBookEncryption,
  (platform) => installDeviceBook(platform, import.meta.url),
  installBookLock,
  installVault,
  installUnconfirmedSaves,
  installOfflineSales,
  installLocalRouter,
  installDatabaseIntegrity,
  installSync,
  installBridgeSync,
  installTenantSession,
  installCommandDrafts,
  installLocalJournalRecovery,
  installOfflineAuth,
  installNetworkManager,
  installDeviceDate,
  installStepUp,
  installFutureDate,
  installSyncUpload,
  (platform) => installUploader(platform, import.meta.url),
  installApprovalNews,
  installPullBook,
  installFirstGoods,
  installHydration,
  installDeviceRebuild,
  installReconciliationEvidence,
  installReconciliation,
  installSubmissionRecovery,
  installOfflineAdapter,
  installHttpClient,

  // The server's screens without a connection: dated copies, and changes that wait.
  installOfflineCopies,
  installOfflineCommands,
  installRestaurantOrders,
  installOfflineDownload,
  installConflictApi,
  installDeviceApi,
  installSyncStatusManager,

  // Translations.
  installMerchantI18n,

  // The shell's services, then the guards with which the shell registers itself.
  installLedgerSummaryContract,
  installManualMessage,
  installPartyBalanceContract,
  installPartyContext,
  installReminderContract,
  installReminderTemplate,

  installDocumentMoney,
  installAccountingPdf,
  installToMinor,
  installWriteClient,
  installWriteView,
  installPosting,
  installReviewedJournal,
  installPartyPaymentPreview,
  installCalc,
  installPosMoney,
  installPosScreen,
  installConfirmCounterSaleStorage,
  installRefreshCounterStock,
  installStock,
  installDashboardExpenses,
  installDashboardVisuals,
  installLearnServerTaxRate,
  installGstUI,
  installRefreshSyncBadges,
  installSyncBuckets,
  installBuildActions,
  installBuildOps,
  installUploadRun,
  installPullOnce,
  installSyncPresentation,
  installSyncScreenService,
  installAskReconnect,
  installAuthControls,
  installSignUpForm,
  installImportAllData,
  installRestoreVerifiedBackup,
  installStartFreshOnServer,
  installSaveFile,
  installChartShapedFile,
  installPartyShapedFile,
  installOpeningBalanceLine,
  installImportOpeningBalances,
  installImport,
  installShellNavigation,
  installModulePagesInstaller,
  installModuleLifecycle,
  installModuleStyles,
  installInterfaceMode,
  installDeveloperTools,
  installBusinessCapabilities,
  installWorkspace,
  installPermissions,
  installDateFields,
  installVoiceInput,
  installAiEntry,
  installVoiceEntry,
  installVoiceRecommendations,
  installNarrowChoices,
  installNumberKeys,
  installEmptyFields,
  installFiledReturnNote,
  installSecondTap,
  installDismissal,
  installUndo,

  // The shell. From here on it owns the page.
  installShell,
  installAccessibility,
  installFinancialDisplay,
  installForestLedger,

  // What is drawn into the shell: voice, board pack, projections, dashboard workspace.
  installBoardPack,
  installCanonicalProjections,
  installDirectorMetrics,
]);
