/*
 * Serves the compliance cases of a business and the papers drawn from its book: tax workings, the
 * retention plan and checks of single documents. A case grows by stages, which two routes record:
 * one for ordinary stages and one for erasing contact details, which asks for a step-up. Each
 * turns away what belongs to the other, so an erasure can't slip in by the ordinary way.
 */
import { day, digits, id, oneOf, optional, readBody, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, type Reader } from '../http/route.ts';
import {
  caseHistory,
  complianceMigration,
  isErasure,
  listCases,
  readCase,
  recordStage,
  type Stage,
} from '../ledger/compliance/cases.ts';
import { readPreflight } from '../ledger/compliance/document-preflight.ts';
import { keepPaper, readWorkingPaper } from '../ledger/compliance/filed-as-prepared.ts';
import { readRetentionPlan } from '../ledger/compliance/retention-plan.ts';
import { type CaseData, tellForms } from '../ledger/compliance/workflows.ts';
import { readParty, tellParty } from '../ledger/parties.ts';
import { sha256Of } from '../ledger/uk/digest.ts';
import { inOneLook } from '../sqlite.ts';

/** What a business keeps to account for itself: requests about personal details, reviews, filings. Nothing is filed from here. */

export const migrations = [complianceMigration];

/**
 * `record({})` names no fields, so the value itself is spread over its result: the fields of the
 * data differ by kind of case and have to survive the reading.
 */
const anyData: Reader<CaseData> = (value) => ({ ...record({})(value), ...(value as CaseData) });

const stage = record({
  id,
  case_id: id,
  kind: text(60),
  expected_revision: whole(),
  state: text(60),
  data: anyData,
});

const period = record({ from: day, to: day });

/**
 * The path speaks of documents in the plural, the ledger in the singular. The reader in the route
 * admits just these two words, so the lookup finds a kind.
 */
const DOCUMENTS = { invoices: 'invoice', bills: 'bill' } as const;

export default defineRoutes(
  get('/compliance/forms', tellForms),

  get(
    '/compliance/cases',
    { query: record({ limit: optional(digits({ min: 1, max: 100 })), cursor: optional(digits()) }) },
    (call) => listCases(call, call.query.limit ?? 25, call.query.cursor),
  ),
  get('/compliance/cases/:id', { query: record({ after_revision: optional(digits()) }) }, (call) => {
    const { after_revision: after } = call.query;
    // Compared with undefined, as 0 is a revision too: `after_revision=0` asks for the history,
    // leaving it out for the latest state.
    return after === undefined ? { latest: readCase(call, call.params.id) } : caseHistory(call, call.params.id, after);
  }),
  get('/compliance/cases/:id/export', exportProfile),

  post('/compliance/cases', { body: stage }, (call) => {
    if (isErasure(call.body)) refuse(409, 'COMPLIANCE_IDENTITY', 'Erase the contact details from the record itself.');
    return recordStage(call, call.body);
  }),
  post('/compliance/cases/:id/erase-contact', { stepUp: true, body: stage }, (call) => {
    const asked: Stage = call.body;
    // The case stands both in the path and in the body. They have to name the same one, or the
    // path would show one case while another is changed.
    if (asked.case_id !== call.params.id || !isErasure(asked)) {
      refuse(409, 'COMPLIANCE_IDENTITY', 'This request does not erase the contact details of this case.');
    }
    return recordStage(call, asked);
  }),

  get('/compliance/tax-working', { ownWrites: true, query: period }, (call) => {
    // The figures and the last entry come from one look at the book, so they belong together.
    // `last_entry` is taken out here and isn't part of the answer.
    const { last_entry: last, ...paper } = inOneLook(call.book, () => readWorkingPaper(call, call.query));
    // This GET writes, and so opens its own transaction. A paper without a last entry is answered
    // but not kept.
    if (last) call.book.transaction(() => keepPaper(call, paper.working_digest, last));
    return { country_code: paper.report.tax_country, ...call.query, ...paper };
  }),
  get('/compliance/retention-plan', { query: record({ as_of: day, cursor: optional(text(64)) }) }, (call) =>
    readRetentionPlan(call, call.query.as_of, call.query.cursor),
  ),
  get('/compliance/documents/:kind/:id', (call) =>
    readPreflight(call, DOCUMENTS[readBody(oneOf('invoices', 'bills'), call.params.kind)], call.params.id),
  ),
);

/** What is kept about somebody who asks for it. */
function exportProfile(call: Call & { readonly params: { readonly id: string } }) {
  // Only a privacy request of the type `access_contact` gets past this; the party is then taken
  // from the case, not from the caller.
  const { kind, payload } = readCase(call, call.params.id);
  if (kind !== 'privacy_request' || payload.request_type !== 'access_contact') {
    refuse(409, 'COMPLIANCE_IDENTITY', 'Nobody asked for their contact details in this case.');
  }
  const profile = tellParty(readParty(call, String(payload.party_id)));
  // The digest covers the profile alone. `prepared_at` stays outside it, or the same details would
  // give another digest at each export.
  return { case_id: call.params.id, prepared_at: call.now.toISOString(), profile, export_digest: sha256Of(profile) };
}
