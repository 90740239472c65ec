import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Phrase } from '../../public/shared/fill-message.ts';
import { networkOf } from '../http/address.ts';
import { refuse } from '../http/refusal.ts';
import type { Migration } from './migrations.ts';

interface Limit {
  readonly account: number;
  readonly address: number;
  /** Anybody can try this without signing in. Each address is counted by itself, so that no stranger locks the owner out. */
  readonly open?: true;
}

/** What can be guessed, with the wrong guesses that are allowed in a quarter of an hour. */
const LIMITS = {
  login: { account: 10, address: 60, open: true },
  recovery: { account: 5, address: 20, open: true },
  proof: { account: 10, address: 60 },
  code: { account: 10, address: 60 },
  // Not a guess, but limited because each sign-up makes a book on the disk.
  signup: { account: 30, address: 30, open: true },
} satisfies Record<string, Limit>;

const WINDOW_MS = 15 * 60_000;
/** How long an address stays known after somebody signed in there: guesses at other accounts from it can't shut them out. */
const KNOWN_MS = 90 * 86_400_000;

export type Guess = keyof typeof LIMITS;

/** A guess that counts as a wrong one, unless one of these is called. */
export interface Begun {
  right(): void;
  /** Nobody has looked at it: too many were waiting. */
  unjudged(): void;
}

/** Counts wrong guesses, also over a restart. */
export interface Tries {
  /** Counts a guess before it is judged, so that many at once don't slip through, and refuses it when there were too many. */
  begin(guess: Guess, account: string, address: string, now: Date): Begun;
  /**
   * How many wrong guesses have shut an account, and until when. An address that has guessed too much is shut out of all
   * accounts.
   */
  locked(guess: Guess, account: string, address: string, now: Date): { count: number; until: Date } | undefined;
  /** Whether the account was guessed rightly from that place lately. */
  knows(guess: Guess, account: string, address: string, now: Date): boolean;
  /** Opens an account again, everywhere, also where the address is shut for all others. */
  release(guess: Guess, account: string, now: Date): void;
}

export const triesMigration: Migration = {
  id: '2026-12-26 tries',
  sql: `CREATE TABLE tries (subject TEXT PRIMARY KEY, count INTEGER NOT NULL, ends_at INTEGER NOT NULL) WITHOUT ROWID`,
};

export const knownPlaces: Migration = {
  id: '2026-12-29 known places',
  sql: 'CREATE TABLE known_places (subject TEXT PRIMARY KEY, used_at INTEGER NOT NULL) WITHOUT ROWID',
};

export function createTries(file: SqliteLike): Tries {
  const knows: Tries['knows'] = (guess, account, address, now) =>
    file.get('SELECT 1 FROM known_places WHERE subject = ? AND used_at > ?', [
      ...[knownAs(guess, account, networkOf(address)), now.getTime() - KNOWN_MS],
    ]) !== undefined;
  /** Whether an account is open at an address that is shut for others: it was released, or signed in to from there. */
  const isApart: Tries['knows'] = (guess, account, address, now) =>
    file.get('SELECT 1 FROM tries WHERE subject = ?', [releasedAs(guess, account)]) !== undefined ||
    knows(guess, account, address, now);

  return {
    begin(guess, account, from, now) {
      const address = networkOf(from);
      const limit: Limit = LIMITS[guess];
      const mine = `${guess} account ${account}${limit.open ? ` from ${address}` : ''}`;
      const place = `${guess} address ${address}`;
      const ends = now.getTime() + WINDOW_MS;
      const count = (subject: string, allowed: number) => {
        const row = file.get('SELECT count, ends_at FROM tries WHERE subject = ?', [subject]);
        if (row && Number(row.count) >= allowed) refuseFor(Number(row.ends_at) - now.getTime());
        file.run('INSERT INTO tries VALUES (?, 1, ?) ON CONFLICT DO UPDATE SET count = count + 1', [subject, ends]);
      };
      const isAddressCounted = file.transaction(() => {
        // An end beyond the window was written while the clock ran ahead.
        file.run('DELETE FROM tries WHERE ends_at <= ? OR ends_at > ?', [now.getTime(), ends]);
        count(mine, limit.account);
        if (isApart(guess, account, from, now)) return false;
        count(place, limit.address);
        return true;
      });
      const takeBack = (subject: string) =>
        file.run('UPDATE tries SET count = count - 1 WHERE subject = ? AND count > 0', [subject]);
      return {
        right: () =>
          file.transaction(() => {
            file.run('DELETE FROM tries WHERE subject = ?', [mine]);
            file.run('DELETE FROM known_places WHERE used_at <= ?', [now.getTime() - KNOWN_MS]);
            file.run('INSERT OR REPLACE INTO known_places VALUES (?, ?)', [
              knownAs(guess, account, address),
              now.getTime(),
            ]);
            if (isAddressCounted) takeBack(place);
          }),
        unjudged: () =>
          file.transaction(() => {
            takeBack(mine);
            if (isAddressCounted) takeBack(place);
          }),
      };
    },
    locked(guess, account, from, now) {
      const address = networkOf(from);
      const limit = LIMITS[guess];
      const place = isApart(guess, account, from, now) ? '' : `${guess} address ${address}`;
      const row = file.get(
        `SELECT count, MAX(ends_at) AS ends_at FROM tries
         WHERE ends_at > ?1 AND (subject = ?2 AND count >= ?3
           OR (subject = ?4 OR substr(subject, 1, length(?5)) = ?5) AND count >= ?6)`,
        [now.getTime(), place, limit.address, ...subjectsOf(guess, account), limit.account],
      );
      return row?.ends_at == null ? undefined : { count: Number(row.count), until: new Date(Number(row.ends_at)) };
    },
    knows,
    release: (guess, account, now) =>
      file.transaction(() => {
        const own = 'DELETE FROM tries WHERE subject = ?1 OR substr(subject, 1, length(?2)) = ?2';
        file.run(own, subjectsOf(guess, account));
        file.run('INSERT OR REPLACE INTO tries VALUES (?, 0, ?)', [
          releasedAs(guess, account),
          now.getTime() + WINDOW_MS,
        ]);
      }),
  };
}

/** The names under which the guesses at an account are counted: for all places, and the beginning of those for one place. */
const subjectsOf = (guess: Guess, account: string) => [
  `${guess} account ${account}`,
  `${guess} account ${account} from `,
];

const knownAs = (guess: Guess, account: string, address: string) => `${guess} ${account} from ${address}`;
const releasedAs = (guess: Guess, account: string) => `${guess} released ${account}`;

function refuseFor(milliseconds: number): never {
  const minutes = Math.ceil(milliseconds / 60_000);
  const phrase: Phrase =
    minutes === 1
      ? 'Too many attempts. Wait a minute and try again.'
      : ['Too many attempts. Wait {minutes} minutes and try again.', { minutes }];
  refuse(429, 'TOO_MANY_TRIES', phrase, { retry_after: Math.ceil(milliseconds / 1000) });
}
