import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';

/** Markup of the parts of a page, of which one is shown. `watchTabs` serves them. */
export function tabBar(
  label: string,
  tabs: readonly (readonly [name: string, text: string])[],
  chosen: string,
): string {
  const buttons = tabs.map(
    ([name, text]) =>
      html`<button type="button" class="tab-btn" role="tab" data-tab="${name}" aria-selected="${name === chosen}"
        tabindex="${name === chosen ? 0 : -1}">${inMarkup(text)}</button>`,
  );
  return html`<div class="tabs" role="tablist" aria-label="${label}">${safeHtml(buttons.join(''))}</div>`;
}

/** Calls back with the name of the tab that was chosen, by a press or with the arrow keys. */
export function watchTabs(bar: HTMLElement, choose: (name: string) => unknown): void {
  const tabs = [...bar.querySelectorAll<HTMLElement>('[data-tab]')];

  function show(chosen: HTMLElement): void {
    for (const tab of tabs) {
      tab.ariaSelected = String(tab === chosen);
      tab.tabIndex = tab === chosen ? 0 : -1;
    }
    choose(chosen.dataset.tab ?? '');
  }

  for (const tab of tabs) tab.addEventListener('click', () => show(tab));
  bar.addEventListener('keydown', ({ key, target }) => {
    const forward = getComputedStyle(bar).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
    const next = tabs[tabs.indexOf(target as HTMLElement) + (key === forward ? 1 : -1)];
    next?.focus();
    if (next) show(next);
  });
}
