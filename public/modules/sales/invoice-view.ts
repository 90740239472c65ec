/*
 * Shows one saved sale in a dialog and offers what can still be done with it: paying, returning,
 * reversing, replacing, printing and sharing. `openInvoice` reads the sale and its customer, and
 * `showInvoice` derives from the state and balance which buttons and advice appear. After a
 * payment, return or reversal `changed` lets the opener refresh itself; a payment then opens the
 * invoice anew and a return opens the return. A customer that can't be read doesn't stop the view,
 * but it holds back the printed and PDF papers.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import { type Chat, messageReviewMarkup, serveMessageReview } from '../../components/message-review.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf, isFilledText, isIdentityText } from '../../services/answers/answer-reading.ts';
import { readReturnSource } from '../../services/answers/return-values.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { buildInvoiceShareText } from '../../services/papers/receipt-share.ts';
import { PAPER_CHOICES, type PaperChoice, supportsPdfShare } from '../../services/papers/sale-document.ts';
import { withoutColon } from '../../services/papers/sale-pdf-words.ts';
import { canonicalSaleDisplay, type SaleDocumentLine, saleSums } from '../../services/papers/sale-reading.ts';
import { type NamedSale, savedSalePapers } from '../../services/papers/saved-sale-papers.ts';
import { quantityRemaining } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { openSaleReversalReview } from '../../services/reviews/sale-reversal-review.ts';
import { savedSaleCustomer } from '../../services/sale-customer.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';
import { ENTERED_RIGHTLY } from '../../shared/reversible-entries.ts';
import { joinLines, returnModal } from '../returns/return-dialog.ts';
import { openReturn } from '../returns/return-view.ts';
import { dueBadge } from './sale-states.ts';
import { openSplitPaymentModal, owedInAll } from './split-payment.ts';

interface InvoiceOptions {
  /** Prints it at once. */
  readonly print?: boolean;
  /** The invoice was paid or taken back. */
  readonly changed?: () => unknown;
}

/** Shows a saved sale as the server has it, with its papers and the way to take it back. */
export async function openInvoice(
  page: Place,
  id: string,
  { print = false, changed = () => undefined }: InvoiceOptions = {},
): Promise<void> {
  const dialog = page.dialog();
  // Showing stands inside the `try` as well, because `showInvoice` throws when the sale has no
  // usable date. What a button does later is past this catch.
  try {
    const { sale, problem } = await readSale(dialog, id);
    showInvoice(page, dialog, sale, { problem, print, changed });
  } catch (error) {
    dialog.toast(['Could not load invoice: {reason}', { reason: reasonOf(error) }], 'error');
  }
}

/**
 * `readSale` casts to this type only after it has checked both fields.
 */
type Sale = NamedSale & { readonly id: string; readonly invoice_no: string };

/** The sale and, where its customer can't be read, what is missing for its papers. */
async function readSale({ get }: Dialog, id: string): Promise<{ sale: Sale; problem: string }> {
  const sale: NamedSale = validators.itemWithChildren(
    await get(`/sales/${encodeURIComponent(id)}`),
    `GET /sales/${id}`,
  );
  // Payment, return and reversal all go by this id later, so an answer about another sale is
  // refused before anything is shown.
  if (sale.id !== id || !isIdentityText(sale.invoice_no)) throw new Error('Selected invoice identity is unavailable');
  try {
    return { sale: (await savedSaleCustomer(sale, { get })) as Sale, problem: '' };
  } catch {
    // The sale is still worth showing without its customer. The text in `problem` is drawn above
    // the facts and also switches off the papers.
    return { sale: sale as Sale, problem: 'Customer details unavailable. Reload before printing or exporting.' };
  }
}

const HOW_TO_CORRECT = 'Was something typed wrongly? Tap “Enter it rightly”. If goods come back, enter a return.';

function showInvoice(
  page: Place,
  dialog: Dialog,
  sale: Sale,
  { problem, print, changed }: Required<InvoiceOptions> & { readonly problem: string },
): void {
  const { id, invoice_no: number, status } = sale;
  const currency = String(sale.currency);
  const date = financialDate(sale.sale_date);
  // The day is shown as a fact and goes into every formatted amount, so nothing can be drawn
  // without it.
  if (!date) throw new Error('Invoice date is unavailable');
  const shown = canonicalSaleDisplay(sale);
  const money = (amount: string) => fmt.money(amount, currency, date);
  // The balance is a text, and one digit other than zero means that something is owed: `0.00` has
  // none, `0.50` has a 5. A void sale is never open, whatever its balance says.
  const isOpen = status !== 'void' && /[1-9]/.test(shown.balance);
  // The server has to say `true` outright; a missing field counts as no.
  const isReplaceable = status === 'posted' && sale.stands_alone === true;
  // A replacement is named first, whatever state the sale is in, because the reader then needs the
  // other invoice and not advice on correcting this one.
  const advice: Phrase = sale.replaced_by
    ? [ENTERED_RIGHTLY, { number: String(sale.replaced_by) }]
    : isReplaceable
      ? HOW_TO_CORRECT
      : 'A saved sale can’t be changed. Take goods back with a return, or take the whole sale back.';
  /** Whoever reads out the balance tells people who have paid ahead what is left of it. */
  const owed = isOpen && owedInAll(sale, shown.balance, currency);
  // Without a single product on its lines there is nothing to bring back, and the return button is
  // left out.
  const hasGoods = Array.isArray(sale.items) && sale.items.some((item) => fieldsOf(item).product_id);
  const totals = (label: string | TrustedMarkup, amount: string, kind = '') =>
    html`<p class="totals__row ${kind}"><span>${label}</span> <b class="num">${amount}</b></p>`;
  const lines = recordTable<SaleDocumentLine & { readonly id: string }>('Invoice lines', [
    {
      title: 'Item',
      // The row's id is its place in the list, set where the rows are drawn. The returned quantity
      // is looked up in `sale.items` by that place, so `shown.lines` must keep the order of the
      // items.
      cell({ id, name }) {
        const returned = returnedOf(sale, Number(id));
        if (!returned) return name;
        return safeHtml(
          html`<bdi>${name}</bdi><div class="cell-below">${inMarkup(['{count} returned', { count: returned }])}</div>`,
        );
      },
    },
    { title: 'Qty', cell: (line) => line.shownQty, isFigure: true },
    { title: 'Price', cell: (line) => money(line.rate), isFigure: true },
    { title: 'Total', cell: (line) => money(line.amount), isFigure: true },
  ]);
  // The papers get `invoice_no`, even where the till gave the customer another number.
  const papers = savedSalePapers(dialog, { id, number, noun: 'invoice' });
  // Covers Print, Download PDF and Share PDF alike. The written summary has no such bar.
  const isOff = problem !== '';
  /** The number on the customer's paper, where a till gave it. */
  const receipt = receiptNumberIn(sale.notes);
  // Decides which PDF buttons appear: a phone gets no download, and sharing is offered only where
  // it is supported.
  const platform = browserPlatform();

  // Gives back `el`, in which the buttons are served, and `closing`, which wraps whatever has to
  // follow a finished payment, return or reversal.
  const { el, closing } = openRecordView(dialog, {
    title: ['Invoice {number}', { number }],
    state: dueBadge({ status, due: shown.balance, currency }),
    draw(body) {
      // Three cases: a name is shown as it is, an id without a name says that the name is
      // unavailable, and with neither the sale belongs to a walk-in customer.
      const customer = sale.customer_name ?? (sale.customer_id ? inMarkup('Customer name unavailable') : undefined);
      body.innerHTML = html`${safeHtml(problem && html`<p class="report-error" role="alert">${inMarkup(problem)}</p>`)}
        ${safeHtml(
          factList([
            ['Date:', dateMarkup(date)],
            ...shown.facts,
            ...(receipt ? ([['Receipt', receipt]] as const) : []),
            ['Bill to:', (customer as string | undefined) ?? inMarkup('Walk-in customer')],
            ...(sale.customer_phone ? ([['Tel:', String(sale.customer_phone)]] as const) : []),
          ]),
        )}`;
      // The table wants an id for every row and the lines get their place as one: `0` for the
      // first, `1` for the second. The item cell turns it back into a number.
      lines.draw(body, { rows: shown.lines.map((line, at) => ({ ...line, id: String(at) })) });
      // A sale that is paid has no balance to speak of.
      const sums = saleSums(shown).filter(({ of }) => of !== 'balance' || isOpen);
      const figures = sums.map(({ of, label, amount }) => {
        if (of === 'total') return totals(inMarkup('Total'), money(amount), 'totals__row--total');
        return totals(of === 'paid' ? inMarkup('Received') : withoutColon(label), money(amount));
      });
      // For a paid or void sale `owed` is `false`, and the row is left out.
      if (owed) figures.push(totals(inMarkup('Customer owes you'), money(owed)));
      // Added at the end so that the facts and lines drawn before stay as they are. Notes in which
      // a receipt number was found aren't repeated, since the facts already show that number.
      body.insertAdjacentHTML(
        'beforeend',
        html`<div>${safeHtml(figures.join(''))}</div>
          <p class="muted" data-no-i18n>${shown.taxStatus}</p>
          ${safeHtml(shown.words.note && html`<p class="muted">${inMarkup(shown.words.note)}</p>`)}
          ${safeHtml(sale.notes && !receipt ? html`<p dir="auto" data-no-i18n>${sale.notes}</p>` : '')}
          <p class="muted">${inMarkup(advice)}</p>
          ${safeHtml(messageReviewMarkup('Review invoice summary', ['whatsapp', 'share', 'copy']))}`,
      );
    },
    buttons:
      (isOpen ? actionButton('collect', 'Collect / Split Payment', { posts: '/sales/:id/pay' }) : '') +
      (status === 'posted' && hasGoods ? actionButton('return', 'Return goods', { posts: '/returns' }) : '') +
      (status === 'posted' ? actionButton('reverse', 'Reverse sale', { posts: '/sales/:id/reverse' }) : '') +
      (isReplaceable ? actionButton('rightly', 'Enter it rightly', { posts: '/sales/:id/reverse' }) : '') +
      (status === 'posted' ? actionButton('summary', 'Share summary') : '') +
      (platform.phone ? '' : actionButton('download', 'Download PDF', { id: 'downloadInvPdf', isOff })) +
      (supportsPdfShare(platform) ? actionButton('share', 'Share PDF', { id: 'shareInvPdf', isOff }) : '') +
      html`<select name="paper" data-no-draft aria-label="Paper">${wordOptions(PAPER_CHOICES)}</select>` +
      actionButton('print', 'Print', { id: 'printInv', icon: 'printer', isMain: true, isOff }),
  });

  const review = serveMessageReview(dialog, el, {
    title: 'Invoice summary',
    // Passed as a function, so the review decides when the server is asked.
    findChat: () => findChat(dialog, id),
  });

  // Two outcomes get a message; any other one ends here without a word.
  async function deliver(action: 'download' | 'share'): Promise<void> {
    const end = await papers.deliver('invoice', action);
    if (end === 'download_started') dialog.toast('Invoice PDF download started');
    if (end === 'opened_share_sheet') dialog.toast('Invoice PDF share sheet opened');
  }

  serveActions(dialog, el, {
    async print() {
      try {
        // Read at the press, so the paper chosen last is the one that counts.
        const { value } = part<HTMLSelectElement>(el, '[name="paper"]');
        await papers.print(value as PaperChoice);
      } catch (error) {
        dialog.toast(['Print unavailable: {reason}', { reason: reasonOf(error) }], 'error');
      }
    },
    async summary() {
      // While the review is up, another press shows it again without building the text or asking
      // for the settings.
      if (review.isShown) return review.show();
      const settings = await dialog.get('/settings');
      // The text names the number on the customer's own paper where there is one, and `invoice_no`
      // otherwise.
      const known = { ...sale, invoice_no: receipt ?? number };
      review.show(buildInvoiceShareText(known, isRecord(settings) ? settings : {}));
    },
    download: () => deliver('download'),
    share: () => deliver('share'),
    collect: () =>
      openSplitPaymentModal(
        page,
        sale,
        closing(async () => {
          // The opener is refreshed first, then the invoice is read again, so that balance and
          // buttons match the payment. `changed` goes along for a further part payment; `print`
          // doesn't, so nothing is printed a second time.
          await changed();
          await openInvoice(page, id, { changed });
        }),
      ),
    async return() {
      // A walk-in sale has no customer id: `party` is then `null`, the reader below gets an empty
      // text for it, and the draft starts with `nobody`.
      const { customer_id: party = null, customer_name: name } = sale;
      const { items } = readReturnSource(
        { ...sale, items: joinLines(sale.items) },
        { id, type: 'customer', partyId: party ?? '' },
      );
      const source = { source_id: id, source_reference: number, party_id: party, currency, items };
      const chosen = party ? { id: party, name: String(name) } : 'nobody';
      // The return is dated on today's fiscal day, not on the day of the sale.
      const draft = { ...source, chosen, type: 'customer', date: fiscalToday() } as const;
      const returned = closing(async (returnId: string) => {
        await changed();
        await openReturn(page, returnId);
      });
      await returnModal(page, returned, draft);
    },
    // Only leads to the screen for a new sale, with this invoice named as the one to replace. The
    // press itself leaves the invoice untouched.
    rightly: () => location.assign(`#/sales/new?replaces=${encodeURIComponent(id)}`),
    reverse() {
      // A reversal also carries today's fiscal day. Unlike a payment, it doesn't open the invoice
      // again afterwards.
      const terms = { action: 'reverse', date: fiscalToday(), currency };
      return openSaleReversalReview({ source_id: id, source_reference: number, ...terms }, { after: closing(changed) });
    },
  });
  // Presses the button instead of calling the papers, so that printing at once takes the same path
  // and gives the same error message. It has to come after `serveActions`, or nobody would answer
  // the press.
  if (print && !isOff) el.querySelector<HTMLElement>('[data-act="print"]')?.click();
}

/** How much of a line has come back. Empty when nothing has. */
function returnedOf({ status, items }: Sale, at: number): string {
  const { product_id, qty_exact: sold, returnable_qty: left } = fieldsOf(Array.isArray(items) ? items[at] : undefined);
  // A void sale, a line without a product and a line without a returnable quantity say nothing
  // about returns.
  if (status === 'void' || !product_id || left === undefined) return '';
  // What was sold less what can still come back: 5 sold and 3 returnable means 2 returned, while 5
  // and 5 leave `0`, which is shown as nothing.
  const returned = quantityRemaining(sold, left);
  return returned === '0' ? '' : returned;
}

/** Where the customer can't be found by number, the person chooses the chat and reads why. */
async function findChat({ get }: Dialog, id: string): Promise<Chat> {
  try {
    // With a recipient the destination goes back alone. Without one a note joins it, and a failed
    // request gives a note only, so the summary can still be sent by choosing the chat by hand.
    const { url, recipient } = fieldsOf(await get(`/whatsapp/customer/invoice/${encodeURIComponent(id)}`));
    const destination = isFilledText(url) ? url : undefined;
    if (isFilledText(recipient)) return { destination };
    return { destination, note: 'Choose the chat in WhatsApp: the customer’s number has no country code.' };
  } catch (error) {
    // The sentence below sets its own full stop, so one at the end of the reason is taken off:
    // `Not found.` becomes `Not found`.
    const reason = reasonOf(error, 'no customer number').replace(/\.$/, '');
    return { note: ['Choose the chat in WhatsApp: {reason}.', { reason }] };
  }
}
