import { isRecord } from '../../packages/shared/record.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { setHidden } from './attributes.ts';
import { personsPlace } from './persons-place.ts';
import { refusalText } from './refusal-text.ts';

/** Refuses what was typed into one field, and leads back to it. */
export class WrongField extends Error {
  constructor(
    readonly field: string,
    sentence: string,
  ) {
    super(sentence);
  }
}

/** Reads what was typed into a field. What the reader refuses leads back there. */
export function checked<Value>(field: string, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw new WrongField(field, reasonOf(error));
  }
}

/**
 * Why a form was refused. Where the server speaks of one of its fields, it is called as the form calls it, and the error leads
 * back there.
 */
export function refusalIn(form: HTMLFormElement, error: unknown): unknown {
  const { body } = isRecord(error) ? error : {};
  const { field, phrase } = isRecord(body) ? body : {};
  const [message, values] = Array.isArray(phrase) ? phrase : [];
  const label = typeof field === 'string' && isRecord(values) && 'field' in values && labelIn(form, field);
  if (!label) return error;
  const sentence = refusalText({ error: reasonOf(error), phrase: [message, { ...values, field: label }] });
  return new WrongField(String(field), sentence ?? reasonOf(error));
}

function labelIn(form: HTMLFormElement, name: string): string | undefined {
  // Of a line, such as "lines.1.quantity", the fields have no names of their own.
  const own = name.includes('.') && CSS.escape(name.slice(name.lastIndexOf('.') + 1));
  const control = form.elements.namedItem(name) ?? (own ? form.querySelector(`[data-field="${own}"]`) : null);
  const labels = control instanceof Element && 'labels' in control ? (control as HTMLInputElement).labels : null;
  const texts = [...(labels?.[0]?.childNodes ?? [])].map((node) => (node === control ? '' : (node.textContent ?? '')));
  return texts
    .find((text) => text.trim())
    ?.replace(/\s*\*\s*$/, '')
    .trim();
}

/** Leads from the `place` to the field that an error speaks of, or else to one that is marked as wrong. */
export function showWrongField(form: HTMLFormElement, error: unknown, place = personsPlace()): void {
  const named = error instanceof WrongField && form.elements.namedItem(error.field);
  const wrong = named || form.querySelector('[aria-invalid="true"]');
  if (!(wrong instanceof HTMLElement)) return;
  // Some boxes, such as "This is somebody else", stay hidden until the form is refused for want of their tick.
  setHidden(wrong.closest('label'), false);
  place.leadTo(wrong);
}
