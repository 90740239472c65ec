/*
 * Copies the data folder of a running server in the middle of a burst of writes and starts a
 * second server on the copy. Sales, payments and device pushes go out together, and the copy is
 * made at the 25th answer. The second server must know those 25 answers, and after the whole burst
 * is sent again it must hold each write exactly once.
 */
import { randomUUID } from 'node:crypto';
import { cpSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect } from 'vitest';
import { type Answer, startTestServer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { expectAgreement } from './proved.ts';

const EACH = 25;

test('whatever was answered is there, once, when the server dies at that moment', async ({ server }) => {
  const owner = await server.signUp();
  const { buyer: customer_id, rice, till, sale } = await openShop(owner);
  const goods = { customer_id, items: [{ product_id: rice, qty: '0.1', unit_price: '150' }] };
  const payment = { party_id: customer_id, amount: '1', payment_method: 'cash' };
  const device = { device_id: till.id, data_epoch: 0 };
  // Three kinds times 25 gives 75 writes. Ids and operations are made once, so the second sending
  // repeats the very same bodies.
  const writes = Array.from({ length: EACH }, (): [path: string, body: object][] => [
    ['/sales', { ...goods, id: randomUUID() }],
    ['/payments', { ...payment, id: randomUUID() }],
    ['/sync/push', { ...device, operations: [till.operation('sale', sale('0.1'))] }],
  ]).flat();
  const keyOf = (at: number) => ({ 'idempotency-key': `write-${at}` });

  const dataDir = await mkdtemp(join(tmpdir(), 'zarlen-'));
  const answered = new Map<number, Answer>();
  const send = async ([path, body]: [string, object], at: number) => {
    const answer = await owner.post(path, body, keyOf(at));
    // Answers that come after the copy are not recorded, since the copy need not contain their
    // writes.
    if (answered.size === EACH) return;
    answered.set(at, answer);
    // The server shares this thread: it writes nothing meanwhile, so these are the files that a sudden end leaves.
    if (answered.size === EACH) cpSync(server.dataDir, dataDir, { recursive: true });
  };
  await Promise.all(writes.map(send));

  const next = await startTestServer({ dataDir });
  try {
    const again = next.visitor();
    await again.post('/auth/login', owner);
    for (const [at, answer] of answered) {
      const [path, body] = writes[at] ?? ['', {}];
      const known = await again.post('/submission-status', {
        method: 'POST',
        path,
        body,
        key: keyOf(at)['idempotency-key'],
      });
      expect(known).toMatchObject({ state: 'completed', response_body: answer });
    }
    // Writes already in the copy must not count twice, and the others are made now. Direct and
    // device sales together come to 50, payments to 25.
    for (const [at, [path, body]] of writes.entries()) await again.post(path, body, keyOf(at));
    expect(await again.get('/sales')).toHaveLength(2 * EACH);
    expect(await again.get('/payments')).toHaveLength(EACH);
    await expectAgreement(again);
  } finally {
    await next.close();
    await rm(dataDir, { recursive: true });
  }
});
