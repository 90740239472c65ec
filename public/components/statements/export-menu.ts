import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { listen } from '../../shared/events.ts';

/**
 * One button for all that leaves a screen as paper or file. The items are buttons of the role `menuitem` and the class
 * `export-menu__item`; each keeps its own handler and its own right.
 */
export function exportMenuMarkup(items: string, icon = ''): string {
  return html`<div class="export-menu" data-export-menu>
    <button type="button" class="btn" data-export-toggle aria-haspopup="menu" aria-expanded="false">${safeHtml(icon)}${inMarkup('Export')}<span aria-hidden="true">▾</span></button>
    <div class="export-menu__list" role="menu" hidden>${safeHtml(items)}</div>
  </div>`;
}

/**
 * Serves the menu inside `host` until `signal`. It follows the person's rights by itself; what it gives back is called whenever the report has
 * changed, and with it what can be exported.
 */
export function bindExportMenu(host: ParentNode, signal: AbortSignal): () => void {
  const menu = host.querySelector<HTMLElement>('[data-export-menu]');
  if (!menu) return () => {};
  const page = menu.ownerDocument;
  const toggle = part<HTMLButtonElement>(menu, '[data-export-toggle]');
  const list = part(menu, '[role="menu"]');

  const shown = () =>
    [...list.querySelectorAll<HTMLButtonElement>('[role="menuitem"]')].filter(({ hidden }) => !hidden);
  const usable = () => shown().filter(({ disabled }) => !disabled);
  const isOpen = () => !list.hidden;

  function open(): void {
    show(true);
    usable()[0]?.focus();
  }

  function close(): void {
    // A hidden item can't keep the focus. One that opened a dialog has given it away already.
    if (list.contains(page.activeElement)) toggle.focus();
    show(false);
  }

  function show(isShown: boolean): void {
    list.hidden = !isShown;
    list.classList.remove('is-from-start');
    // On a phone the button may stand at the other side.
    const { left, right } = list.getBoundingClientRect();
    list.classList.toggle('is-from-start', left < 0 || right > page.documentElement.clientWidth);
    toggle.ariaExpanded = String(isShown);
    menu?.classList.toggle('is-open', isShown);
  }

  toggle.addEventListener('click', () => (isOpen() ? close() : open()));
  list.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('[role="menuitem"]')) close();
  });
  menu.addEventListener('keydown', (event) => {
    if (!isOpen()) return;
    if (event.key === 'Escape') {
      // Only the menu closes, not the page or the dialog around it.
      event.stopPropagation();
      close();
      toggle.focus();
    }
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    const items = usable();
    const at = items.findIndex((item) => item.matches(':focus'));
    const next = event.key === 'ArrowDown' ? at + 1 : at < 0 ? -1 : at - 1;
    items.at(next % items.length)?.focus();
  });
  const closeFromOutside = ({ target }: Event) => {
    if (isOpen() && !(target instanceof Node && menu.contains(target))) close();
  };
  page.addEventListener('click', closeFromOutside, { signal });

  const update = () => {
    toggle.hidden = shown().length === 0;
    toggle.disabled = usable().length === 0;
    if (toggle.disabled && isOpen()) close();
  };
  listen(window, 'zarlen:access-painted', update, { signal });
  return update;
}
