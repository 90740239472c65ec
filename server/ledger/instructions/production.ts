/*
 * Turns commands about bills of materials, production orders, material planning and deliveries
 * from suppliers into drafts for the forms. An entry gives the request against which access is
 * checked and a prepare step, which matches the names in the command to rows read from the books
 * and returns undefined when a record or figure it needs is not settled. The three entries for
 * bills and the two for costs come from shared builders, since they differ only in path, rows or
 * figures. Work on an existing order finds it through findOrder, and termsOf writes the order's
 * part of the draft. findCompletion serves callers that need finished goods already booked.
 */
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { BOMS } from '../production/boms.ts';
import { componentsOf, PRODUCTION_ORDERS, readProductionOrder } from '../production/production-orders.ts';
import { readProductionSettings } from '../production/production-settings.ts';
import { ORDERS, readOrder } from '../purchases/purchase-orders.ts';
import { showPage } from './assets.ts';
import { findNamed, type Named } from './names.ts';
import { codesOf, wordsFor } from './payments.ts';
import { figureIn, type Kind, type Preparation, type Preparer } from './preparation.ts';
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
      if (!command.manufacturing) return showPage(preparation);
      const { bom_name: said, quantity, planned_end, location_name } = command.manufacturing;
      // Only an active bill can be produced from, so drafts are dropped before names are matched
      // and can never be offered.
      const boms = BOMS.rows(call, { versions: 'current' }).filter(({ status }) => status === 'active');
      // People name the product or the code, so the product's name is the row's name. The
      // product's own id rides along, because id is that of the bill and the draft needs both.
      const rows = boms.map(({ id, code, product_name, product_id }) => ({
        id,
        name: String(product_name),
        secondary: code,
        codes: [code],
        productId: product_id,
      }));
      // The first place doubles as the usual one, so a command that names no location still has a
      // candidate.
      const places = placesOf(preparation);
      const bom = preparation.find({ key: 'bom', kind: 'Bill of materials', said, rows });
      const place = preparation.find({
        key: 'location',
        kind: 'Location',
        said: location_name,
        rows: places,
        usual: places[0],
      });
      // The quantity is asked for before the check below, so an unknown bill or place doesn't keep
      // it from being looked at in the same pass.
      const planned_qty = preparation.quantity(quantity, bom && { id: String(bom.productId), name: bom.name });
      if (!bom || !place || !planned_qty) return undefined;
      const terms = { bom_id: bom.id, product_id: bom.productId, warehouse_id: place.id, planned_qty };
      // An end that is null, missing or empty falls back to the day of the command: the order then
      // starts and ends on one day.
      const days = { date, planned_start: date, planned_end: planned_end || date };
      return { draft: { currency: call.tenant.currency, ...days, ...terms } };
    },
  },

  'manufacturing.complete': {
    request: () => ['POST', '/production-orders/-/complete'],
    prepare(preparation) {
      const { quantity: said } = preparation.command.manufacturing ?? {};
      const order = findOrder(preparation);
      // The product comes from the order that was found, not from the command, so the quantity is
      // read for what the order makes.
      const quantity = preparation.quantity(said, order?.product);
      return order && quantity ? { draft: { ...termsOf(preparation, order), quantity } } : undefined;
    },
  },

  'manufacturing.issue': {
    request: () => ['POST', '/production-orders/-/material-issue'],
    prepare(preparation) {
      const { product_name: said, quantity: count } = preparation.command.manufacturing ?? {};
      const order = findOrder(preparation);
      // Only components of this order can be issued. Without an order there are none to choose
      // from, and the search for the material below is skipped too.
      const rows = order ? componentsOf(preparation.call, order.id) : [];
      const goods = rows.map(({ productId: id, name }) => ({ id, name }));
      const material = order && preparation.find({ key: 'product', kind: 'Product', said, rows: goods });
      const quantity = preparation.quantity(count, material);
      if (!order || !material || !quantity) return undefined;
      return { draft: { ...termsOf(preparation, order), product_id: material.id, quantity } };
    },
  },

  'manufacturing.labor': cost('labor', ({ minutes, rate }, preparation) => ({
    minutes: preparation.amount(minutes, 'Say how many minutes were worked.'),
    rate: preparation.amount(rate, 'Say what an hour of it costs.'),
  })),
  'manufacturing.overhead': cost('overhead', ({ basis, rate }, preparation) => ({
    basis: preparation.quantity(basis),
    rate: preparation.amount(rate, 'Say the rate of the overhead.'),
  })),

  'manufacturing.bomrevision': version('bomrevision', 'BOM version'),
  'manufacturing.bomedit': version('bomedit', 'Draft BOM'),
  'manufacturing.bomactivate': version('bomactivate', 'Draft BOM'),

  'manufacturing.mrp': {
    request: () => ['POST', '/mrp/run'],
    prepare(preparation) {
      const { call, command } = preparation;
      const { planning_horizon_days } = readProductionSettings(call);
      // The horizon in the command comes before the one in the settings. The setting is turned
      // into text so that both take the same way through figureIn.
      const days = Number(figureIn(command.manufacturing?.basis ?? String(planning_horizon_days)));
      // What is no number becomes NaN, which isInteger refuses along with fractions: 30 passes,
      // while 0, 2.5 and 3651 lead to the question.
      if (!Number.isInteger(days) || days < 1 || days > 3650) {
        return preparation.need('Choose a whole horizon from 1 to 3650 days.');
      }
      return { draft: { currency: call.tenant.currency, horizon_days: days } };
    },
  },

  'purchase.receive': {
    request: () => ['POST', '/purchase-orders/-/receive'],
    prepare(preparation) {
      const { call, command, date } = preparation;
      // Rows are read once for each status and joined, so orders received in part come before
      // those still pending.
      const open = namedOrLatest(command.reference, (asked) =>
        OPEN.flatMap((status) => ORDERS.rows(call, { ...asked, status })),
      );
      const rows = open.map(({ id, order_no, order_date, supplier_name }) => ({
        id: String(id),
        name: String(order_no),
        codes: codesOf(String(order_no)),
        secondary: [order_date, supplier_name].filter(Boolean).join(' · '),
      }));
      // Without a reference, said stays empty and the search has only the rows to go by.
      const said = command.reference && wordsFor(command.reference, rows);
      const found = preparation.find({ key: 'document', kind: 'Purchase order', said, rows });
      if (!found) return undefined;
      // What is still to come, line by line. The subtraction is done on scaled bigints, so
      // fractions don't drift: 10 ordered and 4 received leave 6. A line received in full, or
      // beyond what was ordered, gives zero or less and drops out.
      const left = readOrder(call, found.id).items.flatMap((line) => {
        const qty = qtyToScaled(line.ordered_qty) - qtyToScaled(line.received_qty);
        const name = String(line.product_name ?? line.service_name);
        const goods = { product_id: line.product_id, service_id: line.service_id, order_line_id: line.id };
        return qty > 0n ? [{ id: line.id, name, goods, qty: quantityText(qty) }] : [];
      });
      // The position in the command makes the key, so the answer for one line isn't taken for
      // another's.
      const items = command.lines.flatMap(({ item_name, quantity: count }, at) => {
        const line = preparation.find({ key: `line:${at}`, kind: 'Product', said: item_name, rows: left });
        // The id of the row is that of the order line. It is replaced by the product's, since the
        // quantity is read for goods.
        const qty = preparation.quantity(count, line && { ...line, id: String(line.goods.product_id) });
        return line && qty ? [{ ...line.goods, qty }] : [];
      });
      // One line that isn't settled holds back the whole draft: with two named and one found, 1 <
      // 2 ends here. Without this check, a command whose lines all failed would have no items and
      // be taken below as receiving everything.
      if (items.length < command.lines.length) return undefined;
      // Whoever names no goods has got all that was still to come.
      const all = left.map(({ goods, qty }) => ({ ...goods, qty }));
      // Named goods go in with the quantities that were said, and the rest of the order stays out
      // of the draft.
      return {
        draft: {
          order_id: found.id,
          source_reference: found.name,
          currency: call.tenant.currency,
          date,
          items: items.length > 0 ? items : all,
        },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

type Terms = NonNullable<Preparation['command']['manufacturing']>;

/** What the work on an order has cost. */
function cost(
  path: 'labor' | 'overhead',
  figuresOf: (terms: Terms, preparation: Preparation) => Readonly<Record<string, string | undefined>>,
): Preparer {
  return {
    request: () => ['POST', `/production-orders/-/${path}`],
    prepare(preparation) {
      const order = findOrder(preparation);
      // The figures are read even when no order was found, so that what is missing among them
      // comes up in the same pass.
      const figures = figuresOf(preparation.command.manufacturing ?? {}, preparation);
      // A figure that is missing is only an undefined member of the record, which the spread would
      // carry into the draft unnoticed. Hence isComplete is asked, and asked after figuresOf has
      // run.
      return order && preparation.isComplete ? { draft: { ...termsOf(preparation, order), ...figures } } : undefined;
    },
  };
}

/** One version of a bill of materials. Only a draft changes; a new revision is made from the version in force. */
function version(action: 'bomrevision' | 'bomedit' | 'bomactivate', kind: Kind): Preparer {
  // Method and the end of the path for each action: bomedit gives PUT /boms/-, and bomactivate
  // gives POST /boms/-/activate.
  const step = {
    bomrevision: ['POST', '/revisions'],
    bomedit: ['PUT', ''],
    bomactivate: ['POST', '/activate'],
  } as const;
  const [method, path] = step[action];
  return {
    request: () => [method, `/boms/-${path}`],
    prepare(preparation) {
      const { call, command } = preparation;
      const all = BOMS.rows(call, { versions: 'current' });
      // Editing and activating take drafts only. A revision takes the active version, or any
      // version of a code that has no active one. With A v1 active, A v2 a draft and B v1 a draft,
      // a revision can start from A v1 or B v1, while an edit can choose A v2 or B v1.
      const isWanted = ({ code, status }: (typeof all)[number]) =>
        action !== 'bomrevision'
          ? status === 'draft'
          : status === 'active' || !all.some((other) => other.code === code && other.status === 'active');
      // Versions of one bill share product and code, so the version number in secondary is what
      // tells them apart. The code stands twice: in codes for matching, and by itself for the
      // draft.
      const rows = all.filter(isWanted).map(({ id, code, version: number, product_name }) => ({
        id,
        name: String(product_name),
        secondary: `${code} v${number}`,
        codes: [code],
        code,
      }));
      const bom = preparation.find({ key: 'bom', kind, said: command.manufacturing?.bom_name, rows });
      if (!bom) return undefined;
      return { draft: { action, bom_id: bom.id, bom_code: bom.code, currency: call.tenant.currency } };
    },
  };
}

/** Finished goods of the order that is named, as far as nobody has taken them back. */
export function findCompletion(preparation: Preparation): string | undefined {
  const { call, command } = preparation;
  const said = command.manufacturing?.order_name;
  // Completed orders count as well as those in progress, because goods can be finished in parts
  // before the order is done.
  const orders = namedOrLatest(said, (asked) =>
    (['in_progress', 'completed'] as const).flatMap((status) => PRODUCTION_ORDERS.rows(call, { ...asked, status })),
  );
  // An order gives one row for each completion that has no reversal. These rows share the order's
  // number as name and code, so quantity, product and day in secondary must distinguish them.
  const rows = orders.flatMap(({ id: order, order_no, product_name }) =>
    readProductionOrder(call, String(order)).completions.flatMap(({ id, quantity, completed_date, reversal_id }) =>
      reversal_id
        ? []
        : {
            id: String(id),
            name: String(order_no),
            codes: codesOf(String(order_no)),
            secondary: `${quantity} ${product_name} · ${completed_date}`,
          },
    ),
  );
  return preparation.find({
    key: 'completion',
    kind: 'Production completion',
    rows,
    said: said && wordsFor(said, rows),
  })?.id;
}

/** The open order that is named, or the only one for the goods that are. */
function findOrder(preparation: Preparation): (Named & { readonly product: Named }) | undefined {
  const { call, command } = preparation;
  const { order_name, product_name } = command.manufacturing ?? {};
  // Both statuses count as open here: released orders and those in progress.
  const open = namedOrLatest(order_name, (asked) =>
    (['in_progress', 'released'] as const).flatMap((status) => PRODUCTION_ORDERS.rows(call, { ...asked, status })),
  );
  const rows = open.map(({ id, order_no, product_name: makes, product_id }) => ({
    id: String(id),
    product: { id: String(product_id), name: String(makes) },
    name: String(order_no),
    secondary: String(makes),
    codes: codesOf(String(order_no)),
  }));
  // Goods are matched by what the order makes, but the rows keep the order's id, so that a match
  // leads back to the order. When no goods are named, all open orders stay in.
  const ofGoods = product_name
    ? findNamed(
        product_name,
        rows.map(({ id, secondary }) => ({ id, name: secondary })),
      ).likely
    : rows;
  const [only, ...others] = ofGoods;
  // A usual order exists only if exactly one is left. With two open orders for chairs and one for
  // tables, "tables" settles it and "chairs" doesn't. The full row is looked up again, since the
  // matched rows lack product and codes.
  const usual = only && others.length === 0 ? rows.find(({ id }) => id === only.id) : undefined;
  return preparation.find({
    key: 'order',
    kind: 'Production order',
    said: order_name && wordsFor(order_name, rows),
    rows,
    usual,
  });
}

/**
 * What drafts on an existing order have in common. The order's number goes along with its id as
 * order_no.
 */
const termsOf = ({ call, date }: Preparation, { id, name }: Named) => ({
  currency: call.tenant.currency,
  date,
  order_id: id,
  order_no: name,
});
