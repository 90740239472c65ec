import { REFUSED } from '../../../../packages/database/held-operations.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, isReadFromRight, tell } from '../../../core/phrases.ts';
import { refusalSentence } from '../../../services/sync/shell-upload-run.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';
import { besideWord, type PartyBalance } from '../daily/party-balances.ts';

/** A payment that this device has saved, as it is told at the end. */
export interface SavedPayment {
  id: string;
  minor: bigint;
  day: string;
  /** What was paid to whom. */
  said: readonly [sentence: string, figures: Readonly<Record<string, string>>];
  owed: PartyBalance;
}

const NOT_UPLOADED = 'Not uploaded yet. Don’t enter this payment again.';
const AWAITS_APPROVAL = 'Pending approval on the server; cash has not moved there.';
const ANOTHER =
  'The server has something else in place of this payment. Look under Sync & Backup before you enter another.';
const REFUSAL = 'The server refused this payment: {reason} Settle it under Sync Conflicts. Do not enter it again.';

/** Takes the place of the open form: what was paid, what is still owed, and the way to take it back. */
export function showPaymentDone(shell: Shell, payment: SavedPayment): void {
  const { $, S, platform } = shell;
  const sheet = $('#formSheet');
  const body = $('#formBody');
  if (!sheet || !body) return;
  const { id, day, said, owed } = payment;
  const amount = besideWord(owed);
  const [sentence, figures] = said;
  const currency = S.cur;
  shell.endForm();
  shell.callIfThere('stopFormUndo');
  const mayTakeBack = S.online && shell.canReverseDoc('payments', { no: '', uid: id, dt: day });
  const takeBack = html`<button type="button" class="btn" data-take-back>${inMarkup('Reverse')}</button>`;
  body.innerHTML = html`<section class="note form-end">
    <h5 tabindex="-1">${inMarkup(said)}</h5>
    <p>${shell.dailyDate(day)} · ${inMarkup(owed.word)}
      ${safeHtml(amount && html`<b class="num">${currency} ${amount}</b>`)}</p>
    <p role="status"></p>
    <div class="answers">
      ${safeHtml(mayTakeBack ? takeBack : '')}
      <button type="button" class="btn btn--primary" data-close>${inMarkup('Close')}</button>
    </div>
  </section>`;
  const heading = $('h5', body);
  const status = $('[role="status"]', body);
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
      // The server may have given the payment another number, which lists and papers show from now on.
      if (number) tell(heading, [sentence, { ...figures, number: keptApart(number) }]);
      tell(status, more ?? '');
      if (!more) return;
    }
    // The payment was refused or taken back, so it isn't in the books: there is nothing to reverse.
    button?.remove();
  }
  const stopFollowing = listen(platform.page, 'zarlen:sync-presented', ({ pending }) => {
    if (!isShown()) stopFollowing();
    // The payment did arrive. If the server can't be asked for its number now, nothing more is said.
    else follow(pending).catch(() => undefined);
  });
}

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

/** Keeps a number at the beginning of a sentence apart from the name behind it, where people read from the right. */
export const keptApart = (number: string): string => (isReadFromRight() ? `\u2068${number}\u2069` : number);

/** Why the server refused the payment with that id, if it said so. */
function refusalOf(id: string): string | undefined {
  const { lastError } = globalThis.__ZARLEN_V6_LOCAL__?.syncStatus().waiting[id] ?? {};
  return lastError?.startsWith(REFUSED) ? refusalSentence(lastError.slice(REFUSED.length)) : undefined;
}

/** An amount in minor units; undefined when it can't be read exactly. */
function minorOf(amount: unknown, currency: string, day: string): bigint | undefined {
  try {
    return globalThis.ZarlenLedgerSummaryContract?.minor(amount, currency, day);
  } catch {
    return undefined;
  }
}
