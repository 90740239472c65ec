/*
 * Draws the form of a review and ties it to the record of its request. The record says whether a
 * request is busy or held, and the dialog keeps just two things of its own: whether it is over and
 * what was last said. Each press submits the fields, turns the result into those two and draws
 * again; the record can also trigger a drawing through its refresh hook. The reading of the
 * written reason and the consents stands apart, for whoever builds the request.
 */
import { element } from '../../core/element.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { toast } from '../../core/toast.ts';
import type { ReviewRecord } from '../live-sale-review.ts';
import type { ReviewedRequest, ReviewIntent, SubmissionResult } from './held-submission.ts';
import type { Consent, ReviewForm, Saved, WrittenReason } from './reviewed-submission.ts';

/**
 * Serves both as the maxlength of the field and as the limit in readReason, unless the form sets
 * its own.
 */
const MAX_REASON = 1_000;

export interface ShownReview {
  form: ReviewForm;
  modal: Modal;
  record: ReviewRecord<ReviewIntent>;
  submit(fields: FormData): Promise<SubmissionResult>;
  active(): boolean;
  parentActive(): boolean;
}

/** Keeps the controls and the status line in step with what became of the request. */
export function bindReview({ form, modal, record, submit, active, parentActive }: ShownReview): void {
  const { texts } = form;
  // A missing element fails at once when the dialog is bound, and not later in the middle of a
  // submission.
  const part = <Found extends Element>(selector: string) => {
    const found = modal.el.querySelector<Found>(selector);
    if (!found) throw new Error(`The dialog has no ${selector}`);
    return found;
  };
  const sheet = part<HTMLFormElement>('form');
  const fields = part<HTMLFieldSetElement>('[data-review-fields]');
  const status = part<HTMLElement>('[data-review-status]');
  const button = part<HTMLButtonElement>('[data-review-submit]');
  const leave = part<HTMLButtonElement>('[data-close]');
  /** Nothing more can be sent from here. */
  let isOver = false;
  // What the status line says while no request is held. A held request has its own words, which go
  // before these.
  let last: { sentences: readonly (string | undefined)[]; isFailure: boolean } = { sentences: [], isFailure: false };

  function draw(): void {
    if (!active()) return;
    const { busy, intent } = record;
    // A held request locks the fields even when it isn't busy, while the button stays usable. So a
    // retry can't look as if it sent edited values.
    fields.disabled = busy || isOver || intent !== null;
    button.disabled = busy || isOver;
    button.textContent = intent ? texts.retry : texts.review;
    // Whoever leaves now is told that the submission still needs a result.
    sheet.toggleAttribute('data-submission-retained', intent !== null);
    if (intent && busy) say([texts.saving], false);
    else if (intent) say([intent.failure, texts.held], true);
    else say(last.sentences, last.isFailure);
  }

  function say(sentences: readonly (string | undefined)[], isFailure: boolean): void {
    const text = sentences.filter(Boolean).join(' ');
    // The spans below give the same text as this joined one, so an unchanged message isn't written
    // again, which could make a screen reader repeat it. For ["A.", undefined, "B."] both give "A.
    // B."; slice(1) drops the leading space.
    if (status.textContent === text) return;
    status.setAttribute('role', isFailure ? 'alert' : 'status');
    // Each sentence is translated by itself.
    const spans = sentences.flatMap((sentence) => (sentence ? [' ', element('span', {}, sentence)] : []));
    status.replaceChildren(...spans.slice(1));
  }

  function finish(text: string): void {
    isOver = true;
    last = { sentences: [text], isFailure: false };
    button.hidden = true;
    leave.textContent = 'Close';
  }

  // Runs the follow-up only while the page behind is still the one that opened the review.
  async function goOn(then: Saved['then']): Promise<void> {
    if (!then || !parentActive()) return;
    try {
      await then();
    } catch (error) {
      // The posting is saved; only the page behind could not be drawn.
      toast(error instanceof Error ? error.message : String(error), 'error');
    }
  }

  // Without a text the dialog closes at once and the follow-up runs. With one it stays open to be
  // read, and the follow-up waits for the button that now says Done.
  async function conclude({ text = '', link, notice, then }: Saved): Promise<void> {
    finish(text);
    if (notice) toast(notice);
    if (!text) {
      modal.close();
      return goOn(then);
    }
    if (link) button.after(element('a', { class: 'btn btn--ghost', href: link.href }, link.text));
    if (!then) return;
    leave.textContent = 'Done';
    leave.addEventListener('click', () => {
      modal.close();
      void goOn(then);
    });
  }

  async function press(): Promise<void> {
    // Fields that are switched off have no value.
    const result = await submit(new FormData(sheet));
    // Asked again further down, because concluding a saved request may have closed the dialog.
    if (!active()) return;
    if (result.end === 'saved') await conclude(form.saved(result.answer));
    else if (result.end === 'approval') finish(result.message);
    else if (result.end === 'invalid') last = { sentences: [result.message], isFailure: true };
    else if (result.end === 'refused') {
      // A refusal ends the form unless it is one that stays open, where the values can be changed
      // and sent again.
      isOver = !form.staysOpen;
      last = { sentences: [result.message, texts.refused], isFailure: true };
    }
    if (!active()) return;
    draw();
    // Nothing of it is a draft any more, so closing the dialog asks nothing.
    if (isOver) globalThis.ZarlenDismissal?.markClean(modal.el);
    // On a small screen it may stand behind the buttons.
    if (result.end !== 'nothing') status.scrollIntoView({ block: 'center' });
    // A button that was switched off meanwhile has lost the focus.
    if (document.activeElement === document.body) (button.disabled ? leave : button).focus({ preventScroll: true });
  }

  sheet.addEventListener('submit', (event) => {
    // Otherwise the browser would send the form itself and load another page.
    event.preventDefault();
    if (!isOver) void press();
  });
  // The held values go in before ready runs, so it finds the fields as they were sent. The refresh
  // hook is set before the first drawing.
  if (record.intent) fill(sheet, record.intent.body);
  form.ready?.(sheet);
  record.refresh = draw;
  draw();
  const first = fields.querySelector<HTMLElement>('input, select, textarea');
  // With locked fields, or none at all, the focus goes to the button for leaving.
  (fields.disabled || !first ? leave : first).focus();
}

export const reviewMarkup = ({
  title,
  terms,
  reason,
  consents = [],
  fields = '',
  note = '',
  danger = false,
}: ReviewForm) =>
  html`<form class="dialog">
    <div class="dialog__head">
      <h2>${title}</h2>
      <button type="button" class="btn btn--ghost" data-close>Cancel</button>
    </div>
    ${safeHtml(terms)}
    <fieldset class="dialog" data-review-fields>
      ${safeHtml(reason && reasonField(reason))}
      ${safeHtml(consents.map(consentField).join(''))}
      ${safeHtml(fields)}
    </fieldset>
    ${safeHtml(note)}
    <p role="status" aria-live="polite" data-review-status></p>
    <div class="dialog__actions">
      <button class="btn ${danger ? 'btn--danger' : 'btn--primary'}" data-review-submit></button>
    </div>
  </form>`;

function reasonField({ label = 'Written reason', max = MAX_REASON, short = false }: WrittenReason): string {
  const field = short
    ? html`<input name="reason" required maxlength="${max}" autocomplete="off" data-no-voice>`
    : html`<textarea name="reason" rows="3" required maxlength="${max}" data-no-voice></textarea>`;
  return html`<label class="f"><span>${label}</span>${safeHtml(field)}</label>`;
}

const consentField = ({ name, label }: Consent) =>
  html`<label class="check"><input type="checkbox" name="${name}"><span>${label}</span></label>`;

/** The written reason, once everything that the form insists on is given. */
export function readReason({ reason, consents = [] }: ReviewForm, fields: FormData): string {
  const text = String(fields.get('reason') ?? '').trim();
  // A form without a reason gets a minimum of 0, so its empty text passes. With a reason the
  // minimum is 1 unless set: with a minimum of 5, "  ok " is trimmed to 2 characters and refused.
  const { min = 1, max = MAX_REASON, refusal } = reason ?? { min: 0, refusal: '' };
  if (text.length < min || text.length > max) throw new Error(refusal);
  // An unticked checkbox is absent from the form data. A consent without a refusal text is
  // optional and isn't insisted on.
  for (const consent of consents) if (consent.refusal && !fields.has(consent.name)) throw new Error(consent.refusal);
  return text;
}

/** Shows the values of a held request in the fields of the same names. */
function fill(form: HTMLFormElement, body: ReviewedRequest['body']): void {
  for (const field of form.elements) {
    const isField =
      field instanceof HTMLInputElement || field instanceof HTMLSelectElement || field instanceof HTMLTextAreaElement;
    const value = isField ? body[field.name] : undefined;
    // Buttons and the fieldset are also among the elements and are passed over. So are null
    // values, whose typeof is 'object', and a field that the body doesn't name keeps what it has.
    if (!isField || value === undefined || typeof value === 'object') continue;
    if (field instanceof HTMLInputElement && field.type === 'checkbox') field.checked = value === true;
    else field.value = String(value);
  }
}
