import { say } from '../../../core/phrases.ts';
import { keptByPage } from '../../../services/offline/kept-by-page.ts';
import { isKeptByPageOnly } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { Shell } from '../context.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';
import { leftBehind } from './reconnect.ts';

export interface LeavingFunctions {
  /** The person knows what goes with this page, and has agreed. */
  leaveUnasked(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends LeavingFunctions {}
}

const LEFT_BEHIND = 'leftBehind';

/** Lets the browser ask before the page is closed or reloaded while something would go with it. */
export function installLeaving(shell: Shell): LeavingFunctions {
  const { S, COUNTER_STATE: bill, callIfThere, platform } = shell;
  let hasAgreed = false;
  /** Beside the book that is open now, the page keeps one of which nobody was asked. */
  let keepsAnother = false;
  const keepsUnsentWork = () => globalThis.ZarlenDB?.keepsUnsentWork() ?? false;

  /** What wasn't sent may be nowhere else. */
  function wouldLoseWork(): boolean {
    const queue = isKeptByPageOnly() ? callIfThere('queueSnapshot') : undefined;
    return Boolean(queue?.pending || queue?.held);
  }

  platform.page.window.addEventListener('beforeunload', (event) => {
    // Their session ended by itself, and what they never sent waits here until they sign in again.
    if ((keepsAnother || !hasAgreed) && keepsUnsentWork()) event.preventDefault();
    if (!hasAgreed && keptByPage() > 0) event.preventDefault();
    // They are shown once, right after a sign-up also over the sign-in screen.
    if (shell.$('#codesSheet.on')) event.preventDefault();
    // Who signs out, or locks the books, was asked already.
    if (!(S.authed || S.offlineSession) || callIfThere('bookLocked')) return;
    const losesBill = bill.cart.length > 0 && !callIfThere('areBillsKept');
    if (losesBill || bill.saleReview || wouldLoseWork()) event.preventDefault();
  });
  listen(platform.page, 'zarlen:book-ready', () => {
    keepsAnother = keepsUnsentWork();
  });

  // A session that ends may leave work behind, and the next sign-in opens the business that was used last.

  const waiting = new Map<string, Readonly<TenantIdentity>>();
  function note(pending: number | null): void {
    const business = globalThis.ZarlenTenantSession?.context();
    if (!business || pending === null) return;
    if (pending > 0) waiting.set(business.tenantId, business);
    else waiting.delete(business.tenantId);
  }
  listen(platform.page, 'zarlen:sync-presented', ({ pending }) => note(pending));
  // What the screen says may be some seconds old, and the last sale younger.
  let leftBy: string | undefined;
  listen(platform.page, 'zarlen:tenant-leaving', () => {
    const pending = callIfThere('queueSnapshot')?.pending ?? null;
    note(pending);
    const person = globalThis.ZarlenTenantSession?.context();
    if (pending && person && fullBookAllowed(person.role)) leftBy = person.email;
  });
  listen(platform.page, 'zarlen:tenant-active', ({ tenantId, userId }) => {
    shell.$(`#${LEFT_BEHIND}`)?.remove();
    const left = [...waiting.values()].find((other) => other.userId === userId && other.tenantId !== tenantId);
    if (!left) return;
    const run = () => shell.switchBusiness(left.tenantId).catch((error) => shell.toast(reasonOf(error, String(error))));
    const text = say(leftBehind(left.businessName, keepsUnsentWork()));
    showOnDashboard(shell, { id: LEFT_BEHIND, text, action: { label: 'Switch business', run } });
  });

  function leaveUnasked(): void {
    hasAgreed = true;
    callIfThere('forgetUnsent');
  }
  if (globalThis.DodevaVhell) {
    Object.assign(globalThis.DodevaVhell, {
      leaveUnasked,
      leftBy: () => (!hasAgreed && keepsUnsentWork() ? leftBy : undefined),
    });
  }
  return { leaveUnasked };
}
