import { expect, test } from 'vitest';
import { dice as diceOf } from '../fakes/dice.ts';
import { drawHistory, drawSlip, nameOf, shorten, tell, traceOf } from './slips/histories.ts';
import { openShop } from './slips/shop.ts';

/**
 * `SLIPS_SEED=5000 SLIPS_MINUTES=60 npx vitest run --project node tests/server/slips.test.ts` tries others for an hour. The seed that
 * a failure names plays it again.
 */
const { SLIPS_SEED = '1', SLIPS_MINUTES } = process.env;
const HISTORIES = 40;
const SLIPS_OF_EACH = 4;

test('what was typed wrongly and put right later leaves the books as if it had been typed rightly at once', {
  // It takes half a minute of the processor. How long that is depends on what else runs.
  timeout: 60_000 * (Number(SLIPS_MINUTES ?? 0) + 30),
}, async () => {
  const shop = await openShop();
  const [begun, first] = [performance.now(), Number(SLIPS_SEED)];
  const isOver = (seed: number) =>
    SLIPS_MINUTES ? performance.now() - begun > 60_000 * Number(SLIPS_MINUTES) : seed === first + HISTORIES;
  const found = new Map<string, string>();
  for (let seed = first; !isOver(seed); seed += 1) {
    const dice = diceOf(seed);
    const { right, ...history } = await drawHistory(shop, dice);
    for (let at = 0; at < SLIPS_OF_EACH; at += 1) {
      const slip = drawSlip(dice, history);
      const name = nameOf(history, slip);
      if (found.has(name)) continue;
      const trace = await traceOf(shop, history, slip, right);
      if (!trace?.length) continue;
      const [short, own, left] = await shorten(shop, history, slip);
      found.set(name, `\n${name} (seed ${seed})\n${tell(short, own)}\n  leaves ${left.join('\n         ')}`);
    }
  }
  shop.close();
  expect([...found.values()].join('\n')).toBe('');
});
