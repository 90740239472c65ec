import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { SqliteLike, SqlValue } from '../../packages/database/sqlite-like.ts';
import { openSqlite } from '../sqlite.ts';
import { type Migration, migrate } from './migrations.ts';

/** What a business said about itself at sign-up. Its book is the only place that keeps it. */
export interface BusinessProfile {
  readonly name: string;
  /** The functional currency; it never changes. */
  readonly currency: string;
  readonly timezone: string;
  readonly countryCode: string | null;
  readonly subdivision: string | null;
  readonly registrationStatus: string | null;
}

/** A business with its open book. */
export interface Tenant extends BusinessProfile {
  readonly id: string;
  readonly book: SqliteLike;
}

/** The businesses' files: one each, opened when first asked for, open until the server stops. */
export interface Businesses {
  openBusiness(tenantId: string): Tenant;
  createBusiness(tenantId: string, profile: BusinessProfile): Tenant;
  close(): void;
}

export function createBusinesses(folder: string, migrations: readonly Migration[]): Businesses {
  const books = new Map<string, SqliteLike>();
  const fileOf = (tenantId: string) => {
    if (!/^[0-9a-f-]{36}$/.test(tenantId)) throw new Error('A business id is a UUID');
    return join(folder, `${tenantId}.sqlite`);
  };

  const openBook = (tenantId: string) => {
    const book = openSqlite(fileOf(tenantId));
    migrate(book, [...OWN_MIGRATIONS, ...migrations]);
    books.set(tenantId, book);
    return book;
  };

  return {
    openBusiness(tenantId) {
      const known = books.get(tenantId);
      if (!known && !existsSync(fileOf(tenantId))) throw new Error('The file of this business is missing');
      const book = known ?? openBook(tenantId);
      return { id: tenantId, book, ...readProfile(book) };
    },
    createBusiness(tenantId, profile) {
      const book = openBook(tenantId);
      book.transaction(() => {
        book.run('INSERT INTO server_business (only_row) VALUES (1)');
        saveProfile(book, profile);
      });
      return { id: tenantId, book, ...profile };
    },
    close() {
      for (const book of books.values()) book.close();
      books.clear();
    },
  };
}

/** Changes what a business says about itself; the settings family calls it. */
export function saveProfile(book: SqliteLike, changes: Partial<BusinessProfile>): void {
  for (const [field, column] of Object.entries(PROFILE_COLUMNS)) {
    const value = changes[field as keyof BusinessProfile];
    if (value !== undefined) book.run(`UPDATE server_business SET ${column} = ?`, [value]);
  }
}

const PROFILE_COLUMNS: Readonly<Record<keyof BusinessProfile, string>> = {
  name: 'name',
  currency: 'currency',
  timezone: 'timezone',
  countryCode: 'country_code',
  subdivision: 'subdivision',
  registrationStatus: 'registration_status',
};

function readProfile(book: SqliteLike): BusinessProfile {
  const row = book.get('SELECT * FROM server_business');
  if (!row) throw new Error('The file of this business has no profile');
  const text = (value: SqlValue | undefined) => (value == null ? null : String(value));
  return {
    name: text(row.name) ?? '',
    currency: text(row.currency) ?? '',
    timezone: text(row.timezone) ?? 'UTC',
    countryCode: text(row.country_code),
    subdivision: text(row.subdivision),
    registrationStatus: text(row.registration_status),
  };
}

const OWN_MIGRATIONS: readonly Migration[] = [
  {
    id: '0000 business',
    sql: `
      CREATE TABLE server_business (
        only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
        name TEXT NOT NULL DEFAULT '',
        currency TEXT NOT NULL DEFAULT '',
        timezone TEXT NOT NULL DEFAULT 'UTC',
        country_code TEXT,
        subdivision TEXT,
        registration_status TEXT
      );
      CREATE TABLE server_submissions (
        person_id TEXT NOT NULL,
        key TEXT NOT NULL,
        method TEXT NOT NULL,
        path TEXT NOT NULL,
        body_digest TEXT NOT NULL,
        status INTEGER NOT NULL,
        answer TEXT NOT NULL,
        accepted_at TEXT NOT NULL,
        PRIMARY KEY (person_id, key, method, path)
      ) WITHOUT ROWID;`,
  },
];
