import { element } from '../../core/element.ts';
import { fmt } from '../../core/fmt.ts';
import { monthIn } from '../../core/messages.ts';
import { moveInto } from '../../core/move-into.ts';
import { part } from '../../core/part.ts';
import { say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { serveMonthFields } from './month-fields.ts';

const DAYS = 'input:is([type="date"], [type="datetime-local"], [type="month"])';
const FILES = 'input[type="file"]:not([hidden])';
const FIELDS = `${DAYS}, ${FILES}`;
const written = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');

/**
 * Every field for a day reads as all other dates do, 5 Jan 2026: browsers write 01/05/2026 or 05/01/2026, as they please. The
 * input stays the control that it is; the words lie over it until somebody types. So they do over "Choose File", which browsers
 * say in their own language, too.
 */
export function installDateFields({ page, timers }: Platform): void {
  dressIn(document.body);
  serveMonthFields();
  new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      if (type === 'attributes') paint(target);
      else for (const node of addedNodes) if (node instanceof Element) dressIn(node);
    }
  }).observe(document.body, { subtree: true, childList: true, attributeFilter: ['value'] });

  for (const event of ['input', 'change', 'focusout']) document.addEventListener(event, ({ target }) => paint(target));
  document.addEventListener('keydown', ({ target, key }) => {
    if (key !== 'Shift' && key !== 'Escape') fieldOf(target)?.classList.add('is-typing');
  });
  // A mouse goes to the day, the month or the year, and digits to where it went: an open calendar would swallow them.
  document.addEventListener('pointerdown', ({ target, pointerType, clientX }) => {
    const field = fieldOf(target);
    if (field) field.classList.toggle('is-typing', pointerType !== 'touch' && clientX < signOf(target as Element));
  });
  document.addEventListener('click', ({ target, pointerType }) => {
    if (pointerType === 'touch' && fieldOf(target)) openPicker(target as HTMLInputElement);
  });
  const paintAll = () => document.querySelectorAll(FIELDS).forEach(paint);
  document.addEventListener('reset', () => timers.nextFrame(paintAll));
  listen(page, 'zarlen:language-change', paintAll);
}

/** Lets a day of a form go with an earlier one, such as its end with its beginning, until somebody has chosen another. */
export function followDay(form: HTMLFormElement, [first, next]: readonly [first: string, next: string]): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  const [from, to] = [field(first), field(next)];
  let day = from.value;
  from.addEventListener('input', () => {
    if (!from.value) return;
    if (to.value === day) to.value = from.value;
    day = from.value;
  });
}

const fieldOf = (target: EventTarget | null) =>
  target instanceof HTMLInputElement && target.matches(DAYS) ? target.closest<HTMLElement>('.date-field') : null;

function dressIn(root: Element): void {
  if (root.matches(FIELDS)) dress(root as HTMLInputElement);
  else root.querySelectorAll<HTMLInputElement>(FIELDS).forEach(dress);
}

function dress(input: HTMLInputElement): void {
  // Where a browser has no field for months, it is one for text.
  if (!input.isConnected || input.type === 'text') return;
  if (!input.closest('.date-field')) {
    const field = element('span', { class: input.type === 'file' ? 'date-field is-file' : 'date-field' });
    input.before(field);
    moveInto(field, input);
  }
  // Scripts write into it without a word to anybody.
  if (written && !Object.hasOwn(input, 'value')) {
    Object.defineProperty(input, 'value', {
      configurable: true,
      get: () => written.get?.call(input),
      set(value) {
        written.set?.call(input, value);
        paint(input);
      },
    });
  }
  paint(input);
}

function paint(target: EventTarget | null): void {
  const field =
    target instanceof HTMLInputElement && target.matches(FIELDS) && target.closest<HTMLElement>('.date-field');
  if (!field) return;
  const { value, validity } = target;
  const shown = inWords(target);
  if (field.dataset.inWords !== shown) field.dataset.inWords = shown;
  field.classList.toggle('is-empty', value === '');
  // Half a day, or the 31st of February, is left as it was typed: whoever reads it sees what lacks.
  if (target !== document.activeElement) field.classList.toggle('is-typing', validity.badInput);
}

function inWords({ type, value, files }: HTMLInputElement): string {
  if (type === 'file') return [...(files ?? [])].map(({ name }) => name).join(', ') || say('Choose a file');
  if (!value) return say('Choose…');
  return type === 'month' ? monthIn(globalThis.ZarlenI18n?.language() ?? 'en', value) : fmt.moment(value);
}

/** Where the browser's sign for its calendar begins. */
const signOf = (input: Element) =>
  input.getBoundingClientRect().right - Number.parseFloat(getComputedStyle(input).paddingRight) - 24;

function openPicker(input: HTMLInputElement): void {
  try {
    input.showPicker?.();
  } catch {
    // The browser opens it where and when it likes.
  }
}
