/*
 * Lists the reminders that the server keeps for later and lets a person review and share, or
 * cancel, those still scheduled. The three actions registered at the end all work through the
 * share review sheet. Drawing the list fills `kept`, in which reviewing and cancelling then look a
 * reminder up by its id, so the list has to be shown first. Before a draft opens for sharing, its
 * amount is compared with a balance just read from the server. After a confirmed cancellation the
 * list is read anew.
 */
import { fmt } from '../../../core/fmt.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { refuse } from '../../../services/answers/answer-reading.ts';
import { type Reminder, reminderContract } from '../../../services/messages/reminder-contract.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { amountMarkup, knownByMarkup, noteMarkup } from './party-markup.ts';
import { recipientOf, UNSENT } from './reminder-review.ts';

/** The reminders that were kept for later. Each is sent by hand, and only while the customer still owes what it says. */

const OFFLINE = 'Connect and sign in to load scheduled drafts.';
const WAYS = { whatsapp: 'WhatsApp', sms: 'SMS', share: 'Share', copy: 'Copy' } as const;

export function installReminderQueue(shell: Shell) {
  const { S, dailyButton, DAILY_ACTIONS_STATE: ACTIONS } = shell;
  /** The reminders that were shown last. */
  let kept: readonly Reminder[] = [];
  // Ids whose cancellation is on its way. `waiting` finds nothing for them, so a second press on
  // Cancel, or one on Review, does nothing until the answer is in.
  const cancelling = new Set<string>();

  const waiting = (id: string) =>
    cancelling.has(id) ? undefined : kept.find((one) => one.id === id && one.status === 'scheduled');
  const customerOf = (id: string) => shell.dailyParties(false).find(({ party }) => party.uid === id)?.party;
  // Callers get what the contract makes of the answer in the currency of the books, not the raw
  // answer. One request asks for at most 100 reminders.
  const readQueue = async (server: Uploader) => reminderContract.queue(await server.get('/reminders?limit=100'), S.cur);
  const cancelButton = ({ id }: Reminder) => dailyButton('Cancel schedule', 'reminder-cancel', id);

  function dailyReminderQueue() {
    const before = shell.openReview();
    if (before && !before.canWrite()) return before.tell(OFFLINE, true);
    // A held schedule means that drafts went out whose saving isn't confirmed yet. They are kept
    // on the open sheet, and replacing it would lose the ids needed to send the very same ones
    // again.
    if (before?.schedule) {
      return before.tell('First keep these messages for later, or close this page.', true);
    }
    // It takes the place of messages that may have been written anew.
    if (!before || !globalThis.ZarlenDismissal?.guardRoute(showQueue)) showQueue();
  }

  function showQueue(): void {
    const loading = 'Loading scheduled drafts…';
    const { body } = shell.dailyOpenShareReview('Scheduled drafts', [], loading);
    void shell.fillFromServer(body, {
      offline: OFFLINE,
      signedOut: OFFLINE,
      loading,
      failed: 'Could not load reminders',
      read: readQueue,
      draw(reminders, host) {
        kept = reminders;
        const parties = new Map(shell.dailyParties(false).map(({ party }) => [party.uid, party]));
        const cards = kept.map((reminder) => cardMarkup(reminder, parties.get(reminder.party_id)));
        host.innerHTML =
          noteMarkup(
            'Scheduled drafts need a person to review and share them. Opening WhatsApp does not prove delivery.',
          ) + (cards.join('') || noteMarkup('No scheduled drafts.'));
      },
    });
  }

  function cardMarkup(reminder: Reminder, party: Party | undefined): string {
    const { id, status, channel, scheduled_at: at, currency, amount, template } = reminder;
    const buttons = [dailyButton('Review and share', 'reminder-review', id).markup, cancelButton(reminder).markup];
    return html`<div class="card message-card">
      <div class="daily-row">
        <span class="daily-grow"><b>${party ? ownText(party.n) : inMarkup('Customer')}</b> ${party ? knownByMarkup(party) : ''}
          <small>${inMarkup(status)} · ${inMarkup(WAYS[channel])}</small>
          <small>${ownText(fmt.moment(at))}</small>
        </span>
        ${amountMarkup(`${currency} ${documentMoney.amount(amount)}`)}
      </div>
      <p class="message-text" dir="auto" data-no-i18n>${template}</p>
      ${safeHtml(status === 'scheduled' ? html`<div class="answers">${safeHtml(buttons.join(''))}</div>` : '')}
    </div>`;
  }

  // First opens a sheet that only says it is loading, then puts either the draft or a notice
  // there. The queue is read again together with the balances, because the list on the screen may
  // be older than what the server knows.
  function dailyReviewQueuedReminder(id: string) {
    const sheet = shell.openReview();
    const reminder = waiting(id);
    if (!sheet || !reminder) return;
    const offline = 'Connect and sign in to check the current balance.';
    if (!sheet.canWrite()) return sheet.tell(offline, true);
    const loading = 'Checking the current balance before sharing the saved draft…';
    const { body } = shell.dailyOpenShareReview('Review scheduled reminder', [], loading);
    void shell.fillFromServer(body, {
      offline,
      loading,
      failed: 'Current balance unavailable',
      read: (server) => Promise.all([shell.readDues(server, false), readQueue(server)]),
      draw([{ balances }, reminders], host) {
        // Only a row that is there with another status ends the review. A reminder missing from
        // the new list still goes on to the comparison of amounts.
        const now = reminders.find((one) => one.id === id);
        if (now && now.status !== 'scheduled') {
          shell.toast('Somebody else has cancelled this schedule meanwhile.');
          return showQueue();
        }
        // Both amounts go through the same conversion before they are compared. A draft over 500
        // opens while 500 is owed; with 300 owed, or no balance for this customer, the notice
        // appears instead.
        const owed = balances[reminder.party_id];
        if (owed && shell.dailySortMinor(owed) === shell.dailySortMinor(reminder.amount)) openDraft(reminder);
        else host.innerHTML = changedMarkup(reminder);
      },
    });
  }

  function openDraft(reminder: Reminder): void {
    const customer = customerOf(reminder.party_id);
    const recipient = customer ? recipientOf(customer) : { name: say('Customer') };
    // The item carries no `partyId`, without which `draftOf` in reminder-schedule.ts refuses, so a
    // draft opened from the queue can't be scheduled a second time.
    const { body } = shell.dailyOpenShareReview(
      'Review scheduled reminder',
      [{ ...recipient, message: reminder.template }],
      'This is still what is owed. Change the message as you like and send it. It stays on this list until you remove it.',
    );
    const unsent = shell.pendingCount() !== 0 ? noteMarkup(UNSENT) : '';
    body.insertAdjacentHTML('beforeend', unsent + cancelButton(reminder).markup);
  }

  const changedMarkup = (reminder: Reminder) => html`<p class="note" role="alert">${inMarkup(
    'Another amount is owed now than the message says. Write a new reminder, or remove this one.',
  )}</p>
    <div class="answers">${dailyButton('Review current reminder', 'reminder-current', reminder.party_id)} ${cancelButton(reminder)}</div>`;

  async function dailyCancelReminder(id: string, button: HTMLElement): Promise<void> {
    const sheet = shell.openReview();
    const reminder = waiting(id);
    if (!sheet || !reminder) return;
    if (!sheet.canWrite()) return sheet.tell('Connect and sign in to cancel this schedule.', true);
    cancelling.add(id);
    button.ariaBusy = 'true';
    try {
      const answer = await sheet.client?.post(`/reminders/${encodeURIComponent(id)}/cancel`, {});
      // The sheet may have been closed while the request ran; then nothing more is drawn, but
      // `finally` still frees the id.
      if (!sheet.active()) return;
      // Connection and sign-in can change during the request, so they are checked again. An answer
      // that arrives after such a change counts as unconfirmed and is reported in `catch`.
      if (!sheet.canWrite()) refuse('Connection or sign-in changed; load the queue after reconnecting');
      reminderContract.confirm(answer, reminder, S.cur, 'cancelled');
      showQueue();
    } catch (error) {
      sheet.tell(['Cancellation not confirmed: {reason}', { reason: say(reasonOf(error)) }], true);
    } finally {
      cancelling.delete(id);
      button.ariaBusy = null;
    }
  }

  Object.assign(ACTIONS, {
    'reminder-queue': dailyReminderQueue,
    'reminder-review': dailyReviewQueuedReminder,
    'reminder-cancel': dailyCancelReminder,
  } satisfies DailyActions);

  return {};
}
