import { html } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { listen, type PageTargets } from '../../shared/events.ts';
import { savedTime } from '../values/saved-time.ts';
import { writesOffline } from './offline-download-reads.ts';

/** Says on a shown page that it is a copy, and of when. A page of several copies names the oldest. */
export function installCopyLabel(page: PageTargets, shownPage: () => HTMLElement | null): void {
  const labelOf = (section: HTMLElement | null) =>
    section?.querySelector<HTMLElement>(':scope > [data-offline-copy]') ?? null;

  listen(page, 'zarlen:offline-copy', ({ saved_at }) => {
    const section = shownPage();
    const label = labelOf(section) ?? document.createElement('div');
    const known = label.dataset.offlineCopy;
    if (!section || !saved_at || (known && known <= saved_at)) return;
    label.dataset.offlineCopy = saved_at;
    label.className = 'note';
    label.setAttribute('role', 'status');
    section.prepend(label);
    const [title, text] = writesOffline(section.id.replace(/^p-/, ''))
      ? ['Offline copy', NEW_WAITS]
      : ['Offline copy · read only', ALL_WAITS];
    const time = savedTime(saved_at);
    label.innerHTML = html`<b>${inMarkup(title)}</b><br>${inMarkup([text, { time }])}`;
  });

  listen(page, 'zarlen:server-answer', () => labelOf(shownPage())?.remove());
  for (const event of ['zarlen:session-cleared', 'zarlen:tenant-reset'] as const) {
    listen(page, event, () => {
      for (const label of document.querySelectorAll('#zarlenRoot [data-offline-copy]')) label.remove();
    });
  }
}

const ALL_WAITS = 'Saved {time}, the last time this was opened online. Changes need a connection.';
const NEW_WAITS =
  'Saved {time}, the last time this was opened online. What you add now waits on this device; some other changes need a connection.';

/** When the copy was saved from which the shown page is drawn; nothing for one that the server has answered. */
export function shownCopyTime(): Date | undefined {
  const label = document.querySelector<HTMLElement>('#zarlenRoot .page.on > [data-offline-copy]');
  return label?.dataset.offlineCopy ? new Date(label.dataset.offlineCopy) : undefined;
}
