/*
 * Looks for damage in an open SQLite book by counting faulty rows, and reports it as a list of
 * issues. The work is a generator: audit decides whether the remembered result still holds, and
 * otherwise look runs the checks and yields between its steps through the journal. One caller
 * drives those steps in one go, the other lets the page have a turn after each. A result is kept
 * for each book object and reused while the book's change count and schema version stand still. A
 * failing query ends the audit with an error.
 */
import type { BookAdapter } from '../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { nextTurn } from '../platform/next-turn.ts';
import type { Platform } from '../platform/platform.ts';
import type { IntegrityRecord } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';

type AuditedBook = Pick<BookAdapter, 'get' | 'all'>;

export interface DatabaseIntegrity {
  /** Reports what is wrong in an open book, and changes nothing. */
  run(db: AuditedBook | null | undefined): IntegrityReport;
  /** The same for a large book, while the page goes on: `rest` is called between its steps. */
  runBeside(db: AuditedBook | null | undefined, rest?: () => Promise<void>): Promise<IntegrityReport>;
}

export interface IntegrityReport extends IntegrityRecord {
  checkedAt: string;
}

declare global {
  var ZarlenDatabaseIntegrity: DatabaseIntegrity | undefined;
}

/**
 * A missing one is an issue in itself, and the checks that need it are left out.
 */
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
  /** Counts the faulty rows as `n`. In the journal, of the entries from one id on and before another. */
  sql: string;
  /**
   * Such a query takes the bounds of a portion as ?1 and ?2; the others run without parameters.
   */
  isOfJournal?: true;
}

/**
 * The upper bound is left out, as it starts the next portion; so no entry is counted twice.
 */
const IN_PORTION = 'journal_entry_id >= ?1 AND journal_entry_id < ?2';
/**
 * A portion ends between entries, since half an entry would look unbalanced. With three lines to
 * each entry, the line at offset 4000 lies in the 1334th, so the next portion starts at the 1335th
 * and this one has 4002 lines. With no entry behind that, the query below gives null.
 */
const PORTION_LINES = 4_000;
/** The first entry behind so many lines. */
const NEXT_PORTION = `SELECT MIN(journal_entry_id) AS id FROM journal_lines WHERE journal_entry_id > (
    SELECT journal_entry_id FROM journal_lines WHERE journal_entry_id >= ?1
    ORDER BY journal_entry_id LIMIT 1 OFFSET ${PORTION_LINES}
  )`;
/** Sorts behind every id. */
const END = '\u{10ffff}';

/**
 * The first check counts entries, the second lines; lines without an entry are left to the second.
 * An empty sync cursor is accepted, whereas in the outbox empty text is as faulty as null.
 */
const CHECKS: readonly Check[] = [
  {
    code: 'UNBALANCED_JOURNAL_ENTRIES',
    needs: ['journal_entries', 'journal_lines'],
    sql: `SELECT COUNT(*) AS n FROM (
        SELECT 1 FROM journal_lines WHERE ${IN_PORTION} GROUP BY journal_entry_id
        HAVING ROUND(TOTAL(debit_minor)) <> ROUND(TOTAL(credit_minor))
          AND journal_entry_id IN (SELECT id FROM journal_entries)
      )`,
    isOfJournal: true,
  },
  {
    code: 'ORPHAN_JOURNAL_LINES',
    needs: ['journal_entries', 'journal_lines'],
    sql: `SELECT COUNT(*) AS n FROM journal_lines
      WHERE journal_entry_id IN (
        SELECT journal_entry_id FROM journal_lines WHERE ${IN_PORTION}
        EXCEPT SELECT id FROM journal_entries WHERE id >= ?1 AND id < ?2
      )`,
    isOfJournal: true,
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

  // Nothing runs before the first next(), so an absent book throws there: directly out of run, as
  // a rejected promise from runBeside.
  function* audit(db: AuditedBook | null | undefined): Generator<void, IntegrityReport> {
    if (typeof db?.get !== 'function' || typeof db.all !== 'function') {
      throw new Error('Database integrity checker requires get/all database methods');
    }
    const read: Read = (sql, params) => {
      try {
        return db.all(sql, params);
      } catch (error) {
        // Thrown on, so that a query that couldn't run doesn't pass for a count of zero.
        throw new Error(`Database integrity query failed: ${messageOf(error)}`);
      }
    };

    const stateNow = () => JSON.stringify(read(STATE));
    const last = known.get(db);
    // A remembered result yields nothing, so runBeside then returns without a pause.
    const issues = last?.state === stateNow() ? last.issues : yield* look(read);
    // What is written meanwhile has passed the guards of its tables, and whoever sells on isn't held up by another look.
    known.set(db, { state: stateNow(), issues });
    // Issues are counted by kind, not by row: five orphan lines and one missing table make 2. The
    // time is that of this call, also when the issues are remembered.
    return { ok: issues.length === 0, checkedAt: clock.iso(), issueCount: issues.length, issues };
  }

  return {
    run(db) {
      const steps = audit(db);
      for (;;) {
        const { done, value } = steps.next();
        if (done) return value;
      }
    },
    async runBeside(db, rest) {
      const steps = audit(db);
      for (;;) {
        const { done, value } = steps.next();
        if (done) return value;
        await rest?.();
        // Awaited even when no `rest` is given, so the page gets its turn either way.
        await nextTurn();
      }
    },
  };
}

type Read = (sql: string, params?: readonly SqlValue[]) => SqlRow[];

/** Stops between its steps. */
function* look(read: Read): Generator<void, IntegrityReport['issues']> {
  const tables = new Set(read("SELECT name FROM sqlite_master WHERE type = 'table'").map(({ name }) => name));
  const missing = REQUIRED_TABLES.filter((table) => !tables.has(table));
  // A query on a missing table would throw and end the audit before the missing table could be
  // reported.
  const due = CHECKS.filter(({ needs }) => needs.every((table) => tables.has(table)));
  const counts = new Map<Check, number>();
  // The counts of all portions add up under their check; a result without a number adds 0.
  const count = (check: Check, portion?: readonly SqlValue[]) =>
    counts.set(check, (counts.get(check) ?? 0) + (Number(read(check.sql, portion)[0]?.n) || 0));
  for (const check of due) if (!check.isOfJournal) count(check);

  const ofJournal = due.filter(({ isOfJournal }) => isOfJournal);
  // Empty text sorts before every other text, so the first portion starts at the lowest id.
  // Without a due journal check the loop mustn't start, as NEXT_PORTION reads journal_lines
  // itself.
  for (let start: SqlValue | undefined = ''; start !== undefined && ofJournal.length > 0; ) {
    // Null becomes undefined, which makes this portion the last: it runs up to END, and the loop
    // stops after it.
    const next: SqlValue | undefined = read(NEXT_PORTION, [start])[0]?.id ?? undefined;
    yield;
    for (const check of ofJournal) {
      count(check, [start, next ?? END]);
      yield;
    }
    start = next;
  }

  const found = due
    .map((check) => ({ code: check.code, count: counts.get(check) ?? 0 }))
    .filter(({ count }) => count > 0);
  // The cursor check looks at the row with id 1 alone, so its count would say nothing more.
  return [
    ...missing.map((table) => ({ code: 'MISSING_TABLE', table })),
    ...found.map(({ code, count }) => (code === 'INVALID_SYNC_CURSOR' ? { code } : { code, count })),
  ];
}

export const installDatabaseIntegrity = (platform: Platform) =>
  publish('ZarlenDatabaseIntegrity', createDatabaseIntegrity(platform));
