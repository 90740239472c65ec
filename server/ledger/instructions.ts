/*
 * Turns a fixed sentence about one record into a draft for a person to review. The table holds,
 * for each operation, the sentence, the screen, the request it leads to and how the draft is made.
 * interpret matches words to an operation and an id without reading any record; prepareInstruction
 * takes those two, checks access and builds the answer. A draft function returns either the terms
 * or a sentence that says why there is nothing to do.
 */
import { checkAccess } from '../business/access.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { readBooking } from './jobs/bookings.ts';
import { readJob } from './jobs/jobs.ts';
import { completionDraft } from './production/production-costs.ts';

/** What somebody wants done with one record, as the screens that show it put it into words. Nothing is posted here. */
interface Instruction {
  readonly operation: string;
  /** The record's id is its first group. */
  readonly words: RegExp;
  readonly adapter: string;
  readonly label: string;
  readonly route: string;
  /** The request that it leads to: whoever may not send it gets no draft. */
  request(id: string): readonly [method: string, path: string];
  /** The terms that the person reviews, or why there is nothing to do. */
  draft(call: Call, id: string): object | string;
}

/**
 * The inner group doesn't capture, so the whole id stays the first group, which interpret reads.
 */
const ID = '([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})';

const INSTRUCTIONS: readonly Instruction[] = [
  {
    operation: 'service.bookingcancel',
    words: new RegExp(`^cancel service booking ${ID}$`, 'i'),
    adapter: 'service',
    label: 'Cancel service booking',
    route: '/services',
    // The id is filled in because prepareInstruction checks this very method and path against the
    // caller's role.
    request: (id) => ['PATCH', `/appointments/${id}/status`],
    draft(call, id) {
      const { allowed_actions, revision, reference, status, starts_at, ends_at, ...booking } = readBooking(call, id);
      // No allowed action means the booking has come to its end. The sentence returned here
      // becomes a requirement in the answer, in place of a draft.
      if (allowed_actions.length === 0) return `${reference} is ${status.replace('_', ' ')} and stays so.`;
      const { customer_name, staff_name, service_name } = booking;
      // The revision is the one read just now, so the draft states which state of the booking it
      // was made from.
      return {
        ...{ action: 'bookingcancel', source_id: id, source_label: reference, expected_revision: revision },
        ...{ customer_name, staff_name, service_name, original_starts_at: starts_at, original_ends_at: ends_at },
      };
    },
  },
  {
    operation: 'service.jobstatus',
    words: new RegExp(`^set service job ${ID} status completed$`, 'i'),
    adapter: 'service',
    label: 'Complete service job',
    route: '/services',
    request: (id) => ['PATCH', `/jobs/${id}/status`],
    draft(call, id) {
      const { allowed_actions, revision, job_no, status, title, customer_name } = readJob(call, id);
      if (allowed_actions.length === 0) return `${job_no} is ${status} already.`;
      return {
        ...{ action: 'jobstatus', source_id: id, source_label: job_no, expected_revision: revision },
        ...{ title, customer_name, status: 'completed' },
      };
    },
  },
  {
    operation: 'manufacturing.completionreverse',
    words: new RegExp(`^reverse production completion ${ID}$`, 'i'),
    adapter: 'manufacturing',
    label: 'Reverse production completion',
    route: '/manufacturing',
    request: (id) => ['POST', `/production-completions/${id}/reverse`],
    draft: completionDraft,
  },
];

/** What every answer says: a person has to review it, and it posts nothing. */
const REVIEWED = { version: 1, posting_allowed: false, review_required: true } as const;

export function interpret(words: string) {
  for (const { operation, words: pattern } of INSTRUCTIONS) {
    // The pattern covers the trimmed sentence from start to end, so extra words make it fail. A
    // failed match gives null, the empty list stands in for it, and the loop goes on to the next
    // instruction.
    const [, entity] = pattern.exec(words.trim()) ?? [];
    if (entity) return { ...REVIEWED, command: { operation, entity: entity.toLowerCase() } };
  }
  refuse(422, 'COMMAND_UNKNOWN', 'This instruction is not understood. Use the screen for it.');
}

export function prepareInstruction(call: Call, operation: string, id: string) {
  const instruction = INSTRUCTIONS.find((one) => one.operation === operation);
  // The code below takes the instruction apart, so refuse must not return.
  if (!instruction) refuse(422, 'COMMAND_UNKNOWN', 'This instruction is not understood. Use the screen for it.');
  const { adapter, label, route, request, draft } = instruction;
  // Access is checked before the draft reads the record, so whoever may not send the request
  // learns nothing of it, not even its status.
  checkAccess(call.tenant, call.role, ...request(id), {});
  const terms = draft(call, id);
  const { currency } = call.tenant;
  // Terms are an object and a reason is a text. With a reason, the status is 'clarification', the
  // text is the one requirement and no draft is added.
  const isReady = typeof terms === 'object';
  return {
    ...REVIEWED,
    status: isReady ? 'ready' : 'clarification',
    requirements: isReady ? [] : [terms],
    entities: [],
    workflow: { adapter, label, route },
    command: { operation, entity: id },
    date: call.today,
    date_suggested: true,
    currency,
    ...(isReady && { draft: { ...terms, currency } }),
  };
}
