import { safeHtml } from './markup.ts';

/** The arrow between two things in markup, from the first to the second, whichever way the line runs. */
export const ONWARD = safeHtml(' <span class="icon--directed">→</span> ');
