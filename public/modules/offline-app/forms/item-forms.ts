import { isUntaxed, taxLocationOn } from '../../../../packages/accounting-core/tax-review.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import {
  type Choice,
  choiceField,
  fieldForm,
  markupField,
  moneyField,
  noteField,
  quantityField,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';

const TAX_CLASSES: readonly Choice[] = [
  ['1', 'Standard rate'],
  ['0', 'Zero-rated'],
];
const NOT_REGISTERED =
  'No tax registration is recorded for this business, so no sales tax is charged. Standard is kept so the item is right if the business registers later.';
const NO_COST = 'Unit cost: opening stock needs its cost, or it cannot be valued or sold at a cost';

const NONE = markupField('');

/** Stock items for who works offline. With a connection the editor of the stock screens opens instead. */
export function installItemForm(shell: Shell): object {
  const { D, FORMS_STATE: FORMS } = shell;

  FORMS.item = fieldForm(shell, {
    t: 'Add Stock Item',
    s: 'An item you buy and sell. Opening stock needs its unit cost.',
    te: 'Edit Stock Item',
    se: 'Changes the name, category and selling price. Stock and cost move through purchases.',
    edits: true,
    fields(item?: StockItem) {
      const isTaxed = !isUntaxed(taxLocationOn(shell.S.taxLocationPolicy, shell.isoToday()));
      return {
        name: textField('Item name', { value: item?.n, example: 'e.g. Sugar 50kg Bag', needs: 'Enter an item name' }),
        sku: item ? NONE : textField('SKU / barcode (optional)', { example: 'Left blank, one is assigned', max: 100 }),
        category: textField('Category', { value: item?.g, example: 'General', max: 120 }),
        price: moneyField('Selling price', { value: item?.p }),
        tax: choiceField('Tax', TAX_CLASSES, { value: item?.t === 0 ? '0' : '1' }),
        registration: isTaxed ? NONE : noteField(NOT_REGISTERED),
        cost: item ? NONE : moneyField('Unit cost'),
        quantity: item
          ? NONE
          : quantityField('Opening quantity (optional)', { called: 'Opening quantity', positive: false }),
        note: noteField('Opening stock uses its unit cost. Stock and cost change through purchases.'),
        details: markupField(html`<details>
          <summary>${inMarkup('Accounting details')}</summary>
          <p class="hint">${inMarkup('Opening stock posts to Inventory against opening equity at the unit cost.')}</p>
        </details>`),
      };
    },
    save({ name, sku, category, price, tax, cost, quantity }, item) {
      const terms = { n: name, g: category || 'General', p: price.major, t: tax === '0' ? 0 : 1 } as const;
      if (item) {
        shell.editRecord(item, terms);
        return finishSave(shell, { message: ['{name} updated', { name }] });
      }
      if (!cost || !quantity) return false;
      const inStock = quantity.scaled > 0n;
      if (inStock && cost.minor === 0n) return refuseField(shell, 'cost', NO_COST);
      const code = sku || shell.nextCode(D.items, 'ITM-');
      // The till finds an item by either.
      if (D.items.some(({ c, bc }) => [c, bc].some((known) => known?.toLowerCase() === code.toLowerCase()))) {
        return refuseField(shell, 'sku', ['SKU {sku} is already used by another item', { sku: code }]);
      }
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
