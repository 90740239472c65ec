/*
 * Sets up the purchase form, and decides when it can be used and what may be posted. The tax
 * rules, the preview and the posting are made once and serve each opening of the form. Opening it
 * begins a new purchase and starts the preview; Save holds the entries against the rules and hands
 * them to the posting only when they agree. While the module, a supplier or an item is missing, a
 * note takes the place of the fields and Save is disabled.
 */
import type { PriceMode } from '../../../../packages/accounting-core/calculators/purchase-line.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import {
  type Choice,
  choiceField,
  type EntryForm,
  type ExactAmount,
  type Field,
  fieldForm,
  fieldId,
  itemField,
  labelled,
  markupField,
  moneyField,
  noteField,
  partyField,
  quantityField,
  REFUSED,
  refused,
  refuseField,
  typedIn,
} from '../../../services/forms/shell-form-runtime.ts';
import { otherPriceMode, otherTaxRate } from '../../../services/purchase-values.ts';
import { problemPhrase } from '../../../services/tax-review-policy.ts';
import { NO_ZERO_RATE } from '../../../services/taxes/shell-tax-state.ts';
import type { Shell } from '../context.ts';
import { purchaseTaxes } from './purchase-taxes.ts';
import { type Receipt, receiptPosting } from './receipt-posting.ts';
import { readRate, receiptPreview, TAX_IN_PRICE } from './receipt-preview.ts';

/**
 * The first of each pair is posted as the PriceMode: save only casts it, so a value outside that
 * type would go unnoticed.
 */
const PRICE_MODES: readonly Choice[] = [
  ['exclusive', 'No · add tax'],
  ['inclusive', 'Yes · tax included'],
];

/**
 * The kind becomes the button's data-sheet. A note without a button, as for the module, is shown
 * alone.
 */
const NO_SUPPLIER = {
  note: 'Add a supplier first — stock has to be received from someone.',
  kind: 'supplier',
  button: 'Add supplier',
};
const NO_ITEM = {
  note: 'Add the item first, or bring in your price list under Settings.',
  kind: 'item',
  button: 'Add item',
};

/** Goods that come in from a supplier: stock rises, and what is owed. Posted on this device. */
export function installReceiveStock(shell: Shell): object {
  const { $, D, FORMS_STATE: FORMS } = shell;
  // Shared by preview, posting and save, so that all three go by the same rule for an item.
  const taxes = purchaseTaxes(shell);
  const preview = receiptPreview(shell, taxes);
  const posting = receiptPosting(shell, taxes);

  const goodsField = itemField('Product', {
    text: ({ n, s }) => say(['{name} — {quantity} on hand', { name: n, quantity: String(s ?? 0) }]),
  });

  const rateField: Field<number> = {
    draw: (id) =>
      labelled(id, 'Tax rate (%)', html`<input id="${id}" inputmode="decimal" autocomplete="off" dir="ltr">`),
    // Only null is refused. A rate of 0 passes here and is weighed in save.
    read(id) {
      return readRate(typedIn(id, shell)) ?? refused(id, shell, 'Enter a valid tax rate from 0 to 100%');
    },
  };

  const form = fieldForm(shell, {
    t: 'New Purchase',
    s: 'Books goods in from a supplier: raises stock and the amount you owe.',
    // The preview and the refusals find the fields by these names, as in typed('rate'): rename one
    // here and it has to be renamed there.
    fields: () => ({
      supplier: partyField('Supplier', 'suppliers'),
      item: goodsField,
      quantity: {
        draw: quantityField('Qty').draw,
        // Gives the scaled number as well as the text: posting counts stock with the one and
        // writes the other on the bill line.
        read: (id) => shell.readQtyField(id, 'Qty') ?? REFUSED,
      } satisfies Field<Receipt['quantity']>,
      price: {
        draw: moneyField('Unit Cost').draw,
        read: (id) => shell.readMoneyField(id, 'Unit Cost', { required: true, positive: true }) ?? REFUSED,
      } satisfies Field<ExactAmount>,
      priceMode: choiceField('Price includes tax', PRICE_MODES),
      rate: rateField,
      claimedTax: {
        draw: moneyField('Supplier tax amount (optional)', { example: say('Calculated from the rate when blank') })
          .draw,
        // Blank gives undefined, which leaves the tax to the rate; a failed reading must therefore
        // give REFUSED, never undefined.
        read: (id) =>
          typedIn(id, shell) ? (shell.readMoneyField(id, 'Supplier tax amount')?.minor ?? REFUSED) : undefined,
      } satisfies Field<bigint | undefined>,
      note: noteField('Say whether the supplier’s price has the tax in it, as on the bill.'),
      preview: markupField(html`<div role="status">
        <p class="two-ends">${inMarkup('Total to pay')} <b class="num" id="${fieldId('value')}"></b></p>
        <p class="hint" id="${fieldId('posts')}"></p>
      </div>`),
    }),
    // Without begin(), the next purchase would go out under the id of the one before.
    live() {
      posting.begin();
      preview.start();
    },
    save({ supplier, item, quantity, price, priceMode, rate, claimedTax }) {
      // Comes first, because isInPrice and ruleOf below throw where the rules leave the tax open.
      const problem = taxes.problemOf(item);
      if (problem) {
        shell.toast(problemPhrase(problem));
        return false;
      }
      // Asked before the rates are compared: 150000 typed against a ruled 0 would otherwise be
      // told only of another rate, not why.
      if (taxes.isInPrice(item, rate)) return refuseField(shell, 'rate', TAX_IN_PRICE);
      // An unknown standard rate counts as 0, so this check then lets a rate of 0 through.
      const isUntaxed = rate === 0 && (shell.serverStdRate() ?? 0) > 0;
      if (isUntaxed && globalThis.__zarlenZeroTaxCode !== true) {
        const reason = say([NO_ZERO_RATE, { name: item.n }]);
        return refuseField(shell, 'rate', ['The purchase was not saved: {reason}', { reason }]);
      }
      const rule = taxes.ruleOf(item);
      if (rule && rule.rate_ppm !== rate) return refuseField(shell, 'rate', otherTaxRate(rule.rate_ppm));
      // At a rate of 0 both modes come to the same amount, so the mode matters only above it.
      // Without a rule neither comparison is made.
      if (rule && rate > 0 && rule.mode !== priceMode) {
        return refuseField(shell, 'priceMode', otherPriceMode(rule.mode));
      }
      return posting.post({
        supplier,
        item,
        quantity,
        price,
        priceMode: priceMode as PriceMode,
        ratePpm: rate,
        claimedTax,
      });
    },
  });

  /** What has to be there before goods can come in, and the form that makes it. */
  const missing = (): { note: Phrase; kind?: string; button?: string } | undefined => {
    // The server would refuse what this device has posted.
    if (!shell.moduleIsEnabled('purchasing')) return { note: shell.moduleGateText(null, 'grn', 'purchasing') };
    // Archived suppliers don't count: with none but those, a new one is asked for.
    if (!D.suppliers.some(({ arch }) => !arch)) return NO_SUPPLIER;
    return shell.liveItems().length > 0 ? undefined : NO_ITEM;
  };

  FORMS.grn = {
    ...form,
    body() {
      const problem = missing();
      if (!problem) return form.body();
      const { note, kind, button } = problem;
      const way = button && html`<button type="button" class="btn" data-sheet="${kind}">${inMarkup(button)}</button>`;
      return noteField(note).draw('', shell) + (way ?? '');
    },
    init() {
      // Asked again, as in body(): the fields that form.init() works on are there only if nothing
      // was missing when the body was drawn.
      if (!missing()) return form.init();
      const button = $<HTMLButtonElement>('#formSave');
      if (button) button.disabled = true;
      return () => false;
    },
  } satisfies EntryForm;

  return {};
}
