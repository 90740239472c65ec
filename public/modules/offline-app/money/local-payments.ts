/*
 * Finds a payment whose saving was left open on this device and offers it at the top of the open
 * form. `mountPendingLocalPayment` puts in a hidden panel, asks the recovery for the payment and
 * has `drawPending` fill it; the answers then lead to `postAgain` and `showSaved`, or to a reason
 * in the panel. The check `isShown` is handed along these steps, so that each can tell whether the
 * form is still there.
 */
import { element } from '../../../core/element.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import type { LocalJournalIntent } from '../../../services/ledger/local-journal-recovery.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { type SavedPayment, showPaymentDone } from './payment-done.ts';
import { answersMarkup, serveAnswers } from './unconfirmed-answers.ts';

/** What a payment becomes after it was entered here: one that the server may not know yet, or one that may not be stored. */
export interface LocalPaymentFunctions {
  /** Takes the place of the open form: what was paid, what is still owed, and the way to take it back. */
  showPaymentDone(payment: SavedPayment): void;
  /** Offers in the open form the payment whose saving nobody confirmed. It stands in the way of every other one. */
  mountPendingLocalPayment(): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends LocalPaymentFunctions {}
}

export function installLocalPayments(shell: Shell): LocalPaymentFunctions {
  const { $, D } = shell;

  /** An amount with the decimals that its currency had on that day, grouped for the eye. */
  function amountOf(minor: unknown, currency: string, day: string): string {
    const money = globalThis.Money;
    // When this throws while the panel is being drawn, `mountPendingLocalPayment` catches it and
    // shows the reason instead.
    if (!money) throw new Error(say('Exact currency amounts are unavailable'));
    return `${currency} ${documentMoney.amount(money.format(documentMoney.whole(minor), currency, day))}`;
  }

  async function mountPendingLocalPayment(): Promise<void> {
    const body = $('#formBody');
    if (!body) return;
    // A second call replaces the panel of the first instead of adding another.
    $('[data-pending-payment]', body)?.remove();
    const panel = element('section', { class: 'note', 'data-pending-payment': '', hidden: '' });
    body.prepend(panel);
    // Taken before the wait, so that a change of business or person during it is noticed.
    const isOwned = shell.captureWriteView();
    const isShown = () => isOwned() && panel.isConnected;
    try {
      const intent = await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal('payment');
      // The form may have been closed, or the panel replaced, while the device was asked.
      if (!isShown()) return;
      if (!intent) return panel.remove();
      drawPending(panel, intent, isShown);
    } catch (error) {
      if (!isShown()) return;
      panel.setAttribute('role', 'alert');
      tell(panel, ['Local payment recovery unavailable: {reason}', { reason: reasonOf(error, String(error)) }]);
    }
    // Reached with a payment or with a failure; both must be seen.
    panel.hidden = false;
  }

  function drawPending(panel: HTMLElement, intent: LocalJournalIntent, isShown: () => boolean): void {
    panel.innerHTML = html`<b>${inMarkup('An earlier payment isn’t finished')}</b>
      <p role="status">${termsOf(intent)}</p>
      ${safeHtml(answersMarkup('Save this payment now'))}`;

    serveAnswers(shell, panel, {
      kind: 'payment',
      id: intent.spec.id,
      isShown,
      // Sends the payment as it was stored, with its id, not what the fields hold now. A failure
      // is thrown on, so true means that the write went through.
      async saveNow() {
        await postAgain(intent, isShown);
        return true;
      },
      showSaved,
      tellFailure(error) {
        // The reason takes the place of the terms in the status line; the answers stay.
        if (isShown()) tell($('[role="status"]', panel), reasonOf(error, String(error)));
      },
    });
  }

  function termsOf({ currency, spec }: LocalJournalIntent): string {
    const { direction, party_id, amount_minor, payment_date, cash_account_id, reference } = spec;
    const day = String(payment_date);
    // A receipt comes from a customer, anything else goes to a supplier. A party without a `uid`
    // is passed over, or it would match a payment that has no `party_id`.
    const party = (direction === 'receipt' ? D.customers : D.suppliers).find(({ uid }) => uid && uid === party_id);
    return [
      party?.n ?? say('Party unavailable'),
      amountOf(amount_minor, currency, day),
      nameOfAccount(cash_account_id) ?? say('Source unavailable'),
      shell.dailyDate(day),
      ...(reference ? [reference] : []),
    ].join(' · ');
  }

  async function postAgain({ spec }: LocalJournalIntent, current: () => boolean): Promise<void> {
    const authority = globalThis.__ZarlenWriteThrough;
    if (!authority) throw new Error(say('A part of the application did not load. Reload the page.'));
    await authority.writeThroughDurable('/payments', spec, { current });
  }

  function showSaved(): void {
    void shell.remindOfEntries();
    // The payment is in the device book now, so the shell's records are brought up to date from it
    // before the sheet closes.
    const book = globalThis.ZarlenDB?.db;
    if (book) globalThis.ZarlenHydrate?.hydrate(book, D);
    shell.queue();
    shell.closeSheets();
    shell.toast(say('The earlier payment is saved') + shell.savedHere('pending sync'));
  }

  return { showPaymentDone: (payment) => showPaymentDone(shell, payment), mountPendingLocalPayment };
}

/**
 * Undefined when the book isn't open, the query fails or no account of this business has the id;
 * `termsOf` then shows a substitute.
 */
function nameOfAccount(id: unknown): string | undefined {
  try {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    const sql = 'SELECT name FROM accounts WHERE id = ? AND tenant_id = ?';
    const row = book?.raw().get(sql, [String(id), book.identity.tenantId]);
    return row && String(row.name);
  } catch {
    return undefined;
  }
}
