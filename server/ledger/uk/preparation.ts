import { stagesOf } from '../../../public/shared/uk/preparation-steps.ts';
import { readBody } from '../../http/read.ts';
import { Refusal, refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { settleAll } from '../stock/late-costs.ts';
import { sha256Of } from './digest.ts';
import {
  type Evidence,
  type EvidenceRequest,
  evidenceHistory,
  latestEvidence,
  type NewEvidence,
  type Payload,
  recordEvidence,
  tellEvidence,
} from './evidence.ts';
import type { CasePosting, DeclaredPeriod, PreparationKind, Source, Working } from './preparation-kind.ts';
import { reviewProof } from './review-proof.ts';

/**
 * The case of one declared period. Its draft retains the working that the evidence gave. Each later step is decided on that very
 * working, named by its digest, and is taken only while everything that the working rests on is unchanged.
 */
export interface CaseRequest extends EvidenceRequest {
  readonly data: Payload;
}

/** The member of the payload and of each step that says which working it is about. */
const DIGEST = { accounts: 'package_digest', ct: 'working_digest' } as const;

export const streamOf = ({ kind }: PreparationKind, periodId: string) => ({
  stream: `${kind}:${periodId.toLowerCase()}`,
  kind,
  stale: 'UK_PREPARATION_STALE',
});

export function readCase(call: ReadCall, kind: PreparationKind, periodId: string) {
  const latest = latestEvidence(call, streamOf(kind, periodId).stream);
  if (!latest) {
    findPeriod(call, kind, periodId);
    return tellEvidence({ configured: false, revision: 0, stage: 'draft', current: true, payload: {} });
  }
  const { working, problem } = compareSources(call, kind, latest);
  return {
    ...tellCase(latest),
    configured: true,
    current: problem === undefined,
    ...(problem !== undefined && { current_error: { message: problem } }),
    ...(working?.now && { current_working: working.now }),
  };
}

/** The revisions of a case, with no more of each than tells them apart: a working is long. */
export function caseHistory(call: ReadCall, kind: PreparationKind, periodId: string, after?: number) {
  const { rows, next_revision } = evidenceHistory(call, streamOf(kind, periodId).stream, after);
  const told = rows.map(({ payload, ...row }) => ({ ...row, payload: { source_digest: payload.source_digest } }));
  return tellEvidence({ rows: told, next_revision });
}

export function saveDraft(call: Call, kind: PreparationKind, periodId: string, request: CaseRequest) {
  // What thousands of sales have cost may still be on its way into the books: no profit is retained without it.
  settleAll(call);
  const draft = (): NewEvidence => {
    const { data: config } = request;
    const period = findPeriod(call, kind, periodId);
    readBody(reviewProof, config);
    if (!isSameId(config.period_id, period.id)) {
      refuse(422, 'INVALID_FIELD', 'This draft is about another period.', { field: 'period_id' });
    }
    const working = kind.compute(call, period, config, postingsOf(call, kind, periodId));
    const { sources, shown } = working;
    return {
      stage: 'draft',
      payload: {
        ...retain(working),
        config,
        period,
        source_digest: sha256Of(sources),
        [DIGEST[kind.kind]]: sha256Of([period, config, sources, shown]),
      },
    };
  };
  return tellCase(recordEvidence(call, streamOf(kind, periodId), request, draft));
}

/** Where a case stands when the next step is taken. */
export interface Standing {
  readonly latest: Evidence;
  readonly period: DeclaredPeriod;
  /** The working that the books give now: the same as was retained. */
  readonly working: Working;
  readonly posted: readonly CasePosting[];
}

/** Takes the next step on the working that the request names. */
export function takeStep(
  call: Call,
  kind: PreparationKind,
  periodId: string,
  request: CaseRequest,
  step: (standing: Standing) => NewEvidence,
) {
  settleAll(call);
  const evidence = recordEvidence(call, streamOf(kind, periodId), request, (latest) => {
    if (!latest) refuse(409, 'UK_PREPARATION_EMPTY', 'No draft is saved for this period yet.');
    const name = DIGEST[kind.kind];
    if (request.data[name] !== latest.payload[name]) {
      refuse(409, 'UK_PREPARATION_CHANGED', 'This step was decided on another working. Load the latest one.');
    }
    const { working, problem } = compareSources(call, kind, latest);
    // The page then offers the latest working.
    if (!working || problem !== undefined) refuse(409, streamOf(kind, periodId).stale, problem ?? '');
    const [period, posted] = [findPeriod(call, kind, periodId), postingsOf(call, kind, periodId)];
    return step({ latest, period, working, posted });
  });
  return tellCase(evidence);
}

/** Refuses a stage while anything stands in its way. */
export function needUnblocked({ kind }: PreparationKind, { blockers }: Working, stage: string): void {
  const stages = stagesOf(kind);
  const open = blockers.filter((blocker) => stages.indexOf(blocker.stage) <= stages.indexOf(stage));
  const [first, ...others] = open.map(({ code }) => code.replaceAll('_', ' '));
  if (first === undefined) return;
  const words =
    others.length > 0
      ? 'Review work is outstanding: {first}, and {count} more.'
      : 'Review work is outstanding: {first}.';
  refuse(409, 'UK_PREPARATION_BLOCKED', [words, { first, count: others.length }]);
}

export const refuseStep = (): never =>
  refuse(409, 'UK_PREPARATION_STAGE', 'This step does not follow the present stage. Load the latest working.');

/** What a revision keeps of a working, under the names that the pages read. */
export const retain = ({ legal_name, sources, blockers, shown }: Working): Payload => ({
  ...shown,
  legal_name,
  sources,
  blockers: blockers.map(({ code }) => code),
});

/** Computes the retained draft anew. `problem` is the sentence that says why nobody may go on from what was retained. */
export function compareSources(
  call: ReadCall,
  kind: PreparationKind,
  { stream, payload }: Evidence,
): { readonly working?: Working; readonly problem?: string } {
  const periodId = stream.slice(kind.kind.length + 1);
  try {
    const period = findPeriod(call, kind, periodId);
    const posted = postingsOf(call, kind, periodId);
    const working = kind.compute(call, period, payload.config as Payload, posted);
    const changed = changedSince(payload.sources as readonly Source[], working.sources);
    if (changed.length === 0) return { working };
    return { working, problem: changed.map((name) => `${name} changed since this working was prepared.`).join(' ') };
  } catch (error) {
    if (error instanceof Refusal) return { problem: error.message };
    throw error;
  }
}

function changedSince(before: readonly Source[], now: readonly Source[]): readonly string[] {
  const known = new Map(before.map(({ name, sha256 }) => [name, sha256]));
  const changed = now.filter(({ name, sha256 }) => known.get(name) !== sha256).map(({ name }) => name);
  const gone = before.filter(({ name }) => !now.some((source) => source.name === name)).map(({ name }) => name);
  return [...changed, ...gone];
}

function findPeriod(call: ReadCall, kind: PreparationKind, periodId: string): DeclaredPeriod {
  return (
    kind.periods(call).find(({ id }) => isSameId(id, periodId)) ??
    refuse(404, 'UK_PERIOD_NOT_FOUND', 'This period is not declared in UK Company.')
  );
}

const isSameId = (one: unknown, other: string) => String(one).toLowerCase() === other.toLowerCase();

function postingsOf({ book }: Pick<ReadCall, 'book'>, kind: PreparationKind, periodId: string): CasePosting[] {
  const rows = book.all(
    `SELECT source_entry_id, payload ->> '$.posting.kind' AS kind FROM server_uk_evidence
     WHERE stream = ? AND source_entry_id IS NOT NULL ORDER BY revision`,
    [streamOf(kind, periodId).stream],
  );
  return rows.map((row) => ({
    entry_id: String(row.source_entry_id),
    kind: row.kind === 'settlement' ? 'settlement' : 'provision',
  }));
}

const tellCase = ({ stream, ...evidence }: Evidence) =>
  tellEvidence({ ...evidence, case_id: stream.slice(stream.indexOf(':') + 1), independently_verified: false });
