import { expect } from 'vitest';
import { dice } from '../fakes/dice.ts';
import { type Answer, type Client, RefusedCall, test } from './harness.ts';
import { balances, expectAgreement } from './proved.ts';
import { storekeeper, worth } from './storekeeper.ts';
import { openWorkshop, WIP } from './workshop.ts';

/** Stools of two posts each, beside what the workshop has. */
async function openBench(owner: Client) {
  const { bom } = await openWorkshop(owner);
  const product = async (name: string) =>
    (await owner.post('/products', { name, selling_price: '90', purchase_price: '5' })).id as string;
  const [stool, post] = [await product('Stool'), await product('Post')];
  const lines = [{ component_product_id: post, quantity: '2', scrap_percent: '0' }];
  const { id: bom_id } = await owner.post('/boms', { ...bom, product_id: stool, code: 'STOOL', lines });
  const order = { product_id: stool, bom_id, planned_start: '2026-03-10', planned_end: '2026-04-30' };
  return {
    stool,
    post,
    buy: (product_id: string, qty: number, unit_cost: string) =>
      owner.post('/purchases', { tax_rate_ppm: 0, items: [{ product_id, qty: String(qty), unit_cost }] }),
    async begin(order_no: string, planned_qty: string) {
      const { id } = await owner.post('/production-orders', { ...order, order_no, planned_qty });
      await owner.post(`/production-orders/${id}/release`, {});
      return (action: string, body: object): Promise<Answer> => owner.post(`/production-orders/${id}/${action}`, body);
    },
    undo: (id: string) => owner.post(`/production-completions/${id}/reverse`, { reason: 'Counted wrongly' }),
  };
}

/** Closes the month before, and gives what its books say. */
async function closeMarch(owner: Client) {
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const march = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2026-03-01');
  await owner.post(`/fiscal-periods/${march.id}/close`, {});
  return () => owner.get('/ledger/trial-balance?as_of=2026-03-31');
}

test.for([
  ['FIFO', 3],
  ['LIFO', 4],
  ['WAC', 5],
] as const)(
  '%s: after any step stock, work in progress and cost are what a count by hand says (seed %i)',
  async ([method, seed], { server }) => {
    const owner = await server.signUp({ currency: 'PKR' });
    await owner.put('/settings/costing-method', { costing_method: method });
    const { stool, post, buy, begin, undo } = await openBench(owner);
    const { below, pick } = dice(seed);
    const [posts, stools] = [storekeeper(method), storekeeper(method)];
    const [others = ''] = await balances(owner, '1200');
    const PLANNED = 12;
    const order = async (no: string) => ({
      act: await begin(no, String(PLANNED)),
      issued: [] as number[],
      made: 0,
      open: 0,
    });
    const orders = [await order('A'), await order('B')];
    const completions: { id: string; qty: number; cost: number; order: (typeof orders)[number]; sold: number }[] = [];
    let sold = 0;
    let refused = 0;

    const steps = {
      async buy() {
        const [qty, cost] = [2 + below(9), 300 + below(900)];
        const { id } = await buy(post, qty, String(cost / 100));
        posts.bring('', id, '', Array(qty).fill(cost));
      },
      async issue() {
        const [order, qty] = [pick(orders), 1 + below(6)];
        const { id } = await order.act('material-issue', { product_id: post, quantity: String(qty) });
        const cost = worth(posts.take('', qty, id));
        order.issued.push(...Array(qty).fill(cost / qty));
        order.open += cost;
      },
      async work() {
        const order = pick(orders);
        await order.act('labor', { minutes: '30', rate_minor: '2000' });
        order.open += 1000;
      },
      async complete() {
        const [order, qty] = [pick(orders), 1 + below(3)];
        const { id } = await order.act('complete', { quantity: String(qty) });
        order.made += qty;
        // The posts of the other stools lie on the bench.
        const waiting = order.made === PLANNED ? [] : order.issued.slice(2 * order.made);
        const cost = order.open - waiting.reduce((sum, one) => sum + one, 0);
        order.open -= cost;
        stools.bring('', id, '', Array(qty).fill(cost / qty));
        completions.push({ id, qty, cost, order, sold });
      },
      async sell() {
        const qty = 1 + below(2);
        const items = [{ product_id: stool, qty: String(qty), unit_price: '90' }];
        const { id } = await owner.post('/sales', { tax_rate_ppm: 0, amount_received: String(90 * qty), items });
        sold += worth(stools.take('', qty, id));
      },
      async undo() {
        const at = below(completions.length || 1);
        const completion = completions[at];
        // What was sold since gets the cost that it has without them: the test of stock and days counts that.
        if (!completion || completion.sold !== sold) return;
        const { id, qty, cost, order } = completion;
        await undo(id);
        completions.splice(at, 1);
        sold += worth(stools.take('', qty, id, { document: id, brought: cost })) - cost;
        order.made -= qty;
        order.open += cost;
      },
    };

    let march: (() => Promise<Answer>) | undefined;
    let closed: Answer;
    for (let step = 0; step < 80; step++) {
      if (step === 40) {
        server.pass({ days: 22 });
        march = await closeMarch(owner);
        closed = await march();
      }
      const name = pick([
        'buy',
        'buy',
        'issue',
        'issue',
        'issue',
        'work',
        'complete',
        'complete',
        'sell',
        'undo',
      ] as const);
      await steps[name]().catch((error) => {
        if (!(error instanceof RefusedCall) || error.status >= 500) throw error;
        refused += 1;
      });
      const open = orders.reduce((sum, order) => sum + order.open, 0);
      const counted = [Number(others) * 100 + posts.worth() + stools.worth(), open, sold];
      const booked = (await balances(owner, '1200', WIP, '5000')).map((one) => Number(one) * 100);
      // Averages are rounded.
      for (const [at, amount] of booked.entries()) {
        expect(Math.abs(amount - (counted[at] ?? 0)), `${name} in step ${step}, account ${at}`).toBeLessThan(6);
      }
    }
    expect(refused).toBeLessThan(40);
    expect(await march?.()).toEqual(closed);
    await expectAgreement(owner);
  },
);
