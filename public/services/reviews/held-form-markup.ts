/*
 * Builds the dialog of a held form as a string and later checks what was entered in it. Reason,
 * consents and further fields share one fieldset, so `heldFormView` can freeze them together; it
 * also fills the button and status line, which start empty. `readReason` must run before that
 * freeze, because `FormData` leaves out disabled controls.
 */
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Consent, HeldForm, WrittenReason } from './held-form.ts';

/**
 * Serves as both the `maxlength` of the field and the limit in `readReason`, so the two agree.
 */
const MAX_REASON = 1_000;

/** A held form, before its own controls and its status are bound. */
export const heldFormMarkup = ({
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
    <fieldset class="dialog" data-review-fields>${safeHtml(reason && reasonField(reason))}${safeHtml(consents.map(consentField).join(''))}${safeHtml(fields)}</fieldset>
    ${safeHtml(note)}
    <div class="dialog__actions">
      <p role="status" aria-live="polite" data-review-status></p>
      <button class="btn ${danger ? 'btn--danger' : 'btn--primary'}" data-review-submit></button>
    </div>
  </form>`;

/**
 * `min` isn't in the markup: only `readReason` enforces it.
 */
function reasonField({ label = 'Written reason', max = MAX_REASON, short = false, proposed }: WrittenReason): string {
  const field = short
    ? html`<input name="reason" required maxlength="${max}" autocomplete="off" data-no-voice value="${proposed ?? ''}">`
    : html`<textarea name="reason" rows="3" required maxlength="${max}" data-no-voice>${proposed ?? ''}</textarea>`;
  return html`<label class="f"><span>${label}</span>${safeHtml(field)}</label>`;
}

const consentField = ({ name, label }: Consent) =>
  html`<label class="check"><input type="checkbox" name="${name}">${inMarkup(label)}</label>`;

/** The written reason, once everything that the form insists on is given. */
export function readReason({ reason, consents = [] }: Pick<HeldForm, 'reason' | 'consents'>, fields: FormData): string {
  const text = String(fields.get('reason') ?? '').trim();
  // Without a reason the minimum is 0, so the missing field, read as '', passes. With one it is 1
  // by default: three spaces satisfy `required`, but trim to length 0 and are refused.
  const { min = 1, max = MAX_REASON, refusal } = reason ?? { min: 0, refusal: '' };
  if (text.length < min || text.length > max) throw new Error(refusal);
  // An unticked box is absent from `FormData`. The first missing consent with a refusal stops the
  // reading.
  for (const consent of consents) if (consent.refusal && !fields.has(consent.name)) throw new Error(consent.refusal);
  return text;
}
