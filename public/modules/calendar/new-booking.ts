/*
 * Books a customer with a staff member for a service, through a form that is reviewed before it is
 * sent. Services and customers are loaded first, because the form's choices and the names in its
 * summary come from them. After the answer the booking is read back from the server and compared
 * with what was sent.
 */
import { choicesOf, recordChoice } from '../../components/choices.ts';
import { operationalPartyPicker } from '../../components/operations/customer-field.ts';
import { momentField, momentOf } from '../../components/operations/instant.ts';
import { namesIn, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { fiscalClock } from '../../services/fiscal-date.ts';
import { readServiceRecord } from '../../services/service-record-contract.ts';
import type { StaffMember } from './booking-row.ts';

/** Promises a customer a time with somebody. */
export async function newBooking(
  page: Page,
  staff: readonly StaffMember[],
  saved: (booking?: unknown) => unknown,
): Promise<void> {
  const dialog = page.dialog();
  const [services, customer] = await Promise.all([choicesOf(dialog, 'services'), operationalPartyPicker(dialog)]);
  // Both lists are needed for required fields, so without them the form could never be sent. The
  // error says what to create first.
  if (staff.length === 0) throw new Error('Add an active staff member first.');
  if (services.length === 0) throw new Error('Create a service in the catalogue first.');
  // The only staff member there is comes already chosen.
  const onlyOne = staff.length === 1 && staff[0] ? { saved: staff[0] } : {};
  // Each turns an id into a name. The request holds ids only, while the summary is read by people.
  const [staffName, serviceName] = [namesIn(staff), namesIn(services)];

  return reviewedOperationForm(dialog, {
    title: 'New booking',
    key: 'new-booking',
    path: '/appointments',
    fields: html`<div class="grid2">
        ${safeHtml(customer.field)}
        ${safeHtml(recordChoice('staff_id', 'Staff member', staff, { none: 'Choose staff', isRequired: true, ...onlyOne }))}
        ${safeHtml(recordChoice('service_id', 'Service', services, { none: 'Choose service', isRequired: true }))}
        ${safeHtml(operationField('Duration in minutes', html`<input type="number" name="duration_minutes" required min="1" max="1440" step="1">`))}
        ${safeHtml(momentField('starts_at', 'Start time'))}
      </div>
      ${safeHtml(operationField('Notes', html`<textarea name="notes" rows="2" maxlength="2000" dir="auto"></textarea>`))}`,
    ready(form) {
      // Choosing a service replaces the duration, even one typed before, with that of the service.
      // It can still be changed afterwards. Without a service the field is emptied, and being
      // required it then holds the form back.
      part<HTMLSelectElement>(form, '[name="service_id"]').addEventListener('change', ({ target }) => {
        const chosen = services.find(({ id }) => id === (target as HTMLSelectElement).value);
        part<HTMLInputElement>(form, '[name="duration_minutes"]').value = String(chosen?.duration_minutes ?? '');
      });
    },
    // A start time that can't be read is reported at its own field, which is what checked gets the
    // name for. The notes lose the blanks around them.
    body: (typed) => ({
      ...customer.chosenIn(typed),
      staff_id: String(typed.get('staff_id')),
      service_id: String(typed.get('service_id')),
      starts_at: checked('starts_at', () => momentOf(typed.get('starts_at'))),
      duration_minutes: Number(typed.get('duration_minutes')),
      notes: String(typed.get('notes')).trim(),
    }),
    // Whoever wrote it down offline has promised this time.
    knownBy: 2,
    // Works from the request's body and not from the fields, so the summary tells what will be
    // sent. The customer's part stays together in others, and the picker finds the name in it.
    describe: ({ staff_id, service_id, starts_at, duration_minutes: minutes, ...others }) => [
      [staffName(staff_id), customer.nameOf(others), serviceName(service_id)].join(' · '),
      ['{start} · {minutes} minutes', { start: fmt.moment(fiscalClock(Date.parse(starts_at))), minutes }],
      'Save booking only; working hours and double-booking rules apply. No charge is posted.',
    ],
    // The booking is fetched by the id in the answer, so the comparison rests on what the server
    // has stored.
    async verify(answer, { body }) {
      const id = String(fieldsOf(answer).id);
      const booking: Readonly<Record<string, unknown>> = readServiceRecord(
        await dialog.get(`/appointments/${id}`),
        id,
        true,
      );
      // Compares without converting: a start written in another notation counts as different, even
      // if it means the same moment. One mismatch is enough for the message below.
      return (['staff_id', 'customer_id', 'service_id', 'starts_at'] as const).every(
        (name) => booking[name] === body[name],
      );
    },
    unverified: 'Saved booking terms differ. Keep this request.',
    saved,
  });
}
