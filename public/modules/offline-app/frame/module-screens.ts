import { CodedError } from '../../../../packages/shared/coded-error.ts';
import { keepForForm } from '../../../services/offline/offline-download-reads.ts';
import type { ModuleLifecycleNeeds } from '../../../services/shell-module-lifecycle.ts';
import { listen } from '../../../shared/events.ts';
import { MODULE_PAGES } from '../../../shared/pages.ts';
import { onReturn } from '../../../shared/release-events.ts';
import type { Shell } from '../context.ts';

/** Drawing the book server's screens, and which of them have to be drawn again. */
export interface ModuleScreenFunctions {
  /** Starts drawing the page; ends when its drawing has ended in any way. */
  mountModule(id: string): Promise<void> | undefined;
  /** The version of the book at which the screen was drawn; undefined when the next visit has to draw it. */
  mountedAt(id: string): number | undefined;
  /** Makes the next visit draw the screen, or every one. */
  forgetMountedModules(id?: string): void;
  /** The connection came or went: marks the drawn screens that have an offline side, but for the one on screen. */
  forgetOfflineScreens(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ModuleScreenFunctions {}
}

export function installModuleScreens(shell: Shell): ModuleScreenFunctions {
  const { $, S, modulePage, platform } = shell;
  const drawnAt = new Map<string, number>();
  /** The screens whose forms have been read for use without a connection, in which session. */
  const formsKept = new Set<string>();
  /** Of the screen that was begun last. An earlier one that ends now is no longer shown. */
  let drawingSince = 0;

  // Services import nothing of the shell, so the one that draws screens is told here all that it needs to know of it.
  const needs: ModuleLifecycleNeeds = {
    modulePage,
    host: (id) => $(`#mh-${id}`),
    section: (id) => $(`#p-${id}`),
    state() {
      const session = globalThis.ZarlenTenantSession;
      const context = session?.context();
      return {
        online: S.online,
        authenticated: globalThis.ZarlenUploader?.isAuthenticated() ?? false,
        generation: session?.generation() ?? 0,
        tenantId: context?.tenantId,
        session,
        context,
        userId: context?.userId,
        role: context?.role,
        book: globalThis.__ZARLEN_V6_LOCAL__,
        locked: shell.bookLocked(),
      };
    },
    async authorizeOffline() {
      const sales = globalThis.__ZarlenOfflineSales;
      if (!sales) {
        const sentence =
          'Offline sales controls are unavailable. Reopen the app online to update and synchronize this business.';
        throw new CodedError('OFFLINE_SALES_MISSING', sentence);
      }
      await sales.authorizeView();
    },
    routes: () => globalThis.ZarlenModules?.routes,
    installStyle() {
      const styles = globalThis.ZarlenModuleStyles;
      if (!styles) throw new CodedError('MODULE_STYLES_MISSING', 'The server-screen style service is unavailable');
      return styles.install();
    },
    params(id) {
      const record = id === 'selectedrecord' ? modulePage(id)?.params : undefined;
      const parameters = new URLSearchParams(record ?? shell.routeParameters(id) ?? modulePage(id)?.params);
      if (id === 'purchases') {
        for (const [name, value] of Object.entries(shell.takeSupplier())) parameters.set(name, value);
      }
      return parameters;
    },
    clearHandoff: (id) => shell.clearHandoff(id),
    mounted(id, value) {
      drawingSince = platform.clock.elapsed();
      if (value) drawnAt.set(id, shell.bookVersion());
      else drawnAt.delete(id);
    },
    ready(id) {
      const duration = Math.round(platform.clock.elapsed() - drawingSince);
      globalThis.__PERF_LOGS__?.recordRender(modulePage(id)?.path ?? '', duration);
      if (id === 'salesnew') shell.applyPendingSaleCustomer();
      const kept = `${id} ${globalThis.ZarlenTenantSession?.generation()}`;
      if (S.online && !formsKept.has(kept)) {
        formsKept.add(kept);
        void keepForForm(id, () => shell.shownPage() === id);
      }
    },
    schedule: (work, delay) => void platform.timers.after(delay, work),
  };

  function mountModule(id: string): Promise<void> | undefined {
    const lifecycle = globalThis.ZarlenModuleLifecycle;
    if (!lifecycle) {
      throw new CodedError('MODULE_LIFECYCLE_MISSING', 'The server-screen lifecycle service is unavailable');
    }
    return lifecycle.mount(needs, id);
  }

  // What a screen offers goes with them.
  listen(platform.page, 'zarlen:modules-changed', () => drawnAt.clear());
  onReturn(platform.page, () => {
    drawnAt.clear();
    mountModule(shell.shownPage() ?? '');
  });

  return {
    mountModule,

    mountedAt: (id) => ($(`#mh-${id} [data-reading-failed]`) ? undefined : drawnAt.get(id)),

    forgetMountedModules(id) {
      if (id) drawnAt.delete(id);
      else drawnAt.clear();
    },

    forgetOfflineScreens() {
      for (const { id, offlineCopy, offlineLocal } of MODULE_PAGES) {
        if ((offlineCopy || offlineLocal) && id !== shell.shownPage()) drawnAt.delete(id);
      }
    },
  };
}
