import { element } from '../../../core/element.ts';
import { say, tell } from '../../../core/phrases.ts';
import { changeOf } from '../../../services/papers/shell-counter-receipt.ts';
import type { PostedSale } from '../../../services/shell-confirm-counter-sale-storage.ts';
import { hearScans } from '../../../services/till/till-keys.ts';
import { send } from '../../../shared/events.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import { isTextEntry } from '../../../shared/text-entry.ts';
import type { Shell } from '../context.ts';

/** A sale that was posted, while it isn't certain that this device has stored it: the counter waits for it. */
export interface SaleReviewFunctions {
  /** Stores the sale on this device, and finishes it. Never posts it again. */
  confirmCounterSaleStorage(review: PostedSale | null): Promise<void>;
  counterSaleStored(review: PostedSale, isShown: () => boolean): void;
  counterSaleLost(review: PostedSale): void;
  /** Draws how the storing stands, or takes that away again. */
  renderCounterSaleReview(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SaleReviewFunctions {}
}

/**
 * Most sales are stored sooner. Drawing the counter as waiting, and then as ready, would cost a phone more than the storing.
 */
const SHOWN_AFTER_MS = 1_000;

const LOST =
  '{number} was not kept on this device and was not sent. The bill is still here: check it and complete it again.';

export function installSaleReview(shell: Shell): SaleReviewFunctions {
  const { $, COUNTER_STATE: bill, platform } = shell;
  const page = $('#p-pos');
  /** The version of the book before the sale changed it. */
  let version = 0;
  const confirmCounterSaleStorage = shellForwarder(() => globalThis.DodevaVhellConfirmCounterSaleStorage, shell, {
    P: bill,
    queue(changed: readonly unknown[]) {
      version = shell.callIfThere('bookVersion') ?? 0;
      shell.persist(changed);
      shell.callIfThere('autoUpload');
    },
    redrawPage: () => shell.posSold(posted?.cart.map(({ c }) => c) ?? [], version),
  });
  /** The record that the counter waits for, whole. */
  let posted: PostedSale | null = null;

  const status = element('p', { role: 'status' });
  const retry = element('button', { type: 'button', class: 'btn' });
  const box = element('section', { class: 'card sale-end', id: 'posSaleReview' }, element('div', {}, status), retry);
  retry.addEventListener('click', () => void confirmCounterSaleStorage(posted));

  /** The controls that the waiting makes unusable, so that no other is made usable again. */
  const stopped = new Set<Element>();
  /** Stops the timer that shows the waiting. There from its first moment on, also once it is shown. */
  let stopTimer: (() => void) | undefined;
  let isLong = false;

  function renderCounterSaleReview(): void {
    if (!page) return;
    if (posted !== bill.saleReview) posted = null;
    if (!bill.saleReview) {
      stopTimer?.();
      stopTimer = undefined;
      isLong = false;
      box.remove();
      for (const part of stopped) part.removeAttribute('inert');
      stopped.clear();
      return;
    }
    // Until it is posted there is nothing that could be tried again.
    const isBusy = posted?.busy !== false;
    stopTimer ??= platform.timers.after(SHOWN_AFTER_MS, () => {
      isLong = true;
      renderCounterSaleReview();
    });
    if (isBusy && !isLong && !box.isConnected) return;
    // Who sees that the counter waits scans it again.
    early = undefined;
    const complete = $<HTMLButtonElement>('#posComplete');
    if (complete) complete.disabled = true;
    if (!box.isConnected) {
      page.querySelector('.phead')?.after(box);
      box.scrollIntoView({ block: 'start' });
    }
    for (const part of page.children) {
      if (part === box || part.hasAttribute('inert')) continue;
      part.setAttribute('inert', '');
      stopped.add(part);
    }
    tell(
      status,
      ['{number} ·', { number: bill.saleReview.no }],
      isBusy
        ? 'Saving this sale to the device. Keep this ticket open.'
        : 'Device save is not confirmed. Retry saving this sale before taking another bill.',
    );
    tell(retry, 'Retry saving this sale');
    retry.disabled = isBusy;
    box.setAttribute('aria-busy', String(isBusy));
  }

  /** What was scanned while this sale was being stored: it is the next customer's. */
  let early: { readonly sale: string; readonly codes: readonly string[] } | undefined;
  const noteEarly = (code: string) => {
    const { id: sale = '' } = bill.saleReview ?? {};
    early = { sale, codes: [...(early?.sale === sale ? early.codes : []), code] };
  };
  hearScans(document, noteEarly, { capture: true, isTaken: () => !bill.saleReview || box.isConnected });

  function addEarly({ id }: PostedSale): void {
    const { codes } = early?.sale === id ? early : { codes: [] };
    early = undefined;
    for (const code of codes) shell.addTyped(code, { isWhole: true });
    if (page && bill.cart.length > 0) globalThis.ZarlenDismissal?.markDirty(page);
  }

  // Scripts and keys reach what is inert, and until the box is shown nothing is.
  for (const type of ['mousedown', 'click', 'beforeinput', 'input', 'change', 'keydown', 'keyup', 'keypress']) {
    page?.addEventListener(
      type,
      (event) => {
        if (!bill.saleReview || (event.target instanceof Node && box.contains(event.target))) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      { capture: true },
    );
  }

  return {
    renderCounterSaleReview,

    async confirmCounterSaleStorage(review) {
      posted = review;
      const isShown = shell.captureWriteView();
      await confirmCounterSaleStorage(review);
      if (posted && bill.saleReview === posted && isShown()) posted.place.leadTo(retry);
    },

    counterSaleStored(review, isShown) {
      shell.forgetBillOfSale();
      if (!isShown()) return;
      if (page) globalThis.ZarlenDismissal?.markClean(page, { goesOn: true });
      shell.toast(sayStored(review));
      send(platform.page, 'zarlen:counter-sale-saved', review);
      // The receipt goes with the first line of the next bill.
      addEarly(review);
      shell.showCounterSaleDone(review);
      const toSearch = () => review.place.leadTo($('#posQ'), { preventScroll: true });
      // In the next frame, when the browser has laid out the page anyway: the focus would have it do so twice. Out of a field it
      // moves at once, or the rest of a code that is being scanned would be written there.
      if (isTextEntry(document.activeElement)) toSearch();
      else platform.timers.nextFrame(toSearch);
    },

    counterSaleLost({ no }) {
      shell.forgetBillOfSale();
      shell.toast([LOST, { number: no }], LOST_MS);
    },
  };

  function sayStored({ no, amounts, receipt }: PostedSale): string {
    const start = { number: no };
    if (!amounts) {
      const unknown = '{number} · Saved. See its total under Sales before you give a receipt';
      return say([unknown, start]) + shell.savedHere();
    }
    const { total } = amounts;
    const method = say(receipt.payName);
    const change = changeOf(receipt, total);
    const sentence = say(['{number} · {total} by {method}', { ...start, total: shell.posMoney(total), method }]);
    const back = change > 0n ? ` · ${say(['change {amount}', { amount: shell.posMoney(change) }])}` : '';
    return sentence + back + shell.savedHere();
  }
}

const LOST_MS = 8_000;
