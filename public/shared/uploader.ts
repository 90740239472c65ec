import type { PushReply, SyncOperation, SyncPullPage, UploadSummary } from '../../packages/sync/wire.ts';
import type { TenantIdentity } from './tenant-identity.ts';

/** What other units may know of the live session. */
export interface SessionSummary {
  tenantId: string;
  shopName: string;
  role: string;
  email: string;
}

/** A queued change as its queue holds it: the payload may still be JSON text. */
export type QueuedOperation = Omit<SyncOperation, 'payload'> & { payload: Record<string, unknown> | string };

export interface ReadOptions {
  signal?: AbortSignal;
  /** Deadline of the whole read, in milliseconds. */
  timeoutMs?: number;
  /** When the answer must begin, where that may be long before its end. */
  beginsWithinMs?: number;
  requestId?: string;
  /** Gives the server's answer as a file, which can be read piece by piece. */
  asFile?: boolean;
}

export interface TypedEntryOptions {
  body?: object;
  /** A recording, sent as it is. */
  upload?: FormData;
  requestId?: string;
  signal?: AbortSignal;
}

export interface SignInOptions {
  /**
   * Asks the person for the code of the second step: first with an empty text, then with what was wrong with the last
   * code. A blank answer means that the person gave up.
   */
  askCode?(problem: string): string | null | undefined | Promise<string | null | undefined>;
}

export interface SignedIn {
  tenantId: string;
  userId: string;
  shopName: string;
  role: string;
  /** Known only after a sign-in with a recovery code. */
  recoveryCodesRemaining: number | null;
}

export interface SignedUp {
  tenantId: string;
  shopName: string;
  role: string;
  /** Given this once. */
  recoveryCodes: string[];
}

export interface SignUpTaxLocation {
  country_code?: string;
  subdivision?: string;
  registration_status?: string;
  /** What a registered business charges. */
  sales_tax_percent?: string;
}

/** Members of an answer as the server sent them. */
export type Fields = Readonly<Record<string, unknown>>;

/**
 * The page's one holder of the live session, and the road to the server for the shell, the account screens and all
 * change sync. Paths may be written with or without `/api`. Whatever the server refuses fails with an `ApiError`; a
 * failure without a `status` got no answer.
 */
export interface Uploader {
  /** A typed or spoken entry, which the server may take 70 seconds to understand. */
  aiRequest(path: string, options?: TypedEntryOptions): Promise<unknown>;
  signIn(email: string, password: string, options?: SignInOptions): Promise<SignedIn>;
  /** Makes the next read of settings and the like ask the server. Call it before printing a paper that names who issued it. */
  forgetKeptReads(): void;

  /** Where the person is signed in, each with `current`, `platform` and `last_used_at`. Null when signed out here. */
  liveSessions(): Promise<Fields[] | null>;
  /** Gives the number of sessions that ended. */
  endOtherSessions(): Promise<number>;
  /** `enabled`, `enrolled_at`, `recovery_codes_remaining`; null when nobody knows. */
  mfaStatus(): Promise<Fields | null>;
  /** `secret`, `otpauth_uri` and perhaps `issuer` and `account`. Nothing changes until `mfaEnable`. */
  mfaSetup(): Promise<Fields>;
  /** Gives the new sheet of recovery codes. */
  mfaEnable(code: string): Promise<string[]>;
  mfaDisable(code: string): Promise<unknown>;
  /** Creates the person and the business, and signs in. When only that fails, `recovery_codes` are in the error's body. */
  signUp(
    email: string,
    password: string,
    shopName: string,
    currency?: string,
    taxLocation?: SignUpTaxLocation,
  ): Promise<SignedUp>;
  /** The device's IANA time zone, or an empty text. */
  phoneTimeZone(): string;
  /** Moves the business day to the zone of this device. */
  setBusinessTimeZone(): Promise<{ timezone: string; today: string }>;
  /** The business's zone as the server has it now: another device may have moved it. */
  followTimeZone(timezone: string): void;
  /** False when they were not saved; never fails. */
  saveSettings(values: Fields): Promise<boolean>;
  /** Sets the new password with a one-time code and signs in; `remaining` codes are left. */
  recoverWithCode(
    email: string,
    code: string,
    newPassword: string,
  ): Promise<{ shopName: string; remaining: number | null }>;
  /** Null when nobody knows. */
  recoveryCodesRemaining(): Promise<number | null>;
  /**
   * Signs in from the browser's cookie after a reload. Null when there is nothing to restore, or when it is the cookie of
   * somebody else than `person`; never fails.
   */
  restoreFromServer(person?: Pick<TenantIdentity, 'userId' | 'tenantId'>): Promise<SessionSummary | null>;
  /** Whether somebody is signed in. While the server is still being asked after a reload, or again after an answer was lost, this waits. */
  isRecognised(): Promise<boolean>;
  /**
   * Whether the last `restoreFromServer` left it open who is signed in: no answer came, or the server can't open the books now, as
   * while it makes them ready after an update.
   */
  isUnanswered(): boolean;
  newRecoveryCodes(): Promise<string[]>;
  /** Null when they could not be read; keep those you have. */
  fetchSettings(): Promise<Fields | null>;
  /** The page is signed out at once; fails when the server did not confirm it. */
  signOut(): Promise<void>;

  session(): SessionSummary | null;
  /** Gives a check that fails once the session is no longer the one of now. */
  captureAuthentication(): () => void;
  invalidateSession(): void;
  isAuthenticated(): boolean;

  handshake(): Promise<{ data_epoch: number }>;
  /** The book of this business needs a verified rebuild, or is in one. */
  isEpochBlocked(): boolean;
  /** Call it after a restore or reset of the server's books. */
  markEpochChanged(): void;
  isRebuilding(): boolean;
  serverEpoch(): Promise<number>;
  /** The epoch to which the device's book belongs; a new device takes over that of the server first. Fails while it is blocked. */
  deviceEpoch(): Promise<number>;
  beginRebuild(epoch: number): void;
  finishRebuild(): void;
  /** Sends any number of queued changes; each ends in exactly one list of the summary. */
  push(
    operations: readonly QueuedOperation[],
    onProgress?: (done: number, total: number) => void,
  ): Promise<UploadSummary>;
  /** Sends one batch, once. For callers that keep their own queue and retries. */
  pushRaw(operations: readonly QueuedOperation[]): Promise<PushReply>;
  /** One page of server changes after the cursor. `own`: the latest change of the asking book, if that isn't the open one. */
  pull(since?: number | string, limit?: number | string, own?: string): Promise<SyncPullPage>;
  /** The file of the book that the server has ready for a first download, in pieces; null where it has none. */
  copy(): Promise<readonly Uint8Array<ArrayBuffer>[] | null>;
  /** The shell's lists as the server has them ready for a first download, for `takeLists`; null where it has none. */
  readyLists(): Promise<Blob | null>;

  /** Whether the server answers at all. */
  ping(): Promise<boolean>;
  /** `reloads`: the page reloads right afterwards, so the books aren't opened before that, which might ask for their PIN. */
  switchShop(tenantId: string, options?: { readonly reloads?: boolean }): Promise<void>;
  get(path: string, options?: ReadOptions): Promise<unknown>;
  post(path: string, body?: object | null): Promise<unknown>;
  put(path: string, body?: object | null): Promise<unknown>;

  /** The id under which the signed-in person uploads from here. Not the one that stamps the book. */
  deviceId(): string;
  newOpId(): string;
  nextHlc(): string;
}

declare global {
  var ZarlenUploader: Uploader | undefined;
  /** The bearer of the phone's session; null in a browser, where the cookie signs in. */
  var __ZARLEN_API_TOKEN: string | null | undefined;
}
