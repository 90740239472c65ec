/*
 * Declares and withdraws tax rates in a random order that a seed decides, and keeps its own list
 * of what should stand. After each step it compares the server's rates with that list on a row of
 * days. On any checked day the server may show one rate at most: the one that began last among
 * those covering the day.
 */
import { expect } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { dice } from '../fakes/dice.ts';
import { type Answer, RefusedCall, test } from './harness.ts';

interface Declared {
  readonly id: string;
  readonly from: string;
  readonly to: string | null;
  readonly ppm: string;
}

test.for([11, 62, 79])(
  'whatever is declared and withdrawn, one rate holds on a day: what began last (seed %i)',
  async (seed, { server }) => {
    const { below, pick } = dice(seed);
    const owner = await server.signUp();
    const day = (at: number) => calendarShift('2026-01-01', at);
    let declared: Declared[] = [];
    for (let step = 1; step < 15; step++) {
      // A withdrawal needs at least two rates, so one is left after it.
      if (declared.length > 1 && below(4) === 0) {
        const { id } = pick(declared);
        await owner.delete(`/tax/rates/${id}`);
        declared = declared.filter((one) => one.id !== id);
      } else {
        const start = 10 * below(12);
        const rate = { from: day(start), to: below(2) ? day(start + 5 + below(30)) : null, ppm: String(10_000 * step) };
        // The ppm grows with each step, so no two declarations share a value and a wrong winner is
        // recognised by it. Starts are multiples of ten days, which lets several rates begin on
        // the same day.
        const body = { tax_code: 'STD', rate_ppm: rate.ppm, valid_from: rate.from, valid_to: rate.to };
        // A refusal for overlap is a permitted outcome and leaves the list as it was; any other
        // error ends the test.
        const added = await owner.post('/tax/rates', body).catch((error: unknown) => {
          if (!(error instanceof RefusedCall) || error.code !== 'TAX_RATE_OVERLAP') throw error;
        });
        // A new rate takes the place of one with the same start. Starts therefore stay unique, and
        // the sort below has no ties.
        if (added) declared = [...declared.filter(({ from }) => from !== rate.from), { ...rate, id: added.id }];
      }
      const rates: Answer[] = await owner.get('/tax/rates');
      for (let at = 0; at < 160; at += 5) {
        const now = day(at);
        // Both ends belong to the range, and a rate without an end covers every day from its
        // start.
        const covers = (from: string, to: string | null) => from <= now && (to ?? now) >= now;
        const held = declared
          .filter(({ from, to }) => covers(from, to))
          .sort((one, other) => (one.from < other.from ? 1 : -1));
        const found = rates.filter(({ valid_from, valid_to }) => covers(valid_from, valid_to));
        // The day stands first on both sides so that a failure names it. If no rate covers it,
        // both sides hold the day alone.
        expect([now, ...found.map(({ rate_ppm }) => rate_ppm)]).toEqual([
          now,
          ...held.slice(0, 1).map(({ ppm }) => ppm),
        ]);
      }
    }
  },
);
