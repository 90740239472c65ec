/*
 * Turns the items of a sale into one heading block and one row block for each item. Columns are
 * measured from the right margin inwards, and the names get what is left; if that is too little,
 * the figures go below the names instead. Positions are worked out as for a paper read from the
 * left and mirrored only at the end. The parts named on the blocks let the layout keep the heading
 * with the row after it and repeat it on further pages.
 */
import { type PDFPage, rgb } from 'pdf-lib';
import type { SaleDocument } from './sale-document.ts';
import { mustFit, type SetLine } from './sale-pdf-ink.ts';
import { type Block, drawRule, endsOf, type Sheet } from './sale-pdf-sheet.ts';

const BAND = rgb(0.93, 0.93, 0.93);

type Span = Pick<Sheet, 'left' | 'right'>;

/** Figures that end at the same place. */
interface Column {
  readonly heading: SetLine;
  readonly cells: readonly SetLine[];
  readonly width: number;
  /**
   * The x where heading and cells end, on a mirrored paper too, so that they can be put with the
   * same alignment.
   */
  readonly right: number;
}

/** The items, with their figures beside them, or below them where the paper is too narrow for that. */
export function itemTable(sheet: Sheet, lines: SaleDocument['lines']): Block[] {
  const { ink, isPage, left, right, size, words } = sheet;
  const spacing = isPage ? 10 : 4;
  // `place` is given the measured width because the column of numbers grows from the left margin
  // and needs it to find its right end.
  const column = (title: string, texts: readonly string[], place: (width: number) => number): Column => {
    const heading = ink.line(title, size, true);
    const cells = texts.map((text) => ink.line(text, size));
    const width = cells.reduce((widest, cell) => Math.max(widest, cell.width), heading.width);
    return { heading, cells, width, right: place(width) };
  };
  // Needs the neighbour on the right to be finished, hence the order of the columns below. If the
  // amounts end at 550 and are 60 wide, with a spacing of 10, the rates end at 480.
  const before = (next: Column) => () => next.right - next.width - spacing;
  const amounts = column(
    words.amount,
    lines.map(({ amount }) => amount),
    () => right,
  );
  const rates = column(
    words.rate,
    lines.map(({ rate }) => rate),
    before(amounts),
  );
  const quantities = column(
    words.quantity,
    lines.map(({ shownQty }) => shownQty),
    before(rates),
  );
  const numbers = column(
    '#',
    lines.map((_, at) => String(at + 1)),
    (width) => left + width,
  );
  // A roll has no column of numbers, so its names begin at the margin.
  const item = { left: isPage ? numbers.right + spacing : left, right: before(quantities)() };
  // Figures too wide for the paper can even make this width negative, which also leads to the
  // stacked form. Only the amounts keep a heading of their own there.
  if (item.right - item.left < (isPage ? 140 : 64)) return stackedTable(sheet, lines, amounts);

  const columns = [...(isPage ? [numbers] : []), quantities, rates, amounts].map((figures) => placed(sheet, figures));
  // Mirrored between the margins: with margins at 40 and 555, names from 60 to 300 move to 295 to
  // 535.
  const names = sheet.isFromRight ? { left: left + right - item.right, right: left + right - item.left } : item;
  return [
    headingBlock(sheet, ink.line(words.item, size, true), names, columns),
    ...lines.map(({ name }, at) => {
      // Cells were set in the order of the items, so the same index finds the figures of this
      // item.
      const figures = columns.map((figure) => ({ line: figure.cells[at], right: figure.right }));
      return rowBlock(sheet, name, names, 0, figures);
    }),
  ];
}

function stackedTable(sheet: Sheet, lines: SaleDocument['lines'], amounts: Column): Block[] {
  const { ink, left, right, inner, size, words } = sheet;
  return [
    headingBlock(sheet, ink.line(words.stacked, size, true), { left, right }, [placed(sheet, amounts)]),
    ...lines.map(({ name, shownQty, rate, amount }) => {
      const [product, total] = [ink.line(`${shownQty} x ${rate}`, size), ink.line(amount, size)];
      // Quantity with rate and the amount share one line, so they need three spaces between them
      // and 6 points to spare, or the call ends.
      mustFit(inner - 6, product, ink.line('   ', size), total);
      return rowBlock(sheet, name, { left, right }, 1, [
        placed(sheet, { line: product, width: product.width, right: left + product.width }),
        placed(sheet, { line: total, width: total.width, right }),
      ]);
    }),
  ];
}

/** Where figures stand on a paper that is read from the right: as far from there as else from the left. */
const placed = <Figures extends { readonly width: number; readonly right: number }>(
  { isFromRight, left, right }: Sheet,
  figures: Figures,
): Figures => (isFromRight ? { ...figures, right: left + right - figures.right + figures.width } : figures);

function headingBlock(sheet: Sheet, item: SetLine, names: Span, columns: readonly Column[]): Block {
  const { ink, isPage, size, lead, isFromRight } = sheet;
  const [start] = endsOf(names, isFromRight);
  const height = lead + rowSpace(sheet) + 2;
  return {
    height,
    part: 'heading',
    draw(page, top) {
      // The band comes first, or it would cover the headings.
      if (isPage) drawBand(page, sheet, top, height);
      const y = top - rowSpace(sheet) / 2 - size;
      ink.put(page, item, start.x, y, start.align);
      for (const { heading, right } of columns) ink.put(page, heading, right, y, 'right');
      if (!isPage) drawRule(page, sheet, top - height, 0.6);
    },
  };
}

/** `below` is how many lines under the name the figures stand: none, or one for a stacked item. */
function rowBlock(
  sheet: Sheet,
  name: string,
  item: Span,
  below: 0 | 1,
  figures: readonly { line: SetLine | undefined; right: number }[],
): Block {
  const { ink, isPage, size, lead, isFromRight } = sheet;
  const lines = ink.wrap(name, size, item.right - item.left);
  // A name of three lines with its figures below takes four leads: with a lead of 14 on a page, 4
  // x 14 + 6 = 62.
  const height = (lines.length + below) * lead + rowSpace(sheet);
  const [{ x, align }] = endsOf(item, isFromRight);
  return {
    height,
    part: 'row',
    draw(page, top) {
      const first = top - rowSpace(sheet) / 2 - size;
      lines.forEach((line, at) => {
        ink.put(page, line, x, first - at * lead, align);
      });
      // Stacked figures follow the last line of the name; figures in columns stand level with its
      // first.
      const y = below ? first - lines.length * lead : first;
      for (const { line, right } of figures) if (line) ink.put(page, line, right, y, 'right');
      if (isPage) drawRule(page, sheet, top - height, 0.3);
    },
  };
}

/** Behind the headings of a page. */
export function drawBand(page: PDFPage, sheet: Sheet, top: number, height: number): void {
  // A rectangle is placed by its lower edge, which is also where the rule runs.
  page.drawRectangle({ x: sheet.left, y: top - height, width: sheet.inner, height, color: BAND });
  drawRule(page, sheet, top - height, 0.8);
}

/**
 * Part of the height of a heading or row; half of it lies above the first line.
 */
const rowSpace = ({ isPage }: Sheet) => (isPage ? 6 : 3);
