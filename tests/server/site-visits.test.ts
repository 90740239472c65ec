import fastify from 'fastify';
import { expect, test } from 'vitest';
import { registerVisits } from '../../server/http/site-visits.ts';
import { openSql } from '../database/book.ts';

test('a visit is counted by day, page and the site before it, and tells nothing else', async () => {
  const file = openSql();
  let now = Date.parse('2026-12-30T23:59:00Z');
  const app = fastify();
  registerVisits(app, { file, hasPage: (path) => path === '/ur.html', now: () => now });
  const visit = async (payload: string) => {
    const headers = { 'content-type': 'text/plain;charset=UTF-8', cookie: 'session=secret' };
    return (await app.inject({ method: 'POST', url: '/site-visit', headers, payload })).statusCode;
  };
  const from = (r: string) => JSON.stringify({ p: '/ur.html', r });

  expect(await visit(from('https://search.example/?q=name+of+a+person'))).toBe(204);
  expect(await visit(from('https://search.example/'))).toBe(204);
  expect(await visit(from(''))).toBe(204);
  for (const wrong of ['', 'null', '{"p":"/nowhere"}', '{"p":{"toString":1}}']) expect(await visit(wrong)).toBe(400);
  expect(await visit(from('x'.repeat(2048)))).toBe(413);
  now += 60_000;
  const answers = await Promise.all(Array.from({ length: 601 }, (_, at) => visit(from(`https://${at}.example`))));
  expect(answers.filter((status) => status === 429)).toHaveLength(1);

  expect(file.all("SELECT * FROM site_visits WHERE day = '2026-12-30'")).toEqual([
    { day: '2026-12-30', page: '/ur.html', came_from: '', count: 1 },
    { day: '2026-12-30', page: '/ur.html', came_from: 'search.example', count: 2 },
  ]);
  await app.close();
});
