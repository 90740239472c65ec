import { element } from '../../../core/element.ts';
import type { Shell } from '../context.ts';

/** What stands with the list of what needs attention. */
export interface DashboardCheckFunctions {
  /** Brings the list to its place on the dashboard. */
  renderDashboardChecks(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DashboardCheckFunctions {}
}

export function installDashboardChecks({ $ }: Shell): DashboardCheckFunctions {
  return {
    renderDashboardChecks() {
      const list = $('#needsAttention');
      if (!list || list.closest('#p-dashboard')) return;
      const place = element('section', {
        id: 'dashboardAttention',
        class: 'briefing',
        'aria-label': 'Business attention',
        'data-i18n-aria-label': 'Business attention',
      });
      $('#dailyHome')?.after(place);
      place.append(list);
    },
  };
}
