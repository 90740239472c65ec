/*
 * Keeps small named texts for each person, one row per person and name. What `keep` writes, `of`
 * gives back as one plain object, which is empty for somebody without rows.
 */
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { Migration } from './migrations.ts';

/** How each person likes their screens, so that the next device has them the same way. */
export interface Choices {
  of(personId: string): Readonly<Record<string, string>>;
  keep(personId: string, choices: Readonly<Record<string, string | undefined>>): void;
}

export const choicesMigration: Migration = {
  id: '2026-12-28 choices',
  sql: `CREATE TABLE person_choices (
    person_id TEXT NOT NULL REFERENCES people (id), name TEXT NOT NULL, value TEXT NOT NULL,
    PRIMARY KEY (person_id, name)
  ) WITHOUT ROWID;`,
};

export const createChoices = (file: SqliteLike): Choices => ({
  of: (personId) =>
    Object.fromEntries(
      file
        .all('SELECT name, value FROM person_choices WHERE person_id = ?', [personId])
        .map(({ name, value }) => [String(name), String(value)]),
    ),
  keep(personId, choices) {
    for (const [name, value] of Object.entries(choices)) {
      // An undefined value leaves the stored one as it is: { a: 'x', b: undefined } writes a and
      // keeps the old b. An empty text is stored like any other.
      if (value !== undefined) {
        file.run('INSERT OR REPLACE INTO person_choices (person_id, name, value) VALUES (?, ?, ?)', [
          personId,
          name,
          value,
        ]);
      }
    }
  },
});
