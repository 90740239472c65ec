/** What stands in the element stays in English, from left to right, whatever language the person reads. */
export function keepEnglish(element: Element): void {
  element.setAttribute('lang', 'en');
  element.setAttribute('dir', 'ltr');
  element.setAttribute('data-no-i18n', '');
}
