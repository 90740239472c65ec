import { icons } from '../../../core/icons.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { TOO_LITTLE_CASH } from '../../../services/till/shell-pos/payment.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { HOW_MUCH } from '../../../services/till/till-parts.ts';
import type { Shell } from '../context.ts';

const OTHER_TOTAL = 'The total is {total} now. Tell the customer, then complete the sale.';

/** Writes the warnings beside Complete Sale, each as markup, and dims the button while there are any. */
export function showWarnings(
  { $, COUNTER_STATE: bill }: Pick<Shell, '$' | 'COUNTER_STATE'>,
  warnings: readonly string[],
): void {
  // While goods are rung up, no cash was given yet. "Too little cash" would be a false alarm then, and a screen reader would say
  // it after each item: a quiet question stands there instead.
  const isTooEarly = (warning: string) => !bill.tender && warning === inMarkup(TOO_LITTLE_CASH).markup;
  const lines = warnings
    .map((warning) => warning && !isTooEarly(warning) && html`<div>${safeHtml(warning)}</div>`)
    .filter(Boolean)
    .join('');
  const box = html`<div class="warnbox">${safeHtml(icons.alert)}<span>${safeHtml(lines)}</span></div>`;
  const isAsked = warnings.some(isTooEarly);
  // Once the cash was entered, the question is hidden but keeps its line. Otherwise the buttons would move under the finger.
  const isOver = safeHtml(isAsked ? '' : 'aria-hidden="true"');
  const question = html`<p class="hint" ${isOver}>${inMarkup(HOW_MUCH)}</p>`;
  const place = $('#posPayWarn');
  place?.setAttribute('aria-live', lines ? 'assertive' : 'off');
  place?.classList.toggle('err', lines !== '');
  write(place, lines ? box : bill.pay === 'cash' && bill.cart.length > 0 ? question : '');
  $('#posComplete')?.classList.toggle('dim', lines !== '' || bill.cart.length === 0);
}

/**
 * Gives what belongs before each drawing of the total: it tells the person when a price or a tax rate that came from
 * elsewhere has changed the total of the open bill.
 */
export function tellsOtherTotal(shell: Shell): () => void {
  const { $, COUNTER_STATE: bill, callIfThere } = shell;
  /** What the customer was told, and for which bill. */
  let told: { readonly bill: string; readonly total: bigint } | undefined;
  return () => {
    if (!$('#p-pos.on') || bill.saleReview) return;
    const total = attempt(() => shell.calc().totalMinor);
    const key = callIfThere('posCartKey');
    if (total === undefined || !key) return;
    const isOther = bill.cart.length > 0 && told?.bill === key && told.total !== total;
    told = { bill: key, total };
    if (isOther) shell.toast([OTHER_TOTAL, { total: shell.posMoney(total) }]);
  };
}
