/*
 * Holds the two staff forms: one adds a person, the other replaces somebody's working hours for
 * the whole week. Hours are edited by the business's clock but read and sent in UTC, so they are
 * converted when the editor is filled, when the request is built and once more for its summary.
 * Lines typed earlier are kept as a draft and take precedence over the saved hours.
 */
import { lineEditor } from '../../components/line-editor.ts';
import {
  heldBody,
  keepOperation,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { fieldsOf, isList, must } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { fiscalOffset } from '../../services/fiscal-date.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { movedWeek, type Slot } from '../../shared/working-week.ts';
import type { StaffMember } from './booking-row.ts';

/** The server has working hours in UTC, as of today; people know them by the clock on their wall. */
const toServerWeek = (slots: readonly Slot[]) => movedWeek(slots, -fiscalOffset());
/**
 * The exact opposite of toServerWeek. If the business is two hours ahead of UTC, 07:00 to 15:00 on
 * the server is 09:00 to 17:00 here. The weekday can move too: Monday 01:00 here is Sunday 23:00
 * there.
 */
const toBusinessWeek = (slots: readonly Slot[]) => movedWeek(slots, fiscalOffset());

/** Adds somebody who takes bookings. They need no account here. */
export function newStaffMember(page: Page, saved: () => unknown): Promise<void> {
  return reviewedOperationForm(page.dialog(), {
    title: 'Add staff member',
    key: 'new-staff',
    path: '/staff',
    fields: [
      operationField('Name', html`<input name="name" required maxlength="200" dir="auto" autocomplete="off">`),
      operationField('Role title', html`<input name="role_title" maxlength="120" dir="auto" autocomplete="off">`),
    ].join(''),
    // The new person's id is made here and sent along with the name.
    body: (typed) => ({
      id: newRequestId(),
      name: String(typed.get('name')).trim(),
      role_title: String(typed.get('role_title')).trim(),
    }),
    // The role may stay empty, and then no separator is left behind the name.
    describe: ({ name, role_title }) => [
      [name, role_title].filter(Boolean).join(' · '),
      'This adds a practitioner, not a login or payroll record.',
    ],
    // An answer without a proper id doesn't count as saved, and the message below asks to try the
    // same action again.
    accepts: (answer) => isDocumentId(fieldsOf(answer).id),
    unconfirmed: 'Staff save is unconfirmed. Retry the same action.',
    saved,
  });
}

/**
 * The position is the weekday's number in a slot, with Sunday as 0. Another order would put saved
 * hours on other days.
 */
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

/**
 * A line as the editor holds it: text throughout, while a Slot has a number for its weekday.
 */
type Shift = { weekday: string; starts_time: string; ends_time: string };

/**
 * Weekday 1 is Monday.
 */
const NEW_SHIFT: Shift = { weekday: '1', starts_time: '09:00', ends_time: '17:00' };

/** Sets when somebody can be booked, for the whole week at once. */
export async function openWorkingHours(
  page: Page,
  member: StaffMember | undefined,
  saved: () => unknown,
): Promise<void> {
  if (!member) throw new Error('Choose the actual staff member first.');
  const dialog = page.dialog();
  const { id, name } = member;
  // One key per person, so that hours begun for one never turn up in the form of another.
  const key = `availability:${id}`;
  const path = `/staff/${id}/availability`;
  const readSlots = must(isList, 'Working hours is unavailable. Reopen this screen.');
  // Slots from a request that is still held come before those of the server. Both are in UTC,
  // since the body below converts them before sending, and so both can be converted back in the
  // same way.
  const slots =
    heldBody<{ readonly slots: readonly Slot[] }>(key)?.slots ?? readSlots(await dialog.get(path)).map(readSlot);
  // Filled only when the form is ready. The draft gets a function rather than the lines because
  // there is no editor yet at this point.
  let shifts: ReturnType<typeof lineEditor<Shift>>;
  const draft = await keepOperation({ key, path }, () => shifts.all());

  return reviewedOperationForm(dialog, {
    title: 'Staff working hours',
    key,
    method: 'PUT',
    path,
    draft,
    terms: html`<p>${ownText(name)} · ${inMarkup('Empty hours mean unrestricted booking.')}</p>`,
    fields: html`<div data-shifts></div>
      <button type="button" class="btn" data-add>${inMarkup('Add shift')}</button>`,
    ready(form) {
      // Lines from a draft are already in the business's clock and go in unchanged; only saved
      // slots are converted.
      shifts = lineEditor<Shift>(part(form, '[data-shifts]'), {
        name: 'Shift {number}',
        columns: [
          {
            label: 'Weekday',
            field: 'weekday',
            isBrief: true,
            choices: () => WEEKDAYS.map((day, at) => [String(at), say(day)] as const),
          },
          { label: 'Start time', field: 'starts_time', isTime: true },
          { label: 'End time', field: 'ends_time', isTime: true },
        ],
        lines: draft.before?.lines ?? toBusinessWeek(slots).map(shiftOf),
        remove: 'Remove shift',
      });
      part(form, '[data-add]').addEventListener('click', () => shifts.add(NEW_SHIFT));
    },
    body() {
      const week = shifts.all().map((shift) => ({ ...shift, weekday: Number(shift.weekday) }));
      // Times of equal length compare correctly as text. An end of 00:00 means the end of the day,
      // so 22:00 to 00:00 is fine, while 22:00 to 02:00 and 09:00 to 09:00 are refused.
      const isOver = ({ starts_time, ends_time }: Slot) => ends_time !== '00:00' && ends_time <= starts_time;
      if (week.some(isOver)) throw new Error('A shift ends after it starts. One over midnight is two shifts.');
      // The server's notation has seconds: 07:00 becomes 07:00:00.
      const inSeconds = (slot: Slot) => ({
        weekday: slot.weekday,
        starts_time: `${slot.starts_time}:00`,
        ends_time: `${slot.ends_time}:00`,
      });
      // Checked by the business's clock first and converted afterwards. In UTC a proper shift may
      // run over midnight and would fail the check above.
      return { slots: toServerWeek(week).map(inSeconds) };
    },
    // Converts the request back, so the person confirms the hours that are really sent. An empty
    // week gets a sentence of its own, because it lifts the restriction instead of closing the
    // calendar.
    describe: ({ slots: week }) => [
      name,
      ...toBusinessWeek(week).map(
        ({ weekday, starts_time, ends_time }) => `${say(WEEKDAYS[weekday] ?? '')} ${starts_time} – ${ends_time}`,
      ),
      ...(week.length === 0 ? ['No working-hour restriction. Existing bookings remain unchanged.'] : []),
    ],
    accepts: isList,
    unconfirmed: 'Saved working hours is unavailable. Reopen this screen.',
    saved,
  });
}

function readSlot(answer: unknown): Slot {
  const { weekday, starts_time, ends_time } = fieldsOf(answer);
  return { weekday: Number(weekday), starts_time: String(starts_time), ends_time: String(ends_time) };
}

/**
 * The editor's choices are text, so weekday 1 becomes "1". The body turns it back into a number.
 */
const shiftOf = ({ weekday, ...times }: Slot): Shift => ({ weekday: String(weekday), ...times });
