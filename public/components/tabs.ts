import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';

/** Markup of the parts of a page, of which one is shown. */
export function tabBar(
  label: string,
  tabs: readonly (readonly [name: string, text: string])[],
  chosen: string,
): string {
  const buttons = tabs.map(
    ([name, text]) =>
      html`<button type="button" class="tab-btn" role="tab" data-tab="${name}" aria-selected="${name === chosen}">${inMarkup(text)}</button>`,
  );
  return html`<div class="tabs" role="tablist" aria-label="${label}">${safeHtml(buttons.join(''))}</div>`;
}

/** Marks the tab that is pressed, and calls back with its name. */
export function watchTabs(bar: HTMLElement, choose: (name: string) => unknown): void {
  bar.addEventListener('click', ({ target }) => {
    const pressed = target instanceof Element && target.closest<HTMLElement>('[data-tab]');
    if (!pressed) return;
    for (const tab of bar.querySelectorAll('[data-tab]')) tab.ariaSelected = String(tab === pressed);
    choose(pressed.dataset.tab ?? '');
  });
}
