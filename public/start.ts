/**
 * The units of the page, in the order in which they start. A unit finds on the page what was installed above it; what
 * stands below it, it looks up when it needs it. Page modules are not here: they load when their page is first opened.
 */
import { installInOrder } from './boot/startup/units.ts';
import { installDatabaseIntegrity } from './local/database-integrity.ts';
import { installLocalDatabase } from './local/local-database.ts';
import { installOfflineEngine } from './local/offline-engine.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import { installApiBase } from './services/api-base.ts';
import { installBoardPack } from './services/board-pack.ts';
import { installDirectorMetrics } from './services/director-metrics.ts';
import { installFutureDate } from './services/future-date.ts';
import { installMerchantI18n } from './services/merchant-i18n.ts';
import { installNetworkManager } from './services/network-manager.ts';
import { installOfflineAuth } from './services/offline-auth.ts';
import { installStepUp } from './services/step-up.ts';
import { installTenantSession } from './services/tenant-session.ts';
import { installMoney } from './shared/money.ts';
import { installPayBlock } from './shared/pay-block.ts';

installInOrder(browserPlatform(), [
  // The server's address, before anything asks the server.
  () => installApiBase(import.meta.url),

  // The offline engine, money and the rules that the server shares.
  installOfflineEngine,
  installMoney,
  installPayBlock,

  // The device book, its sync, its lock and vault; the tenant session, the uploader, refresh and rebuild.
  installLocalDatabase,
  installDatabaseIntegrity,
  installTenantSession,
  installOfflineAuth,
  installNetworkManager,
  installStepUp,
  installFutureDate,

  // Translations.
  installMerchantI18n,

  // The shell's services, then the guards with which the shell registers itself.

  // The shell. From here on it owns the page.

  // What is drawn into the shell: voice, board pack, projections, dashboard workspace.
  installBoardPack,
  installDirectorMetrics,
]);
