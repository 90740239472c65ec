/*
 * Loads the unpaid sales, offers them in a dialog and hands the chosen one, read again from the
 * server, on to its payment. One workflow spans the requests and the dialog, tied to the book, the
 * route, the visible page and the signed-in person. A failure in a workflow that is no longer
 * active is not shown.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { createModal, type Modal } from '../../core/modal.ts';
import { say, tell } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import { businessOwner, signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { get, post } from '../api.ts';
import { documentLease } from '../document-delivery.ts';
import { type PaymentOption, receivablePaymentOptions } from '../receivable-payment-options.ts';
import { type OwnedWorkflow, ownedDialogWorkflow } from '../view-workflow.ts';

/** All of them, however old. */
const UNPAID_SALES = '/sales?unpaid=1&limit=5000';

/** True while the dialog is loading or open, and still belongs to the screen on which it was asked for. */
let isLive = () => false;

/** Lets the person choose an unpaid sale, and goes on to its payment. Never fails. */
export async function openReceivePaymentModal(): Promise<void> {
  if (isLive()) return;
  const lease = documentLease();
  const { flow, open } = ownedDialogWorkflow(() => placeOf(lease), { get, post });
  // Set before the first await, so a second press while the sales are still loading already stops
  // at the check above.
  isLive = flow.active;
  try {
    if (!lease()) throw new Error('Unlock the current book before reviewing payment');
    const sales = receivablePaymentOptions(await flow.get(UNPAID_SALES));
    const modal = open(window, createModal, markupOf(sales));
    globalThis.ZarlenI18n?.applyTo(modal.el);
    reviewChoice(modal, flow, sales);
  } catch (error) {
    // By now isLive may belong to a newer dialog, since an ended flow lets the next call through;
    // it must not be reset from here.
    if (!flow.active()) return;
    // The place hasn't changed, so this flow would go on counting as live and block the next
    // attempt.
    isLive = () => false;
    toast(`${say('Failed to load unpaid invoices:')} ${reasonOf(error)}`, 'error');
  }
}

/** The dialog ends when one of these changes. */
function placeOf(lease: () => boolean): readonly unknown[] {
  const page = document.querySelector('#zarlenRoot .page.on')?.id;
  return [lease(), location.hash, page, ...signedIn()];
}

function reviewChoice({ el, close }: Modal, flow: OwnedWorkflow, sales: readonly PaymentOption[]): void {
  const form = el.querySelector('form');
  const choice = el.querySelector('select');
  const button = el.querySelector<HTMLButtonElement>('[type="submit"]');
  const problem = el.querySelector('[role="alert"]');
  if (!form || !choice || !button) return;
  let isBusy = false;
  choice.focus();

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    if (isBusy || !flow.active()) return;
    // Locks the controls before the first await, so one choice can't be sent twice. A disabled
    // select still gives its value to the lookup below.
    setBusy(true);
    problem?.replaceChildren();
    try {
      const chosen = sales.find(({ id }) => id === choice.value);
      if (!chosen) throw new Error('Select an invoice with a balance due');
      // The list may have aged while the dialog was open. The sale is read again and must have the
      // same id and currency and still be posted.
      const sale = await flow.get(`/sales/${encodeURIComponent(chosen.id)}`);
      if (!isRecord(sale) || sale.id !== chosen.id || sale.currency !== chosen.currency || sale.status !== 'posted') {
        throw new Error('The selected sale is unavailable. Review the customer screen.');
      }
      // Once the dialog is closed, this snapshot and not the flow decides whether a late error may
      // still be shown.
      const owner = businessOwner();
      close();
      // It has its own catch because the dialog is gone: a failure here becomes a toast and not
      // text in the dialog's alert.
      await globalThis.ZarlenModules?.openSalePayment?.(sale).catch((error) => {
        if (owner.holds()) toast(reasonOf(error), 'error');
      });
    } catch (error) {
      if (flow.active()) tell(problem, reasonOf(error));
    } finally {
      if (flow.active()) setBusy(false);
    }
  });

  function setBusy(busy: boolean): void {
    isBusy = busy;
    if (button) button.disabled = busy;
    if (choice) choice.disabled = busy;
  }
}

/**
 * Without sales the select gets a single option with an empty value, and the submit button starts
 * disabled.
 */
const markupOf = (sales: readonly PaymentOption[]) => html`<form class="dialog" data-no-draft>
  <header class="dialog__head">
    <h2 data-i18n="Receive Customer Payment">Receive Customer Payment</h2>
    <button type="button" class="icon-btn" data-close aria-label="${say('Close')}">${safeHtml(icons.x)}</button>
  </header>
  <p class="muted" data-i18n="${NOTE}">${NOTE}</p>
  <label class="f">
    <span data-i18n="${CHOICE}">${CHOICE}</span>
    <select required data-no-i18n>${safeHtml(sales.map(optionOf).join('') || noSales())}</select>
  </label>
  <p class="confirmation__problem" role="alert"></p>
  <div class="dialog__actions">
    <button type="button" class="btn" data-close data-i18n="Cancel">Cancel</button>
    <button class="btn btn--primary" type="submit" ${sales.length > 0 ? '' : 'disabled'}
      data-i18n="Review payment">Review payment</button>
  </div>
</form>`;

/**
 * Serves both as translation key and as the English text, so the two can't drift apart.
 */
const NOTE = 'Showing all unpaid sales. Use the customer screen for advances.';
const CHOICE = 'Select Invoice with Balance Due *';

const optionOf = ({ id, invoiceNo, customerName, due, currency, asOf }: PaymentOption) =>
  html`<option value="${id}">${invoiceNo} — ${customerName} · ${fmt.money(due, currency, asOf)}</option>`;

const noSales = () => html`<option value="">${say('No Invoices with Balance Due')}</option>`;
