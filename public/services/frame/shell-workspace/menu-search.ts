import { setAttribute, setHidden } from '../../../core/attributes.ts';
import { meantBy, PAGE_WORDS } from '../../../shared/page-words.ts';
import { type PageId, pageOf } from '../../../shared/pages.ts';
import type { WorkspaceNeeds } from '../../../shared/workspace.ts';
import { isShown, isWithheld, type MenuEntries } from './entries.ts';
import { isRare, type OpenableGroup } from './open-groups.ts';
import { rephrase } from './words.ts';

/** Decides which entries are on the screen: what the person may open, narrowed by the simple view or by a search. */
export interface MenuSearch {
  /** Call it after whatever changes an entry. */
  filter(): void;
  clear(): void;
  /** What a search for this would show, whatever the menu shows now. */
  find(text: string): readonly HTMLButtonElement[];
}

export function createMenuSearch(
  side: HTMLElement,
  entries: MenuEntries,
  groups: readonly OpenableGroup[],
  { context }: WorkspaceNeeds,
): MenuSearch {
  const field = searchField(side);
  const find = (selector: string) => side.querySelector<HTMLElement>(selector);
  const suggestions = [...side.querySelectorAll<HTMLElement>('[data-suggest]')];
  const tiles = [...side.querySelectorAll<HTMLButtonElement>('[data-pin]')];
  /** Which groups were open when the search began; null while there is none. */
  let openBefore: Map<OpenableGroup, boolean> | null = null;

  function filter(): void {
    const typed = field.value.trim();
    const term = typed.toLocaleLowerCase();
    const mode = globalThis.ZarlenInterfaceMode;
    const kept = mode?.effective() === 'simple' ? mode.simpleIds : null;
    if (term) openBefore ??= new Map(groups.map((group) => [group, group.element.open]));

    const findable = groups.flatMap((group) =>
      group.entries.flatMap(([id, entry]) => (isRefused(entry) || isWithheld(entry) ? [] : [{ id, entry, group }])),
    );
    const meant = meantBy(typed, findable, ({ id, entry, group }) => wordsOf(id, entry, group));
    const found = new Set(meant.map(({ entry }) => entry));

    let total = 0;
    for (const group of groups) {
      const offered = group.entries.filter(([, entry]) => !isRefused(entry) && !isWithheld(entry));
      // Where somebody has nothing else, the rare pages are theirs of every day.
      const folds = !kept && !term && offered.some(([id]) => isRare(id)) && !offered.every(([id]) => isRare(id));
      const showsAll = !folds || group.more.getAttribute('aria-expanded') === 'true';
      setHidden(group.more, !folds);
      for (const [id, entry] of group.entries) {
        setHidden(entry, isRefused(entry) || (term !== '' && !found.has(entry)));
        const isNarrowed = kept ? !term && !kept.includes(id) : !showsAll && isRare(id);
        const isHere = entry.hasAttribute('aria-current');
        setAttribute(entry, 'data-interface-hidden', isNarrowed && !isHere ? 'true' : null);
        highlight(entry.querySelector('.nl'), entry.hidden ? '' : term);
      }
      const shown = group.entries.filter(([, entry]) => isShown(entry)).length;
      total += shown;
      setHidden(group.element, shown === 0);
      const count = group.element.querySelector('.workspace-group-count');
      if (count) setAttribute(count, 'data-count', shown > 0 ? String(shown) : '');
      if (term && shown > 0) turn(group, true);
      else if (!term && openBefore) turn(group, openBefore.get(group) ?? true);
    }
    if (!term) openBefore = null;

    setHidden(find('#workspaceProfessional'), !kept || !context()?.userId);
    setHidden(find('.workspace-search-clear'), field.value === '');
    for (const tile of tiles) dressTile(tile, term);
    for (const suggestion of suggestions) setHidden(suggestion, !isOpenTo(suggestion.dataset.suggest));
    const hasTile = tiles.some(({ hidden }) => !hidden);
    setHidden(find('.workspace-pins'), !hasTile);
    tellResult(typed, total);
  }

  function isOpenTo(page = ''): boolean {
    const entry = entries.get(page);
    return entry !== undefined && !isRefused(entry) && !isWithheld(entry);
  }

  /** The simple view narrows the groups below, not these ways. */
  function dressTile(tile: HTMLButtonElement, term: string): void {
    const entry = entries.get(tile.dataset.pin ?? '');
    setHidden(tile, term !== '' || !isOpenTo(tile.dataset.pin));
    setAttribute(tile, 'aria-current', entry?.getAttribute('aria-current') ?? null);
  }

  function tellResult(typed: string, total: number): void {
    const matches = find('.workspace-matches');
    const empty = find('.workspace-empty');
    const [number, noun] = matches?.children ?? [];
    const query = empty?.querySelector('bdi');
    if (number) number.textContent = String(total);
    if (noun instanceof HTMLElement) rephrase(noun, total === 1 ? 'match' : 'matches');
    if (query) query.textContent = typed;
    setHidden(matches, typed === '' || total === 0);
    setHidden(empty, total > 0);
  }

  function search(text: string): void {
    field.value = text;
    filter();
    field.focus();
  }

  field.addEventListener('input', filter);
  field.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (event.key === 'Escape' && field.value) {
      // Otherwise the menu would close with it.
      event.stopPropagation();
      event.preventDefault();
      search('');
    }
    if (event.key !== 'ArrowDown' && event.key !== 'Enter') return;
    const shown = groups.flatMap(({ entries }) => entries.flatMap(([, entry]) => (isShown(entry) ? [entry] : [])));
    const [first] = shown;
    if (!first) return;
    event.preventDefault();
    // The page of that name may stand below others that only have to do with it.
    if (event.key === 'Enter') (shown.find((entry) => entry.querySelector('.nl mark')) ?? first).click();
    else first.focus();
  });
  find('.workspace-search-clear')?.addEventListener('click', () => search(''));
  for (const suggestion of suggestions) {
    suggestion.addEventListener('click', () => search(suggestion.textContent));
  }
  for (const tile of tiles) {
    tile.addEventListener('click', () => {
      const entry = entries.get(tile.dataset.pin ?? '');
      if (entry && !entry.hidden) entry.click();
    });
  }
  for (const group of groups) {
    // What the person turns during a search stays so after it.
    const remember = () => openBefore?.set(group, !group.element.open);
    group.element.querySelector('summary')?.addEventListener('click', remember);
  }

  function screensFor(text: string): readonly HTMLButtonElement[] {
    const term = text.trim().toLocaleLowerCase();
    const offered = groups.flatMap(({ entries }) =>
      entries.filter(([, entry]) => !isRefused(entry) && !isWithheld(entry)),
    );
    const isNamed = (entry: Element) => Number(entry.textContent.toLocaleLowerCase().includes(term));
    return meantBy(text, offered, ([id, entry]) => ownWordsOf(id, entry))
      .map(([, entry]) => entry)
      .sort((one, other) => isNamed(other) - isNamed(one));
  }

  return {
    filter,
    find: screensFor,
    clear() {
      if (!field.value) return;
      field.value = '';
      filter();
    },
  };
}

/** It stands in the menu's own markup. */
export const searchField = (side: Element) => side.querySelector('#workspaceMenuSearch') as HTMLInputElement;

/**
 * All by which an entry is found: also in English while the screen speaks another language, by the words of its address, and
 * by what people call it every day.
 */
function wordsOf(id: string, entry: Element, { element, name }: OpenableGroup): string {
  const heading = element.querySelector('.workspace-group-name')?.textContent;
  return [ownWordsOf(id, entry), name, heading].join(' ');
}

function ownWordsOf(id: string, entry: Element): string {
  const label = entry.querySelector<HTMLElement>('.nl')?.dataset.i18n;
  const address = pageOf(id)?.path?.replace(/\W/g, ' ');
  return [entry.textContent, id, label, address, PAGE_WORDS[id as PageId]].join(' ');
}

/** Not for this person, or switched off by the business. No search and no view brings such an entry back. */
const isRefused = ({ dataset }: HTMLElement) =>
  dataset.workspaceAvailable !== 'true' || dataset.businessHidden === 'true';

function turn({ element }: OpenableGroup, isOpen: boolean): void {
  if (element.open !== isOpen) element.open = isOpen;
}

/** Marks the first place in a label where the term stands. */
function highlight(label: Element | null, term: string): void {
  // The menu is drawn often, and searched rarely.
  if (!label || (!term && label.childElementCount === 0)) return;
  const text = label.textContent;
  const lower = text.toLocaleLowerCase();
  const at = term && lower.length === text.length ? lower.indexOf(term) : -1;
  if (at < 0) {
    if (label.querySelector('mark')) label.textContent = text;
    return;
  }
  const end = at + term.length;
  const mark = document.createElement('mark');
  mark.textContent = text.slice(at, end);
  label.replaceChildren(text.slice(0, at), mark, text.slice(end));
}
