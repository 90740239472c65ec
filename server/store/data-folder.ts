import { accessSync, chmodSync, closeSync, constants, mkdirSync, openSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'libsql';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { openSqlite } from '../sqlite.ts';
import { isReadable } from './readable.ts';
import { openReserve } from './reserve.ts';
import { openSecrets, type Secrets } from './secrets.ts';
import { clearAfterAll } from './workplace.ts';

export type StartErrorCode =
  | 'PORT_TAKEN'
  | 'PORT_UNUSABLE'
  | 'DATA_FOLDER_UNWRITABLE'
  | 'DATA_FOLDER_IN_USE'
  | 'DATA_FOLDER_UNREADABLE'
  | 'SETTING_UNUSABLE';

/** Why the server can't start, when a person can mend it: the message is the sentence to print. */
export class StartError extends Error {
  readonly code: StartErrorCode;

  constructor(code: StartErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.name = 'StartError';
    this.code = code;
  }
}

export interface DataFolder {
  /** The file of people and sessions. */
  readonly people: SqliteLike;
  /** The folder of the businesses' books. */
  readonly businesses: string;
  readonly secrets: Secrets;
  close(): void;
}

const PEOPLE = 'people.sqlite';
const KEY = 'server.key';
const RESERVE = 'reserve';

/**
 * Takes the data folder for this process, and makes it where there is none. `isShared`: another process has taken it, and started
 * this one to work there, too.
 */
export function openDataFolder(path: string, isShared = false): DataFolder {
  const businesses = join(path, 'businesses');
  let makeRoom: () => void;
  try {
    mkdirSync(businesses, { recursive: true, mode: 0o700 });
    for (const folder of [path, businesses]) accessSync(folder, constants.W_OK);
    makeRoom = openReserve(join(path, RESERVE));
  } catch (error) {
    throw new StartError(
      'DATA_FOLDER_UNWRITABLE',
      `The data folder ${path} can't be written to: ${reasonOf(error)}`,
      error,
    );
  }
  const release = isShared ? () => {} : lock(path);
  try {
    if (!isShared) clearAfterAll(businesses);
    const secrets = openSecrets(join(path, KEY));
    keepToOurselves(path, businesses);
    const file = openSqlite(join(path, PEOPLE));
    const people: SqliteLike = {
      ...file,
      // Makes room for writes alone. Each sale begins with a read here, and would use up the room that is kept for signing in.
      run(sql, params) {
        makeRoom();
        file.run(sql, params);
      },
    };
    if (!isShared) checkPeople(people, businesses);
    const close = () => {
      people.close();
      release();
    };
    return { people, businesses, secrets, close };
  } catch (error) {
    release();
    throw new StartError('DATA_FOLDER_UNREADABLE', `The data folder ${path} can't be read: ${reasonOf(error)}`, error);
  }
}

/** What the system says names the file. */
function reasonOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException;
  return `${message.replace(/\.$/, '')}.${ADVICE[code ?? ''] ?? ''}`;
}

const ADVICE: Readonly<Record<string, string>> = {
  EACCES: ' Give that to the user that runs the server.',
  EROFS: ' The system allows only reading once a disk has failed: check the disk, then start the machine again.',
};

/** Other users of this machine read nothing, also where somebody made the folder before the server did. */
function keepToOurselves(path: string, businesses: string): void {
  const people = join(path, PEOPLE);
  // The files that SQLite puts beside it get the rights that it has then.
  closeSync(openSync(people, 'a', 0o600));
  try {
    chmodSync(businesses, 0o700);
    chmodSync(people, 0o600);
  } catch {
    // They belong to somebody else, who lets this server write there.
  }
}

/** Stops the start if the file of people is lost or damaged: the server would look new, and every password wrong. */
function checkPeople(people: SqliteLike, businesses: string): void {
  const isEmpty = people.get('SELECT 1 FROM sqlite_schema') === undefined;
  const isLost = isEmpty && readdirSync(businesses).some((name) => name.endsWith('.sqlite'));
  const isDamaged = people.get('PRAGMA quick_check(1)')?.quick_check !== 'ok' || !isReadable(people);
  if (!isLost && !isDamaged) return;
  people.close();
  throw new Error(`people.sqlite is ${isLost ? 'missing or empty' : 'damaged'}; put the folder back from a copy`);
}

/** A lock that the system itself gives up when the server dies, however it dies. */
function lock(path: string): () => void {
  let file: Database.Database | undefined;
  try {
    file = new Database(join(path, 'server.lock'));
    // A journal would need room, and the disk may be full.
    file.exec('PRAGMA journal_mode = OFF; BEGIN EXCLUSIVE');
  } catch (error) {
    file?.close();
    if ((error as { code?: string }).code !== 'SQLITE_BUSY') {
      const sentence = `The file server.lock in ${path} is damaged or belongs to another user. End any server that uses the folder, and delete the file.`;
      throw new StartError('DATA_FOLDER_UNREADABLE', sentence, error);
    }
    throw new StartError('DATA_FOLDER_IN_USE', `Another book server is using the data folder ${path}.`, error);
  }
  return () => file.close();
}
