/*
 * Checks how request timings and app facts become a support report, and which reports
 * isSupportReport accepts. The helper rows makes timing entries for a path, and build wraps them
 * in a snapshot. Unknown facts are replaced by placeholders and paths by categories, so the report
 * holds neither. The checker is then tried on a good report that is spoiled in one place at a
 * time.
 */
import { expect, test } from 'vitest';
import {
  buildSupportReport,
  isSupportReport,
  type SupportFacts,
} from '../../../public/services/settings/support-report.ts';

/**
 * A missing status is left out altogether and isn't set to undefined.
 */
const rows = (path: string, ...timings: [durationMs: number, status?: number][]) =>
  timings.map(([durationMs, status]) => ({ path, durationMs, ...(status !== undefined && { status }) }));
const build = (apiRequests: unknown[] = [], facts: Partial<SupportFacts> = {}) =>
  buildSupportReport({ snapshot: { apiRequests } as NonNullable<SupportFacts['snapshot']>, ...facts });

test('says that it doesn’t know rather than fail', () => {
  const report = buildSupportReport({ now: new Date(0) });
  expect(report).toMatchObject({
    generatedAt: '1970-01-01T00:00:00.000Z',
    app: { name: 'Zarlen', version: 'unknown' },
    platform: 'unknown',
    browserConnectivity: 'unknown',
    observation: { startedAt: null },
    requests: [],
    renders: [],
  });
  expect(isSupportReport(report)).toBe(true);
});

// A version needs three numbers and no leading v. The last row is well formed but 81 characters
// long, and is reported as unknown.
test.each([
  ['6.7.6', '6.7.6'],
  ['6.7.6-rc-1', '6.7.6-rc-1'],
  ['6.7', 'unknown'],
  ['v6.7.6', 'unknown'],
  [`6.7.${'6'.repeat(77)}`, 'unknown'],
])('the version %s is reported as %s', (version, reported) => {
  expect(build([], { identity: { version } }).app.version).toBe(reported);
});

test('timings are counted by category, by nearest rank, without their paths', () => {
  // Counts down, so upTo(20) gives 20 to 1 and the ranks come out right just when the durations
  // are sorted. With 20 values the 50th percentile is the 10th, 10 ms, and the 95th is the 19th,
  // 19 ms.
  const upTo = (count: number) => Array.from({ length: count }, (_, at): [number] => [count - at]);
  // Status 0 counts as a network failure, 404 as a client error and 503 as a server error; 200
  // adds to the count alone.
  const failures = rows('payroll', [1, 0], [1, 404], [1, 503], [1, 200]);
  const { requests } = build([...rows('sales', [120], [80], [100]), ...rows('tax', ...upTo(20)), ...failures]);
  const row = { networkFailures: 0, clientErrors: 0, serverErrors: 0 };
  expect(requests).toEqual([
    {
      category: 'payroll',
      count: 4,
      networkFailures: 1,
      clientErrors: 1,
      serverErrors: 1,
      p50Ms: 1,
      p95Ms: 1,
      maxMs: 1,
    },
    { ...row, category: 'sales', count: 3, p50Ms: 100, p95Ms: 120, maxMs: 120 },
    { ...row, category: 'tax', count: 20, p50Ms: 10, p95Ms: 19, maxMs: 20 },
  ]);
  const secret = [
    ...rows('Ali Traders', [5]),
    { route: '/x/42', durationMs: 5 },
    null,
    { path: 'sales', durationMs: -1 },
  ];
  // The unknown path and the entry without a path both fall under other. The null and the negative
  // duration are dropped, which leaves two.
  expect(build(secret).requests).toMatchObject([{ category: 'other', count: 2 }]);
});

// The report has one request of 5 ms each under sales and tax, with sales first. A count of 50
// there makes 51 with tax, and a p95 of 99 exceeds the maximum of 5.
test.each<[string, (report: Record<string, never>) => void]>([
  ['another member', (report) => Object.assign(report, { tenant: 'x' })],
  ['another member within', (report) => Object.assign(report.app ?? {}, { user: 'x' })],
  ['another sentence', (report) => Object.assign(report.observation ?? {}, { scope: 'All' })],
  [
    'a time without milliseconds',
    (report) => Object.assign(report.observation ?? {}, { startedAt: '2026-01-01T00:00:00Z' }),
  ],
  ['a category that is none', (report) => Object.assign(report.requests?.[0] ?? {}, { category: 'Sales' })],
  ['a category twice', (report) => Object.assign(report.requests?.[0] ?? {}, { category: 'tax' })],
  ['more than fifty', (report) => Object.assign(report.requests?.[0] ?? {}, { count: 50 })],
  ['ranks out of order', (report) => Object.assign(report.requests?.[0] ?? {}, { p95Ms: 99 })],
  ['more failures than requests', (report) => Object.assign(report.requests?.[0] ?? {}, { clientErrors: 2 })],
])('a report with %s is none', (_, spoil) => {
  const report = JSON.parse(JSON.stringify(build([...rows('sales', [5]), ...rows('tax', [5])])));
  // The report must pass before it is spoiled, or the refusal below would prove nothing about the
  // change.
  expect(isSupportReport(report)).toBe(true);
  spoil(report);
  expect(isSupportReport(report)).toBe(false);
});
