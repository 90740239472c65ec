/*
 * Hands out a draft invoice or bill for its lines to be classified, and posts it once the
 * classification comes back. Both ways load the document through `findDraft`, which turns away
 * whatever has left the draft state. Posting compares the request with the stored draft first:
 * currency, revision, date, lines and rates. These checks run inside the callback for
 * `postWithEvidence`, so a request that comes again doesn't meet them, though its document is no
 * draft by then.
 */
import { scaleDecimal } from '../../../packages/shared/decimal.ts';
import { recordChange } from '../../business/audit.ts';
import { id, Misfit, record } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall, Reader } from '../../http/route.ts';
import { needCurrency } from '../money/money-source.ts';
import { readOwn } from '../own-documents.ts';
import { postDraft, type TradeContent, type TradeKind } from '../trade-documents.ts';
import { needLatest } from '../versions.ts';
import { type KeptRule, vatLines, vatSupply } from './vat-facts.ts';
import { classifiedEvidence, postWithEvidence, rulesOf, withSent } from './vat-posted.ts';
import type { PostedLine } from './vat-posted-source.ts';

/** Invoices and bills whose VAT is reviewed line by line while they are still drafts. */

/** Reads the revision of a draft, which is text and kept so. */
const draftRevision: Reader<string> = (value) => {
  // One to fifteen digits without a leading zero: "7" passes, "0", "07" and the number 7 don't.
  // Fifteen digits stay exact when `postVatDraft` turns the text into a number.
  if (typeof value !== 'string' || !/^[1-9]\d{0,14}$/.test(value))
    throw new Misfit('must be the revision of the draft');
  return value;
};

export const postingBody = record({
  id,
  revision: draftRevision,
  data: withSent(record({ ...vatSupply, lines: vatLines({ document_line_id: id }) })),
});

/** A draft as it is classified: amounts are whole pence. */
export function readVatDraft(call: ReadCall, kind: TradeKind, documentId: string) {
  const { number, date, status, currency, revision, totalMinor, content } = findDraft(call, kind, documentId);
  return {
    status,
    document_id: documentId,
    currency,
    revision,
    document_number: number,
    total_minor: String(totalMinor),
    invoice_date: date,
    lines: content.lines.map((line) => ({
      document_line_id: line.id,
      description: line.description,
      quantity: line.quantity,
      net_minor: String(line.net_minor),
      tax_minor: String(line.tax_minor),
    })),
  };
}

/** Posts a draft with its VAT evidence, as long as it is still the one that was classified. */
export function postVatDraft(call: Call, kind: TradeKind, documentId: string, body: ReturnType<typeof postingBody>) {
  return postWithEvidence(call, body, () => {
    const { number, date, revision, content } = findDraft(call, kind, documentId);
    // The checks use the members as they were read; the evidence gets `sent`, the same data as it
    // came.
    const { sent, lines, ...supply } = body.data;
    needCurrency(call, 'GBP');
    needLatest(number, revision, Number(body.revision), 'UK_VAT_STALE');
    if (supply.invoice_date !== date) {
      refuse(422, 'UK_VAT_INVOICE_DATE', [
        'The date of {number} is {date}. Change it in the draft itself.',
        { number, date },
      ]);
    }
    // Keeps the order of the request, so that `drafted[at]` and `rules[at]` belong to the same
    // line. An unknown id becomes undefined.
    const drafted = lines.map((line) => content.lines.find(({ id }) => id === line.document_line_id));
    // For a draft with lines A and B, the request A, A has the right length but only one distinct
    // line. A and an unknown id pass here, and the search for undefined below stops them.
    const isWhole = drafted.length === content.lines.length && new Set(drafted).size === drafted.length;
    if (!isWhole || drafted.includes(undefined)) {
      refuse(422, 'UK_VAT_LINES', `Classify every line of ${number} once.`);
    }
    const rules = rulesOf(call, supply, lines);
    for (const [at, line] of drafted.entries()) needChargedRate(at + 1, line, rules[at]);

    // Must happen before the callback returns, because `postWithEvidence` then looks up the entry
    // to which the evidence belongs.
    postDraft(call, kind, documentId, revision);
    recordChange(call, { entity: kind, id: documentId, action: 'post' });
    return {
      family: kind,
      documentId,
      evidence(source) {
        // A posted invoice or bill line carries the id of its draft line, so the match doesn't
        // depend on order.
        const lineOf = ({ row }: PostedLine) => lines.find((line) => line.document_line_id === row.original_line_id);
        const { kept, line_bindings } = classifiedEvidence(call, source, sent, lineOf);
        return { ...kept, posting: { document_revision: body.revision, line_bindings } };
      },
    };
  });
}

function findDraft(call: ReadCall, kind: TradeKind, documentId: string) {
  const document = readOwn<TradeContent>(call, kind, documentId);
  if (document.status === 'draft') return document;
  refuse(409, 'DOCUMENT_POSTED', `${document.number} is no draft any more. Nothing was posted again.`);
}

/** The rule must be the one by which the line was taxed, so that the tax stands on the account that the rule names. */
function needChargedRate(
  at: number,
  line: TradeContent['lines'][number] | undefined,
  rule: KeptRule | undefined,
): void {
  if (!line || !rule) return;
  // Percent to parts per million: 20% becomes 200,000.
  const ppm = Number(scaleDecimal(line.tax_percent, 10_000n));
  // Without tax, nothing stands on a tax account, so the code may differ, but the rate must still
  // agree.
  if (ppm === rule.rate_ppm && (line.tax_minor === 0 || line.tax_code === rule.tax_code)) return;
  refuse(
    422,
    'UK_VAT_RULE_MISMATCH',
    `Line ${at} is taxed at ${line.tax_percent}% under ${line.tax_code}, not by the chosen rule ${rule.tax_code}.`,
  );
}
