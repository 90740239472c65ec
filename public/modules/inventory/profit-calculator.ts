/*
 * Draws a form of cost, price, target, overhead and batch, and fills in the figures below it again
 * on each `input` or `change` event. The inner `calculate` reads the fields as text, hands them to
 * `inventoryProfit` and writes the result into the places that `calculatorMarkup` left empty. When
 * the calculation throws, the figures turn to dashes and the chip gives the reason, so typing can
 * go on. Field names, `data-for` values and the order of the `data-figure` places tie the two
 * functions together.
 */
import { wordOptions } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml } from '../../core.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { inventoryProfit } from '../../services/inventory-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { showProfitStatus } from './profit.ts';

/** Works out a price, or what is left of one. Nothing is sent or kept. */
export function profitCalculatorModal(page: Page): void {
  const dialog = page.dialog();
  const currency = summaryCurrency() ?? '';
  const { el } = dialog.open(calculatorMarkup(currency));
  const form = part<HTMLFormElement>(el, 'form');
  const batchLabel = part(form, '[data-batch]');

  function calculate(): void {
    const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value.trim();
    const hasTarget = typed('mode') === 'target';
    part(form, '[data-for="price"]').hidden = hasTarget;
    part(form, '[data-for="target"]').hidden = !hasTarget;
    if (!dialog.active()) return;
    // Figures are matched to places by position, so the arguments must follow the order of the
    // markup. A null or absent figure becomes a dash, and a call without arguments therefore
    // clears them all.
    const show = (...figures: readonly (string | null)[]) => {
      form.querySelectorAll('[data-figure]').forEach((place, at) => {
        place.textContent = figures[at] ?? '—';
      });
    };
    const chip = part(form, '[data-state]');
    try {
      const [cost = '', price = '', overhead = '', batch = ''] = ['cost', 'price', 'overhead', 'batch'].map(typed);
      // The hidden target field keeps its value, so it is read in target mode alone. The price is
      // handed over in both modes.
      const target = hasTarget ? typed('target') : undefined;
      const preview = inventoryProfit({ cost, price, overhead, batch, target }, currency);
      // The arrow passes the amount alone: handed straight to `map`, `fmt.money` would get the
      // index 0 or 1 as its second argument, the currency.
      const [each, all] = [preview.profit, preview.batchProfit].map((amount) => fmt.money(amount));
      show(fmt.money(preview.price), each ?? null, preview.margin, preview.markup, all ?? null);
      tell(batchLabel, [preview.batch === '1' ? '{batch} unit' : '{batch} units', { batch: preview.batch }]);
      showProfitStatus(chip, preview);
    } catch (error) {
      show();
      batchLabel.textContent = '—';
      showProfitStatus(chip, reasonOf(error));
    }
  }

  form.addEventListener('submit', (event) => event.preventDefault());
  for (const event of ['input', 'change']) form.addEventListener(event, calculate);
  // Fills the figures from the preset values before anything is typed.
  calculate();
}

const MODES = [
  ['margin', 'Set Purchase Cost + Selling Price (Calculate Margin %)'],
  ['target', 'Set Purchase Cost + Target Margin % (Calculate Selling Price)'],
] as const;

function calculatorMarkup(currency: string): string {
  // The name serves twice: as `data-for` it lets `calculate` hide the whole label, as `name` it
  // finds the input.
  const field = (name: string, label: string, value: string, keys = 'decimal') =>
    html`<label class="f" data-for="${name}">${inMarkup([label, { currency }])}<input name="${name}" value="${value}"
      inputmode="${keys}" autocomplete="off" data-no-draft data-no-voice></label>`;
  const figure = (label: string) =>
    html`<p class="totals__row">${inMarkup(label)}<b class="num" data-figure data-no-i18n></b></p>`;
  // The four figures from the list come first and the batch total last, which is the order `show`
  // is called in.
  return html`<form class="dialog" autocomplete="off" data-no-draft>
    <div class="dialog__head">
      <h2>${safeHtml(icons.scale)} ${inMarkup('Profit Margin Calculator')}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
    </div>
    <label class="f">${inMarkup('Calculation Mode')}<select name="mode" data-no-draft>${wordOptions(MODES)}</select></label>
    <div class="fields">${safeHtml(
      field('cost', 'Purchase Cost per Unit ({currency})', '10') +
        field('price', 'Selling Price per Unit ({currency})', '15') +
        field('target', 'Target Profit Margin %', '30') +
        field('overhead', 'Overhead / Extra Fee ({currency})', '0') +
        field('batch', 'Batch Quantity', '50', 'numeric'),
    )}</div>
    <section>
      <h3 class="totals__row">${inMarkup('Profit & Margin Breakdown')}<span data-state></span></h3>
      ${safeHtml(
        ['Recommended Selling Price', 'Net Profit per Unit', 'Net Profit Margin', 'Cost Markup %'].map(figure).join(''),
      )}
      <p class="totals__row"><span>${inMarkup('Estimated Total Profit for Batch')} (<span data-batch></span>):</span>
        <b class="num" data-figure data-no-i18n></b></p>
    </section>
  </form>`;
}
