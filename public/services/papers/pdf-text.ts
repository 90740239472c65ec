import type { GlyphRun } from 'fontkit/core';
import { type PDFDocument, type PDFFont, type PDFPage, StandardFonts } from 'pdf-lib';
import type { TextFace } from './pdf-text-face.ts';
import { glyphOutlines } from './pdf-text-glyphs.ts';
import { paragraphRtl, type TextRun, visualRuns } from './pdf-text-runs.ts';

/** The fonts of one PDF. What Helvetica has stays text; everything else is drawn as outlines, with its letters joined. */
export interface PdfTextFonts {
  /** In points. `latin` is for text that needs no other font. */
  width(text: string, size: number, latin?: PDFFont): number;
  /** `x` and `y` are the left end and the baseline. */
  draw(page: PDFPage, text: string, place: TextPlace): void;
  /** True for text that is read from the right. */
  rtl(text: string): boolean;
  readonly latin: PDFFont;
}

export interface TextPlace {
  readonly x: number;
  readonly y: number;
  readonly size: number;
  /** How the paragraph is read, for a line that is only a part of it. */
  readonly rtl?: boolean | undefined;
  readonly latin?: PDFFont | undefined;
}

export interface PdfTextOptions {
  /** Fetches the font for what Helvetica lacks; asked only when a text needs it. */
  readonly unicodeFont?: () => Promise<TextFace>;
}

const FONT = '/assets/fonts/NotoNaskhArabic-Regular.ttf';

/** All that Helvetica has. */
const LATIN = /^[ -~\xa0-\xff€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ]*$/;

/** Names copied from a phone's contacts or a page bring marks along that say how to read them, and show nothing. */
const INVISIBLE = /[\xad\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

/** Signs that only Helvetica has; in Arabic script they stand between the words, as in "½ کلو". */
const ONLY_HELVETICA = /([¤¦¬±²³µ¹¼½¾ƒ†‡‰]+)/;

const MIRRORED: Readonly<Record<string, string>> = {
  '(': ')',
  ')': '(',
  '[': ']',
  ']': '[',
  '{': '}',
  '}': '{',
  '<': '>',
  '>': '<',
  '«': '»',
  '»': '«',
  '‹': '›',
  '›': '‹',
};

/** True for text that Helvetica can draw, and so its bold face too. */
export const isLatinText = (text: string) => LATIN.test(drawable(text));

/** `strings` is all that the PDF will show: a character that no font has is refused before anything is drawn. */
export async function pdfTextFonts(
  pdf: PDFDocument,
  strings: readonly string[],
  { unicodeFont = notoNaskh }: PdfTextOptions = {},
): Promise<PdfTextFonts> {
  const helvetica = await pdf.embedFont(StandardFonts.Helvetica);
  const others = strings.map(drawable).filter((text) => !LATIN.test(text));
  const face = others.length > 0 ? await unicodeFont() : undefined;
  for (const text of others) refuseUnknown(text, face);
  const unitsPerEm = face?.unitsPerEm ?? 1;
  const drawGlyph = glyphOutlines(pdf);
  const shaped = new Map<string, GlyphRun>();
  const advances = new Map<string, number>();
  const inHand = new WeakMap<PDFPage, PDFFont>();

  function shape({ text, rtl }: TextRun): GlyphRun {
    const key = `${rtl}${text}`;
    const known = shaped.get(key);
    if (known) return known;
    if (!face) throw new Error('A PDF shows only the texts that it was opened with');
    const written = rtl ? mirror(text) : text;
    const run = face.layout(written, undefined, undefined, undefined, rtl ? 'rtl' : 'ltr');
    shaped.set(key, run);
    return run;
  }

  /** Letter by letter: the PDF is written without the closer spacing that the font's own measure counts on. */
  function latinWidth(font: PDFFont, text: string): number {
    let width = 0;
    for (const letter of text) {
      const key = font.name + letter;
      const advance = advances.get(key) ?? font.widthOfTextAtSize(letter, 1);
      advances.set(key, advance);
      width += advance;
    }
    return width;
  }

  /** From left to right, each in one font. */
  const runsOf = (line: string, rtl?: boolean): TextRun[] =>
    visualRuns(line, rtl).flatMap((run) => {
      const parts = LATIN.test(run.text) ? [run.text] : run.text.split(ONLY_HELVETICA).filter(Boolean);
      return (run.rtl ? parts.reverse() : parts).map((text) => ({ text, rtl: run.rtl }));
    });

  /** For a font size of one. */
  const runWidth = (run: TextRun) =>
    LATIN.test(run.text) ? latinWidth(helvetica, run.text) : shape(run).advanceWidth / unitsPerEm;

  function drawLatin(page: PDFPage, text: string, { x, y, size, latin: font = helvetica }: TextPlace): void {
    // Choosing a font adds it to the page once more.
    if (inHand.get(page) !== font) page.setFont(font);
    inHand.set(page, font);
    page.drawText(text, { x, y, size });
  }

  function drawRun(page: PDFPage, run: TextRun, { x, y, size }: TextPlace): void {
    if (LATIN.test(run.text)) {
      drawLatin(page, run.rtl ? [...mirror(run.text)].reverse().join('') : run.text, { x, y, size });
      return;
    }
    const scale = size / unitsPerEm;
    const { glyphs, positions } = shape(run);
    let cursor = x;
    glyphs.forEach((glyph, at) => {
      const { xAdvance = 0, xOffset = 0, yOffset = 0 } = positions[at] ?? {};
      drawGlyph(page, glyph, cursor + xOffset * scale, y + yOffset * scale, scale);
      cursor += xAdvance * scale;
    });
  }

  return {
    latin: helvetica,
    rtl: paragraphRtl,

    width(given, size, latin = helvetica) {
      const text = drawable(given);
      if (LATIN.test(text)) return latinWidth(latin, text) * size;
      return runsOf(text).reduce((width, run) => width + runWidth(run), 0) * size;
    },

    draw(page, given, place) {
      const text = drawable(given);
      if (LATIN.test(text) && !place.rtl) {
        drawLatin(page, text, place);
        return;
      }
      let { x } = place;
      for (const run of runsOf(text, place.rtl)) {
        drawRun(page, run, { ...place, x });
        x += runWidth(run) * place.size;
      }
    },
  };
}

/** As the fonts can draw it. None has the Pakistani rupee sign, or the hyphens that word processors put into a name. */
function drawable(text: string): string {
  return text
    .replace(INVISIBLE, '')
    .replace(/[\s\p{Cc}]/gu, ' ')
    .replace(/[\u2010-\u2012]/g, '-')
    .replaceAll('₨', 'Rs');
}

function refuseUnknown(text: string, face: TextFace | undefined): void {
  for (const point of text) {
    if (LATIN.test(point) || face?.hasGlyphForCodePoint(point.codePointAt(0) ?? 0)) continue;
    const code = point.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0');
    throw new Error(
      `The PDF font has no character for "${point}" (U+${code}); Urdu, Sindhi, Arabic and Latin are supported`,
    );
  }
}

/** Brackets open towards the text that follows. */
const mirror = (text: string) => text.replace(/[()[\]{}<>«»‹›]/g, (sign) => MIRRORED[sign] ?? sign);

async function notoNaskh(): Promise<TextFace> {
  const [{ createFace }, bytes] = await Promise.all([import('./pdf-text-face.ts'), fetchFont()]);
  return createFace(bytes);
}

async function fetchFont(): Promise<Uint8Array> {
  const answer = await fetch(FONT);
  if (!answer.ok) throw new Error(`The PDF font could not be loaded (HTTP ${answer.status})`);
  return new Uint8Array(await answer.arrayBuffer());
}
