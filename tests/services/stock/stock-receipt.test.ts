/*
 * Checks the stock and unit cost that follow a receipt, with quantities counted in
 * ten-thousandths.
 */
import { expect, test } from 'vitest';
import { afterReceipt } from '../../../public/services/stock/stock-receipt.ts';

// First row: 10 at 5,000 plus 70,000 is 120,000, over 20 pieces 6,000.
test.each([
  ['what is there and what comes are averaged', '10', 10, 70_000n, { stock: 200_000n, unitCost: 6_000n }],
  ['more was sold than there was: only what comes has a cost', '-5', 10, 20_000n, { stock: 50_000n, unitCost: 2_000n }],
  ['there is still nothing: the old cost stays', '-20', 10, 20_000n, { stock: -100_000n, unitCost: 5_000n }],
])('%s', (_, s, quantity, cost, after) => {
  expect(afterReceipt({ s }, () => 5_000n, { quantity: BigInt(quantity) * 10_000n, cost })).toEqual(after);
});
