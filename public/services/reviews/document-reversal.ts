import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import type { Transport } from '../../shared/http-client.ts';
import { isDocumentId } from '../document-identity.ts';
import { amountMinor, financialDate, summaryCurrency } from '../financial-summary.ts';
import { fiscalToday } from '../fiscal-date.ts';
import type { Fields } from '../values/answer-reading.ts';
import { reversalDay } from './reversal-day.ts';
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

/** What the page behind the dialog does then. */
export interface ReversalEnds {
  /** Lets it go on, once the document is taken back. */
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

export interface ReversalForm extends Pick<ReviewForm, 'reason' | 'consents' | 'request' | 'accepts'> {
  /** The figures that tell the document from others: its day, its amount. */
  figures: readonly string[];
  /** What the reversal does, sentence by sentence, as they are translated. */
  effect: readonly string[];
  /** Sentences below the fields. */
  note: readonly string[];
  /** Stands in the last question after the reason. */
  warning: Phrase | ((body: Fields) => Phrase);
  /** The page on which the document stands, if it has one. */
  href?: string;
  /** The dialog's title, which the last question repeats, and the text of its buttons, where people have simpler ones for it. */
  words?: { readonly title: string; readonly send: string; readonly done: string };
}

/** Under which its request is held while the outcome is open. */
export const reversalKind = (noun: DocumentReversal<ReversalDraft>['noun'], id: string) => `${noun}-reversal:${id}`;

/** What is taken back counts on its own day. Money that moves only now is something new. */
export const moneyNow = (reversalDay: string): string[] =>
  reversalDay < fiscalToday()
    ? ['Does money change hands today? Record a return or a refund instead: then it counts in the cash of today.']
    : [];

/** Why a document is taken back; every such dialog asks for it in the same words. */
export const REVERSAL_REASON = { refusal: 'Enter a written reason of up to 1,000 characters.' };

/** Shows what taking the document back will do, and does it once the person has confirmed it. */
export async function openReversalReview<Draft extends ReversalDraft>(
  given: Draft,
  { noun, operation, read, reversible = ['posted'], isMeant, form, after, closed }: DocumentReversal<Draft>,
): Promise<Modal> {
  if (!isCurrent(given)) throw new Error(`Review the actual ${noun} again in this business.`);
  const name = `${noun[0]?.toUpperCase()}${noun.slice(1)}`;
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
        // Who came by a button has no instruction to enter again.
        const isBack = !draft.command_review_id && (await find(['void']));
        if (isBack) throw new Error('This was already reversed. Nothing more was changed.');
        throw new Error(`The selected posted ${noun} changed. Re-enter the instruction.`);
      }

      const own = financialDate(document[`${noun}_date`] ?? document.transfer_date ?? document.date);
      const date = await reversalDay({ get }, { day: own ?? draft.date, id });
      const { figures, effect, note, warning, href, words, ...rest } = form(document, { ...draft, date });
      return {
        ...rest,
        title: words?.title ?? `Review ${noun} reversal`,
        terms: html`<p data-no-i18n><bdi class="nowrap">${reference}</bdi> · <span class="num">${figures.join(' · ')}</span></p>
          <p>
            <span>Reversal date:</span> <time data-no-i18n>${fmt.date(date)}</time>.
            ${safeHtml(spans(effect))}
          </p>`,
        note: html`<p>${safeHtml(spans(note))}</p>`,
        danger: true,
        texts: {
          ...REVERSAL_TEXTS,
          ...(words && { send: words.send }),
          ...(!draft.command_review_id && { refused: 'Close this and open it again.' }),
          unverified: `The saved ${noun} status is unconfirmed. Keep the original request and reconcile Pending submissions.`,
        },
        key: `${noun}-reversal-`,
        question: ({ body }) => ({
          title: words?.title ?? `Confirm ${noun} reversal`,
          message: [
            say([
              '{document} · reversal date {date}. {reason}.',
              {
                document: `${reference} · ${figures.at(-1)}`,
                date,
                reason: String(body.reason ?? say(['Reverse {document}', { document: reference }])),
              },
            ]),
            say(typeof warning === 'function' ? warning(body) : warning),
            words ? '' : say(`No replacement ${noun} will be posted.`),
          ].join(' '),
          confirmText: words?.send ?? `Reverse ${noun}`,
        }),
        verify: async () => (await find(['void'])) !== undefined,
        saved: () => ({
          text: [
            words?.done ??
              `${name} {number} is reversed. Its original record remains visible; no replacement was posted.`,
            { number: reference },
          ],
          ...(href && { link: { text: `Open original ${noun}`, href } }),
          after,
        }),
      };
    },
  });
}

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
