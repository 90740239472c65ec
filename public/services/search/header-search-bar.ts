import { setHidden } from '../../core/attributes.ts';
import { element } from '../../core/element.ts';
import { MAX_QUERY } from './header-search-records.ts';

interface SearchBar {
  /** Empties the field. The caller places it, and hears its press. */
  readonly clear: HTMLButtonElement;
  /** Makes room for the text: the clear button only beside one, and no microphone while somebody types. */
  showText(isTyping: boolean): void;
}

/** Makes a plain field one that searches, with its results in the list of that id. */
export function dressSearchBar(bar: HTMLElement, field: HTMLInputElement, listId: string): SearchBar {
  const clear = element(
    'button',
    { type: 'button', class: 'zarlen-search-clear', 'aria-label': 'Clear search', hidden: '' },
    '×',
  );
  field.type = 'search';
  field.maxLength = MAX_QUERY;
  field.autocomplete = 'off';
  field.dir = 'auto';
  const attributes = {
    role: 'combobox',
    'aria-autocomplete': 'list',
    'aria-label': 'Search records',
    'aria-controls': listId,
    'aria-expanded': 'false',
  };
  for (const [name, value] of Object.entries(attributes)) field.setAttribute(name, value);
  bar.dataset.noVoice = '';

  function showText(isTyping: boolean): void {
    const hasText = field.value !== '';
    setHidden(clear, !hasText);
    bar.classList.toggle('has-query', hasText);
    bar.classList.toggle('is-typing', isTyping && hasText);
  }
  showText(false);
  return { clear, showText };
}
