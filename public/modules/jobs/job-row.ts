import {
  type FieldsRead,
  fieldsOf,
  isBoolean,
  isCurrencyCode,
  isList,
  isText,
  must,
  optional,
  readRows,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { amountMinor } from '../../services/financial-summary.ts';

export type Job = FieldsRead<typeof JOB>;

const UNAVAILABLE = 'Jobs are unavailable.';
const NO_PAGES = 'Job pagination is unavailable.';
const text = must(isText, UNAVAILABLE);

const JOB = {
  id: must(isDocumentId, UNAVAILABLE),
  title: text,
  job_no: text,
  customer_name: optional(text),
  status: text,
  currency: must(isCurrencyCode, UNAVAILABLE),
  total: text,
};

/** One page of the jobs, and where the next one begins. */
export function readJobs(answer: unknown): { readonly rows: readonly Job[]; readonly next: string | undefined } {
  const { items, has_more, next_cursor } = fieldsOf(answer);
  const rows = readRows(must(isList, UNAVAILABLE)(items), (row) => {
    const job = recordOf(JOB, UNAVAILABLE)(row);
    amountMinor(job.total, job.currency);
    return job;
  });
  const hasMore = must(isBoolean, NO_PAGES)(has_more);
  return { rows, next: hasMore ? must(isText, NO_PAGES)(next_cursor) : undefined };
}
