import type { Shell } from './context.ts';

/** Lets the browser ask before the page is closed or reloaded while something would go with it. */
export function installLeaving(shell: Shell): Record<string, never> {
  const { S, COUNTER_STATE: bill, callIfThere, platform } = shell;

  /** Without a PIN a browser keeps no book, so what wasn't sent is nowhere else. */
  function wouldLoseWork(): boolean {
    const queue = callIfThere('bookSessionOnly') ? callIfThere('queueSnapshot') : undefined;
    return Boolean(queue?.pending || queue?.held);
  }

  platform.page.window.addEventListener('beforeunload', (event) => {
    // Who signs out, or locks the books, was asked already.
    if (!(S.authed || S.offlineSession) || callIfThere('bookLocked')) return;
    if (bill.cart.length > 0 || bill.saleReview || wouldLoseWork()) event.preventDefault();
  });
  return {};
}
