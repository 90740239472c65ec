/*
 * Pins what the validators do with malformed and partial answers: some refuse with an error that
 * carries the endpoint and a code, some fill in defaults, and some give an empty result and only
 * write to the console. The console is mocked before each test to push its lines into one shared
 * list, which the tests then read. The table of answers that can be read calls its validators
 * while the table is built, before any hook has run, so a throw there fails the whole file instead
 * of one case.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import validators from '../../public/services/response-validators.ts';

const logged: string[] = [];

beforeEach(() => {
  // The mocks push into this same array, so it is emptied in place. A line left over from an
  // earlier case would otherwise be the logged[0] that the next case checks.
  logged.length = 0;
  for (const level of ['error', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation((line: string) => void logged.push(line));
  }
});

const dashboard = {
  today: {},
  counts: {},
  gl: null,
  bank_summary: {},
  cpo_summary: {},
  lowItems: [],
  recentSales: [],
  activity: [],
  trend: [],
};
/**
 * Here the key gl is absent, while dashboard has it as null. The absent key is refused, and null
 * is read as four zeros.
 */
const { gl: _gl, ...withoutGl } = dashboard;
const totals = { skus: 1, units: 2, cost_value: 3, retail_value: 4 };

// Each check is wrapped in a function so that it throws inside expect. The toString row holds
// because {} merely inherits that name, which doesn't count as having the field.
test.each([
  ['a list where a record is due', () => validators.requiredObject([], 'X'), 'X', 'an object'],
  ['missing fields, all at once', () => validators.requiredObject({}, 'X', ['a', 'b']), 'X', 'fields: a, b'],
  ['an inherited field', () => validators.object({}, 'X', { toString: 1 }), 'X', 'fields: toString'],
  ['an answer without a name', () => validators.array({}), 'endpoint', 'an array'],
  ['a list without pages', () => validators.paginated([], 'X'), 'X', '{ rows, total, page, pageSize }'],
  ['lines that are no list', () => validators.itemWithChildren({}, 'X', 'lines'), 'X', 'lines as an array'],
  ['a part of the dashboard', () => validators.dashboard(withoutGl, 'X'), 'X', 'fields: gl'],
  ['a list of the dashboard', () => validators.dashboard({ ...dashboard, trend: {} }, 'X'), 'X.trend', 'an array'],
  ['stock totals', () => validators.inventoryReport({ totals: {}, byCategory: [] }, 'X'), 'X.totals', 'fields: skus'],
  ['a list or nothing', () => validators.objectOrNull([], 'X'), 'X', 'an object or nothing'],
])('%s is refused by name', (_, check, endpoint, expected) => {
  const message = `${endpoint} returned an invalid response`;
  expect(check).toThrow(expect.objectContaining({ message, endpoint, code: 'INVALID_RESPONSE' }));
  expect(logged[0]).toContain(`[response-validator] ${endpoint}: expected ${expected}`);
});

// Conversion isn't the same everywhere: the total '12' becomes the number 12, but an ok of 'true'
// is not true and reads as false.
test.each([
  ['a page', validators.paginated({ rows: [1], total: '12' }), { rows: [1], total: 12, page: 1, pageSize: 25 }],
  ['nothing', validators.objectOrNull(undefined), null],
  [
    'a dashboard part without a value',
    validators.dashboard(dashboard).gl,
    { cashInHand: 0, bank: 0, receivable: 0, payable: 0 },
  ],
  ['stock', validators.inventoryReport({ totals, byCategory: [], extra: 1 }), { totals, byCategory: [] }],
  ['a search', validators.search([]), { products: [], customers: [], suppliers: [], invoices: [] }],
  ['health', validators.health({ ok: 'true' }), { ok: false, reason: 'Unknown', missing: [] }],
])('%s is read', (_, answer, expected) => expect(answer).toEqual(expected));

test('where an empty result does no harm, a malformed answer is only noted', () => {
  expect(validators.search(null, 'X').products).toEqual([]);
  expect(validators.health('down', 'X')).toMatchObject({ ok: false, reason: 'Invalid health response' });
  expect(validators.backup([], 'X')).toEqual({ meta: { app: 'RiridaRez', version: 4 } });
  // As with typeof, null and a list both count as 'object', so the first and last lines say they
  // got one.
  expect(logged).toEqual([
    '[response-validator] X: expected search object, got object',
    '[response-validator] X: expected health object, got string',
    '[response-validator] X: expected backup object, got object',
  ]);
});
