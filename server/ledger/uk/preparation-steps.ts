/*
 * Takes a prepared case onward from its draft: the accounts up to an exported copy, the tax
 * through review to a posted charge and payment. The steps run inside `takeStep`, which first
 * checks that the working is the one the request names and that its sources still agree. It skips
 * the function given here when a request comes again, so a repeat neither stores a second copy nor
 * posts a second entry. That function checks the order of steps and returns the next revision,
 * built on the latest payload.
 */
import {
  ACCOUNTS_STAGES,
  EXPORT_FORMATS,
  EXPORT_SCOPES,
  nextAccountsStage,
  nextTaxStep,
  type TaxStep,
} from '../../../public/shared/uk/preparation-steps.ts';
import { day, id, Misfit, oneOf, readBody, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { sha256Of } from './digest.ts';
import { type Payload, ukToday } from './evidence.ts';
import { type CaseRequest, needUnblocked, refuseStep, retain, type Standing, takeStep } from './preparation.ts';
import { keepExport } from './preparation-export.ts';
import type { DeclaredPeriod, PostingRequest, PreparationKind } from './preparation-kind.ts';
import { reviewProof } from './review-proof.ts';

/** Records the next stage of the accounts, up to the copy that is handed on. */
export function recordStage(call: Call, kind: PreparationKind, periodId: string, request: CaseRequest) {
  return takeStep(call, kind, periodId, request, ({ latest, period, working }) => {
    const { stage } = readBody(record({ stage: oneOf(...ACCOUNTS_STAGES) }), request.data);
    // Only the direct successor of the latest stage passes, so a stage can't be skipped.
    if (nextAccountsStage(latest.stage ?? '') !== stage) refuseStep();
    needUnblocked(kind, working, stage);
    const review = {
      ...proofOf(call, request),
      stage,
      ...(stage === 'directors_approved_for_issue' && readSignature(call, period, request)),
    };
    const payload = { ...latest.payload, review_history: [...reviewsOf(latest.payload), review] };
    if (stage !== 'exported') return { stage, payload };

    const { export_format: format, export_scope: scope } = readBody(copy, request.data);
    const { id: evidenceId, expected_revision } = request;
    // The new revision has no row yet, so it is put together here as `recordEvidence` will insert
    // it: after revision 6 the copy says 7. It must carry the request's id, by which `exportCase`
    // looks for the kept copy.
    const exported = { ...latest, id: evidenceId, revision: expected_revision + 1, stage, payload };
    const sha256 = keepExport(call, exported, { format, scope });
    return { stage, payload: { ...payload, export: { format, scope, sha256 } } };
  });
}

const reviewsOf = ({ review_history: reviews }: Payload): readonly unknown[] => (Array.isArray(reviews) ? reviews : []);

const copy = record({ export_format: oneOf(...EXPORT_FORMATS), export_scope: oneOf(...EXPORT_SCOPES) });

/**
 * Takes only the boolean itself: the text "true" or the number 1 throws.
 */
const isTrue: Reader<true> = (value) => {
  if (value !== true) throw new Misfit('must be true');
  return value;
};
const signature = record({ director_name: text(200, { min: 1 }), signed_on: day, actual_director_signoff: isTrue });

function readSignature(call: Call, { end }: DeclaredPeriod, { data }: CaseRequest) {
  const { director_name, signed_on } = readBody(signature, data);
  // The days are compared as text, which follows the calendar for days written like 2026-03-31. If
  // the period ends on that day, 2026-04-01 is the first day accepted and today in London the
  // last.
  if (signed_on <= end || signed_on > ukToday(call)) {
    const words = 'A director signs the accounts after their period has ended, and not in the future.';
    refuse(422, 'INVALID_FIELD', words, { field: 'signed_on' });
  }
  return { actual_director_signoff_recorded: true, director_name: director_name.trim(), signed_on };
}

/** Records that the tax of a period was reviewed. */
export function reviewTax(call: Call, kind: PreparationKind, periodId: string, request: CaseRequest) {
  return takeStep(call, kind, periodId, request, (standing) => {
    needTaxStep(standing, 'review');
    needUnblocked(kind, standing.working, 'reviewed');
    const { latest } = standing;
    return { stage: 'reviewed', payload: { ...latest.payload, review: proofOf(call, request) } };
  });
}

const PROVISION = record({ posting_date: day, approved_liability_minor: text(31), rounding_policy: text(60) });
const SETTLEMENT = record({ posting_date: day, amount_minor: text(31), cash_account_id: id });

/** Charges the tax that was reviewed. */
export const provideTax = (call: Call, kind: PreparationKind, periodId: string, request: CaseRequest) =>
  postTax(call, kind, periodId, request, 'provision', (posting) => {
    needUnblocked(kind, posting.working, 'provided');
    const terms = readBody(PROVISION, request.data);
    kind.provide?.(call, { ...posting, ...terms });
    return terms;
  });

/** Records what was paid of the tax that was charged. */
export const settleTax = (call: Call, kind: PreparationKind, periodId: string, request: CaseRequest) =>
  postTax(call, kind, periodId, request, 'settlement', (posting) => {
    const terms = readBody(SETTLEMENT, request.data);
    kind.settle?.(call, { ...posting, ...terms });
    return terms;
  });

/** The entry takes the request's id. What it changes in the books is part of the working from then on. */
function postTax(
  call: Call,
  kind: PreparationKind,
  periodId: string,
  request: CaseRequest,
  step: 'provision' | 'settlement',
  post: (posting: PostingRequest) => object,
) {
  return takeStep(call, kind, periodId, request, (standing) => {
    needTaxStep(standing, step);
    const { latest, period, working, posted } = standing;
    const config = latest.payload.config as Payload;
    const { recorded_at, actor_id, ...proof } = proofOf(call, request);
    const { source_reference } = proof;
    const terms = post({ id: request.id, source_reference, period, config, working, posted });
    // Computed after the entry is posted, so that the retained sources include its effect.
    // Otherwise a source that the entry changed would make the next step refuse. `postingsOf`
    // can't find this entry yet, as its revision has no row, so it is added to the list here.
    const after = kind.compute(call, period, config, [...posted, { entry_id: request.id, kind: step }]);
    // `postingsOf` reads back `source_entry_id` and the kind under `posting`, so later workings
    // depend on both. `retain` is spread after the old payload in order to replace its sources and
    // blockers.
    return {
      stage: step === 'provision' ? 'provided' : 'settled',
      source_entry_id: request.id,
      payload: {
        ...latest.payload,
        ...retain(after),
        after_source_digest: sha256Of(after.sources),
        approval: { actor_id, recorded_at },
        posting: { kind: step, ...proof, ...terms },
      },
    };
  });
}

function needTaxStep({ latest: { stage, payload } }: Standing, step: TaxStep): void {
  if (nextTaxStep(stage ?? '', payload) !== step) refuseStep();
}

/** Who takes a step, and on what evidence. */
function proofOf(call: Call, { data }: CaseRequest) {
  // The reviewer is named in the request, while the actor and the time are taken from the session
  // and the call.
  const { reviewer, source_reference, evidence_sha256 } = readBody(reviewProof, data);
  return {
    reviewer: reviewer.trim(),
    source_reference: source_reference.trim(),
    evidence_sha256,
    actor_id: call.session.personId,
    recorded_at: call.now.toISOString(),
  };
}
