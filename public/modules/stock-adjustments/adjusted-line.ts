import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { decimalUnits, isDecimal, isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import type { Choice } from '../../components/choices.ts';
import type { LineColumn } from '../../components/line-editor.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { movementQuantity, quantityAfter } from '../../services/inventory-values.ts';

/** A product whose stock is put right. Texts as typed. */
export interface AdjustedLine {
  readonly product_id: string;
  readonly name: string;
  /** What the book said when the line was made, and once it has a count, when that was begun. */
  on_hand: string;
  /** How much a count has found. */
  counted: string;
  /** By how much an adjustment that is no count changes the stock. */
  change: string;
  /** What one piece of the found goods is worth, where the product has no cost on record. */
  unit_cost: string;
}

const QTY_DECIMALS = 4;

export function adjustedLine(product: Choice, typed: Partial<AdjustedLine> = {}): AdjustedLine {
  const { id, name, sku, sellable_qty_exact: here, stock_qty_exact: everywhere } = product;
  const on_hand = movementQuantity(here ?? everywhere);
  return { product_id: id, name: nameOf({ name, sku }), on_hand, counted: '', change: '', unit_cost: '', ...typed };
}

/** A product as the form offers it. */
export const nameOf = ({ name, sku }: Fields): string => (sku ? `${name} (${sku})` : String(name));

export const adjustedColumns = (isCount: boolean): readonly LineColumn<AdjustedLine>[] => [
  { label: 'Product', isText: true, show: ({ name }) => name },
  { label: 'On hand', show: ({ on_hand }) => on_hand },
  isCount
    ? { label: 'Counted quantity', field: 'counted', check: countedOf }
    : { label: 'Change', field: 'change', isSigned: true, check: changeOf },
  ...(isCount
    ? []
    : [
        {
          label: 'Afterwards',
          show: ({ on_hand, change }: AdjustedLine) => quantityAfter(on_hand, change.trim() || '0'),
        },
      ]),
  { label: 'Unit cost', field: 'unit_cost', hint: 'If none on record', check: costOf },
];

/** The line as it is sent. Refuses what can't be posted. */
export function itemOf(line: AdjustedLine, isCount: boolean): Fields {
  const unit_cost = costOf(line);
  const quantity = isCount
    ? { counted_qty: countedOf(line), expected_qty: line.on_hand }
    : { qty_delta: changeOf(line) };
  return { product_id: line.product_id, ...quantity, ...(unit_cost && { unit_cost }) };
}

/** Lets a count follow what came and went since. Where less than nothing would be left, it has to be counted again. */
export function followStock(line: AdjustedLine, onHand: string): void {
  const units = (text: string) =>
    (decimalUnits(text.replace('-', ''), QTY_DECIMALS) ?? 0n) * (text[0] === '-' ? -1n : 1n);
  const left = units(line.counted.trim()) + units(onHand) - units(line.on_hand);
  line.counted = left < 0n ? '' : quantityText(left);
  line.on_hand = onHand;
}

function countedOf({ counted }: AdjustedLine): string {
  const text = counted.trim();
  if (!isDecimal(text) || decimalUnits(text, QTY_DECIMALS) === undefined) {
    throw new Error('Write each count as a number, 0 or more.');
  }
  return text;
}

function changeOf({ change }: AdjustedLine): string {
  const text = change.trim();
  const units = isSignedDecimal(text) ? decimalUnits(text.replace('-', ''), QTY_DECIMALS) : undefined;
  if (!units) throw new Error('Write for each product how many are gone or were found.');
  return text;
}

function costOf({ unit_cost }: AdjustedLine): string {
  const text = unit_cost.trim();
  if (text && !isDecimal(text)) throw new Error('Enter the unit cost as a plain amount, for example 42.50.');
  return text;
}
