import type { SessionTaken } from './expected-owner.ts';
import type { Reason } from './fill-message.ts';
import type { TenantIdentity } from './tenant-identity.ts';

/** Where page events travel. The browser's own `window` is one. */
export interface PageTargets {
  readonly window: EventTarget;
  readonly document: EventTarget & { readonly visibilityState: 'visible' | 'hidden' };
}

/**
 * Every event that units of the page send each other, with what it carries. The names are public and stay as they are.
 * Listeners run before `send` returns.
 */
export interface PageEvents {
  // Sign-in and the business
  /** The business and its book are about to be let go, and are still there. */
  'zarlen:tenant-leaving': undefined;
  /** The business was let go; nobody is signed in to one at this moment. */
  'zarlen:tenant-reset': undefined;
  'zarlen:tenant-active': Readonly<TenantIdentity>;
  'zarlen:session-cleared': undefined;
  'zarlen:online-auth-expired': undefined;
  'zarlen:online-session-ready': undefined;
  /** Another tab uses the browser's session for something else: the server refuses what this page asks. */
  'zarlen:session-taken': SessionTaken;
  'zarlen:passphrase-changed': undefined;
  /** The settings of the business as the server, or else the device book, has them now. */
  'zarlen:business-settings': Readonly<Record<string, unknown>>;
  'zarlen:business-time-zone': { timezone: string; today: string };
  'zarlen:modules-changed': undefined;
  'zarlen:capabilities-changed': undefined;
  'zarlen:capability-policy-saved': undefined;
  /** Sent on the document: the role's rights have been painted onto what is drawn. */
  'zarlen:access-painted': undefined;

  // The device book
  /** Sent on every change of the lock, also when the book was unlocked. */
  'zarlen:book-lock': BookLockStatus;
  'zarlen:book-ready': undefined;
  'zarlen:book-error': undefined;
  'zarlen:persistence-error': { message: string };
  'zarlen:offline-sales-ready': undefined;
  'zarlen:offline-sale-saved': { id: string; tenantId: string };
  /** The shell's own form lists its purchase itself. */
  'zarlen:offline-purchase-saved': { id: string; tenantId: string };
  'zarlen:counter-sale-saved': CounterSaleReview;
  'zarlen:stock-drafts-changed': undefined;

  // Server calls
  /** Sent before and after every write; see `sendServerWrite`. */
  'zarlen:server-write': undefined;
  'zarlen:remote-change': undefined;
  /** Somebody has done something that no device has in its book, such as taking an order in a restaurant. */
  'zarlen:work-changed': undefined;
  /** Somebody has asked for a correction, or decided about one. */
  'zarlen:approvals-changed': undefined;
  /** Another number of them waits for whoever is signed in here. */
  'zarlen:approvals-waiting': undefined;
  'zarlen:server-answer': undefined;
  /** The server answers again after a time without a connection, whatever the browser said of it. */
  'zarlen:server-reached': undefined;
  /** It was asked whether it is there, and gave no answer. */
  'zarlen:server-silent': undefined;
  /** Somebody waits at a button, and all lines to the server are silent: what can be asked again later lets go of its own. */
  'zarlen:lines-needed': undefined;
  'zarlen:server-warnings': readonly ServerWarning[];
  'zarlen:command-result': CommandResult;
  'zarlen:recovery-changed': undefined;
  /** A person has left a form whose request has no known outcome. */
  'zarlen:request-left': undefined;
  /** A request of uncertain outcome proved to be saved: what is on the screen was read without it. */
  'zarlen:request-recovered': undefined;

  // Sync
  'zarlen:sync:started': { cursor: number; head: number; outboxCount: number };
  'zarlen:sync:progress': SyncStatus;
  'zarlen:sync:complete': SyncStatus;
  /** A sync has failed. `error` is a message when the person asked for it, and the failure itself when it ran by itself. */
  'zarlen:sync:error': { status?: 'error'; error: unknown };
  'zarlen:sync:offline': SyncStatus;
  'zarlen:sync:online': SyncStatus;
  'zarlen:sync:integrity-error': IntegrityRecord;
  /** A page of server changes stands in the device book. */
  'sync:applied': { cursor: number; head: number; rows: number };
  'sync:infrastructure-ready': { sync: object; pull: object };
  'zarlen:sync-presented': SyncPresentation;
  /** The server's books were restored or reset: this device needs a rebuild. */
  'zarlen:sync-epoch-changed': undefined;
  'zarlen:sync-epoch-restored': undefined;
  'zarlen:device-copy-ready': undefined;
  'zarlen:device-rebuild-result': RebuildReport;

  // Offline copies and queued work
  'zarlen:offline-copy': { path: string; saved_at: string };
  'zarlen:offline-commands': undefined;
  'zarlen:offline-commands-replayed': ReplayCounts;
  'zarlen:offline-download': { running: boolean; progress: DownloadProgress | null };
  'zarlen:restaurant-queue': ReplayCounts;

  // Screens
  'zarlen:route-change': undefined;
  'zarlen:workspace-ready': undefined;
  'zarlen:attention-counts': { lowstock: number | null; alerts: number | null };
  'zarlen:sale-customers-ready': undefined;
  'zarlen:voice-open': undefined;
  'zarlen:undo-changed': { undo: string | null; redo: string | null };
  'zarlen:settings-save': SettingsSaveNotice;
  'zarlen:tax-location-changed': undefined;
  'zarlen:tax-rule-reviewed': undefined;
  'zarlen:language-change': undefined;
  'zarlen:interface-mode-change': { mode: 'simple' | 'professional' };
  'zarlen:developer-tools-changed': undefined;
  'zarlen:permissions-changed': undefined;
  /** The browser may have put a print off until no request is open. */
  'zarlen:print-waits': undefined;
}

export type PageEventName = keyof PageEvents;

/** The browser's own events that units listen to beside the list above. The last two reach the document. */
type BrowserEventName =
  | 'load'
  | 'focus'
  | 'online'
  | 'offline'
  | 'hashchange'
  | 'popstate'
  | 'pagehide'
  | 'pageshow'
  | 'visibilitychange'
  | 'freeze';

type Detail<Name> = Name extends PageEventName ? PageEvents[Name] : undefined;

const ON_DOCUMENT: ReadonlySet<string> = new Set<PageEventName | BrowserEventName>([
  'zarlen:access-painted',
  'visibilitychange',
  'freeze',
]);

const targetOf = (page: PageTargets, name: string) => (ON_DOCUMENT.has(name) ? page.document : page.window);

export function send<Name extends PageEventName>(
  page: PageTargets,
  name: Name,
  ...[detail]: PageEvents[Name] extends undefined ? [] : [detail: PageEvents[Name]]
): void {
  targetOf(page, name).dispatchEvent(new CustomEvent(name, { detail }));
}

/** Calls the handler on every such event until the returned function is called or the signal aborts. */
export function listen<Name extends PageEventName | BrowserEventName>(
  page: PageTargets,
  name: Name,
  handler: (detail: Detail<Name>, event: Event) => void,
  options: { signal?: AbortSignal; once?: boolean } = {},
): () => void {
  const target = targetOf(page, name);
  const hear = (event: Event) => handler((event as CustomEvent<Detail<Name>>).detail, event);
  target.addEventListener(name, hear, options);
  return () => target.removeEventListener(name, hear);
}

/** Tells that a write goes to the server or came back. The uploader marks its own, which change no screen but reports. */
export function sendServerWrite(page: PageTargets, source?: 'uploader'): void {
  const event = new CustomEvent('zarlen:server-write');
  page.window.dispatchEvent(source ? Object.assign(event, { dodevaVource: source }) : event);
}

export function isUploaderNotice(event: Event): boolean {
  return 'dodevaVource' in event && event.dodevaVource === 'uploader';
}

export interface BookLockStatus {
  /** The business whose book is selected. */
  scope: string | null;
  mode: 'none' | 'pin' | 'device';
  locked: boolean;
  /** No PIN is tried before this time, in milliseconds since 1970. */
  retryAt: number | null;
  failures: number;
  atRest: 'readable' | 'sealed';
}

/** A sale whose copy on this device is confirmed. The till adds what its receipt needs where it builds the record. */
export interface CounterSaleReview {
  no: string;
  id: string;
}

/** Said once of an account for cash or at a bank, by the device or the server, whichever posts. */
export const CASH_BELOW_ZERO =
  'Below zero: {name} {amount} — a receipt may be missing, or this was paid from the wrong account';
/** By which the server's warning of it is known. */
export const CASH_CODE = 'CASH_BELOW_ZERO';

/** Advice about a write that the server has accepted. */
export interface ServerWarning {
  message?: string;
  /** The message with its values apart, for its translation. */
  phrase?: Reason;
  code?: string;
  matches?: readonly { kind?: string; number?: string; id?: string; date?: string }[];
}

export interface CommandResult {
  /** The review under which the write went. */
  reviewId: string;
  /**
   * The first review of the instruction, whose terms may have been edited and reviewed anew; null for what was no instruction.
   */
  originReviewId: string | null;
  path: string;
  recordId: string | null;
  status: string | null;
}

export interface SyncStatus {
  status: 'syncing' | 'idle';
  /** When a waiting retry is due, in milliseconds since 1970. */
  retryAt: number | null;
  offline: boolean;
  cursor: number;
  head: number;
  percent: number;
  pagesFetched: number;
  rowsApplied: number;
  outboxCount: number;
  operationsPushed: number;
  operationsFailed: number;
  lastSync: string | null;
  error: string | null;
  integrity: IntegrityRecord;
}

export interface IntegrityRecord {
  ok: boolean;
  checkedAt?: string;
  issueCount: number;
  issues: readonly { code: string; table?: string; count?: number; message?: string }[];
}

export interface SyncPresentation {
  label: string;
  online: boolean;
  /** Null when the queue can't be read. */
  pending: number | null;
  held: number | null;
  active: boolean;
  stale: boolean;
}

export interface RebuildReport {
  id: string;
  outcome: 'succeeded' | 'failed';
  phase: 'epoch' | 'preserve' | 'download' | 'verify' | 'promote' | 'complete';
  duration_ms: number;
}

/** What became of queued changes in one pass. */
export interface ReplayCounts {
  done: number;
  review: number;
  waiting: number;
}

export interface DownloadProgress {
  done: number;
  total: number;
  page: string | null;
  background: boolean;
}

export interface SettingsSaveNotice {
  phase: 'saving' | 'saved' | 'failed' | 'reverted';
  fields: readonly string[];
  id: string;
}
