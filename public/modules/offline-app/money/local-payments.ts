import { REFUSED } from '../../../../packages/database/held-operations.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { element } from '../../../core/element.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, isReadFromRight, say, tell } from '../../../core/phrases.ts';
import type { LocalJournalIntent } from '../../../services/ledger/local-journal-recovery.ts';
import { refusalSentence } from '../../../services/sync/shell-upload-run.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { PartyBalance } from '../daily/party-balances.ts';
import { isEntryInBook } from './unconfirmed-entries.ts';

/** What a payment becomes after it was entered here: one that the server may not know yet, or one that may not be stored. */
export interface LocalPaymentFunctions {
  /** Takes the place of the open form: what was paid, what is still owed, and the way to take it back. */
  showPaymentDone(payment: SavedPayment): void;
  /** Offers in the open form the payment whose saving nobody confirmed. It stands in the way of every other one. */
  mountPendingLocalPayment(): Promise<void>;
}

export interface SavedPayment {
  id: string;
  minor: bigint;
  day: string;
  /** What was paid to whom. */
  said: readonly [sentence: string, figures: Readonly<Record<string, string>>];
  owed: PartyBalance;
}

declare module '../context.ts' {
  interface ShellFunctions extends LocalPaymentFunctions {}
}

const NOT_UPLOADED = 'Not uploaded yet. Don’t enter this payment again.';
const AWAITS_APPROVAL = 'Pending approval on the server; cash has not moved there.';
const ANOTHER =
  'The server has something else in place of this payment. Look under Sync & Backup before you enter another.';

export function installLocalPayments(shell: Shell): LocalPaymentFunctions {
  const { $, D, S, platform } = shell;

  /** In the currency's decimals of that day, grouped for the eye. */
  function amountOf(minor: unknown, currency: string, day: string): string {
    const money = globalThis.Money;
    if (!money) throw new Error(say('Exact currency amounts are unavailable'));
    return `${currency} ${documentMoney.amount(money.format(documentMoney.whole(minor), currency, day))}`;
  }

  // How it ends

  /** The number that the server gave this very payment, and what is to be said of it beyond that it is there. */
  async function askServer({ id, minor, day }: SavedPayment, currency: string) {
    const answer = await globalThis.ZarlenUploader?.get(`/payments/${encodeURIComponent(id)}`);
    const payment = isRecord(answer) ? answer : {};
    const isSame =
      payment.id === id &&
      payment.currency === currency &&
      payment.payment_date === day &&
      minorOf(payment.amount, currency, day) === minor;
    const number = isSame && typeof payment.payment_no === 'string' ? payment.payment_no : undefined;
    if (number && payment.status === 'posted') return { number };
    return { number, more: number && payment.status === 'pending_approval' ? AWAITS_APPROVAL : ANOTHER };
  }

  function showPaymentDone(payment: SavedPayment): void {
    const [sheet, body] = [$('#formSheet'), $('#formBody')];
    if (!sheet || !body) return;
    const { id, day, said, owed } = payment;
    const [sentence, figures] = said;
    const currency = S.cur;
    shell.endForm();
    shell.callIfThere('stopFormUndo');
    const mayTakeBack = S.online && shell.canReverseDoc('payments', { no: '', uid: id, dt: day });
    const takeBack = html`<button type="button" class="btn" data-take-back>${inMarkup('Take it back')}</button>`;
    body.innerHTML = html`<section class="note form-end">
      <h5 tabindex="-1">${inMarkup(said)}</h5>
      <p>${shell.dailyDate(day)} · ${inMarkup(owed.word)}
        ${safeHtml(owed.amount && owed.state !== 'settled' ? html`<b class="num">${currency} ${owed.amount.replace(/^-/, '')}</b>` : '')}</p>
      <p role="status"></p>
      <div class="answers">
        ${safeHtml(mayTakeBack ? takeBack : '')}
        <button type="button" class="btn btn--primary" data-close>${inMarkup('Close')}</button>
      </div>
    </section>`;
    const [heading, status] = [$('h5', body), $('[role="status"]', body)];
    const button = $('[data-take-back]', body);
    if (!S.online) tell(status, NOT_UPLOADED, shell.keptByPage());
    globalThis.ZarlenDismissal?.markClean(sheet);
    shell.sheet('#formSheet', true);
    heading?.focus();
    button?.addEventListener('click', () => {
      shell.tap();
      shell.closeSheets();
      void shell.reverseDocument('payments', id);
    });

    const isOwned = shell.captureWriteView();
    const isShown = () => isOwned() && status?.isConnected === true;
    async function follow(pending: number | null): Promise<void> {
      const refusal = refusalOf(id);
      if (refusal) tell(status, [REFUSAL, { reason: refusal }]);
      else if (pending !== 0) return S.online ? undefined : tell(status, NOT_UPLOADED, shell.keptByPage());
      else {
        const { number, more } = await askServer(payment, currency);
        if (!isShown()) return;
        // Lists and papers have the server's number.
        if (number) tell(heading, [sentence, { ...figures, number: keptApart(number) }]);
        tell(status, more ?? '');
        if (!more) return;
      }
      // What isn't in the books can't be taken out of them.
      button?.remove();
    }
    const stopFollowing = listen(platform.page, 'zarlen:sync-presented', ({ pending }) => {
      if (!isShown()) stopFollowing();
      // It arrived; whoever can't be asked now says no more.
      else follow(pending).catch(() => undefined);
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

  return { showPaymentDone, mountPendingLocalPayment };
}

/** Keeps a number at the beginning of a sentence apart from the name behind it, where people read from the right. */
export const keptApart = (number: string): string => (isReadFromRight() ? `\u2068${number}\u2069` : number);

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
