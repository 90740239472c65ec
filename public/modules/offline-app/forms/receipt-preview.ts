/*
 * Keeps the total and the tax remark of the purchase form in step with what is typed. Opening the
 * form or choosing another item first fills in the rate and price mode that the tax rules give,
 * then redraws; typing in the other fields only redraws. A redraw reads the fields afresh, so no
 * copy of their values is held here. The remark names the first thing that stands in the way, or
 * else the tax and stock value of the quote. Nothing is posted here: Save checks the rules for
 * itself.
 */
import type { PriceMode } from '../../../../packages/accounting-core/calculators/purchase-line.ts';
import { percentUnits } from '../../../../packages/shared/exact-text.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { typedNumber } from '../../../services/exact-input.ts';
import { fieldId, typedIn } from '../../../services/forms/shell-form-runtime.ts';
import { quoteReceipt, type ReceiptQuote } from '../../../services/stock/stock-receipt.ts';
import { problemPhrase } from '../../../services/tax-review-policy.ts';
import { percentOf } from '../../../services/taxes/shell-tax-state.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { newBusinessSettings } from '../book/records.ts';
import type { Shell } from '../context.ts';
import type { PurchaseTaxes } from './purchase-taxes.ts';

/**
 * Serves both as the remark while typing and as the refusal on Save, so that the person reads the
 * same words twice.
 */
export const TAX_IN_PRICE =
  'No tax registration is recorded for this business, so it claims no tax back. Enter the price with the supplier’s tax in it, and a tax rate of 0.';

/** What the goods in the open form will come to, with the tax of the chosen item. */
export interface ReceiptPreview {
  /** Follows the fields as long as the form is open. */
  start(): void;
}

export function receiptPreview(shell: Shell, taxes: PurchaseTaxes): ReceiptPreview {
  const { $, S } = shell;
  const typed = (name: string) => typedIn(fieldId(name), shell);
  const grouped = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));

  // Setting a value by script fires no input event, so callers have to run draw() afterwards.
  function write(name: string, value: string): void {
    const control = $<HTMLInputElement | HTMLSelectElement>(`#${fieldId(name)}`);
    if (control) control.value = value;
  }

  /** Until the taxes of the business were read, the shell's first rate is nobody's choice. */
  const isRateSet = () => Boolean(S.taxReviewedRates) || S.gst !== newBusinessSettings().gst;

  // Fills the rate in two steps: first the shell's own rate, or blank while none is set, then the
  // rule's rate and mode over it. Where ruleOf gives undefined or throws, the first value stays.
  // It replaces a typed rate, so it must not run on each keystroke.
  function applyTaxRule(): void {
    const item = shell.item(typed('item'));
    write('rate', isRateSet() ? String(item ? shell.rateFor(item) : S.gst) : '');
    try {
      const rule = taxes.ruleOf(item);
      if (!rule) return;
      write('rate', String(percentOf(rule.rate_ppm)));
      write('priceMode', rule.mode);
    } catch {
      // The preview below the fields says why the item's tax is unknown.
    }
  }

  function goodsValue(): bigint | null {
    const price = shell.exactMoneyText(typed('price'));
    try {
      const quantity = documentMoney.quantity(typedNumber(typed('quantity')));
      return typeof price === 'bigint' ? shell.extendMinor(quantity, price) : null;
    } catch {
      return null;
    }
  }

  // The total starts as the bare value of the goods, and becomes what is owed only once a quote
  // succeeds. Each early return therefore leaves the bare value, or a dash, beside its remark.
  function draw(): void {
    const goods = goodsValue();
    const figure = $(`#${fieldId('value')}`);
    const show = (minor: bigint | null) => {
      if (figure) figure.textContent = minor === null ? '—' : grouped(minor);
    };
    show(goods);
    const remark = $(`#${fieldId('posts')}`);
    const ratePpm = readRate(typed('rate'));
    // Compared with null because 0 is a valid rate.
    if (ratePpm === null) {
      tell(remark, 'Enter a tax rate from 0 to 100% (up to four decimal places)');
      return;
    }
    const item = shell.item(typed('item'));
    const problem = taxes.problemOf(item);
    if (problem) {
      tell(remark, problemPhrase(problem));
      // The action arrives as markup, so its listener can be attached only after the insert, and
      // again at each redraw.
      remark?.insertAdjacentHTML('beforeend', ` ${shell.counterTaxAction(problem)}`);
      $('[data-open-tax-reviews]', remark ?? undefined)?.addEventListener('click', settleTaxes);
      return;
    }
    // Has to follow problemOf: isInPrice asks ruleOf without a catch, and would throw out of
    // draw() where the rules leave the tax open.
    if (taxes.isInPrice(item, ratePpm)) {
      tell(remark, TAX_IN_PRICE);
      return;
    }
    try {
      const rule = taxes.ruleOf(item);
      const priceMode = typed('priceMode') as PriceMode;
      // Without a readable quantity or price the quote is made on 0n, so that the remark still
      // appears while the total keeps its dash.
      const quote = quoteReceipt({ goods: goods ?? 0n, ratePpm, priceMode, rule });
      if (goods !== null) show(quote.owed);
      tell(remark, remarkOn(quote));
    } catch (error) {
      tell(remark, reasonOf(error, String(error)));
    }
  }

  function remarkOn({ tax, stockValue }: ReceiptQuote): Phrase {
    const claimed = typed('claimedTax');
    // A blank amount isn't compared. One that can't be read exactly differs from any tax, and gets
    // the same remark. This only warns: Save passes the claimed amount on.
    if (claimed && shell.exactMoneyText(claimed) !== tax) {
      return [
        'At this rate the tax is {currency} {tax}, but you entered another amount. Check both.',
        { currency: S.cur, tax: grouped(tax) },
      ];
    }
    const values = { rate: typed('rate'), tax: grouped(tax), value: grouped(stockValue) };
    return ['Tax at {rate}%: {tax}. The goods are in your stock at {value}.', values];
  }

  /** Leads to the tax settings. Meanwhile the form is only hidden, and keeps all that was typed. */
  function settleTaxes(event: Event): void {
    event.stopPropagation();
    const sheet = $('#formSheet');
    // Kept to recognise this very form later: a form drawn anew has other elements.
    const item = $(`#${fieldId('item')}`);
    if (sheet) globalThis.ZarlenDismissal?.markClean(sheet);
    shell.sheet('#formSheet', false);
    shell.openTaxReviews(() => {
      // Another form may have taken its place.
      if (!item?.isConnected) return;
      shell.sheet('#formSheet', true);
      shell.callIfThere('watchEntryForm', 'grn');
      applyTaxRule();
      draw();
    });
  }

  return {
    start() {
      applyTaxRule();
      const rate = $<HTMLInputElement>(`#${fieldId('rate')}`);
      if (!isRateSet()) {
        void shell.learnServerTaxRate()?.then(() => {
          // A rate typed while the answer was on its way is kept, and a form that is gone isn't
          // touched.
          if (!rate?.isConnected || rate.value) return;
          applyTaxRule();
          draw();
        });
      }
      for (const name of ['quantity', 'price', 'rate', 'claimedTax', 'priceMode']) {
        $(`#${fieldId(name)}`)?.addEventListener('input', draw);
      }
      $(`#${fieldId('item')}`)?.addEventListener('change', () => {
        applyTaxRule();
        draw();
      });
      draw();
    },
  };
}

/** A typed percentage in millionths; null when it is none. */
export function readRate(text: string): number | null {
  // Four decimals of a percent are millionths of the whole: 12.5 becomes 125000.
  const ppm = percentUnits(typedNumber(text), 4);
  return ppm === undefined ? null : Number(ppm);
}
