import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { noteCosts, recallCosts } from '../reports/costs-waiting.ts';

export type NetworkStatus =
  | { status: 'online' | 'offline'; timestamp: string }
  /** Follows "online" while automatic sync is on. */
  | { status: 'auto_sync_triggered' };

export interface NetworkEvent {
  type: string;
  timestamp: string;
  details: Readonly<Record<string, unknown>>;
}

/** What some browsers know about the connection. */
export interface ConnectionInfo extends EventTarget {
  readonly type?: string;
  readonly effectiveType?: string;
  readonly downlink?: number;
  readonly rtt?: number;
  readonly saveData?: boolean;
}

declare global {
  /** The page's one monitor. */
  var networkManager: NetworkManager | undefined;
}

const ATTEMPT_MS = 5_000;
/** As many lines to one server as a browser keeps for the next requests. */
const LINES = 6;
/** What has told nothing for so long on such a line is given up. */
const DEAD_MS = 2_500;
const JITTER = 0.1;

/**
 * Knows whether this page reaches its server now. The device only knows about its radio, so the monitor asks the server
 * from time to time, less often while there is no answer.
 */
export class NetworkManager {
  isOnline: boolean;
  /** Whether a connection that came back also announces a sync. */
  autoSyncEnabled = true;
  /** When the last check ended, in milliseconds since 1970. */
  lastCheckTime = 0;
  checkInProgress = false;
  /** Checks that failed in a row. */
  failureCount = 0;
  currentCheckInterval = 30_000;
  /** Newest first. */
  connectionHistory: NetworkEvent[] = [];

  readonly baseCheckInterval = 30_000;
  readonly maxCheckInterval = 120_000;
  readonly maxCheckAttempts = 3;
  readonly maxHistorySize = 20;
  /** Needs no session and is never answered from the offline copy of the application. */
  readonly checkEndpoints = ['/healthz'] as const;
  readonly callbacks: ((status: NetworkStatus) => void)[] = [];

  readonly #platform: Platform;
  readonly #connection: ConnectionInfo | null;
  #check: Promise<void> | undefined;
  #dropping: Promise<boolean> | undefined;

  constructor(platform: Platform, connection: ConnectionInfo | null = null) {
    this.#platform = platform;
    this.#connection = connection;
    this.isOnline = platform.network.online();
    recallCosts(platform.storage);
    listen(platform.page, 'online', () => {
      this.#record('online_event_fired');
      this.#goOnline();
    });
    listen(platform.page, 'offline', () => {
      this.#record('offline_event_fired');
      this.#goOffline();
    });
    // Whoever does something needn't wait minutes for the next timed check.
    platform.page.document.addEventListener('click', () => {
      const isDue = platform.clock.now() - this.lastCheckTime >= ATTEMPT_MS;
      if (!this.isOnline && isDue && platform.network.online()) this.scheduleImmediateCheck();
    });
    connection?.addEventListener('change', () => {
      this.#record('connection_type_changed', { type: connection.type, effectiveType: connection.effectiveType });
      this.scheduleImmediateCheck();
    });
    this.startConnectivityCheck();
  }

  /** Calls back whenever the connection comes or goes, for the life of the page. */
  onStatusChange(callback: (status: NetworkStatus) => void): void {
    this.callbacks.push(callback);
  }

  isConnected(): boolean {
    return this.isOnline;
  }

  getStatus() {
    const { isOnline, autoSyncEnabled, lastCheckTime, currentCheckInterval, failureCount } = this;
    const { type, effectiveType, downlink, rtt, saveData } = this.#connection ?? {};
    const connection = this.#connection ? { type, effectiveType, downlink, rtt, saveData } : {};
    const timestamp = this.#platform.clock.iso();
    return { isOnline, autoSyncEnabled, timestamp, lastCheckTime, currentCheckInterval, failureCount, connection };
  }

  getEffectiveConnectionType(): string {
    return this.#connection?.effectiveType ?? 'unknown';
  }

  setAutoSync(enabled: boolean): void {
    this.autoSyncEnabled = enabled;
    this.#record('auto_sync_changed', { enabled });
  }

  getConnectionHistory(limit = 10): NetworkEvent[] {
    return this.connectionHistory.slice(0, limit);
  }

  clearConnectionHistory(): void {
    this.connectionHistory = [];
  }

  /** Sets the timer of the next check, and each check that of the one after it. */
  startConnectivityCheck(): void {
    const { random, timers } = this.#platform;
    const jitter = (random.fraction() * 2 - 1) * JITTER;
    timers.after(this.currentCheckInterval * (1 + jitter), () => {
      this.scheduleImmediateCheck();
      this.startConnectivityCheck();
    });
  }

  scheduleImmediateCheck(): void {
    void this.checkConnectivity();
  }

  /** Whoever asks during a check shares it. */
  checkConnectivity(): Promise<void> {
    this.#check ??= this.#look().finally(() => {
      this.#check = undefined;
    });
    return this.#check;
  }

  /**
   * Whether the server is there, for somebody who waits at a button: where the last check found none, it is asked now. Nobody
   * waits long for a line that stays silent.
   */
  async isReached(): Promise<boolean> {
    const { network, timers } = this.#platform;
    if (!this.isOnline && network.online()) await Promise.race([this.checkConnectivity(), timers.wait(ATTEMPT_MS)]);
    return this.isOnline;
  }

  /**
   * Makes room for new lines once the old ones have fallen silent, and says whether any had: a browser only lets go of a line on which
   * something was given up, so each gets a question.
   */
  dropDead(): Promise<boolean> {
    this.#dropping ??= this.#askOnEach().finally(() => {
      this.#dropping = undefined;
    });
    return this.#dropping;
  }

  async #askOnEach(): Promise<boolean> {
    const [endpoint] = this.checkEndpoints;
    const address = globalThis.__zarlenApiUrl?.(endpoint) ?? endpoint;
    const answers = await Promise.allSettled(Array.from({ length: LINES }, () => this.#ask(address, DEAD_MS)));
    const silent = answers.filter(({ status }) => status === 'rejected').length;
    if (silent === LINES) send(this.#platform.page, 'zarlen:lines-needed');
    return silent > 0;
  }

  async #look(): Promise<void> {
    this.checkInProgress = true;
    try {
      // The device may have lost or found its network meanwhile, so it is the verdict at the end that counts.
      if (await this.#serverAnswers()) {
        this.failureCount = 0;
        this.currentCheckInterval = this.baseCheckInterval;
        this.#goOnline();
      } else {
        this.#backOff();
        this.#goOffline();
      }
    } catch (error) {
      this.#record('connectivity_check_error', { error: messageOf(error) });
      this.isOnline = false;
      this.#backOff();
    } finally {
      this.lastCheckTime = this.#platform.clock.now();
      this.checkInProgress = false;
    }
  }

  async #serverAnswers(): Promise<boolean> {
    const { clock } = this.#platform;
    const [endpoint] = this.checkEndpoints;
    const address = globalThis.__zarlenApiUrl?.(endpoint) ?? endpoint;
    const start = clock.elapsed();
    for (let attempt = 1; attempt <= this.maxCheckAttempts; attempt += 1) {
      try {
        if (!(await this.#ask(address))) continue;
        const durationMs = Math.round(clock.elapsed() - start);
        this.#record('connectivity_check_success', { endpoint, attempt, durationMs });
        return true;
      } catch (error) {
        this.#record('connectivity_check_attempt_failed', { endpoint, attempt, error: messageOf(error) });
        send(this.#platform.page, 'zarlen:server-silent');
      }
    }
    return false;
  }

  async #ask(address: string, withinMs = ATTEMPT_MS): Promise<boolean> {
    const { network, timers } = this.#platform;
    const silence = new AbortController();
    const stop = timers.after(withinMs, () => silence.abort(new Error('The server did not answer in time.')));
    try {
      const { ok, headers } = await network.fetch(address, { cache: 'no-store', signal: silence.signal });
      // A network that wants a sign-in of its own answers everything with its page.
      return ok && !headers.get('content-type')?.includes('text/html');
    } finally {
      stop();
    }
  }

  #backOff(): void {
    this.failureCount += 1;
    this.currentCheckInterval = Math.min(this.baseCheckInterval * 2 ** this.failureCount, this.maxCheckInterval);
  }

  #goOnline(): void {
    if (this.isOnline) return;
    this.isOnline = true;
    const timestamp = this.#platform.clock.iso();
    this.#record('online_transition', { timestamp });
    this.#notify({ status: 'online', timestamp });
    if (this.autoSyncEnabled) this.#notify({ status: 'auto_sync_triggered' });
    send(this.#platform.page, 'zarlen:server-reached');
  }

  #goOffline(): void {
    if (!this.isOnline) return;
    this.isOnline = false;
    const timestamp = this.#platform.clock.iso();
    this.#record('offline_transition', { timestamp });
    this.#notify({ status: 'offline', timestamp });
  }

  #notify(status: NetworkStatus): void {
    for (const callback of this.callbacks) {
      try {
        callback(status);
      } catch (error) {
        this.#record('callback_error', { error: messageOf(error) });
      }
    }
  }

  #record(type: string, details: NetworkEvent['details'] = {}): void {
    this.connectionHistory.unshift({ type, timestamp: this.#platform.clock.iso(), details });
    this.connectionHistory.length = Math.min(this.connectionHistory.length, this.maxHistorySize);
    console.info(`[network-manager] ${type}:`, details);
  }
}

export function installNetworkManager(platform: Platform): NetworkManager {
  const connection: ConnectionInfo | undefined = Reflect.get(navigator, 'connection');
  return publish('networkManager', new NetworkManager(platform, connection), { freeze: false });
}

/**
 * Whether the server can be reached, as far as anybody knows: behind a router whose line is dead the browser still calls
 * itself online.
 */
export const reachesServer = ({ network }: Pick<Platform, 'network'>): boolean =>
  network.online() && globalThis.networkManager?.isOnline !== false;

/** Whether there is no connection, or the shell was switched to work without one. */
export const worksOffline = ({ network }: Pick<Platform, 'network'>): boolean =>
  !network.online() || globalThis.ZarlenOpeningBooks?.isOnline?.() === false;

/** Call it at every answer of the server: whoever is taken for offline needn't wait for the next timed check. */
export function noteServerAnswer(answer: Response): void {
  globalThis.ZarlenDeviceDate?.noteAnswer(answer);
  noteCosts(answer);
  // An answer of 500 or above may come from a proxy, and doesn't prove that the server is there.
  if (answer.status < 500 && globalThis.networkManager?.isOnline === false)
    globalThis.networkManager.scheduleImmediateCheck();
}
