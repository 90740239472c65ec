import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { askWhilePending } from '../../../services/api/pending-first.ts';
import { wasNotSent } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

const EARLIER = 'An earlier entry has no answer yet, so this one was not sent. Check that one first, then save this.';

/** Says below the fields of the open form that an earlier entry stands in its way, and leads there. */
export function tellEarlierEntry({ $, platform }: Shell): void {
  const body = $('#formBody');
  $('[data-earlier-entry]', body ?? undefined)?.remove();
  const note = element('section', { class: 'note', role: 'alert', 'data-earlier-entry': '' });
  note.innerHTML = html`<p>${inMarkup(EARLIER)}</p>
    <button type="button" class="btn">${inMarkup('Check the earlier entry')}</button>`;
  $('button', note)?.addEventListener('click', () => document.getElementById('pendingSubmissions')?.click());
  // Beside the button that was pressed.
  body?.append(note);
  note.scrollIntoView({ block: 'nearest' });
  listen(platform.page, 'zarlen:recovery-changed', () => note.remove(), { once: true });
}

/**
 * Call it before the device's book takes a document that is otherwise sent to the server. Somebody who missed the answer there may
 * be entering the same one again: it asks them, and fails unless this is another one. No other failure here stops the entry.
 */
export async function askForEarlier({ platform }: Shell, path: string): Promise<void> {
  await askWhilePending(platform.page, { path, body: {} }).catch((error) => {
    if (wasNotSent(error)) throw error;
  });
}
