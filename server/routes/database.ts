import { LOCAL_SCHEMA_VERSION, schemaVersion } from '../../packages/database/migrations.ts';
import { defineRoutes, get } from '../http/route.ts';

/** How the books of this business are stored, for whoever looks after the server. */
export default defineRoutes(
  get('/db/info', ({ book, tenant }) => ({
    engine: `SQLite ${book.get('SELECT sqlite_version() AS version')?.version}`,
    database: `${tenant.id}.sqlite`,
    mode: String(book.get('PRAGMA journal_mode')?.journal_mode).toUpperCase(),
    schema_version: schemaVersion(book),
    expected_schema_version: LOCAL_SCHEMA_VERSION,
  })),
);
