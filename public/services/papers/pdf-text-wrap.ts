import { paragraphRtl } from './pdf-text-runs.ts';

export interface TextLine {
  readonly text: string;
  /** How the paragraph is read that the line belongs to. */
  readonly rtl: boolean;
}

interface Room {
  readonly width: number;
  readonly measure: (text: string) => number;
  /** For figures: half an amount would be another amount. */
  readonly keepWords?: boolean;
}

/** Breaks text at blanks, and a word that is wider than the room between its letters. */
export function wrapText(text: string, room: Room): TextLine[] {
  return text.split(/\r?\n/).flatMap((paragraph) => {
    const rtl = paragraphRtl(paragraph);
    return linesOf(paragraph, room).map((line) => ({ text: line, rtl }));
  });
}

function linesOf(paragraph: string, { width, measure, keepWords }: Room): string[] {
  const fits = (text: string) => measure(text) <= width;
  if (fits(paragraph)) return [paragraph];
  const lines: string[] = [];
  let line = '';
  const add = (piece: string, joint = '') => {
    const longer = line && line + joint + piece;
    if (longer && fits(longer)) {
      line = longer;
      return;
    }
    if (line) lines.push(line);
    line = piece;
  };
  for (const word of paragraph.split(/\s+/).filter(Boolean)) {
    if (fits(word)) {
      add(word, ' ');
      continue;
    }
    if (keepWords) throw new Error('Document amount is too wide for the PDF column');
    if (line) lines.push(line);
    line = '';
    for (const letter of lettersOf(word)) {
      if (!fits(letter)) throw new Error('Document text is too wide for the PDF page');
      add(letter);
    }
  }
  return [...lines, line];
}

/** What a reader takes for one letter, with its marks. */
function lettersOf(word: string): string[] {
  if (!('Segmenter' in Intl)) throw new Error('Unicode text wrapping is unavailable');
  return Array.from(new Intl.Segmenter().segment(word), ({ segment }) => segment);
}
