import { requestCapabilityKeys } from '../../../public/shared/business-capabilities.ts';
import { checkKeys } from '../../business/access.ts';
import { rehearse } from '../../business/rehearse.ts';
import { refusalOf } from '../../http/errors.ts';
import { type Call, GOES_ON, Reply } from '../../http/route.ts';
import { acceptedAnswer, bindAnswer, bodyDigest, type Submission } from '../../http/submissions.ts';
import { settleWriteOffs } from '../money/write-offs.ts';
import { settleMoves } from '../stock/late-costs.ts';
import type { RowImport, Taken } from './row-import.ts';

/** How long the shop's tills wait at most for a step of a long list. */
const STEP_MS = 250;

interface ImportedList {
  readonly path: string;
  /** The route that does the same for a single record. */
  readonly as: string;
  readonly kind: RowImport;
  readonly rows: readonly unknown[];
}

export interface RowResult {
  /** The row's number in the request, from 1. */
  readonly row: number;
  readonly ok: boolean;
  readonly error?: string;
  /** The message with its values apart, for its translation. */
  readonly phrase?: unknown;
  readonly code?: string;
  /** Left out, because the book may have the same already. The person says whether it is a further one. */
  readonly alike?: true;
}

/** What became of each row, in their order. */
type Outcome = readonly (readonly [Taken | 'rejected', RowResult, met?: readonly string[]])[];

type ImportCall = Call & {
  readonly body: { readonly import_id: string | undefined; readonly check_only: boolean | undefined };
};

/**
 * Takes a list in short steps, between which the shop's tills sell. A repeat after a lost answer gets the first answer, or goes on
 * where the first sending has ended.
 */
export function takeList(
  call: ImportCall,
  list: ImportedList,
  answerOf: (results: readonly RowResult[]) => object,
): object {
  const { book, body, now } = call;
  const known = (key: string, content?: unknown): Submission => {
    return { personId: call.session.personId, key, method: 'POST', path: list.path, body: content };
  };
  const whole = body.import_id ? known(body.import_id, list.rows) : undefined;
  const first = whole && acceptedAnswer(book, whole);
  if (first) return new Reply(first.answer, { headers: { 'content-type': 'application/json' } });

  // What comes without an id is meant anew on another day.
  const name = `${body.import_id ?? call.submission?.key ?? call.today} ${bodyDigest([list.rows, body.check_only])}`;
  const done: Outcome[number][] = [];
  const steps: string[] = [];
  for (let isOver = false; done.length < list.rows.length; ) {
    if (isOver) return GOES_ON;
    const step = known(`${name} ${done.length}`);
    const outcome = book.transaction((): Outcome => {
      const before = acceptedAnswer(book, step);
      if (before) return JSON.parse(before.answer);
      isOver = true;
      const take = () => takeStep(call, list, done);
      const taken = body.check_only ? rehearse(book, take) : take();
      bindAnswer(book, step, { status: 200, answer: JSON.stringify(taken) }, now);
      return taken;
    });
    done.push(...outcome);
    steps.push(step.key);
  }

  return call.write(() => {
    book.run('DELETE FROM server_submissions WHERE person_id = ? AND key IN (SELECT value FROM json_each(?))', [
      ...[call.session.personId, JSON.stringify(steps)],
    ]);
    const count = (...kinds: (Taken | 'rejected')[]) => done.filter(([became]) => kinds.includes(became)).length;
    const answer = {
      imported: count('created', 'updated'),
      created: count('created'),
      updated: count('updated'),
      skipped: count('skipped', 'alike'),
      rejected: count('rejected'),
      ...answerOf(done.map(([, result]) => result)),
    };
    // Under the key of the request itself it is kept by itself.
    if (whole && whole.key !== call.submission?.key) {
      bindAnswer(book, whole, { status: 200, answer: JSON.stringify(answer) }, now);
    }
    return answer;
  });
}

/** Takes as many rows as a moment allows, one by one: one that is refused leaves nothing behind and stops no other. */
function takeStep(call: ImportCall, { kind, rows, as }: ImportedList, done: Outcome): Outcome {
  const met = done.flatMap(([, , ids = []]) => ids);
  const take = kind(call, met);
  const until = performance.now() + STEP_MS;
  const outcome: Outcome[number][] = [];
  for (const content of rows.slice(done.length)) {
    const before = met.length;
    const [taken, result] = takeRow(call, () => take(content), done.length + outcome.length + 1, as);
    outcome.push([taken, result, met.slice(before)]);
    if (performance.now() >= until) break;
  }
  return outcome;
}

function takeRow(call: ImportCall, take: () => Taken, row: number, as: string): Outcome[number] {
  try {
    const taken = call.book.transaction(() => {
      const done = take();
      if (done === 'updated') checkKeys(call.tenant, call.role, requestCapabilityKeys('PUT', `${as}/:id`));
      settleMoves(call);
      settleWriteOffs(call);
      return done;
    });
    return [taken, { row, ok: true, ...(taken === 'alike' && { alike: true }) }];
  } catch (error) {
    const { status, code, message, details } = refusalOf(error);
    // The server can't write now, so all other rows would fail, too.
    if (status === 503) throw error;
    if (status >= 500) console.error(`Row ${row} of an import failed:`, error);
    const phrase = details.phrase !== undefined && { phrase: details.phrase };
    return ['rejected', { row, ok: false, error: message, ...phrase, code }];
  }
}
