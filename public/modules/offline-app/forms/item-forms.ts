/*
 * Fills `FORMS.item` with one form that both adds a stock item and edits one. `fields` draws it
 * and `save` takes what was read from it; in both, the presence of `item` decides between editing
 * and adding. An edit goes through `editRecord`, while a new item passes a row of checks before it
 * is pushed to `D.items`. Both end in `finishSave`, which queues the change, so the records have
 * to be changed before that call.
 */
import { TAX_CLASSES } from '../../../../packages/accounting-core/offline-sales-context.ts';
import { LONGEST_NAME } from '../../../../packages/shared/text-lengths.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import {
  choiceField,
  fieldForm,
  markupField,
  moneyField,
  noteField,
  quantityField,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { taxChoices } from '../../../services/taxes/shell-tax-state.ts';
import { soldAs } from '../../../shared/own-codes.ts';
import { taxOf } from '../../../shared/pull-book/master-data.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

const NO_COST = 'Write what one of them cost you';
const SOLD_BY_NAME = '{item} is on the list already. Connect, then enter how many there are.';

/**
 * Holds the place of a field that is left out, so that the form has the same keys whether it adds
 * or edits.
 */
const NONE = markupField('');

/** Stock items for who works offline. With a connection the editor of the stock screens opens instead. */
export function installItemForm(shell: Shell): object {
  const { D, FORMS_STATE: FORMS } = shell;

  FORMS.item = fieldForm(shell, {
    t: 'Add Stock Item',
    s: 'An item you buy and sell. Opening stock needs its unit cost.',
    te: 'Edit Stock Item',
    se: 'The name, the category and the selling price. Quantity and cost change when you buy or count.',
    edits: true,
    fields(item?: StockItem) {
      const taxClass = TAX_CLASSES[item?.t ?? 1];
      // Only an answer of exactly `false` hides the tax, and then only for the standard class: an
      // item of another class keeps its choice.
      const isTaxed = taxClass !== 'standard' || shell.callIfThere('asksForTax') !== false;
      return {
        name: textField('Item name', {
          value: item?.n,
          example: 'e.g. Sugar 50kg Bag',
          needs: 'Enter an item name',
          max: LONGEST_NAME,
        }),
        sku: item
          ? NONE
          : textField('Item code or barcode (optional)', { example: 'Left blank, one is assigned', max: 100 }),
        category: textField('Category', { value: item?.g, example: 'General', max: 120 }),
        price: moneyField('Selling price', { value: item?.p }),
        tax: isTaxed ? choiceField('Tax', taxChoices(shell.S.cur, taxClass), { value: taxClass }) : NONE,
        cost: item ? NONE : moneyField('Unit cost'),
        quantity: item
          ? NONE
          : quantityField('Opening quantity (optional)', { called: 'Opening quantity', positive: false }),
        note: noteField('Quantity and cost change when you buy or count.'),
        details: markupField(html`<details>
          <summary>${inMarkup('Accounting details')}</summary>
          <p class="hint">${inMarkup('What you have of it now counts in your books at what one cost you.')}</p>
        </details>`),
      };
    },
    save({ name, sku, category, price, tax, cost, quantity }, item) {
      // Shared by both branches. It leaves out code, cost and quantity, so an edit can't touch
      // them.
      const terms = { n: name, g: category || 'General', p: price.major, t: taxOf(tax) ?? 1 } as const;
      if (item) {
        shell.editRecord(item, terms);
        return finishSave(shell, { message: ['{name} updated', { name }] });
      }
      if (!cost || !quantity) return false;
      // The till has sold it by its name alone. Only the server can take in how many there were.
      const uncounted = shell.liveItems().filter(({ neg }) => neg);
      const sold = soldAs(
        uncounted.map(({ c, n, bc }) => ({ code: c, name: n, barcode: bc })),
        { name, codes: [sku] },
      );
      if (sold) return refuseField(shell, 'name', [SOLD_BY_NAME, { item: sold.name }]);
      // A cost is demanded only with stock: 5 pieces at 0 are refused, 0 pieces at 0 go through.
      const inStock = quantity.scaled > 0n;
      if (inStock && cost.minor === 0n) return refuseField(shell, 'cost', NO_COST);
      // An assigned code goes through the same check as a typed one. Case doesn't count, so
      // "abc-1" is refused beside "ABC-1".
      const code = sku || shell.nextCode(D.items, 'ITM-');
      // The till finds an item by either.
      if (D.items.some(({ c, bc }) => [c, bc].some((known) => known?.toLowerCase() === code.toLowerCase()))) {
        return refuseField(shell, 'sku', ['Another item has the code {sku} already', { sku: code }]);
      }
      // Comes after the last refusal, so a refused form leaves no half-made item. `oq` keeps the
      // opening quantity apart from `s`; the form for missing costs reads it first.
      D.items.push({ c: code, ...terms, k: cost.major, s: quantity.text, oq: quantity.text, fresh: true });
      return finishSave(shell, {
        page: 'stock',
        added: ['item', code],
        message: inStock
          ? ['{name} added with {quantity} in stock', { name, quantity: quantity.text }]
          : ['{name} added', { name }],
      });
    },
  });

  return {};
}
