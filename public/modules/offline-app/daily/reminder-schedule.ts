/*
 * Turns the cards of the open review sheet into drafts and posts them to the server, singly or as
 * a batch. The state lives in `sheet.schedule`: null or unset while nothing is held, and otherwise
 * the drafts of a try that isn't confirmed. It is set before the request and cleared only after
 * the contract has accepted the answer, so a failed try leaves the same drafts, ids included, for
 * the next press. `drawControls` derives from that state which fields and buttons are usable, and
 * has to run after each change of it.
 */
import { say } from '../../../core/phrases.ts';
import { refuse } from '../../../services/answers/answer-reading.ts';
import { type ReminderDraft, reminderContract } from '../../../services/messages/reminder-contract.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { type HeldSchedule, REFERENCES_COME, type ReviewSheet } from './message-sheet.ts';

/**
 * Keeps reviewed reminders on the server, to be sent by hand at their time. Until the server has confirmed them only the very
 * same drafts go out again: they can't be kept twice.
 */

export interface ReminderScheduleFunctions {
  /** Keeps these messages of the open sheet for later, as one batch or a single one. */
  dailyScheduleReviewedReminders(indices: readonly number[], isBulk: boolean): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReminderScheduleFunctions {}
}

/**
 * The refusal in `draftsOf` spells this number out, so the two have to change together.
 */
const MOST = 50;
const LABELS = {
  'reminder-schedule': 'Schedule WhatsApp draft',
  'reminder-schedule-all': 'Keep all for later',
} as const;

export function installReminderSchedule(shell: Shell): ReminderScheduleFunctions {
  const { S, DAILY_ACTIONS_STATE: ACTIONS } = shell;

  // A press without a sheet or items, during a delivery, or while a request is on its way is
  // ignored without a word. Other obstacles are thrown by `refuse` and shown on the sheet.
  async function dailyScheduleReviewedReminders(indices: readonly number[], isBulk: boolean): Promise<void> {
    const sheet = shell.openReview();
    if (!sheet || sheet.items.length === 0 || sheet.delivery.isBusy() || sheet.schedule?.isBusy) return;
    try {
      if (!sheet.canWrite()) refuse('Connect and sign in to keep messages for later.');
      if (sheet.items.some((item) => item.isReadingReferences)) {
        refuse(REFERENCES_COME);
      }
      // After an unconfirmed try the server may have saved the drafts already. Another selection
      // would mean new drafts, so only the same cards, sent the same way, are let through.
      if (sheet.schedule && !isSame(sheet.schedule, indices, isBulk)) {
        refuse('First try again with the same messages. To change them, close this page.');
      }
      // `??=` builds the drafts on the first try only. A repeated try doesn't read the fields
      // again and makes no new ids. If `draftsOf` refuses, nothing is held and the cards stay
      // editable.
      sheet.schedule ??= { isBulk, indices, drafts: draftsOf(sheet, indices), isBusy: false };
    } catch (error) {
      return sheet.tell(reasonOf(error), true);
    }
    await send(sheet, sheet.schedule);
  }

  // All or nothing: one card that can't be scheduled refuses the whole batch before anything is
  // sent. Three drafts for two customers give a set of two and are refused as well.
  function draftsOf(sheet: ReviewSheet, indices: readonly number[]): ReminderDraft[] {
    if (indices.length === 0 || indices.length > MOST) refuse('Select between 1 and 50 distinct customers');
    const drafts = indices.map((index) => draftOf(sheet, index));
    const people = new Set(drafts.map((draft) => draft.party_id));
    return people.size === drafts.length ? drafts : refuse('Each draft needs a distinct customer');
  }

  function draftOf(sheet: ReviewSheet, index: number): ReminderDraft {
    // An index without a card falls back to an empty object and is refused below for want of a
    // `partyId`.
    const { partyId, amount = '', currency, isScheduled, templateKind } = sheet.items[index] ?? {};
    if (!partyId || isScheduled || currency !== S.cur) return refuse('Review the current customer balance again');
    // The text comes from the field, not from the item, so that what the person changed is what
    // gets kept.
    const template = reminderContract.text(sheet.textOf(index)?.value.trim());
    const time = shell.$<HTMLInputElement>(`#reminderWhen${index}`, sheet.element)?.value;
    const scheduled_at = reminderContract.localTime(time);
    // Before it is sent its amount is held against all that is owed, and what is late changes with the day alone.
    if (templateKind === 'overdue') {
      refuse('An overdue reminder can be shared now but not scheduled. Choose another message to schedule.');
    }
    reminderContract.amount(amount, S.cur);
    return { id: shell.newUid(), party_id: partyId, channel: 'whatsapp', template, amount, scheduled_at };
  }

  // Nobody types the same time for each of twenty customers: those that have none yet take it over.
  shell.root.addEventListener('change', ({ target }) => {
    const sheet = target instanceof HTMLInputElement && 'reminderWhen' in target.dataset && shell.openReview();
    if (!sheet) return;
    // If the first card is set to nine o'clock while the second already says ten and the third is
    // empty, only the third takes over nine. Cards already kept or being sent have disabled fields
    // and aren't touched.
    for (const field of shell.$$<HTMLInputElement>('[data-reminder-when]:enabled', sheet.element)) {
      field.value ||= target.value;
    }
  });

  async function send(sheet: ReviewSheet, held: HeldSchedule): Promise<void> {
    const { isBulk, indices, drafts } = held;
    held.isBusy = true;
    drawControls(sheet);
    sheet.tell('Keeping it for later…');
    try {
      const answer = await (isBulk
        ? sheet.client?.post('/reminders/bulk', { items: drafts })
        : sheet.client?.post('/reminders', drafts[0]));
      if (!sheet.canWrite()) refuse('Connection or sign-in changed; review the queue after reconnecting');
      // A single answer is wrapped as a batch of one row, so that both ways go through the same
      // check. Nothing is marked as scheduled before it has passed.
      reminderContract.confirmBatch(isBulk ? answer : { rows: [answer] }, drafts, S.cur);
      for (const [index, item] of sheet.items.entries()) if (indices.includes(index)) item.isScheduled = true;
      sheet.schedule = null;
      // Only when no card is left unscheduled does the sheet count as having nothing to lose.
      // After scheduling one of three it isn't marked.
      if (sheet.items.every((item) => item.isScheduled)) globalThis.ZarlenDismissal?.markClean(sheet.element);
      const count = drafts.length;
      sheet.tell(
        count === 1
          ? 'Kept for later. Nothing was sent yet.'
          : ['{count} messages kept for later. Nothing was sent yet.', { count }],
      );
    } catch (error) {
      // Takes one closing full stop off the reason, in Latin or in Arabic script, because
      // `NOT_CONFIRMED` puts its own after it.
      const reason = say(reasonOf(error)).replace(/[.۔]$/, '');
      sheet.tell([NOT_CONFIRMED, { reason }], true);
    } finally {
      // Has to come before the redrawing, which reads this flag. After a success the sheet no
      // longer holds the schedule; after a failure it still does, and the button becomes Try
      // again.
      held.isBusy = false;
      drawControls(sheet);
    }
  }

  /** What can be changed and pressed. Sharing by hand waits only while a request is on its way. */
  function drawControls(sheet: ReviewSheet): void {
    const { schedule: held, items } = sheet;
    const isBusy = held?.isBusy === true;
    for (const [index, card] of shell.$$('.message-card', sheet.element).entries()) {
      const isScheduled = items[index]?.isScheduled === true;
      // The text and time of a held card stay locked even between two tries, since the next one
      // sends the stored drafts and not what the fields say.
      const isFrozen = isScheduled || held?.indices.includes(index) === true;
      for (const field of shell.$$<HTMLInputElement>('textarea, input', card)) field.disabled = isFrozen;
      for (const control of shell.$$<HTMLButtonElement>('select, button', card)) {
        // Changing the kind of message or its references stays locked on each card as long as
        // anything is held. The other buttons, such as those for sharing, wait only during the
        // request.
        control.disabled = control.matches('select, [data-daily="reminder-references"]')
          ? isScheduled || !!held
          : isBusy;
      }
      // Comes after the loop, which has just set this button like the others. While a single card
      // is held, only that card's button is on; while a batch is held, none of these is.
      drawButton(card, 'reminder-schedule', held ? !held.isBulk && isFrozen && !isScheduled : !isScheduled, held);
    }
    const isAnyLeft = items.some((item) => !item.isScheduled);
    drawButton(sheet.element, 'reminder-schedule-all', held ? held.isBulk : isAnyLeft, held);
    const queue = shell.$<HTMLButtonElement>('[data-daily="reminder-queue"]', sheet.element);
    if (queue) queue.disabled = held !== null;
  }

  function drawButton(place: HTMLElement, action: keyof typeof LABELS, isOn: boolean, held: HeldSchedule | null): void {
    const button = shell.$<HTMLButtonElement>(`[data-daily="${action}"]`, place);
    if (!button) return;
    const label = held && isOn ? 'Try again' : LABELS[action];
    button.disabled = !isOn || held?.isBusy === true;
    button.dataset.i18n = label;
    button.textContent = say(label);
  }

  Object.assign(ACTIONS, {
    'reminder-schedule': (index) => dailyScheduleReviewedReminders([Number(index)], false),
    'reminder-schedule-all': () => {
      const items = shell.openReview()?.items ?? [];
      // Cards are marked only after a confirmation, so a repeated batch collects the same indices
      // as the failed one and passes `isSame`.
      const left = [...items.keys()].filter((index) => !items[index]?.isScheduled);
      return dailyScheduleReviewedReminders(left, true);
    },
  } satisfies DailyActions);

  return { dailyScheduleReviewedReminders };
}

const NOT_CONFIRMED =
  'It isn’t known whether this was saved: {reason}. Try again with the same message and time. To change them, close this page.';

/**
 * The order counts too: 0,2 and 2,0 are different selections.
 */
const isSame = (held: HeldSchedule, indices: readonly number[], isBulk: boolean) =>
  held.isBulk === isBulk && held.indices.join() === indices.join();
