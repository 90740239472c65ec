import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { firstChoices, LONG_LIST, narrowingField, type SearchedChoice } from '../dialogs/narrow-choices.ts';

/**
 * Markup of the choice for whom, or for what, something really was that is taken back. The money did move, so it is entered for them
 * at once. Empty where there is nobody else.
 */
export function forAnother(
  name: string,
  others: readonly SearchedChoice[],
  [question, hint]: readonly [string, string] = [
    'Was it for somebody else?',
    'The payment is then entered for them at once, in the same cash or bank account.',
  ],
): string {
  if (others.length === 0) return '';
  const options = firstChoices(others).map(
    ([id, text]) => html`<option value="${id}" dir="auto" data-no-i18n>${text}</option>`,
  );
  const search = others.length > LONG_LIST ? narrowingField(name, say('Search…'), others) : '';
  return html`<div class="f"><label for="${name}">${inMarkup(question)}</label>${safeHtml(search)}
    <select id="${name}" name="${name}" data-records><option value="">${inMarkup('No, only reverse it')}</option>${safeHtml(options.join(''))}</select></div>
    <p class="hint">${inMarkup(hint)}</p>`;
}

/** What the request says of that choice. */
export const chosenIn = (fields: FormData, name: string): Readonly<Record<string, string>> => {
  const chosen = fields.get(name);
  return chosen ? { [name]: String(chosen) } : {};
};
