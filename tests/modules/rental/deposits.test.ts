/*
 * Checks which day reversalDate picks for correcting a deposit of 2026-02-10, with the periods
 * coming from a stubbed get and today held at 2026-03-10.
 */
import { expect, test, vi } from 'vitest';
import { reversalDate } from '../../../public/modules/rental/deposits.ts';

const period = (startDate: string, endDate: string, status: string) => ({ startDate, endDate, status });
const year = period('2026-01-01', '2026-12-31', 'open');
const february = period('2026-02-01', '2026-02-28', 'closed');

// In the third row both periods cover 10 February, and the closed month outweighs the open year;
// 10 March lies in the year alone, so today is allowed.
test.each([
  ['its own day while no periods are kept', [], '2026-02-10'],
  ['its own day in an open year', [year], '2026-02-10'],
  ['today where its month is closed, though its year is open', [year, february], '2026-03-10'],
  ['today where no period has its day', [period('2026-03-01', '2026-03-31', 'open')], '2026-03-10'],
  ['no day while today is closed too', [period('2026-01-01', '2026-12-31', 'locked')], undefined],
])('a deposit is corrected on %s', async (_case, periods, day) => {
  vi.useFakeTimers({ now: new Date('2026-03-10T07:00:00Z') });
  const found = reversalDate({ get: async () => periods }, '2026-02-10');
  if (day) expect(await found).toBe(day);
  else await expect(found).rejects.toThrow('No open period is available for this correction.');
  vi.useRealTimers();
});
