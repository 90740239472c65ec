/**
 * What the phone application offers the pages that it hosts. It puts the bridge on the page before the first script
 * runs. A service may be missing on some phones, and in a browser there is no bridge at all.
 */
export interface PhoneBridge {
  readonly isNative: boolean;
  readonly platform: 'android' | 'ios';
  readonly secureStorage?: SecureStorage;
  readonly files?: AppFiles;
  readonly share?: ShareSheet;
  readonly permissions?: AppPermissions;
  readonly speech?: SpeechRecogniser;
  readonly haptics?: Haptics;
  readonly startupTiming?: StartupTimingService;
  readonly nativeSqlite?: NativeSqlite;
}

declare global {
  var ZarlenPhone: PhoneBridge | undefined;
}

/** Small secrets in the phone's keystore. Reading an entry that isn't there fails; `isMissing` knows that failure. */
export interface SecureStorage {
  get(name: string): Promise<string>;
  set(name: string, value: string): Promise<void>;
}

/** `DATA` and `CACHE` are private to the application. `EXTERNAL` is its own folder that the person can open. */
export type AppFolder = 'DATA' | 'CACHE' | 'EXTERNAL' | 'DOCUMENTS';

/**
 * The application's files. Whatever needs a file that isn't there fails in a way that `isMissing` knows; every other
 * failure leaves open what the phone holds.
 */
export interface AppFiles {
  stat(folder: AppFolder, path: string): Promise<{ size: number }>;
  /** Gives back the very text that was written. */
  read(folder: AppFolder, path: string): Promise<string>;
  /**
   * Replaces the file in place, so a crash may leave half of it: write beside a file worth keeping, then rename. With
   * `base64` the data stands for the bytes of the file.
   */
  write(folder: AppFolder, path: string, data: string, encoding?: 'utf8' | 'base64'): Promise<void>;
  /** Puts the file in the place of the other in one step. */
  rename(folder: AppFolder, from: string, to: string): Promise<void>;
  delete(folder: AppFolder, path: string): Promise<void>;
  /** The names of the files and folders that lie in a folder; `''` is the top. */
  list(folder: AppFolder, path: string): Promise<string[]>;
  /** The address under which the share sheet finds the file. */
  uri(folder: AppFolder, path: string): Promise<string>;
  /** Which permissions for files the phone knows, and whether the application has them. */
  checkPermissions?(): Promise<unknown>;
}

export interface ShareRequest {
  title?: string;
  text?: string;
  /** Addresses from `AppFiles.uri`. */
  files?: readonly string[];
  dialogTitle?: string;
}

export interface ShareSheet {
  canShare?(): Promise<boolean>;
  /** Ends when the sheet has closed. It fails with a message that holds "cancel" when the person dismissed it. */
  share(request: ShareRequest): Promise<void>;
}

export type PermissionName = 'camera' | 'microphone';
/** `prompt-with-rationale`: refused once, may be asked again. `denied`: only the phone's settings can change it. */
export type PhonePermission = 'granted' | 'prompt' | 'prompt-with-rationale' | 'denied';

export interface AppPermissions {
  check(): Promise<Record<PermissionName, PhonePermission>>;
  request(name: PermissionName): Promise<PhonePermission>;
  /** Opens the phone's settings for this application and says whether they opened. */
  openSettings(): Promise<boolean>;
}

/** What was heard, best guess first, or why nothing was. */
export type SpeechAnswer = { matches: readonly string[] } | { status: 'error'; message?: string };

export interface SpeechRecogniser {
  available(): Promise<boolean>;
  languages(): Promise<readonly string[]>;
  /** Listens once, without a window of its own, until the person stops speaking or `stop` is called. */
  start(locale: string): Promise<SpeechAnswer>;
  stop(): Promise<void>;
}

export interface Haptics {
  /** A light tick under the finger. */
  tap(): Promise<void>;
}

export interface StartupTimingService {
  /** The start-up times of the application around the page. Whoever takes them checks them. */
  snapshot(): Promise<unknown>;
}

interface NativeDatabase {
  readonly database: string;
  readonly readonly: boolean;
}

interface NativeStatement extends NativeDatabase {
  readonly statement: string;
  readonly values: readonly (string | number)[];
}

/** The phone's own SQLite, which encrypts what it keeps. Books lie elsewhere; the self-test of the device tries it. */
export interface NativeSqlite {
  /** Fails when it has one already. */
  setEncryptionSecret(secret: { passphrase: string }): Promise<unknown>;
  createConnection(
    connection: NativeDatabase & { encrypted: boolean; mode: 'secret'; version: number },
  ): Promise<unknown>;
  open(database: NativeDatabase): Promise<unknown>;
  closeConnection(database: NativeDatabase): Promise<unknown>;
  isDatabaseEncrypted(database: NativeDatabase): Promise<{ result?: boolean }>;
  getDatabaseList(): Promise<{ values?: readonly string[] }>;
  execute(batch: NativeDatabase & { statements: string; transaction: boolean }): Promise<unknown>;
  run(change: NativeStatement & { transaction: boolean }): Promise<unknown>;
  query(question: NativeStatement): Promise<{ values?: readonly Record<string, unknown>[] }>;
}

/** Pages that the application serves from its own files have this scheme instead of http. */
const PHONE_SCHEME = 'zarlen:';

/** The bridge when the page runs inside the phone application, else null. */
export function phoneBridge(): PhoneBridge | null {
  return globalThis.ZarlenPhone?.isNative === true ? globalThis.ZarlenPhone : null;
}

/** True inside the phone application, also when its bridge failed to load. */
export function runsOnPhone(): boolean {
  return phoneBridge() !== null || globalThis.location?.protocol === PHONE_SCHEME;
}

const MISSING_FILE = 'OS-PLUG-FILE-0008';

/** True when the phone says that there is no such file or entry. Every other failure means that nobody knows. */
export function isMissing(error: unknown): boolean {
  const { code, message } = error instanceof Object ? (error as { code?: unknown; message?: unknown }) : {};
  return code === MISSING_FILE || /does not exist|no such (file|key)/i.test(String(message || error));
}
