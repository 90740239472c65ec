/*
 * Keeps the parts of a payment and draws one row of fields for each. The list in memory is what
 * counts: replace sets it and draws the rows from it, typing writes back into it by the row's
 * index, and all hands it out.
 */
import { wayName } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { part as partOf } from '../../../core/part.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { html, safeHtml } from '../../../core.ts';
import { isIdentityText, must, recordOf } from '../../../services/answers/answer-reading.ts';
import { typedNumber } from '../../../services/exact-input.ts';
import type { NamedReceipt } from '../../pos/ticket.ts';

/** What a customer pays in parts, each from an account that was named. Such parts come only with a reviewed instruction. */
export interface NamedReceipts {
  /**
   * Gives the list itself and not a copy, so later typing changes the receipts in it until replace
   * puts a new list in its place.
   */
  all(): readonly NamedReceipt[];
  /** Without the accounts, they are only shown: what was sent stays as it was. */
  replace(receipts: readonly NamedReceipt[], sources?: readonly MoneySource[]): void;
}

export interface MoneySource {
  readonly id: string;
  readonly name: string;
  readonly code: string;
  readonly method: string;
}

const LACKING = 'An account has no name';
const words = must(isIdentityText, LACKING);
export const readSource = recordOf({ id: words, name: words, code: words, method: words }, LACKING);

const GONE = 'An account that you named isn’t there any more. Say or write the sale again.';

export function bindReceipts(root: HTMLElement): NamedReceipts {
  const host = partOf(root, '[data-receipts]');
  let receipts: NamedReceipt[] = [];

  // Must listen before the bill, which computes with these values.
  host.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
    // Outside a row the index becomes NaN, which finds no receipt, and the event is ignored.
    const receipt = receipts[Number(target.closest<HTMLElement>('[data-receipt]')?.dataset.receipt)];
    if (!receipt) return;
    if (target instanceof HTMLSelectElement) receipt.cash_account_id = target.value;
    else receipt.amount = typedNumber(target.value);
  });

  return {
    all: () => receipts,
    replace(given, sources) {
      // Copied deeply, because typing changes the receipts in place and would otherwise change
      // those of the caller.
      receipts = structuredClone([...given]);
      host.hidden = receipts.length === 0;
      host.innerHTML = receipts.map((receipt, at) => receiptRow(receipt, at, sources)).join('');
    },
  };
}

function receiptRow(
  { payment_method, cash_account_id, amount }: NamedReceipt,
  at: number,
  all?: readonly MoneySource[],
) {
  // Only accounts for the receipt's own way of paying are offered. An account that still exists
  // but belongs to another way therefore counts as gone, and the check fails rather than let the
  // browser show the first option while the receipt keeps another id. Without a list there is no
  // check and the select stays empty.
  const sources = all?.filter((source) => source.method === payment_method) ?? [];
  if (all && !sources.some(({ id }) => id === cash_account_id)) throw new Error(GONE);
  const options = sources.map(({ id, name, code }) => {
    const chosen = safeHtml(id === cash_account_id ? 'selected' : '');
    return html`<option value="${id}" data-no-i18n ${chosen}>${name} · ${code}</option>`;
  });
  const method = say(wayName(payment_method));
  // People count from one, the list from zero: the row with data-receipt 0 is called Receipt 1.
  const label = inMarkup(['Receipt {number} · {method}', { number: at + 1, method }]);
  return html`<div class="fields" data-receipt="${at}">
    <label class="f">${label}<input type="text" inputmode="decimal" autocomplete="off" value="${amount}" data-no-voice></label>
    <label class="f">${inMarkup('Account')}<select>${safeHtml(options.join(''))}</select></label>
  </div>`;
}
