import type { FastifyInstance } from 'fastify';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { migrate } from '../store/migrations.ts';

const LONGEST_BODY = 2 * 1024;
/** Anybody may call, so neither a flood of calls nor invented places may fill the disk. */
const MOST_PER_MINUTE = 600;
const MOST_ROWS_PER_DAY = 1_000;

interface Visits {
  /** Where the counts are kept. */
  readonly file: SqliteLike;
  readonly hasPage: (path: string) => boolean;
  readonly now: () => number;
}

/**
 * Counts how often the public pages are opened: by day, page and the site that led there, and nothing about the visitor.
 * Nobody waits for the answer.
 */
export function registerVisits(app: FastifyInstance, { file, hasPage, now }: Visits): void {
  migrate(file, [
    {
      id: '2026-12-30 site visits',
      sql: `CREATE TABLE site_visits (
        day TEXT NOT NULL, page TEXT NOT NULL, came_from TEXT NOT NULL, count INTEGER NOT NULL,
        PRIMARY KEY (day, page, came_from)
      ) WITHOUT ROWID`,
    },
  ]);
  let minute = 0;
  let counted = 0;

  app.post<{ Body: unknown }>('/site-visit', { bodyLimit: LONGEST_BODY }, async ({ body }, answer) => {
    const { page, from } = readVisit(body);
    if (!hasPage(page)) return answer.code(400).send();
    const moment = now();
    if (Math.floor(moment / 60_000) !== minute) [minute, counted] = [Math.floor(moment / 60_000), 0];
    counted += 1;
    if (counted > MOST_PER_MINUTE) return answer.code(429).send();
    const day = new Date(moment).toISOString().slice(0, 10);
    const rows = file.get('SELECT COUNT(*) AS rows FROM site_visits WHERE day = ?', [day])?.rows;
    file.run('INSERT INTO site_visits VALUES (?, ?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1', [
      ...[day, page, Number(rows) < MOST_ROWS_PER_DAY ? from : ''],
    ]);
    return answer.code(204).send();
  });
}

/** What can't be read names no page. Of the address that led there only the host is kept: the rest may tell who came. */
function readVisit(body: unknown): { page: string; from: string } {
  try {
    const { p, r } = JSON.parse(String(body));
    return { page: String(p), from: URL.canParse(r) ? new URL(r).hostname : '' };
  } catch {
    return { page: '', from: '' };
  }
}
