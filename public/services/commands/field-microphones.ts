import { addStyle } from '../../core/add-style.ts';
import { element } from '../../core/element.ts';
import { moveInto } from '../../core/move-into.ts';
import { say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import type { TypedField, VoiceInput } from '../../shared/voice-services.ts';
import look from '../../styles/voice-input.css';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';
import { icons } from '../shell-assets/icons.ts';

const TYPED = ':is(input:is(:not([type]), [type="text"], [type="number"], [type="date"]), textarea)';
const OPEN_PAGE = '#zarlenRoot .page.on';
const FIELDS = [
  `:is(#formSheet .fld, ${OPEN_PAGE} .fld, #overlay-root :is(.f, .fld)) ${TYPED}`,
  `${OPEN_PAGE} .search input`,
  '#zarlenRoot .toolbar input[type="search"]',
].join();

/** How many added elements are searched one by one. More are searched from the element that holds them. */
const MOST_SINGLE_ADDITIONS = 16;

/** Puts a microphone into every field that people type into, also into those that are drawn later. */
export function offerFieldMicrophones({ page, timers }: Platform, open: VoiceInput['open']): void {
  addStyle(look);
  attach([document.body]);
  const watcher = new MutationObserver((changes) => attach(new Set(changes.flatMap(changedParts))));
  watcher.observe(document.body, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['class', 'disabled', 'readonly'],
  });
  // Markup may have been copied with its microphones, so they are no more than buttons.
  document.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest('.voice-field-button') : null;
    const field = button && fieldOf(button);
    if (field) open(field, nameOf(field));
  });
  onLanguageChange(page, () => {
    // The labels change first.
    timers.nextFrame(() => {
      for (const button of document.querySelectorAll('.voice-field-button')) {
        const field = fieldOf(button);
        if (field) tellField(button, field);
      }
    });
  });
}

const fieldOf = (button: Element) => button.parentElement?.querySelector<TypedField>('[data-voice-attached]');

function tellField(button: Element, field: TypedField): void {
  const label = nameOf(field);
  const spoken = label.replace(/\s*\*\s*$/, '').toLowerCase();
  button.setAttribute('aria-label', say(['Voice input: {label}', { label }]));
  button.setAttribute('title', say(['Speak {label}', { label: spoken }]));
}

function changedParts({ type, target, addedNodes }: MutationRecord): readonly Node[] {
  if (type === 'attributes')
    return target instanceof Element && target.matches(`${OPEN_PAGE}, ${TYPED}`) ? [target] : [];
  return addedNodes.length > MOST_SINGLE_ADDITIONS ? [target] : [...addedNodes];
}

function attach(roots: Iterable<Node>): void {
  for (const root of roots) {
    if (!(root instanceof Element) || !root.isConnected) continue;
    const fields = [...root.querySelectorAll<TypedField>(FIELDS)];
    if (root.matches(FIELDS)) fields.push(root as TypedField);
    for (const field of fields) {
      const isOffered = !field.dataset.voiceAttached && !field.readOnly && !field.disabled;
      if (isOffered && !field.closest('[data-no-voice]')) addMicrophone(field);
    }
  }
}

function addMicrophone(field: TypedField): void {
  field.dataset.voiceAttached = '1';
  // Whoever goes through a form by its keys types: the way from field to field stays as short as it was.
  const button = element('button', { type: 'button', class: 'voice-field-button', tabindex: '-1', 'data-no-i18n': '' });
  tellField(button, field);
  button.innerHTML = icons.mic;
  keepName(field);
  const isLong = field instanceof HTMLTextAreaElement;
  const wrap = element('span', { class: isLong ? 'voice-wrap voice-wrap-area' : 'voice-wrap' });
  field.before(wrap);
  moveInto(wrap, field);
  wrap.append(button);
}

let names = 0;

/** A label around the field would take the name of the button into that of the field. */
function keepName(field: TypedField): void {
  const label = field.closest('label');
  if (!label || field.hasAttribute('aria-label') || field.hasAttribute('aria-labelledby')) return;
  const words = [...label.children].filter((part) => !part.contains(field) && part.textContent.trim());
  for (const part of words) part.id ||= `field-name-${++names}`;
  if (words.length > 0) field.setAttribute('aria-labelledby', words.map(({ id }) => id).join(' '));
}

/** What the person reads beside the field. */
function nameOf(field: TypedField): string {
  if (field.type === 'search' || field.closest('.search')) return say('Search');
  const holder = field.closest('.fld, .f, .search, .toolbar');
  const label = holder?.matches('label') ? holder : holder?.querySelector('label');
  const words = [label && wordsOf(label), holder?.querySelector('span')?.textContent, holder?.firstChild?.textContent];
  return words.map((text) => text?.trim()).find(Boolean) ?? say('field');
}

/** The text of a label without that of the choices in it. */
function wordsOf(label: Element): string {
  const parts = [...label.childNodes].filter(
    (part) => !(part instanceof Element && part.matches(`${TYPED}, .voice-wrap, small`)),
  );
  return parts.map((part) => part.textContent).join(' ');
}
