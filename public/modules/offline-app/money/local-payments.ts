import { REFUSED } from '../../../../packages/database/held-operations.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import type { LocalJournalIntent } from '../../../services/ledger/local-journal-recovery.ts';
import { refusalSentence } from '../../../services/sync/shell-upload-run.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { isEntryInBook } from './unconfirmed-entries.ts';

/** What a payment becomes after it was entered here: one that the server may not know yet, or one that may not be stored. */
export interface LocalPaymentFunctions {
  /** Takes the place of the open form: the payment is saved, and the server can be asked whether it has it. */
  showLocalPaymentReceipt(payment: SavedPayment): void;
  /** Offers in the open form the payment whose saving nobody confirmed. It stands in the way of every other one. */
  mountPendingLocalPayment(): Promise<void>;
}

export interface SavedPayment {
  id: string;
  /** Whom it was paid to. */
  party: string;
  minor: bigint;
  day: string;
}

declare module '../context.ts' {
  interface ShellFunctions extends LocalPaymentFunctions {}
}

/** What the server says of a payment that it holds. */
const SERVER_STATUS: Readonly<Record<string, string>> = {
  posted: 'Posted on the server.',
  pending_approval: 'Pending approval on the server; cash has not moved there.',
};

export function installLocalPayments(shell: Shell): LocalPaymentFunctions {
  const { $, D, S, platform } = shell;

  /** In the currency's decimals of that day, grouped for the eye. */
  function amountOf(minor: unknown, currency: string, day: string): string {
    const money = globalThis.Money;
    if (!money) throw new Error(say('Exact currency amounts are unavailable'));
    return `${currency} ${documentMoney.amount(money.format(documentMoney.whole(minor), currency, day))}`;
  }

  // The receipt

  /** The number that the server gave this very payment, and its status there. */
  async function askServer({ id, minor, day }: SavedPayment, currency: string) {
    const uploader = globalThis.ZarlenUploader;
    if (!S.online || !platform.network.online() || !uploader?.isAuthenticated()) {
      throw new Error(say('Connect and sign in to ask the server. The payment is kept.'));
    }
    const answer = await uploader.get(`/payments/${encodeURIComponent(id)}`);
    const payment = isRecord(answer) ? answer : {};
    const number = typeof payment.payment_no === 'string' ? payment.payment_no.trim() : '';
    const status = SERVER_STATUS[String(payment.status)];
    const isSame =
      payment.id === id &&
      payment.currency === currency &&
      payment.payment_date === day &&
      minorOf(payment.amount, currency, day) === minor;
    if (isSame && number && status) return { number, status };
    throw new Error(
      say('The server has something else in place of this payment. Look under Sync & Backup before you enter another.'),
    );
  }

  function showLocalPaymentReceipt(payment: SavedPayment): void {
    const [sheet, body] = [$('#formSheet'), $('#formBody')];
    if (!sheet || !body) return;
    const { id, party, minor, day } = payment;
    const currency = S.cur;
    shell.endForm();
    shell.callIfThere('stopFormUndo');
    body.innerHTML = html`<section class="note form-end">
      <h5 tabindex="-1">${inMarkup('Payment saved locally')}</h5>
      <p><bdi>${party}</bdi> · <span class="num">${amountOf(minor, currency, day)}</span> · ${shell.dailyDate(day)}</p>
      <p class="hint">${inMarkup('Operation')} <bdi data-no-i18n>${id}</bdi></p>
      <p role="status">${inMarkup('Not uploaded yet. Don’t enter this payment again.')}</p>
      <div class="answers">
        <button type="button" class="btn" data-check>${inMarkup('Check server confirmation')}</button>
        <button type="button" class="btn btn--primary" data-close>${inMarkup('Close')}</button>
      </div>
    </section>`;
    const [heading, status] = [$('h5', body), $('[role="status"]', body)];
    const check = $<HTMLButtonElement>('[data-check]', body);
    globalThis.ZarlenDismissal?.markClean(sheet);
    shell.sheet('#formSheet', true);
    heading?.focus();

    const isOwned = shell.captureWriteView();
    const isShown = () => isOwned() && check?.isConnected === true;
    async function confirm(): Promise<void> {
      const refusal = refusalOf(id);
      if (refusal) return tell(status, [REFUSAL, { reason: refusal }]);
      const known = await askServer(payment, currency);
      if (!isShown()) return;
      stopWaiting();
      tell(heading, ['Payment {number}', { number: known.number }]);
      tell(status, known.status);
    }
    // Whoever leaves it open sees that it has arrived.
    const stopWaiting = listen(platform.page, 'zarlen:sync-presented', ({ pending }) => {
      if (!isShown()) stopWaiting();
      else if (pending === 0 || refusalOf(id)) confirm().catch(() => undefined);
    });
    check?.addEventListener('click', async () => {
      if (check.disabled || !isShown()) return;
      shell.tap();
      check.disabled = true;
      try {
        await confirm();
      } catch (error) {
        if (!isShown()) return;
        const reason = reasonOf(error, String(error));
        tell(status, ['It isn’t known whether the server has it: {reason} Note this number: {id}', { reason, id }]);
      } finally {
        if (isShown()) check.disabled = false;
      }
    });
  }

  // The payment whose saving nobody confirmed

  async function mountPendingLocalPayment(): Promise<void> {
    const body = $('#formBody');
    if (!body) return;
    $('[data-pending-payment]', body)?.remove();
    const panel = element('section', { class: 'note', 'data-pending-payment': '', hidden: '' });
    body.prepend(panel);
    const isOwned = shell.captureWriteView();
    const isShown = () => isOwned() && panel.isConnected;
    try {
      const intent = await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal('payment');
      if (!isShown()) return;
      if (!intent) return panel.remove();
      drawPending(panel, intent, isShown);
    } catch (error) {
      if (!isShown()) return;
      panel.setAttribute('role', 'alert');
      tell(panel, ['Local payment recovery unavailable: {reason}', { reason: reasonOf(error, String(error)) }]);
    }
    panel.hidden = false;
  }

  function drawPending(panel: HTMLElement, intent: LocalJournalIntent, isShown: () => boolean): void {
    panel.innerHTML = html`<b>${inMarkup('An earlier payment isn’t finished')}</b>
      <p role="status">${termsOf(intent)}</p>
      <div class="answers">
        <button type="button" class="btn" data-retry>${inMarkup('Save this payment now')}</button>
        <button type="button" class="btn" data-discard>${inMarkup('Drop it, if it was never saved')}</button>
      </div>`;

    const serve = (selector: string, work: () => Promise<void>) => {
      const button = $<HTMLButtonElement>(selector, panel);
      button?.addEventListener('click', async () => {
        if (button.disabled || !isShown()) return;
        shell.tap();
        button.disabled = true;
        try {
          await work();
        } catch (error) {
          if (isShown()) tell($('[role="status"]', panel), reasonOf(error, String(error)));
        } finally {
          button.disabled = false;
        }
      });
    };
    serve('[data-retry]', async () => {
      await postAgain(intent, isShown);
      if (isShown()) showPosted();
    });
    serve('[data-discard]', async () => {
      await globalThis.ZarlenLocalJournalRecovery?.discardUnpostedLocalJournal({
        kind: 'payment',
        current: isShown,
        exists: (id) => isEntryInBook('payment', id),
      });
      void shell.remindOfEntries();
      // It may have been stored since the panel was drawn.
      if (isEntryInBook('payment', intent.spec.id)) showPosted();
      else panel.remove();
    });
  }

  function termsOf({ currency, spec }: LocalJournalIntent): string {
    const { direction, party_id, amount_minor, payment_date, cash_account_id, reference } = spec;
    const day = String(payment_date);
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

  function showPosted(): void {
    void shell.remindOfEntries();
    const book = globalThis.ZarlenDB?.db;
    if (book) globalThis.ZarlenHydrate?.hydrate(book, D);
    shell.queue();
    shell.closeSheets();
    shell.toast(say('The earlier payment is saved') + shell.savedHere('pending sync'));
  }

  return { showLocalPaymentReceipt, mountPendingLocalPayment };
}

const REFUSAL = 'The server refused this payment: {reason} Settle it under Sync Conflicts. Do not enter it again.';

/** Why the server didn't take it over, if it said so. */
function refusalOf(id: string): string | undefined {
  const { lastError } = globalThis.__ZARLEN_V6_LOCAL__?.syncStatus().waiting[id] ?? {};
  return lastError?.startsWith(REFUSED) ? refusalSentence(lastError.slice(REFUSED.length)) : undefined;
}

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

/** Undefined when it can't be read exactly. */
function minorOf(amount: unknown, currency: string, day: string): bigint | undefined {
  try {
    return globalThis.ZarlenLedgerSummaryContract?.minor(amount, currency, day);
  } catch {
    return undefined;
  }
}
