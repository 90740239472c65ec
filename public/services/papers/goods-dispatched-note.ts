/*
 * Checks a raw delivery challan and gives back a typed note of the goods that left. The head comes
 * first, then the optional details, then the items one by one, and a single failure refuses
 * everything. Fields that aren't checked travel along in the result beside the checked ones.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import {
  checkFields,
  type Fields,
  fieldsOf,
  isFilledList,
  isIdentityText,
  isOneOf,
  isText,
  must,
  optional,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';

/** Goods that have left, as they are shown. It tells nothing of what they cost or whether they were paid. */
export interface GoodsDispatchedNote extends Fields {
  readonly challan_no: string;
  readonly day: string;
  readonly lines: readonly DispatchedGoods[];
  /** What the goods left for. */
  readonly kind: 'sale' | 'order' | 'standalone';
}

export interface DispatchedGoods extends Fields {
  readonly product_id: string;
  readonly product_name: string;
  /** Without zeros at the end. */
  readonly quantity: string;
}

/**
 * A detail may be missing, but one that is there must be text.
 */
const detail = optional(must(isText, 'Delivery challan metadata is unavailable'));
const DETAILS = {
  customer_name: detail,
  customer_address: detail,
  customer_phone: detail,
  vehicle_no: detail,
  carrier_name: detail,
  driver_name: detail,
  lr_no: detail,
  reason: detail,
  notes: detail,
  sale_id: detail,
  customer_order_id: detail,
};

/** Reads the delivery challan that was selected, or refuses it whole. */
export function readGoodsDispatchedNote(record: unknown, selectedId: string): GoodsDispatchedNote {
  const challan = must(isRecord, 'Delivery challan is unavailable')(record);
  const day = financialDate(challan.dispatch_date);
  const { id, challan_no, status, items, sale_id, customer_order_id } = challan;
  // Despite the name, drafts and void challans pass as well. The status stays in the result, so
  // whoever shows the note can tell them apart.
  const isIssued = isOneOf('draft', 'posted', 'void')(status);
  if (id !== selectedId || !isIdentityText(challan_no) || !day || !isIssued || !isFilledList(items)) {
    refuse('Delivery challan identity, date or status is unavailable');
  }
  checkFields(challan, DETAILS);
  // A challan comes from a sale or from an order, not both; this lets the kind below be chosen
  // without a conflict.
  if (sale_id && customer_order_id) refuse('Delivery challan source is inconsistent');
  const lines = readRows(items, readGoods, 'items');
  const source = customer_order_id ? 'order' : 'standalone';
  // The record is spread first, so that the checked values replace fields of the same name. A
  // challan with only a customer_order_id becomes 'order', and one with neither id 'standalone'.
  return { ...challan, challan_no, day, lines, kind: sale_id ? 'sale' : source };
}

function readGoods(item: unknown): DispatchedGoods {
  const goods = fieldsOf(item);
  const { product_id, product_name, qty_dispatched } = goods;
  // The quantity has to arrive as text; a number is refused.
  if (!isIdentityText(product_id) || !isIdentityText(product_name) || !isText(qty_dispatched)) {
    refuse('Dispatched goods are incomplete');
  }
  // The quantity as it was sent stays in qty_dispatched, beside the one made for display.
  return { ...goods, product_id, product_name, quantity: saleQuantity(qty_dispatched) };
}
