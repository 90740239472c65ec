/*
 * Builds the support report from loosely known facts and tests whether a value is such a report.
 * Building replaces what doesn't fit with 'unknown' or null and condenses single timings into one
 * row per category, so no raw path gets in. The test repeats the same limits and formats on the
 * finished report. Both sides share the constants and timingCategory, and a change to one side has
 * to be made on the other, or reports built here are refused at delivery.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { PerformanceSnapshot } from '../../shared/performance-log.ts';
import type { ProductIdentity } from '../../shared/product-identity.ts';
import { LONGEST_MS } from '../api/performance-log-headers.ts';
import { timingCategory } from '../api/performance-log-paths.ts';

/** The one file that a person can hand to support. It is made of these fields and nothing else. */
export interface SupportReport {
  format: typeof FORMAT;
  generatedAt: string;
  app: { name: typeof NAME; version: string };
  platform: (typeof PLATFORMS)[number];
  browserConnectivity: (typeof CONNECTIVITY)[number];
  /** Since when the timings were taken, and what they are worth. */
  observation: { startedAt: string | null; scope: typeof SCOPE };
  requests: TimingAggregate[];
  renders: TimingAggregate[];
}

export interface TimingAggregate {
  category: string;
  count: number;
  /** No answer arrived. */
  networkFailures: number;
  clientErrors: number;
  serverErrors: number;
  p50Ms: number;
  p95Ms: number;
  maxMs: number;
}

/**
 * Each fact may be absent, and the builder has a substitute for each.
 */
export interface SupportFacts {
  identity?: Pick<ProductIdentity, 'version'> | undefined;
  platform?: string;
  online?: boolean | null;
  snapshot?: Partial<PerformanceSnapshot> | undefined;
  now?: Date;
}

const FORMAT = 'korvel-support-v1';
const NAME = 'Zarlen';
const PLATFORMS = ['web', 'android', 'ios', 'unknown'] as const;
const CONNECTIVITY = ['offline-indicator', 'online-indicator', 'unknown'] as const;
const SCOPE =
  'Current tab and business session only; at most 50 recent requests and 50 renders. Browser timings include network and client processing. Connectivity is a browser indicator, not a server health check. No monthly usage, support response time or uptime measurement.';
/**
 * Limits the rows read, the rows in a report and the sum of their counts. SCOPE states the same
 * number in words and has to change with it.
 */
const MOST_ROWS = 50;

/** Never fails: what isn't known is said to be unknown. */
export function buildSupportReport({
  identity,
  platform,
  online,
  snapshot,
  now = new Date(),
}: SupportFacts): SupportReport {
  // The empty objects let a missing identity or snapshot end in undefined fields, which the tests
  // below turn into 'unknown' and null.
  const { version } = identity ?? {};
  const { startedAt } = snapshot ?? {};
  return {
    format: FORMAT,
    generatedAt: now.toISOString(),
    app: { name: NAME, version: isRelease(version) ? version : 'unknown' },
    platform: PLATFORMS.find((name) => name === platform) ?? 'unknown',
    browserConnectivity: online === false ? 'offline-indicator' : online === true ? 'online-indicator' : 'unknown',
    observation: { startedAt: isTimestamp(startedAt) ? startedAt : null, scope: SCOPE },
    requests: aggregate(snapshot?.apiRequests),
    renders: aggregate(snapshot?.pageRenders),
  };
}

/** True for nothing but a report as it is built here, so that no other text can leave under its name. */
export function isSupportReport(report: unknown): report is SupportReport {
  // An added field needs a test here too, because matches refuses a record with a member it has no
  // test for.
  return matches(report, {
    format: (format) => format === FORMAT,
    generatedAt: isTimestamp,
    app: (app) =>
      matches(app, {
        name: (name) => name === NAME,
        version: (version) => version === 'unknown' || isRelease(version),
      }),
    platform: isOneOf(PLATFORMS),
    browserConnectivity: isOneOf(CONNECTIVITY),
    observation: (observation) =>
      matches(observation, {
        startedAt: (startedAt) => startedAt === null || isTimestamp(startedAt),
        scope: (scope) => scope === SCOPE,
      }),
    requests: areAggregates,
    renders: areAggregates,
  });
}

interface Observed {
  durations: number[];
  networkFailures: number;
  clientErrors: number;
  serverErrors: number;
}

/**
 * Groups up to 50 observations by category. Rows that aren't records, or whose duration is
 * negative, infinite or not a number, are skipped, and anything but an array gives an empty list.
 */
function aggregate(rows: unknown): TimingAggregate[] {
  const categories = new Map<string, Observed>();
  for (const row of Array.isArray(rows) ? rows.slice(0, MOST_ROWS) : []) {
    const duration = isRecord(row) ? row.durationMs : undefined;
    if (!isRecord(row) || typeof duration !== 'number' || !(duration >= 0 && Number.isFinite(duration))) continue;
    // The second pass, with a slash in front, has the form in which isAggregate tests a category.
    const category = timingCategory(`/${timingCategory(row.path ?? row.route)}`);
    const seen = categories.get(category) ?? { durations: [], networkFailures: 0, clientErrors: 0, serverErrors: 0 };
    categories.set(category, seen);
    // Capped and rounded, because isAggregate accepts only whole durations up to LONGEST_MS.
    seen.durations.push(Math.round(Math.min(duration, LONGEST_MS)));
    // A missing status becomes NaN, which fits none of the cases below. Without the substitute,
    // null would turn into 0 and count as a network failure.
    const status = Number(row.status ?? Number.NaN);
    if (status === 0) seen.networkFailures += 1;
    else if (status >= 500) seen.serverErrors += 1;
    else if (status >= 400) seen.clientErrors += 1;
  }
  // Sorted by category, so the order doesn't depend on which request came first. Map keys are
  // distinct, so the comparison needs no case for equals.
  return [...categories].sort(([a], [b]) => (a < b ? -1 : 1)).map(([category, seen]) => summary(category, seen));
}

function summary(
  category: string,
  { durations, networkFailures, clientErrors, serverErrors }: Observed,
): TimingAggregate {
  // Needs numeric order, since the quantiles are picked by position. For 10, 20, 30 and 40, p50
  // has rank 2 and gives 20; p95 has rank 3.8, rounded up to 4, and gives 40, the same as the
  // maximum.
  const sorted = [...durations].sort((a, b) => a - b);
  /** The nearest rank. */
  const quantile = (percent: number) => sorted[Math.max(1, Math.ceil((percent * sorted.length) / 100)) - 1] ?? 0;
  return {
    category,
    count: sorted.length,
    networkFailures,
    clientErrors,
    serverErrors,
    p50Ms: quantile(50),
    p95Ms: quantile(95),
    maxMs: quantile(100),
  };
}

function areAggregates(rows: unknown): boolean {
  if (!Array.isArray(rows) || rows.length > MOST_ROWS || !rows.every(isAggregate)) return false;
  // The rows are added up only after each has passed isAggregate, so every count is a whole
  // number.
  const observations = rows.reduce((sum, { count }) => sum + count, 0);
  // Fifty rows of fifty would each pass alone, so the sum is limited as well. The set is smaller
  // than the list when a category occurs twice.
  return observations <= MOST_ROWS && new Set(rows.map(({ category }) => category)).size === rows.length;
}

function isAggregate(row: unknown): row is TimingAggregate {
  const isFailureCount = isWhole(0, MOST_ROWS);
  const isDuration = isWhole(0, LONGEST_MS);
  const hasFields = matches(row, {
    // A category has to come out of timingCategory unchanged, so a free text or a path that it
    // would rewrite is refused.
    category: (category) => typeof category === 'string' && timingCategory(`/${category}`) === category,
    count: isWhole(1, MOST_ROWS),
    networkFailures: isFailureCount,
    clientErrors: isFailureCount,
    serverErrors: isFailureCount,
    p50Ms: isDuration,
    p95Ms: isDuration,
    maxMs: isDuration,
  });
  if (!hasFields) return false;
  const { count, networkFailures, clientErrors, serverErrors, p50Ms, p95Ms, maxMs } = row as TimingAggregate;
  // Checks the fields against each other: an observation counts as at most one kind of failure,
  // and a higher quantile can't be below a lower one. A count of 3 with 2 client and 2 server
  // errors is refused.
  return networkFailures + clientErrors + serverErrors <= count && p50Ms <= p95Ms && p95Ms <= maxMs;
}

type Test = (value: unknown) => boolean;

/** True for a record with these members, each of them sound, and no other. */
function matches(value: unknown, members: Readonly<Record<string, Test>>): boolean {
  // Equal numbers of members, with each expected name present, leave no room for an extra one.
  const tests = Object.entries(members);
  return (
    isRecord(value) &&
    Object.keys(value).length === tests.length &&
    tests.every(([name, isSound]) => Object.hasOwn(value, name) && isSound(value[name]))
  );
}

const isOneOf =
  (words: readonly string[]): Test =>
  (value) =>
    words.some((word) => word === value);
/**
 * Both ends are included, and numbers written as strings fail.
 */
const isWhole =
  (least: number, most: number): Test =>
  (value) =>
    Number.isInteger(value) && Number(value) >= least && Number(value) <= most;

/**
 * Accepts 1.4.0 and 1.4.0-beta-2, but not 1.4 or 1.4.0-Beta.
 */
const isRelease = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 80 && /^\d+\.\d+\.\d+(?:-[a-z\d-]+)?$/.test(value);
/**
 * The form that toISOString gives for years of four digits, with milliseconds and a Z.
 */
const isTimestamp = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value);
