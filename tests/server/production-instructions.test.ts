import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { openWorkshop } from './workshop.ts';

const draftOf = async (owner: Client, text: string): Promise<Answer> => {
  const { command } = await owner.post('/ai-entry/commands', { text });
  const { draft, requirements, workflow } = await owner.post('/ai-entry/commands/prepare', { command, selections: {} });
  return {
    operation: command.operation,
    adapter: workflow.adapter,
    ...draft,
    ...(requirements.length > 0 && { requirements }),
  };
};

test('what a workshop says of its work comes as a draft of that very order', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { chair, leg, board, bom_id } = await openWorkshop(owner);
  const order = { order_no: 'MO-7', product_id: chair, bom_id, planned_qty: '20', planned_end: '2026-03-20' };
  const { id } = await owner.post('/production-orders', { ...order, planned_start: '2026-03-10' });
  await owner.post(`/production-orders/${id}/release`, {});
  const supplier = await owner.post('/suppliers', { name: 'Timber Hall' });
  const ordered = await owner.post('/purchase-orders', {
    supplier_id: supplier.id,
    items: [leg, board].map((product_id) => ({ product_id, qty: '30', unit_price: '10' })),
  });
  const [legs, boards] = ordered.items;

  const made = { operation: 'manufacturing.complete', order_id: id, order_no: 'MO-7', quantity: '5' };
  const came = { operation: 'purchase.receive', order_id: ordered.id, source_reference: ordered.order_no };
  const number = String(ordered.order_no);
  for (const [text, draft] of [
    ['produce 200 chairs', { operation: 'manufacturing.produce', bom_id, product_id: chair, planned_qty: '200' }],
    ['finished 5 of MO-7', made],
    ['produced 5 chairs', made],
    ['issued 12 legs to MO-7', { operation: 'manufacturing.issue', order_id: id, product_id: leg, quantity: '12' }],
    [
      `received ${number}`,
      { ...came, items: [legs, boards].map((line: Answer) => ({ order_line_id: line.id, qty: '30' })) },
    ],
    [`received 10 boards from ${number}`, { ...came, items: [{ order_line_id: boards.id, qty: '10' }] }],
    [
      'finished 5 of MO-9',
      // Its number can be put right there.
      { adapter: 'manufacturing', requirements: [expect.stringContaining('no such open production order')] },
    ],
  ] as const) {
    expect(await draftOf(owner, text), text).toMatchObject(draft);
  }
});
