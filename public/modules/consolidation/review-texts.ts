/*
 * Holds the wording shared by the forms that save a group or a working paper, and the field for a
 * written reason together with the check of what was typed in it.
 */
import type { Naming } from '../../../packages/shared/text-lengths.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import type { FormTexts } from '../../services/reviews/held-form.ts';
import { SHORTEST_BASIS } from '../../shared/written-reasons.ts';

/** What the forms say that keep something of a group. */
export const SAVING: FormTexts = {
  send: 'Review action',
  retry: 'Retry same action',
  offline: 'This needs a connection: it changes the books or stock.',
  unconfirmed: 'Consolidation save is unconfirmed. Keep the original submission and reconcile it.',
};

/** A field in which somebody gives a reason that others can follow. */
export const writtenField = (name: string, label: string): string =>
  html`<label class="f">${inMarkup(label)}<textarea name="${name}" rows="2" required minlength="${SHORTEST_BASIS}" maxlength="2000" dir="auto"></textarea></label>`;

export function written(typed: FormData, name: string): string {
  // Trimmed before it is measured, which the minlength of the field does not do: fifteen letters
  // and ten spaces satisfy the browser but are refused here. A missing field counts as empty text.
  const text = String(typed.get(name) ?? '').trim();
  // The satisfies clause checks the sentence against the type of the limit when compiling and does
  // nothing at run time.
  if (text.length < SHORTEST_BASIS)
    throw new WrongField(name, 'Write at least 20 characters.' satisfies Naming<typeof SHORTEST_BASIS>);
  return text;
}
