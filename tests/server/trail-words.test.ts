/*
 * Fills a shop, reads back its audit log and one product's stock history, and checks that the
 * words in them have an entry in the Urdu texts and that no logged value starts like an id.
 */
import { expect } from 'vitest';
import { fieldLabel, inWords, WORDED } from '../../public/services/record-history.ts';
import { entriesOf } from '../../tools/texts/packs.ts';
import { readTable } from '../../tools/texts/table.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, test } from './harness.ts';

const urdu = new Set(Object.keys(entriesOf('ur', readTable())));

/** These words come from what the server stores, so no screen names them. */
test('whatever the audit log and the stock history say has its Urdu, and names in place of ids', async ({ server }) => {
  const owner = await server.signUp();
  const shop = await openFullShop(owner);
  const logs: Answer[] = [];
  // Goes on while every page so far was full. With 450 entries the pages bring 200, 200 and 50,
  // and offset 600 no longer equals 450. With exactly 200, one empty page is read before it stops.
  for (let offset = 0; offset === logs.length; offset += 200) {
    logs.push(...(await owner.get(`/audit-logs?limit=200&offset=${offset}`)).logs);
  }
  const told = logs.flatMap(({ before, after }) => [before, after].flatMap((state) => Object.entries(state ?? {})));
  const { entity_types } = await owner.get('/audit-logs/facets');
  const moves: Answer[] = await owner.get(`/products/${shop['/products']}/history`);
  const words = [
    ...entity_types.map(inWords),
    ...told.map(([name]) => fieldLabel(name)),
    ...told.flatMap(([name, value]) => (WORDED.includes(name) && value ? [inWords(String(value))] : [])),
    ...moves.flatMap(({ type, source_type }) => [type, source_type].map((word) => word.replaceAll('_', ' '))),
  ];
  expect([...new Set(words)].filter((word) => !urdu.has(word))).toEqual([]);
  const nameless = told.filter(([, value]) => /^[\da-f]{8}-[\da-f]{4}-/.test(String(value)));
  expect(nameless).toEqual([]);
});
