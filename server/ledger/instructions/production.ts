import { qtyToScaled } from '../../../packages/database/offline/frame-amounts.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { BOMS } from '../production/boms.ts';
import { componentsOf, PRODUCTION_ORDERS, quantityText } from '../production/production-orders.ts';
import { ORDERS, readOrder } from '../purchases/purchase-orders.ts';
import { findNamed, type Named } from './names.ts';
import { numberOf, wordsFor } from './payments.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { placesOf } from './records.ts';
import { namedOrLatest } from './reversals.ts';

/** Orders of which something is still to come. */
const OPEN = ['partial', 'pending'] as const;

/** What is made, what goes into it, and what has come of an order to a supplier. */
export const PRODUCTION = {
  'manufacturing.produce': {
    request: () => ['POST', '/production-orders'],
    prepare(preparation) {
      const { call, date, command } = preparation;
      const { bom_name: said, quantity, planned_end, location_name } = command.manufacturing ?? {};
      const boms = BOMS.rows(call, { versions: 'current' }).filter(({ status }) => status === 'active');
      const rows = boms.map(({ id, code, product_name, product_id }) => ({
        ...{ id, name: String(product_name), secondary: code, codes: [code] },
        productId: product_id,
      }));
      const places = placesOf(preparation);
      const bom = preparation.find({ key: 'bom', kind: 'Bill of materials', said, rows });
      const place = preparation.find({
        ...{ key: 'location', kind: 'Location', said: location_name, rows: places, usual: places[0] },
      });
      const planned_qty = preparation.quantity(quantity);
      if (!bom || !place || !planned_qty) return undefined;
      const terms = { bom_id: bom.id, product_id: bom.productId, warehouse_id: place.id, planned_qty };
      const days = { date, planned_start: date, planned_end: planned_end || date };
      return { draft: { currency: call.tenant.currency, ...days, ...terms } };
    },
  },

  'manufacturing.complete': {
    request: () => ['POST', '/production-orders/-/complete'],
    prepare(preparation) {
      const { quantity: said } = preparation.command.manufacturing ?? {};
      const order = findOrder(preparation);
      const quantity = preparation.quantity(said);
      return order && quantity ? { draft: { ...termsOf(preparation, order), quantity } } : undefined;
    },
  },

  'manufacturing.issue': {
    request: () => ['POST', '/production-orders/-/material-issue'],
    prepare(preparation) {
      const { product_name: said, quantity: count } = preparation.command.manufacturing ?? {};
      const order = findOrder(preparation);
      const quantity = preparation.quantity(count);
      const rows = order ? componentsOf(preparation.call, order.id) : [];
      const goods = rows.map(({ productId: id, name }) => ({ id, name }));
      const material = order && preparation.find({ key: 'product', kind: 'Product', said, rows: goods });
      if (!order || !material || !quantity) return undefined;
      return { draft: { ...termsOf(preparation, order), product_id: material.id, quantity } };
    },
  },

  'purchase.receive': {
    request: () => ['POST', '/purchase-orders/-/receive'],
    prepare(preparation) {
      const { call, command, date } = preparation;
      const open = namedOrLatest(command.reference, (asked) =>
        OPEN.flatMap((status) => ORDERS.rows(call, { ...asked, status })),
      );
      const rows = open.map(({ id, order_no, order_date, supplier_name }) => ({
        ...{ id: String(id), name: String(order_no), codes: [numberOf(String(order_no))] },
        secondary: [order_date, supplier_name].filter(Boolean).join(' · '),
      }));
      const said = command.reference && wordsFor(command.reference, rows);
      const found = preparation.find({ key: 'document', kind: 'Purchase order', said, rows });
      if (!found) return undefined;
      const left = readOrder(call, found.id).items.flatMap((line) => {
        const qty = qtyToScaled(line.ordered_qty) - qtyToScaled(line.received_qty);
        const name = String(line.product_name ?? line.service_name);
        const goods = { product_id: line.product_id, service_id: line.service_id, order_line_id: line.id };
        return qty > 0n ? [{ id: line.id, name, goods, qty: quantityText(qty) }] : [];
      });
      const items = command.lines.flatMap(({ item_name, quantity: count }, at) => {
        const line = preparation.find({ key: `line:${at}`, kind: 'Product', said: item_name, rows: left });
        const qty = preparation.quantity(count);
        return line && qty ? [{ ...line.goods, qty }] : [];
      });
      if (items.length < command.lines.length) return undefined;
      // Whoever names no goods has got all that was still to come.
      const all = left.map(({ goods, qty }) => ({ ...goods, qty }));
      return {
        draft: {
          ...{ order_id: found.id, source_reference: found.name, currency: call.tenant.currency, date },
          items: items.length > 0 ? items : all,
        },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** The open order that is named, or the only one for the goods that are. */
function findOrder(preparation: Preparation): Named | undefined {
  const { call, command } = preparation;
  const { order_name, product_name } = command.manufacturing ?? {};
  const open = namedOrLatest(order_name, (asked) =>
    (['in_progress', 'released'] as const).flatMap((status) => PRODUCTION_ORDERS.rows(call, { ...asked, status })),
  );
  const rows = open.map(({ id, order_no, product_name: makes }) => ({
    ...{ id: String(id), name: String(order_no), secondary: String(makes), codes: [numberOf(String(order_no))] },
  }));
  const ofGoods = product_name
    ? findNamed(
        product_name,
        rows.map(({ id, secondary }) => ({ id, name: secondary })),
      ).likely
    : rows;
  const [only, ...others] = ofGoods;
  const usual = only && others.length === 0 ? rows.find(({ id }) => id === only.id) : undefined;
  return preparation.find({
    ...{ key: 'order', kind: 'Production order', said: order_name && wordsFor(order_name, rows), rows, usual },
  });
}

const termsOf = ({ call, date }: Preparation, { id, name }: Named) => ({
  ...{ currency: call.tenant.currency, date, order_id: id, order_no: name },
});
