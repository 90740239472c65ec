/*
 * Compares the reviewer's assessment of each measurement topic with the topics that the period
 * calls for and with the journals posted. checkRecognition goes through the gaps and sends
 * adjustments to checkAdjustment, which tests journals, then lines, then captions, and for
 * deferred tax goes on to checkProvision. Each step relies on the one before, so an adjustment
 * stops at the first kind of problem. Problems come back as sentences, and only adjustments
 * without any are handed on as verified.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import type { RecognitionEvidence, RecognitionReview } from '../../../public/shared/uk/accounts-data.ts';
import { type PeriodLedger, pounds } from './accounts-books.ts';
import type { Caption } from './accounts-captions.ts';
import type { Gap } from './accounts-catalogue.ts';
import { measureDeferredTax } from './deferred-tax.ts';

interface RecognitionBooks {
  readonly ledger: PeriodLedger;
  readonly captionOf: (accountId: string) => Caption | undefined;
  /** What all accounts under a caption hold at the end, debits above zero. */
  readonly held: (caption: Caption) => bigint;
}

/** An adjustment whose journals say what was reviewed. */
export interface VerifiedMeasurement {
  readonly topic: string;
  readonly measurement_kind: string;
  readonly effects: RecognitionEvidence['effects'];
}

/** What is still to be assessed or doesn't agree, in sentences, and the adjustments that do. */
export function checkRecognition(
  books: RecognitionBooks,
  gaps: readonly Gap[],
  reviews: readonly RecognitionReview[],
): { readonly found: string[]; readonly verified: VerifiedMeasurement[] } {
  const found: string[] = [];
  const verified: VerifiedMeasurement[] = [];
  for (const gap of gaps) {
    const review = reviews.find(({ topic }) => topic === gap.topic);
    if (!review) found.push(`measurement of ${gap.topic} is not assessed`);
    else if (review.status === 'reviewed_no_adjustment') {
      if (review.reason.trim() === '') found.push(`measurement of ${gap.topic} is reviewed without a reason`);
    } else {
      const wrong = checkAdjustment(books, gap, review);
      found.push(...wrong);
      const { topic, measurement_kind, effects } = review;
      // An adjustment with any problem is left out of verified, so nothing downstream takes its
      // effects from there.
      if (wrong.length === 0) verified.push({ topic, measurement_kind, effects });
    }
  }
  // The other direction: a review whose topic is no gap of this period is reported rather than
  // ignored.
  const unknown = reviews.filter(({ topic }) => !gaps.some((gap) => gap.topic === topic));
  found.push(...unknown.map(({ topic }) => `measurement of ${topic} is not in the catalogue of this period`));
  return { found, verified };
}

function checkAdjustment(books: RecognitionBooks, { topic, measurements }: Gap, review: RecognitionEvidence): string[] {
  const { ledger, captionOf } = books;
  const { measurement_kind: kind, journal_ids, effects } = review;
  // The kind is free text from the draft; hasOwn keeps an inherited name from passing as a
  // measurement. What is found is the list of captions that this kind may move.
  const moves = Object.hasOwn(measurements, kind) ? measurements[kind] : undefined;
  if (!moves) return [`adjustment of ${topic} has no supported measurement`];
  // Tested before the lines, so that a journal which doesn't stand is named as such and not
  // reported as a mismatch of lines.
  const fallen = journal_ids.filter((id) => !ledger.isEffective(id));
  if (fallen.length > 0)
    return fallen.map((id) => `adjustment of ${topic} names ${ledger.nameOf(id)} which does not stand in the period`);

  // Each line becomes one string, such as "j1,l2,a3,deferred_tax,-500", to be compared whole. An
  // account without caption leaves its place empty, which the draft's reader doesn't accept as a
  // caption, so such a line can't match.
  const posted = journal_ids.flatMap((journal) =>
    ledger
      .linesOf(journal)
      .map(({ id, accountId, effect }) => [journal, id, accountId, captionOf(accountId), effect].join()),
  );
  const told = effects.map((one) =>
    [one.journal_id, one.line_id, one.account_id, one.caption, one.debit_minus_credit_minor].join(),
  );
  // Order doesn't matter, but a line that is left out, added or changed does.
  if (posted.length !== told.length || posted.some((line) => !told.includes(line))) {
    return [`adjustment of ${topic} does not repeat the lines and captions of its journals`];
  }
  // One line under a fitting caption is enough, since the other side of the journal usually stands
  // elsewhere.
  if (!effects.some(({ caption }) => (moves as readonly string[]).includes(caption))) {
    return [`adjustment of ${topic} moves none of ${moves.join(' ')}`];
  }
  return kind === 'deferred_tax' ? checkProvision(books, review) : [];
}

/** The provision in the ledger has to be the one that the facts give, to the penny. */
function checkProvision({ held }: RecognitionBooks, { deferred_tax }: RecognitionEvidence): string[] {
  if (!deferred_tax) return ['deferred tax has no reviewed facts'];
  // Gives either the amount or the sentences that say why it can't be measured.
  const measured = measureDeferredTax(held('tangible_assets'), deferred_tax);
  if (typeof measured !== 'bigint') return [...measured];
  // Held balances have debits above zero, a provision is a credit, so the sign is turned. With
  // -5000 under deferred_tax and 2000 under deferred_tax_asset, the net provision is 3000.
  const provided = -sum([held('deferred_tax'), held('deferred_tax_asset')]);
  if (provided === measured) return [];
  return [`deferred tax is ${pounds(provided)} in the ledger and measures ${pounds(measured)}`];
}
