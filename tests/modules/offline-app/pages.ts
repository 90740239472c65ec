/*
 * Puts the shell's page navigation to work on its real markup, with a fixed clock and a signed-in
 * shop owner. Session, uploader and module globals are stubbed first, then the sections are
 * installed over a small ground section that answers for the book without storing anything. Tests
 * drive the result by clicking and read back the shown page and the toast. Much of this lives on
 * globalThis, so each openPages needs a closePages after it.
 */
import { vi } from 'vitest';
import type { BookReadiness } from '../../../public/local/book-readiness.ts';
import { installBusinessType } from '../../../public/modules/offline-app/business-type.ts';
import type { Section } from '../../../public/modules/offline-app/context.ts';
import { installDailyActions } from '../../../public/modules/offline-app/daily/daily-actions.ts';
import { installDelegation } from '../../../public/modules/offline-app/delegation.ts';
import { installWayBack } from '../../../public/modules/offline-app/forms/way-back.ts';
import { installDrawers } from '../../../public/modules/offline-app/frame/drawers.ts';
import { installHandOffs } from '../../../public/modules/offline-app/frame/hand-offs.ts';
import { installModulePageSection } from '../../../public/modules/offline-app/frame/module-pages.ts';
import { installModuleScreens } from '../../../public/modules/offline-app/frame/module-screens.ts';
import { installRouting } from '../../../public/modules/offline-app/frame/routing.ts';
import { installSheets } from '../../../public/modules/offline-app/frame/sheets.ts';
import { installRedraw } from '../../../public/modules/offline-app/redraw.ts';
import { installModulePagesInstaller } from '../../../public/services/frame/shell-install-module-pages.ts';
import { createShellNavigation } from '../../../public/services/frame/shell-navigation.ts';
import { shellMarkup } from '../../../public/services/shell-assets/markup.ts';
import { createModuleLifecycle } from '../../../public/services/shell-module-lifecycle.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

/**
 * Names on globalThis that vi did not stub and therefore would not clear; closePages deletes them
 * one by one.
 */
const PUBLISHED = ['DodevaVhellDismissal', 'ZarlenBusinessPageRoutes', 'DodevaVhellInstallModulePages'];

/** The shell's pages on its own markup, with the owner of a shop signed in. Belongs together with `closePages`. */
export function openPages({ more = [] as readonly Section[], get = async (): Promise<unknown> => [] } = {}) {
  // Nobody opens a page on the minute.
  const platform = fakePlatform({ now: '2026-03-02T09:00:20.000Z' });
  const business = { tenantId: 't1', userId: 'u1', role: 'owner', currency: 'PKR', timezone: 'Asia/Karachi' };
  // An object rather than a number, because the stub reads generation at each call. A test that
  // raises it makes work begun under the old generation look outdated. The business object is
  // likewise shared by session and uploader, so a change to it shows in both.
  const session = { generation: 1 };
  vi.stubGlobal('ZarlenTenantSession', { context: () => business, generation: () => session.generation });
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, session: () => business, get });
  vi.stubGlobal('DodevaVhellNavigation', createShellNavigation(platform));
  vi.stubGlobal('ZarlenModuleLifecycle', createModuleLifecycle());
  vi.stubGlobal('ZarlenModuleStyles', { install: () => true });
  vi.stubGlobal('__ZARLEN_MODULES__', null);
  // Repeated at each opening, since closePages takes the published names away again.
  installModulePagesInstaller();
  const sections = [
    ...[installSheets, installDrawers, installRouting, installHandOffs],
    ...[
      installModuleScreens,
      installModulePageSection,
      installDailyActions,
      installBusinessType,
      installDelegation,
      installWayBack,
    ],
    installRedraw,
  ];
  // Its functions mention shell before that constant is assigned below. This works because they
  // are called later, so none of them may be called while the ground section is being built.
  const ground: Section = () => ({
    bookLocked: () => false,
    persist: vi.fn(() => shell.bookChanged()),
    // Remembers the version at the time of the call. The returned function answers true while the
    // book is still at that version and false once a change has moved it on.
    untilNews() {
      const version = shell.bookVersion();
      return () => shell.bookVersion() === version;
    },
  });
  const shell = openShell(shellMarkup(), [...sections, ground, ...more], platform);
  // The markup starts out locked, so signing in takes both steps: the flag in the state and the
  // class on the shell's root.
  shell.S.authed = true;
  shell.$('#dodevaVhell')?.classList.remove('locked');
  return {
    shell,
    platform,
    business,
    session,
    shown: () => shell.shownPage(),
    said: () => shell.$('#toast')?.textContent,
    click: (selector: string) => shell.$(selector)?.click(),
  };
}

export function closePages() {
  vi.unstubAllGlobals();
  for (const name of PUBLISHED) Reflect.deleteProperty(globalThis, name);
}

/** What a book says of itself once all of it is there. */
export const WHOLE: Extract<BookReadiness, { ready: true }> = {
  ready: true,
  source: 'device',
  currency: 'PKR',
  completedAt: '2026-03-10T07:00:00.000Z',
  cursor: 7,
  pending: 0,
};
