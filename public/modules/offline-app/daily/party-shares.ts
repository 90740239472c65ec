/*
 * Prepares two messages for review: what is open between the business and a party, and that a
 * payment was posted. The balance comes from the server or from the device's own book, depending
 * on the connection, on how complete that book is and on what still waits to be sent. The payment
 * is always read from the server. In both cases a review sheet without messages opens first to
 * show the loading text, and a second call opens it with the finished message. Both functions are
 * reached through the shared table of daily actions.
 */
import { html } from '../../../core/markup.ts';
import { inMarkup, speechIn } from '../../../core/phrases.ts';
import { refuse } from '../../../services/answers/answer-reading.ts';
import { customerLanguage, wordsIn } from '../../../services/messages/customer-language.ts';
import { buildMessage } from '../../../services/messages/reminder-template.ts';
import { isSettlement, readActivities } from '../../../services/parties/party-context.ts';
import { groupThousands } from '../../../shared/group-thousands.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { DailyParty } from './party-balances.ts';
import { recipientOf } from './reminder-review.ts';

/** Tells customers and suppliers how they stand, and that a payment was written down. */
export interface PartyShareFunctions {
  /** Opens a message about the balance of a customer or supplier, for review. */
  dailyShareBalance(key: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyShareFunctions {}
}

/** By whose debt it is: nobody reads that from a sign. */
const BALANCES = {
  theirs:
    'Hello {name}, you owe {business} {currency} {amount}. If you have a question, please look at your statement or ask us.',
  ours: 'Hello {name}, {business} owes you {currency} {amount}. If you have a question, please look at your statement or ask us.',
  settled: 'Hello {name}, nothing is open between you and {business}. If you have a question, please ask us.',
} as const;

/**
 * Works on the text of the amount, so nothing is rounded. Without a digit from 1 to 9, as in
 * "0.00" or "-0.00", it is settled. Otherwise the sign is read by the kind of party: "250.00" for
 * a customer and "-250.00" for a supplier both give theirs, and the opposite signs give ours.
 */
function balanceOf(amount: string, isSupplier: boolean): keyof typeof BALANCES {
  if (!/[1-9]/.test(amount)) return 'settled';
  return amount.startsWith('-') === isSupplier ? 'theirs' : 'ours';
}

export function installPartyShares(shell: Shell): PartyShareFunctions {
  const { S, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  function dailyShareBalance(key: string) {
    const open = shell.dailyParty(key);
    if (!open) return;
    const { party } = open;
    // The same function is handed over to run again, so after the upload the party is looked up
    // afresh by its key and all the checks below are made anew.
    if (!isOnServer(party)) return shell.onceSent(party, () => dailyShareBalance(key), 'This name isn’t uploaded yet');
    // Together with the connection this picks the source. Online, with a whole book and nothing
    // pending, the server is asked; with three entries pending the device's balance is used.
    // Online with an incomplete book the server is asked whatever is pending. Offline, a whole
    // book answers, and an incomplete one ends in the toast.
    const isReady = shell.bookExtent() === 'whole';
    const isOnline = S.online && globalThis.ZarlenUploader?.isAuthenticated() === true;
    // What isn't sent yet is in the device's book alone.
    if (!isOnline || (isReady && shell.pendingCount() !== 0)) {
      if (!isReady) return shell.toast('It isn’t known what is owed');
      return openBalance(open, shell.deviceBalance(open));
    }
    const loading = 'Checking current server balance…';
    const sheet = shell.dailyOpenShareReview('Review balance', [], loading);
    void shell.fillFromServer(sheet.body, {
      offline: 'Connect and sign in to check the current balance.',
      loading,
      failed: 'Could not review balance',
      // The side is passed along because customers' and suppliers' dues are read separately;
      // openBalance later reads the sign by that same side.
      read: (server) => shell.readDues(server, open.isSupplier),
      draw({ balances, as_of }) {
        // A party missing from the answer is refused and not taken as owing nothing, which would
        // tell somebody that their account is settled.
        openBalance(open, balances[party.uid] ?? refuse('Current balance is unavailable'), as_of);
      },
    });
  }

  // Takes the signed amount from either source. A date comes only with the server's figure, and it
  // decides both the note under the message and whether the "Balance as of" line is added.
  function openBalance({ party, isSupplier }: DailyParty, amount: string, asOf?: string): void {
    const { n: name } = party;
    // The minus is dropped because the sentence already says who owes whom; the sign itself is
    // still read from the untouched amount in the next line.
    const values = { name, business: S.tenant, currency: S.cur, amount: groupThousands(amount.replace('-', '')) };
    const message = speechIn(customerLanguage(shell.platform)).say([BALANCES[balanceOf(amount, isSupplier)], values]);
    const note = asOf ? 'Edit before sharing.' : 'As this device knows it. Change the message as you like.';
    const { body } = shell.dailyOpenShareReview('Review balance', [{ name, message, knownBy: party }], note);
    if (!asOf) return;
    const day = html`<p class="daily-note">${inMarkup('Balance as of')} ${shell.dailyDate(asOf)}</p>`;
    body.insertAdjacentHTML('afterbegin', day);
  }

  /** A payment of the customer or supplier whose page is open. */
  function dailySharePaymentConfirmation(id: string): void {
    // The action passes the id of the payment, not the key of a party, so the party is taken from
    // the open page. The empty object lets the destructuring work when no page is open, and the
    // next line then ends it.
    const { party, isSupplier } = shell.dailyParty() ?? {};
    if (!party?.uid) return;
    const { uid } = party;
    const title = 'Review payment confirmation';
    const loading = 'Checking the posted payment…';
    const offline = 'Connect and sign in to confirm the posted payment.';
    const { body } = shell.dailyOpenShareReview(title, [], loading);
    void shell.fillFromServer(body, {
      offline,
      signedOut: offline,
      loading,
      failed: 'Payment confirmation unavailable',
      async read({ get }) {
        const path = `/${isSupplier ? 'suppliers' : 'customers'}/${encodeURIComponent(uid)}/payments`;
        return readActivities(await get(path), uid, 'payment');
      },
      draw(payments) {
        const payment = payments.find((one) => one.id === id);
        // A payment that isn't in the list gives undefined here and is refused like one that isn't
        // posted or that is a settlement. So a confirmation is built only from a posted payment.
        if (payment?.status !== 'posted' || isSettlement(payment)) {
          return refuse('The posted payment is unavailable');
        }
        const { amount, currency, date, status, reference } = payment;
        // The date of the payment serves as the as-of date too: the message speaks of that one
        // payment and not of a balance today.
        const model = { name: party.n, business: S.tenant, amount, currency, asOf: date, date, status, reference };
        const language = customerLanguage(shell.platform);
        const message = buildMessage(model, 'confirmation', wordsIn(language), language);
        const note = 'This tells about the payment in your books. Zarlen can’t see whether the message arrives.';
        shell.dailyOpenShareReview(title, [{ ...recipientOf(party), message }], note);
      },
    });
  }

  // Merged into the table that the other daily modules fill as well, so a name used twice would
  // replace the earlier action. The payment message is reachable through this table alone; the
  // shell gets just the function returned below.
  Object.assign(ACTIONS, {
    share: dailyShareBalance,
    'payment-message': dailySharePaymentConfirmation,
  } satisfies DailyActions);

  return { dailyShareBalance };
}
