import { expect, test } from 'vitest';
import { dice as diceOf } from '../fakes/dice.ts';
import { drawHistory, drawSlip, NONE, nameOf, shorten, tell, traceOf } from './slips/histories.ts';
import type { History, Slip } from './slips/live.ts';
import { ONCE_WRONG } from './slips/once-wrong.ts';
import { openShop } from './slips/shop.ts';

/**
 * Shops live through some weeks: prices rise and fall, goods are sold before they come, made, returned and counted, and months closed.
 * What somebody typed wrongly meanwhile must have cost nobody anything in the end (`slips/fairness.ts` says what is fair).
 *
 * `SLIPS_SEED=5000 SLIPS_MINUTES=60 npx vitest run --project node tests/server/slips.test.ts` tries others for an hour. The seed that
 * a failure names plays it again.
 */
const { SLIPS_SEED = '1', SLIPS_MINUTES } = process.env;
const HISTORIES = 30;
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
  /** Whether the books are as they should be. */
  const isClean = async (history: History, slip: Slip, from: string) => {
    const trace = await traceOf(shop, history, slip);
    if (!trace?.length) return true;
    const [short, own, left] = await shorten(shop, history, slip);
    found.set(nameOf(short, own), `\n${from}, ${tell(short, own)}\n  leaves ${left.join('\n         ')}`);
    return false;
  };
  for (const [history, slip] of ONCE_WRONG) await isClean(history, slip, 'Once more');
  for (let seed = first; !isOver(seed); seed += 1) {
    const dice = diceOf(seed);
    const history = await drawHistory(shop, dice);
    // What is wrong without a slip is so with each.
    if (!(await isClean(history, NONE, `Seed ${seed}`))) continue;
    for (let at = 0; at < SLIPS_OF_EACH; at += 1) {
      const slip = drawSlip(dice, history);
      if (slip) await isClean(history, slip, `Seed ${seed}`);
    }
  }
  shop.close();
  expect([...found.values()].join('\n')).toBe('');
});
