import type { ShellGround } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** Where people would take what is missing for what isn't there. */
const PAGES = ['dashboard', 'pos', 'stock'];

/** Says that the first download isn't at its end; with `retry` that it has stopped. */
export function showIncomplete(shell: Pick<ShellGround, '$'>, retry?: () => void): void {
  hideIncomplete(shell);
  for (const page of PAGES) {
    showOnDashboard(shell, {
      id: idOn(page),
      page,
      text: retry
        ? 'The download of your books was interrupted. Items, stock and figures are not complete.'
        : 'Your books are still downloading. Until then items, stock and figures are not complete.',
      ...(retry && { action: { label: 'Retry', run: retry } }),
    });
  }
}

export function hideIncomplete({ $ }: Pick<ShellGround, '$'>): void {
  for (const page of PAGES) $(`#${idOn(page)}`)?.remove();
}

const idOn = (page: string) => `incomplete-${page}`;
