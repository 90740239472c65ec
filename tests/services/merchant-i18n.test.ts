// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { fmt } from '../../public/core/fmt.ts';
import { onLanguageChange } from '../../public/services/i18n/merchant-i18n-redraw.ts';
import { createMerchantI18n, type MerchantI18n } from '../../public/services/merchant-i18n.ts';
import { listen } from '../../public/shared/events.ts';
import { builtInTexts } from '../../tools/texts/packs.ts';
import { readTable } from '../../tools/texts/table.ts';
import { type FakePlatform, fakePlatform } from '../fakes/platform.ts';

/**
 * The Urdu below puts the amount before the number, so values have to be placed by name and not by
 * order.
 */
const PAYMENT = 'Payment recorded: {number} · {amount}';
/**
 * The last translation has lost its `{customer}`. It is there to fail.
 */
const urdu = {
  Home: 'ہوم',
  'Money in': 'پیسے آئے',
  'Find customer': 'گاہک تلاش کریں',
  [PAYMENT]: '{amount} کی ادائیگی: {number}',
  'Sold to {customer}': 'فروخت',
};

const builtIn = builtInTexts(readTable());

let platform: FakePlatform;
let i18n: MerchantI18n;
/** The language packs that the page has asked for. */
let packs: HTMLScriptElement[];

/** What the page shows after its changes were noticed. */
async function shown(): Promise<string> {
  // Changes of the page are noticed later, not at once; without this the old text would be read.
  await platform.settle();
  return document.body.innerHTML;
}

beforeEach(() => {
  platform = fakePlatform();
  vi.stubGlobal('BUILT_IN_TEXTS', JSON.stringify(builtIn));
  vi.stubGlobal('__zarlenUiUrl', (path: string) => `${path}?v=r1`);
  packs = [];
  // Scripts are caught instead of being added, so no pack is really loaded. A test sends the
  // `load` or `error` event itself.
  vi.spyOn(document.head, 'append').mockImplementation((...added) => {
    packs.push(...added.filter((node) => node instanceof HTMLScriptElement));
  });
  // A new one for each test: the page of the last test goes on watching its own.
  document.body.replaceWith(document.createElement('body'));
  i18n = createMerchantI18n(platform);
});

test('who comes from an Urdu page of the website reads on in Urdu, until they choose', () => {
  // The language in the address is also kept: the second instance finds it after the address has
  // been cleared.
  history.replaceState(null, '', '?auth=signup&language=ur');
  expect(createMerchantI18n(platform).language()).toBe('ur');
  history.replaceState(null, '', '?');
  expect(createMerchantI18n(platform).language()).toBe('ur');
  // A choice outranks the address from here on.
  i18n.setLanguage('en');
  history.replaceState(null, '', '?language=ur');
  expect(createMerchantI18n(platform).language()).toBe('en');
  // The address outlives the test, so it is put back for the next ones.
  history.replaceState(null, '', '?');
});

// A null stands for markup that must stay as it is. 'Home' is translated on a control but not in a
// paragraph, where it may be somebody's name.
test.each([
  ['a phrase, between the blanks at its edges', '<p>  Money&nbsp;in </p>', '<p>  پیسے آئے </p>'],
  ['a word on a control', '<button><span>Home</span></button>', '<button><span>ہوم</span></button>'],
  ['a word that may be a name', '<p>Home</p>', null],
  ['business data', '<p data-no-i18n="">Money in</p><bdi>Money in</bdi>', null],
  ['a figure', '<b class="num">Money in</b>', null],
  ['a part of a longer text', '<p>Money in the bank</p>', null],
  ['a choice', '<select><option>Money in</option></select>', null],
  ['the side menu', '<div id="side"><a title="Money in">Home</a></div>', null],
  [
    'names and hints, also of fields',
    '<select aria-label="Home"></select><i class="num"><input placeholder="Find customer"></i>',
    '<select aria-label="ہوم"></select><i class="num"><input placeholder="گاہک تلاش کریں"></i>',
  ],
  ['the title of a control', '<a title="Home"></a><p title="Home"></p>', '<a title="ہوم"></a><p title="Home"></p>'],
])('%s: shown in Urdu as it should be, and in English again', async (_what, english, expected) => {
  document.body.innerHTML = english;
  i18n.addTerms('ur', urdu);
  i18n.setLanguage('ur');
  // The whole markup is compared, so a blank that was lost or an attribute that was left behind
  // would show.
  expect(await shown()).toBe(expected ?? english);
  i18n.setLanguage('en');
  expect(await shown()).toBe(english);
  // The same when it comes while Urdu is spoken.
  i18n.setLanguage('ur');
  // The first round translated what was already there; this one replaces the markup while Urdu is
  // on.
  document.body.innerHTML = english;
  expect(await shown()).toBe(expected ?? english);
});

test('a button says what it does, and a state how something stands, with one English word for both', async () => {
  document.body.innerHTML = `<button>Open</button><button><span data-i18n="Open">Open</span></button>
    <a title="Open"></a><span class="badge">Open</span><button><span class="badge">Open</span></button>
    <button role="tab">Open</button>`;
  const english = document.body.innerHTML;
  i18n.addTerms('ur', { Open: 'کھلی', 'Open [button]': 'کھولیں' });
  i18n.setLanguage('ur');
  // In the order of the markup: two buttons and the title of a link take the word for doing. The
  // badge, the badge inside a button and the tab take the word for a state.
  expect((await shown()).match(/کھ[^<"]+/g)).toEqual(['کھولیں', 'کھولیں', 'کھولیں', 'کھلی', 'کھلی', 'کھلی']);
  i18n.setLanguage('en');
  expect(await shown()).toBe(english);
});

test('a word says what it means where it stands: in a badge by itself, elsewhere by the source', async () => {
  // `meaning` isn't filled into the text; it selects the term 'Balance [in an account]'.
  const inAccount = `data-i18n-template="Balance" data-i18n-values='{"meaning":"in an account"}'`;
  document.body.innerHTML = `<h2>Credit</h2><span class="badge">Credit</span><b data-i18n="Balance"></b><b ${inAccount}></b>`;
  const words = () => [...document.body.children].map((element) => element.textContent);
  await platform.settle();
  // In English both are plainly 'Balance': the words in brackets never reach the page.
  expect(words()).toEqual(['Credit', 'Credit', 'Balance', 'Balance']);
  i18n.addTerms('ar', {
    Credit: 'دائن',
    'Credit [badge]': 'آجل',
    Balance: 'المستحق',
    'Balance [in an account]': 'الرصيد',
  });
  i18n.setLanguage('ar');
  await platform.settle();
  expect(words()).toEqual(['دائن', 'آجل', 'المستحق', 'الرصيد']);
});

test('what a screen writes anew is the new English', async () => {
  i18n.addTerms('ur', urdu);
  i18n.setLanguage('ur');
  document.body.innerHTML = '<h2>Home</h2>';
  // The same text node is written to each time, so what was remembered of its earlier English has
  // to give way.
  const text = document.querySelector('h2')?.firstChild as Text;
  await shown();
  // Writing the Urdu that is already shown isn't new English: the source stays 'Home'. A name
  // without a translation replaces the old source too, or switching to English would bring back
  // 'Money in'.
  for (const [written, translated, english] of [
    ['Home', 'ہوم', 'Home'],
    ['ہوم', 'ہوم', 'Home'],
    ['Money in', 'پیسے آئے', 'Money in'],
    ['Rashid Traders', 'Rashid Traders', 'Rashid Traders'],
  ] as const) {
    text.data = written;
    expect(await shown()).toBe(`<h2>${translated}</h2>`);
    i18n.setLanguage('en');
    expect(await shown()).toBe(`<h2>${english}</h2>`);
    i18n.setLanguage('ur');
  }
});

test('a part that was off the page during the switch is in English when it comes back', async () => {
  document.body.innerHTML = '<h2>Home</h2>';
  i18n.addTerms('ur', urdu);
  i18n.setLanguage('ur');
  const heading = document.querySelector('h2') as HTMLElement;
  // Off the page the heading keeps its Urdu while the language changes; it is put right when it is
  // added again.
  heading.remove();
  i18n.setLanguage('en');
  document.body.append(heading);
  expect(await shown()).toBe('<h2>Home</h2>');
});

test('marked texts follow their marks, and one that fails stops nothing', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const changed = vi.fn();
  listen(platform.page, 'zarlen:language-change', changed);
  document.body.innerHTML =
    `<i data-i18n-template="Sold to {customer}" data-i18n-values='{"customer":"Ali"}'>Sold to Ali</i>` +
    `<b data-i18n-template="${PAYMENT}" data-i18n-values='{"number":"R-7","amount":"PKR 5"}'></b>` +
    '<h2 data-i18n="Home"></h2><u data-i18n-date="2026-03-02"></u><input data-i18n-title="Home" title="x">';
  const texts = () => [...document.body.children].map((element) => element.textContent);
  await shown();
  // Marked elements that were empty are filled in English as well, so a screen may leave their
  // text out.
  expect(texts()).toEqual(['Sold to Ali', 'Payment recorded: R-7 · PKR 5', 'Home', fmt.date('2026-03-02'), '']);

  i18n.addTerms('ur', urdu);
  i18n.setLanguage('ur');
  // Read without waiting: `setLanguage` translates the page before it returns. The failing message
  // keeps its English, and the blank in 'PKR 5' becomes one that doesn't break.
  expect(texts()).toEqual(['Sold to Ali', 'PKR\u00a05 کی ادائیگی: R-7', 'ہوم', '\u200f2 مارچ، 2026', '']);
  expect(document.querySelector('input')?.title).toBe('ہوم');
  // One failure is one entry in the log, and the event is still sent.
  expect(log).toHaveBeenCalledOnce();
  expect(changed).toHaveBeenCalledOnce();
  expect(platform.storage.local.read('dodevav.language')).toBe('ur');
  // Called directly, the same failure is thrown instead of logged.
  expect(() => i18n.applyTo(document.body)).toThrow('Translated message placeholders differ');

  // New values alone are enough to draw the message again.
  document.querySelector('b')?.setAttribute('data-i18n-values', '{"number":"R-8","amount":"PKR 9"}');
  await shown();
  expect(texts()[1]).toBe('PKR\u00a09 کی ادائیگی: R-8');
  // Kept in one piece: its halves would change places among Urdu letters.
  document.querySelector('b')?.setAttribute('data-i18n-values', '{"number":"2026-0042","amount":"1,500"}');
  await shown();
  // The number stands between two marks that isolate it from left to right.
  expect(texts()[1]).toBe('1,500 کی ادائیگی: \u20662026-0042\u2069');
  // This value has hyphens too, but it is a real day, so it is written as a date.
  document.querySelector('b')?.setAttribute('data-i18n-values', '{"number":"2026-03-02","amount":"1,500"}');
  await shown();
  expect(texts()[1]).toBe('1,500 کی ادائیگی: \u200f2 مارچ، 2026');
});

test('nobody who observes the page can end its translation', async () => {
  i18n.addTerms('ur', urdu);
  i18n.setLanguage('ur');
  // Stops the observation at once. The last step shows that the page is translated nevertheless.
  i18n.observe(document.body)();
  const own = document.createElement('p');
  own.textContent = 'Money in';
  const stop = i18n.observe(own);
  // Observing the same element twice gives the same stop function, not a second observation.
  expect(i18n.observe(own)).toBe(stop);
  expect(own.textContent).toBe('پیسے آئے');
  stop();
  own.textContent = 'Money in';
  await shown();
  // After the stop, and outside the page, nothing translates the element any more.
  expect(own.textContent).toBe('Money in');
  document.body.append(own);
  expect(await shown()).toBe('<p>پیسے آئے</p>');
});

test('the chosen language is kept, and no other text is taken for one', async () => {
  expect(i18n.languages.map(({ code }) => code)).toEqual(['en', 'ur', 'sd', 'pa', 'ps', 'ar']);
  // Codes are compared exactly; capitals aren't accepted.
  expect(() => i18n.setLanguage('UR')).toThrow('Unsupported language');
  expect(document.documentElement).toMatchObject({ lang: 'en', dir: 'ltr' });
  i18n.setLanguage('ps');
  expect(createMerchantI18n(platform).language()).toBe('ps');
  expect(document.documentElement).toMatchObject({ lang: 'ps', dir: 'rtl' });
  // A stored code that isn't in the list falls back to English.
  platform.storage.local.write('dodevav.language', 'fr');
  expect(createMerchantI18n(platform).language()).toBe('en');
  platform.storage.local.refuses = 'everything';
  expect(createMerchantI18n(platform).language()).toBe('en');
  // Storage refuses everything here, but the choice still holds for this instance.
  i18n.setLanguage('ar');
  expect(i18n.language()).toBe('ar');
});

test('a pack is fetched once, from the release of the page, and again only after a failure', async () => {
  // English needs no pack, so the answer is true without a script. An unknown language gives false
  // and no script either.
  expect(await Promise.all([i18n.loadPack('en'), i18n.loadPack('fr')])).toEqual([true, false]);

  // Two calls at the same time share one script and one result.
  const both = Promise.all([i18n.loadPack('ar'), i18n.loadPack('ar')]);
  expect(packs.map((pack) => pack.getAttribute('src'))).toEqual(['/services/i18n/ar.js?v=r1']);
  packs[0]?.dispatchEvent(new Event('error'));
  expect(await both).toEqual([false, false]);

  const slow = i18n.loadPack('ar');
  // No event ever comes; after 15 seconds the wait ends with false, and the next call may try
  // again.
  await platform.advance(15_000);
  expect(await slow).toBe(false);
  expect(i18n.isPackLoaded('ar')).toBe(false);

  const third = i18n.loadPack('ar');
  // Terms alone don't make a pack loaded; that takes the `load` event of its script.
  i18n.addTerms('ar', { Home: 'الرئيسية' });
  expect(i18n.isPackLoaded('ar')).toBe(false);
  packs[2]?.dispatchEvent(new Event('load'));
  expect(await third).toBe(true);
  expect(await i18n.loadPack('ar')).toBe(true);
  // Failed, timed out, loaded: three scripts. The fourth call was answered without one.
  expect(packs).toHaveLength(3);
  expect(i18n.termsFor('ar')).toEqual(new Map([['Home', 'الرئيسية']]));
});

test('built-in words are there at once, and stand until the pack has better ones', async () => {
  document.body.innerHTML = '<button>Home</button><button>Receive</button>';
  i18n.setLanguage('ur');
  expect(document.body.innerHTML).toBe('<button>ہوم</button><button>وصول کریں</button>');

  // 'Home' is found despite the blanks around its key, and replaces the built-in word. An empty
  // translation is passed over, so the built-in 'Receive' stands.
  i18n.addTerms('ur', { '  Home ': 'گھر', Receive: '', ' and ': ' اور ' });
  expect(await shown()).toBe('<button>گھر</button><button>وصول کریں</button>');
  // 'and' without blanks finds the term ' and ', and the translation keeps its own blanks. A text
  // without a term comes back unchanged.
  expect([' with ', ' and ', 'and', 'Rashid'].map(i18n.translate)).toEqual([' برائے ', ' اور ', ' اور ', 'Rashid']);
});

test('a screen that composes its texts draws them again when the language and when its words are there', async () => {
  vi.stubGlobal('ZarlenI18n', i18n);
  const drawn: string[] = [];
  const stop = onLanguageChange(platform.page, () => drawn.push(i18n.translate('Home')));
  i18n.setLanguage('ar');
  await platform.settle();
  // Drawn at the switch, before the Arabic pack is there, so the word is still English.
  expect(drawn).toEqual(['Home']);
  i18n.addTerms('ar', { Home: 'الرئيسية' });
  packs[0]?.dispatchEvent(new Event('load'));
  await platform.settle();
  expect(drawn).toEqual(['Home', 'الرئيسية']);
  // Two switches without a pause between them are drawn one by one, each with the words of its own
  // language.
  i18n.setLanguage('en');
  i18n.setLanguage('ar');
  await platform.settle();
  expect(drawn.slice(2)).toEqual(['Home', 'الرئيسية']);
  stop();
  // After `stop` a switch draws nothing more: the count stays at four.
  i18n.setLanguage('en');
  await platform.settle();
  expect(drawn).toHaveLength(4);
  vi.unstubAllGlobals();
});

test('a message takes every value, or none at all', () => {
  i18n.addTerms('ur', { 'Pay {amount}': 'ادا کریں', 'Sold {count} on {Day}': '{Day}: {count}' });
  i18n.setLanguage('ur');
  // `{Day}` with its capital is plain text, so it needs no value and stays in the message.
  expect(i18n.formatMessage('Sold {count} on {Day}', { count: -7 })).toBe('{Day}: -7');
  // An inserted value isn't searched for placeholders again.
  expect(i18n.formatMessage('From {from}', { from: '{to}' })).toBe('From {to}');
  expect(() => i18n.formatMessage('Pay {amount}', { amount: '5' })).toThrow('Translated message placeholders differ');
  // Numbers must be whole and exact: 2.5 isn't whole, and 2 ** 53 is just outside the safe range.
  for (const value of [2.5, 2 ** 53, true, null, undefined]) {
    const values = { from: value } as unknown as Record<string, string>;
    expect(() => i18n.formatMessage('From {from}', values), String(value)).toThrow('Message value is unavailable');
  }
  // Every object inherits a `constructor`; only values that were really given count.
  expect(() => i18n.formatMessage('From {constructor}', {})).toThrow('Message value is unavailable');
});

test('days are written as each language writes them, with the digits of the till', () => {
  const days = i18n.languages.map(({ code }) => {
    i18n.setLanguage(code);
    // What isn't a real day in the form YYYY-MM-DD comes back untouched, even null or a number.
    for (const other of ['2026-02-30', '2026-13-01', '2026-3-2', '2026-03-02T10:00', null, 5]) {
      expect(i18n.formatDate(other)).toBe(other);
    }
    return i18n.formatDate('2026-03-02');
  });
  // Guards against one format being used for all languages.
  expect(new Set(days).size).toBeGreaterThan(2);
  // Day and year may come in either order, but both must be in the digits 0 to 9.
  for (const day of days) expect(day).toMatch(/(^|\D)0?2\D.*2026|2026\D.*\D0?2(\D|$)/);
});

test('every built-in word is there in all four languages', () => {
  // An empty table would pass the next check, so its size is checked first.
  expect(builtIn.rows.length).toBeGreaterThan(400);
  // Five cells make a row: the English text and four translations. One cell too few, or an empty
  // one, is listed in the failure.
  expect(builtIn.rows.filter((row) => row.length !== 5 || row.includes(''))).toEqual([]);
});
