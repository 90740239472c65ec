import type { IconName } from '../core/icons.ts';
import type { TrustedMarkup } from '../core/markup.ts';
import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { html, icons, safeHtml } from '../core.ts';
import { reasonOf } from '../shared/reason-of.ts';
import type { Place } from './page.ts';

/** What each button does, by its name. */
export type Actions<Subject> = Readonly<Record<string, (subject: Subject) => unknown>>;

/**
 * Serves the buttons below `root` that name an action, also those that are drawn later:
 *
 *   <tr data-record="…"> … <button type="button" data-act="post">
 *   serveActions(page, root, { post: async (id) => { … } });
 *
 * The action gets the id of the record around its button, or empty text. It isn't started again while it works, and why it
 * failed is said above the page.
 */
export function serveActions(page: Place, root: HTMLElement, actions: Actions<string>): void {
  const atWork = new Set<string>();
  const press = async (event: Event) => {
    const { target } = event;
    const button = target instanceof Element ? target.closest<HTMLElement>('[data-act]') : null;
    const name = button?.dataset.act ?? '';
    const id = button?.closest<HTMLElement>('[data-record]')?.dataset.record ?? '';
    const act = actions[name];
    if (!button || !act || served.has(event)) return;
    served.add(event);
    // The button may have been drawn anew since the first press.
    const work = `${name} ${id}`;
    if (atWork.has(work) || !page.active()) return;
    atWork.add(work);
    // Disabled, it would lose the focus.
    button.ariaBusy = 'true';
    try {
      await act(id);
    } catch (error) {
      page.toast(reasonOf(error), 'error');
    } finally {
      atWork.delete(work);
      button.ariaBusy = null;
    }
  };
  root.addEventListener('click', press, { signal: page.signal });
}

/** A list and the page around it may each have an action of the same name. */
const served = new WeakSet<Event>();

export interface ActionLook {
  readonly icon?: IconName | undefined;
  /** The whole name of the button where its label is short, or an icon alone: "Edit Bilal". It holds the label's words. */
  readonly hint?: Phrase;
  readonly isOff?: boolean;
  /** By which `business-access-paint.ts` knows what right the button needs. */
  readonly id?: string;
  /** Where it leads to a posting: who may not post there isn't offered the button. A `:id` stands for any record. */
  readonly posts?: string;
  /** The one thing that most people come for. */
  readonly isMain?: boolean;
}

/** Markup of a button that `serveActions` serves. */
export const actionButton = (name: string, label: Phrase, look: ActionLook = {}): string =>
  buttonMarkup(look.isMain ? 'btn btn--primary' : 'btn', name, label, look);

/** As `actionButton`, for a record's row. */
export const rowAction = (name: string, label: Phrase, look: Omit<ActionLook, 'isMain'> = {}): string =>
  buttonMarkup('mini-btn', name, label, look);

/** All of them together, in the last cell of the row. */
export const rowActions = (...buttons: readonly string[]): TrustedMarkup =>
  safeHtml(html`<div class="row-actions">${safeHtml(buttons.join(''))}</div>`);

/** What is done more rarely than the buttons beside it. It opens below them, so that each keeps its words. */
export const moreActions = (...buttons: readonly string[]): string => moreMarkup('btn', buttons);

/** As `moreActions`, for a record's row. */
export const moreRowActions = (...buttons: readonly string[]): string => moreMarkup('mini-btn', buttons);

const moreMarkup = (kind: string, buttons: readonly string[]) =>
  html`<details class="more-buttons"><summary class="${kind}">${inMarkup('More')}</summary><div>${safeHtml(buttons.join(''))}</div></details>`;

function buttonMarkup(kind: string, name: string, label: Phrase, { icon, hint, isOff, id, posts }: ActionLook): string {
  const title = safeHtml(hint && html`title="${say(hint)}" aria-label="${say(hint)}"`);
  const off = safeHtml(
    `${isOff ? 'disabled' : ''} ${id ? html`id="${id}"` : ''} ${posts ? html`data-posts="${posts}"` : ''}`,
  );
  return html`<button type="button" class="${kind}" data-act="${name}" ${title} ${off}>${safeHtml(icon && icons[icon])}${label && inMarkup(label)}</button>`;
}
