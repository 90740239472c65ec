import { readFile } from 'node:fs/promises';
import { PDFPage } from 'pdf-lib';
import { vi } from 'vitest';
import { createFace } from '../../../public/services/papers/pdf-text-face.ts';

/** The font of the PDFs, as the pages fetch it. */
export const unicodeFont = async () => createFace(await readFile('public/assets/fonts/NotoNaskhArabic-Regular.ttf'));

export interface DrawnText {
  page: number;
  text: string;
  x: number;
  y: number;
}

const draw = PDFPage.prototype.drawText;

/** Writes down the Latin texts that are drawn from now on; pages count from 1. */
export function watchText(): DrawnText[] {
  const drawn: DrawnText[] = [];
  const pages: PDFPage[] = [];
  vi.spyOn(PDFPage.prototype, 'drawText').mockImplementation(function (this: PDFPage, text, options) {
    if (!pages.includes(this)) pages.push(this);
    drawn.push({ page: pages.indexOf(this) + 1, text, x: options?.x ?? 0, y: options?.y ?? 0 });
    return draw.call(this, text, options);
  });
  return drawn;
}
