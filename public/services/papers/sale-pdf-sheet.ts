import { type PDFDocument, type PDFPage, rgb } from 'pdf-lib';
import { isReadFromRight } from '../../core/phrases.ts';
import type { Align, Ink, SetLine } from './sale-pdf-ink.ts';
import type { SaleWords } from './sale-pdf-words.ts';

/** The paper of one document, between its margins. */
export interface Sheet {
  readonly ink: Ink;
  /** A4; otherwise a roll. */
  readonly isPage: boolean;
  readonly left: number;
  readonly right: number;
  readonly inner: number;
  /** Where lines begin and end, as the person reads. */
  readonly start: Edge;
  readonly end: Edge;
  readonly isFromRight: boolean;
  readonly words: SaleWords;
  readonly size: number;
  /** For what matters less. */
  readonly small: number;
  readonly lead: number;
  readonly title: number;
  readonly name: number;
}

export interface Edge {
  readonly x: number;
  readonly align: 'left' | 'right';
}

/** What stays together on one page. Blocks are laid one below the other. */
export interface Block {
  readonly height: number;
  readonly draw?: (page: PDFPage, top: number) => void;
  /** The headings of the table come again above its rows on the next page. */
  readonly part?: 'heading' | 'row';
}

const GREY = rgb(0.6, 0.6, 0.6);

interface PaperSizes extends Pick<Sheet, 'size' | 'lead' | 'title' | 'name'> {
  readonly width: number;
  /** A roll is as long as what is on it. */
  readonly height: number | undefined;
  readonly margin: number;
}

export function sheetOf({ width, height, margin, ...sizes }: PaperSizes, ink: Ink, words: SaleWords): Sheet {
  const small = sizes.size - 1;
  const [left, right] = [margin, width - margin];
  const isFromRight = isReadFromRight();
  const [start, end] = endsOf({ left, right }, isFromRight);
  return {
    ...sizes,
    ink,
    small,
    isPage: height !== undefined,
    left,
    right,
    inner: right - left,
    isFromRight,
    start,
    end,
    words,
  };
}

/** Where a line between these points begins, and where it ends. */
export function endsOf({ left, right }: Pick<Sheet, 'left' | 'right'>, isFromRight: boolean): [Edge, Edge] {
  const [near, far]: [Edge, Edge] = [
    { x: left, align: 'left' },
    { x: right, align: 'right' },
  ];
  return isFromRight ? [far, near] : [near, far];
}

/** One line, with `spread` times its size to itself. */
export function lineBlock({ ink }: Sheet, line: SetLine, spread: number, x: number, align?: Align): Block {
  return { height: line.size * spread, draw: (page, top) => ink.put(page, line, x, top - line.size, align) };
}

/** A paragraph in the middle of the paper. */
export function centered(sheet: Sheet, text: string, size: number, { strong = false, spread = 1 } = {}): Block[] {
  const { ink, left, inner, lead } = sheet;
  return ink
    .wrap(text, size, inner, strong)
    .map((line) => lineBlock(sheet, line, (spread * lead) / sheet.size, left + inner / 2, 'center'));
}

export const gap = (height: number): Block => ({ height });

/** A rule across the paper, in the middle of its block. */
export function ruled(sheet: Sheet, height: number, thickness: number): Block {
  return { height, draw: (page, top) => drawRule(page, sheet, top - height / 2, thickness) };
}

export function drawRule(page: PDFPage, { left, right }: Pick<Sheet, 'left' | 'right'>, y: number, thickness: number) {
  page.drawLine({ start: { x: left, y }, end: { x: right, y }, thickness, color: GREY });
}

/** Several blocks that stay together. */
export function pile(blocks: readonly Block[]): Required<Pick<Block, 'height' | 'draw'>> {
  return {
    height: heightOf(blocks),
    draw(page, top) {
      let y = top;
      for (const { height, draw } of blocks) {
        draw?.(page, y);
        y -= height;
      }
    },
  };
}

export const heightOf = (blocks: readonly Block[]) => blocks.reduce((sum, { height }) => sum + height, 0);

export interface Layout {
  readonly height: number;
  /** How far down a page is written on. */
  readonly bottom: number;
  /** What a further page begins with, above the block that didn't fit on the one before. */
  again(next: Block): readonly Block[];
  /** Called for each page before anything is written on it. */
  begin?(page: PDFPage): void;
  /** The error for a block that is longer than a page. */
  readonly tooLong: string;
}

/** Lays blocks below each other on as many pages as they take. */
export function layOut(
  pdf: PDFDocument,
  { left, right }: Sheet,
  blocks: readonly Block[],
  { height, bottom, again, begin, tooLong }: Layout,
): PDFPage[] {
  const top = height - left;
  const pages: PDFPage[] = [];
  let y = 0;

  const lay = (page: PDFPage | undefined, block: Block) => {
    if (!page || y - block.height < bottom) throw new Error(tooLong);
    block.draw?.(page, y);
    y -= block.height;
  };
  const startPage = () => {
    const page = pdf.addPage([right + left, height]);
    begin?.(page);
    pages.push(page);
    y = top;
    return page;
  };

  startPage();
  blocks.forEach((block, at) => {
    const needed = block.height + (block.part === 'heading' ? (blocks[at + 1]?.height ?? 0) : 0);
    if (y - needed < bottom && y < top) {
      const page = startPage();
      for (const repeated of again(block)) lay(page, repeated);
    }
    lay(pages.at(-1), block);
  });
  return pages;
}
