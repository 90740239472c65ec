import { onScreen } from '../../../core/on-screen.ts';
import { ui } from '../../../core.ts';
import { clearStickyDocumentId } from '../../../services/document-identity.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';
import { atEnd } from '../../../shared/at-end.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { PageFunction } from '../../../shared/page.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Bill } from '../../pos/bill.ts';
import type { TillPage } from '../../pos/page.ts';
import { lineId, type OpenTicket } from '../../pos/ticket.ts';

/**
 * Has the shell ask before an open sale is left, unless it still says what it began with: that of a sale that it takes the place
 * of. Gives back what belongs after every change of it.
 */
export function guardLeaving({ root, review, signal }: TillPage, bill: Bill, begun?: OpenTicket): () => void {
  const screen = root.closest('#zarlenRoot .page');
  const guard = globalThis.ZarlenDismissal;
  if (!screen || !guard) return () => undefined;
  const release = guard.register(screen, {
    close() {},
    busy: () => review.busy,
    uncertain: () => review.intent !== null,
    isEmpty: () => begun !== undefined && isSame(begun, bill.ticket()),
    retainDraft: () => review.keep?.(),
    canDiscard: bill.isOpen,
    discard() {
      if (!bill.isOpen()) return;
      clearStickyDocumentId(review);
      bill.clear();
    },
  });
  atEnd(signal, release);
  const settleTaxes = ({ target }: Event) => {
    const way = target instanceof Element && target.closest('a[href*="/settings"]');
    if (!way || !root.contains(way) || !bill.isOpen()) return;
    void review.keep?.();
    guard.markClean(screen);
  };
  // Whoever has to settle the taxes first comes back to this very sale: there is nothing to ask. The guard hears it next.
  window.addEventListener('click', settleTaxes, { capture: true, signal });
  return () => {
    if (bill.ticket().cart.length > 0) guard.markDirty(screen);
    else if (bill.isOpen()) guard.markClean(screen);
  };
}

/** Whether nothing was entered since. How it is taxed may follow the rules of the day, which come later. */
function isSame(begun: OpenTicket, now: OpenTicket): boolean {
  const enteredIn = ({ cart, receipts = [], tender, ...terms }: OpenTicket) => {
    const { date, dueDate, customerId, discount, method, placeId, notes } = terms;
    const lines = cart.map((line) => [lineId(line), line.qty, line.unit_price]);
    const paid = receipts.map(({ payment_method, cash_account_id, amount }) => [
      payment_method,
      cash_account_id,
      amount,
    ]);
    // What was paid in parts is their sum.
    return JSON.stringify([
      lines,
      date,
      dueDate,
      customerId,
      discount,
      method,
      placeId,
      notes,
      paid[0] ? paid : tender,
    ]);
  };
  return enteredIn(begun) === enteredIn(now);
}

/** A sale without goods isn't kept when the person leaves it. */
export function clearWhenLeft({ root, signal }: TillPage, bill: Bill): void {
  /** Nothing was touched since: an empty form that nobody sees needn't be drawn empty again. */
  let clearedOn: string | undefined;
  const forget = () => {
    clearedOn = undefined;
  };
  // The shell chooses a customer by a change without a tap.
  for (const event of ['click', 'input', 'change']) root.addEventListener(event, forget, { capture: true });
  const leave = () => {
    const today = fiscalToday();
    if (clearedOn === today || !bill.isOpen() || bill.ticket().cart.length > 0) return;
    bill.clear(true);
    clearedOn = today;
  };
  listen(window, 'zarlen:route-change', leave, { signal });
}

/**
 * Lets whoever signs in again while the form is open go on with it: it is drawn anew for the new session, with the sale as this
 * device kept it.
 */
export function resumedBySignIn(draw: PageFunction): PageFunction {
  /** Only the form that was opened last goes on. */
  let stop = () => {};
  return async function open(container, params) {
    stop();
    const isOnScreen = onScreen(container);
    const host = container.parentElement;
    const before = personNow();
    const session = businessOwner();
    stop = listen(window, 'zarlen:online-session-ready', () => {
      const shown = host?.isConnected && host.querySelector<HTMLElement>('.new-sale')?.parentElement;
      if (shown && session.holds()) return;
      stop();
      if (!shown || personNow() !== before) return;
      if (!isOnScreen()) shown.dataset.readingFailed = '';
      else open(shown, params).catch((error) => ui.toast(reasonOf(error), 'error'));
    });
    await draw(container, params);
  };
}

function personNow(): string {
  const { tenantId, userId, role, currency } = globalThis.ZarlenTenantSession?.context() ?? {};
  return [tenantId, userId, role, currency].join(' ');
}
