import { isRecord } from '../../../packages/shared/record.ts';
import type { Modal, ModalOptions } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import type { Phrase } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { secondPress } from '../../core/second-press.ts';
import { showServerWarnings } from '../../core/server-warnings.ts';
import { toast } from '../../core/toast.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { listen, send } from '../../shared/events.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { liveSaleReview, type ReviewRecord } from '../live-sale-review.ts';
import { forgetOfflineCommand, listOfflineCommands, type OfflineCommand } from '../offline-commands.ts';
import { recoverablePath } from '../recovery/submission-routes.ts';
import type { OwnedWorkflow } from '../view-workflow.ts';
import { asksOfCount } from './count-question.ts';
import { type EnteredField, enterAgain, enteredIn } from './entered-fields.ts';
import { heldFormMarkup } from './held-form-markup.ts';
import { heldFormView } from './held-form-view.ts';
import {
  type HeldSubmission,
  type ReviewedRequest,
  type ReviewIntent,
  type SubmissionResult,
  tellRefused,
} from './held-submission.ts';
import { beginAgain, type KeptForm, takeRefused, tellUnfinished } from './kept-form.ts';
import { readReversal, reversalDayMarkup, type TakenBack } from './reversal-day.ts';
import { type Press, sendEntered } from './send-entered.ts';

/**
 * A dialog that posts what a person entered, and posts it once. From the press on its button until somebody knows what
 * became of the request, its fields are frozen and only the very same request can be sent again, also from a dialog that
 * is opened later:
 *
 * ```ts
 * const dialog = page.dialog();
 * const customers = readCustomers(await dialog.get('/customers'));
 * openHeldForm(dialog, heldRecord('customer-order'), {
 *   title: 'Create Customer Purchase Order',
 *   fields: html`…<input name="po_no">…`,
 *   texts: { send: 'Save order', retry: 'Retry same order', unconfirmed: 'The order is unconfirmed.' },
 *   request: (fields) => ({ path: '/customer-pos', body: { id: newDocumentId(), po_no: fields.get('po_no') } }),
 *   accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id,
 *   saved: () => ({ notice: 'Order saved', after: page.redraw }),
 * });
 * ```
 *
 * What is built on records that the person must see first, and reviewed by the server, is `openReviewedSubmission`. A record
 * that moves neither money nor goods needs no more than `openRecordDialog`.
 */
export interface HeldForm<Request extends ReviewedRequest = ReviewedRequest>
  extends Pick<HeldSubmission<Request>, 'accepts' | 'verify'> {
  title: Phrase;
  /** Markup of what is about to be posted, above the fields. */
  terms?: string;
  reason?: WrittenReason;
  consents?: readonly Consent[];
  /**
   * Markup of further fields. What stands in those with a name is there again when the dialog is opened anew. The focus
   * begins in the one with `autofocus`, else in the first.
   */
  fields?: string;
  /** Keeps what is entered for whoever is interrupted. */
  draft?: KeptForm | undefined;
  /** Markup below the fields. */
  note?: string;
  /** The button takes something back that was posted. */
  danger?: boolean;
  /** The document that is taken back: the dialog says on which day. */
  takesBack?: TakenBack | undefined;
  texts: FormTexts;
  /** The dialog's own controls are in the page; their fields already show a held request. */
  ready?(form: HTMLFormElement): void;
  /** Shows what the fields come to, at first and after every change. While that can't be computed (false), nothing can be sent. */
  preview?(form: HTMLFormElement): boolean;
  /** Reads the fields. What it throws is shown, best a `WrongField`, and nothing is kept. Every call makes a request with an id of its own. */
  request(fields: FormData, reason: string): Request | Promise<Request>;
  /** Asked before anything is sent, where there is one. */
  question?(request: Request): Question | undefined;
  /** Lets a request that can wait for the connection do so on this device (see `offline-commands-routes.ts`). */
  waits?(request: Request): Waiting;
  /** Follows once the request waits there and the dialog has closed: a record below it no longer shows what was decided. */
  kept?: (() => unknown) | undefined;
  /** A refusal ends the dialog, for what it shows has changed. Otherwise the fields can be corrected and sent anew. */
  endsWithRefusal?: boolean;
  /**
   * Follows a refusal because somebody else has changed the record meanwhile, once the dialog has closed. Whoever gives it has
   * built the request on the record as it was: nothing more can be sent from here.
   */
  outdated?(): unknown;
  /**
   * Follows a refusal because something has changed meanwhile, such as a tax rate: reads again what the form is built on, so that
   * the person sees the present total and can send that.
   */
  reread?(form: HTMLFormElement, refused: unknown): Promise<unknown>;
  saved(answer: unknown, sent: Request): Saved;
}

export interface WrittenReason {
  label?: string;
  min?: number;
  max?: number;
  /** One line instead of three. */
  short?: boolean;
  /** The usual reason, which stands there at first. */
  proposed?: string;
  refusal: string;
}

export interface Consent {
  name: string;
  label: Phrase;
  /** Said when the box is empty; without it the person may choose. */
  refusal?: string | undefined;
}

export interface FormTexts extends Pick<HeldSubmission<ReviewedRequest>, 'offline' | 'unconfirmed' | 'unverified'> {
  /** On the button. */
  send: string;
  /** On the button while the outcome of a request is open. */
  retry: string;
  /** Stands there before anything was sent. */
  idle?: string;
  /** While the request is on its way. */
  saving?: string;
  /** Goes before the message of a failure. */
  failed?: string;
  /** Follows the message of a failure that leaves the outcome open. */
  held?: string;
  /** Follows the message of a refusal. */
  refused?: string;
}

/** What the dialog says at the end. Without a text it closes. */
export interface Saved {
  text?: Phrase;
  link?: { text: string; href: string };
  /** Shown for a moment above the page. */
  notice?: Phrase;
  /** Lets the page behind go on, once the dialog has closed in any way. */
  after?: (() => unknown) | undefined;
}

/** How the person finds a request among the changes made offline, and what is said once it waits there. */
export interface Waiting {
  /** The kind of the request and its details, joined by " · ". */
  label: string;
  notice: Phrase;
}

/** Where the dialog is shown, and by what it sends. A page's `dialog()` is one. */
export interface FormPlace extends OwnedWorkflow {
  open(markup: string, options?: ModalOptions): Modal;
}

/** What is held of a form's request. It outlives the dialog. */
export type HeldRecord<Request extends ReviewedRequest = ReviewedRequest> = ReviewRecord<
  ReviewIntent<Request & Entered>
>;

/** Part of every held request, so that a form that is opened later can show it. */
export interface Entered {
  /** What stood in the fields. */
  entered: readonly EnteredField[];
}

/** What the server answers to whoever saw another state of the record. */
const CHANGED: ReadonlySet<unknown> = new Set(['RECORD_CHANGED', 'STALE_DRAFT']);
const STAYS_TYPED = 'What you have entered is there again when you open this form.';

/** The record of a kind of form: whoever opens the kind again under the same sign-in finds the same one. */
export const heldRecord = <Request extends ReviewedRequest>(
  kind: string,
  identity: readonly unknown[] = signedIn(),
): HeldRecord<Request> => liveSaleReview(window, kind, identity);

/** An id for a request or a record that it makes. */
export const newRequestId = (): string => browserPlatform().random.uuid();

export function openHeldForm<Request extends ReviewedRequest>(
  place: FormPlace,
  record: HeldRecord<Request>,
  form: HeldForm<Request>,
  options?: ModalOptions,
): Modal {
  let after: Saved['after'];
  /** The server may advise something about what it has saved, such as that it stands in the books already. */
  let answered: unknown;
  /** The record has changed since the form was opened. What was typed is kept for the next form, which shows it as it is now. */
  let isOutdated = false;
  const newTotal = secondPress(browserPlatform());
  const modal = place.open(heldFormMarkup(form), {
    ...options,
    onClose() {
      // A lock or another screen takes the dialog out of the page first.
      if (sheet.isConnected && !isOutdated) void draft?.keep(undefined);
      options?.onClose?.();
      if (record.intent) send(window, 'zarlen:request-left');
      showServerWarnings(answered);
      void goOn(after);
    },
  });
  const { active } = place;
  const name = form.draft?.id ?? JSON.stringify(form.title);
  const refused = form.draft || !form.waits ? undefined : takeRefused(name);
  // What was sent and is still open comes first.
  const before = record.intent ? undefined : refused;
  const draft = form.draft ?? (before && { before, keep: async () => undefined });
  const sheet = part<HTMLFormElement>(modal.el, 'form');
  const view = heldFormView(modal, active, record, form);

  async function press(): Promise<void> {
    // What was wrong before may be right now.
    view.turnTo();
    const end = await sendEntered({ place, record, form, name, sheet, draft });
    const { result, entered, sent, waiting } = end;
    const { corrects } = draft?.before ?? {};
    // Whether the refused change is still listed. A corrected one that waits for the connection has taken its place.
    const isLeft = corrects !== waiting?.change.local_id;
    // Not waited for: while the form still looks as if nothing was sent, a second press would post a second one.
    if (corrects && isLeft && isElsewhere(result, sent)) void forgetChange(corrects);
    if (!active()) return tellElsewhere(end);
    await tellEnd(end);
    if (!active()) return;
    if (result.end === 'refused' && (!view.moment().isOver || isOutdated)) void draft?.keep(entered);
    view.showEnd(result.end !== 'nothing', end.problem);
  }

  /** Whoever left the form with its request on its way would believe that it is in the books, or enter it again. */
  function tellElsewhere({ result, entered, sent, waiting }: Press<Request>): void {
    // It has been opened again, and says so itself, or its person has gone.
    if (!record.intent?.outcome) return;
    record.intent = null;
    if (result.end === 'refused') {
      tellRefused(form.title, result.message);
      void draft?.keep(entered);
    } else if (result.end === 'approval') {
      toast(result.message);
    } else if (result.end === 'saved' && sent) {
      const { notice, text } = waiting?.saved ?? savedBy(form, result.answer, sent);
      toast(notice || text || 'Saved successfully.');
      // What is on the screen by now may have been read before.
      send(window, 'zarlen:request-recovered');
    }
  }

  /** What the form says once somebody knows what became of the press, and what follows when it is closed. */
  async function tellEnd({ result, sent, problem, waiting }: Press<Request>): Promise<void> {
    if (waiting) {
      conclude(waiting.saved);
      after = form.kept;
      closeOnceSent(waiting.change);
    } else if (result.end === 'saved' && sent) {
      answered = result.answer;
      conclude(savedBy(form, result.answer, sent));
    } else if (result.end === 'approval') view.finish([result.message]);
    else if (result.end === 'invalid') {
      view.turnTo({ sentences: [result.message], isFailure: true, isInvalid: true });
    } else if (result.end === 'refused' && CHANGED.has(result.code) && form.outdated) {
      after = form.outdated;
      isOutdated = draft !== undefined;
      view.finish(isOutdated ? [result.message, STAYS_TYPED] : [result.message], true);
    } else if (result.end === 'refused' && asksOfCount(part(sheet, '[data-review-fields]'), problem)) {
      view.turnTo({ sentences: [result.message], isFailure: true });
    } else if (result.end === 'refused') {
      if (isRecord(problem) && problem.status === 409 && form.reread) {
        // Nothing can be sent while the new total is being read.
        record.busy = true;
        view.draw();
        await form.reread(sheet, problem).catch((error) => toast(reasonOf(error), 'error'));
        record.busy = false;
        newTotal.asked();
      }
      const message = problem instanceof WrongField ? problem.message : result.message;
      const sentences = [form.texts.failed, message, form.texts.refused];
      view.turnTo({ sentences, isFailure: true, isOver: form.endsWithRefusal });
    }
  }

  function conclude(saved: Saved): void {
    after = saved.after;
    view.conclude(saved);
  }

  /** The list behind the dialog says what became of a change that waited on this device. */
  function closeOnceSent({ local_id }: OfflineCommand): void {
    const stop = listen(window, 'zarlen:offline-commands-replayed', async () => {
      const own = await listOfflineCommands();
      if (own.some((one) => one.local_id === local_id && one.state === 'queued')) return;
      stop();
      if (active()) modal.close();
    });
  }

  sheet.addEventListener('submit', (event) => {
    event.preventDefault();
    if (!view.moment().isOver && newTotal.answers()) void press();
  });
  sheet.addEventListener('input', () => {
    if (view.moment().isInvalid) view.turnTo();
    void draft?.keep(enteredIn(sheet));
    view.draw();
  });
  if (record.intent) enterAgain(sheet, record.intent.entered);
  else beginAgain(sheet, draft);
  form.ready?.(sheet);
  if (form.takesBack) void tellDay(place, part(sheet, '[data-reversal-day]'), form.takesBack);
  record.refresh = () => {
    view.draw();
    // It was sent before this dialog was opened.
    if (active() && record.intent?.outcome) void press();
  };
  view.draw();
  view.focusFirst();
  if (draft?.before) tellUnfinished(sheet, form.title);
  return modal;
}

/** What the form says of a posting. Whatever fails here, that is saved, and nothing may look as if it had to be sent again. */
function savedBy<Request extends ReviewedRequest>(form: HeldForm<Request>, answer: unknown, sent: Request): Saved {
  try {
    return form.saved(answer, sent);
  } catch (error) {
    toast(reasonOf(error), 'error');
    return { notice: 'Saved successfully.' };
  }
}

async function tellDay(place: FormPlace, line: HTMLElement, takenBack: TakenBack): Promise<void> {
  line.innerHTML = reversalDayMarkup(await readReversal(place, takenBack), takenBack.day);
}

/** Whether the books, a manager or Pending submissions have the entry by now. Elsewhere it would only be offered again. */
function isElsewhere({ end }: SubmissionResult, sent: ReviewedRequest | undefined): boolean {
  if (end === 'held') return sent !== undefined && recoverablePath(sent.path, { method: sent.method ?? 'POST' });
  return end === 'saved' || end === 'approval';
}

/** Drops the refused change made offline of which a corrected one was sent. */
async function forgetChange(id: string): Promise<void> {
  try {
    const change = (await listOfflineCommands()).find(({ local_id }) => local_id === id);
    if (change) await forgetOfflineCommand(change);
  } catch (error) {
    toast(reasonOf(error), 'error');
  }
}

async function goOn(after: Saved['after']): Promise<void> {
  try {
    await after?.();
  } catch (error) {
    toast(reasonOf(error), 'error');
  }
}
