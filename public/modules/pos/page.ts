import type { Page } from '../../components/page.ts';
import { part as partOf } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import type { ReviewRecord } from '../../services/live-sale-review.ts';
import { hasScreen, isClosedToCounter, roleMayOpen, shellOwnsPage } from '../../services/staff/hosted-menu.ts';
import { maySetTaxes } from '../../services/taxes/tax-settings-card.ts';
import type { PagePath } from '../../shared/pages.ts';
import type { OpenTicket, PosSaleIntent } from './ticket.ts';

/** Stands for a figure that can't be computed. */
export const UNKNOWN = '—';

/** One opening of the till. */
export interface TillPage extends Page {
  readonly review: TillReview;
}

/** What outlives the page: a sale whose outcome is open is found again, and so is a bill that was left for another screen. */
export interface TillReview extends ReviewRecord<PosSaleIntent> {
  /** The bill on the page that shows the record now, or did last. */
  openTicket?: () => OpenTicket;
  /** Call it after every change of the bill: it outlives the session, too. Ends when it is kept as it is, or can't be. */
  keep?: () => Promise<void>;
  /** The sale that went out last, or may have: it was found after a reload. */
  sentId?: string;
  /** What was scanned while a sale was sent that isn't saved yet. It is the next customer's, whose bill begins once this one is empty. */
  scanned?: string[];
}

/** A part of the till's own markup. */
export const part = <Found extends HTMLElement = HTMLElement>({ root }: TillPage, selector: string): Found =>
  partOf<Found>(root, selector);

/** Shows all parts of a kind, or none. */
export function showOnly({ root }: TillPage, selector: string, isShown: boolean): void {
  for (const only of root.querySelectorAll<HTMLElement>(selector)) only.hidden = !isShown;
}

export const field = (page: TillPage, name: string): HTMLInputElement => part(page, `[name="${name}"]`);

export const opensScreen = (path: PagePath): boolean =>
  hasScreen(path) && !isClosedToCounter(path) && roleMayOpen(path);

/** A way to another screen, for whom it is open. */
export function screenLink(path: PagePath, label: string, tab = ''): string {
  return opensScreen(path) ? html`<a class="btn" href="#${path}${tab && `?tab=${tab}`}">${label}</a>` : '';
}

/**
 * The way to the tax rules: a page of its own or, inside the shell, among the settings there, which an accountant doesn't
 * have.
 */
export function taxSettingsLink(label: string, look = ''): string {
  if (shellOwnsPage() && !maySetTaxes()) return '';
  const isInShell = shellOwnsPage() && document.querySelector('#p-settings') !== null;
  const href = opensScreen('/settings') ? '#/settings?section=tax' : isInShell && '#/workspace/settings';
  return href ? html`<a class="${look}" href="${href}">${inMarkup(label)}</a>` : '';
}
