import { markTill } from '../../../services/frame/shell-navigation.ts';
import { showSaleKind } from '../../../services/till/till-parts.ts';
import { type CounterState, emptyCounter } from '../../../shared/counter-state.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { sessionKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import { freshChart } from '../book/chart.ts';
import { readSwitches } from '../book/kept-switches.ts';
import { newBusinessSettings, newDocumentCounters } from '../book/records.ts';
import { emptyLists } from '../book/snapshot.ts';
import type { Shell } from '../context.ts';

/** What the shell forgets and opens when the business changes. `boot.ts` calls the first three on their events. */
export interface TenantViewFunctions {
  /**
   * Forgets the business and draws every list empty. What a section keeps of a business in variables of its own, it forgets
   * by itself on `zarlen:tenant-reset`: it hears of it before this redraw.
   */
  clearTenantView(): void;
  /** Opens the book of the business that became active, for an owner or accountant. */
  openTenantView(identity: Readonly<TenantIdentity>): void;
  /** The page is seen again, perhaps as it was before a session ended: locks the shell unless it may be open. */
  checkShownPage(): void;
  releaseCounterDrafts(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TenantViewFunctions {}
  interface ShellStates {
    readonly COUNTER_STATE: CounterState;
  }
}

export function installTenantView(shell: Shell): TenantViewFunctions {
  const { $, $$, D, S, SEQ, COUNTER_STATE, callIfThere, platform } = shell;
  Object.assign(COUNTER_STATE, emptyCounter());
  /** Pages may show something of a business: not yet when somebody signs in on a new page. */
  let hasShown = false;

  function releaseCounterDrafts(): void {
    Object.assign(COUNTER_STATE, emptyCounter());
    const search = $<HTMLInputElement>('#posQ');
    if (search) search.value = '';
    showSaleKind($$('[data-cmode]'), 'walkin');
  }

  /** The next business may have no settings on this device, and must not go on with these. */
  function forgetSettings(): void {
    Object.assign(S, newBusinessSettings(), {
      bizUnsent: false,
      gstUnsent: false,
      gstChosenOn: undefined,
      serverStd: null,
      zeroTaxCode: false,
      taxReviewBlocked: false,
      taxLocationPolicy: null,
      taxReviewedRates: null,
    });
    Object.assign(SEQ, newDocumentCounters());
    globalThis.__zarlenZeroTaxCode = false;
  }

  function forgetScreens(): void {
    callIfThere('forgetMountedModules');
    callIfThere('forgetRoutes');
    for (const host of $$('.mod-host, .attention-list, #repBody')) host.replaceChildren();
    for (const page of $$('.page.on')) page.classList.remove('on');
    markTill();
  }

  return {
    clearTenantView() {
      // Whoever signs out has locked the shell before.
      const wasAtWork = S.authed && $('#dodevaVhell')?.classList.contains('locked') === false;
      // First of all, so that nothing below is ever saved into the book of the business that goes.
      shell.releaseBookStore();
      // Its last saves are under way and hold their key.
      globalThis.ZarlenBookLock?.reset();
      shell.closeSheets();
      shell.lockApp();
      Object.assign(S, { authed: false, offlineSession: false, user: null, tenant: '' });
      emptyLists(D);
      D.accounts = freshChart();
      releaseCounterDrafts();
      forgetScreens();
      forgetSettings();
      if (hasShown) callIfThere('emptyPages');
      hasShown = false;
      if (globalThis.ZarlenUploader?.isAuthenticated() === false) {
        callIfThere('showSource', 'error', 'Your session has ended — sign in again to see ledger figures');
        // After 15 quiet minutes the person is told so on coming back.
        const isIdle = Boolean(platform.storage.session.read(sessionKeys.endedIdle));
        if (wasAtWork && !isIdle) callIfThere('tellSessionEnded');
      }
    },

    openTenantView(identity) {
      if (!fullBookAllowed(identity.role)) return;
      hasShown = true;
      S.tenant = identity.businessName;
      S.cur = identity.currency;
      readSwitches(shell);
      callIfThere('remindOfRegistration');
      void shell.openBook(identity);
    },

    checkShownPage() {
      if (globalThis.ZarlenUploader?.isAuthenticated()) return;
      const person = globalThis.ZarlenTenantSession?.context();
      if (S.offlineSession && person && shell.canonicalFiguresReady()) return;
      shell.lockApp();
    },

    releaseCounterDrafts,
  };
}
