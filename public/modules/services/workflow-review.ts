/*
 * Puts a prepared draft for a job or booking before the user and sends it once confirmed. ACTIONS
 * holds what differs between the steps: the wording and the function that builds the request.
 * reviewServiceWorkflow looks the step up and gives openReviewedSubmission its callbacks: prepare
 * reads the record again and compares revisions, question sums up what will be sent, and accepts
 * checks that the answer belongs to this record. The inputs for tax are drawn by taxFields and
 * read back by the request of jobcreate, which must agree on their names.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalTime, fiscalToday } from '../../services/fiscal-date.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { openReviewedSubmission, type ReviewDraft } from '../../services/reviews/reviewed-submission.ts';
import type { ServiceDraft as PreparedDraft } from '../../shared/instructions/drafts.ts';
import { CANCELLATION_TOO_SHORT, fullReason } from '../../shared/written-reasons.ts';

export interface ServiceDraft extends ReviewDraft, PreparedDraft {}

interface Action {
  readonly title: string;
  /** Whether a booking is changed; a job otherwise. */
  readonly isBooking?: true;
  /**
   * Shown twice: under the terms and again in the last question.
   */
  readonly effect: string;
  /**
   * Without it the button says 'Confirm service action'.
   */
  readonly confirm?: string;
  request(draft: ServiceDraft, fields: FormData, reason: string): ReviewedRequest;
}

const NO_MONEY = 'Only the status of the booking or job changes. Nothing is billed, paid or taken out of stock.';

const ACTIONS = {
  jobcreate: {
    title: 'Review service job draft',
    effect: 'This is saved as a draft. Write the tax of each line, also where it is 0. You complete and bill it later.',
    // The tax of each line comes from the form, by its place: the second line reads tax_1, which
    // taxFields drew for it. Everything else is taken from the draft as it was prepared.
    request: ({ title, customer_id, lines = [], currency }, fields) => ({
      path: '/jobs',
      body: {
        title,
        customer_id,
        status: 'draft',
        lines: lines.map(({ service_id, quantity, unit_price }, at) => ({
          service_id,
          quantity,
          unit_price,
          tax_amount: moneyString(fields.get(`tax_${at}`), { currency }),
        })),
      },
    }),
  },
  booking: {
    title: 'Review service booking',
    isBooking: true,
    effect: NO_MONEY,
    // A booking is for one service, so only the first line counts.
    request: ({ customer_id, staff_id, lines, starts_at, duration_minutes }) => ({
      path: '/appointments',
      body: { customer_id, staff_id, service_id: lines?.[0]?.service_id, starts_at, duration_minutes },
    }),
  },
  reschedule: {
    title: 'Review booking reschedule',
    isBooking: true,
    effect: NO_MONEY,
    // The draft has a start and a length, but the request wants an end. 90 minutes are 5,400,000
    // milliseconds, so a start at 10:00 ends at 11:30. With an empty start toISOString throws, and
    // no request is built.
    request: ({ source_id, starts_at = '', duration_minutes = 0, expected_revision }) => ({
      method: 'PATCH',
      path: `/appointments/${source_id}/reschedule`,
      body: {
        starts_at,
        ends_at: new Date(Date.parse(starts_at) + duration_minutes * 60_000).toISOString(),
        expected_revision,
      },
    }),
  },
  bookingcancel: {
    title: 'Review booking cancellation',
    isBooking: true,
    effect: NO_MONEY,
    confirm: 'Cancel booking',
    // The only step that uses the written reason; prepare asks for one only here.
    request: ({ source_id, expected_revision }, _fields, reason) => ({
      method: 'PATCH',
      path: `/appointments/${source_id}/status`,
      body: { status: 'cancelled', reason, expected_revision },
    }),
  },
  jobstatus: {
    title: 'Review service job status',
    effect: NO_MONEY,
    request: ({ source_id, status, expected_revision }) => ({
      method: 'PATCH',
      path: `/jobs/${source_id}/status`,
      body: { status, expected_revision },
    }),
  },
  jobinvoice: {
    title: 'Review completed job invoice',
    effect:
      'Check the quantities, prices, discounts and tax of the job. The customer then owes it to you, and the payment is entered separately. No stock moves.',
    confirm: 'Post job invoice',
    // The total goes along as the draft has it, which is also the one that termsMarkup shows.
    request: ({ source_id, date, expected_revision, total }) => ({
      path: `/jobs/${source_id}/invoice`,
      body: { invoice_date: date, expected_revision, expected_total: total },
    }),
  },
} as const satisfies Readonly<Record<string, Action>>;

/** Reviews one step of a job or a booking and takes it once. Only an invoice moves money. `after` follows what was saved. */
export async function reviewServiceWorkflow(
  given: ServiceDraft,
  parentActive = () => true,
  after?: () => unknown,
): Promise<Modal> {
  // hasOwn keeps inherited names such as 'toString' from passing as a step. The currency must
  // still be the one in use, since the amounts of the draft are written in its own.
  if (!Object.hasOwn(ACTIONS, given.action) || given.currency !== summaryCurrency()) {
    throw new Error('Open this booking or job again.');
  }
  return openReviewedSubmission<ServiceDraft>({
    draft: given,
    kind: `service-workflow:${given.action}:${given.command_review_id ?? given.source_id ?? ''}`,
    operation: `service.${given.action}`,
    parentActive,
    // With a submission already held, the record is neither read nor compared. The earlier send
    // may have reached the server and raised the revision, and the comparison would then block its
    // own retry.
    async prepare({ draft, held, get }) {
      const { action, source_id: sourceId } = draft;
      const { title, effect, isBooking, confirm = 'Confirm service action', request }: Action = ACTIONS[action];
      const isInvoice = action === 'jobinvoice';
      // An invoice reads the job as of its invoice date; the other steps read the record plainly.
      const asInvoiced = isInvoice ? `?invoice_date=${draft.date}` : '';
      const source = `/${isBooking ? 'appointments' : 'jobs'}/${sourceId}${asInvoiced}`;
      const record = sourceId && !held ? fieldsOf(await get(source)) : {};
      // Compared without conversion, so '3' and 3 would count as different revisions.
      if (sourceId && !held && record.revision !== draft.expected_revision) {
        throw new Error('This service record changed. Re-enter the instruction to review its current details.');
      }
      return {
        title,
        terms: html`${safeHtml(termsMarkup(draft, record))}<p>${effect}</p>`,
        fields: action === 'jobcreate' ? taxFields(draft) : '',
        ...(action === 'bookingcancel' && {
          danger: true,
          reason: fullReason('Cancellation reason', CANCELLATION_TOO_SHORT),
        }),
        texts: {
          send: 'Review action',
          retry: 'Retry same service action',
          offline: 'Reconnect before confirming this service action.',
          held: 'Retry the same service action.',
          unconfirmed: 'The service result is unconfirmed. Keep the original request.',
        },
        // Changes go under the key of their review.
        ...((isInvoice || !sourceId) && { key: 'service-action-' }),
        // The fields and the reason are read at sending; the draft stays the one that was shown.
        request: (fields, reason) => request(draft, fields, reason),
        // The lines are taken from the request body, so the question shows the tax that is really
        // sent. Parts that are empty, such as the lines of anything but a new job, drop out.
        question: ({ body }) => ({
          title: `${title}?`,
          message: [say(effect), sentLines(draft, body), draft.customer_name, nameOf(draft)].filter(Boolean).join(' '),
          confirmText: confirm,
        }),
        // An invoice has to bring a sale and name this job. A change has to answer with the id it
        // was made to, and a new record with any valid id.
        accepts: (answer) =>
          isRecord(answer) &&
          (isInvoice
            ? isDocumentId(answer.sale_id) && answer.job_id === sourceId
            : isDocumentId(answer.id) && (!sourceId || answer.id === sourceId)),
        // After an invoice the link leads to the sale; otherwise to the booking or job itself.
        saved(answer) {
          const { id, sale_id } = fieldsOf(answer);
          const saved = `#/services?${isBooking ? 'booking' : 'job'}=${encodeURIComponent(String(id))}`;
          return {
            text: isInvoice
              ? 'The job is billed. Check the sale before you record its payment.'
              : 'Saved. Open the record to check it.',
            link: {
              text: 'Open the saved record',
              href: isInvoice ? `#/sales?id=${encodeURIComponent(String(sale_id))}` : saved,
            },
            after,
          };
        },
      };
    },
  });
}

/**
 * The first of these that the draft has. A new booking has neither label nor title and goes by its
 * time.
 */
const nameOf = ({ source_label, title, starts_at }: ServiceDraft) => source_label ?? title ?? moment(starts_at);

/** In the business's time. Where the device has another, its zone is named. */
export function moment(at: unknown): string {
  const instant = Date.parse(String(at));
  const zone = globalThis.__ZARLEN_ME__?.timezone;
  // Without a business zone, or with a time that can't be read, the plain format of the device is
  // used.
  if (!zone || Number.isNaN(instant)) return fmt.moment(at);
  // The two readings are compared as text, not the zones by name. Two zones with different names
  // but the same clock at that instant count as one, and no zone is added. If the business reads
  // 09:00 where the device reads 11:00, the text says 09:00 and names the zone.
  const read = (timeZone: string) => `${fmt.date(fiscalToday(instant, timeZone))} ${fiscalTime(instant, timeZone)}`;
  const shown = read(zone);
  return shown === read(new Intl.DateTimeFormat().resolvedOptions().timeZone) ? fmt.moment(at) : `${shown} ${zone}`;
}

/**
 * Each fact appears only where the draft has it, so one function serves all the steps: a new slot
 * for a booking, a target status for a job, a total for an invoice.
 */
function termsMarkup(draft: ServiceDraft, record: Fields): string {
  const { currency, starts_at, duration_minutes, status, total, date } = draft;
  const names = [draft.source_label, draft.title, draft.customer_name, draft.staff_name, draft.service_name];
  const original =
    draft.original_starts_at && `${moment(draft.original_starts_at)} – ${moment(draft.original_ends_at)}`;
  const facts = [
    original && inMarkup(['Original: {time}', { time: original }]),
    starts_at &&
      inMarkup(['New slot: {time} · {minutes} minutes', { time: moment(starts_at), minutes: duration_minutes ?? 0 }]),
    status && inMarkup(['Target status: {status}', { status: say(status) }]),
    total &&
      inMarkup(['Job total: {total} · invoice date {date}', { total: `${currency} ${total}`, date: fmt.date(date) }]),
  ];
  // These are the lines of the record just read, not of the draft. A new job and a held retry have
  // no record, and so show none here.
  const lines = isList(record.lines) ? record.lines.map(fieldsOf) : [];
  return [
    ...names.filter(Boolean).map((name) => html`<p>${ownText(String(name))}</p>`),
    ...facts.filter(Boolean).map((fact) => html`<p>${fact}</p>`),
    ...lines.map(
      (line) =>
        html`<p>${inMarkup([
          '{service} · {quantity} × {price} · discount {discount} · tax {tax}',
          {
            service: String(line.service_name),
            quantity: String(line.quantity_exact),
            price: `${currency} ${line.unit_price}`,
            discount: String(line.discount),
            tax: String(line.tax_amount),
          },
        ])}</p>`,
    ),
  ].join('');
}

/**
 * The currency is put directly before the price, so a caller that wants a space brings it along,
 * as taxFields does.
 */
const lineText = ({ service_name, quantity, unit_price }: NonNullable<ServiceDraft['lines']>[number], currency = '') =>
  `${service_name} · ${quantity} × ${currency}${unit_price}`;

/**
 * A taxable line starts blank, so its tax has to be written; a line without tax starts at 0. The
 * number in the name is the place of the line, which the request of jobcreate relies on.
 */
const taxFields = ({ lines = [], currency }: ServiceDraft) =>
  lines
    .map(
      (
        line,
        at,
      ) => html`<label class="f"><span><bdi data-no-i18n>${lineText(line, `${currency} `)}</bdi> — ${inMarkup('explicit tax amount')}</span>
        <input name="tax_${at}" inputmode="decimal" value="${line.taxable ? '' : '0'}"></label>`,
    )
    .join('');

/**
 * Pairs the lines of the draft with those of the body by place. That holds because the request
 * maps them in the same order and leaves none out.
 */
function sentLines({ action, lines = [] }: ServiceDraft, body: Fields): string {
  if (action !== 'jobcreate' || !isList(body.lines)) return '';
  const sent = body.lines.map(fieldsOf);
  return lines
    .map((line, at) => say(['{line} · tax {tax}', { line: lineText(line), tax: String(sent[at]?.tax_amount) }]))
    .join('; ');
}
