/*
 * Decides whether the answer to a UK VAT write proves that it was saved as sent. `judge` takes the
 * row of the path from one table and gives its check the answer, the body, the path ids and the
 * actor. Evidence rows check a single record. Document rows check a posted document with its first
 * evidence inside, then pair lines by binding or by return basis, not only by position. A path
 * without a row proves nothing.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fieldsOf, isDigest, sameId } from '../answers/answer-reading.ts';
import {
  all,
  type Check,
  digest,
  type Fields,
  is,
  judge,
  next,
  pathId,
  type ResultRules,
  type Submitted,
  sender,
  sent,
  sentId,
  shows,
  uuid,
} from './submission-results/proof.ts';
import { contains, type SubsetRule } from './submission-results/subset.ts';
import { submissionRoute } from './submission-routes.ts';

/**
 * A member sent as `undefined` asks for nothing, since JSON drops it on the way out. Other single
 * values must be strictly equal: a saved 5 does not prove a sent "5".
 */
const VAT_RULE: SubsetRule = { same: (saved, sent) => sent === undefined || saved === sent };
/**
 * Rules out signs and leading zeros: "0" and "120" pass, "-5" and "007" don't. What passes can go
 * to `BigInt` without throwing.
 */
const UNSIGNED_MINOR = /^(?:0|[1-9]\d*)$/;

const UNFILED = { filing_ready: is(false), external_submission_performed: is(false) };

/** Evidence on its own: a profile, a reviewed period, or the facts of an entry that was posted before. */
const evidence = (kind: string, entry: Check, stream: (submitted: Submitted) => string) =>
  shows({
    ...UNFILED,
    id: sentId(),
    created_by: sender,
    revision: next('expected_revision'),
    kind: is(kind),
    source_entry_id: entry,
    stream: (value, submitted) => value === stream(submitted),
    // `contains` counts an undefined `data` as met, so the payload has to be a record in its own
    // right. It may hold more than was sent.
    payload: (payload, { body }) => isRecord(payload) && contains(payload, body.data, VAT_RULE),
  });

const entryEvidence = evidence('source', pathId(), ({ ids }) => `source:${ids[0]}`);

/** A document that was posted together with its first evidence. */
const document = (family: string, id: Check, payload: Check) =>
  shows({
    ...UNFILED,
    family: is(family),
    document_id: id,
    posted_entry_id: uuid,
    evidence: shows({
      ...UNFILED,
      id: sentId(),
      created_by: sender,
      revision: is(1),
      kind: is('source'),
      // `answer` is still the whole answer here, because `shows` passes `submitted` on unchanged.
      // The entry is therefore compared with the outer document's `posted_entry_id`, not with a
      // field of the evidence.
      source_entry_id: (value, { answer }) => sameId(value, answer.posted_entry_id),
      stream: (value, { answer }) => value === `source:${fieldsOf(answer.evidence).source_entry_id}`,
      payload: all(payload, shows({ posting: shows({ family: is(family), document_id: id, request_sha256: digest }) })),
    }),
  });

const documentSent: Check = (value, { body }) => sameId(value, fieldsOf(body.document).id);
const documentKept: Check = (value, { body }) => contains(value, body.document, VAT_RULE);

/** An invoice or bill that was posted from its draft. */
const posted = (family: string) =>
  document(
    family,
    pathId(),
    all(shows({ posting: shows({ document_revision: sent('revision') }) }), (payload, { body }) =>
      keepsLines(payload, body.data, (line, binding) => sameId(binding.document_line_id, line.document_line_id)),
    ),
  );

/**
 * Lines are paired by the number they were sent with. The kept row must then point back, through
 * `posted_row`, to the same document line and number.
 */
const sold = document(
  'sale',
  documentSent,
  all(shows({ posting: shows({ document_intent: documentKept }) }), (payload, { body }) =>
    keepsLines(
      payload,
      body.data,
      (line, binding) => binding.supplied_line_no === line.line_no,
      (line, binding, { posted_row: row }) =>
        sameId(fieldsOf(row).original_line_id, binding.document_line_id) &&
        fieldsOf(row).original_line_no === line.line_no,
    ),
  ),
);

const returned = document(
  'return',
  documentSent,
  all(
    shows({
      source_kind: is('partial_return'),
      source_snapshot: shows({ entry: shows({ id: (value, { answer }) => sameId(value, answer.posted_entry_id) }) }),
      original_evidence_id: uuid,
      posting: shows({
        original_sale_id: (value, { body }) => sameId(value, fieldsOf(body.document).sale_id),
        document_intent: documentKept,
      }),
    }),
    (payload, { body }) => contains(payload, body.data, VAT_RULE),
    (payload, { body }) => takesBack(recordsOf(fieldsOf(payload).lines), recordsOf(fieldsOf(body.document).items)),
  ),
);

export const UK_VAT_RESULTS = {
  '/compliance/uk-vat/profile': evidence('profile', is(null), () => 'profile'),
  '/compliance/uk-vat/reviews': evidence('review', is(null), ({ body }) => {
    const { from, to } = fieldsOf(body.data);
    return `review:${from}:${to}`;
  }),
  '/compliance/uk-vat/sources/{uuid}': entryEvidence,
  '/compliance/uk-vat/journals/{uuid}': entryEvidence,
  '/compliance/uk-vat/invoices/{uuid}/post': posted('invoice'),
  '/compliance/uk-vat/bills/{uuid}/post': posted('bill'),
  '/compliance/uk-vat/sales': sold,
  '/compliance/uk-vat/returns': returned,
} satisfies ResultRules;

/** True for the writes of the UK VAT workspace. */
export function ukVATWritePath(path: string): boolean {
  // Asked without a method, so only the path counts. A `{uuid}` row needs a real UUID in its
  // place; a malformed id makes this false.
  const found = submissionRoute(path);
  return found !== undefined && found.route.path in UK_VAT_RESULTS;
}

/** True when the answer proves that this very evidence or document was saved by this person, and nothing was filed. */
export function ukVATResultMatches(path: string, body: unknown, result: unknown, actor: string): boolean {
  return judge(UK_VAT_RESULTS, { path, body, answer: result, user: () => actor });
}

/** Every line that was sent is bound to a document line of its own and kept with its VAT treatment. */
function keepsLines(
  payload: unknown,
  data: unknown,
  isBound: (line: Fields, binding: Fields) => boolean,
  isPosted: (line: Fields, binding: Fields, kept: Fields) => boolean = () => true,
): boolean {
  // Lines are split off because they are matched through bindings; the remaining facts are
  // compared directly.
  const { lines: sentLines, ...facts } = fieldsOf(data);
  const { lines: keptLines, posting } = fieldsOf(payload);
  const lines = recordsOf(sentLines);
  const kept = recordsOf(keptLines);
  const bindings = recordsOf(fieldsOf(posting).line_bindings);
  // Equal lengths, together with the distinct checks below, make the pairing one to one. A list
  // that is missing or holds a non-record arrives as undefined and fails here too.
  if (!lines || lines.length !== kept?.length || lines.length !== bindings?.length) return false;

  // `find` can give two lines the same binding. The set then has size 1 against a length of 2, and
  // `areDistinct` fails.
  const bound = lines.map((line) => bindings.find((binding) => isBound(line, binding)));
  return (
    contains(payload, facts, VAT_RULE) &&
    areDistinct(bound) &&
    areDistinct(bindings.map((binding) => binding.line_key)) &&
    areDistinct(bindings.map((binding) => binding.document_line_id)) &&
    lines.every((line, at) => {
      const binding = bound[at];
      // One unmatched line gets past `areDistinct`, since a single `undefined` is still distinct,
      // so it is caught here.
      if (!binding) return false;
      const row = kept.find(({ line_key: key }) => key === binding.line_key);
      // An omitted policy or rate review becomes null, so the kept row has to say null. Left
      // undefined, `VAT_RULE` would accept whatever was saved.
      const { treatment, base_policy = null, rate_review_id = null } = line;
      return (
        row !== undefined &&
        contains(row, { treatment, base_policy, rate_review_id }, VAT_RULE) &&
        isPosted(line, binding, row)
      );
    })
  );
}

/** Every item that came back is kept as the exact opposite of what it was sold for. */
function takesBack(kept: readonly Fields[] | undefined, items: readonly Fields[] | undefined): boolean {
  if (!items?.length || kept?.length !== items.length) return false;
  // Two items with one original line would both find the same kept line and leave another
  // unchecked. Lower case makes ids that differ only in case count as duplicates.
  return (
    areDistinct(items.map((item) => String(item.original_line_id).toLowerCase())) &&
    items.every((item) => {
      const line = kept.find(({ return_basis: basis }) =>
        sameId(fieldsOf(basis).original_line_id, item.original_line_id),
      );
      const basis = fieldsOf(line?.return_basis);
      return (
        line !== undefined &&
        basis.quantity === item.quantity &&
        isDigest(line.original_line_key) &&
        line.original_line_key === basis.original_line_key &&
        isOpposite(line.net_minor, basis.net_minor) &&
        isOpposite(line.tax_minor, basis.tax_minor)
      );
    })
  );
}

function isOpposite(value: unknown, minor: unknown): boolean {
  // "120" needs "-120", and "0" needs "0", because a BigInt has no negative zero. The pattern runs
  // first so that `BigInt` never sees text it can't parse.
  return typeof minor === 'string' && UNSIGNED_MINOR.test(minor) && value === String(-BigInt(minor));
}

function recordsOf(value: unknown): Fields[] | undefined {
  // One entry that is no record discards the whole list, so callers never compare a shortened one.
  return Array.isArray(value) && value.every(isRecord) ? value : undefined;
}

function areDistinct(values: readonly unknown[]): boolean {
  // A set compares objects by identity and strings by value; repeated `undefined` counts as a
  // duplicate.
  return new Set(values).size === values.length;
}
