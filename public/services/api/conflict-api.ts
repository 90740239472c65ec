import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { callFailure, callServer } from './sync-server-call.ts';

declare global {
  var conflictAPI: ConflictAPI | undefined;
}

/**
 * `accepted` keeps the server's version, `ignored` drops the device's change, `retry` sends it again, `today` under the day on
 * which it is settled.
 */
export type Resolution = 'accepted' | 'ignored' | 'retry' | 'today';

export interface SyncConflict {
  readonly id: string;
  readonly entity_type: string;
  readonly op_id: string;
  readonly reason: string;
  readonly created_at: string;
  readonly original_payload: unknown;
  readonly server_message: string | null;
  /** Which refusal it was. Those of earlier releases don't say. */
  readonly code?: string | null;
  /** It was refused only to ask what a stock count had seen of it: that question, as `askedOfCount` reads it. */
  readonly asked?: unknown;
  /** Whose it is and how much, where that is known. */
  readonly party_name?: string | null;
  readonly amount?: string | null;
  /** The day of a document whose period was closed before it came. */
  readonly closed_day?: string | null;
  /** Such a document can be posted today instead. */
  readonly is_today_open?: boolean;
  /** False for who may only read it. Copies of an earlier release don't say. */
  readonly may_settle?: boolean;
}

export interface ConflictList {
  readonly conflicts: readonly SyncConflict[];
  readonly total: number;
  readonly limit: number;
  readonly offset: number;
}

export interface ConflictStats {
  readonly total: number;
  readonly by_reason: Readonly<Record<string, number>>;
  readonly recent_24h: number;
}

const MOST_AT_ONCE = 1_000;

/**
 * What devices sent and the server refused. The list and its figures open from their copies without a connection;
 * settling a conflict needs one.
 */
export class ConflictAPI {
  readonly basePath = '/sync';
  readonly #platform: Pick<Platform, 'network' | 'page'>;

  constructor(platform: Pick<Platform, 'network' | 'page'>) {
    this.#platform = platform;
  }

  async listConflicts(limit = 50, offset = 0): Promise<ConflictList> {
    const path = `/conflicts?limit=${limit}&offset=${offset}`;
    return this.#told('listConflicts', () => this.#readJson('Failed to list conflicts', path));
  }

  async getConflict(conflictId: string): Promise<SyncConflict> {
    return this.#told(`getConflict ${conflictId}`, async () => {
      const answer = await this.#call(`/conflicts/${encodeURIComponent(conflictId)}`);
      if (answer.status === 404) throw new Error('Conflict not found');
      return answerOf('Failed to get conflict', answer);
    });
  }

  async resolveConflict(
    conflictId: string,
    resolution: Resolution,
    said?: { readonly keeps_count: boolean },
  ): Promise<SyncConflict> {
    checkResolution(resolution, ['accepted', 'ignored', 'retry', 'today']);
    return this.#told(`resolveConflict ${conflictId} ${resolution}`, async () => {
      const answer = await this.#post(`/conflicts/${encodeURIComponent(conflictId)}/resolve`, {
        resolution,
        ...said,
      });
      return answerOf('Failed to resolve conflict', answer);
    });
  }

  async bulkResolveConflicts(
    conflictIds: readonly string[],
    resolution: Exclude<Resolution, 'retry' | 'today'>,
  ): Promise<{ resolved_count: number }> {
    checkResolution(resolution, ['accepted', 'ignored']);
    if (conflictIds.length === 0) throw new Error('No conflicts to resolve');
    if (conflictIds.length > MOST_AT_ONCE) throw new Error('Cannot resolve more than 1000 conflicts at once');
    return this.#told(`bulkResolveConflicts ${resolution}`, async () => {
      const answer = await this.#post('/conflicts/bulk-resolve', { ids: conflictIds, resolution });
      return answerOf('Failed to bulk resolve', answer);
    });
  }

  async getStats(): Promise<ConflictStats> {
    return this.#told('getStats', () => this.#readJson('Failed to get stats', '/conflict-stats'));
  }

  #call(path: string, init?: RequestInit): Promise<Response> {
    return callServer(this.#platform.network, this.basePath + path, init);
  }

  #post(path: string, body: object): Promise<Response> {
    return this.#call(path, { method: 'POST', body: JSON.stringify(body) });
  }

  async #readJson<Answer>(what: string, path: string): Promise<Answer> {
    const owner = businessOwner();
    const copied = this.basePath + path;
    const copies = isHostedAccess() ? undefined : globalThis.ZarlenOfflineCopies;
    let answer: Response;
    try {
      answer = await this.#call(path);
    } catch (error) {
      if (!copies?.copyable(copied)) throw error;
      const copy = await copies.recallCopy(copied);
      owner.verify();
      if (!copy) throw copies.missingCopy();
      send(this.#platform.page, 'zarlen:offline-copy', { path: copied, saved_at: copy.saved_at });
      return copy.data as Answer;
    }
    const data = await answerOf<Answer>(what, answer);
    owner.verify();
    if (copies?.keepable(copied)) void copies.rememberCopy(copied, data);
    return data;
  }

  async #told<Result>(operation: string, work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      console.error(`[ConflictAPI] ${operation}`, error);
      throw error;
    }
  }
}

export const installConflictApi = (platform: Platform) => publish('conflictAPI', new ConflictAPI(platform));

async function answerOf<Answer>(what: string, answer: Response): Promise<Answer> {
  if (!answer.ok) throw await callFailure(what, answer);
  return answer.json();
}

function checkResolution(given: Resolution, allowed: readonly Resolution[]): void {
  if (!allowed.includes(given)) throw new Error(`Invalid resolution: ${given}`);
}
