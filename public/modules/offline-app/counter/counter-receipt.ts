import { showWork } from '../../../core/busy-button.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { deliverPdf, documentPlatform } from '../../../services/document-delivery.ts';
import { safeLogo } from '../../../services/papers/letterhead.ts';
import { loadLogo } from '../../../services/papers/loaded-logo.ts';
import { keptLetterhead } from '../../../services/papers/reviewed-letterhead.ts';
import {
  type CounterReceipt,
  changeOf,
  counterReceiptDocument,
  counterReceiptSale,
  receiptFileName,
} from '../../../services/papers/shell-counter-receipt.ts';
import { printThermalReceipt, type ReceiptSettings } from '../../../services/papers/thermal-receipt.ts';
import type { PostedSale } from '../../../services/shell-confirm-counter-sale-storage.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/** The sale that was finished last, at the top of the counter, with its receipt. */
export interface CounterReceiptFunctions {
  showCounterSaleDone(review: PostedSale): void;
  /** The sale with this id was taken back. */
  forgetSaleDone(id: string): void;
  /** The last sale's receipt is no longer offered. */
  hideCounterSaleDone(): void;
  /** The number of a sale that was finished a moment ago, also when the counter has gone since. */
  saleJustDone(): string | undefined;
  /** Prints, shares or saves the last sale's receipt. Never fails: the person is told. */
  counterReceipt(action: ReceiptAction): Promise<void>;
  /** The counter opens: a receipt must come without a connection too. */
  preloadCounterReceipt(): void;
}

type ReceiptAction = 'print' | 'download' | 'share';

declare module '../context.ts' {
  interface ShellFunctions extends CounterReceiptFunctions {}
}

const JUST_DONE_MS = 30_000;
const PAUSE_MS = 2_000;
/** Between the end of the last sale and the goods, in pixels. */
const GAP = 8;
const SAVED_OFFLINE = 'Saved on this device. It uploads by itself when the connection returns.';
const HELD_BY_PAGE = 'Keep this page open until the sale is uploaded, or set a PIN under Sync & Backup.';
const UNCONFIRMED = 'Saved, but its total could not be confirmed here. Check Sales before giving a receipt.';

export function installCounterReceipt(shell: Shell): CounterReceiptFunctions {
  const { $, S, callIfThere, majorOf, platform } = shell;
  const page = $('#p-pos');
  /** The receipt on offer: only of a sale whose posted total is the one that the customer was told. */
  let counterSaleDone: CounterReceipt | null = null;
  let latest: { readonly id: string; readonly no: string; readonly at: number } | undefined;
  let isLoaded = false;

  const box = () => $('#posSaleDone');
  const writer = () => globalThis.ZarlenAccountingPdf;

  const saleJustDone = () => (latest && platform.clock.elapsed() - latest.at < JUST_DONE_MS ? latest.no : undefined);

  function hideCounterSaleDone(): void {
    counterSaleDone = null;
    box()?.remove();
    // Its message would lie over the goods of the next bill.
    if (latest) shell.withdraw(`${latest.no} ·`);
  }

  function showCounterSaleDone({ id, amounts, receipt }: PostedSale): void {
    if (!page) return;
    hideCounterSaleDone();
    latest = { id, no: receipt.no, at: platform.clock.elapsed() };
    const agrees = amounts?.total === receipt.totalMinor;
    if (agrees) counterSaleDone = receipt;
    const change = agrees ? changeOf(receipt, receipt.totalMinor) : 0n;
    page.querySelector('.phead')?.insertAdjacentHTML(
      'afterend',
      html`<section class="card sale-end" id="posSaleDone">
        <div role="alert">
          <p><b>${inMarkup('Sale complete')} · <bdi data-no-i18n>${receipt.no}</bdi></b>
            ${safeHtml(mayTakeBack() ? choice('undo', 'Reverse', 'link') : '')}</p>
          <p><bdi class="num">${receipt.currency} ${shell.posMoney(receipt.totalMinor)}</bdi> · ${inMarkup(receipt.payName)}${safeHtml(receipt.party ? html` · <bdi data-no-i18n>${receipt.party}</bdi>` : '')}</p>
          ${safeHtml(change > 0n ? changeLine(shell.posMoney(change)) : '')}
          ${safeHtml(S.online ? '' : html`<p data-waits>${inMarkup(shell.callIfThere('bookSessionOnly') ? HELD_BY_PAGE : SAVED_OFFLINE)}</p>`)}
          ${safeHtml(agrees ? '' : html`<p role="alert">${inMarkup(UNCONFIRMED)}</p>`)}
        </div>
        <div class="answers">
          ${safeHtml(agrees ? receiptButtons() : '')}${safeHtml(choice('new', 'New sale', 'btn btn--primary'))}
        </div>
      </section>`,
    );
    // In the next frame, when the browser has laid out the page anyway. Asked now, it would have to do so twice.
    platform.timers.nextFrame(() => {
      makeRoom();
      box()?.scrollIntoView({ block: 'nearest' });
    });
  }

  /**
   * In large letters, or without a connection, it is taller than what it may cover. The goods go below it then, and stay there
   * from sale to sale: nobody taps what has just moved.
   */
  function makeRoom(): void {
    const [end, goods] = [box(), $('#posGrid')];
    if (!end || !goods) return;
    if (getComputedStyle(end).position !== 'absolute') {
      giveRoomBack();
      return;
    }
    const covered = end.getBoundingClientRect().bottom - goods.getBoundingClientRect().top;
    const own = Number.parseFloat(getComputedStyle(goods).marginBlockStart) || 0;
    if (covered > 0) goods.style.marginBlockStart = `${own + covered + GAP}px`;
  }

  const giveRoomBack = () => $('#posGrid')?.style.removeProperty('margin-block-start');

  const mayTakeBack = () => globalThis.ZarlenBusinessAccess?.may('POST', '/sales/:id/reverse') !== false;

  function receiptButtons(): string {
    // A phone has no printer of its own: there the button would do nothing.
    if (platform.phone) return writer() ? choice('share', 'Share PDF') : '';
    return choice('print', 'Print receipt') + (writer() ? choice('download', 'Save PDF') : '');
  }

  async function counterReceipt(action: ReceiptAction): Promise<void> {
    const receipt = counterSaleDone;
    if (!receipt) {
      shell.toast('This receipt is no longer available. Open the sale from Sales to print it.');
      return;
    }
    try {
      if (action !== 'print') await deliver(receipt, action);
      else if (!printThermalReceipt(counterReceiptSale(receipt, majorOf), await shopNow())) {
        throw new Error(say('Printing is unavailable on this screen'));
      }
    } catch (error) {
      shell.toast(['Receipt unavailable: {reason}', { reason: reasonOf(error, say('it could not be prepared')) }]);
    }
  }

  /** The letterhead as this device keeps it: a customer at the till doesn't wait for a connection. */
  async function shopNow(): Promise<ReceiptSettings> {
    const kept = () => keptLetterhead(platform.storage.local)?.read();
    // On a new device there is none yet.
    if (!kept() && S.online) await shell.confirmedLetterhead().catch(() => undefined);
    await loadLogo(safeLogo(kept()?.logo));
    return { ...kept(), business_name: S.tenant };
  }

  async function deliver(receipt: CounterReceipt, action: 'download' | 'share'): Promise<void> {
    const isCurrent = () => counterSaleDone === receipt && page?.classList.contains('on') === true;
    const generation = shell.tenantGeneration();
    const delivery = documentPlatform(platform);
    const model = counterReceiptDocument(receipt, { business: S.tenant, online: S.online, majorOf });
    const branded = await shell.withLetterhead(model, isCurrent);
    const bytes = isCurrent() && (await writer()?.render(branded));
    if (!bytes) return;
    await deliverPdf(bytes, receiptFileName(receipt), {
      platform: delivery,
      generation,
      isCurrent,
      action,
    });
  }

  page?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-receipt]') : null;
    if (!button) return;
    shell.tap();
    if (button.dataset.receipt === 'undo') return void shell.reverseDocument('sales', latest?.id ?? '', button);
    if (button.dataset.receipt !== 'new') {
      // The letterhead is read first. Whoever taps again meanwhile wants one receipt.
      if (!button.ariaBusy) showWork(button, counterReceipt(button.dataset.receipt as ReceiptAction));
      return;
    }
    hideCounterSaleDone();
    giveRoomBack();
    $('#posQ')?.focus();
  });
  listen(platform.page, 'zarlen:tenant-reset', hideCounterSaleDone);
  listen(platform.page, 'zarlen:sync-presented', ({ pending, held }) => {
    const waits = box()?.querySelector('[data-waits]');
    if (pending === 0) waits?.remove();
    // The note says that the sale waits to be sent. One that the server refused won't go by itself: the reason stands there instead.
    const refusal = waits && latest && held ? callIfThere('serverRefusalOf', latest.id) : undefined;
    if (refusal) waits?.replaceChildren(say(refusal));
  });
  // Whoever comes back later begins a new bill: the last one would lie over its goods.
  listen(platform.page, 'zarlen:route-change', () => {
    if (saleJustDone()) return;
    hideCounterSaleDone();
    giveRoomBack();
  });
  // The sale may be in the old books only.
  listen(platform.page, 'zarlen:sync-epoch-restored', hideCounterSaleDone);

  return {
    showCounterSaleDone,
    forgetSaleDone: (id) => void (latest?.id === id && hideCounterSaleDone()),
    hideCounterSaleDone,
    saleJustDone,
    counterReceipt,
    async preloadCounterReceipt() {
      if (isLoaded) return;
      isLoaded = true;
      // It holds up a phone for a moment, so it comes in the first pause.
      do await platform.timers.wait(PAUSE_MS);
      while (callIfThere('isAtWork'));
      try {
        await writer()?.load();
        // What was changed on another device since stands on the next receipt.
        if (S.online) await shell.confirmedLetterhead();
      } catch {
        // Tried again when the counter is drawn next.
        isLoaded = false;
      }
    },
  };
}

const changeLine = (amount: string) =>
  html`<p class="sale-end__change">${inMarkup('Change to return')} <b class="num">${amount}</b></p>`;

const choice = (action: string, name: string, kind = 'btn') =>
  html`<button type="button" class="${kind}" data-receipt="${action}">${inMarkup(name)}</button>`;
