/*
 * Checks how the director's dashboard turns figures into lights, and which controls it asks for.
 * Both row builders take one set of facts, made of local figures and the server's answers, and
 * facts() assembles a complete set from which a test changes only what it is about. Lights are
 * compared as letters in row order, so a changed order of rows breaks the expectations too. The
 * date is fixed at the first of March 2026, which makes February the last month.
 */
import { expect, test } from 'vitest';
import {
  controlRows,
  type DirectorAnswers,
  type DirectorFacts,
  lightRows,
} from '../../../../public/modules/offline-app/dashboard/director-rows.ts';
import type { DirectorKnowledge } from '../../../../public/services/reports/director-sources.ts';

/**
 * Amounts are bigints. The budget is overspent on purpose, 10500 against 10000, and the open
 * period covers the whole year.
 */
const KNOWN: DirectorKnowledge = {
  settings: {},
  overdue: 1000n,
  budget: { accounts: 1, limit: 10000n, spent: 10500n },
  reconciled: ['2026-01-31'],
  periods: [{ start: '2026-01-01', end: '2026-12-31', status: 'open' }],
  suspicious: 0,
  entries: [],
};

/**
 * The first argument changes single answers of the server, the second replaces whole facts, even
 * the server's answers altogether.
 */
function facts(known: Partial<DirectorKnowledge> = {}, more: Partial<DirectorFacts> = {}): DirectorFacts {
  // Each value is wrapped as a successful answer, the form in which the rows expect it.
  const parts = Object.entries({ ...KNOWN, ...known }).map(([name, value]) => [name, { ok: true, value }]);
  const srv = { state: 'ready', ...Object.fromEntries(parts) } as DirectorAnswers;
  // Expenses of 3000 in 30 days are 100 a day, so 4000 in cash last 40 days. Sales of 10000 less
  // costs of 8300 leave 17 %, and the overdue 1000 is 10 % of the same sales.
  const value = { cash: 4000n, profit: 1n, revenueMtd: 10000n, cogs: 8300n, expenses30: 3000n, revenue30: 10000n };
  const own = {
    local: { ok: true, value },
    settings: {},
    today: '2026-03-01',
    currency: 'PKR',
    canReconcile: true,
  } as const;
  // The month is left as it is, so a test can look for 2026-02 without depending on a language.
  return { ...own, srv, nameMonth: (month) => month, ...more };
}

const said = (rows: readonly { readonly says: readonly unknown[] }[], at: number) => JSON.stringify(rows[at]?.says);

test('lights compare the month with its targets, and are never green without a figure', () => {
  const shown = (given: DirectorFacts) => lightRows(given).map(({ light, reason }) => [light, reason]);
  // 40 days of 30; 17 % of 18, within a tenth; 10 % of at most 15; 105 % of at most 100, within a tenth.
  expect(
    shown(facts())
      .map(([light]) => light)
      .join(''),
  ).toBe('gaga');
  // Each divisor is zero here, so there is no ratio to judge and the reason is given instead of a
  // colour.
  const nothing = { cash: 1n, profit: 0n, revenueMtd: 0n, cogs: 0n, expenses30: 0n, revenue30: 0n };
  expect(
    shown(facts({ budget: { accounts: 0, limit: 0n, spent: 0n } }, { local: { ok: true, value: nothing } })),
  ).toEqual([
    ['n', 'No spending in the last 30 days'],
    ['n', 'No sales this month'],
    ['n', 'No sales in the last 30 days'],
    ['n', 'No budget set for this month'],
  ]);
  // The first two lights rest on local figures; the overdue and budget ones need the server.
  expect(shown(facts({}, { srv: { state: 'offline' } })).slice(2)).toEqual([
    ['n', 'Needs a connection'],
    ['n', 'Needs a connection'],
  ]);
});

test('controls: what was reconciled 31 days ago is in order, last month is asked for its lock', () => {
  expect(
    controlRows(facts())
      .map(({ light }) => light)
      .join(''),
  ).toBe('gagg');
  // 31 days before the first of March is the 29th of January.
  expect(controlRows(facts({ reconciled: ['2026-01-29'] }))[0]?.light).toBe('g');
  // One day more, 32 in all, and the light is red.
  expect(controlRows(facts({ reconciled: ['2026-01-28'] }))[0]?.light).toBe('r');
  expect(said(controlRows(facts()), 1)).toContain('2026-02');
  // The open year also covers February, but the lock on the month itself is what settles the
  // control.
  const february = { start: '2026-02-01', end: '2026-02-28', status: 'locked' } as const;
  expect(controlRows(facts({ periods: [...KNOWN.periods, february] }))[1]?.light).toBe('g');

  // Dated and posted after the last review on the first of February, so the entry still waits to
  // be looked at.
  const entry = { entry_date: '2026-02-10', posted_at: '2026-02-28T10:00:00.000Z', total: '1' };
  const entries = [{ ...entry, reference: '', memo: '', posted_by: 'Ali' }];
  const [, , large] = controlRows(facts({ entries }, { settings: { director_large_reviewed_at: '2026-02-01' } }));
  expect(large).toMatchObject({ light: 'a', sheet: 'dlarge' });
});
