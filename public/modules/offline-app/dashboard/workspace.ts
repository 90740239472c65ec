import { tell } from '../../../core/phrases.ts';
import type { DashboardOperations } from '../../../services/reports/dashboard-operations.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { keepsBooks, worksAtCounter } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** How the dashboard's parts stand beside each other, by the room that the page has, and which of them are open. */
export interface DashboardWorkspaceFunctions {
  composeDashboard(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DashboardWorkspaceFunctions {}
}

type Composition = 'desktop' | 'tablet' | 'mobile';

const compositionFor = (width: number): Composition => (width >= 1000 ? 'desktop' : width >= 600 ? 'tablet' : 'mobile');

/** The parts that a person opens and closes, by the names of these choices. */
const FOLDS = { dashboardOperations: 'dashboard_operations', dashboardTrends: 'dashboard_trends' } as const;

export function installDashboardWorkspace(shell: Shell): DashboardWorkspaceFunctions {
  const { $, S, platform } = shell;
  const home = $('#p-dashboard');
  const bar = $('.dash-workspace');
  const foldOf = (id: string) => $<HTMLDetailsElement>(`#${id}`);

  /** The width of the page as the browser last said it. To ask would have it lay out the page twice. */
  let room = 0;

  function composeDashboard(): void {
    if (!home) return;
    const composition = compositionFor(room || innerWidth);
    if (home.dataset.composition !== composition) {
      home.dataset.composition = composition;
      placeWork(composition === 'desktop');
    }
    for (const [id, choice] of Object.entries(FOLDS)) {
      const fold = foldOf(id);
      // As the person has left it, and otherwise by the room.
      const isOpen = (shell.ownChoice(choice) ?? (composition === 'desktop' ? 'open' : 'closed')) === 'open';
      if (fold && fold.open !== isOpen) fold.open = isOpen;
    }
    showOperations();
  }

  /** Where there is room, what is done every day stands in one row with the other quick actions. */
  function placeWork(isInBar: boolean): void {
    const work = $('#dailyHome');
    if (!work || !bar) return;
    bar.toggleAttribute('data-toolbar', isInBar);
    if (isInBar) $('[data-press]', bar)?.before(work);
    else $('.workspace-dashboard-grid')?.prepend(work);
  }

  function showActions(): void {
    const role = shell.dailyRole();
    const may: Readonly<Record<string, boolean>> = {
      zarlenMic: shell.mayOpen('workspace-voice'),
      zarlenFab: keepsBooks(role) || worksAtCounter(role),
    };
    for (const button of shell.$$('[data-press]', bar ?? undefined)) {
      button.hidden = may[button.dataset.press ?? ''] !== true;
    }
  }

  bar?.addEventListener('click', ({ target }) => {
    const pressed = target instanceof Element && target.closest<HTMLElement>('[data-press]')?.dataset.press;
    // What it opens closes at a tap beside it, and this one is still on its way up.
    if (pressed) platform.timers.after(0, () => $(`#${pressed}`)?.click());
  });
  for (const [id, choice] of Object.entries(FOLDS)) {
    const fold = foldOf(id);
    $('summary', fold ?? undefined)?.addEventListener('click', () => {
      shell.chooseOwn(choice, fold?.open ? 'closed' : 'open');
      shell.exchangeOwnChoices();
    });
  }

  // What only the server says: asked once somebody has it in sight.

  let mounted: { owner: OwnerSnapshot; panel?: DashboardOperations } | undefined;
  let isInSight = false;
  const operations = foldOf('dashboardOperations');
  const place = operations && $('.dash-fold-b', operations);

  function release(): void {
    mounted?.panel?.end();
    mounted = undefined;
    place?.replaceChildren();
  }

  async function mountOperations(): Promise<void> {
    if (!place || !globalThis.ZarlenTenantSession?.context()) return;
    const owner = businessOwner(() => [S.cur, shell.dailyRole()]);
    mounted = { owner };
    const own = mounted;
    const isCurrent = () => mounted === own && owner.holds();
    try {
      const { mountDashboardOperations } = await import('../../../services/reports/dashboard-operations.ts');
      if (!isCurrent()) return;
      own.panel = mountDashboardOperations(place, {
        platform,
        get: async (path) => globalThis.ZarlenUploader?.get(path),
        current: () => isCurrent() && shell.dashboardShown() && operations?.open === true,
        online: shell.ledgerAvailable,
        today: shell.isoToday,
        currency: S.cur,
        mayOpen: shell.mayOpen,
      });
    } catch {
      if (!isCurrent()) return;
      // The next opening tries again.
      mounted = undefined;
      tell(place, 'Dashboard details unavailable. Reopen Home to retry.');
    }
  }

  function showOperations(): void {
    if (!isInSight || !operations?.open || !shell.dashboardShown()) return;
    if (mounted?.owner.holds()) return;
    release();
    void mountOperations();
  }

  function watch(): void {
    if (!place) return;
    new IntersectionObserver((changes) => {
      isInSight = changes.at(-1)?.isIntersecting === true;
      platform.timers.after(0, showOperations);
    }).observe(place);
    const main = home?.closest('.main') ?? home;
    const follow = () => {
      room = main?.clientWidth ?? 0;
      composeDashboard();
    };
    if (main) new ResizeObserver(follow).observe(main);
  }

  watch();
  // Each opening asks anew.
  operations?.addEventListener('toggle', () => operations.open || release());
  onRelease(platform.page, 'identity', () => {
    release();
    showActions();
    composeDashboard();
  });
  // It is told before the page changes.
  listen(platform.page, 'zarlen:route-change', () =>
    queueMicrotask(() => {
      if (shell.dashboardShown()) composeDashboard();
      else release();
    }),
  );

  return { composeDashboard };
}
