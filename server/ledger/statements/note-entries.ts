/*
 * Keeps the wordings that people write for the notes of a period, and hands them back. `writeNote`
 * checks an entry against the kind of the note, finds the present revision through
 * `latestEntries`, adds a row with the next number and records the change. No row is altered, so
 * the present wording is simply the one with the highest revision, and `noteHistory` can show the
 * rest. Every row passes through `entryOf` on its way out, so both readers give the same form.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import type { LedgerCall } from '../feed.ts';
import { needLatest } from '../versions.ts';
import type { Period } from './financial-statements.ts';
import { NOTES } from './note-kinds.ts';

/** Every wording of every note stays, with who wrote it. */
export const notesMigration: Migration = {
  id: '2026-12-27 statement notes',
  sql: `
    CREATE TABLE server_statement_notes (
      period_from TEXT NOT NULL,
      period_to TEXT NOT NULL,
      note_key TEXT NOT NULL,
      revision INTEGER NOT NULL,
      state TEXT NOT NULL CHECK (state IN ('entered', 'not_applicable')),
      body TEXT,
      reason TEXT,
      created_by_name TEXT NOT NULL,
      created_at TEXT NOT NULL,
      PRIMARY KEY (period_from, period_to, note_key, revision)
    ) WITHOUT ROWID;
    CREATE TABLE server_statement_designations (
      role TEXT NOT NULL,
      subject_id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      designated INTEGER NOT NULL,
      relationship TEXT,
      created_by_name TEXT NOT NULL,
      created_at TEXT NOT NULL,
      PRIMARY KEY (role, subject_id, revision)
    ) WITHOUT ROWID;`,
};

/** What somebody wrote: the note itself or a commentary, or why the note doesn't apply. */
export interface NoteEntry {
  /**
   * Counted from 1 for each note of each period. Where nothing is written yet there is no entry,
   * and callers take 0 instead.
   */
  readonly revision: number;
  readonly state: 'entered' | 'not_applicable';
  /**
   * `writeNote` fills either this or `reason`, according to the state, and sets the other to null.
   */
  readonly body: string | null;
  readonly reason: string | null;
  readonly created_by_name: string;
  readonly created_at: string;
}

/** The present wording of each note of a period. */
export const latestEntries = ({ book }: LedgerCall, { from, to }: Period): ReadonlyMap<string, NoteEntry> =>
  new Map(
    book
      .all('SELECT * FROM server_statement_notes WHERE period_from = ? AND period_to = ? ORDER BY revision', [from, to])
      .map((row) => [String(row.note_key), entryOf(row)]),
  );

/** All wordings of one note, the latest first. */
export function noteHistory({ book }: LedgerCall, { from, to, note_key }: Period & { readonly note_key: string }) {
  // The rows are read before the key is looked up. An unknown key still ends in a refusal below,
  // while a known note without a wording gives an empty list.
  const rows = book.all(
    `SELECT * FROM server_statement_notes WHERE period_from = ? AND period_to = ? AND note_key = ? ORDER BY revision DESC`,
    [from, to, note_key],
  );
  return { title: kindOf(note_key).title, revisions: rows.map(entryOf) };
}

export interface NewEntry extends Period {
  readonly note_key: string;
  /**
   * The revision that the writer had seen, or 0 for a note that had no wording.
   */
  readonly expected_revision: number;
  readonly state: NoteEntry['state'];
  readonly body?: string | undefined;
  readonly reason?: string | undefined;
}

export function writeNote(call: Call, { from, to, note_key, expected_revision, state, body, reason }: NewEntry) {
  const { title, source, mayNotApply } = kindOf(note_key);
  if (source === 'generated') refuse(409, 'NOTE_GENERATED', 'This note is drawn from the books and is not written.');
  const isWritten = state === 'entered';
  if (!isWritten && !mayNotApply) refuse(422, 'NOTE_REQUIRED', 'This note applies to every business.');
  // Only the text that fits the state is looked at: a reason sent along with an `entered` note is
  // dropped. Blanks alone count as empty, but the text is stored untrimmed.
  const text = isWritten ? body : reason;
  if (!text?.trim()) refuse(422, 'NOTE_EMPTY', 'Write something first.');
  // `latestEntries` reads by rising revision, and a later row replaces an earlier one in its map,
  // so this is the highest number. After revisions 1 and 2 it gives 2, and the new row becomes 3.
  const present = latestEntries(call, { from, to }).get(note_key)?.revision ?? 0;
  needLatest(title, present, expected_revision);
  const entry: NoteEntry = {
    revision: present + 1,
    state,
    body: isWritten ? text : null,
    reason: isWritten ? null : text,
    created_by_name: call.session.email,
    created_at: call.now.toISOString(),
  };
  insert(call.book, 'server_statement_notes', { period_from: from, period_to: to, note_key, ...entry });
  // The audit holds the one text under `text`, whether it was a body or a reason; the state beside
  // it tells which.
  recordChange(call, {
    entity: 'statement_note',
    id: `${from} ${to} ${note_key}`,
    action: present === 0 ? 'create' : 'update',
    reference: title,
    after: { state, text },
  });
  return { from, to, note_key, ...entry };
}

const kindOf = (key: string) =>
  NOTES.find((kind) => kind.key === key) ?? refuse(404, 'NOTE_NOT_FOUND', 'There is no such note.');

const entryOf = (row: SqlRow): NoteEntry => ({
  revision: Number(row.revision),
  state: row.state === 'entered' ? 'entered' : 'not_applicable',
  body: row.body === null ? null : String(row.body),
  reason: row.reason === null ? null : String(row.reason),
  created_by_name: String(row.created_by_name),
  created_at: String(row.created_at),
});
