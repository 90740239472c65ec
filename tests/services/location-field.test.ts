/*
 * Checks the field that asks for a stock location: its markup, the place chosen at first, and the
 * refusal of a list that can't be relied on. `locationFieldRows` draws from rows that are given,
 * `locationField` fetches them first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { locationField, locationFieldRows } from '../../public/services/location-field.ts';

const store = { id: 'a1', name: 'Main <store>', is_default: true };
const depot = { id: 'b2', name: 'Depot', is_default: false };
const unavailable = /^The places of your stock aren’t on this device\./;

afterEach(() => void vi.unstubAllGlobals());

test('one place leaves nothing to choose', () => {
  // Empty markup, so a caller has to manage without a field of that id.
  expect(locationFieldRows('where', 'Receive into', [store])).toBe('');
});

test('the main place is chosen until another one is', () => {
  // The main place is chosen though it comes second, and its name is escaped.
  expect(locationFieldRows('where', 'Receive into', [depot, store])).toBe(
    '<label class="f">Receive into<select id="where"><option value="b2" data-no-i18n>Depot</option>' +
      '<option value="a1" data-no-i18n selected>Main &lt;store&gt; (main)</option></select></label>',
  );
  expect(locationFieldRows('where', '', [depot, store], { selected: 'b2' })).toContain(
    'value="b2" data-no-i18n selected',
  );
});

// One row with a blank name or id spoils the whole list. The last case has a single place, yet a
// selection that isn't in it is still refused.
test.for([
  [undefined, unavailable],
  [[], unavailable],
  [[store, { id: 'b2', name: ' ' }], unavailable],
  [[store, { id: '', name: 'Depot' }], unavailable],
  [[store], /^The selected stock location is no longer available\./],
] as const)('no place is guessed from %j', ([rows, refusal]) => {
  expect(() => locationFieldRows('where', 'Location', rows, { selected: 'gone' })).toThrow(refusal);
});

test('the places come from the server', async () => {
  // There is no `ZarlenHttpClient` yet at this point.
  await expect(locationField('where', 'Location')).rejects.toThrow(unavailable);
  const get = vi.fn().mockResolvedValue([store, depot]);
  vi.stubGlobal('ZarlenHttpClient', { get });
  expect(await locationField('where', 'Location')).toContain('<select id="where">');
  // An object around the rows is no list, and isn't unwrapped.
  get.mockResolvedValue({ rows: [] });
  await expect(locationField('where', 'Location')).rejects.toMatchObject({
    message: 'GET /locations returned an invalid response',
    code: 'INVALID_RESPONSE',
  });
});
