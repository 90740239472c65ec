import type { ReplayCounts } from '../shared/events.ts';
import type { CommandMethod, Confirmation } from './offline/offline-commands-routes.ts';
import type { SubmissionRequest } from './recovery/submission-intents.ts';
import type { EnteredField } from './reviews/entered-fields.ts';

export { OFFLINE_COMMAND_PATHS, type OfflineRoute, offlineRoute } from './offline/offline-commands-routes.ts';
export { keeping as commandStorageMode } from './offline/offline-records.ts';

/** A change that was made on a server screen without a connection, exactly as it goes to the server. */
export interface OfflineCommand {
  /** The business and the person who made it. */
  readonly owner: string;
  /** Names the change on this device. */
  readonly local_id: string;
  /** Rises with every change: the order in which they are sent. */
  readonly seq: number;
  readonly created_at: string;
  readonly method: CommandMethod;
  readonly path: string;
  readonly kind: string;
  readonly confirm: Confirmation;
  /** The kind and the person's own details, joined by " · ". */
  readonly label: string;
  /** The server answers a repeat under the same key with its first answer. */
  readonly key: string;
  readonly body: Readonly<Record<string, unknown>>;
  readonly state: 'queued' | 'done' | 'review' | 'conflict';
  /** Why it needs the person. */
  readonly error: string | null;
  /** The server refused it only to ask what a stock count had seen of it: that question, as `askedOfCount` reads it. */
  readonly counted?: unknown;
  readonly result: OfflineResult | null;
  /** Sendings that ended in an outcome. */
  readonly attempts: number;
  /** The command went out, and nothing proves that the server did not post it. */
  readonly sent: boolean;
  /** How often the server failed at it since it was queued. */
  readonly failures: number;
  readonly previous_keys?: readonly string[];
  /** The person chose it over what somebody else changed meanwhile. */
  readonly overrode_version?: boolean;
  /** What fills the command's form in again. */
  readonly entry?: OfflineEntry;
}

/** What stood in a form when its request was kept. */
export interface OfflineEntry {
  /** The name under which the form keeps its drafts, or else its title. */
  readonly form: string;
  readonly fields: readonly EnteredField[];
  readonly lines: readonly unknown[];
}

/** What the server made of it; null where the answer doesn't say. */
export interface OfflineResult {
  readonly id: string;
  readonly number: unknown;
  readonly total: unknown;
  readonly version: unknown;
  readonly revision: unknown;
  /** The server had it already and posted nothing twice. */
  readonly replayed: boolean;
  readonly at: string;
}

export interface OfflineChange {
  readonly path: string;
  readonly body: unknown;
  readonly label?: string;
  readonly method?: string;
  /** The key of the form's request. A document's own id takes its place. */
  readonly key?: string | null;
  readonly entry?: OfflineEntry;
  /** It went out before, under this very key, and nobody knows what became of it. */
  readonly sent?: boolean;
}

export interface OfflineCommandCounts {
  queued: number;
  review: number;
  done: number;
}

/**
 * The changes that one person made without a connection and the server has still to post. They are sent one at a time,
 * oldest first, always unchanged: only the version that an edit was built on follows their own edits before it. A refused one
 * waits for the person and lets the others pass.
 */
export interface OfflineCommands {
  /** In the order in which they were made. */
  list(): Promise<OfflineCommand[]>;
  /** Sends what waits. Asked for during a pass, it runs once more after it. */
  replay(): Promise<ReplayCounts>;
  counts(): Promise<OfflineCommandCounts>;
  /** How many would be lost with the page: of everybody who entered something here, or of one owner. */
  keptByPage(owner?: string): number;
  /** Fails with a sentence for the person when the change can't be kept; then it is not. */
  keep(change: OfflineChange): Promise<OfflineCommand>;
  /**
   * A corrected change takes the place of the refused one as it goes out. Until somebody knows what became of it, whoever sends it
   * again sends the very same, which the server posts once. With the reason of a refusal, it can be corrected again.
   */
  correct(id: string, change: OfflineChange, refusal?: string): Promise<void>;
  /**
   * Call it after a request is settled under Pending submissions: a corrected change that went out and got no answer lies there,
   * too. With the reason of a refusal, it can be corrected again; otherwise it goes.
   */
  settledElsewhere(request: SubmissionRequest, refusal?: string): Promise<void>;
  /** Sends a refused change again, with what the person has answered. */
  retry(command: OfflineCommand, answer?: { readonly keeps_count: boolean }): Promise<ReplayCounts>;
  /** Ends a conflict with the person's change or with what is on the server. Null when there is none. */
  settle(command: OfflineCommand, choice: 'mine' | 'theirs'): Promise<ReplayCounts | null | undefined>;
  /** Fails when the change is still there. */
  forget(command: OfflineCommand): Promise<void>;
  /** The person gives the change up: nothing offers it any more. */
  discard(command: OfflineCommand): Promise<void>;
}

declare global {
  var ZarlenOfflineCommands: OfflineCommands | undefined;
}

/** The queue of this page, for screens. */
function commands(): OfflineCommands {
  const installed = globalThis.ZarlenOfflineCommands;
  if (!installed) throw new Error('This page did not start completely. Reload it.');
  return installed;
}

export const keepOfflineCommand: OfflineCommands['keep'] = async (change) => commands().keep(change);
export const listOfflineCommands: OfflineCommands['list'] = async () => commands().list();
export const correctOfflineCommand: OfflineCommands['correct'] = async (...correction) =>
  commands().correct(...correction);
export const retryOfflineCommand: OfflineCommands['retry'] = async (...again) => commands().retry(...again);
export const settleOfflineConflict: OfflineCommands['settle'] = async (...choice) => commands().settle(...choice);
export const forgetOfflineCommand: OfflineCommands['forget'] = async (command) => commands().forget(command);
export const discardOfflineCommand: OfflineCommands['discard'] = async (command) => commands().discard(command);
export const offlineCommandCounts: OfflineCommands['counts'] = async () => commands().counts();
export const replayOfflineCommands: OfflineCommands['replay'] = async () => commands().replay();
