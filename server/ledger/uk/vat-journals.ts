/*
 * Shows a journal with the VAT policies that its accounts allow, and records what somebody has
 * said it is. The digest that tellJournal gives out must come back to recordJournal, which refuses
 * if the journal no longer matches it. Both rely on readJournal for the facts. The decision lies
 * in checkJournal, which returns a Refusal instead of throwing it, so that a draft can be kept
 * with its open problem.
 */
import { readBody } from '../../http/read.ts';
import { Refusal, refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { type EvidenceRequest, latestEvidence, type Payload, recordEvidence, UNFILED } from './evidence.ts';
import { checkAdjustment } from './vat-adjustments.ts';
import { type JournalData, journalData, readJournal, type VatJournal } from './vat-journal-entry.ts';
import { adjustmentPolicies, exclusionPolicies } from './vat-journal-proof.ts';
import { readSource } from './vat-posted-source.ts';
import { sourceStream } from './vat-sources.ts';

export function tellJournal(call: Pick<ReadCall, 'book' | 'tenant'>, entryId: string) {
  const journal = readJournal(call, entryId);
  const evidence = latestEvidence(call, sourceStream(entryId));
  // An entry with source lines is a supply document. It is offered no policies here, and
  // recordJournal refuses it by the same test.
  const isSupply = readSource(call, entryId).lines.length > 0;
  return {
    entry: {
      id: entryId,
      entry_date: journal.date,
      reversal_of: journal.reversalOf,
      lines: journal.lines.map(({ account_id, label, debit_minor, credit_minor }) => ({
        account_id,
        account_label: label,
        debit_minor,
        credit_minor,
      })),
    },
    exclusion_policies: isSupply ? [] : exclusionPolicies(journal),
    adjustment_policies: isSupply ? [] : adjustmentPolicies(journal),
    revision: evidence?.revision ?? 0,
    source_digest: journal.digest,
    currency_verified: journal.isSterling,
    reversed: journal.isReversed,
    ...(evidence && { evidence }),
    ...UNFILED,
  };
}

export function recordJournal(call: Call, entryId: string, request: EvidenceRequest & { readonly data: Payload }) {
  const stream = { stream: sourceStream(entryId), kind: 'source', stale: 'UK_VAT_STALE' };
  // The checks stand in the callback because they need the latest evidence, whose rule is passed
  // on to checkJournal.
  return recordEvidence(call, stream, request, (latest) => {
    const data = readBody(journalData, request.data);
    const journal = readJournal(call, entryId);
    if (readSource(call, entryId).lines.length > 0) {
      refuse(
        409,
        'UK_VAT_SUPPLY_DOCUMENT',
        'This entry belongs to a supply document. Review its source evidence instead.',
      );
    }
    // The policy was chosen for the journal as it was shown, so a changed digest makes that choice
    // void, for a draft too.
    if (data.source_digest !== journal.digest) {
      refuse(409, 'UK_VAT_SOURCE_CHANGED', 'This is not the journal that was reviewed. Open it again.');
    }
    if (data.tax_point !== journal.date) refuse(422, 'UK_VAT_TAX_POINT', 'A journal counts on its own day.');
    const kept = latest?.payload.replacement_rate_review_id;
    const found = checkJournal(call, journal, data, kept);
    // Only reviewed evidence has to pass. A draft goes on to the next line and keeps the code of
    // the refusal: one in another currency is stored with exceptions ['UK_VAT_CURRENCY'].
    if (found instanceof Refusal && data.status === 'reviewed') throw found;
    const known = found instanceof Refusal ? { exceptions: [found.code] } : found;
    // What was found is spread last, so it wins over a field of the same name in the request.
    return { payload: { ...request.data, ...known }, source_entry_id: entryId };
  });
}

/**
 * What reviewed evidence of a journal comes to; or why it can't be reviewed. The working asks again, as the books go on: the rule
 * that the evidence has kept may be reviewed anew by then.
 */
export function checkJournal(
  call: Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>,
  journal: VatJournal,
  data: JournalData,
  keptRule: unknown,
): { readonly moved_minor?: string; readonly effect?: object } | Refusal {
  // refuse throws, also within checkAdjustment, and the catch below turns that into a returned
  // value.
  try {
    if (!journal.isSterling) refuse(422, 'UK_VAT_CURRENCY', 'This journal is not in pounds.');
    if (journal.isReversed || journal.reversalOf) {
      refuse(422, 'UK_VAT_JOURNAL_REVERSED', 'This journal was taken back, or takes another one back.');
    }
    if (data.source_kind === 'adjustment') return checkAdjustment(call, journal, data, keptRule);
    // An exclusion moves no VAT figure, so nothing is added to the payload. The policy must be
    // among those that the accounts prove: 'wages' fails for a journal between two bank accounts.
    if (exclusionPolicies(journal).includes(data.policy)) return {};
    refuse(422, 'UK_VAT_EXCLUSION_PROOF_REQUIRED', 'This journal is not proved to be what the policy says.');
  } catch (error) {
    // Other errors go on up, so that a failure of the program is not stored as an exception of a
    // draft.
    if (error instanceof Refusal) return error;
    throw error;
  }
}
