/** Timings of this tab and of whoever is signed in, in memory only. It keeps no path, no id and no amount. */
export interface PerformanceLog {
  /** A step of saving an invoice, timed from the start of that save where the caller gives no time. */
  recordInvoiceStage(phase: string, durationMs?: number): void;
  endInvoiceAttempt(): void;
  /** Oldest first. */
  readonly invoiceStages: InvoiceStage[];
  /** How long a screen of the hosted front end took to draw. */
  recordRender(route: string, durationMs: number): void;
  recordApi(path: string, durationMs: number, status?: unknown, serverMs?: unknown): void;
  /** Records a request with what the server and the client tell of the exchange. A status of 0: no answer arrived. */
  recordResponse(
    path: string,
    durationMs: number,
    status: number,
    headers: HeaderReader | null | undefined,
    transport?: TransportDetails,
  ): void;
  /** Newest first, as the requests are. */
  readonly pageRenders: TimingRecord[];
  readonly apiRequests: TimingRecord[];
  snapshot(): PerformanceSnapshot;
  clear(): void;
}

export type HeaderReader = Pick<Headers, 'get'>;

export interface TransportDetails {
  retryCount?: number;
  concurrentRequests?: number;
  source?: 'network' | 'device';
}

export interface ResponseTimings {
  /** The id by which the server's own log knows the request. */
  traceId?: string;
  queryCount?: number;
  responseBytes?: number;
  transferBytes?: number;
  dbMs?: number;
  poolMs?: number;
  handlerMs?: number;
  serializeMs?: number;
}

export interface TimingRecord extends ResponseTimings, TransportDetails {
  /** The kind of path, such as "sales", and never the path itself. */
  path: string;
  route: string;
  endpoint: string;
  durationMs: number;
  /** 0: no answer arrived. */
  status?: number;
  serverMs?: number;
  time: string;
}

export interface InvoiceStage {
  phase: string;
  /** Since the save began. */
  elapsedMs: number;
}

export interface PerformanceSnapshot {
  startedAt: string;
  apiRequests: TimingRecord[];
  pageRenders: TimingRecord[];
  invoiceStages?: InvoiceStage[];
}

declare global {
  var __PERF_LOGS__: PerformanceLog | undefined;
}
