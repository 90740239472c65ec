import { element } from '../../../core/element.ts';
import { tell } from '../../../core/phrases.ts';
import type { DashboardChecks } from '../../../services/reports/other-checks.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { keepsBooks } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** What stands with the list of what needs attention: the list's place, and the checks that only the server can make. */
export interface DashboardCheckFunctions {
  /** Brings the list to its place on the dashboard, with the checks below it. */
  renderDashboardChecks(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DashboardCheckFunctions {}
}

export function installDashboardChecks(shell: Shell): DashboardCheckFunctions {
  const { $, S, platform } = shell;
  /** The panel stays as the person has left it, whatever is drawn around it, until one of these changes. */
  let mounted: { owner: OwnerSnapshot; panel?: DashboardChecks } | undefined;

  const hasPayroll = () => globalThis.__ZARLEN_MODULES__?.includes('payroll') === true;

  function release(): void {
    mounted = undefined;
    $('#dashboardOtherChecks')?.remove();
  }
  onRelease(platform.page, 'identity', release);
  // It is told before the page changes.
  listen(platform.page, 'zarlen:route-change', () =>
    queueMicrotask(() => shell.dashboardShown() || mounted?.panel?.close()),
  );

  /** The drawer under the bell keeps a list of its own. */
  function placeList(list: HTMLElement): void {
    if (list.closest('#p-dashboard')) return;
    const place = element('section', {
      id: 'dashboardAttention',
      class: 'briefing',
      'aria-label': 'Business attention',
      'data-i18n-aria-label': 'Business attention',
    });
    const copy = element('div', { class: list.className });
    list.before(copy);
    $('.workspace-aging')?.after(place);
    place.append(list);
  }

  async function mount(list: HTMLElement): Promise<void> {
    const owner = businessOwner(() => [S.cur, S.online, shell.dailyRole(), hasPayroll()]);
    mounted = { owner };
    const own = mounted;
    $('#dashboardOtherChecks')?.remove();
    const host = element('div', { id: 'dashboardOtherChecks' });
    list.after(host);
    const isCurrent = () => mounted === own && host.isConnected && owner.holds();
    try {
      const { mountDashboardChecks } = await import('../../../services/reports/other-checks.ts');
      if (!isCurrent()) return;
      own.panel = mountDashboardChecks(host, {
        get: async (path) => globalThis.ZarlenUploader?.get(path),
        current: isCurrent,
        online: shell.ledgerAvailable,
        role: shell.dailyRole(),
        payrollEnabled: hasPayroll(),
        through: shell.isoToday(),
        currency: S.cur,
        hasScreen: shell.hasScreen,
      });
    } catch {
      if (!isCurrent()) return;
      // The next drawing tries again.
      mounted = undefined;
      host.setAttribute('role', 'status');
      tell(host, 'Other business checks are unavailable. Reopen Home to try again.');
    }
  }

  return {
    renderDashboardChecks() {
      const list = $('#needsAttention');
      if (!list) return;
      placeList(list);
      const isSignedIn = S.authed && globalThis.ZarlenTenantSession?.context();
      if (!isSignedIn || !keepsBooks(shell.dailyRole())) release();
      else if (!mounted?.owner.holds()) void mount(list);
    },
  };
}
