import { element } from '../../core/element.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import { type FindChoices, LONG_LIST, offerChoices, type SearchedChoice } from '../dialogs/narrow-choices.ts';
import type { VatView } from './vat-view.ts';

/**
 * Gives a choice its records, after those of its own that stand for none. What is too long to look through gets a field that
 * searches it. With `find`, the search goes on among those that were not listed.
 */
export function offerRecords(
  select: HTMLSelectElement,
  label: string,
  choices: readonly SearchedChoice[],
  find?: FindChoices,
): void {
  if (choices.length > LONG_LIST && !select.previousElementSibling?.matches('[data-narrows]')) {
    select.before(
      element('input', {
        type: 'search',
        'data-narrows': select.id,
        autocomplete: 'off',
        placeholder: 'Search…',
        'aria-label': `Search: ${label}`,
      }),
    );
  }
  offerChoices(select, choices, find);
}

/** The newest posted journals, or the newest of those that hold these words. */
export async function readJournals(view: VatView, typed = ''): Promise<readonly Fields[]> {
  const answer = await view.get(`/journal?limit=100${typed && `&q=${encodeURIComponent(typed)}`}`);
  if (!isList(answer)) throw new Error('The posted journal list cannot be verified.');
  return answer.map(fieldsOf);
}
