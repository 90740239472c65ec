import { type PDFDocument, type PDFFont, type PDFPage, StandardFonts } from 'pdf-lib';
import { isLatinText, type PdfTextOptions, pdfTextFonts } from './pdf-text.ts';
import { type TextLine, wrapText } from './pdf-text-wrap.ts';

/** A line of text, measured and ready to be put on a page. */
export interface SetLine extends TextLine {
  readonly size: number;
  readonly width: number;
  readonly latin: PDFFont;
}

/** Which point of the line `x` is. */
export type Align = 'left' | 'right' | 'center';

/** Sets and draws the texts of a paper. */
export interface Ink {
  /** `strong` is bold where the text is Latin. */
  line(text: string, size: number, strong?: boolean): SetLine;
  wrap(text: string, size: number, width: number, strong?: boolean): SetLine[];
  put(page: PDFPage, line: SetLine, x: number, y: number, align?: Align): void;
  /** True for text that is read from the right. */
  rtl(text: string): boolean;
}

const SHARE_BEFORE: Record<Align, number> = { left: 0, center: 0.5, right: 1 };

export async function saleInk(pdf: PDFDocument, texts: readonly string[], options?: PdfTextOptions): Promise<Ink> {
  const fonts = await pdfTextFonts(pdf, texts, options);
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold);
  const faceFor = (text: string, strong: boolean) => (strong && isLatinText(text) ? bold : fonts.latin);

  return {
    rtl: fonts.rtl,

    line(text, size, strong = false) {
      const latin = faceFor(text, strong);
      return { text, rtl: fonts.rtl(text), size, latin, width: fonts.width(text, size, latin) };
    },

    wrap(text, size, width, strong = false) {
      const latin = faceFor(text, strong);
      const measure = (part: string) => fonts.width(part, size, latin);
      const oneLine = text.replace(/\s+/g, ' ').trim();
      return wrapText(oneLine, { width, measure }).map((line) => ({ ...line, size, latin, width: measure(line.text) }));
    },

    put(page, line, x, y, align = 'left') {
      if (line.text) fonts.draw(page, line.text, { ...line, x: x - line.width * SHARE_BEFORE[align], y });
    },
  };
}

/** Figures are never broken: the call ends where they don't fit. */
export function mustFit(width: number, ...lines: readonly SetLine[]): void {
  const used = lines.reduce((sum, line) => sum + line.width, 0);
  if (used > width) throw new Error('Document amount is too wide for the PDF page');
}
