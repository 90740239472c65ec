/*
 * Tests how text that mixes Urdu and Latin is split into runs, put in order and drawn into a PDF.
 * The draw helper uses the real font and watches drawText, which sees the Latin runs but not the
 * Urdu ones, so the expected texts leave Urdu words out.
 */
import { PDFDocument } from 'pdf-lib';
import { expect, test, vi } from 'vitest';
import { pdfTextFonts } from '../../../public/services/papers/pdf-text.ts';
import { paragraphRtl, visualRuns } from '../../../public/services/papers/pdf-text-runs.ts';
import { unicodeFont, watchText } from './pdf-fixture.ts';

// Runs that are read from the right stand in angle brackets.
test.each([
  ['nothing', '', []],
  ['a number after a word', 'چاول 12', ['12', '<چاول >']],
  ['a number before a word', '123 چاول', ['< چاول>', '123']],
  ['a Latin line', 'Customer: چاول', ['Customer: ', '<چاول>']],
  ['a Latin word with its number', 'چاول ABC 123', ['ABC 123', '<چاول >']],
  ['Urdu digits before a Latin word', '۱۲۳ kg', ['۱۲۳ kg']],
  ['decimals', 'چاول 2.5 کلو', ['< کلو>', '2.5', '<چاول >']],
  ['Urdu decimals', 'چاول ۲٫۵', ['۲٫۵', '<چاول >']],
  ['a day and a telephone', 'تاریخ 2026-12-26 فون 0300-123', ['0300-123', '< فون >', '2026-12-26', '<تاریخ >']],
  ['a sign beside a number', '10% رعایت $5 فی کلو', ['< فی کلو>', '$5', '< رعایت >', '10%']],
  ['what is below zero', 'منافع (-12.1%) یا -5', ['-5', '<) یا >', '-12.1%', '<منافع (>']],
  ['a bracket before a number', 'Tea (چائے) 25', ['Tea (', '<چائے>', ') ', '25']],
  ['a raised digit', 'ٹائل 5 m² نیا', ['< نیا>', 'm²', '< >', '5', '<ٹائل >']],
  ['Latin in brackets', 'چائے (5 kg) 2', ['2', '<) >', 'kg', '< >', '5', '<چائے (>']],
])('figures keep their order beside Urdu: %s', (_, text, runs) => {
  // Runs are listed from left to right as they stand on the page. In an Urdu line the first word
  // therefore comes last: for a number after a word, the 12 leads and the word follows it.
  expect(visualRuns(text).map((run) => (run.rtl ? `<${run.text}>` : run.text))).toEqual(runs);
});

test('the first letter says how a line is read', () => {
  // Digits do not decide the direction: the 12 is passed over and the next letter counts. A line
  // without letters is read from the left.
  expect(['12 چاول kg', '12 kg چاول', '12.50'].map(paragraphRtl)).toEqual([true, false, false]);
});

/**
 * The font loader is wrapped in a mock so that a test can tell whether it was called at all.
 * Watching must begin before fonts.draw, or nothing is recorded, and the width is measured at the
 * size that was drawn.
 */
async function draw(text: string, given = unicodeFont) {
  const pdf = await PDFDocument.create();
  const font = vi.fn(given);
  const fonts = await pdfTextFonts(pdf, [text], { unicodeFont: font });
  const drawn = watchText();
  fonts.draw(pdf.addPage(), text, { x: 100, y: 100, size: 10 });
  await pdf.save();
  return { texts: drawn.map((one) => one.text), last: drawn.at(-1), font, width: fonts.width(text, 10) };
}

// Tab, next-line sign and thin space each turn into a plain blank, while direction marks and the
// soft hyphen vanish. The non-breaking hyphen becomes an ordinary one and the rupee sign becomes
// Rs, so the Urdu font need not be loaded.
test.each([
  ['Ali’s – “best” €5', 'Ali’s – “best” €5'],
  ['Tea\tgreen\u0085\u2009', 'Tea green  '],
  ['\u202a+92 300\u202c', '+92 300'],
  ['₨ 100', 'Rs 100'],
  ['Coca\u2011Co\xadla', 'Coca-Cola'],
])('%j needs no second font', async (text, shown) => {
  const { texts, font } = await draw(text);
  expect(texts).toEqual([shown]);
  expect(font).not.toHaveBeenCalled();
});

test('brackets open towards the text that they enclose', async () => {
  // The line is read from the right, so its closing bracket stands to the left of kg and is drawn
  // mirrored. The opening one belongs to the Urdu run, which is not recorded.
  expect((await draw('چائے (5 kg) Lipton')).texts).toEqual(['Lipton', ' (', 'kg', ' ', '5']);
});

test('a sign that the font of the Urdu words lacks is no empty box', async () => {
  expect((await draw('چینی ½ کلو')).texts).toEqual(['½']);
});

test('a line is as wide as it is drawn', async () => {
  // The 5 follows the Urdu word in reading and so stands to its left, straight after the Latin
  // words. Its x is therefore 100 plus their width, and the full line is wider still by the Urdu
  // word.
  const { last, width } = await draw('Tea AVATAR چاول 5');
  const { width: five } = await draw('5');
  const { width: words } = await draw('Tea AVATAR ');
  expect(last?.text).toBe('5');
  expect(last?.x).toBeCloseTo(100 + words);
  expect(width).toBeGreaterThan(words + five + 10);
});

test('what no font can draw is named', async () => {
  await expect(draw('茶 Tea')).rejects.toThrow(
    'The PDF font has no character for "茶" (U+8336); Urdu, Sindhi, Arabic and Latin are supported',
  );
});

test('a font that does not come is no empty text', async () => {
  // No loader is passed below, so the font comes through fetch, and the 503 has to surface as an
  // error.
  vi.stubGlobal('fetch', async () => new Response('', { status: 503 }));
  const pdf = await PDFDocument.create();
  await expect(pdfTextFonts(pdf, ['چاول'])).rejects.toThrow('The PDF font could not be loaded (HTTP 503)');
  vi.unstubAllGlobals();
});
