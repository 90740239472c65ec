/*
 * Draws a review for each journal line that isn't in GBP, and gives back those that are ticked.
 * Saved reviews find their line by journal and line id; one whose line is gone is told of in a
 * sentence instead. `check` has to come before `read`, which says nothing of missing metadata or
 * lost lines and would just leave those reviews out.
 */
import type { CurrencyLine, CurrencyReview } from '../../shared/uk/accounts-data.ts';
import { isText } from '../answers/answer-reading.ts';
import { type EvidenceEditor, proofField } from './accounts-evidence-parts.ts';
import { savedRows, savedText, showIf } from './accounts-fields.ts';
import type { Fields } from './preparation-tools.ts';

export interface CurrencyReviews {
  /** Fails where the lines, or one that was reviewed, can't be compared. */
  check(): void;
  /**
   * Gives the ticked reviews only. Fails where a ticked line has no currency or rate, or is no
   * longer in its journal.
   */
  read(): CurrencyReview[];
}

/** A review of each line that was posted in another currency. A changed currency or rate needs a new one. */
export function currencyReviews(
  editor: EvidenceEditor,
  parent: HTMLElement,
  saved: Fields,
  metadata: readonly CurrencyLine[] | undefined,
): CurrencyReviews {
  const { helpers, tools } = editor;
  const group = helpers.section(parent, 'Original foreign currency translation review');
  const say = (text: string) => group.append(tools.node('p', text));
  // Saved reviews and current lines have to build their key in this same way, or no review would
  // find its line.
  const keyOf = (line: Fields) => `${savedText(line, 'journal_id')} ${savedText(line, 'line_id')}`;
  const reviews = new Map(savedRows(saved, 'foreign_currency_reviews').map((review) => [keyOf(review), review]));
  const lines = metadata ?? [];
  const known = new Set(lines.map((line) => keyOf({ ...line })));
  // Compared with all lines, not just the foreign ones. Without metadata there are no lines, so
  // each saved review ends up here.
  const missing = [...reviews].filter(([key]) => !known.has(key)).map(([, review]) => review);

  // A line without a currency counts as foreign, too: it is shown as unavailable, and can't be
  // read once it is ticked.
  const foreign = lines.filter(({ currency }) => currency !== 'GBP');
  if (!metadata) say('Original currency metadata unavailable. Translation evidence cannot be saved.');
  else if (foreign.length === 0) say('No foreign currency lines are present in the returned original metadata.');
  const readers = foreign.map((line) => currencyReview(editor, group, line, reviews.get(keyOf({ ...line }))));
  for (const review of missing) {
    const place = `${savedText(review, 'journal_id')} · ${savedText(review, 'line_id')}`;
    say(`Saved translation source unavailable: ${place}. Reload the original sources before saving.`);
  }

  return {
    check() {
      if (!metadata) tools.fail('Original currency metadata is unavailable.');
      if (missing.length > 0) tools.fail('Saved foreign currency original source is unavailable.');
    },
    read: () => readers.flatMap((read) => read() ?? []),
  };
}

function currencyReview(
  editor: EvidenceEditor,
  parent: HTMLElement,
  line: CurrencyLine,
  kept: Fields = {},
): () => CurrencyReview | undefined {
  const { helpers, tools } = editor;
  const { journal_id, line_id, currency, fx_rate } = line;
  const row = helpers.section(parent, `Original foreign currency line ${line_id}`);
  // A review saved for USD at 1.25 comes back without its tick when the line now says 1.27. Both
  // values are compared exactly as they are stored.
  const isKept = kept.currency === currency && kept.fx_rate === fx_rate;
  const isReviewed = helpers.check(row, `Reviewed original currency and translation: ${line_id}`, isKept);
  const rate = `Original FX rate: ${fx_rate || 'unavailable'}`;
  row.append(tools.node('p', [line.entry_date, journal_id, currency || 'Currency unavailable', rate].join(' · ')));
  // A text of "0" is an amount and is shown as one; only what isn't text is unavailable.
  const amount = (value: unknown, unit: string) => (isText(value) ? `${value} ${unit}` : 'Unavailable');
  const original = `${currency || 'Unknown currency'} minor units`;
  helpers.table(row, 'Original translation amounts', [
    ['Original debit', amount(line.original_debit_minor, original)],
    ['Original credit', amount(line.original_credit_minor, original)],
    ['Functional debit', amount(line.functional_debit_minor, 'GBP pence')],
    ['Functional credit', amount(line.functional_credit_minor, 'GBP pence')],
  ]);

  /** Drawn with the first tick: there may be thousands of lines. */
  let proof: ReturnType<typeof proofField> | undefined;
  // Taking the tick away hides the proof but keeps it, so what was typed is there again with the
  // next tick.
  const show = () => {
    if (isReviewed.checked) proof ??= proofField(editor, row, `Foreign currency review ${line_id}`, kept);
    if (proof) showIf(isReviewed.checked, proof.el);
  };
  isReviewed.addEventListener('change', show);
  // A tick that came from a saved review fires no change event, and its proof has to be drawn as
  // well.
  show();

  return () => {
    // An unticked line gives nothing, even if its hidden proof is filled in.
    if (!isReviewed.checked || !proof) return undefined;
    const { lines } = tools.original(journal_id);
    if (!isText(currency) || !currency || !isText(fx_rate) || !fx_rate) {
      tools.fail(`Original currency or exchange rate is unavailable for line ${line_id}.`);
    }
    // The metadata and the journal are separate sources: the line has to be in the journal as well
    // before its review counts.
    if (!lines.some(({ id }) => id === line_id)) {
      tools.fail(`Original foreign currency journal line unavailable: ${line_id}`);
    }
    return { journal_id, line_id, currency, fx_rate, ...proof.read() };
  };
}
