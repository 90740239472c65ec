/*
 * Builds a section with a heading above a register of correction requests, for the path, card and
 * actions that the caller gives. What is read becomes rows through `readRequests`, and the number
 * of rows then decides whether the section is seen at all. An answer without a list counts as no
 * rows, so it hides the section as well.
 */
import type { Actions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { type RecordCard, recordCards } from '../../components/record-cards.ts';
import { openRegister, type Register, unavailable } from '../../components/register.ts';
import { setHidden } from '../../core/attributes.ts';
import { badge } from '../../core/badge.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type CorrectionRequest, readRequests } from './correction-requests.ts';

interface RequestList {
  readonly path: string;
  /** What stands above them. */
  readonly head: string;
  /** Said below that, with how many there are. */
  readonly about?: string;
  cardOf(request: CorrectionRequest): RecordCard;
  readonly actions: Actions<CorrectionRequest>;
}

/** Corrections that wait for a decision, or have got one. Their section is only there while it holds any. */
export function requestList(page: Place, section: HTMLElement, list: RequestList): Register {
  const { path, head, about, cardOf, actions } = list;
  section.innerHTML = html`<div data-head></div><div data-list></div>`;
  const show = (markup: string, isHidden = false) => {
    part(section, '[data-head]').innerHTML = markup;
    setHidden(section, isHidden);
  };
  return openRegister(page, part(section, '[data-list]'), {
    read: async () => ({ rows: readRequests(await page.get(path)) }),
    draw: recordCards(cardOf).draw,
    empty: () => ({ icon: 'check', title: head }),
    // Shows the section again, without its heading, because it may have been hidden while it was
    // empty and the failure would then go unseen.
    failure(place, error, retry) {
      show('');
      unavailable('alert', head)(place, error, retry);
    },
    about(known) {
      // Until a list is known, the heading and the visibility stay as they are.
      if (!known) return;
      const { length: count } = known.rows;
      const said = about && html`<p class="muted">${inMarkup(about)}</p>`;
      show(html`<h2>${inMarkup(head)} ${about && badge(fmt.num(count), 'warn')}</h2>${safeHtml(said)}`, count === 0);
    },
    actions,
  });
}
