/*
 * Turns what the server answers about production orders into the plain values that lists and forms
 * show. The row types are derived from the readers, so a field added to a reader appears in its
 * type by itself. Identities and the texts a row can't do without are checked and refused with one
 * common message, while descriptive fields fall back to empty text. Quantities become text here,
 * and an order's cost is formatted in its own currency.
 */
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { ownText, type Phrase } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import {
  type Fields,
  fieldsOf,
  isIdentityText,
  isList,
  must,
  readFields,
  readRows,
  refuse,
  sameId,
} from '../../services/answers/answer-reading.ts';
import {
  productionCostTotal,
  productionMoneyText,
  productionQuantityText,
} from '../../services/manufacturing-values.ts';

/** An order to make goods, as the lists show it. */
export type ProductionOrderRow = ReturnType<typeof readOrderRow>;

/** The order with its materials, and with what was finished of it. */
export type ProductionOrderDetail = ReturnType<typeof readOrderDetail>;

export type Material = ReturnType<typeof readMaterial>;
export type Receipt = ReturnType<typeof readReceipt>;

const UNAVAILABLE = 'The selected production order is unavailable.';
const text = must(isIdentityText, UNAVAILABLE);
const list = must(isList, UNAVAILABLE);

/**
 * An order can be posted to in `released` and `in_progress` only, as `isOpen` has it. A new state
 * needs an entry here for its badge, and a decision there.
 */
const STATES: Readonly<Record<string, readonly [name: Phrase, tone: BadgeTone]>> = {
  planned: ['Planned', 'plain'],
  released: ['Released', 'info'],
  in_progress: ['In progress', 'warn'],
  completed: ['Completed', 'ok'],
  cancelled: ['Cancelled', 'danger'],
};

export function stateBadge({ status }: Pick<ProductionOrderRow, 'status'>): TrustedMarkup {
  // For a status not in the table both names stay undefined, and the server's own word is shown
  // instead of a badge.
  const [name, tone] = STATES[status] ?? [];
  return name ? badge(name, tone) : ownText(status);
}

/** Something can be posted to it. */
export const isOpen = ({ status }: Pick<ProductionOrderRow, 'status'>): boolean =>
  status === 'released' || status === 'in_progress';

/**
 * Also reads the order inside a detail answer, so list and detail show the same figures for it.
 */
export function readOrderRow(row: unknown) {
  const order = fieldsOf(row);
  return {
    ...readFields(order, { id: text, order_no: text, status: text }),
    product: String(order.product_name ?? ''),
    planned: productionQuantityText(order.planned_qty),
    made: productionQuantityText(order.completed_qty),
    cost: costText(productionCostTotal(order), String(order.currency ?? '')),
  };
}

/** "—" for a cost that isn't known, never nothing. */
export const costText = (minor: unknown, currency: string): string =>
  fmt.money(productionMoneyText(minor, currency), currency);

export function readOrderDetail(answer: unknown, id: string) {
  const { production_order, components, completions } = fieldsOf(answer);
  // Checked before anything else is read, so that the materials of another order are never shown
  // or posted against under this id.
  if (!sameId(fieldsOf(production_order).id, id)) refuse(UNAVAILABLE);
  return {
    order: readOrderRow(production_order),
    materials: readRows(list(components), readMaterial, 'components'),
    receipts: readRows(list(completions), readReceipt, 'completions'),
  };
}

/**
 * The id is that of the product, not of the line in the order. `is_automatic` has to be exactly
 * true: a 1 or the text "true" counts as not automatic, and the material is then expected to be
 * issued by hand.
 */
function readMaterial(row: unknown) {
  const { product_id, name, sku, required_qty, issued_qty, is_automatic, status } = fieldsOf(row);
  return {
    id: text(product_id),
    name: text(name),
    sku: String(sku ?? ''),
    required: productionQuantityText(required_qty),
    issued: productionQuantityText(issued_qty),
    /** Taken by itself when goods are finished. */
    isAutomatic: is_automatic === true,
    status: String(status ?? ''),
  };
}

/**
 * The cost stays as the raw amount in minor units, since a receipt is read here without a
 * currency; `costText` can format it. `reversedOn` is undefined for a receipt that stands, and
 * empty text for one reversed without a date, so compare with undefined instead of testing for
 * truth.
 */
function readReceipt(row: unknown) {
  const receipt: Fields = fieldsOf(row);
  return {
    id: text(receipt.id),
    date: text(receipt.completed_date),
    quantity: productionQuantityText(receipt.quantity),
    cost: receipt.total_cost_minor,
    reversedOn: receipt.reversal_id ? String(receipt.reversal_date ?? '') : undefined,
  };
}
