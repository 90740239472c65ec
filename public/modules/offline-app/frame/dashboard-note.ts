import { element } from '../../../core/element.ts';
import { listen } from '../../../shared/events.ts';
import type { ShellGround } from '../context.ts';

interface DashboardNote {
  id: string;
  /** The page that has it, where it isn't the dashboard. */
  page?: string;
  /** It goes by itself while people work, and never has a place of its own on the page. */
  passes?: boolean;
  text: string;
  action?: { label: string; run(): void };
  onDismiss?(): void;
}

/** Puts a note below the heading of the dashboard, where it stays until the person or its owner takes it away. */
export function showOnDashboard(
  { $, platform }: Pick<ShellGround, '$' | 'platform'>,
  { id, page: name = 'dashboard', passes = false, text, action, onDismiss }: DashboardNote,
): void {
  const page = $(`#p-${name}`);
  if (!page || $(`#${id}`)) return;
  const close = element(
    'button',
    { type: 'button', class: 'storage-advice-close', 'aria-label': 'Dismiss', 'data-i18n-aria-label': 'Dismiss' },
    '×',
  );
  const note = element(
    'div',
    { id, class: 'storage-advice note', role: 'status' },
    element('p', { 'data-i18n': text }, text),
  );
  close.addEventListener('click', () => {
    onDismiss?.();
    note.remove();
  });
  if (action) {
    const button = element('button', { type: 'button', class: 'btn', 'data-i18n': action.label }, action.label);
    button.addEventListener('click', action.run);
    note.append(button);
  }
  note.append(close);
  // Whoever has the page before them may be about to tap what it would push away: until they leave, it lies over the heading.
  const isSeen = page.matches('.on') && !page.closest('.locked, .entering');
  if (passes || isSeen) note.dataset.late = '';
  if (!passes) listen(platform.page, 'zarlen:route-change', () => note.removeAttribute('data-late'), { once: true });
  const before = [...page.querySelectorAll(':scope > :is(.phead, .storage-advice)')].at(-1);
  if (before) before.after(note);
  else page.prepend(note);
  globalThis.ZarlenI18n?.applyTo(note);
}
