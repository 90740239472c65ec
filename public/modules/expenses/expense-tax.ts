import { type Rows, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { part } from '../../core/part.ts';
import { say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { decimalString, typedNumber } from '../../services/exact-input.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { taxRatePercent } from '../../services/pos-cart-values.ts';
import { pageMoney } from '../../shared/money.ts';

const STANDARD = 'STD';

/** The rates that apply on a day, one for each code. */
function ratesOn(rates: Rows<TaxRateRow>, day: string): TaxRateRow[] {
  const codes = new Set((rates ?? []).map(({ tax_code }) => tax_code));
  return [...codes].flatMap((code) => {
    const usable = taxRulesOn(rates, code, day).find(
      ({ review_state: state, rate_ppm }) => state !== 'disabled' && state !== 'outdated' && isDigits(String(rate_ppm)),
    );
    return usable ? [usable] : [];
  });
}

/**
 * Markup of the choices on a day. They begin with no tax: most receipts of a small shop bear none, and one that nobody charged
 * would be paid and claimed back. Until the business has recorded a standard rate, its tax is typed.
 */
export function rateOptions(rates: Rows<TaxRateRow>, day: string, chosen = ''): string {
  const usable = ratesOn(rates, day);
  const options = usable.map(({ tax_code: code, rate_ppm }) => {
    const isChosen = safeHtml(code === chosen ? 'selected' : '');
    return html`<option value="${code}" data-ppm="${rate_ppm}" data-no-i18n ${isChosen}>${code} · ${taxRatePercent(rate_ppm)}%</option>`;
  });
  const plain = 'Standard (STD)';
  if (!usable.some(({ tax_code }) => tax_code === STANDARD)) {
    options.unshift(html`<option value="${STANDARD}" data-i18n="${plain}">${say(plain)}</option>`);
  }
  return html`<option value="" data-ppm="0" data-i18n="No tax">${say('No tax')}</option>${safeHtml(options.join(''))}`;
}

/** Keeps the tax at the chosen rate while the amount, the rate or the day changes. It can still be typed. */
export function followTax(
  form: HTMLFormElement,
  rates: Rows<TaxRateRow>,
  currency: string,
  dayName = 'expense_date',
): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  const [day, amount, tax] = [field(dayName), field('amount'), field('tax_amount')];
  const code = part<HTMLSelectElement>(form, '[name="tax_code"]');
  const rate = () => code.selectedOptions[0]?.dataset.ppm;

  function fill(): void {
    const ppm = rate();
    if (!ppm) return;
    try {
      const net = amountMinor(decimalString(typedNumber(amount.value)), currency, day.value);
      if (net < 0n) return;
      tax.value = pageMoney().format((net * BigInt(ppm) + 500_000n) / 1_000_000n, currency, day.value);
    } catch {
      // Saving says what is wrong with them.
    }
  }

  /** The chosen code, while a day is typed on which it has no rate: "202" is a year, too. */
  let missing: string | undefined;

  // Before the form looks at its fields: the total that it shows and the draft that it keeps have the new tax.
  day.addEventListener('input', () => {
    const before = rate();
    const chosen = missing ?? code.value;
    code.innerHTML = rateOptions(rates, day.value, chosen);
    missing = code.value === chosen ? undefined : chosen;
    // The tax of a rate that no longer applies has to be entered anew.
    if (before && !rate()) tax.value = '';
    fill();
  });
  code.addEventListener('input', () => {
    missing = undefined;
    fill();
  });
  amount.addEventListener('input', fill);
}
