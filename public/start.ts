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
import { installSyncAppliers } from './local/sync-appliers/sync-appliers.ts';
import { installUnconfirmedSaves } from './local/unconfirmed-saves.ts';
import { installShell } from './modules/offline-app.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import { installAccountingPdf } from './services/accounting-pdf-writer.ts';
import { installHttpClient } from './services/api/http-client.ts';
import { installApiBase } from './services/api-base.ts';
import { installAuditLogger } from './services/audit-logger.ts';
import { installBoardPack } from './services/board-pack.ts';
import { installBookLock } from './services/book-lock.ts';
import { installBusinessCapabilities } from './services/business-capabilities-screen.ts';
import { installCommandDrafts } from './services/command-drafts.ts';
import { installConflictApi } from './services/conflict-api.ts';
import { installDeviceApi } from './services/device-api.ts';
import { installDeviceRebuild } from './services/device-rebuild.ts';
import { installDirectorMetrics } from './services/director-metrics.ts';
import { installDismissal } from './services/dismissal.ts';
import { installFinancialDisplay } from './services/financial-display.ts';
import { installForestLedger } from './services/forest-ledger.ts';
import { installFutureDate } from './services/future-date.ts';
import { installHydration } from './services/hydrate.ts';
import { installLedgerSummaryContract } from './services/ledger-summary-contract.ts';
import { installOfflineAdapter } from './services/local-database-adapter.ts';
import { installLocalJournalRecovery } from './services/local-journal-recovery.ts';
import { installLocalRouter } from './services/local-router.ts';
import { installMerchantI18n } from './services/merchant-i18n.ts';
import { installNetworkManager } from './services/network-manager.ts';
import { installNumberKeys } from './services/number-keys.ts';
import { installOfflineAuth } from './services/offline-auth.ts';
import { installOfflineCommands } from './services/offline-commands-queue.ts';
import { installOfflineCopies } from './services/offline-copies.ts';
import { installOfflineDownload } from './services/offline-download.ts';
import { installOfflineSales } from './services/offline-sales-registration.ts';
import { installPerformanceLog } from './services/performance-log.ts';
import { installPermissions } from './services/permissions.ts';
import { installPullBook } from './services/pull-book.ts';
import { installSecondTap } from './services/second-tap.ts';
import { installAccessibility } from './services/shell-accessibility.ts';
import { installAskReconnect } from './services/shell-ask-reconnect.ts';
import { installAuthControls } from './services/shell-auth-controls.ts';
import { installBuildActions } from './services/shell-build-actions.ts';
import { installBuildOps } from './services/shell-build-ops.ts';
import { installCalc } from './services/shell-calc.ts';
import { installChartShapedFile } from './services/shell-chart-shaped-file.ts';
import { installConfirmCounterSaleStorage } from './services/shell-confirm-counter-sale-storage.ts';
import { installDeveloperTools } from './services/shell-developer-tools.ts';
import { installDocumentMoney } from './services/shell-document-money.ts';
import { installGstUI } from './services/shell-gst-ui.ts';
import { installImport } from './services/shell-import.ts';
import { installImportAllData } from './services/shell-import-all-data.ts';
import { installImportOpeningBalances } from './services/shell-import-opening-balances.ts';
import { installModulePagesInstaller } from './services/shell-install-module-pages.ts';
import { installInterfaceMode } from './services/shell-interface-mode.ts';
import { installLearnServerTaxRate } from './services/shell-learn-server-tax-rate.ts';
import { installModuleLifecycle } from './services/shell-module-lifecycle.ts';
import { installModuleStyles } from './services/shell-module-styles.ts';
import { installShellNavigation } from './services/shell-navigation.ts';
import { installOpeningBalanceLine } from './services/shell-opening-balance-line.ts';
import { installPartyPaymentPreview } from './services/shell-party-payment-preview.ts';
import { installPartyShapedFile } from './services/shell-party-shaped-file.ts';
import { installPosScreen } from './services/shell-pos.ts';
import { installPosMoney } from './services/shell-pos-money.ts';
import { installPosting } from './services/shell-posting.ts';
import { installPullOnce } from './services/shell-pull-once.ts';
import { installRefreshCounterStock } from './services/shell-refresh-counter-stock.ts';
import { installRefreshSyncBadges } from './services/shell-refresh-sync-badges.ts';
import { installRestoreVerifiedBackup } from './services/shell-restore-verified-backup.ts';
import { installReviewedJournal } from './services/shell-reviewed-journal.ts';
import { installSaveFile } from './services/shell-save-file.ts';
import { installSignUpForm } from './services/shell-signup.ts';
import { installStartFreshOnServer } from './services/shell-start-fresh-on-server.ts';
import { installStock } from './services/shell-stock.ts';
import { installSyncBuckets } from './services/shell-sync-buckets.ts';
import { installSyncScreenService } from './services/shell-sync-screen.ts';
import { installToMinor } from './services/shell-to-minor.ts';
import { installUploadRun } from './services/shell-upload-run.ts';
import { installWorkspace } from './services/shell-workspace.ts';
import { installWriteClient } from './services/shell-write-client.ts';
import { installWriteView } from './services/shell-write-view.ts';
import { installStepUp } from './services/step-up.ts';
import { installSubmissionRecovery } from './services/submission-recovery.ts';
import { installSyncPresentation } from './services/sync-presentation.ts';
import { installReconciliation } from './services/sync-reconciliation.ts';
import { installReconciliationEvidence } from './services/sync-reconciliation-evidence.ts';
import { installSyncStatusManager } from './services/sync-status-manager.ts';
import { installSyncUpload } from './services/sync-upload.ts';
import { installTenantSession } from './services/tenant-session.ts';
import { installUndo } from './services/undo-stack.ts';
import { installUploader } from './services/uploader.ts';
import { installVault } from './services/vault.ts';
import { installVoiceInput } from './services/voice-input.ts';
import { installAccountingIntegrity } from './shared/accounting-integrity.ts';
import { installMoney } from './shared/money.ts';
import { installPayBlock } from './shared/pay-block.ts';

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
  installSyncAppliers,
  installSync,
  installBridgeSync,
  installTenantSession,
  installCommandDrafts,
  installLocalJournalRecovery,
  installOfflineAuth,
  installNetworkManager,
  installStepUp,
  installFutureDate,
  installSyncUpload,
  (platform) => installUploader(platform, import.meta.url),
  installPullBook,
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
  installOfflineDownload,
  installConflictApi,
  installDeviceApi,
  installSyncStatusManager,

  // Translations.
  installMerchantI18n,

  // The shell's services, then the guards with which the shell registers itself.
  installLedgerSummaryContract,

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
  installVoiceInput,
  installNumberKeys,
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
  installDirectorMetrics,
]);
