/*
 * Prepares stock adjustments and transfers between locations. Places and product lines are looked
 * up through the preparation, which collects the questions still open, and a proposal is returned
 * once the places and lines are known. It holds a draft for the form and a posting with the same
 * facts under the field names of the endpoint. countedLines serves both instructions and is
 * exported for use elsewhere.
 */
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { findNamed, type Named } from './names.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { type Item, itemsOf, placesOf } from './records.ts';

/** What was counted, came or went missing, and what goes from one place to another. */
export const GOODS = {
  'inventory.adjust': {
    request: () => ['POST', '/stock-adjustments'],
    prepare(preparation) {
      const { stock } = preparation.command;
      const places = placesOf(preparation);
      const place = findPlace(preparation, 'from', stock?.from_location_name, places, places[0]);
      const lines = countedLines(preparation);
      // The sign goes before the quantity: 5 becomes "5" for an increase and "-5" for a decrease.
      // The empty string is a valid sign, so the test below compares with undefined instead of
      // checking for a falsy value. A count has no sign and is told apart by isCount.
      const change = { increase: '', decrease: '-', count: undefined }[stock?.mode ?? ''];
      const isCount = stock?.mode === 'count';
      if (change === undefined && !isCount) {
        return preparation.need('Choose whether the stock grew, shrank or was counted.');
      }
      if (!place || !lines) return undefined;
      const { date } = preparation;
      // A count states what is there now, a change states the difference; an item carries one or
      // the other.
      const items = lines.map(({ item, quantity }) =>
        isCount ? { product_id: item.id, quantity } : { product_id: item.id, qty_delta: `${change}${quantity}` },
      );
      return {
        draft: { mode: isCount ? 'count' : 'change', source_location_id: place.id, date, items },
        posting: {
          path: '/stock-adjustments',
          body: {
            reason: 'Stock adjustment',
            warehouse_id: place.id,
            adjustment_date: date,
            items: items.map(({ quantity, ...item }) => ({ ...item, ...(isCount && { counted_qty: quantity }) })),
          },
        },
      };
    },
  },

  'inventory.transfer': {
    request: () => ['POST', '/stock-transfers'],
    prepare(preparation) {
      const { stock } = preparation.command;
      const places = placesOf(preparation);
      if (places.length < 2) {
        // Its page adds one.
        preparation.workflow = { ...preparation.workflow, adapter: 'workflow' };
        return preparation.need('Add a second location first.');
      }
      // "To the godown": from the main place. "From the godown": to it.
      const [main] = places;
      // The destination has to be found before the origin, because the origin's default depends on
      // it. The main place is the default destination only when an origin was named; with neither
      // named, the destination has no default.
      const to = findPlace(
        preparation,
        'to',
        stock?.to_location_name,
        places,
        stock?.from_location_name ? main : undefined,
      );
      // Both searches use the same rows, since places are compared as objects and not by id. If
      // the goods go to the main place, it can't be the default origin as well.
      const from = findPlace(preparation, 'from', stock?.from_location_name, places, to === main ? undefined : main);
      const lines = countedLines(preparation);
      // Two places that weren't found are equal too, so `from` is tested first and they don't
      // count as the same location.
      if (from && from === to) return preparation.need('Choose two different locations.');
      if (!from || !to || !lines) return undefined;
      const { date } = preparation;
      const items = lines.map(({ item, quantity }) => ({ product_id: item.id, quantity }));
      return {
        draft: { source_location_id: from.id, destination_location_id: to.id, date, items },
        posting: {
          path: '/stock-transfers',
          body: {
            from_warehouse_id: from.id,
            to_warehouse_id: to.id,
            transfer_date: date,
            reason: 'Stock transfer',
            items: items.map(({ product_id, quantity: qty }) => ({ product_id, qty })),
          },
        },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** Most people have one shop, and call it that. */
const SHOP = /^(?:(?:the|my|main) )*(?:shop|store|dukaa?n|دکان)$/i;

function findPlace(
  preparation: Preparation,
  key: 'from' | 'to',
  said: string | null | undefined,
  rows: readonly Named[],
  usual: Named | undefined,
): Named | undefined {
  // "My shop" means the first location, unless a location really goes by that name. The search
  // then gets no name and the first row as its default, while the spoken words are still passed
  // along.
  const isShop = said && SHOP.test(said.trim()) && !findNamed(said, rows).meant;
  const terms = isShop ? { said: null, usual: rows[0] } : { said, usual };
  const side = preparation.command.operation === 'inventory.transfer' ? key : undefined;
  return preparation.find({ key, kind: 'Location', rows, words: said, side, ...terms });
}

/**
 * Reads the lines as pairs of product and quantity, or returns undefined if even one is
 * incomplete, so a partial list is never proposed.
 */
export function countedLines(preparation: Preparation) {
  const { lines } = preparation.command;
  // Products that aren't counted have no stock to move and can't be chosen here.
  const goods = itemsOf(preparation).filter(({ isCounted }) => isCounted);
  if (lines.length === 0) return preparation.need('Say which product, and how much of it.');
  // A failed line doesn't end the loop, so the questions of later lines come up in the same pass.
  // The index in the key keeps the answers of the lines apart.
  const read = lines.flatMap(({ item_name: said, quantity: count }, at) => {
    const item = preparation.find<Item>({ key: `line:${at}`, kind: 'Product', said, rows: goods });
    const quantity = preparation.quantity(count, item);
    return item && quantity ? [{ item, quantity }] : [];
  });
  return read.length === lines.length ? read : undefined;
}
