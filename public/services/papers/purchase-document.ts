/*
 * Turns the saved record of one purchase into the content of a bill, or refuses when its identity,
 * date, lines or amounts can't be read. Date and currency come first, because the reader of
 * amounts is made from them. Amounts pass through that reader as a check but are printed as the
 * text that was saved; the parsed values serve only to choose the words about tax.
 */
import type { PurchaseColumns } from '../../../packages/database/posting/purchase-terms.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import {
  dayOr,
  fieldsOf,
  isFilledList,
  isIdentityText,
  isPresent,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import { factLines, factsOf, paperAmounts } from './paper-source.ts';
import { taxInPrices } from './tax-in-prices.ts';

/** The paper of a saved purchase, in the figures that were saved. `id` is the purchase that the person sees. */
export function purchaseDocumentContent(record: unknown, id: string): DocumentContent {
  const purchase = fieldsOf(record);
  const { bill_no: number, status, supplier_id, supplier_name: supplier } = purchase;
  // An answer for another purchase is refused, even if it is complete in itself.
  const isSelected = isUuid(id) && purchase.id === id;
  if (!isSelected || !isIdentityText(number) || !isIdentityText(status)) {
    refuse('Selected purchase identity/status is unavailable.');
  }
  const date = dayOr('Purchase date is unavailable.')(purchase.purchase_date);
  const isNamed = isIdentityText(supplier);
  // A linked supplier needs a valid id and a name. With neither link nor name the paper says that
  // none is linked; a name without a link is still printed.
  if (isPresent(supplier_id) && !(isUuid(supplier_id) && isNamed)) refuse('Supplier identity is unavailable.');

  const currency = String(purchase.currency ?? '');
  const { minor } = paperAmounts(currency, date, 'Purchase amount is invalid.');
  // The parsed value is dropped on purpose: "12.50" is checked and then printed as "12.50", not
  // rewritten.
  const amount = (value: unknown) => {
    minor(value);
    return String(value);
  };
  const rows = readRows(
    must(isFilledList, 'Purchase lines are unavailable.')(purchase.items),
    (item) => {
      // The service counts only where product_id is null or undefined.
      const { id: lineId, product_id, service_id, product_name: name, qty_exact, rate, amount: net } = fieldsOf(item);
      if (!isUuid(lineId) || !isUuid(product_id ?? service_id) || !isIdentityText(name)) {
        refuse('Purchase line identity is unavailable.');
      }
      const quantity = must(isText, 'Exact purchase quantity is unavailable.')(qty_exact);
      // Called for its check alone; the row keeps the exact text.
      saleQuantity(quantity);
      return [name, quantity, amount(rate), amount(net)];
    },
    'items',
  );
  const [total, tax] = [amount(purchase.total_exact), amount(purchase.tax_amount)];
  // The net sum is derived here: a total of 115.00 with tax of 15.00 passes on 100.00, beside the
  // line amounts.
  const words = taxInPrices(
    rows.map(([, , , net]) => minor(net)),
    minor(total) - minor(tax),
    minor(tax),
  );
  // Column positions count from 0, so widths, amount columns and the order within each row have to
  // change together. The widths add up to 523.
  return {
    kind: 'bill',
    title: say(['Purchase {number}', { number }]),
    party: isNamed ? supplier : say('No supplier linked'),
    partyLines: factLines(
      factsOf(purchase, { warehouse_id: undefined } satisfies PurchaseColumns<
        'id' | 'supplierId' | 'purchaseDate' | 'currency' | 'taxMinor'
      >),
    ),
    currency,
    date,
    columns: ['Item', 'Quantity', 'Unit cost', 'Saved line amount'],
    columnWidths: [193, 70, 130, 130],
    amountColumns: [2, 3],
    quantityColumns: [1],
    rows,
    totals: [
      ['Saved purchase total', total],
      ['Saved tax', tax],
    ],
    notes: `${words.note && `${say(words.note)}. `}${say([
      'Status: {status}. What is paid of it stands on the supplier’s page.',
      { status: say(status) },
    ])}`,
  };
}
