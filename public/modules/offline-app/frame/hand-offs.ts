import { isOffered } from '../../../services/dialogs/narrow-choices.ts';
import { isBegun } from '../../../services/live-sale-review.ts';
import { listen } from '../../../shared/events.ts';
import { signedIn } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';

/** A customer or supplier that was chosen on one screen, for the form that opens next. */
export interface HandOffFunctions {
  /** `isNewest`: the form's list has just been read. Who isn't in an older one may be in that. */
  applyPendingSaleCustomer(isNewest?: boolean): void;
  /** The parameters that tell Purchases its supplier. They are given once. */
  takeSupplier(): Record<string, string>;
  /** Drops what waits for this page. */
  clearHandoff(page: string): void;
  /** Drops what waits for any other: it was left before it could take that. */
  keepHandoffOf(page: string): void;
}

/** `id` is the server's. Whoever comes after the business was let go must not get it. */
export interface HandedOver {
  id: string;
  generation: number;
}

declare module '../context.ts' {
  interface ShellFunctions extends HandOffFunctions {}
  interface ShellStates {
    readonly HAND_OFF_STATE: {
      pendingSaleCustomer?: HandedOver | null;
      pendingSupplierPurchase?: HandedOver | null;
    };
  }
}

const IS_ANOTHERS = 'Another sale is open here. Finish it first, then choose this customer for the next one.';

export function installHandOffs(shell: Shell): HandOffFunctions {
  const { $, HAND_OFF_STATE } = shell;
  const isOurs = ({ generation }: HandedOver) => generation === globalThis.ZarlenTenantSession?.generation();

  function applyPendingSaleCustomer(isNewest = false): void {
    const pending = HAND_OFF_STATE.pendingSaleCustomer;
    if (!pending) return;
    if (!isOurs(pending)) {
      HAND_OFF_STATE.pendingSaleCustomer = null;
      return;
    }
    const customers = $<HTMLSelectElement>('#mh-salesnew #saleCustomer');
    if (!customers || customers.disabled) return;
    const isThere = isOffered(customers, pending.id);
    if (!isThere && !isNewest) return;
    HAND_OFF_STATE.pendingSaleCustomer = null;
    if (customers.value === pending.id) return;
    if (isBegun(shell.platform.page, 'invoice', signedIn())) {
      shell.toast(IS_ANOTHERS);
      return;
    }
    if (!isThere) {
      const sentence = 'This customer isn’t uploaded yet. Sync and try again.';
      shell.toast(sentence);
      return;
    }
    customers.value = pending.id;
    customers.dispatchEvent(new Event('change', { bubbles: true }));
  }
  listen(shell.platform.page, 'zarlen:sale-customers-ready', () => applyPendingSaleCustomer(true));

  function clearHandoff(page: string): void {
    if (page === 'purchases') HAND_OFF_STATE.pendingSupplierPurchase = null;
    if (page === 'salesnew') HAND_OFF_STATE.pendingSaleCustomer = null;
    if (page === 'pos') shell.callIfThere('forgetBuyer');
  }

  return {
    applyPendingSaleCustomer,
    clearHandoff,

    takeSupplier() {
      const pending = HAND_OFF_STATE.pendingSupplierPurchase;
      HAND_OFF_STATE.pendingSupplierPurchase = null;
      if (!pending || !isOurs(pending)) return {};
      return { supplierId: pending.id, mode: 'purchase', sessionGeneration: String(pending.generation) };
    },

    keepHandoffOf(page) {
      for (const other of ['purchases', 'salesnew', 'pos']) if (other !== page) clearHandoff(other);
    },
  };
}
