/*
 * Reads the set sentences for cancelling a booking, completing a job and reversing a production
 * completion, and prepares these operations. `readOwnWords` turns a sentence into a command that
 * has the record's id as its reference. The preparers built by `ofRecord` use that id directly, or
 * look for the record where the reference is something else. They then return a draft for review,
 * without a posting, or the reason why nothing can be done.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { blankCommand, type Command } from '../../../public/shared/instructions/command.ts';
import type { AnyDraft } from '../../../public/shared/instructions/drafts.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import type { ReadCall } from '../../http/route.ts';
import { readBooking } from '../jobs/bookings.ts';
import { readJob } from '../jobs/jobs.ts';
import { completionDraft } from '../production/production-costs.ts';
import { findBooking } from './appointments.ts';
import { findOpenJob } from './jobs.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { findCompletion } from './production.ts';

const ID = '([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})';

/**
 * The patterns are anchored at both ends, so a sentence with a word more is not read here. The id
 * has to stay the first capturing group, as `readOwnWords` takes that one.
 */
const SENTENCES: readonly (readonly [words: RegExp, operation: Operation])[] = [
  [new RegExp(`^cancel service booking ${ID}$`, 'i'), 'service.bookingcancel'],
  [new RegExp(`^set service job ${ID} status completed$`, 'i'), 'service.jobstatus'],
  [new RegExp(`^reverse production completion ${ID}$`, 'i'), 'manufacturing.completionreverse'],
];

/** What somebody wants done with one record, as the screens that show it put it into words. */
export function readOwnWords(text: string): Command | undefined {
  for (const [words, operation] of SENTENCES) {
    const [, id] = words.exec(text.trim()) ?? [];
    // The patterns ignore case, so the id is brought to lower case to have one form however it was
    // typed.
    if (id) return { ...blankCommand(operation), reference: id.toLowerCase() };
  }
  return undefined;
}

/** What screens ask for needs no more than the right to do it. */
export const isOwnCommand = ({ operation, reference }: Command): boolean =>
  isUuid(reference) && Object.hasOwn(OWN_WORDS, operation);

/**
 * The keys also decide what `isOwnCommand` accepts: an operation added here passes there as soon
 * as its reference is a UUID.
 */
export const OWN_WORDS = {
  'service.bookingcancel': ofRecord(
    (id) => ['PATCH', `/appointments/${id}/status`],
    (call, id) => {
      const { allowed_actions, revision, reference, status, starts_at, ends_at, ...booking } = readBooking(call, id);
      // A booking that allows no action any more is answered with a sentence, which `ofRecord`
      // raises in place of a draft.
      if (allowed_actions.length === 0) return `${reference} is ${status.replace('_', ' ')} and stays so.`;
      const { customer_name, staff_name, service_name } = booking;
      return {
        action: 'bookingcancel',
        source_id: id,
        source_label: reference,
        expected_revision: revision,
        customer_name,
        staff_name,
        service_name,
        original_starts_at: starts_at,
        original_ends_at: ends_at,
      };
    },
    findBooking,
  ),
  'service.jobstatus': ofRecord(
    (id) => ['PATCH', `/jobs/${id}/status`],
    (call, id, { service }) => {
      const { revision, job_no, status, title, customer_name } = readJob(call, id);
      const wanted = service?.status ?? 'completed';
      // Invoiced and cancelled jobs are refused whatever status is wanted, and so is a job that
      // has the wanted status already.
      if ([wanted, 'invoiced', 'cancelled'].includes(status))
        return `${job_no} is ${status.replace('_', ' ')} already.`;
      return {
        action: 'jobstatus',
        source_id: id,
        source_label: job_no,
        expected_revision: revision,
        title,
        customer_name,
        status: wanted,
      };
    },
    findOpenJob,
  ),
  'manufacturing.completionreverse': ofRecord(
    (id) => ['POST', `/production-completions/${id}/reverse`],
    completionDraft,
    findCompletion,
  ),
} satisfies Partial<Record<Operation, Preparer>>;

/** `draftOf` gives the terms that the person reviews, or why there is nothing to do; `find` looks for what was named. */
function ofRecord(
  request: (id: string) => readonly [method: string, path: string],
  draftOf: (call: ReadCall, id: string, command: Command) => object | string,
  find: (preparation: Preparation) => string | undefined,
): Preparer {
  return {
    // The path has "-" in place of the id while the record is known by name at most; `prepare`
    // finds it later.
    request: ({ reference }) => request(isUuid(reference) ? reference : '-'),
    prepare(preparation) {
      const { call, command } = preparation;
      const id = isUuid(command.reference) ? command.reference : find(preparation);
      if (!id) return undefined;
      const terms = draftOf(call, id, command);
      if (typeof terms === 'string') return preparation.need(terms);
      return { draft: { ...terms, currency: call.tenant.currency } as AnyDraft };
    },
  };
}
