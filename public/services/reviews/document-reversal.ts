import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import { isDocumentId } from '../document-identity.ts';
import { amountMinor, financialDate, summaryCurrency } from '../financial-summary.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { readReversal } from './reversal-day.ts';
import { openReviewedSubmission, REVERSAL_TEXTS, type ReviewDraft, type ReviewForm } from './reviewed-submission.ts';

/** What an instruction to take a document back came to. */
export interface ReversalDraft extends ReviewDraft {
  source_id: string;
  /** The document's number, as the instruction named it. */
  source_reference: string;
  action: string;
  /** The day of the instruction. */
  date: string;
  currency: string;
}

/** What the page behind a reversal does at its end. */
export interface ReversalEnds {
  /** Lets the page go on, once the document is taken back. */
  after?: (() => unknown) | undefined;
  /** The dialog was closed, whatever became of the document. */
  closed?: (() => unknown) | undefined;
}

/** One kind of document that is taken back as a whole. */
export interface DocumentReversal<Draft extends ReversalDraft> extends ReversalEnds {
  noun: 'sale' | 'purchase' | 'payment' | 'stock';
  operation: string;
  /** Reads the document as the server has it now. */
  read(draft: Draft, get: Transport['get']): Promise<unknown>;
  /** The status in which it can be taken back; `posted` unless told otherwise. */
  reversible?: readonly string[];
  /** Whether it is the one that the draft names. */
  isMeant(document: Fields, draft: Draft): boolean;
  form(document: Fields, draft: Draft): ReversalForm;
}

export interface ReversalForm extends Pick<ReviewForm, 'reason' | 'consents' | 'fields' | 'request' | 'accepts'> {
  /** The figures that tell the document from others: its day, its amount. */
  figures: readonly string[];
  /** What the reversal does, sentence by sentence. */
  effect: readonly Phrase[];
  /** Sentences below the fields. */
  note: readonly string[];
  /** The page on which the document stands, if it has one. */
  href?: string;
  /** The form that opens with what was there, where only something in it was wrong. */
  rightly?: string | false;
}

/** The one question: the dialog says below it what happens, and its button does it. */
const WORDS = {
  sale: ['Reverse this sale?', 'Sale {number} is taken back.'],
  purchase: ['Reverse this purchase?', 'Purchase {number} is taken back.'],
  payment: ['Reverse this payment?', 'Payment {number} is taken back.'],
  stock: ['Reverse this change of stock?', 'The change of stock {number} is taken back.'],
} as const;

/** The kind under which the request of a reversal is held while its outcome is open. */
export const reversalKind = (noun: DocumentReversal<ReversalDraft>['noun'], id: string) => `${noun}-reversal:${id}`;

/** A warning where the reversal counts on an earlier day: money that moves only now is something new. */
export const moneyNow = (reversalDay: string): string[] =>
  reversalDay < fiscalToday()
    ? ['Does money change hands today? Record a return or a refund instead: then it counts in the cash of today.']
    : [];

/** Why a document is taken back; every such dialog asks for it in the same words. */
export const REVERSAL_REASON = { refusal: 'Enter a written reason of up to 1,000 characters.' };

/** The field for the reason. Who takes back what was entered on the same day has mostly mistyped. */
export const reversalReason = (day: string) =>
  day === fiscalToday() ? { ...REVERSAL_REASON, proposed: say('Entered by mistake') } : REVERSAL_REASON;

/** Shows what taking the document back will do, and does it once the person has confirmed it. */
export async function openReversalReview<Draft extends ReversalDraft>(
  given: Draft,
  { noun, operation, read, reversible = ['posted'], isMeant, form, after, closed }: DocumentReversal<Draft>,
): Promise<Modal> {
  if (!isCurrent(given)) throw new Error(`Review the actual ${noun} again in this business.`);
  const [title, done] = WORDS[noun];
  return openReviewedSubmission<Draft>({
    draft: given,
    kind: reversalKind(noun, given.source_id),
    closed,
    operation,
    forgetsWithLease: true,
    async prepare({ draft, held, get }) {
      const { source_id: id, source_reference: reference } = draft;
      const find = async (statuses: readonly string[]) => {
        const document = await read(draft, get);
        const isSame = isRecord(document) && document.id === id && isMeant(document, draft);
        return isSame && statuses.includes(String(document.status)) ? document : undefined;
      };
      // What is held may have gone through.
      const document = await find(held ? [...reversible, 'void'] : reversible);
      if (!document) {
        // Only those who came with an instruction can enter it again. The others are told what happened.
        const isBack = !draft.command_review_id && (await find(['void']));
        if (isBack) throw new Error('This was already reversed. Nothing more was changed.');
        throw new Error(`The selected posted ${noun} changed. Re-enter the instruction.`);
      }

      const day = financialDate(document[`${noun}_date`] ?? document.transfer_date ?? document.date) ?? draft.date;
      const known = await readReversal({ get }, { day, id });
      const { figures, effect, note, href, rightly, ...rest } = form(document, { ...draft, date: known.day });
      const number = noun === 'sale' ? calledSale(reference, document.notes) : reference;
      return {
        ...rest,
        title,
        terms: html`<p data-no-i18n><bdi class="nowrap">${number}</bdi> · <span class="num">${figures.join(' · ')}</span></p>
          ${safeHtml(effect.map((one) => html`<p>${inMarkup(one)}</p>`).join(''))}
          ${safeHtml(rightly && !draft.command_review_id ? rightlyMarkup(rightly) : '')}`,
        takesBack: { day, id, known },
        note: note.length > 0 ? html`<p>${safeHtml(spans(note))}</p>` : '',
        danger: true,
        texts: {
          ...REVERSAL_TEXTS,
          ...(!draft.command_review_id && { refused: 'Close this and open it again.' }),
          unverified: `The saved ${noun} status is unconfirmed. Keep the original request and reconcile Pending submissions.`,
        },
        key: `${noun}-reversal-`,
        verify: async () => (await find(['void'])) !== undefined,
        saved: () => ({
          text: [done, { number }],
          ...(href && { link: { text: `Open original ${noun}`, href } }),
          after,
        }),
      };
    },
  });
}

const rightlyMarkup = (href: string) =>
  html`<p>${inMarkup('Was only something in it wrong?')} <a class="btn" href="${href}">${inMarkup('Enter it rightly')}</a></p>`;

/** The payments that the person reads beside the document: no others go back with it. */
export const readPayments = ({ own_payments: own }: Fields): unknown[] | undefined =>
  isList(own) ? own.map((one) => fieldsOf(one).id) : undefined;

const spans = (sentences: readonly string[]) => sentences.map((one) => html`<span>${one}</span>`).join(' ');

/** True for a reversal that this business can make on a real day. */
const isCurrent = ({ source_id, action, date, currency }: ReversalDraft): boolean =>
  isDocumentId(source_id) && action === 'reverse' && financialDate(date) === date && currency === summaryCurrency();

/** The answer that proves the reversal of most documents. */
export const isVoided = (answer: unknown, id: string): boolean =>
  isRecord(answer) && answer.id === id && answer.status === 'void';

/** The day and the total of a document, as they are written. Fails with the sentence where they can't be read. */
export function reversibleAmount(
  document: Fields,
  { day, noun }: { day: string; noun: string },
): { date: string; total: string; minor: (amount: unknown) => bigint } {
  const date = financialDate(document[day]);
  const total = document.total_exact ?? document.total;
  const minor = (amount: unknown) => amountMinor(amount, document.currency, date);
  if (!date || minor(total) <= 0n) throw new Error(`The actual ${noun} amounts are unavailable.`);
  return { date: fmt.date(date), total: fmt.money(String(total), String(document.currency), date), minor };
}
