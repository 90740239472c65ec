import { type IconName, icons } from './icons.ts';
import { html, safeHtml, type TrustedMarkup } from './markup.ts';
import { inMarkup, type Phrase } from './phrases.ts';

export type BadgeTone = 'plain' | 'ok' | 'warn' | 'danger' | 'info';

/** A word about the state of a record. The colour only repeats what it says. */
export const badge = (phrase: Phrase, tone: BadgeTone = 'plain', icon?: IconName): TrustedMarkup =>
  safeHtml(html`<span class="badge badge--${tone}">${safeHtml(icon && icons[icon])}${inMarkup(phrase)}</span>`);
