/*
 * Keeps the VAT evidence of a UK business: its profile, the facts of posted documents, journals
 * and reviews of periods. Handlers call `needUK` first, and the writes take the general
 * `evidenceBody`, which the recording functions then examine further. What they record goes back
 * through `tellEvidence`. `recordSource` is the most demanding of them, since it ties the facts to
 * the exact document that was reviewed.
 */
import { day, digits, Misfit, optional, readBody, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post, type Reader } from '../http/route.ts';
import {
  evidenceBody,
  evidenceHistory,
  needUK,
  type Payload,
  recordEvidence,
  tellEvidence,
  ukEvidenceMigration,
} from '../ledger/uk/evidence.ts';
import { sha256Text } from '../ledger/uk/review-proof.ts';
import { vatLines, vatSupply } from '../ledger/uk/vat-facts.ts';
import { recordJournal, tellJournal } from '../ledger/uk/vat-journals.ts';
import { knownFacts } from '../ledger/uk/vat-known-facts.ts';
import { readSource } from '../ledger/uk/vat-posted-source.ts';
import { readVatProfile, recordProfile } from '../ledger/uk/vat-profile.ts';
import { vatReportedMigration } from '../ledger/uk/vat-reported.ts';
import { sourceStream, supplyEvidence, tellSource } from '../ledger/uk/vat-sources.ts';
import { readWorking, recordPeriodReview } from '../ledger/uk/vat-working.ts';

/** What a business in the United Kingdom keeps about its VAT. Nothing is filed from here. */

export const migrations = [
  ukEvidenceMigration,
  {
    id: '2026-12-28 uk vat by tax point',
    sql: "CREATE INDEX server_uk_evidence_by_tax_point ON server_uk_evidence (payload ->> 'tax_point') WHERE kind = 'source'",
  },
  vatReportedMigration,
];

/** The streams of this workspace; the others tell theirs in their own way. */
const vatStream: Reader<string> = (value) => {
  // Trimmed before the test, so that the stream that is looked up is the very text that passed.
  const stream = text(200)(value).trim();
  // The `$` belongs to `profile` alone: "profiles" fails, while "source:" and "review:" may be
  // followed by anything.
  if (!/^(profile$|source:|review:)/.test(stream)) {
    throw new Misfit('must be "profile", or begin with "source:" or "review:"');
  }
  return stream;
};

const page = record({ stream: vatStream, after_revision: optional(digits()) });
/**
 * `evidenceBody` doesn't know these members, so `recordSource` applies this reader to the `data`
 * inside it. Both the document and its lines are named by digests.
 */
const supply = record({ source_digest: sha256Text, ...vatSupply, lines: vatLines({ line_key: sha256Text }) });

export default defineRoutes(
  get('/compliance/uk-vat/history', { query: page }, (call) => {
    needUK(call);
    return tellEvidence(evidenceHistory(call, call.query.stream, call.query.after_revision));
  }),

  get('/compliance/uk-vat/profile', (call) => {
    needUK(call);
    return readVatProfile(call);
  }),
  post('/compliance/uk-vat/profile', { body: evidenceBody }, (call) => {
    needUK(call);
    return tellEvidence(recordProfile(call, call.body));
  }),

  get('/compliance/uk-vat/working', { query: record({ from: day, to: day }) }, (call) => {
    needUK(call);
    return readWorking(call, call.query);
  }),
  post('/compliance/uk-vat/reviews', { body: evidenceBody }, (call) => {
    needUK(call);
    return tellEvidence(recordPeriodReview(call, call.body));
  }),

  get('/compliance/uk-vat/sources/:id', (call) => {
    needUK(call);
    const source = tellSource(call, call.params.id);
    // Recorded evidence is told as it stands. Without any, the facts that can be known from the
    // posted document are added as `known`, so they never compete with what was declared.
    return source.evidence ? source : { ...source, known: knownFacts(call, readSource(call, call.params.id)) };
  }),
  post('/compliance/uk-vat/sources/:id', { body: evidenceBody }, (call) => {
    needUK(call);
    return tellEvidence(recordSource(call, call.params.id, call.body));
  }),

  get('/compliance/uk-vat/journals/:id', (call) => {
    needUK(call);
    return tellJournal(call, call.params.id);
  }),
  post('/compliance/uk-vat/journals/:id', { body: evidenceBody }, (call) => {
    needUK(call);
    return tellEvidence(recordJournal(call, call.params.id, call.body));
  }),
);

/**
 * Records the VAT facts of one posted document. The checks run inside the callback, which receives
 * the latest evidence of the stream, and a refusal there ends the request before a payload is
 * returned.
 */
function recordSource(call: Call, entryId: string, request: ReturnType<typeof evidenceBody>) {
  const stream = { stream: sourceStream(entryId), kind: 'source', stale: 'UK_VAT_STALE' };
  return recordEvidence(call, stream, request, (latest) => {
    // Checked before the data is read, because such a source takes no classification of its own,
    // however well formed it is.
    if (latest?.payload.source_kind === 'partial_return') {
      refuse(409, 'UK_VAT_RETURN_INHERITS', 'Returned goods keep the VAT of their original sale.');
    }
    const data = readBody(supply, request.data);
    const source = readSource(call, entryId);
    // The digest in the request is that of the document as it was shown. If the document now gives
    // another one, the facts were declared about something else.
    if (data.source_digest !== source.digest) {
      refuse(409, 'UK_VAT_SOURCE_CHANGED', 'This is not the source that was reviewed. Open it again.');
    }
    // The page finds its lines again in the order in which it sent them.
    const isInOrder = data.lines.every(({ line_key }, at) => line_key === source.lines[at]?.line_key);
    // Both tests are needed. With three posted lines and the first two sent, `every` succeeds and
    // only the lengths, 2 and 3, differ. A surplus line fails in `every`, as there is no posted
    // line to compare it with.
    if (!isInOrder || data.lines.length !== source.lines.length) {
      refuse(422, 'UK_VAT_LINES', 'Classify every line of the posted document, in its order.');
    }
    // The request's own data is kept, with the four checked members laid over it. The order
    // matters: the other way round, the unchecked values would win.
    const said = { ...request.data, ...pick(data) } as Payload & ReturnType<typeof pick>;
    // Lines are matched by position, which holds because order and number were checked above.
    return {
      payload: supplyEvidence(call, source, said, ({ index }) => data.lines[index]),
      source_entry_id: entryId,
    };
  });
}

/** The checked members that replace those of the request. */
const pick = ({ tax_point, territory, supply_nature, status }: ReturnType<typeof supply>) => ({
  tax_point,
  territory,
  supply_nature,
  status,
});
