import { onceShown } from '../../../platform/once-shown.ts';
import type { NavigationNeeds } from '../../../services/frame/shell-navigation.ts';
import { send } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { pageOf } from '../../../shared/pages.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Which page is shown, and the way back. */
export interface RoutingFunctions {
  /** `push` false is a step back or one that the system takes. `routeHash` is the address of a module route. */
  go(id: string, push?: boolean, routeHash?: string): void;
  /** For a tap that does nothing else: a phone shows the page's head at once, and what fills it follows. */
  goByTap(id: string): void;
  /** False when there was nowhere to go. */
  shellBack(): boolean;
  /** The id of the page on screen. */
  shownPage(): string | undefined;
  /** Whether the signed-in role may open the page. */
  mayOpen(id: string): boolean;
  /** The query of the address with which the page was opened. */
  routeParameters(id: string): string | undefined;
  /** Rises with every change of page. */
  routeRevision(): number;
  /** Back to the dashboard and nothing behind it. */
  forgetRoutes(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends RoutingFunctions {}
}

/** Whoever taps on a dead line hears soon that the page isn't there. */
const LONGEST_WAIT_MS = 5_000;

export function installRouting(shell: Shell): RoutingFunctions {
  const { $, $$, S, callIfThere, platform } = shell;
  const { toast, drawers, bookVersion, modulePage, mountedAt, mountModule, drawArrival, drawAfterPaint } = shell;
  const { onTap } = formControls(shell);
  const stack = ['dashboard'];
  const needs: NavigationNeeds = {
    $,
    $$,
    stack,
    toast,
    drawers,
    bookVersion,
    modulePage,
    mountedAt,
    mountModule,
    drawArrival,
    drawAfterPaint,
    scrolledTo: () => scrolled,
    isTapped: () => isTapped,
  };
  const parameters = new Map<string, string>();
  let revision = 0;
  let scrolled = 0;
  let isTapped = false;

  const isSignedIn = () => S.authed || S.offlineSession;
  const isInside = () => isSignedIn() && !callIfThere('bookLocked');
  const identity = () => globalThis.ZarlenTenantSession?.context();
  const shownPage = () => $('.page.on')?.id.slice('p-'.length);

  function noteScroll(): void {
    scrolled = $('#main')?.scrollTop ?? 0;
  }

  function mayOpen(id: string): boolean {
    const person = identity();
    return !person || globalThis.ZarlenWorkspace?.allowed(id, person.role) !== false;
  }

  function go(asked: string, push = true, routeHash?: string): void {
    if (callIfThere('openInstead', asked, !push)) return;
    const id = asked === 'report' && !$('#repTitle')?.textContent?.trim() ? 'reports' : asked;
    const leave = () => openPage(id, push, routeHash);
    if (id === shownPage() || !globalThis.ZarlenDismissal?.guardRoute(leave, { isPage: push })) leave();
  }

  /** Nobody is asked again whether they want to leave, however long the server takes to say what may be opened. */
  function openPage(id: string, push: boolean, routeHash?: string, isModuleKnown = false): void {
    noteScroll();
    if (!mayOpen(id)) {
      shell.toast('This screen is not available for your role');
      return;
    }
    const rights = globalThis.ZarlenBusinessAccess;
    if (rights && !rights.snapshot() && !rights.pageAllowed(id, modulePage(id)?.path)) {
      const refuse = () => {
        noteScroll();
        globalThis.DodevaVhellNavigation?.go(needs, id, push);
      };
      const inTime = Promise.race([rights.refresh(), platform.timers.wait(LONGEST_WAIT_MS)]);
      void onceAnswered(inTime, (policy) => (policy ? openPage(id, push, routeHash) : refuse()));
      return;
    }
    if (openedInitial()) return;
    // The module may have been turned on at another device since.
    if (!isModuleKnown && S.authed && S.online && gateOf(id)) {
      const inTime = Promise.race([shell.refreshMerchantModules(), platform.timers.wait(LONGEST_WAIT_MS)]);
      return void onceAnswered(inTime, () => openPage(id, push, routeHash, true));
    }
    if (id !== 'selectedrecord') callIfThere('forgetSelectedRecord');
    if (push || routeHash !== undefined) openWith(id, routeHash?.split('?')[1]);

    const gate = gateOf(id);
    const target = gate ? placeOfGate() : id;
    // What is said there comes on top of the page.
    if (gate) isTapped = false;
    if (push && $(`#p-${target}`)) globalThis.DodevaVearchNavigation?.navigate(target);
    revision += 1;
    callIfThere('keepHandoffOf', target);
    send(platform.page, 'zarlen:route-change');
    callIfThere('dailyCloseReminderReview');
    if (target === 'sync') callIfThere('keptRecordsUI');
    globalThis.DodevaVhellNavigation?.go(needs, target, push);
    const shown = shownPage();
    if (gate && shown) shell.showModuleGate(shown, gate);
    // The menu can wait for the page, of which a phone shows the head first.
    onceShown(platform.timers, () => onceShown(platform.timers, () => callIfThere('updateWorkspaceMenu')));
    if (target === 'dashboard') callIfThere('deferDashboardTrends');
    if (isInside()) globalThis.DodevaVearchNavigation?.restoreInitial();
  }

  /** After a reload the page that was open comes in place of the first one, not after it. */
  function openedInitial(): boolean {
    const navigation = globalThis.DodevaVearchNavigation;
    if (!navigation?.hasInitial() || !isInside()) return false;
    const before = revision;
    navigation.restoreInitial();
    return revision !== before;
  }

  /** A new device first hears from the server what its person may see. Whoever has gone elsewhere meanwhile stays there. */
  async function onceAnswered<Answer>(answer: Promise<Answer>, goOn: (answer: Answer) => void): Promise<void> {
    revision += 1;
    const person = businessOwner(() => [revision]);
    const answered = await answer;
    if (person.holds()) goOn(answered);
  }

  /** A screen that was opened for one record doesn't stand for the whole page later. */
  function openWith(id: string, query: string | undefined): void {
    if (parameters.get(id) === query) return;
    if (query) parameters.set(id, query);
    else parameters.delete(id);
    // What is asked for by name is drawn for it.
    if (query || modulePage(id)?.redraw !== 'never') shell.forgetMountedModules(id);
  }

  /** What to say in place of a page whose module is off. */
  function gateOf(id: string): { text: string; module: string } | null {
    const page = shell.modulePage(id);
    const module = page?.module ?? pageOf(id)?.module;
    if (!module || shell.moduleIsEnabled(module)) return null;
    if (pageOf(id)?.offersModule && globalThis.ZarlenBusinessAccess?.pageAllowed(id) !== false) return null;
    return { text: shell.moduleGateText(page, id, module), module };
  }

  const placeOfGate = () =>
    callIfThere('hasScreen', 'capabilities') && mayOpen('capabilities') ? 'capabilities' : 'dashboard';

  function shellBack(): boolean {
    if (!isSignedIn()) return false;
    const search = globalThis.DodevaVearchNavigation;
    if (search && shownPage() === 'selectedrecord') {
      search.back();
      return true;
    }
    if (search?.backPage()) return true;
    if (stack.length < 2) return false;
    shell.tap();
    stack.pop();
    go(stack.at(-1) ?? 'dashboard', false);
    return true;
  }

  const dismissal = () => globalThis.ZarlenDismissal;
  dismissal()?.setRouteBack(() => dismissal()?.guardRoute(shellBack) || shellBack());
  onTap('#backBtn', () => dismissal()?.back() ?? shellBack());

  return {
    go,
    goByTap(id) {
      isTapped = true;
      try {
        go(id);
      } finally {
        isTapped = false;
      }
    },
    shellBack,
    shownPage,
    mayOpen,
    routeParameters: (id) => parameters.get(id),
    routeRevision: () => revision,
    forgetRoutes() {
      stack.splice(0, stack.length, 'dashboard');
      parameters.clear();
    },
  };
}
