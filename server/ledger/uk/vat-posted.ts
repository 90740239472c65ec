import { isRecord } from '../../../packages/shared/record.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { entriesOf } from '../documents.ts';
import { sha256Of } from './digest.ts';
import { type Payload, tellEvidence } from './evidence.ts';
import { type KeptRule, ruleOfReview } from './vat-facts.ts';
import { type PostedLine, readSource, type VatSource } from './vat-posted-source.ts';
import { recordPosted, type SaidLine, supplyEvidence } from './vat-sources.ts';

/** A document that was posted for its first VAT evidence, by the same function as all others. */
export interface PostedDocument {
  readonly family: 'invoice' | 'bill' | 'sale' | 'return';
  readonly documentId: string;
  /** What is kept of it; `posting` says how the request became this document. */
  evidence(source: VatSource): Payload & { readonly posting: Payload };
}

/**
 * Posts a document and keeps its evidence in the one transaction of the request: neither ever stands without the other. `post` is
 * not called for a request that comes again.
 */
export function postWithEvidence(
  call: Call,
  body: Readonly<Record<string, unknown>> & { readonly id: string },
  post: () => PostedDocument,
) {
  const asked = requestOf(body);
  const evidence = recordPosted(call, { id: body.id, asked }, () => {
    const { family, documentId, evidence } = post();
    // The first entry is that of the document's value. A sale has another one for the cost of its goods.
    const [entryId] = entriesOf(call, family, documentId);
    if (!entryId) refuse(422, 'UK_VAT_NO_ENTRY', 'This comes to 0, so there is nothing to post and no VAT to record.');
    const source = readSource(call, entryId);
    const { posting, ...kept } = evidence(source);
    const proof = { family, document_id: documentId, request_sha256: sha256Of(asked), ...posting };
    return { source, payload: { ...kept, posting: proof } };
  });
  const { family, document_id } = evidence.payload.posting as Payload;
  return tellEvidence({
    family,
    document_id,
    posted_entry_id: evidence.source_entry_id,
    evidence: tellEvidence(evidence),
  });
}

/** The evidence of a supply whose lines the person classified, and which line of the document each of them became. */
export function classifiedEvidence(
  call: Call,
  source: VatSource,
  sent: Parameters<typeof supplyEvidence>[2],
  lineOf: (line: PostedLine) => SaidLine | undefined,
) {
  return {
    kept: supplyEvidence(call, source, sent, lineOf),
    line_bindings: source.lines.map(({ line_key, row }) => ({
      line_key,
      supplied_line_no: row.original_line_no,
      document_line_id: row.original_line_id,
    })),
  };
}

/**
 * Reads a member of a request and keeps beside what was read, as `sent`, how it came: `requestOf` puts the request together from
 * that again. The page lets go of its request only once it sees the very same in the answer.
 */
export const withSent =
  <T extends object>(reader: Reader<T>): Reader<T & { readonly sent: T & Payload }> =>
  (value) => ({ ...reader(value), sent: value as T & Payload });

/** The request as it came, also where `withSent` has read its members. */
const requestOf = (body: object): Payload =>
  Object.fromEntries(
    Object.entries(body).map(([name, value]) => [name, isRecord(value) && 'sent' in value ? value.sent : value]),
  );

/** The reviewed rule of each line. Only what needs no further evidence may be posted from here. */
export function rulesOf(
  call: Call,
  supply: Readonly<Record<'tax_point' | 'supply_country' | 'territory' | 'status', string>>,
  lines: readonly Pick<SaidLine, 'rate_review_id'>[],
): KeptRule[] {
  if (supply.status !== 'reviewed') refuse(422, 'UK_VAT_UNREVIEWED', 'Review the VAT evidence before you post.');
  if (supply.territory !== 'GB' || supply.supply_country !== 'GB') {
    refuse(422, 'UK_VAT_TERRITORY_UNSUPPORTED', 'Only what is supplied in Great Britain can be posted here.');
  }
  return lines.map(({ rate_review_id: reviewId }, at) =>
    reviewId
      ? ruleOfReview(call, reviewId, supply.tax_point)
      : refuse(422, 'UK_VAT_RULE_REQUIRED', `Line ${at + 1}: choose the reviewed tax rule.`),
  );
}
