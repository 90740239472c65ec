/** Timings of this tab, in memory only. It keeps no path, no id and no amount. */
export interface PerformanceLog {
  recordResponse(
    path: string,
    durationMs: number,
    status: number,
    headers: Headers | null,
    transport?: { retryCount?: number; concurrentRequests?: number; source?: 'network' | 'device' },
  ): void;
  /** How long a screen of the hosted front end took to draw. */
  recordRender(path: string, durationMs: number): void;
  /** A step of saving an invoice, timed from the start of that save. */
  recordInvoiceStage(phase: string, durationMs?: number): void;
}

declare global {
  var __PERF_LOGS__: PerformanceLog | undefined;
}
