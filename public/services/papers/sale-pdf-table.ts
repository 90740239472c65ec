import { rgb } from 'pdf-lib';
import type { SaleDocument } from './sale-document.ts';
import { mustFit, type SetLine } from './sale-pdf-ink.ts';
import { type Block, drawRule, type Sheet } from './sale-pdf-sheet.ts';

const BAND = rgb(0.93, 0.93, 0.93);

/** Figures that end at the same place. */
interface Column {
  readonly heading: SetLine;
  readonly cells: readonly SetLine[];
  readonly width: number;
  readonly right: number;
}

/** The items, with their figures beside them, or below them where the paper is too narrow for that. */
export function itemTable(sheet: Sheet, { lines }: SaleDocument): Block[] {
  const { ink, isPage, left, right, size } = sheet;
  const spacing = isPage ? 10 : 4;
  const column = (title: string, texts: readonly string[], place: (width: number) => number): Column => {
    const heading = ink.line(title, size, true);
    const cells = texts.map((text) => ink.line(text, size));
    const width = cells.reduce((widest, cell) => Math.max(widest, cell.width), heading.width);
    return { heading, cells, width, right: place(width) };
  };
  const before = (next: Column) => () => next.right - next.width - spacing;
  const amounts = column(
    'Amount',
    lines.map(({ amount }) => amount),
    () => right,
  );
  const rates = column(
    'Rate',
    lines.map(({ rate }) => rate),
    before(amounts),
  );
  const quantities = column(
    'Qty',
    lines.map(({ shownQty }) => shownQty),
    before(rates),
  );
  const numbers = column(
    '#',
    lines.map((_, at) => String(at + 1)),
    (width) => left + width,
  );
  const item = { left: isPage ? numbers.right + spacing : left, right: before(quantities)() };
  if (item.right - item.left < (isPage ? 140 : 64)) return stackedTable(sheet, lines, amounts);

  const columns = [...(isPage ? [numbers] : []), quantities, rates, amounts];
  return [
    headingBlock(sheet, ink.line('Item', size, true), item.left, columns),
    ...lines.map(({ name }, at) => {
      const figures = columns.map((figure) => ({ line: figure.cells[at], right: figure.right }));
      return rowBlock(sheet, name, item, 0, figures);
    }),
  ];
}

function stackedTable(sheet: Sheet, lines: SaleDocument['lines'], amounts: Column): Block[] {
  const { ink, left, right, inner, size } = sheet;
  return [
    headingBlock(sheet, ink.line('Item · Qty x Rate', size, true), left, [amounts]),
    ...lines.map(({ name, shownQty, rate, amount }) => {
      const [product, total] = [ink.line(`${shownQty} x ${rate}`, size), ink.line(amount, size)];
      mustFit(inner - 6, product, ink.line('   ', size), total);
      return rowBlock(sheet, name, { left, right }, 1, [
        { line: product, right: left + product.width },
        { line: total, right },
      ]);
    }),
  ];
}

function headingBlock(sheet: Sheet, item: SetLine, itemLeft: number, columns: readonly Column[]): Block {
  const { ink, isPage, left, inner, size, lead } = sheet;
  const height = lead + rowSpace(sheet) + 2;
  return {
    height,
    part: 'heading',
    draw(page, top) {
      if (isPage) page.drawRectangle({ x: left, y: top - height, width: inner, height, color: BAND });
      const y = top - rowSpace(sheet) / 2 - size;
      ink.put(page, item, itemLeft, y);
      for (const { heading, right } of columns) ink.put(page, heading, right, y, 'right');
      drawRule(page, sheet, top - height, isPage ? 0.8 : 0.6);
    },
  };
}

/** `below` is how many lines under the name the figures stand: none, or one for a stacked item. */
function rowBlock(
  sheet: Sheet,
  name: string,
  item: { left: number; right: number },
  below: 0 | 1,
  figures: readonly { line: SetLine | undefined; right: number }[],
): Block {
  const { ink, isPage, size, lead } = sheet;
  const lines = ink.wrap(name, size, item.right - item.left);
  const height = (lines.length + below) * lead + rowSpace(sheet);
  return {
    height,
    part: 'row',
    draw(page, top) {
      const first = top - rowSpace(sheet) / 2 - size;
      lines.forEach((line, at) => {
        ink.put(page, line, line.rtl ? item.right : item.left, first - at * lead, line.rtl ? 'right' : 'left');
      });
      const y = below ? first - lines.length * lead : first;
      for (const { line, right } of figures) if (line) ink.put(page, line, right, y, 'right');
      if (isPage) drawRule(page, sheet, top - height, 0.3);
    },
  };
}

const rowSpace = ({ isPage }: Sheet) => (isPage ? 6 : 3);
