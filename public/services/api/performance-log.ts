/*
 * Keeps short lists in memory of how long requests, page renders and the stages of saving an
 * invoice took. Figures that are no plausible time are dropped, paths are reduced to a category or
 * a known endpoint, and each list has a fixed maximum length. The lists belong to one owner:
 * recording and reading check the owner captured when the lists were started, and start afresh if
 * it no longer holds. The page shares one published log, which is also cleared when the document
 * is released.
 */
import type { Clock, Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import type {
  InvoiceStage,
  PerformanceLog,
  ResponseTimings,
  TimingRecord,
  TransportDetails,
} from '../../shared/performance-log.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { LONGEST_MS, responseTimings, serverProcessingMs } from './performance-log-headers.ts';
import { performanceEndpoint, timingCategory } from './performance-log-paths.ts';

export { performanceEndpoint, responseTimings, serverProcessingMs, timingCategory };

const PHASES: ReadonlySet<string> = new Set([
  'validating',
  'intent-ready',
  'recovery-draft',
  'recovery-durable',
  'submission-intent-durable',
  'api-send',
  'api-response',
  'local-post',
  'server-submit',
  'response',
  'confirmed',
  'offline-pending',
  'recovery-cleanup',
  'acknowledged',
  'navigation',
  'attention',
  'uncertain',
  'draft-only',
  'editing',
]);
const LAST_PHASES: ReadonlySet<string> = new Set(['acknowledged', 'attention', 'uncertain', 'draft-only', 'editing']);

const MOST_ROWS = 50;
const MOST_STAGES = 100;
const MOST_REQUESTS = 10_000;

interface Details {
  status?: unknown;
  serverMs?: unknown;
  exchange?: ResponseTimings & TransportDetails;
}

/** A log that empties itself as soon as `identity`, the values that name whose log it is, gives another one. */
export function createPerformanceLog(identity: () => readonly unknown[], clock: Clock): PerformanceLog {
  let owner = ownerSnapshot(identity);
  let startedAt = clock.iso();
  const requests: TimingRecord[] = [];
  const renders: TimingRecord[] = [];
  const stages: InvoiceStage[] = [];
  /** When the save of an invoice began that is under way. */
  let attempt: number | null = null;

  function clear(): void {
    owner = ownerSnapshot(identity);
    startedAt = clock.iso();
    // The arrays are emptied in place because the closures below hold these same arrays as
    // constants.
    for (const rows of [requests, renders, stages]) rows.length = 0;
    attempt = null;
  }

  // Runs before a row is added or read, so rows of a former owner are gone before the next one's
  // can join them.
  function keepApart(): void {
    if (!owner.holds()) clear();
  }

  function record(rows: TimingRecord[], path: unknown, durationMs: number, details: Details = {}): void {
    keepApart();
    if (!isTime(durationMs)) return;
    // The newest row comes first, so the oldest falls off the end; the invoice stages run the
    // other way, oldest first.
    rows.unshift(timingRecord(path, durationMs, details, clock.iso()));
    if (rows.length > MOST_ROWS) rows.pop();
  }

  const log: PerformanceLog = {
    recordInvoiceStage(phase, durationMs) {
      keepApart();
      if (!PHASES.has(phase)) return;
      const now = clock.elapsed();
      // A duration that is given wins over the running attempt; with neither, null fails isTime
      // and the stage is dropped. If `validating` comes with 40 at clock 1000, the attempt is
      // dated back to 960, and a later stage without a duration at 1500 is stored as 540 ms.
      const elapsed = durationMs ?? (attempt === null ? null : now - attempt);
      if (!isTime(elapsed)) return;
      if (phase === 'validating') attempt = now - elapsed;
      stages.push({ phase, elapsedMs: wholeMs(elapsed) });
      if (stages.length > MOST_STAGES) stages.shift();
      // A last phase ends the attempt only after its own stage is stored, since that stage may be
      // measured from it.
      if (LAST_PHASES.has(phase)) attempt = null;
    },
    endInvoiceAttempt() {
      attempt = null;
    },
    get invoiceStages() {
      keepApart();
      return copiesOf(stages);
    },
    recordRender: (route, durationMs) => record(renders, route, durationMs),
    recordApi: (path, durationMs, status, serverMs) => record(requests, path, durationMs, { status, serverMs }),
    recordResponse(path, durationMs, status, headers, transport) {
      const serverMs = serverProcessingMs(headers?.get('server-timing'));
      const exchange = { ...responseTimings(headers), ...soundTransport(transport) };
      record(requests, path, durationMs, { status, serverMs, exchange });
    },
    get pageRenders() {
      keepApart();
      return copiesOf(renders);
    },
    get apiRequests() {
      keepApart();
      return copiesOf(requests);
    },
    snapshot() {
      keepApart();
      return {
        startedAt,
        apiRequests: copiesOf(requests),
        pageRenders: copiesOf(renders),
        ...(stages.length > 0 && { invoiceStages: copiesOf(stages) }),
      };
    },
    clear,
  };
  return Object.freeze(log);
}

/** Gives the page's log, which is made at the first call. */
export function installPerformanceLog({ clock, page, phone, timers }: Platform): PerformanceLog {
  // Once the global is set, a further call returns here, so the listeners below are not attached
  // twice.
  if (globalThis.__PERF_LOGS__) return globalThis.__PERF_LOGS__;
  const log = createPerformanceLog(signedIn, clock);
  onRelease(page, 'document', log.clear);
  listen(page, 'zarlen:route-change', log.endInvoiceAttempt);

  const native = phone?.startupTiming;
  const startup = globalThis.DodevaVtartup;
  if (native && startup) {
    const start = clock.elapsed();
    timers.after(0, () => {
      native.snapshot().then(
        (timing) => startup.setNativeTiming(timing, start, clock.elapsed()),
        () => startup.setNativeTiming(null),
      );
    });
  }
  return publish('__PERF_LOGS__', log);
}

function timingRecord(path: unknown, durationMs: number, details: Details, time: string): TimingRecord {
  // A status outside 0 to 599 is stored as 0, while an absent one leaves no field. The server's
  // time may exceed the whole by 1 ms at most: with 20 ms in all, 20.96 is kept as 21 and 21.5 is
  // left out.
  const { status, serverMs, exchange } = details;
  const category = timingCategory(path);
  return {
    path: category,
    route: category,
    endpoint: performanceEndpoint(path),
    durationMs: wholeMs(durationMs),
    ...(status !== undefined && { status: isCount(status, 599) ? status : 0 }),
    ...(isTime(serverMs) && serverMs <= durationMs + 1 && { serverMs: Math.round(serverMs * 10) / 10 }),
    ...exchange,
    time,
  };
}

function soundTransport({ retryCount, concurrentRequests, source }: TransportDetails = {}): TransportDetails {
  return {
    ...(isCount(retryCount, MOST_REQUESTS) && { retryCount }),
    ...(isCount(concurrentRequests, MOST_REQUESTS) && { concurrentRequests }),
    ...((source === 'network' || source === 'device') && { source }),
  };
}

const isTime = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;
const isCount = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= most;
const wholeMs = (ms: number) => Math.round(Math.min(ms, LONGEST_MS));
/**
 * Rows are copied one level deep, so a caller that changes what it got doesn't alter the log.
 */
const copiesOf = <Row extends object>(rows: readonly Row[]): Row[] => rows.map((row) => ({ ...row }));
