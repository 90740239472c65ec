import { answerOf } from '../../platform/indexed-store.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { createSealedStore, type RecordOwner, recordOwner, type SealedRecord } from './sealed-store.ts';

/** A financial write exactly as it is sent, with its `Idempotency-Key` among the headers. It holds no credential. */
export interface SubmissionRequest {
  readonly path: string;
  readonly method: string;
  readonly body?: unknown;
  readonly headers: Readonly<Record<string, string>>;
  /** When it was stored, as UTC text. By it the server knows all sendings of what was saved once. */
  readonly created?: string;
}

/** A write that was sent and whose outcome the device doesn't know yet. */
export interface SubmissionIntent extends SubmissionRequest {
  readonly key: string;
  readonly digest: string;
  readonly created: string;
}

export interface SubmissionReservation {
  readonly key: string;
  readonly digest: string;
  /** The very same request was stored before, so it may have been sent. */
  readonly existing: boolean;
  /** When it was stored first, as UTC text. */
  readonly created: string;
  readonly owner: SubmissionOwner;
  /** What is stored; send this and not the caller's copy. */
  readonly value: SubmissionRequest;
}

export interface SubmissionOwner {
  readonly tenant: string;
  readonly user: string;
}

/**
 * Writes whose outcome is uncertain, encrypted on this device for the person who sent them: one for each path, which
 * stays until somebody knows what became of it.
 */
export interface SubmissionIntents {
  /** Stores a request before it is sent, or finds the very same one. Another request for the path is refused. */
  reserveSubmission(
    path: string,
    options: Partial<SubmissionRequest>,
    owner?: SubmissionOwner,
  ): Promise<SubmissionReservation>;
  /** Forgets an intent, unless it is another one by now than the one with this digest. */
  clearSubmission(key: string, expectedDigest?: string): Promise<void>;
  /** In the order of their paths. Empty as soon as the person is no longer the one who asked. */
  pendingSubmissions(owner?: SubmissionOwner): Promise<SubmissionIntent[]>;
}

interface IntentRecord extends SealedRecord {
  digest: string;
  created: string;
}

const MAX_CHARACTERS = 256_000;
const MAX_INTENTS = 100;

export function createSubmissionIntents(platform: Platform): SubmissionIntents {
  const store = createSealedStore<IntentRecord>(platform, {
    database: 'korvel-submission-recovery-v1',
    records: 'intents',
    isLive: () => true,
    errors: { busy: storageBusy, keyMissing, unreadable, aborted: 'Recovery storage transaction aborted' },
  });

  const openIntent = (record: IntentRecord): Promise<SubmissionRequest> =>
    store.open(record, async (text) => {
      if ((await digestOf(text)) !== record.digest) throw new Error('Recovery fingerprint mismatch');
      return JSON.parse(text);
    });

  return {
    async reserveSubmission(path, { method = 'POST', body, headers = {} }, owner = recoveryOwner()) {
      const { scope, session } = signedIn();
      if (scopeOf(owner) !== scope) throw new Error('Session changed before saving recovery');
      const text = JSON.stringify({ path, method, body, headers });
      if (text.length > MAX_CHARACTERS) throw new Error('This submission is too large for safe device recovery');

      const digest = await digestOf(text);
      const sealed = await store.seal(scope, path, text).catch(explain);
      session.verify();
      const reservation = { key: sealed.key, digest, owner };
      const created = platform.clock.iso();
      const stored = await store.transact('readwrite', async (records) => {
        const earlier: IntentRecord | undefined = await answerOf(records.get(sealed.key));
        if (earlier) return earlier;
        if ((await answerOf(records.count())) >= MAX_INTENTS) {
          throw new Error('Recovery storage is full. Reconcile pending submissions before posting.');
        }
        records.put({ ...sealed, digest, created } satisfies IntentRecord);
        return undefined;
      });
      session.verify();
      if (!stored) return { ...reservation, existing: false, created, value: JSON.parse(text) };

      const value = await openIntent(stored);
      session.verify();
      if (stored.digest !== digest) throw earlierSubmission();
      return { ...reservation, existing: true, created: stored.created, value };
    },

    async clearSubmission(key, expectedDigest) {
      const { scope, session } = signedIn();
      if (!key.startsWith(`${scope}|`)) throw new Error('Session changed before confirming recovery');
      await store
        .transact('readwrite', async (records) => {
          session.verify();
          const stored: IntentRecord | undefined = await answerOf(records.get(key));
          if (expectedDigest && stored && stored.digest !== expectedDigest) throw intentChanged();
          records.delete(key);
        })
        .catch(explain);
      session.verify();
    },

    async pendingSubmissions(owner = recoveryOwner()) {
      const { scope, session } = signedIn();
      if (scopeOf(owner) !== scope) return [];
      try {
        const records: IntentRecord[] = await store
          .transact('readonly', (intents) => answerOf(intents.getAll()))
          .catch(explain);
        const own = records.filter((record) => record.scope === scope);
        const intents = await Promise.all(
          own.map(async (record) => {
            const { key, digest, created } = record;
            return { ...(await openIntent(record)), key, digest, created };
          }),
        );
        return session.holds() ? intents : [];
      } catch (error) {
        if (session.holds()) throw error;
        return [];
      }
    },
  };
}

/** The signed-in business and person, to whom an intent belongs. */
export function recoveryOwner(): SubmissionOwner {
  const { tenantId, userId } = signedIn();
  return { tenant: tenantId, user: userId };
}

/** The sign-in for which a step of the recovery works, whoever it is. */
export const captureRecoverySession = (): OwnerSnapshot => businessOwner(() => [globalThis.__ZARLEN_API_TOKEN]);

/** The name of an intent, under which only one submission runs at a time. */
export const intentKey = (path: string): string => `${signedIn().scope}|${path}`;

function signedIn(): RecordOwner {
  const owner = recordOwner();
  if (!owner) throw new Error('Sign in before saving a financial submission');
  return owner;
}

const scopeOf = ({ tenant, user }: SubmissionOwner) => JSON.stringify([tenant, user]);

/** The SHA-256 digest in lower-case hexadecimal digits. */
export async function digestOf(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Opening the store is the first thing that every operation does, and where a newer store shows. */
function explain(cause: unknown): never {
  if (!(cause instanceof Error) || cause.name !== 'VersionError') throw cause;
  throw new ApiError(
    'Use the newer Zarlen app version to read this device’s recovery data. No new financial request was sent.',
    { code: 'RECOVERY_VERSION_UNSUPPORTED', cause },
  );
}

const storageBusy = () =>
  new ApiError('Recovery storage is busy. Close other Zarlen tabs and retry. No new request was sent.', {
    code: 'RECOVERY_STORAGE_BUSY',
  });

const keyMissing = () =>
  new ApiError(
    'The recovery key is unavailable on this device. Keep the pending request and have an authorized reviewer reconcile saved records. No new request was sent.',
    { code: 'RECOVERY_KEY_MISSING' },
  );

const unreadable = (cause: unknown) =>
  new ApiError(
    'The saved submission could not be verified. Keep this intent and have an authorized reviewer check saved records. No new request was sent.',
    { code: 'RECOVERY_INTEGRITY_FAILED', cause },
  );

const earlierSubmission = () =>
  new ApiError('It isn’t known whether an earlier entry was saved. Look under Pending submissions first.', {
    code: 'SUBMISSION_PENDING',
  });

const intentChanged = () =>
  new ApiError(
    'Recovery information changed. Reopen Pending submissions and check the newer request; it was not discarded.',
    { code: 'RECOVERY_CHANGED' },
  );
