/*
 * Closes a sale on screen: from the completed sale it opens a dialog with the totals, the change
 * and the ways on to printing, viewing or the next invoice. Number, total and balance come from
 * the answer, while the change is worked out here from the preview and the tender. Whether the
 * answer is an offline result decides the heading, the target of the link and whether printing is
 * offered. The dialog has to be open before the papers, the print action and the wait for the next
 * sale are tied to it.
 */
import { actionButton, serveActions } from '../../../components/actions.ts';
import { wordOptions } from '../../../components/filters.ts';
import { part } from '../../../core/part.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { fmt, html, icons, safeHtml } from '../../../core.ts';
import { isOfflineSaleResult } from '../../../services/api.ts';
import { amountMinor } from '../../../services/financial-summary.ts';
import { PAPER_CHOICES, type PaperChoice } from '../../../services/papers/sale-document.ts';
import { savedSalePapers } from '../../../services/papers/saved-sale-papers.ts';
import { cartChange } from '../../../services/pos-cart-values.ts';
import { isKeptByPageOnly } from '../../../shared/device-book.ts';
import { awaitNextSale } from '../../pos/next-sale.ts';
import { opensScreen } from '../../pos/page.ts';
import type { CompletedSale } from '../../pos/receipt.ts';

const KEPT_BY_PAGE = 'Kept only by this page: leave it open until it is uploaded.';

/**
 * Says that the invoice is saved, what to hand back and what is still owed, and prints it. With `goOn` the next sale has a form
 * of its own, and what is scanned here isn't for this one.
 */
export function showInvoiceSaved({ page, answer, ticket: sale, scanned }: CompletedSale, goOn?: () => void): void {
  // An answer without a balance counts as settled.
  const { id, invoice_no: number, total, balance_due: due = '0' } = answer;
  const { body, preview, ticket } = sale;
  const currency = String(answer.currency);
  const money = (amount: unknown) => fmt.money(String(amount), currency, body.sale_date);
  const isLocal = isOfflineSaleResult(answer);
  // Change exists only for a single cash payment. With named receipts, or another method, this
  // stays undefined and the line for it drops out.
  const change =
    ticket.method === 'Cash' && !ticket.receipts?.length
      ? cartChange(preview.total, ticket.tender, currency, body.sale_date).amount
      : undefined;
  // Compared as an amount and not as text, because a text such as 0.00 is truthy and would show a
  // balance on a settled invoice.
  const isOwed = amountMinor(due, currency, body.sale_date) > 0n;
  const line = (label: string, amount: unknown) =>
    html`<p class="till-done__line">${inMarkup(label)}: <b class="num">${money(amount)}</b></p>`;
  // The server doesn't know it yet, but the shell does, if it has such a screen.
  const inShell =
    globalThis.DodevaVhell?.owns === true && document.querySelector('#p-invoices:not([data-missing])') !== null;
  const saved = isLocal ? '#/workspace/invoices' : `#/sales?id=${encodeURIComponent(String(id))}&tab=invoices`;
  const offersView = isLocal ? inShell : opensScreen('/sales');

  const dialog = page.dialog();
  // The button for the next invoice is described by the settled block, so a screen reader reads
  // the change and the balance along with it.
  const modal = dialog.open(
    html`<div class="dialog till-done">
      <h2>${safeHtml(icons.check)}${inMarkup(isLocal ? 'Saved on this device, not uploaded yet' : 'Successfully posted')}</h2>
      ${safeHtml(isLocal ? html`<p><span class="chip">${inMarkup('📍 LOCAL')}</span> ${inMarkup(isKeptByPageOnly() ? KEPT_BY_PAGE : 'Will sync when online')}</p>` : '')}
      <div id="till-settled">
        <p>${inMarkup('Invoice')} <bdi data-no-i18n>${number}</bdi> · <b class="num">${money(total)}</b></p>
        ${safeHtml((change ? line('Change to return', change) : '') + (isOwed ? line('Balance due', due) : ''))}
      </div>
      <div class="till-done__ways">
        ${safeHtml(
          isLocal
            ? ''
            : html`<select id="completedPaper" aria-label="Paper" data-no-draft>${wordOptions(PAPER_CHOICES)}</select>
              ${safeHtml(actionButton('print', 'Print Invoice', { icon: 'printer', id: 'printNow' }))}`,
        )}
        ${safeHtml(offersView ? html`<a class="btn" href="${saved}">${inMarkup('View Invoice')}</a>` : '')}
      </div>
      <div class="dialog__actions">
        <button type="button" class="btn btn--primary btn--wide" id="newInvoice" data-close aria-describedby="till-settled">${inMarkup('New Invoice')}</button>
      </div>
    </div>`,
    { small: true, ...(goOn && { onClose: goOn }) },
  );

  const { el } = modal;
  const papers = savedSalePapers(dialog, { id: String(id), number: String(number), noun: 'invoice' });
  // The paper is read when print is pressed, so the last choice counts. The list and the button
  // are drawn under the same condition, so the list is there whenever the button is.
  serveActions(dialog, el, {
    print: () => papers.print(part<HTMLSelectElement>(el, '#completedPaper').value as PaperChoice),
  });
  // The link changes only the hash, which doesn't unload the page, so the dialog has to be closed
  // by hand. Without the link there is nothing to bind.
  el.querySelector('a')?.addEventListener('click', modal.close);
  awaitNextSale(modal, goOn ? undefined : scanned);
}
