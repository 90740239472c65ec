import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { getFromServer, referenceReadSource } from '../api.ts';
import type { SubmissionIntent } from '../recovery/submission-intents.ts';
import type { UKGround } from './workspace-ground.ts';

/** What a UK workspace reads from the server, and what it knows there of its own changes. */
export interface UKServer {
  /** Reads from the server alone. Fails where the answer is older than a change that was confirmed here. */
  get(path: string): Promise<unknown>;
  /** The last answer came from a copy on this device. */
  isCopy(): boolean;

  /** Looks for a change whose outcome is open. Call it with the first reading. */
  findPending(): Promise<void>;
  pending(): SubmissionIntent | null;
  /** The server has the change of that path: `answer` is what it said. */
  confirm(path: string, answer: Fields): void;
  /** The server refused it when it was checked, so this is now the only copy of what somebody typed. */
  refuse(path: string, body: Fields): void;
  hasRefused(): boolean;
  /** The body of an unconfirmed change for that path, or of one that the server refused in the end: forms begin with it. */
  unsaved(path: string): Fields | undefined;
  /** The person gives up what was refused. */
  forget(path: string): void;
}

const OLDER = 'Only an earlier revision than the one that was saved could be read.';

/** `isOwnPath`: whether a stored request of that path is one of this workspace. */
export function watchUKServer({ words, signal, active }: UKGround, isOwnPath: (path: string) => boolean): UKServer {
  let pending: SubmissionIntent | null = null;
  let isCopy = false;
  /** The revisions that the server has confirmed here, by the path of the change. */
  const confirmed = new Map<string, number>();
  const refused = new Map<string, Fields>();

  return {
    async get(path) {
      if (!active()) throw new Error(words.reopen);
      const answer = await getFromServer(path, { signal });
      if (!active()) throw new Error('The business changed.');
      const revision = Number(fieldsOf(answer).revision);
      for (const [written, known] of confirmed) {
        if ((written === path || written.startsWith(`${path}/`)) && revision < known) throw new Error(OLDER);
      }
      isCopy = referenceReadSource(answer) === 'offline-copy';
      return answer;
    },
    isCopy: () => isCopy,

    async findPending() {
      const stored = (await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions()) ?? [];
      if (active()) pending = stored.find(({ path }) => isOwnPath(path)) ?? null;
    },
    pending: () => pending,
    confirm(path, answer) {
      pending = null;
      refused.delete(path);
      if (Number.isSafeInteger(answer.revision)) confirmed.set(path, Number(answer.revision));
    },
    refuse: (path, body) => void refused.set(path, body),
    hasRefused: () => refused.size > 0,
    unsaved: (path) => (pending?.path === path ? fieldsOf(pending.body) : refused.get(path)),
    forget: (path) => void refused.delete(path),
  };
}
