/*
 * Shows the dialog after a completed sale: what is to be handed back or is still owed, and the
 * ways to print, save or share the receipt. `showSaleComplete` draws it from the server's answer
 * together with the ticket, then sends each press through `run`, which holds back a second press
 * while the first is at work. Papers are read again when they are asked for, and `checkPosted`
 * stands before a summary. `awaitNextSale` then takes over how the dialog ends.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { messageReviewMarkup, serveMessageReview } from '../../components/message-review.ts';
import type { Page } from '../../components/page.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { fmt, html, icons, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { amountMinor, financialDate } from '../../services/financial-summary.ts';
import { buildReceiptShareText } from '../../services/papers/receipt-share.ts';
import { supportsPdfShare } from '../../services/papers/sale-document.ts';
import { type NamedSale, savedSalePapers } from '../../services/papers/saved-sale-papers.ts';
import { cartChange } from '../../services/pos-cart-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { OWED } from './markup.ts';
import { awaitNextSale } from './next-sale.ts';
import type { PosSale } from './ticket.ts';

export interface CompletedSale {
  readonly page: Page;
  /** The server's answer, which proves the sale. */
  readonly answer: Record<string, unknown>;
  /**
   * Its preview has the currency and what is due, and its ticket the method and the tender; the
   * change is computed from these and not read from the answer.
   */
  readonly ticket: PosSale;
  /** The next customer's first item was scanned while the dialog was open. */
  scanned(code: string): void;
}

/** Says that the sale is saved, and offers its receipt. Every receipt is made from the sale as the server has it now. */
export function showSaleComplete({ page, answer, ticket, scanned }: CompletedSale): void {
  const platform = browserPlatform();
  const { id, invoice_no: number } = answer;

  const dialog = page.dialog();
  // These are the dialog's own and not the page's, so work that ends after the dialog has gone is
  // noticed even while the till is still there.
  const { active, assertActive, get, toast } = dialog;
  const sold = { id: String(id), number: String(number), change: changeOf(ticket) };
  const papers = savedSalePapers(dialog, { ...sold, noun: 'receipt' });
  const markup = markupOf(answer, ticket, { phone: platform.phone !== null, shares: supportsPdfShare(platform) });
  const modal = dialog.open(markup, { small: true });
  const { el } = modal;
  const review = serveMessageReview(dialog, el, { title: 'Receipt summary' });
  // Names without a button on this device simply add nothing: on a phone "download" isn't drawn,
  // and `pdfButtons` holds "pdf" at most.
  const buttons = (...names: string[]) =>
    names.flatMap((name) => [...el.querySelectorAll<HTMLButtonElement>(`[data-do="${name}"]`)]);

  /** Runs with these controls switched off. What goes wrong is told as long as the receipt is there. */
  async function run(controls: readonly HTMLButtonElement[], work: () => Promise<void>) {
    if (!active() || controls.some(({ disabled }) => disabled)) return;
    // Has to be read before the controls are switched off, because the focus may be lost by that.
    const pressed = document.activeElement;
    const switchOff = (isOff: boolean) => {
      for (const control of controls) control.disabled = isOff;
    };
    switchOff(true);
    try {
      await work();
    } catch (error) {
      toast(reasonOf(error, 'Could not prepare receipt PDF'), 'warn');
    }
    if (!active()) return;
    switchOff(false);
    // A control that is switched off loses the focus.
    if (pressed instanceof HTMLElement) focusIfLost(pressed);
  }

  async function download(action: 'download' | 'share'): Promise<void> {
    // Only these two outcomes are told. Any other status passes without a message, and a failure
    // is thrown and told by `run`.
    const status = await papers.deliver('receipt', action);
    if (status === 'download_started') toast('Receipt PDF download started');
    if (status === 'opened_share_sheet') toast('Receipt PDF share sheet opened');
  }

  async function prepareSummary(): Promise<void> {
    // A summary that is already open is only shown again, without asking the server.
    if (review.isShown) return review.show();
    const [sale, settings] = await Promise.all([papers.read(''), get('/settings')]);
    // The dialog may have been closed while both answers were on their way.
    assertActive();
    checkPosted(sale);
    review.show(buildReceiptShareText(sale, isRecord(settings) ? settings : {}));
  }

  // Both buttons make the same PDF, so they are switched off together: saving can't start while
  // sharing is still at work.
  const pdfButtons = buttons('download', 'pdf');
  // The keys are the values of `data-do` in the markup. A click beside the buttons finds no entry
  // and does nothing.
  const ACTIONS: Readonly<Record<string, () => Promise<void>>> = {
    print: () => run(buttons('print'), () => papers.print('thermal')),
    summary: () => run(buttons('summary'), prepareSummary),
    download: () => run(pdfButtons, () => download('download')),
    pdf: () => run(pdfButtons, () => download('share')),
  };
  el.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-do]') : null;
    void ACTIONS[button?.dataset.do ?? '']?.();
  });

  awaitNextSale(modal, scanned);
}

/** Only what is posted goes to a customer. */
function checkPosted({ status, sale_date, currency, total_exact: total, paid_exact: paid }: NamedSale): void {
  if (status !== 'posted') throw new Error('Select a posted sale before preparing a receipt summary');
  const day = financialDate(sale_date);
  if (!day) throw new Error('Receipt date is unavailable');
  // A total of zero is refused, while nothing paid is fine: a sale of 500 wholly on credit has 0
  // paid and passes.
  if (amountMinor(total, currency, day) <= 0n || amountMinor(paid, currency, day) < 0n) {
    throw new Error('Receipt amounts are unavailable');
  }
}

/** What goes back over the counter; zero where nothing does. */
const changeOf = ({ body, preview, ticket: { method, tender } }: PosSale): string =>
  method === 'Cash' ? cartChange(preview.total, tender, preview.currency, body.sale_date).amount : '0';

function markupOf(
  { invoice_no: number, total, customer_name: buyer }: Record<string, unknown>,
  sale: PosSale,
  { phone, shares }: { phone: boolean; shares: boolean },
): string {
  const { body, preview } = sale;
  const { method } = sale.ticket;
  const { currency } = preview;
  const money = (amount: unknown) => fmt.money(String(amount), currency, body.sale_date);
  const line = (label: string, amount: unknown) =>
    html`<p class="till-done__line"><span>${label}</span>: <b class="num">${money(amount)}</b></p>`;
  const action = (name: string, label: string) =>
    html`<button type="button" class="btn" data-do="${name}">${label}</button>`;
  // Cash gets this line even when nothing goes back: 100 tendered for 100 gives a zero as text,
  // which still counts as true. Other methods give false and no line.
  const change = method === 'Cash' && changeOf(sale);
  // On credit the whole total is owed. Otherwise it is what the preview left open: with 500 to pay
  // and 380 covered, 120 is shown.
  const owed = method === 'Credit' ? total : preview.due;
  // Compared in whole minor units, so no rounding can make a settled sale look owed.
  const isOwed = amountMinor(owed, currency, body.sale_date) > 0n;
  const settled = (change ? line('Change to return', change) : '') + (isOwed ? line(OWED, owed) : '');
  // `awaitNextSale` puts the focus on the closing button, whose description is `till-settled`: a
  // screen reader can thus tell the number, the total and the change along with "New sale".
  return html`<div class="dialog till-done">
    <h2>${safeHtml(icons.check)}<span>Sale complete</span></h2>
    <div id="till-settled">
      <p><bdi data-no-i18n>${number}</bdi> · <b class="num">${money(total)}</b>${safeHtml(buyer ? html` · <bdi data-no-i18n>${buyer}</bdi>` : '')}</p>
      ${safeHtml(settled)}
    </div>
    <div class="till-done__ways">
      ${safeHtml(action('print', 'Print receipt'))}
      ${safeHtml(action('summary', 'Share summary'))}
      ${safeHtml(phone ? '' : action('download', 'Save PDF'))}
      ${safeHtml(shares ? action('pdf', 'Share PDF') : '')}
    </div>
    ${safeHtml(messageReviewMarkup('Review receipt summary', ['share', 'copy']))}
    <div class="dialog__actions"><button type="button" class="btn btn--primary btn--wide" data-close aria-describedby="till-settled">New sale</button></div>
  </div>`;
}
