import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import type { KeyValueStore, Platform } from '../../platform/platform.ts';
import { localKeys } from '../../shared/storage-keys.ts';

/** Said with every profit, cost of sales and stock value while the server still works out what thousands of sales have cost. */
export const COSTS_WAIT =
  'Some sales are still getting their cost: profit and stock value will be right in a few minutes.';

let isWaiting = false;
let storage: Pick<KeyValueStore, 'read' | 'write' | 'remove'> | undefined;

/** Call it at the start: a device without a connection goes on with the figures of the last answer. */
export function recallCosts({ local }: Platform['storage']): void {
  storage = local;
  isWaiting = local.read(localKeys.costsWaiting) === '1';
}

/** Call it at every answer of the server: those for a business say whether costs of its sales are still to come. */
export function noteCosts({ headers }: Response): void {
  const said = headers.get('x-costs');
  if (!said || isWaiting === (said === 'waiting')) return;
  isWaiting = !isWaiting;
  if (isWaiting) storage?.write(localKeys.costsWaiting, '1');
  else storage?.remove(localKeys.costsWaiting);
}

export const costsWait = (): boolean => isWaiting;

/** The same as a line of a page, or nothing. Other businesses than that of the page say so themselves. */
export const costsWaitNote = (waits = isWaiting): TrustedMarkup =>
  safeHtml(waits ? html`<p class="muted">${inMarkup(COSTS_WAIT)}</p>` : '');

/** The same in every row of a file, where it has to be said: rows of several files end up in one sheet. */
export const costsWaitCells = (): Readonly<Record<string, string>> => (isWaiting ? { Note: say(COSTS_WAIT) } : {});
