import { inMarkup, tell } from '../../core/phrases.ts';
import { fmt, html } from '../../core.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { type OrderLine, orderPreview } from '../../services/order-preview.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** Stands for a figure that can't be computed. */
const UNKNOWN = '—';

/** The figures of an order form. Their ids begin with `prefix`: two such forms may be in the page at once. */
export const orderTotals = (prefix: string): string => html`<div role="status">
    <p class="totals__row">${inMarkup('Subtotal:')} <b class="num" id="${prefix}SubVal"></b></p>
    <p class="totals__row">${inMarkup('Total Order:')} <b class="num" id="${prefix}TotalVal"></b></p>
  </div>
  <p class="report-error" role="alert" id="${prefix}TotalsProblem"></p>`;

/** Shows what an order comes to, or why nobody can say; then it can't be saved. */
export function renderOrderTotals(
  form: HTMLFormElement,
  lines: readonly OrderLine[],
  prefix: string,
  dateField: string,
  currency: string,
): boolean {
  const typed = (name: string) => form.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value ?? '';
  const place = (name: string) => form.querySelector(`#${prefix}${name}`);
  const day = typed(dateField);
  let [subtotal, total, problem] = [UNKNOWN, UNKNOWN, ''];
  try {
    const preview = orderPreview(
      lines,
      typedNumber(typed('discount')) || '0',
      typedNumber(typed('tax_amount')) || '0',
      currency,
      day,
    );
    [subtotal, total] = [preview.subtotal, preview.total].map((amount) => fmt.money(amount, currency, day)) as [
      string,
      string,
    ];
  } catch (error) {
    problem = reasonOf(error);
  }
  place('SubVal')?.replaceChildren(subtotal);
  place('TotalVal')?.replaceChildren(total);
  tell(place('TotalsProblem'), problem);
  place('TotalsProblem')?.toggleAttribute('hidden', problem === '');
  return problem === '';
}
