import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../../core/phrases.ts';
import type { Field } from '../../../services/forms/shell-form-runtime.ts';
import type { ReviewRecord } from '../../../services/live-sale-review.ts';
import { submitHeld } from '../../../services/reviews/held-submission.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import {
  ApiError,
  approvalRequired,
  definiteRefusal,
  gotNoAnswer,
  heldForApproval,
  settledFailure,
  wasNotSent,
} from '../../../shared/api-error.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { StockMove, UnsettledDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

const OFFLINE = 'You are offline. Note this down, and enter it here once you are connected.';

/** One kind of document that only the server posts. */
export interface ServerDocumentKind {
  /** The fields of the answer with the document's number and amount. */
  number: string;
  amount: string;
  /** The field of the request with its date. */
  date: string;
  texts: {
    offline: string;
    /** On the button while the outcome is open. */
    retry: string;
    failed: string;
    /** Said in place of a second document. */
    review: string;
    unconfirmed: string;
    badCurrency: string;
    badAmount: string;
  };
}

export interface PostedDocument {
  sent: UnsettledDocument;
  number: string;
  minor: bigint;
  /** What the server told of the document. */
  answer: Answer;
  /** The form is still open. */
  isShown: boolean;
}

/** Stands in the forms of such documents as long as the server is out of reach. */
export const needsConnection: Field<undefined> = {
  draw: () => html`<p class="note needs-line">${inMarkup(OFFLINE)}</p>`,
  read: () => undefined,
};

export type NewDocument = Omit<UnsettledDocument, 'of' | 'currency' | 'uncertain' | 'failure'>;

/**
 * What was sent stays in the book until its outcome is known, also when the form is closed, the page reloaded or the person
 * signs out: until then the form shows it, locked, and can only send the very same.
 */
export function serverDocuments(shell: Shell, kind: ServerDocumentKind) {
  const { number, texts } = kind;
  const { $, $$, D, S, platform } = shell;
  const records = new Map<string, ReviewRecord<UnsettledDocument>>();
  const sentHere = new WeakSet<UnsettledDocument>();
  /** Stands in the form while it is open. */
  let mark: Element | null = null;
  onRelease(platform.page, 'session', () => records.clear());

  function unsettled(of: string): UnsettledDocument | null {
    const held = D.unsettled?.find((document) => document.of === of) ?? null;
    // Sent on an earlier visit, and perhaps taken without anybody hearing of it.
    if (held && !sentHere.has(held)) held.uncertain = true;
    return held;
  }

  function recordOf(of: string): ReviewRecord<UnsettledDocument> {
    const known = records.get(of);
    if (known) return known;
    const record: ReviewRecord<UnsettledDocument> = {
      identity: null,
      busy: false,
      refresh: null,
      get intent() {
        return unsettled(of);
      },
      set intent(next) {
        if (next) sentHere.add(next);
        D.unsettled = [...(D.unsettled ?? []).filter((document) => document.of !== of), ...(next ? [next] : [])];
        shell.persist();
        void shell.callIfThere('keepUnsettled');
      },
    };
    records.set(of, record);
    return record;
  }

  const isShown = () => mark?.isConnected === true && $('#formSheet')?.classList.contains('on') === true;

  /** Locks the form while its document is unsettled. Call it whenever the form was drawn. */
  function open(of: string): void {
    mark = $('#formBody > *');
    if (unsettled(of)) lock();
  }

  function lock(): void {
    const body = $('#formBody');
    if (!body) return;
    body.dataset.reviewLocked = '';
    body.setAttribute('aria-busy', 'false');
    for (const field of $$<HTMLInputElement>('input, select, textarea', body)) field.disabled = true;
    for (const button of $$<HTMLButtonElement>('button', body)) button.disabled = false;
    const button = $<HTMLButtonElement>('#formSave');
    if (button) button.disabled = false;
    tell(button, texts.retry);
  }

  function refuse(problem: Phrase): null {
    shell.toast(problem);
    return null;
  }

  async function send(of: string, build: () => NewDocument | null): Promise<PostedDocument | null> {
    const review = recordOf(of);
    if (shell.bookLocked() || review.busy) return null;
    if (!S.online) return refuse(texts.offline);
    const held = unsettled(of);
    if (held && held.currency !== S.cur) return refuse(texts.review);
    const wanted = held ?? build();
    if (!wanted) return null;

    const owner = businessOwner();
    // What became of it may be known from an earlier press.
    let sent = held;
    const result = await submitHeld<Omit<UnsettledDocument, 'uncertain' | 'failure'>>({
      review,
      active: owner.holds,
      build: () => ({ ...wanted, of, currency: S.cur }),
      async send({ path, body, uncertain }) {
        // A page that dies now must still know what it sent.
        await Promise.all([shell.persistNow(), shell.callIfThere('keepUnsettled')]);
        owner.verify();
        const answer = await shell.postCanonical(path, structuredClone(body)).catch(async (error) => {
          const isRefused = error instanceof ApiError && definiteRefusal(error);
          throw isRefused && uncertain && (await isAbsent(path, body.id)) ? settledFailure(error) : inPlainWords(error);
        });
        if (heldForApproval(answer)) throw approvalRequired(answer);
        return answer;
      },
      accepts(answer, intent) {
        sent = intent;
        return amountOf(kind, answer as Answer, intent) >= 0n;
      },
      unconfirmed: texts.unconfirmed,
    });
    if (!owner.holds() || result.end === 'nothing') return null;
    if (result.end === 'saved') {
      const answer = result.answer as Answer;
      if (!sent) return null;
      if (answer.replayed === false) moveStock(shell, sent.moves);
      const minor = amountOf(kind, answer, sent);
      return { sent, minor, answer, number: String(answer[number]), isShown: isShown() };
    }
    const prefix = result.end === 'approval' ? '' : `${say(texts.failed)} `;
    if (result.end === 'refused' && wasNotSent(result) && isShown()) shell.callIfThere('tellEarlierEntry');
    else if (result.message) shell.toast(prefix + result.message);
    // The form was locked for a document that is settled now, so it can go.
    const isOver = result.end === 'approval' || (held !== null && result.end === 'refused');
    if (isOver && isShown()) shell.closeSheets();
    return null;
  }

  return {
    unsettled,
    open,
    /** Call it after a posting. It reads the stock last: a change that came down meanwhile would make its answer worthless. */
    async refresh() {
      await shell.pullNow();
      await shell.refreshCounterStock();
    },
    /** The save function of the form: it never closes it by itself. */
    saver: (of: string, post: () => Promise<unknown>) => async () => {
      await post();
      if (!isShown()) return false;
      // Whatever kept it from being sent, the button must be there for the next try.
      if (unsettled(of)) lock();
      // Nothing was sent. The entry is kept, as the page may be closed before the next try.
      else void shell.callIfThere('keepEntryDraft', true);
      return false;
    },
    send,
  };
}

/** The amount that the server posted. Fails with a sentence where the answer doesn't prove that it was this very document. */
function amountOf(
  { number, amount, date, texts }: ServerDocumentKind,
  answer: Answer,
  { body, currency }: Pick<UnsettledDocument, 'body' | 'currency'>,
): bigint {
  const { id, currency: told = currency } = answer;
  const money = globalThis.Money;
  const isProof = id === body.id && String(answer[number] ?? '').trim() && typeof answer[amount] === 'string';
  if (!isProof || (told !== null && told !== currency) || !money) throw new Error(say(texts.unconfirmed));
  const day = String(body[date]);
  if (money.currencyExponent(currency, day) !== money.currencyExponent(currency)) {
    throw new Error(say(texts.badCurrency));
  }
  const minor = documentMoney.major(answer[amount], money, currency, day);
  if (minor < 0n) throw new Error(say(texts.badAmount));
  return minor;
}

/** Changes the stock in the lists of this device, where nothing newer has come since the document was sent. */
function moveStock(shell: Shell, moves: readonly StockMove[]): void {
  for (const { c, s, q } of moves) {
    const item = shell.item(c);
    if (!item || s === undefined || item.s !== s) continue;
    item.s = documentMoney.quantityText(documentMoney.signedQuantity(s) + documentMoney.signedQuantity(q));
  }
}

/** An error that a shopkeeper understands, in place of what browsers say of a lost line. */
const inPlainWords = (error: unknown) =>
  gotNoAnswer(error) ? new Error(say('the server could not be reached')) : error;

/** Whether the server says that it never posted the document, so that no earlier sending has arrived. */
async function isAbsent(path: string, id: unknown): Promise<boolean> {
  const failure = await globalThis.ZarlenUploader?.get(`${path}/${id}`).then(
    () => null,
    (error) => error,
  );
  return failure instanceof ApiError && failure.status === 404;
}

type Answer = Readonly<Record<string, unknown>>;
