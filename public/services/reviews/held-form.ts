import { isRecord } from '../../../packages/shared/record.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { element } from '../../core/element.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal, ModalOptions } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { showServerWarnings } from '../../core/server-warnings.ts';
import { toast } from '../../core/toast.ts';
import { refusalIn, showWrongField, WrongField } from '../../core/wrong-field.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { listen, send } from '../../shared/events.ts';
import { businessOwner, signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { confirmReviewedAction } from '../dialogs/owned-confirmation.ts';
import type { OwnedWorkflow } from '../frame/view-workflow.ts';
import {
  commandStorageMode,
  forgetOfflineCommand,
  keepOfflineCommand,
  listOfflineCommands,
  type OfflineCommand,
} from '../offline/offline-commands.ts';
import { NEVER_ARRIVED } from '../recovery/submission-recovery.ts';
import { type EnteredField, enterAgain, enteredIn } from './entered-fields.ts';
import {
  type HeldSubmission,
  type ReviewedRequest,
  type ReviewIntent,
  sendThrough,
  submitHeld,
} from './held-submission.ts';
import { beginAgain, type KeptForm, takeRefused, tellUnfinished } from './kept-form.ts';
import { liveSaleReview, type ReviewRecord } from './live-sale-review.ts';
import { reversalDay, type TakenBack } from './reversal-day.ts';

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
  /** What that was: the dialog then says on which day. */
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
  /** What the dialog shows has changed when the server refuses. Otherwise the fields can be corrected and sent anew. */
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
  /** What mostly is the reason. */
  proposed?: string;
  refusal: string;
}

export interface Consent {
  name: string;
  label: Phrase;
  /** Nobody who opens the dialog wants anything else. */
  isGiven?: boolean;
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
  /** Its kind and details, joined by " · ". */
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

/** The request remembers what stood in the fields. */
interface Entered {
  entered: readonly EnteredField[];
}

const MAX_REASON = 1_000;
const MAY_BE_SAVED = 'Reconnect before sending this again: it may be saved already.';
const WAITS =
  'Saved on this device. Not posted yet. It is sent to the server when the connection returns, and listed under Changes made offline until then.';
/** A browser without a PIN writes nothing down. */
const WAITS_IN_PAGE =
  'Not posted yet, and kept only by this page: leave it open. It is sent to the server when the connection returns, and listed under Changes made offline until then.';
const STAYS_TYPED = 'What you have entered is there again when you open this form.';
/** Of the dialog, between its title and its end. */
const PARTS = ':scope > :not(.dialog__head, .dialog__actions)';
const REFUSED_SINCE = '{form}: nothing was saved. {reason}';
/** Sending it again would end in the same way. */
const DISCARD_FIRST = 'The server doesn’t have this entry. Drop it under Pending submissions, then enter it again.';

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
  const modal = place.open(formMarkup(form), {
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
  const { texts } = form;
  const name = form.draft?.id ?? JSON.stringify(form.title);
  const refused = form.draft || !form.waits ? undefined : takeRefused(name);
  // What was sent and is still open comes first.
  const before = record.intent ? undefined : refused;
  const draft = form.draft ?? (before && { before, keep: async () => undefined });
  const sheet = part<HTMLFormElement>(modal.el, 'form');
  const fields = part<HTMLFieldSetElement>(sheet, '[data-review-fields]');
  const status = part(sheet, '[data-review-status]');
  const button = part<HTMLButtonElement>(sheet, '[data-review-submit]');
  const leave = part<HTMLButtonElement>(sheet, '[data-close]');
  /** Nothing more can be sent from here. */
  let isOver = false;
  /** What was typed waits for the form that shows the record as it is by now. */
  let isOutdated = false;
  const idle = { sentences: [texts.idle], isFailure: false };
  /** What is said there was wrong in the fields when they were read. */
  let isInvalid = false;
  let last: { sentences: readonly (Phrase | undefined)[]; isFailure: boolean } = idle;

  function draw(): void {
    if (!active()) return;
    const { busy, intent } = record;
    fields.disabled = busy || isOver || intent !== null;
    const isComputed = form.preview?.(sheet) ?? true;
    // What was sent can be sent again, whatever its figures are by now.
    button.disabled = busy || isOver || !(isComputed || intent);
    // While it is sent for the first time, there is nothing to retry.
    button.textContent = intent && (intent.uncertain || !busy) ? texts.retry : texts.send;
    // Whoever leaves now is told that the submission still needs a result.
    sheet.toggleAttribute('data-submission-retained', intent !== null);
    if (intent && busy) show([texts.saving], false);
    else if (intent?.failure === NEVER_ARRIVED) show([DISCARD_FIRST], true);
    else if (intent) show([intent.failure && texts.failed, intent.failure, texts.held], true);
    else show(last.sentences, last.isFailure);
  }

  function show(sentences: readonly (Phrase | undefined)[], isFailure: boolean): void {
    const said = sentences.filter((sentence): sentence is Phrase => Boolean(sentence));
    // A screen reader says it again whenever it is written.
    if (status.dataset.said === JSON.stringify(said)) return;
    status.dataset.said = JSON.stringify(said);
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    tell(status, ...said);
  }

  function finish(text: Phrase, isFailure = false): void {
    isOver = true;
    last = { sentences: [text], isFailure };
    button.hidden = true;
    leave.textContent = 'Close';
    // On a small screen the head of a long form is out of sight.
    leave.classList.remove('btn--ghost');
    button.after(leave);
  }

  /** Whatever fails from here on, the posting is saved, and nothing may look as if it had to be sent again. */
  function endOf(answer: unknown, sent: Request): Saved {
    try {
      return form.saved(answer, sent);
    } catch (error) {
      toast(reasonOf(error), 'error');
      return { notice: 'Saved successfully.' };
    }
  }

  function conclude({ text = '', link, notice, ...saved }: Saved): void {
    finish(text);
    // What was taken back must not look as if it were still to be done: of the question only its answer stays.
    if (form.danger) for (const one of sheet.querySelectorAll<HTMLElement>(PARTS)) one.hidden = true;
    after = saved.after;
    if (notice) toast(notice);
    if (!text) modal.close();
    if (link) {
      const open = element('a', { class: 'btn btn--ghost', href: link.href }, link.text);
      // An address that is open already leads nowhere: the page below shows it anew.
      open.addEventListener('click', () => location.hash === link.href && modal.close());
      button.after(open);
    }
    if (after) leave.textContent = 'Done';
  }

  /** The list behind the dialog says what became of it. */
  function endWith({ local_id }: OfflineCommand): void {
    const stop = listen(window, 'zarlen:offline-commands-replayed', async () => {
      const own = await listOfflineCommands();
      if (own.some((one) => one.local_id === local_id && one.state === 'queued')) return;
      stop();
      if (active()) modal.close();
    });
  }

  async function press(): Promise<void> {
    // Fields that are switched off have no value.
    const [typed, entered] = [new FormData(sheet), enteredIn(sheet)];
    const owner = businessOwner();
    let sent: Request | undefined;
    let problem: unknown;
    const { waits } = form;
    let waiting: Saved | undefined;
    let kept: OfflineCommand | undefined;
    // What was wrong before may be right now.
    [last, isInvalid] = [idle, false];
    const result = await submitHeld<Request & Entered>({
      ...form,
      ...texts,
      offline: texts.offline ?? (waits && MAY_BE_SAVED),
      review: record,
      active,
      async build() {
        try {
          return { ...(await form.request(typed, readReason(form, typed))), entered };
        } catch (error) {
          problem = error;
          throw error;
        }
      },
      async confirm(request) {
        const question = form.question?.(request);
        return !question || confirmReviewedAction(active, { danger: form.danger ?? false, ...question });
      },
      ...(waits && {
        async keep(intent) {
          await draft?.keep(undefined);
          const { path, method, body, key } = intent;
          const { label, notice } = waits(intent);
          const entry = { form: name, fields: intent.entered, lines: draft?.lines?.() ?? [] };
          kept = await keepOfflineCommand({ path, body, label, entry, ...(method && { method }), ...(key && { key }) });
          waiting = commandStorageMode() === 'memory' ? { text: WAITS_IN_PAGE } : { text: WAITS, notice };
        },
      }),
      async send(intent) {
        sent = intent;
        // From here on the request itself is kept.
        await draft?.keep(undefined);
        try {
          return await sendThrough(place, intent);
        } catch (error) {
          problem = refusalIn(sheet, error);
          throw error;
        }
      },
    });
    const { corrects } = draft?.before ?? {};
    if (corrects && (kept || result.end === 'saved' || result.end === 'approval')) await forgetChange(corrects);
    if (!active()) {
      // Whoever left it on its way would believe that it is in the books.
      if (result.end === 'refused' && owner.holds()) {
        toast([REFUSED_SINCE, { form: say(form.title), reason: say(result.message) }], 'error');
        void draft?.keep(entered);
      }
      return;
    }
    if (waiting) {
      conclude(waiting);
      if (kept) endWith(kept);
    } else if (result.end === 'saved' && sent) {
      answered = result.answer;
      conclude(endOf(result.answer, sent));
    } else if (result.end === 'approval') finish(result.message);
    else if (result.end === 'invalid') [last, isInvalid] = [{ sentences: [result.message], isFailure: true }, true];
    else if (result.end === 'refused' && result.code === 'RECORD_CHANGED' && form.outdated) {
      finish(result.message, true);
      after = form.outdated;
      isOutdated = draft !== undefined;
      if (isOutdated) last = { sentences: [result.message, STAYS_TYPED], isFailure: true };
    } else if (result.end === 'refused') {
      if (isRecord(problem) && problem.status === 409) {
        await form.reread?.(sheet, problem).catch((error) => toast(reasonOf(error), 'error'));
      }
      isOver = form.endsWithRefusal ?? false;
      const message = problem instanceof WrongField ? problem.message : result.message;
      last = { sentences: [texts.failed, message, texts.refused], isFailure: true };
    }
    if (!active()) return;
    if (result.end === 'refused' && (!isOver || isOutdated)) void draft?.keep(entered);
    draw();
    // Nothing of it is a draft any more, so closing the dialog asks nothing.
    if (isOver) globalThis.ZarlenDismissal?.markClean(modal.el);
    if (result.end !== 'nothing') status.scrollIntoView({ block: 'nearest' });
    if (problem) showWrongField(sheet, problem);
    // A button that was switched off meanwhile has lost the focus.
    if (document.activeElement === document.body) (button.disabled ? leave : button).focus({ preventScroll: true });
  }

  sheet.addEventListener('submit', (event) => {
    event.preventDefault();
    if (!isOver) void press();
  });
  sheet.addEventListener('input', () => {
    if (isInvalid) [last, isInvalid] = [idle, false];
    void draft?.keep(enteredIn(sheet));
    draw();
  });
  if (record.intent) enterAgain(sheet, record.intent.entered);
  else beginAgain(sheet, draft);
  form.ready?.(sheet);
  if (form.takesBack) void tellDay(place, part(sheet, '[data-reversal-day]'), form.takesBack);
  record.refresh = draw;
  draw();
  const first =
    fields.querySelector<HTMLElement>('[autofocus]') ??
    fields.querySelector<HTMLElement>(':is(input, select, textarea):enabled:not([readonly])');
  (fields.disabled || !first ? leave : first).focus();
  if (draft?.before) tellUnfinished(sheet, form.title);
  return modal;
}

async function tellDay(place: FormPlace, line: HTMLElement, takenBack: TakenBack): Promise<void> {
  const day = await reversalDay(place, takenBack);
  line.innerHTML = html`<span>Reversal date:</span> ${dateMarkup(day)}`;
}

async function forgetChange(id: string): Promise<void> {
  const change = (await listOfflineCommands()).find(({ local_id }) => local_id === id);
  if (change) await forgetOfflineCommand(change);
}

async function goOn(after: Saved['after']): Promise<void> {
  try {
    await after?.();
  } catch (error) {
    toast(reasonOf(error), 'error');
  }
}

const formMarkup = ({
  title,
  terms = '',
  reason,
  consents = [],
  fields = '',
  note = '',
  danger = false,
  takesBack,
}: Pick<HeldForm, 'title' | 'terms' | 'reason' | 'consents' | 'fields' | 'note' | 'danger' | 'takesBack'>) =>
  html`<form class="dialog">
    <div class="dialog__head">
      <h2>${typeof title === 'string' ? title : inMarkup(title)}</h2>
      <button type="button" class="btn btn--ghost" data-close>Cancel</button>
    </div>
    ${safeHtml(terms)}
    ${safeHtml(takesBack && html`<p data-reversal-day></p>`)}
    <fieldset class="dialog" data-review-fields>
      ${safeHtml(reason && reasonField(reason))}
      ${safeHtml(consents.map(consentField).join(''))}
      ${safeHtml(fields)}
    </fieldset>
    ${safeHtml(note)}
    <div class="dialog__actions">
      <p role="status" aria-live="polite" data-review-status></p>
      <button class="btn ${danger ? 'btn--danger' : 'btn--primary'}" data-review-submit></button>
    </div>
  </form>`;

function reasonField({ label = 'Written reason', max = MAX_REASON, short = false, proposed }: WrittenReason): string {
  const field = short
    ? html`<input name="reason" required maxlength="${max}" autocomplete="off" data-no-voice value="${proposed ?? ''}">`
    : html`<textarea name="reason" rows="3" required maxlength="${max}" data-no-voice>${proposed ?? ''}</textarea>`;
  return html`<label class="f"><span>${label}</span>${safeHtml(field)}</label>`;
}

const consentField = ({ name, label, isGiven }: Consent) =>
  html`<label class="check"><input type="checkbox" name="${name}"${safeHtml(isGiven ? ' checked' : '')}>${inMarkup(label)}</label>`;

/** The written reason, once everything that the form insists on is given. */
function readReason({ reason, consents = [] }: Pick<HeldForm, 'reason' | 'consents'>, fields: FormData): string {
  const text = String(fields.get('reason') ?? '').trim();
  const { min = 1, max = MAX_REASON, refusal } = reason ?? { min: 0, refusal: '' };
  if (text.length < min || text.length > max) throw new Error(refusal);
  for (const consent of consents) if (consent.refusal && !fields.has(consent.name)) throw new Error(consent.refusal);
  return text;
}
