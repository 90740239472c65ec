import { addStyle } from '../../core/add-style.ts';
import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import look from '../../styles/statement.css';
import { longDate } from './statement-header.ts';

/**
 * Lets date inputs read as the statement's header does: 25 Nov 2026. The input stays the control that it is; the words lie
 * over it until somebody types.
 */
export function enhanceDateFields(root: ParentNode): void {
  addStyle(look);
  for (const input of root.querySelectorAll<HTMLInputElement>('input[type="date"]:not([data-date-field])'))
    dress(input);
}

function dress(input: HTMLInputElement): void {
  input.dataset.dateField = '';
  const text = element('span', { class: 'date-field__text', 'aria-hidden': 'true' });
  const field = element('span', { class: 'date-field' });
  input.replaceWith(field);
  field.append(input, text);

  const paint = () => {
    field.classList.toggle('is-empty', input.value === '');
    if (input.value) text.textContent = longDate(input.value);
    else tell(text, 'Choose a date');
    text.toggleAttribute('data-no-i18n', input.value !== '');
  };
  for (const event of ['input', 'change']) input.addEventListener(event, paint);
  input.addEventListener('keydown', ({ key }) => {
    if (key !== 'Tab' && key !== 'Escape') field.classList.add('is-typing');
  });
  input.addEventListener('blur', () => {
    field.classList.remove('is-typing');
    paint();
  });
  input.addEventListener('click', () => openPicker(input));
  paint();
}

function openPicker(input: HTMLInputElement): void {
  try {
    input.showPicker?.();
  } catch {
    // The browser opens it where and when it likes.
  }
}
