import { join } from 'node:path';
import { openSqlite } from '../../../server/sqlite.ts';
import type { TestServer } from '../harness.ts';

/** Gives everybody on this server another role, as if they had been taken on with it. */
export function actAs({ dataDir }: TestServer, role: string): void {
  const people = openSqlite(join(dataDir, 'people.sqlite'));
  people.run('UPDATE memberships SET role = ?', [role]);
  people.close();
}
