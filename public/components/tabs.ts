import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { keptChoices } from './kept-choices.ts';

/**
 * Markup of the parts of a page, of which one is shown: the one that was asked for, or else the first. `openTabs` serves them:
 *
 *   page.root.innerHTML = `${tabBar('Sales', TABS, page.params.get('tab'))}<section></section>`;
 *   await openTabs(part(page.root, '.tabs'), (tab) => showList(tab));
 */
export function tabBar(
  label: string,
  tabs: readonly (readonly [name: string, text: string])[],
  asked: string | null,
): string {
  const [chosen] = tabs.find(([name]) => name === asked) ?? tabs[0] ?? [];
  const buttons = tabs.map(
    ([name, text]) =>
      html`<button type="button" class="tab-btn" role="tab" data-tab="${name}" aria-selected="${name === chosen}"
        tabindex="${name === chosen ? 0 : -1}">${inMarkup(text)}</button>`,
  );
  return html`<div class="tabs" role="tablist" aria-label="${label}">${safeHtml(buttons.join(''))}</div>`;
}

/**
 * Shows the chosen tab, or the one that the person left open, and then each that is chosen by a press or with the arrow keys.
 * Ends with the first showing.
 */
export async function openTabs(bar: HTMLElement, show: (name: string) => unknown): Promise<void> {
  const { take, keep } = keptChoices(bar);
  const tabs = [...bar.querySelectorAll<HTMLElement>('[data-tab]')];

  function choose(chosen: HTMLElement): unknown {
    for (const tab of tabs) {
      tab.ariaSelected = String(tab === chosen);
      tab.tabIndex = tab === chosen ? 0 : -1;
    }
    // On a phone the bar is wider than the screen.
    chosen.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    const { tab: name = '' } = chosen.dataset;
    keep('tab', name);
    return show(name);
  }

  for (const tab of tabs) tab.addEventListener('click', () => choose(tab));
  bar.addEventListener('keydown', ({ key, target }) => {
    const forward = getComputedStyle(bar).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight';
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return;
    const next = tabs[tabs.indexOf(target as HTMLElement) + (key === forward ? 1 : -1)];
    next?.focus();
    if (next) choose(next);
  });

  const left = take('tab');
  const first =
    tabs.find((tab) => tab.dataset.tab === left) ?? bar.querySelector<HTMLElement>('[aria-selected="true"]');
  if (first) await choose(first);
}
