import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Phrase } from '../../public/shared/fill-message.ts';
import { networkOf } from '../http/address.ts';
import { refuse } from '../http/refusal.ts';
import type { Migration } from './migrations.ts';
import { digestOf } from './secrets.ts';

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
export const KNOWN_DAYS = 90;
const KNOWN_MS = KNOWN_DAYS * 86_400_000;

/** In place of an account, where it doesn't matter whose it is. */
const ANYBODY = '';

export type Guess = keyof typeof LIMITS;

/** Where somebody asks from. */
export interface Place {
  readonly address: string;
  /** What the browser got at the last sign-in, also when that has ended. */
  readonly browser?: string | undefined;
}

/** A guess that counts as a wrong one until it is called right. */
export interface Begun {
  right(): void;
}

/** Counts wrong guesses, also over a restart. */
export interface Tries {
  /**
   * Counts a guess before it is judged, so that many at once don't slip through, and refuses it when there were too many. A browser
   * in which somebody has signed in is counted by itself for them: what others guess at the same address doesn't shut them out.
   */
  begin(guess: Guess, account: string, asker: Place, now: Date): Begun;
  /**
   * How many wrong guesses have shut an account, and until when. An address that has guessed too much is shut out of all
   * accounts.
   */
  locked(guess: Guess, account: string, asker: Place, now: Date): { count: number; until: Date } | undefined;
  /** Whether anybody has signed in at this address lately, or in this browser. */
  isKnownPlace(place: Place, now: Date): boolean;
  /** Somebody has signed in at an address. */
  keepAddress(address: string, now: Date): void;
  /** A browser gets another token, by which it is known from now on: for whom it was known before, and for this account. */
  keepBrowser(
    browser: { readonly before: string | undefined; readonly token: string },
    now: Date,
    account?: string,
  ): void;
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
  const isKnown = (subject: string, now: Date) =>
    file.get('SELECT 1 FROM known_places WHERE subject = ? AND used_at > ?', [subject, now.getTime() - KNOWN_MS]) !==
    undefined;
  const know = (subject: string, now: Date) =>
    file.run('INSERT OR REPLACE INTO known_places VALUES (?, ?)', [subject, now.getTime()]);
  /** Everybody in the businesses of an account: whoever is hired today begins beside them. */
  const colleaguesOf = (account: string) =>
    file
      .all(
        `SELECT DISTINCT colleague.email FROM people p JOIN memberships own ON own.person_id = p.id
         JOIN memberships other ON other.tenant_id = own.tenant_id JOIN people colleague ON colleague.id = other.person_id
         WHERE p.email = ?`,
        [account],
      )
      .map(({ email }) => String(email));
  const knowsBrowser = (account: string, { browser }: Place, now: Date) => {
    if (browser === undefined) return false;
    const digest = digestOf(browser);
    return [account, ...colleaguesOf(account)].some((email) => isKnown(inBrowser(digest, email), now));
  };
  /** Whether the account was guessed rightly from that place lately. */
  const knows = (guess: Guess, account: string, asker: Place, now: Date): boolean =>
    isKnown(knownAs(guess, account, networkOf(asker.address)), now) || knowsBrowser(account, asker, now);
  /** Whether an account is open at an address that is shut for others: it was released, or belongs there. */
  const isApart: typeof knows = (guess, account, asker, now) =>
    file.get('SELECT 1 FROM tries WHERE subject = ?', [releasedAs(guess, account)]) !== undefined ||
    knows(guess, account, asker, now) ||
    colleaguesOf(account).some((email) => isKnown(knownAs('login', email, networkOf(asker.address)), now));

  return {
    begin(guess, account, from, now) {
      const address = networkOf(from.address);
      const limit: Limit = LIMITS[guess];
      const own = from.browser && knowsBrowser(account, from, now) ? digestOf(from.browser) : address;
      const mine = `${guess} account ${account}${limit.open ? ` from ${own}` : ''}`;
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
            know(knownAs(guess, account, address), now);
            if (isAddressCounted) takeBack(place);
          }),
      };
    },
    locked(guess, account, from, now) {
      const address = networkOf(from.address);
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
    isKnownPlace: ({ address, browser }, now) =>
      isKnown(knownAs('login', ANYBODY, networkOf(address)), now) ||
      (browser !== undefined && isKnown(inBrowser(digestOf(browser), ANYBODY), now)),
    keepAddress: (address, now) => know(knownAs('login', ANYBODY, networkOf(address)), now),
    keepBrowser: ({ before, token }, now, account) =>
      file.transaction(() => {
        const own = inBrowser(digestOf(token), '');
        if (before && before !== token) {
          const old = inBrowser(digestOf(before), '');
          // All that begin like this: the sign that follows a space is an exclamation mark.
          file.run(
            'UPDATE OR REPLACE known_places SET subject = replace(subject, ?1, ?2) WHERE subject >= ?1 AND subject < ?3',
            [old, own, old.replace(/ $/, '!')],
          );
        }
        if (account) for (const who of [account, ANYBODY]) know(own + who, now);
      }),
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
const inBrowser = (digest: string, account: string) => `browser ${digest} ${account}`;
const releasedAs = (guess: Guess, account: string) => `${guess} released ${account}`;

function refuseFor(milliseconds: number): never {
  const minutes = Math.ceil(milliseconds / 60_000);
  const phrase: Phrase =
    minutes === 1
      ? 'Too many attempts. Wait a minute and try again.'
      : ['Too many attempts. Wait {minutes} minutes and try again.', { minutes }];
  refuse(429, 'TOO_MANY_TRIES', phrase, { retry_after: Math.ceil(milliseconds / 1000) });
}
