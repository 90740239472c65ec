import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { Refusal, refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { type Evidence, findEvidence, latestEvidence, type Payload, recordEvidence, UNFILED } from './evidence.ts';
import { namesOf } from './vat-entries.ts';
import { isVatTreatment, type KeptRule, needFittingRule, ruleOfReview, VAT_TREATMENTS } from './vat-facts.ts';
import {
  debitedOn,
  type PostedLine,
  type PostedRow,
  readSource,
  type Side,
  type VatSource,
} from './vat-posted-source.ts';

/**
 * A line of VAT evidence. `readSource` gives the lines of a document as they were posted; evidence says of each how it counts. The
 * boxes are added up from that evidence alone, so whatever posts with its evidence keeps it like this:
 *
 * ```ts
 * const evidence = recordPosted(call, { id: body.id, asked: { ...body, path } }, () => {
 *   postDraft(call, 'invoice', documentId, revision); // runs once; not for a request that comes again
 *   const source = readSource(call, entryOfTheInvoice);
 *   const lineOf = ({ row }) => data.lines.find((line) => line.document_line_id === row.original_line_id);
 *   return { source, payload: { ...supplyEvidence(call, source, data, lineOf), posting: { … } } };
 * });
 * ```
 *
 * The payload is what was sent, and `lines` in the order of the source: each a `VatLine`. Goods that come back inherit theirs: the
 * payload has `source_kind: 'partial_return'`, `status: 'reviewed'`, a `tax_point`, and lines with the treatment, the policy, the
 * side and the rule of the sale, but `net_minor` and `tax_minor` below zero.
 */
export interface VatLine {
  readonly line_key: string;
  readonly treatment: string;
  readonly base_policy: string | null;
  readonly rate_review_id: string | null;
  readonly side: Side;
  readonly net_minor: string;
  readonly tax_minor: string;
  readonly posted_row: PostedRow;
  readonly rate_review: KeptRule | null;
}

/** What the person said of a line. */
export interface SaidLine {
  readonly treatment: string;
  readonly base_policy: string;
  readonly rate_review_id?: string | null | undefined;
}

/** What the person said of the whole supply, as it was sent. */
export interface SaidSupply extends Payload {
  readonly tax_point: string;
  readonly territory: string;
  readonly supply_nature: string;
  readonly status: string;
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

export const sourceStream = (entryId: string): string => `source:${entryId}`;

/** Keeps the first evidence of an entry that is posted with it. A request that comes again posts nothing and gets the same. */
export function recordPosted(
  call: Call,
  { id, asked }: { readonly id: string; readonly asked: object },
  post: () => { readonly source: Pick<VatSource, 'entryId'>; readonly payload: Payload },
): Evidence {
  const known = findEvidence(call, id);
  // The stream is known only once the entry is posted; a repeat goes to that of its first time.
  const posted = known ? undefined : post();
  const entryId = posted?.source.entryId ?? known?.source_entry_id ?? '';
  const stream = { stream: sourceStream(entryId), kind: 'source', stale: 'UK_VAT_STALE' };
  return recordEvidence(call, stream, { ...asked, id, expected_revision: 0 }, () => ({
    payload: posted?.payload ?? {},
    source_entry_id: entryId,
  }));
}

/**
 * What is kept of a supply. Reviewed evidence must fit what was posted, line by line, or it is refused; a draft keeps the codes of
 * what is still open as its `exceptions`.
 */
export function supplyEvidence(
  call: Call,
  source: VatSource,
  said: SaidSupply,
  lineOf: (line: PostedLine) => SaidLine | undefined,
): Payload {
  const before = linesOf(latestEvidence(call, sourceStream(source.entryId)));
  const isReviewed = said.status === 'reviewed';
  const exceptions = new Set<string>();
  const settle = (check: () => void) => {
    try {
      check();
    } catch (error) {
      if (isReviewed || !(error instanceof Refusal)) throw error;
      exceptions.add(error.code);
    }
  };
  if (source.lines.length === 0) {
    refuse(422, 'UK_VAT_NO_SUPPLY', 'This entry belongs to no supply document. Record journal evidence for it.');
  }

  settle(() => needKnownTerritory(said));
  settle(() => needLedgerVat(call, source));
  const lines = source.lines.map((posted): VatLine => {
    const line = lineOf(posted) ?? refuse(422, 'UK_VAT_LINES', 'Classify every line of the posted document.');
    const { treatment, base_policy, rate_review_id = null } = line;
    const kept = before.find(({ line_key }) => line_key === posted.line_key)?.rate_review_id;
    const rule = rate_review_id ? ruleOfReview(call, rate_review_id, said.tax_point, kept) : undefined;
    const side = posted.row.side ?? source.side;
    settle(() => needFittingLine(source, posted, line, rule));
    settle(() => needKnownPlace(said, side, treatment));
    return {
      line_key: posted.line_key,
      treatment,
      base_policy,
      rate_review_id,
      side,
      net_minor: posted.row.line_net,
      tax_minor: posted.row.line_tax,
      posted_row: posted.row,
      rate_review: rule ?? null,
    };
  });
  // Without `source_kind`: evidence that has one counts as no supply, and could stay out of the boxes.
  const { source_kind: _, ...facts } = said;
  return { ...facts, lines, exceptions: [...exceptions] };
}

/** The lines that evidence keeps; none where it is of a journal. */
export const linesOf = (evidence: Pick<Evidence, 'payload'> | undefined): readonly VatLine[] =>
  Array.isArray(evidence?.payload.lines) ? (evidence.payload.lines as VatLine[]) : [];

function needKnownTerritory({ territory, supply_nature }: SaidSupply): void {
  if (territory === 'NI') {
    refuse(422, 'UK_VAT_NORTHERN_IRELAND_UNSUPPORTED', 'Supplies in Northern Ireland are not supported here.');
  }
  if (supply_nature === 'mixed') {
    refuse(422, 'UK_VAT_MIXED_SUPPLY_UNSUPPORTED', 'A mixed supply is not supported here. Post its parts apart.');
  }
}

/** The boxes are added up from the lines, the books from the entry: both must say the same. */
function needLedgerVat(call: Reading, { entryId, side, lines, isByHand }: VatSource): void {
  // Its lines are made from the entry itself, which may also have paid VAT to HMRC.
  if (isByHand) return;
  const debited = debitedOn(call, entryId, side);
  if ((side === 'input' ? debited : -debited) === sum(lines.map(({ row }) => BigInt(row.line_tax)))) return;
  refuse(422, 'UK_VAT_LEDGER_DIFFERS', 'The VAT on the lines is not what the entry posted to the VAT accounts.');
}

/** What a supply across the border can be, by its side. */
const INTERNATIONAL: Readonly<Record<Side, readonly string[]>> = {
  output: ['zero_rated', 'outside_scope'],
  input: ['zero_rated', 'exempt', 'outside_scope', 'reverse_charge', 'import_postponed'],
};

function needKnownPlace({ territory, supply_nature }: SaidSupply, side: Side, treatment: string): void {
  if (territory === 'international' && isVatTreatment(treatment) && !INTERNATIONAL[side].includes(treatment)) {
    refuse(
      422,
      'UK_VAT_INTERNATIONAL_UNSUPPORTED',
      'This VAT treatment is only for supplies inside the country. Choose another one, or correct the place of supply.',
    );
  }
  const nature = { reverse_charge: 'services', import_postponed: 'goods' }[treatment];
  if (nature && nature !== supply_nature) {
    refuse(422, 'UK_VAT_SUPPLY_NATURE', `This treatment is for ${nature} from abroad.`);
  }
}

/** Pence by which a tax may differ from its rate: suppliers round in their own ways. */
const ROUNDING: Readonly<Record<Side, bigint>> = { output: 1n, input: 5n };

/** Where goods come back in parts, price and tax of each part are what the rounded ones before it have left. */
const ROUNDING_OF_PARTS = 2n;
const MILLION = 1_000_000n;

/** The treatments by which the buyer accounts for the VAT. */
export const SELF_CHARGED: readonly string[] = ['reverse_charge', 'domestic_reverse_charge', 'import_postponed'];

function needFittingLine(source: VatSource, { index, row }: PostedLine, said: SaidLine, rule: KeptRule | undefined) {
  const { treatment, base_policy } = said;
  const side = row.side ?? source.side;
  const line = index + 1;
  if (treatment === 'unknown') refuse(422, 'UK_VAT_TREATMENT_UNRESOLVED', `Line ${line}: choose its VAT treatment.`);
  const isForeign = treatment === 'reverse_charge' || treatment === 'import_postponed';
  if (!isVatTreatment(treatment) || (isForeign && side === 'output')) {
    const named = treatment.replaceAll('_', ' ');
    refuse(422, 'UK_VAT_TREATMENT_UNSUPPORTED', `Line ${line}: the treatment "${named}" is not supported here.`);
  }
  if ((treatment === 'outside_scope') === (base_policy === 'normal_supply')) {
    refuse(
      422,
      'UK_VAT_BASE_POLICY',
      `Line ${line}: a supply outside the scope of VAT is either left out or included as business; every other is an ordinary one.`,
    );
  }
  if (VAT_TREATMENTS[treatment] > 0 || rule) needFittingRule(treatment, rule, line);
  const charged = SELF_CHARGED.includes(treatment) ? 0n : BigInt(VAT_TREATMENTS[treatment]);
  const offBy = magnitude(BigInt(row.charged_tax) * MILLION - BigInt(row.original_net_minor ?? row.line_net) * charged);
  // A receipt may hold goods of several rates, or VAT of which only a part can be claimed back.
  if (side === 'input' && treatment === 'standard_20' && isWithin(row)) return;
  const isPart = side === 'output' && (source.family === 'return' || source.reversalOf !== null);
  const rounding = isPart ? ROUNDING_OF_PARTS : ROUNDING[side];
  if (charged === 0n ? BigInt(row.charged_tax) !== 0n : offBy > rounding * MILLION) {
    refuse(422, 'UK_VAT_TAX_DIFFERS', `Line ${line}: the posted VAT is not that of its treatment.`);
  }
}

/** Whether the VAT is at most 20% of the price, and on its side of zero. */
function isWithin({ line_net, charged_tax }: PostedLine['row']): boolean {
  const [net, tax] = [BigInt(line_net), BigInt(charged_tax)];
  return tax === 0n || (net > 0n === tax > 0n && magnitude(tax) * 5n <= magnitude(net));
}

/** A source as it is opened: the posted lines, and the evidence that is kept of them or follows from another one. */
export function tellSource(call: Reading, entryId: string) {
  const source = readSource(call, entryId);
  const evidence = latestEvidence(call, sourceStream(entryId));
  const original = source.reversalOf ? latestEvidence(call, sourceStream(source.reversalOf)) : undefined;
  const opposite = (amount: string) => String(-BigInt(amount));
  return {
    ...UNFILED,
    revision: evidence?.revision ?? 0,
    source_digest: source.digest,
    event: {
      entry_id: entryId,
      family: source.family,
      document_id: source.documentId,
      document_no: source.documentNo,
      accounting_date: source.accountingDate,
      document_date: source.documentDate,
    },
    line_keys: source.lines,
    names: namesOf(call, []),
    ...(evidence && { evidence }),
    ...(original?.payload.source_kind === 'partial_return' && {
      derived_evidence: {
        kind: 'return_reversal',
        tax_point: source.accountingDate,
        invoice_date: original.payload.invoice_date ?? original.payload.tax_point,
        original_entry_id: source.reversalOf,
        lines: linesOf(original).map(({ treatment, net_minor, tax_minor }) => ({
          treatment,
          net_minor: opposite(net_minor),
          tax_minor: opposite(tax_minor),
        })),
      },
    }),
  };
}
