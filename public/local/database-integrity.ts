import type { BookAdapter } from '../../packages/database/open-book.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import type { Platform } from '../platform/platform.ts';
import type { IntegrityRecord } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';

export interface DatabaseIntegrity {
  /** Reports what is wrong in an open book, and changes nothing. */
  run(db: Pick<BookAdapter, 'get' | 'all'> | null | undefined): IntegrityReport;
}

export interface IntegrityReport extends IntegrityRecord {
  checkedAt: string;
}

declare global {
  var ZarlenDatabaseIntegrity: DatabaseIntegrity | undefined;
}

const REQUIRED_TABLES = [
  'journal_entries',
  'journal_lines',
  'sync_outbox',
  'sync_cursor',
  'sync_state',
  'sync_conflicts',
] as const;

interface Check {
  code: string;
  needs: readonly (typeof REQUIRED_TABLES)[number][];
  /** Counts the faulty rows as `n`. */
  sql: string;
}

const CHECKS: readonly Check[] = [
  {
    code: 'UNBALANCED_JOURNAL_ENTRIES',
    needs: ['journal_entries', 'journal_lines'],
    sql: `SELECT COUNT(*) AS n FROM (
        SELECT 1 FROM journal_lines GROUP BY journal_entry_id
        HAVING ROUND(TOTAL(debit_minor)) <> ROUND(TOTAL(credit_minor))
          AND journal_entry_id IN (SELECT id FROM journal_entries)
      )`,
  },
  {
    code: 'ORPHAN_JOURNAL_LINES',
    needs: ['journal_entries', 'journal_lines'],
    sql: `SELECT COUNT(*) AS n FROM journal_lines
      WHERE journal_entry_id IN (SELECT journal_entry_id FROM journal_lines EXCEPT SELECT id FROM journal_entries)`,
  },
  {
    code: 'INVALID_SYNC_CURSOR',
    needs: ['sync_cursor'],
    sql: `SELECT COUNT(*) AS n FROM sync_cursor WHERE id = 1 AND cursor <> ''
      AND (typeof(cursor) <> 'integer' OR cursor NOT BETWEEN 0 AND ${Number.MAX_SAFE_INTEGER})`,
  },
  {
    code: 'INVALID_OUTBOX_ROWS',
    needs: ['sync_outbox'],
    sql: `SELECT COUNT(*) AS n FROM sync_outbox WHERE ${[
      'op_id',
      'tenant_id',
      'user_id',
      'entity_type',
      'operation_type',
      'payload',
    ]
      .map((column) => `COALESCE(${column}, '') = ''`)
      .join(' OR ')}`,
  },
  {
    code: 'INVALID_SYNC_STATE',
    needs: ['sync_state'],
    sql: 'SELECT COUNT(*) AS n FROM sync_state WHERE last_pulled_seq < 0',
  },
];

/** Moves on with whatever is written into a book. */
const STATE = 'SELECT total_changes() AS rows, schema_version AS schema FROM pragma_schema_version';

export function createDatabaseIntegrity({ clock }: Pick<Platform, 'clock'>): DatabaseIntegrity {
  /** An opening book is audited by its page and again by its sync, and all its lines are read for it. */
  const known = new WeakMap<object, { state: string; issues: IntegrityReport['issues'] }>();

  return {
    run(db) {
      if (typeof db?.get !== 'function' || typeof db.all !== 'function') {
        throw new Error('Database integrity checker requires get/all database methods');
      }
      const read = (sql: string): SqlRow[] => {
        try {
          return db.all(sql);
        } catch (error) {
          throw new Error(`Database integrity query failed: ${messageOf(error)}`);
        }
      };

      const state = JSON.stringify(read(STATE));
      const last = known.get(db);
      const issues = last?.state === state ? last.issues : look(read);
      known.set(db, { state, issues });
      return { ok: issues.length === 0, checkedAt: clock.iso(), issueCount: issues.length, issues };
    },
  };
}

function look(read: (sql: string) => SqlRow[]): IntegrityReport['issues'] {
  const tables = new Set(read("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name));
  const missing = REQUIRED_TABLES.filter((table) => !tables.has(table));
  const found = CHECKS.filter(({ needs }) => needs.every((table) => tables.has(table)))
    .map(({ code, sql }) => ({ code, count: Number(read(sql)[0]?.n) || 0 }))
    .filter(({ count }) => count > 0);
  return [
    ...missing.map((table) => ({ code: 'MISSING_TABLE', table })),
    ...found.map(({ code, count }) => (code === 'INVALID_SYNC_CURSOR' ? { code } : { code, count })),
  ];
}

export const installDatabaseIntegrity = (platform: Platform) =>
  publish('ZarlenDatabaseIntegrity', createDatabaseIntegrity(platform));
