/*
 * Shows what a payment still has available as an advance and opens the forms that apply it to a
 * document or release it again. A review loads the advance from the server, remembers it together
 * with its payment, and draws it; a later change works only on that remembered state. A held
 * record for each payment links the two: while it has an unanswered request, the drawing offers a
 * retry of that request and no other change. The actions are registered by name, so buttons drawn
 * elsewhere can reach them.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { type Advance, type AdvanceOwner, readAdvance } from '../../../services/parties/advance-contract.ts';
import { heldRecord } from '../../../services/reviews/held-form.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { leads } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { ListedPayment } from './party-documents.ts';
import { amountMarkup, noteMarkup } from './party-markup.ts';

const OFFLINE = 'Connect and sign in to review this advance.';
const RETRY = 'The previous response was not confirmed. Retry the same request before making another change.';

const WITHHELD = '{amount} of it is tax that was withheld from this payment.';

/** Money that came or went ahead of its document, in the place of the payments: what it settles, and what it still could. */
export interface PartyAdvanceFunctions {
  dailyReviewAdvance(id: string): void;
  /** Settles a document with the advance that is shown, or takes it off one again. */
  dailyChangeAdvance(id: string, as: 'apply' | 'release'): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyAdvanceFunctions {}
}

export function installPartyAdvances(shell: Shell): PartyAdvanceFunctions {
  const { S, dailyButton } = shell;
  // Set when an advance is drawn, and not cleared when another load begins or fails. That is why
  // `dailyChangeAdvance` compares the payment before it uses this.
  let shown: ShownAdvance | undefined;

  function dailyReviewAdvance(id: string): void {
    // Nothing opens for a payment that isn't listed, or for a role that may not create payments on
    // that side.
    const payment = shell.dailyPayment(id);
    if (!payment || !mayApply(payment)) return;
    const { partyId, open } = payment;
    // Handed to `readAdvance` along with the answer and later to the forms, so reading and
    // changing share one description of whose advance it is.
    const owner: AdvanceOwner = { paymentId: id, partyId, currency: S.cur, isSupplier: open.isSupplier };
    void shell.showInDocuments((place) =>
      shell.fillFromServer(place, {
        offline: OFFLINE,
        signedOut: OFFLINE,
        instead: dailyButton('Back to payments', 'documents', 'payments'),
        loading: 'Loading advance…',
        failed: 'Advance unavailable',
        read: async (server) => readAdvance(await server.get(`/payments/${encodeURIComponent(id)}/advance`), owner),
        draw(advance) {
          shown = { payment, owner, advance };
          place.innerHTML = advanceMarkup(shown);
        },
      }),
    );
  }

  // The permission follows the direction of the money: 'pay' for a supplier, 'rcpt' for a
  // customer.
  const mayApply = ({ open }: ListedPayment) => shell.dailyMayCreate(open.isSupplier ? 'pay' : 'rcpt');
  const mayRelease = () => leads(shell.dailyRole());

  function advanceMarkup({ payment, advance }: ShownAdvance): string {
    const { id, reference, open } = payment;
    const { available, withheld, documents, allocations } = advance;
    const { intent } = advanceRecord(id);
    // Both are needed: an available amount with no document to settle, or documents with nothing
    // available, offers no "Apply advance".
    const isOpen = available > 0n && documents.length > 0;
    // An unanswered request comes before everything else, and the end of its path tells which one
    // it was: one ending in "/release" gives the correction's retry, another the settlement's.
    // Without one, applying and releasing can be offered together, the latter only where something
    // is settled and the role may release.
    const changes = intent
      ? [intent.path.endsWith('/release') ? release(id, 'Retry same correction') : apply(id, 'Retry same settlement')]
      : [
          ...(isOpen ? [apply(id, 'Apply advance')] : []),
          ...(allocations.length > 0 && mayRelease() ? [release(id, 'Take it off a bill')] : []),
        ];
    const buttons = [
      ...changes,
      dailyButton('Refresh advance', 'advance-review', id),
      dailyButton('Back to payments', 'documents', 'payments'),
    ];
    const settled = allocations.map(
      (one) => html`<div class="daily-row"><span class="daily-grow"><b>${ownText(one.reference)}</b>
        <small>${inMarkup('Settled by this payment')}</small></span>${amountMarkup(amountOf(one.amount))}</div>`,
    );
    return html`<h3>${inMarkup('Apply existing advance')}</h3>
      <div class="card">
        <div class="daily-row"><span class="daily-grow"><b>${ownText(reference)}</b><small>${ownText(open.party.n)}</small></span>
          <span>${inMarkup('Available')} ${amountMarkup(amountOf(available))}</span></div>
        ${safeHtml(settled.join(''))}
      </div>
      ${safeHtml(withheld > 0n ? noteMarkup([WITHHELD, { amount: amountOf(withheld) }]) : '')}
      ${safeHtml(noteMarkup('This settles a document using money already recorded. It does not receive or pay cash again.'))}
      ${safeHtml(intent ? html`<p class="note" role="alert">${inMarkup(RETRY)}</p>` : '')}
      ${safeHtml(intent || isOpen ? '' : noteMarkup('No available advance or unpaid documents.'))}
      <div class="daily-actions">${safeHtml(buttons.map(({ markup }) => markup).join(''))}</div>`;
  }

  const apply = (id: string, label: string) => dailyButton(label, 'advance-apply', id);
  const release = (id: string, label: string) => dailyButton(label, 'advance-release', id);

  // Amounts stay bigint minor units for the comparisons above and become decimal text only here,
  // for display.
  const amountOf = (minor: bigint) => `${S.cur} ${documentMoney.amount(shell.majorOf(minor))}`;

  async function dailyChangeAdvance(id: string, as: 'apply' | 'release'): Promise<void> {
    // Acts only on the advance last drawn, and only while its payment is still the very object in
    // the list. After the list has been replaced, the advance must be reviewed again before it can
    // be changed.
    if (shown?.payment.id !== id || shown.payment !== shell.dailyPayment(id)) return;
    // Taken out before the import is awaited, because another review may replace `shown`
    // meanwhile.
    const { payment, owner, advance } = shown;
    // Asked again here because the action can be called without the button that `advanceMarkup`
    // would have left out.
    if (!mayApply(payment) || (as === 'release' && !mayRelease())) return;
    const forms = await import('../../../components/advance-forms.ts');
    // The form gets the same held record that the drawing reads, so a request it leaves unanswered
    // turns up as a retry at the next drawing. `review` loads the advance afresh.
    const seen = {
      owner,
      advance,
      amountOf,
      record: advanceRecord(id),
      payment: `${payment.reference} · ${payment.open.party.n}`,
      review: () => dailyReviewAdvance(id),
    };
    // A released part can be applied to another document at once.
    if (as === 'release') forms.openRelease(seen);
    else forms.openApplication(seen, () => shell.DAILY_ACTIONS_STATE.documents?.('payments', document.body));
  }

  Object.assign(shell.DAILY_ACTIONS_STATE, {
    'advance-review': dailyReviewAdvance,
    'advance-apply': (id) => dailyChangeAdvance(id, 'apply'),
    'advance-release': (id) => dailyChangeAdvance(id, 'release'),
  } satisfies DailyActions);

  return { dailyReviewAdvance, dailyChangeAdvance };
}

/**
 * What a change needs from the review before it: the listed payment, whose identity is checked,
 * and the advance as the server gave it.
 */
interface ShownAdvance {
  readonly payment: ListedPayment;
  readonly owner: AdvanceOwner;
  readonly advance: Advance;
}

/** One for both changes: what was sent and has no answer yet keeps the other waiting. */
const advanceRecord = (paymentId: string) => heldRecord(`payment-advance:${paymentId}`);
