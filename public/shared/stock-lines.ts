/**
 * The goods of a large shop as the server tells them to the shell: one text for each, read when somebody looks at it. A phone
 * takes in twenty thousand of them in an eighth of the time that as many records need, and nobody's scrolling stands still.
 */

/** An item by the costs at which its stock came. Quantities and amounts are exact texts. */
export interface ValuedItem {
  readonly product_id: string;
  readonly units: string;
  readonly cost_value: string;
  readonly layer_count: number;
  readonly costing_method: string;
  readonly sku: string | null;
  readonly name: string;
}

/** What can be sold of an item, as exact text. */
export interface SellableItem {
  readonly id: string;
  readonly sellable_qty_exact: string;
  readonly sku: string | null;
}

const BETWEEN = '\t';

const written = (...parts: readonly unknown[]): string =>
  parts.map((part) => String(part ?? '').replaceAll(BETWEEN, ' ')).join(BETWEEN);

export const writeValuedItem = (item: ValuedItem): string =>
  written(item.product_id, item.units, item.cost_value, item.layer_count, item.costing_method, item.sku, item.name);

export function readValuedItem(line: string): ValuedItem {
  const [product_id = '', units = '', cost_value = '', layers = '', costing_method = '', sku = '', name = ''] =
    line.split(BETWEEN);
  return {
    product_id,
    units,
    cost_value,
    layer_count: Number(layers || Number.NaN),
    costing_method,
    sku: sku || null,
    name,
  };
}

export const writeSellableItem = ({ id, sellable_qty_exact, sku }: SellableItem): string =>
  written(id, sellable_qty_exact, sku);

export function readSellableItem(line: string): SellableItem {
  const [id = '', sellable_qty_exact = '', sku = ''] = line.split(BETWEEN);
  return { id, sellable_qty_exact, sku: sku || null };
}

/** The item's id in a line. The rest of the line is read only when it is needed. */
export const productIn = (line: string): string => line.slice(0, line.indexOf(BETWEEN));
