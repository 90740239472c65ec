/*
 * Writes a payment reminder for each chosen customer who owes something and opens them all as
 * cards for review. One customer, a selection, or the customer of a changed draft in the queue all
 * lead to `dailyReminderReview`. It reads the dues and the payment settings, `itemsOf` turns them
 * into messages, and `openCards` replaces the loading sheet with the result. The amounts come from
 * the server's report, while names and phone numbers come from the parties on this device.
 */
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { amountMinor } from '../../../services/financial-summary.ts';
import { customerLanguage, wordsIn } from '../../../services/messages/customer-language.ts';
import { buildMessage, type ReminderTemplateModel } from '../../../services/messages/reminder-template.ts';
import type { CollectionReport } from '../../../services/parties/collection-report.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { type PaymentSettings, payBlockOf } from '../../../shared/pay-block.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { ShareReviewItem } from './message-sheet.ts';
import { noteMarkup } from './party-markup.ts';

/** Asks customers for what they owe: one message each, written from what the server says they owe now. */
export interface ReminderReviewFunctions {
  /** Opens the reminders of the customers with these ids on the server, for review. */
  dailyReminderReview(ids: readonly string[]): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReminderReviewFunctions {}
}

const TITLE = 'Review reminders';
const OFFLINE = 'Connect and sign in to review current receivables';
const LOADING = 'Checking current server balances…';
/** What the server says a customer owes may be paid already. */
export const UNSENT = 'Some entries of this device have not reached the server yet. Check each amount before sharing.';

export function installReminderReview(shell: Shell): ReminderReviewFunctions {
  const { S, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  // The balance on this device decides first: whoever is settled or ahead gets no reminder. A
  // customer who isn't on the server yet is handed to `onceSent`, which gets this same function to
  // call with the same key, so the party and the balance are looked up anew by then.
  function dailyReminder(key: string): void {
    const open = shell.dailyParty(key);
    const refusal = 'This customer isn’t uploaded yet';
    if (!open || open.isSupplier) {
      shell.toast(refusal);
      return;
    }
    const { party } = open;
    const { state } = shell.dailyBalance(open);
    if (state === 'settled' || state === 'ahead') shell.toast(['{name} owes nothing now.', { name: party.n }]);
    else if (isOnServer(party)) dailyReminderReview([party.uid]);
    else shell.onceSent(party, () => dailyReminder(key), refusal);
  }

  function dailyReminderReview(ids: readonly string[]) {
    if (ids.length === 0) return shell.toast('Select customers to review');
    if (!S.online || !globalThis.ZarlenUploader?.isAuthenticated()) return shell.toast(OFFLINE);
    // This sheet has no items and only says that balances are being checked. `openCards` opens
    // another one with the cards, because the items are known only after the reading.
    const sheet = shell.dailyOpenShareReview(TITLE, [], LOADING);
    void shell.fillFromServer(sheet.body, {
      offline: OFFLINE,
      loading: LOADING,
      failed: 'Could not review reminders',
      // Without the settings there are reminders, too: they only don't say how to pay.
      read: (server) => Promise.all([shell.readDues(server, false), server.fetchSettings().catch(() => null)]),
      // The set drops ids that were passed twice, so that its size can be compared with the number
      // of cards in `openCards`.
      draw: ([report, settings]) => openCards(new Set(ids), report, settings),
    });
  }

  function openCards(asked: ReadonlySet<string>, report: CollectionReport, settings: PaymentSettings | null): void {
    const items = itemsOf(asked, report, settings);
    // An empty review is treated as a failure and not shown as a sheet without cards.
    if (items.length === 0) throw new Error('No selected customer has a current receivable balance');
    const note = 'Edit each message and choose how to share it. Nothing is sent automatically.';
    const { body } = shell.dailyOpenShareReview(TITLE, items, note);
    // Entries whose condition fails are `false` and are filtered out before joining. Each asked
    // customer gives at most one card, so with five asked and three cards the note about those
    // left out appears.
    const notes = [
      html`<p class="daily-note">${inMarkup('As of')} ${shell.dailyDate(report.as_of)}.</p>`,
      items.length < asked.size && noteMarkup('Customers who owe nothing, or aren’t uploaded yet, were left out.'),
      shell.pendingCount() !== 0 && noteMarkup(UNSENT),
    ];
    body.firstElementChild?.insertAdjacentHTML('afterend', notes.filter(Boolean).join(''));
  }

  /** Customers who owe something, in the order of the report. Who owes only what was brought forward has no row there. */
  function itemsOf(asked: ReadonlySet<string>, report: CollectionReport, settings: PaymentSettings | null) {
    const customers = new Map(shell.dailyParties(false).map(({ party }) => [party.uid, party]));
    const language = customerLanguage(shell.platform);
    const words = wordsIn(language);
    const rows = new Map(report.rows.map((row) => [row.id, row]));
    // Rows of the report come first and keep their order; asked customers without a row follow.
    // With rows c, a and asked a, b the walk is c, a, b, and c is then dropped because nobody
    // asked for it. The set keeps an id that is in both at its first place.
    return [...new Set([...rows.keys(), ...asked])].flatMap((id): ShareReviewItem[] => {
      const customer = customers.get(id);
      const amount = report.balances[id];
      // Compared as whole minor units in a `bigint`, so no rounding can turn a small debt into
      // nothing. A missing balance counts as zero and leaves the customer out.
      const owed = amount === undefined ? 0n : amountMinor(amount, S.cur);
      if (!asked.has(id) || !isOnServer(customer) || amount === undefined || owed <= 0n) return [];
      // A customer without a row has no bill to name, so nothing is overdue and there is no due
      // date; the balance alone makes the message.
      const { overdue = '0', oldest_due_date: dueDate = null } = rows.get(id) ?? {};
      // The overdue part never exceeds the balance: with 500 overdue on the bills but 300 owed in
      // all, the message is given 300 for both.
      const model: ReminderTemplateModel = {
        name: customer.n,
        business: S.tenant,
        amount,
        currency: report.currency,
        asOf: report.as_of,
        dueDate,
        // What was paid ahead isn't set against a bill yet, and is no longer owed.
        overdue: amountMinor(overdue, S.cur) > owed ? amount : overdue,
        paymentDetails: (asks, translate) => payBlockOf(settings, asks, report.currency, '', translate),
      };
      const message = buildMessage(model, 'friendly', words, language);
      const terms = { amount, currency: report.currency, templateModel: model, language };
      // The card keeps the amount, currency and model next to the text. `partyId` and `currency`
      // are what reminder-schedule.ts checks before it keeps the message for later.
      return [{ ...recipientOf(customer), message, partyId: id, ...terms }];
    });
  }

  Object.assign(ACTIONS, {
    remind: dailyReminder,
    'bulk-reminders': () => dailyReminderReview(shell.pickedForReminders()),
    'reminder-current': (id) => dailyReminderReview([id]),
  } satisfies DailyActions);

  return { dailyReminderReview };
}

/** Empty for whoever left none: lists store a dash then. */
export const phoneOf = ({ p: phone }: Party): string => (!phone || phone === '—' ? '' : phone);

/** To whom a message goes. */
export const recipientOf = (party: Party) => ({ name: party.n, phone: phoneOf(party), knownBy: party });
