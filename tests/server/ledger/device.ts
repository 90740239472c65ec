/*
 * Lets a test act as a syncing device, and sets up a small shop with it. `device` builds
 * operations, stamps them from its own clock and sends them through the given client. `openShop`
 * pushes its records that way, then hands back their ids and a builder for sales. `sale` and
 * `purchaseOf` only build payloads: nothing reaches the server until a test pushes them.
 */
import { encodeHlc, Hlc } from '../../../packages/shared/hlc.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Answer, Client } from '../harness.ts';

/** A device that pushes what it did, as the uploader does it. */
export function device(client: Client, id = uuidv7()) {
  // One clock serves all stamps of this device. The time handed to it stands still, so any order
  // between stamps has to come from what the clock itself keeps.
  const clock = new Hlc(id);
  // The hour at which the test server's clock stands.
  const stamp = () => encodeHlc(clock.now(Date.parse('2026-03-10T07:00:00Z')));
  // The payload needs an `id`, as `entity_id` is taken from it. Each call makes a new `op_id`, so
  // to send the same operation twice, push the same object again.
  const operation = (kind: string, payload: Record<string, unknown>, type = 'CREATE') => ({
    op_id: uuidv7(),
    entity_type: kind,
    entity_id: payload.id,
    operation_type: type,
    hlc: stamp(),
    payload,
  });
  return {
    id,
    stamp,
    operation,
    push: (operations: readonly object[], epoch = 0): Promise<Answer> =>
      client.post('/sync/push', { device_id: id, data_epoch: epoch, operations }),
    /** Pushes changes that must all be taken over. */
    async do(...changes: (readonly [kind: string, payload: Record<string, unknown>])[]) {
      // Operations keep the order given, so put a change after those it refers to, as the opening
      // stock comes after its product.
      const operations = changes.map(([kind, payload]) => operation(kind, payload));
      const { results } = await client.post('/sync/push', { device_id: id, data_epoch: 0, operations });
      for (const result of results) if (result.status !== 'applied') throw new Error(JSON.stringify(result));
      return operations;
    },
    /** Everything after a cursor. */
    async pull(since = 0, epoch = 0): Promise<Answer[]> {
      const changes: Answer[] = [];
      // Asks at least once, and each further request starts at the cursor of the page before.
      for (let more = true, cursor = since; more; ) {
        const page = await client.get(`/sync/pull?since=${cursor}&limit=20&data_epoch=${epoch}`);
        changes.push(...page.changes);
        more = page.has_more;
        cursor = page.cursor;
      }
      return changes;
    },
  };
}

/** A shop with a customer and twenty bags of rice at 100 each, sold for 150. */
export async function openShop(client: Client) {
  const till = device(client);
  const [rice, buyer] = [uuidv7(), uuidv7()];
  await till.do(
    ['party', { id: buyer, party_type: 'customer', display_name: 'Ayesha Traders', opening_balance_minor: 0 }],
    ['product', { id: rice, sku: 'RICE', name: 'Rice', selling_price_minor: 15_000, cost_price_minor: 10_000 }],
    [
      'opening_stock',
      {
        id: uuidv7(),
        opening_date: '2026-03-01',
        items: [{ product_id: rice, qty: '20', unit_cost_minor: 10_000 }],
      },
    ],
  );
  // `more` comes last, so `items` in it replace the line below as a whole.
  const sale = (qty: string, more: object = {}) => ({
    id: uuidv7(),
    customer_id: buyer,
    sale_date: '2026-03-10',
    currency: 'PKR',
    discount_minor: 0,
    tax_minor: 0,
    items: [{ id: uuidv7(), product_id: rice, qty, unit_price_minor: 15_000 }],
    ...more,
  });
  return { till, rice, buyer, sale };
}

/** Goods bought for cash at 100 each. */
export const purchaseOf = (productId: string, qty: string) => ({
  id: uuidv7(),
  supplier_id: null,
  purchase_date: '2026-03-10',
  currency: 'PKR',
  tax_rate_ppm: 0,
  items: [{ id: uuidv7(), product_id: productId, qty, unit_cost_minor: 10_000 }],
});
