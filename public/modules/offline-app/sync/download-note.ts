import type { Shell, ShellGround } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** Until the first download has come to its end, a list without rows may be one that is still to come. */
export const isStillToCome = (shell: Pick<Shell, 'callIfThere'>): boolean => shell.callIfThere('pullCursor') === 0;

/** Stands in place of a number that nobody knows yet. */
export const STILL_TO_COME = 'Your books are still downloading.';

/** The text of a list that has no rows. */
export const noneOrToCome = (shell: Pick<Shell, 'callIfThere'>, none: string): string =>
  isStillToCome(shell) ? STILL_TO_COME : none;

/** Pages on which people would take what is still to come for what isn't there. */
const OF_GOODS = ['pos', 'stock'];
const PAGES = ['dashboard', ...OF_GOODS];

/** Says that the first download isn't at its end; with `retry` that it has stopped. The goods may be there already. */
export function showIncomplete(
  shell: Pick<ShellGround, '$' | 'platform'>,
  hasGoods: boolean,
  retry?: () => void,
): void {
  hideIncomplete(shell);
  for (const page of PAGES) {
    if (hasGoods && OF_GOODS.includes(page)) continue;
    showOnDashboard(shell, {
      id: idOn(page),
      page,
      passes: true,
      text: retry
        ? 'The download of your books was interrupted. Items, stock and figures are not complete.'
        : 'Your books are still downloading. Until then items, stock and figures are not complete.',
      ...(retry && { action: { label: 'Retry', run: retry } }),
    });
  }
}

export const hideIncomplete = (shell: Pick<ShellGround, '$'>): void => hide(shell, PAGES);

/** The till and the stock are complete before the rest. */
export const hideGoodsIncomplete = (shell: Pick<ShellGround, '$'>): void => hide(shell, OF_GOODS);

function hide({ $ }: Pick<ShellGround, '$'>, pages: readonly string[]): void {
  for (const page of pages) $(`#${idOn(page)}`)?.remove();
}

const idOn = (page: string) => `incomplete-${page}`;
