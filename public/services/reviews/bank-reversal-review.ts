/*
 * Opens the dialog that reverses one recorded bank movement through an opposite journal entry. The
 * draft is checked before anything is read; `prepare` then takes date, amount and reference from
 * the journal entry itself. The day from `readReversal` runs through the terms, the reason and the
 * request, so what the person agrees to is what is sent.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup } from '../../core/phrases.ts';
import { isDocumentId } from '../document-identity.ts';
import { financialDate, summaryCurrency } from '../financial-summary.ts';
import { readJournalDetail } from '../journal-values.ts';
import { type ReversalDraft, reversalReason } from './document-reversal.ts';
import { newRequestId } from './held-form.ts';
import { readReversal } from './reversal-day.ts';
import { openReviewedSubmission, REVERSAL_TEXTS } from './reviewed-submission.ts';

/** Takes one movement of the cash book back by the opposite entry. No bank hears of it. */
export async function reviewBankReversal(given: Omit<ReversalDraft, 'action'>): Promise<Modal> {
  const { source_id: id } = given;
  // The id must be well formed, the currency that of the books, and the date one that
  // `financialDate` gives back unchanged. Otherwise no dialog opens.
  const isCurrent =
    isDocumentId(id) && given.currency === summaryCurrency() && financialDate(given.date) === given.date;
  if (!isCurrent) throw new Error('Review the actual recorded bank movement again.');

  return openReviewedSubmission({
    draft: given,
    kind: `bank-reversal:${id}`,
    operation: 'bank.reverse',
    forgetsWithLease: true,
    async prepare({ draft: { currency, source_reference }, get }) {
      const entry = readJournalDetail(await get(`/journal/${id}`), id, currency);
      const known = await readReversal({ get }, { day: entry.date, id });
      // May differ from the day of the movement: the terms show `entry.date` beside the amount,
      // while the effect below them names this one.
      const date = known.day;
      // The book's own number: an instruction may have named it another way.
      const reference = String(entry.reference || source_reference);
      const amount = `${currency} ${entry.debit}`;
      return {
        title: 'Reverse this movement?',
        terms: html`<p data-no-i18n><bdi class="nowrap">${reference}</bdi> · <span class="num">${entry.date} · ${amount}</span></p>
          <p>${inMarkup([EFFECT, { date }])}</p>`,
        reason: reversalReason(date),
        danger: true,
        takesBack: { day: entry.date, known },
        texts: {
          ...REVERSAL_TEXTS,
          offline: 'This needs a connection. Connect, then try again.',
          held: 'It isn’t known whether it was taken back. Tap Retry.',
          refused: '',
          unconfirmed: 'It isn’t known whether it was taken back. Tap Retry.',
        },
        key: 'bank-reversal-',
        // The new id becomes that of the opposite entry. `accepts` looks for it in the answer, and
        // the link after saving opens it.
        request: (_, reason) => ({
          path: `/cashbook/${id}/reverse`,
          body: { id: newRequestId(), reason, expected_reversal_date: date },
        }),
        // The second check ties the answer to this movement, so a reversal of another one isn't
        // taken for success.
        accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id && answer.original_id === id,
        saved: (_, { body }) => ({
          text: 'The movement is taken back in your books.',
          link: { text: 'Open entry', href: `#/journal?id=${body.id}` },
        }),
      };
    },
  });
}

/**
 * `{date}` is filled with the day of the reversal, not with that of the original movement.
 */
const EFFECT =
  'It is taken back in your books on {date}, and both entries stay in the list. At the bank nothing changes.';
