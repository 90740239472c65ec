/*
 * Checks the header search in three layers: how text is folded so that different keyboards and
 * spellings meet, how an answer of the server is validated, and how records cached on the device
 * are searched instead. The cached search also depends on rights, taken from the role or, where
 * present, from the global of confirmed access. Those globals are removed after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cachedSearchResults, readSearchResults } from '../../public/services/search/header-search-records.ts';
import { knownName, normalizeSearch, searchedText, textFinder } from '../../public/shared/search-text.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Pads a small number to the full form of a UUID, as ids of any other form are refused.
 */
const idOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const row = (number: number, more: object = {}) => ({
  id: idOf(number),
  kind: 'sales',
  label: `INV-${number}`,
  ...more,
});

test('what is typed on one keyboard finds what was typed on another', () => {
  // Vowel marks go, Arabic yeh and kaf become the Urdu letters, and both kinds of eastern digits
  // and full-width letters become plain ones.
  expect(normalizeSearch(' عَلِيّ كتاب ٠٣۰۳ ＡＢ ')).toBe('علی کتاب 0303 ab');
  expect(normalizeSearch(null)).toBe('');
});

test.for([
  ['nestle', 'Nestlé Milk'],
  ['Crème', 'CREME 200ml'],
  ['اٹا 5 كيلو', 'آٹا ۵ کیلو'],
  ['رُوح', 'روح افزا'],
  ['روح', 'رُوح افزا'],
  ['طاهر بهائي', 'طاہر بھائی'],
  ['میٹھا', 'م\u200cیـٹھا'],
  ['johnson’s ½', "Johnson's ½\u00a0l"],
  ['зелёный', 'Зелёный чай'],
  ['[5-1]', 'Pack [5-1]'],
] as const)('"%s" finds %s', ([typed, name]) => {
  expect(textFinder(typed)(name)).toBe(true);
  // Every typed word has to occur, so one that the name lacks spoils the match.
  expect(textFinder(`${typed} x`)(name)).toBe(false);
  expect(searchedText(name)).toContain(searchedText(typed));
});

test.for([
  ['½ kg', '12 kg'],
  ['A-1', 'A1'],
  ['5%', '5'],
  ['دال', 'ڈال'],
  ['\u0651', '\u064e'],
] as const)('"%s" and "%s" are two things', ([one, other]) => {
  // Names need a stricter comparison than searching. Unicode can unfold ½ into 1⁄2, and dropping
  // the slash would then turn half a kilo into 12.
  expect(knownName(one)).not.toBe(knownName(other));
});

test('a mark without a letter is no name: the only item of a shop would be sold by it', () => {
  // If the mark were folded to an empty text, it would be found in every name.
  expect(textFinder('\u0651')('Sugar')).toBe(false);
  expect('sugar').not.toContain(searchedText('\u0651'));
});

test.for([
  ['no list', { id: idOf(1) }, /incomplete or oversized/],
  ['too many rows', Array.from({ length: 71 }, (_, at) => row(at)), /incomplete or oversized/],
  ['six of a kind', [1, 2, 3, 4, 5, 6].map((at) => row(at)), /too many records of one type/],
  ['a record twice', [row(1), row(1)], /duplicate/],
  ['an unknown kind', [row(1, { kind: 'toString' })], /invalid record/],
  ['a foreign id', [row(1, { id: '17' })], /invalid record/],
  ['a blank label', [row(1, { label: ' ' })], /invalid record/],
  ['a number beside the name', [row(1, { secondary: 300 })], /invalid record/],
] as const)('an answer with %s is refused whole', ([, data, message]) => {
  // One bad record refuses the entire answer. The kind toString is a trap for a plain object
  // lookup, which would find the inherited method.
  expect(() => readSearchResults(data)).toThrow(message);
});

/**
 * Old Ali is archived, one customer has no id and another has a number for a name, so none of them
 * may appear. Bilal is found by his notes.
 */
const books = [
  [
    'customers',
    [
      { uid: idOf(1), n: 'Ali Traders', p: '0300-1234567' },
      { uid: idOf(2), n: 'Old Ali', arch: 1 },
      { n: 'Ali without an id' },
      { uid: idOf(3), n: 17 },
      { uid: idOf(4), n: 'Bilal', p: '۰۳۲۱ ۷۶۵', notes: 'brother of Ali' },
    ],
  ],
  ['invoices', Array.from({ length: 9 }, (_, at) => ({ uid: idOf(20 + at), no: `INV-${at}`, ref: 'Ali' }))],
  ['bills', [{ uid: idOf(40), no: 'BILL-1', ref: 'Ali' }]],
] as const;

test.for([
  ['ali', 'owner', ['Ali Traders', 'Bilal', 'INV-0', 'INV-1', 'INV-2', 'INV-3', 'INV-4', 'BILL-1']],
  ['ali', 'accountant', ['Ali Traders', 'Bilal', 'INV-0', 'INV-1', 'INV-2', 'INV-3', 'INV-4']],
  ['ali', 'cashier', []],
  ['0300 1234', 'owner', ['Ali Traders']],
  ['+92 300 1234567', 'owner', ['Ali Traders']],
  ['0321765', 'owner', ['Bilal']],
  ['a', 'owner', []],
] as const)('on this device "%s" finds for the %s %j', ([query, role, expected]) => {
  // Nine invoices match but five are shown for a kind. Phone numbers meet across dashes, spaces,
  // eastern digits and the prefix +92, and a single letter finds nothing.
  expect(cachedSearchResults(query, books, role).map(({ label }) => label)).toEqual(expected);
});

test('without the connection the rights that were confirmed last still hold', () => {
  // The confirmed rights go before the role: even an owner loses the invoices when /sales is
  // refused.
  vi.stubGlobal('ZarlenBusinessAccess', { snapshot: () => ({}), may: (_: string, path: string) => path !== '/sales' });
  expect(cachedSearchResults('ali', books, 'owner').map(({ label }) => label)).toEqual([
    'Ali Traders',
    'Bilal',
    'BILL-1',
  ]);
  // Signed in but without confirmed rights, the search throws instead of falling back to the role.
  vi.stubGlobal('ZarlenBusinessAccess', { snapshot: () => null });
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({}) });
  expect(() => cachedSearchResults('ali', books, 'owner')).toThrow(/Reconnect to refresh/);
});
