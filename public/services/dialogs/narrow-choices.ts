import { madeOf } from '../../../packages/shared/late-list.ts';
import { debounce } from '../../core/debounce.ts';
import { element } from '../../core/element.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { fillMessage } from '../../shared/fill-message.ts';
import { normalizeSearch, searchedPhone, searchedText } from '../../shared/search-text.ts';

/**
 * A choice among any number of records: a `<select>` that holds those that can be looked through, and above it a field that
 * searches them all. Whoever reads or sets the `value` of the `<select>`, or hears its `change`, notices no difference. What
 * looks into its `options` asks `isOffered` instead.
 */

/**
 * A choice that is also found by its codes: a barcode, or a telephone as `phoneText` writes it. Choices of a group stand together,
 * below its name.
 */
export type SearchedChoice = readonly [value: string, text: string, codes?: string | undefined, group?: string];

/** A list that is longer than this is searched, not read. */
export const LONG_LIST = 40;
/** More would only cost time: nobody looks through them. */
const MOST = 200;
/** How much of a longer list is there until somebody goes to it: a phone styles each choice before the form can be seen. */
const AT_FIRST = 20;
const MOST_IN_SIGHT = 8;
const NAME = 'long-choice';

/** Markup of the field that searches the choices of the `<select>` below it, with all of them. */
export function narrowingField(selectId: string, name = 'Search…', choices?: readonly SearchedChoice[]): string {
  const all =
    choices && html`<long-choice hidden data-for="${selectId}" data-choices="${nameOf(choices)}"></long-choice>`;
  return html`<input type="search" data-narrows="${selectId}" autocomplete="off" dir="auto" placeholder="Search…" data-i18n-placeholder="Search…" aria-label="${name}">${safeHtml(all ?? '')}`;
}

/**
 * The lists that markup names: written out, one of thousands would take most of the time that a form takes to open. The same
 * choices have the same name, so that their markup is the same; but not those of a late list, which would all be made for it.
 */
const named = new Map<string, readonly SearchedChoice[]>();
const MOST_NAMED = 200;
let lastName = 0;

function nameOf(choices: readonly SearchedChoice[]): string {
  const isNamed = (known: readonly SearchedChoice[]) =>
    known.length === choices.length &&
    !madeOf(known) &&
    known.every((one, at) => isSame(one, choices[at]) && one[3] === choices[at]?.[3]);
  const known = madeOf(choices) ? undefined : [...named].findLast(([, list]) => isNamed(list))?.[0];
  lastName += 1;
  const name = known ?? String(lastName);
  named.delete(name);
  named.set(name, choices);
  const [oldest = name] = named.keys();
  if (named.size > MOST_NAMED) named.delete(oldest);
  return name;
}

const countAtFirst = ({ length }: readonly SearchedChoice[]): number => (length > MOST ? AT_FIRST : MOST);

/** The choices that the `<select>` is drawn with. */
export function firstChoices<Choice extends SearchedChoice>(choices: readonly Choice[], value?: string): Choice[] {
  const first = choices.slice(0, countAtFirst(choices));
  const isChosen = ([one]: Choice) => one === value;
  const chosen = value && !first.some(isChosen) ? choices.find(isChosen) : undefined;
  return chosen ? [...first, chosen] : first;
}

/** What is found elsewhere by these words or this code: there may be more than anybody wants to read at once. */
export type FindChoices = (typed: string) => Promise<readonly SearchedChoice[]>;

interface Offer {
  readonly choices: readonly SearchedChoice[];
  readonly find?: FindChoices | undefined;
}

/** The choices by value, and folded for the search once somebody asks. */
interface ChoiceIndex {
  byValue?: ReadonlyMap<string, SearchedChoice>;
  folded?: readonly { readonly name: string; readonly codes: readonly string[] }[];
}

const offers = new WeakMap<HTMLSelectElement, Offer>();
/** What more of can be looked through once somebody goes there. */
const begun = new WeakMap<HTMLSelectElement, readonly SearchedChoice[]>();
/** The index of each list: every line of a form offers the same one. */
const indexes = new WeakMap<readonly SearchedChoice[], ChoiceIndex>();
const nativeValue = () => Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value');

/**
 * Gives a `<select>` its choices, after those of its own that stand for none. What is chosen stays. With `find`, its search goes
 * on where these end.
 */
export function offerChoices(
  select: HTMLSelectElement,
  choices: readonly SearchedChoice[],
  find = offers.get(select)?.find,
): void {
  const { choices: before, find: findBefore } = offers.get(select) ?? {};
  const made = before && madeOf(before);
  // Of a late list counts what stands in sight: to compare the rest, all of it would be made.
  const inSight = made && new Set(Array.from(select.options, ({ value }) => value));
  const isStillSo = (one: SearchedChoice, at: number) => inSight?.has(one[0]) === false || isSame(one, choices[at]);
  const isKnown = before === choices || (before?.length === choices.length && (made ?? before).every(isStillSo));
  if (isKnown && find === findBefore && !made) return;
  if (!before) letChooseAny(select);
  offers.set(select, { choices, find });
  // What was found lies open, and somebody may be about to tap it: the next letter finds who was added.
  if (select.size > 1 && before && choices.length > before.length) return;
  if (!isKnown) show(select, choices);
  else if (begun.get(select) === before) begun.set(select, choices);
}

/** Whether a value can be chosen, also one that doesn't stand in the list now. */
export const isOffered = (select: HTMLSelectElement, value: string): boolean =>
  [...select.options].some((option) => option.value === value) || choiceOf(select, value) !== undefined;

/** Serves all such fields, whichever screen draws them. */
export function installNarrowChoices(): void {
  /** Brings the choices from the markup to their list as soon as both stand on the page. */
  class LongChoice extends HTMLElement {
    connectedCallback(): void {
      const { for: id = '', choices: name = '' } = this.dataset;
      const select = document.getElementById(id);
      const choices = named.get(name);
      if (!choices || !(select instanceof HTMLSelectElement)) return;
      offerChoices(select, choices);
      // No other markup has its name.
      if (madeOf(choices)) named.delete(name);
    }
  }
  if (!customElements.get(NAME)) customElements.define(NAME, LongChoice);
  document.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.dataset.narrows) return;
    const select = document.getElementById(target.dataset.narrows);
    if (!(select instanceof HTMLSelectElement)) return;
    narrow(select, target.value);
    findMore(select, target);
  });
  // The browser tells both before it opens the list; some have read it by the second.
  for (const event of ['pointerdown', 'focusin']) {
    document.addEventListener(event, ({ target }) => {
      const found = target instanceof HTMLSelectElement && begun.get(target);
      if (found) show(target, found, target.value, MOST);
    });
  }
  document.addEventListener('keydown', (event) => {
    const { target, key } = event;
    if (key !== 'Enter' || !(target instanceof HTMLInputElement) || !target.dataset.narrows || !target.form) return;
    // A scanner ends with it too, and nobody means to send the form by that.
    event.preventDefault();
    document.getElementById(target.dataset.narrows)?.focus();
  });
  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !offers.has(target)) return;
    const field = document.querySelector<HTMLInputElement>(`[data-narrows="${CSS.escape(target.id)}"]`);
    // The one that was found while somebody types there was chosen by us.
    if (!field?.value || field === document.activeElement) return;
    field.value = '';
    narrow(target, '');
  });
}

/** Searches for further choices. If that fails, the list stays as it is. */
const findMore = debounce(async (select: HTMLSelectElement, field: HTMLInputElement) => {
  const typed = field.value;
  const { find } = offers.get(select) ?? {};
  if (!find || !typed.trim()) return;
  const found = await find(typed).catch(() => []);
  const others = found.filter(([value]) => !choiceOf(select, value));
  if (others.length === 0) return;
  offerChoices(select, [...(offers.get(select)?.choices ?? []), ...others]);
  if (field.isConnected && field.value) narrow(select, field.value);
});

function choiceOf(select: HTMLSelectElement, value: string): SearchedChoice | undefined {
  const { choices } = offers.get(select) ?? {};
  // Nothing is chosen: that needs no choice, and the names of thousands aren't put together to look for one.
  if (!choices || value === '') return undefined;
  const index = indexOf(choices);
  index.byValue ??= new Map(choices.map((choice) => [choice[0], choice]));
  return index.byValue.get(value);
}

function indexOf(choices: readonly SearchedChoice[]): ChoiceIndex {
  const index = indexes.get(choices) ?? {};
  indexes.set(choices, index);
  return index;
}

/** A draft, an undo or a spoken entry sets a value that may not stand in the list now. */
function letChooseAny(select: HTMLSelectElement): void {
  const native = nativeValue();
  Object.defineProperty(select, 'value', {
    configurable: true,
    get: () => native?.get?.call(select),
    set(value: unknown) {
      const isThere = [...select.options].some((option) => option.value === value);
      const choice = isThere ? undefined : choiceOf(select, String(value));
      if (choice) select.append(optionOf(choice));
      native?.set?.call(select, value);
    },
  });
}

/** Leaves the choices whose name holds every word, or one of whose codes holds them together. The only one is chosen. */
function narrow(select: HTMLSelectElement, typed: string): void {
  const offer = offers.get(select);
  if (!offer) return;
  const query = searchedText(typed);
  if (!query) {
    select.removeAttribute('size');
    show(select, offer.choices);
    return;
  }
  const words = query.split(/\s+/);
  const code = codeText(query);
  // As it is dialled within the country, and as `phoneText` has it. With the zero, no barcode is taken for another one.
  const phone = `0${searchedPhone(query)}`;
  const { choices } = offer;
  const index = indexOf(choices);
  index.folded ??= choices.map(([value, text, codes]) => ({
    name: searchedText(text),
    codes: [codeText(value), codeText(codes)],
  }));
  const { folded } = index;
  const found = choices.filter((_, at) => {
    const { name = '', codes = [] } = folded[at] ?? {};
    return (
      words.every((word) => name.includes(word)) ||
      (code && codes.some((one) => one.includes(code) || one.includes(phone)))
    );
  });
  const named = code ? choices[folded.findLastIndex(({ codes }) => codes.includes(code))] : undefined;
  const [only, another] = found;
  const { value: before } = select;
  const chosen = named ?? (another ? found.find(([value]) => value === before) : only);
  show(select, found, chosen?.[0] ?? '');
  if (another && !named) select.size = Math.min(found.length, MOST_IN_SIGHT);
  else select.removeAttribute('size');
  if (select.value === before) return;
  // As if it had been chosen by hand.
  for (const event of ['input', 'change']) select.dispatchEvent(new Event(event, { bubbles: true }));
}

/** Writes the first of these. What stands for none and what the list was drawn with stay in it, out of sight if need be. */
function show(select: HTMLSelectElement, found: readonly SearchedChoice[], value = select.value, most?: number): void {
  const isNarrowed = found !== offers.get(select)?.choices;
  // What was found lies open: it must never change under a finger.
  const isOpen = isNarrowed || select === document.activeElement;
  const count = most ?? (isOpen ? MOST : countAtFirst(found));
  const first = found.slice(0, count);
  if (first.length < Math.min(found.length, MOST)) begun.set(select, found);
  else begun.delete(select);
  const fitting = new Set(first.map(([one]) => one));
  const kept = [...select.options].filter((option) => option.value === '' || option.defaultSelected);
  for (const option of kept) option.hidden = isNarrowed && !fitting.has(option.value);
  const there = new Set(kept.map((option) => option.value));
  const others = first.filter(([one]) => !there.has(one));
  const chosen = !there.has(value) && !fitting.has(value) && choiceOf(select, value);
  if (chosen) others.push(chosen);
  select.replaceChildren(...kept, ...inGroups(others));
  if (found.length > count) select.append(restOf(select, found.length - count));
  select.value = value;
}

function inGroups(choices: readonly SearchedChoice[]): HTMLElement[] {
  const groups = new Map<string, HTMLElement>();
  return choices.flatMap((choice) => {
    const [, , , name] = choice;
    if (!name) return optionOf(choice);
    const known = groups.get(name);
    const group = known ?? element('optgroup', { label: name });
    groups.set(name, group);
    group.append(optionOf(choice));
    return known ? [] : group;
  });
}

const optionOf = ([value, text]: SearchedChoice): HTMLOptionElement =>
  element('option', { value, dir: 'auto', 'data-no-i18n': '' }, text);

function restOf(select: HTMLSelectElement, count: number): HTMLOptionElement {
  const rest = '{count} more: search for them';
  const isEnglish = select.closest('[data-no-i18n]') !== null;
  return element(
    'option',
    { disabled: '', value: ' ' },
    isEnglish ? fillMessage(rest, rest, { count }) : say([rest, { count }]),
  );
}

const isSame = (one: SearchedChoice, other: SearchedChoice | undefined): boolean =>
  one[0] === other?.[0] && one[1] === other[1] && (one[2] ?? '') === (other[2] ?? '');

/** Telephone numbers and barcodes are written with all sorts of gaps. */
const codeText = (text: string | undefined) => normalizeSearch(text).replace(/[\s()-]/g, '');
