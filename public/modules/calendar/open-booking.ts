/*
 * Shows one booking with the steps that its status, its job and the person's permissions allow.
 * Each step but the invoice opens a reviewed form, built by takeStep from the booking as it was
 * read; the invoice step goes to the job instead. Whatever is saved comes back through one
 * function, which closes this view and tells the list. If the booking has just got its job, that
 * job opens as well.
 */
import { actionButton } from '../../components/actions.ts';
import { keepLength, momentField, momentOf } from '../../components/operations/instant.ts';
import { type ChangeEnds, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { readServiceRecord, type ServiceBooking } from '../../services/service-record-contract.ts';
import { type BookingStatus, isOpenBooking } from '../../shared/work-orders.ts';
import { CANCELLATION_TOO_SHORT, fullReason } from '../../shared/written-reasons.ts';
import { statusBadge, statusWord } from '../jobs/job-status.ts';
import { openJob } from '../jobs/open-job.ts';
import { timesMarkup, timesText } from './booking-row.ts';

/** Shows a booking as it is saved, with what can become of it. */
export async function openBooking(
  page: Page,
  id: string,
  may: Permits,
  changed: (booking?: unknown) => unknown,
): Promise<void> {
  const dialog = page.dialog();
  const booking = readServiceRecord(await dialog.get(`/appointments/${id}`), id, true);
  // Worked out once from the booking as read. That suffices, as this view closes as soon as a step
  // has been saved.
  const steps = stepsOf(booking, may);
  // The actions mention invoice and saved, which are declared below. They are looked up only when
  // a button is pressed, and by then both exist.
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: booking.reference }],
    state: statusBadge(booking.status),
    draw(body) {
      const { notes, cancelled_reason: reason, job_id: job } = booking;
      body.innerHTML = html`<p><b>${ownText(namesOf(booking))}</b><br>${timesMarkup(booking)}</p>
        ${safeHtml(notes ? html`<p>${ownText(String(notes))}</p>` : '')}
        ${safeHtml(reason ? html`<p>${inMarkup('Cancellation reason')}: ${ownText(String(reason))}</p>` : '')}
        ${safeHtml(job && may('job.view') ? html`<a class="btn" href="#/services?job=${encodeURIComponent(String(job))}">${inMarkup('Open actual job')}</a>` : '')}`;
    },
    buttons: steps.map(({ name, label }) => actionButton(name, label)).join(''),
    actions: Object.fromEntries(
      steps.map((step) => [
        step.name,
        () => (step === INVOICE ? invoice(booking.job_id) : takeStep(page, booking, step, { saved, kept: close })),
      ]),
    ),
  });

  // The form for the invoice belongs to the job, and what is saved there returns to the same
  // function as the other steps.
  const invoice = (job: unknown) => openJob(page, String(job), may, saved);

  /** What was done is invoiced next. */
  const saved = closing(async (answer?: unknown) => {
    // The job is opened only if the answer names one and the booking had none when it was read. So
    // creating a job leads on to it, while a step on a booking that already has a job doesn't open
    // that again.
    const { job_id: job } = fieldsOf(answer);
    await Promise.all([changed(answer), job && !booking.job_id && invoice(job)]);
  });
}

/**
 * Something that can be done with a booking, as plain data: stepsOf selects, the view makes
 * buttons of it, and takeStep makes the form.
 */
interface Step {
  /**
   * Names the button and its action alike, so no two steps offered together may share it.
   */
  readonly name: string;
  readonly label: string;
  /** The last part of its path. */
  readonly path: 'status' | 'reschedule' | 'convert-reviewed' | 'invoice';
  /**
   * Only for steps that set a status; sent to the server as it stands.
   */
  readonly status?: string;
}

/**
 * The type asks for a label for each status except the two left out, so a status added to
 * BookingStatus doesn't compile until it has one here. Cancelling has its own step because it
 * needs a reason.
 */
const MARK_LABELS: Readonly<Record<Exclude<BookingStatus, 'booked' | 'cancelled'>, string>> = {
  confirmed: 'Mark confirmed',
  arrived: 'Mark arrived',
  completed: 'Mark completed',
  no_show: 'Mark no-show',
};
/**
 * The status serves as the step's name too. The buttons follow the order of the labels above.
 */
const MARKS = Object.entries(MARK_LABELS).map(([name, label]): Step => ({ name, label, path: 'status', status: name }));

const RESCHEDULE: Step = { name: 'reschedule', label: 'Reschedule booking', path: 'reschedule' };
const CANCEL: Step = { name: 'cancelled', label: 'Cancel booking', path: 'status', status: 'cancelled' };
const CONVERT: Step = { name: 'convert', label: 'Create service job', path: 'convert-reviewed' };
/** Leads to the job, which has its own form for that. */
const INVOICE: Step = { name: 'invoice', label: 'Review job invoice', path: 'invoice' };

/**
 * The order here is the order of the buttons. Creating a job and going to its invoice exclude each
 * other, as one needs a booking without a job and the other a booking with one.
 */
function stepsOf({ status, service_id, job_id }: ServiceBooking, may: Permits): readonly Step[] {
  // A booking isn't offered the status it already has: a confirmed one can be marked arrived,
  // completed or no-show, moved or cancelled.
  const changes = [...MARKS.filter(({ name }) => name !== status), RESCHEDULE, CANCEL];
  // A job is made only for a visit that took place, and below only if a service is named.
  const wasKept = status === 'arrived' || status === 'completed';
  // The server prices the work.
  const mayConvert = may('job.create', 'appointment.manage', 'invoice.create');
  return [
    ...(wasKept && service_id && !job_id && mayConvert ? [CONVERT] : []),
    ...(job_id && may('invoice.create', 'job.view') ? [INVOICE] : []),
    ...(isOpenBooking(status) && may('appointment.manage') ? changes : []),
  ];
}

const namesOf = ({ staff_name, customer_name, service_name }: ServiceBooking) =>
  [customer_name, staff_name, service_name].filter(Boolean).join(' · ');

/**
 * Builds the form for every step but the invoice, which openBooking handles before it gets here.
 */
function takeStep(page: Page, booking: ServiceBooking, { path, status }: Step, ends: ChangeEnds): Promise<void> {
  // The revision that was read goes along with each request. It tells the server which state of
  // the booking the person was looking at.
  const { id, revision: expected_revision, reference } = booking;
  const named = [reference, booking.staff_name, booking.customer_name].filter(Boolean).join(' · ');
  // The status is part of the key, so marking a booking arrived and cancelling it are kept apart
  // although they share a path. Steps without a status end in an empty part, as in "reschedule:",
  // the id and a colon.
  const form = {
    key: `${path}:${id}:${status ?? ''}`,
    path: `/appointments/${id}/${path}`,
    terms: html`<p><b>${ownText(named)}</b><br>${timesMarkup(booking)}</p>`,
    ...ends,
  };
  // Every summary begins with whom it concerns and ends with the same assurance about money.
  const described = (...phrases: readonly Phrase[]) => [named, ...phrases, 'No invoice or payment is posted.'];

  if (path === 'convert-reviewed') {
    return reviewedOperationForm(page.dialog(), {
      ...form,
      title: 'Create job from booking',
      note: html`<p>${inMarkup('Save completed job; invoicing remains separate.')}</p>`,
      // Nothing is typed in this form. The request says only which state of the booking to make
      // the job from.
      body: () => ({ expected_revision }),
      describe: () =>
        described(
          'Create one completed job at the service catalogue’s current rate. Review its saved lines before invoicing.',
        ),
    });
  }
  if (path === 'reschedule') {
    // Both times go through the same reading, and a failure is reported at the field it came from.
    const momentIn = (typed: FormData, name: string) => checked(name, () => momentOf(typed.get(name)));
    return reviewedOperationForm(page.dialog(), {
      ...form,
      method: 'PATCH',
      title: 'Reschedule booking',
      knownBy: 2,
      fields: html`<div class="grid2">
        ${safeHtml(momentField('starts_at', 'Start time', booking.starts_at))}
        ${safeHtml(momentField('ends_at', 'End time', booking.ends_at))}
      </div>`,
      // The two names have to be those of the fields above, as the inputs are found by them.
      ready: (form) => keepLength(form, ['starts_at', 'ends_at']),
      body: (typed) => ({
        expected_revision,
        starts_at: momentIn(typed, 'starts_at'),
        ends_at: momentIn(typed, 'ends_at'),
      }),
      // Shows the new times out of the request, written like the old ones above the form so that
      // the two can be compared.
      describe: ({ starts_at, ends_at }) => described(timesText(starts_at, ends_at)),
    });
  }
  const isCancelled = status === 'cancelled';
  // Cancelling asks for a written reason and is marked as dangerous. Any other status is just
  // shown before it is saved.
  return reviewedOperationForm(page.dialog(), {
    ...form,
    method: 'PATCH',
    title: 'Change booking status',
    knownBy: 2,
    danger: isCancelled,
    ...(isCancelled
      ? { reason: fullReason('Cancellation reason', CANCELLATION_TOO_SHORT) }
      : { note: html`<p>${inMarkup('New status')}: ${statusBadge(status ?? '')}</p>` }),
    // Only a cancellation carries a reason. For the other statuses the summary finds none in the
    // request and names the new status instead.
    body: (_typed, reason) => ({ expected_revision, status, ...(isCancelled && { reason }) }),
    describe: ({ reason }) => described(reason ?? say(statusWord(status ?? ''))),
  });
}
