/*
 * Lays out board pack papers as one PDF and returns its bytes. Each paper is checked first, then
 * the texts of all of them are gathered to prepare the ink, and a Section draws each paper onto as
 * many pages as it needs. A Section keeps a height that sinks with whatever it writes, and a row
 * without room starts a new page with the letterhead and headings repeated. Footers come last,
 * because the number of pages is known only once every Section has drawn.
 */
import { PDFDocument, type PDFImage, type PDFPage, type RGB, rgb } from 'pdf-lib';
import type { Speech } from '../../core/phrases.ts';
import { holdsFigures } from '../../shared/accounting-document.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { checkModel } from './accounting-pdf.ts';
import type { BoardPackPaper } from './board-pack-paper.ts';
import { embedLogo } from './letterhead.ts';
import { pageNumber } from './page-number.ts';
import type { PdfTextOptions } from './pdf-text.ts';
import { type Ink, mustFit, type SetLine, saleInk } from './sale-pdf-ink.ts';
import { type Edge, endsOf } from './sale-pdf-sheet.ts';

const PAGE = { width: 595, height: 842 };
/**
 * Heights count upwards from the foot of the page, as PDF has it, so writing downwards lowers y.
 */
const BODY = { left: 36, right: 559, top: 790, bottom: 70 };
const GREEN = rgb(0.08, 0.4, 0.29);
const PALE = rgb(0.93, 0.96, 0.94);
const GREY = rgb(0.8, 0.84, 0.82);
const SIZES = { business: 13, small: 8.5, title: 24, scope: 11, note: 10 };
/**
 * 523 points, which the column widths of a board pack paper add up to, such as 223 + 150 + 150.
 */
const WIDTH = BODY.right - BODY.left;

/** How a table is set. */
interface Setting {
  readonly size: number;
  /** Around the text of each row. */
  readonly space: number;
}
const HEADING: Setting = { size: 10, space: 12 };
const ROWS: Setting = { size: 11.5, space: 12 };
/** A shop may have thousands of customers. */
const MANY_ROWS: Setting = { size: 9, space: 6 };
/**
 * With more rows than this the whole table is set small, its totals too.
 */
const MANY = 15;
/** From one line of a cell to the next. */
const LEAD = 1.35;
/** Between a text and the edge of its column. */
const INSET = 8;

interface Point {
  readonly x: number;
  readonly y: number;
}

interface Column {
  readonly heading: readonly SetLine[];
  /**
   * Where the text begins and which way it is aligned from there.
   */
  readonly start: Edge;
  readonly width: number;
  readonly isFigure: boolean;
}

/** Draws the papers one after the other, each from a new page on, and numbers the pages through. */
export async function renderBoardPackPdf(
  papers: readonly BoardPackPaper[],
  speech: Speech,
  options?: PdfTextOptions,
): Promise<Uint8Array<ArrayBuffer>> {
  papers.forEach(checkModel);
  const pdf = await PDFDocument.create();
  // Gathered before anything is drawn, since the ink is made from them. The sample page number
  // brings in the words of the footer.
  const texts = papers.flatMap((paper) => textsOf(paper, speech));
  const ink = await saleInk(pdf, [pageNumber(1, 1, speech.say), ...texts], options);
  // The logo of the first paper is embedded once and serves the pages of all papers.
  const logo = await embedLogo(pdf, papers[0]?.identity?.logo ?? '', 120, 44);
  const sheets = papers.flatMap((paper) => new Section({ pdf, ink, speech, logo }, paper).draw());
  sheets.forEach(({ page, paper }, at) => {
    const [near, far] = endsOf(BODY, speech.isFromRight);
    // The footer stands at 34, below the lowest 70 that the body may reach.
    const foot = (text: string, { x, align }: Edge) => ink.put(page, ink.line(text, SIZES.small), x, 34, align);
    foot(`${paper.business}  ·  ${paper.pack}`, near);
    foot(pageNumber(at + 1, sheets.length, speech.say), far);
  });
  return new Uint8Array(await pdf.save());
}

interface Ground {
  readonly pdf: PDFDocument;
  readonly ink: Ink;
  readonly speech: Speech;
  readonly logo: Awaited<ReturnType<typeof embedLogo<PDFImage>>>;
}

/** One paper, written from the top down over as many pages as it takes. */
class Section {
  private readonly pages: PDFPage[] = [];
  private readonly columns: readonly Column[];
  private page: PDFPage;
  /**
   * How far down the page is written. Each step that draws something lowers it, and a new page
   * sets it back to the top.
   */
  private y = 0;

  constructor(
    private readonly ground: Ground,
    private readonly paper: BoardPackPaper,
  ) {
    // The columns come first, because starting a page already draws their headings.
    this.columns = placeColumns(paper, ground.ink, ground.speech);
    this.page = this.startPage();
  }

  draw(): { readonly page: PDFPage; readonly paper: BoardPackPaper }[] {
    const { paper, columns } = this;
    const { say } = this.ground.speech;
    // The strong rows are given by their index in the paper's rows, so they stay right across page
    // breaks.
    for (const [at, cells] of paper.rows.entries()) this.drawRow(cells.map(String), paper.strong?.includes(at));
    if (paper.totals.length > 0) this.y -= 2 * ROWS.space;
    for (const [label, amount] of paper.totals) {
      // The label goes in the first column and the amount in the last. With three columns that
      // makes label, empty, amount; with two nothing lies between.
      this.drawRow([say(label), ...columns.slice(2).map(() => ''), amount], true);
    }
    for (const text of [paper.notes, paper.identity?.footer]) {
      if (!text) continue;
      // Writing a text never starts a page by itself, so room is sought beforehand: below a height
      // of 130 the note goes to a new page.
      if (this.y - 60 < BODY.bottom) this.startPage();
      this.y -= 8;
      this.write(text, SIZES.note);
    }
    return this.pages.map((page) => ({ page, paper }));
  }

  /** Each says whose it is, and of which month. */
  private startPage(): PDFPage {
    const { paper } = this;
    const { pdf, logo, speech } = this.ground;
    this.page = pdf.addPage([PAGE.width, PAGE.height]);
    this.pages.push(this.page);
    this.page.drawRectangle({ x: 0, y: PAGE.height - 8, width: PAGE.width, height: 8, color: GREEN });
    // The lower edge of the logo, or the top of the body if there is none.
    const under = BODY.top - (logo?.height ?? 0);
    if (logo) {
      const { image, width, height } = logo;
      this.page.drawImage(image, { x: speech.isFromRight ? BODY.left : BODY.right - width, y: under, width, height });
    }
    // Lines next to the logo are wrapped short of it. A logo 100 wide leaves 523 - 112 = 411.
    const beside = WIDTH - (logo ? logo.width + 12 : 0);
    this.y = BODY.top;
    this.write(paper.business, SIZES.business, { strong: true, spread: 1.2, width: beside });
    for (const line of paper.identity?.lines ?? []) this.write(line, SIZES.small, { width: beside });
    // The title starts below whichever reaches further down, the letterhead lines or the logo.
    this.y = Math.min(this.y, under) - 24;
    this.write(paper.section, SIZES.title, { strong: true, spread: 1.2 });
    this.write([paper.pack, paper.party, paper.currency].join('  ·  '), SIZES.scope, { spread: 1.9 });
    this.y -= 20;
    this.drawHeadings();
    return this.page;
  }

  private write(text: string, size: number, { strong = false, spread = 1.4, width = WIDTH } = {}): void {
    const { ink, speech } = this.ground;
    for (const line of ink.wrap(text, size, width, strong)) {
      // A line that runs from right to left starts at the right even if the rest of the paper
      // doesn't.
      const [{ x, align }] = endsOf(BODY, speech.isFromRight || line.rtl);
      this.y -= size * spread;
      ink.put(this.page, line, x, this.y, align);
    }
  }

  private drawHeadings(): void {
    const headings = this.columns.map(({ heading }) => heading);
    const height = heightOf(headings, HEADING);
    this.page.drawRectangle({ x: BODY.left, y: this.y - height, width: WIDTH, height, color: PALE });
    this.writeCells(headings, HEADING);
    this.rule(1.2, GREEN);
  }

  private drawRow(cells: readonly string[], strong = false): void {
    const { ink } = this.ground;
    // Goes by the rows of the whole paper rather than those on this page, so the size stays the
    // same from page to page.
    const setting = this.paper.rows.length > MANY ? MANY_ROWS : ROWS;
    const lines = this.columns.map(({ width, isFigure }, at) => {
      const cell = cells[at] ?? '';
      // Figures are kept on one line and must fit their column, while other text wraps. An empty
      // cell, as in a totals row, is no amount and isn't formatted as one.
      if (!isFigure || cell === '') return ink.wrap(cell, setting.size, width, strong);
      const figure = ink.line(documentMoney.amount(cell), setting.size, strong);
      mustFit(width, figure);
      return [figure];
    });
    const height = heightOf(lines, setting);
    if (this.y - height < BODY.bottom) this.startPage();
    // Still no room on a fresh page means that no page could hold the row, so it fails instead of
    // running into the footer.
    if (this.y - height < BODY.bottom) throw new Error('Document row is too tall for the PDF page');
    this.writeCells(lines, setting);
    this.rule(strong ? 1 : 0.5, strong ? GREEN : GREY);
  }

  private writeCells(cells: readonly (readonly SetLine[])[], setting: Setting): void {
    const { size, space } = setting;
    // The first baseline lies half the space and one text size below the top of the row: at size
    // 11.5 with space 12 that is 6 + 11.5 = 17.5.
    const first = this.y - space / 2 - size;
    this.columns.forEach(({ start }, at) => {
      cells[at]?.forEach((line, down) => {
        this.ground.ink.put(this.page, line, start.x, first - down * size * LEAD, start.align);
      });
    });
    // Ends at the lower edge of the row, where the rule is then drawn.
    this.y -= heightOf(cells, setting);
  }

  private rule(thickness: number, color: RGB): void {
    const [start, end] = [BODY.left, BODY.right].map((x) => ({ x, y: this.y })) as [Point, Point];
    this.page.drawLine({ start, end, thickness, color });
  }
}

/**
 * The cell with the most lines decides. One line at size 11.5 takes 11.5 × 1.35 + 12 = 27.525.
 */
const heightOf = (cells: readonly (readonly SetLine[])[], { size, space }: Setting) =>
  Math.max(...cells.map(({ length }) => length)) * size * LEAD + space;

function placeColumns(paper: BoardPackPaper, ink: Ink, { say, isFromRight }: Speech): Column[] {
  let before = 0;
  return paper.columns.map((title, at) => {
    const size = paper.columnWidths?.[at] ?? WIDTH / paper.columns.length;
    // Columns are laid from the side where reading starts. Widths of 223, 150 and 150 begin at 36,
    // 259 and 409, or from the right at 336, 186 and 36.
    const left = isFromRight ? BODY.right - before - size : BODY.left + before;
    before += size;
    const isFigure = holdsFigures(paper, at);
    const width = size - 2 * INSET;
    // Figures are set from the right edge in either direction of reading, so that their digits
    // line up.
    const [start] = endsOf({ left: left + INSET, right: left + INSET + width }, isFigure || isFromRight);
    return { heading: ink.wrap(say(title), HEADING.size, width, true), start, width, isFigure };
  });
}

/**
 * Titles and labels are translated here just as they are when drawn, so the ink is prepared for
 * the words that really appear.
 */
const textsOf = (paper: BoardPackPaper, { say }: Speech): string[] => [
  ...[paper.business, paper.section, paper.pack, paper.party, paper.currency, paper.notes ?? ''],
  ...[...(paper.identity?.lines ?? []), paper.identity?.footer ?? ''],
  ...paper.columns.map(say),
  ...paper.rows.flat().map(String),
  ...paper.totals.map(([label]) => say(label)),
];
