/** How the server's answer proves that a change was taken over. */
export type Confirmation =
  /** The new document brings its own id, which is its key, too; the answer names it. */
  | 'document'
  /** The answer names the new record. What earlier releases kept has no id, and its key alone keeps the server from making two. */
  | 'created'
  /** The answer names the record that the path names. */
  | 'target';

export type CommandMethod = 'POST' | 'PUT' | 'PATCH';

export interface OfflineRoute {
  readonly method: CommandMethod;
  readonly test: RegExp;
  /** What the person calls such a change. */
  readonly kind: string;
  readonly confirm: Confirmation;
  /** The body names the version that was edited, so that nobody else's change is overwritten. */
  readonly versioned: boolean;
}

/** The documents that can be made on a server screen without a connection. */
export const OFFLINE_COMMAND_PATHS: Readonly<Record<string, string>> = Object.freeze({
  '/purchases': 'purchase',
  '/purchase-orders': 'purchase order',
  '/bills': 'supplier bill',
  '/stock-adjustments': 'stock adjustment',
});

const ID = '[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}';

const ROUTES: readonly OfflineRoute[] = [
  ...Object.entries(OFFLINE_COMMAND_PATHS).map(([path, kind]) => route('POST', path, kind, 'document')),
  route('POST', '/services', 'service', 'created'),
  route('PUT', '/services/{id}', 'service change', 'target'),
  route('POST', '/projects', 'project', 'created'),
  route('POST', '/rentals', 'rental asset', 'created'),
  route('POST', '/contracts', 'rental agreement', 'created'),
  route('POST', '/vehicles', 'customer asset', 'created'),
  route('POST', '/job-cards', 'work order', 'created'),
  route('POST', '/jobs', 'service job', 'created'),
  route('POST', '/appointments', 'appointment', 'created'),
  route('PATCH', '/jobs/{id}/status', 'service job status', 'target'),
  route('PATCH', '/appointments/{id}/status', 'appointment status', 'target'),
  route('PATCH', '/appointments/{id}/reschedule', 'appointment time', 'target'),
];

/** The way of a change that may wait on this device; null for all others. */
export const offlineRoute = (method: string, path: string): OfflineRoute | null =>
  ROUTES.find((candidate) => candidate.method === method && candidate.test.test(path)) ?? null;

/** The id of the record that a path names. */
export const idInPath = (path: string): string | undefined => new RegExp(ID).exec(path)?.[0];

function route(method: CommandMethod, path: string, kind: string, confirm: Confirmation): OfflineRoute {
  const test = new RegExp(`^${path.replace('{id}', ID)}$`);
  return { method, test, kind, confirm, versioned: confirm === 'target' };
}
