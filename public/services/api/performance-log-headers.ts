/*
 * Turns the timing headers of a server's answer into bounded numbers. Header text passes a length
 * or digit check, a strict pattern and an upper limit, and what fails any of them becomes null or
 * an absent field instead of an error.
 */
import type { HeaderReader, ResponseTimings } from '../../shared/performance-log.ts';

export const LONGEST_MS = 3_600_000;
const LONGEST_HEADER = 512;
const MOST_BYTES = 2 ** 30;

const DURATION = String.raw`;\s*dur=(\d+(?:\.\d+)?)\s*(?:[;,]|$)`;
const APP = new RegExp(String.raw`(?:^|,)\s*app\s*${DURATION}`);

const COUNTS = [
  ['queryCount', 'x-performance-queries', 1_000_000],
  ['responseBytes', 'x-performance-bytes', MOST_BYTES],
  ['transferBytes', 'content-length', MOST_BYTES],
] as const;

const METRICS = [
  ['dbMs', new RegExp(String.raw`(?:^|,)\s*db${DURATION}`)],
  ['poolMs', new RegExp(String.raw`(?:^|,)\s*pool${DURATION}`)],
  ['handlerMs', new RegExp(String.raw`(?:^|,)\s*handler${DURATION}`)],
  ['serializeMs', new RegExp(String.raw`(?:^|,)\s*serialize${DURATION}`)],
] as const;

/** How long the server worked on its answer, from the text of its `Server-Timing` header. */
export const serverProcessingMs = (header: unknown): number | null => durationIn(header, APP);

/** What else the server tells of its answer. Anything but a bounded number or its own trace id is left out. */
export function responseTimings(headers: HeaderReader | null | undefined): ResponseTimings {
  const timings: ResponseTimings = {};
  const traceId = headers?.get('x-performance-trace');
  if (traceId && /^[\da-f]{32}$/.test(traceId)) timings.traceId = traceId;
  for (const [name, header, most] of COUNTS) {
    const text = headers?.get(header) ?? '';
    // An absent header reads as '' and fails the digit pattern, which also keeps out signs,
    // decimals and blanks; a plain 0 is kept.
    if (/^\d{1,10}$/.test(text) && Number(text) <= most) timings[name] = Number(text);
  }
  const serverTiming = headers?.get('server-timing');
  for (const [name, metric] of METRICS) {
    const duration = durationIn(serverTiming, metric);
    if (duration !== null) timings[name] = duration;
  }
  return timings;
}

function durationIn(header: unknown, metric: RegExp): number | null {
  if (typeof header !== 'string' || header.length > LONGEST_HEADER) return null;
  // With `app;dur=12.5, db;dur=3`, APP gives 12.5 and the db pattern gives 3. A metric that isn't
  // there gives NaN, which fails the comparison below and comes out as null.
  const duration = Number(metric.exec(header)?.[1] ?? Number.NaN);
  return duration <= LONGEST_MS ? duration : null;
}
