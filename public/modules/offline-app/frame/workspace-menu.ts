import type { Shell } from '../context.ts';
import { worksWithServer } from '../dashboard/ledger-source.ts';

/** The menu, the top bar and the business switcher. */
export interface WorkspaceMenuFunctions {
  /** Repaints the menu after a change of screen, role or module. */
  updateWorkspaceMenu(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends WorkspaceMenuFunctions {}
}

/** Install it after all that adds pages to the menu: it turns the plain list into groups, once. */
export function installWorkspaceMenu(shell: Shell): WorkspaceMenuFunctions {
  const { S, drawers, moduleIsEnabled, switchBusiness } = shell;
  const session = () => globalThis.ZarlenTenantSession;
  const uploader = () => globalThis.ZarlenUploader;
  globalThis.ZarlenWorkspace?.install({
    context: () => session()?.context() ?? null,
    generation: () => session()?.generation() ?? 0,
    get: async (path) => uploader()?.get(path),
    online: () => worksWithServer(S),
    hasScreen: (id) => shell.callIfThere('hasScreen', id) ?? true,
    moduleEnabled: moduleIsEnabled,
    businessType: () => S.biz,
    drawers,
    openForm: (kind) => shell.callIfThere('openForm', kind),
    switchBusiness,
  });
  return { updateWorkspaceMenu: () => globalThis.ZarlenWorkspaceUI?.update() };
}
