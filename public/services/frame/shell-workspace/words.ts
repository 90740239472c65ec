// The page's translator follows the marks, also when the language is switched. Only phrases of this code stand in them.

/** A phrase of the screen, in an element of its own. */
export const word = (phrase: string) => `<span data-i18n="${phrase}">${phrase}</span>`;

/** The name by which assistive technology calls an element, as its attributes. */
export const named = (name: string) => `aria-label="${name}" data-i18n-aria-label="${name}"`;

/** Writes another phrase into an element that holds one. */
export function rephrase(element: HTMLElement | null, phrase: string): void {
  if (!element || element.dataset.i18n === phrase) return;
  element.textContent = phrase;
  element.dataset.i18n = phrase;
}

export function rename(element: HTMLElement, name: string): void {
  if (element.dataset.i18nAriaLabel === name) return;
  element.setAttribute('aria-label', name);
  element.dataset.i18nAriaLabel = name;
}
