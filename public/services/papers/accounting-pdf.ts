/*
 * Turns an accounting document into the bytes of an A4 PDF. The model is checked first, then its
 * cells and totals are put into written form, and the ink is prepared from the texts before
 * anything is measured. Heads, table rows, sums, notes and footer become blocks with known
 * heights, which the layout spreads over pages. Page numbers come last, when the number of pages
 * is known. The reading direction of the person's language decides on which side columns and texts
 * begin.
 */
import { PDFDocument } from 'pdf-lib';
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { isReadFromRight, say } from '../../core/phrases.ts';
import { type AccountingDocumentModel, holdsFigures } from '../../shared/accounting-document.ts';
import { embedLogo } from './letterhead.ts';
import { pageNumber } from './page-number.ts';
import type { PdfTextOptions } from './pdf-text.ts';
import { wrapText } from './pdf-text-wrap.ts';
import { SALE_PAPER } from './sale-document.ts';
import { footer, pageHead, sums } from './sale-pdf-blocks.ts';
import { type Ink, type SetLine, saleInk } from './sale-pdf-ink.ts';
import {
  type Block,
  drawRule,
  endsOf,
  gap,
  heightOf,
  layOut,
  lineBlock,
  type Sheet,
  sheetOf,
} from './sale-pdf-sheet.ts';
import { drawBand } from './sale-pdf-table.ts';
import { saleWords } from './sale-pdf-words.ts';
import { writtenCell, writtenDay, writtenTotals } from './written-document.ts';

/**
 * The edges between which a cell's text may stand, in points from the left of the page. The gap to
 * the neighbouring column is already taken off.
 */
interface Column {
  readonly left: number;
  readonly right: number;
  readonly isFigure: boolean;
}

const KINDS = ['statement', 'invoice', 'bill', 'voucher', 'purchase order', 'quotation', 'report'];
const MOST_COLUMNS = 6;
const MOST_ROWS = 10_000;

/** As the invoice of a sale, but its columns have given widths. */
const PAPER = { ...SALE_PAPER.a4, width: 595, height: 842, margin: 36, size: 9 };
const BODY = { left: PAPER.margin, right: PAPER.width - PAPER.margin };
/**
 * 595 less two margins of 36 gives 523 points, which the column widths have to fill.
 */
const BODY_WIDTH = BODY.right - BODY.left;
/** Below it stands the number of the page. */
const BOTTOM = PAPER.margin + 45;
const GAP = 10;
/**
 * Shared by the space above and below the text of a row, 3 points each.
 */
const ROW_SPACE = 6;

/**
 * Draws a document as A4 pages and gives the whole file. A factory that hands out the same PDF each time puts several
 * documents into one file, one after the other; each counts its own pages. Headings are in the person's language, and the
 * page is laid out as that is read.
 */
export async function renderAccountingPdf(
  model: AccountingDocumentModel,
  createPdf: () => Promise<PDFDocument> = () => PDFDocument.create(),
  options?: PdfTextOptions,
): Promise<Uint8Array<ArrayBuffer>> {
  // Comes before any drawing, so a refused model adds nothing to a PDF that is shared between
  // documents.
  checkModel(model);
  const { business, title, party, partyLines = [], currency, date = '', notes = '', identity } = model;
  const lines = (identity?.lines ?? []).map(String).filter(Boolean);
  const closing = identity?.footer ?? '';
  if (lines.length > 8 || lines.some((line) => line.length > 500) || closing.length > 500) refuseLetterhead();

  const words = saleWords();
  const facts = date ? [writtenDay(date)] : [];
  const headings = model.columns.map(say);
  const rows = model.rows.map((row) => row.map((cell, at) => writtenCell(cell, at, model)));
  const totals = writtenTotals(model).map((total) => ({ ...total, label: say(total.label) }));
  const pdf = await createPdf();
  // Gathers the texts of the pages for saleInk, which gets them before the first measurement. A
  // new text on the page belongs in this list too.
  const texts = [
    business,
    title,
    party,
    ...partyLines,
    currency,
    notes,
    closing,
    ...facts,
    ...lines,
    ...headings,
    ...rows.flat(),
  ];
  const sumTexts = totals.flatMap(({ label, amount }) => [label, amount]);
  const ink = await saleInk(pdf, [...texts, ...sumTexts, ...Object.values(words), pageNumber(1, 1)], options);
  const sheet = sheetOf(PAPER, ink, words);
  const columns = placeColumns(model);

  const head = { business, title, facts, party, currency, lines: [] };
  // The head for the following pages: it has no logo, letterhead lines or party details, so that
  // more rows fit.
  const repeated = pageHead(sheet, head, null);
  const heading = headingBlock(sheet, headings, columns);
  // Both parts come back on later pages, so together they may take at most 300 of the 842 points.
  // Otherwise little or no room would be left for rows.
  if (heightOf(repeated) + heading.height > 300) throw new Error('Document header is too tall for the PDF page');
  const logo = await embedLogo(pdf, identity?.logo ?? '');
  const first = pageHead(sheet, { ...head, lines, partyLines }, logo);
  // Logo, letterhead and party details may add at most 200 points to the head of the first page.
  if (heightOf(first) > heightOf(repeated) + 200) refuseLetterhead();

  const paragraphs = wrapText(notes, { width: BODY_WIDTH, measure: (text) => ink.line(text, sheet.small).width });
  const blocks = [
    ...first,
    heading,
    ...rows.map((row, down) => rowBlock(sheet, row, model.rows[down] ?? [], columns)),
    gap(ROW_SPACE),
    ...sums(sheet, totals),
    ...(notes ? [gap(14)] : []),
    ...(notes ? paragraphs : []).map(({ text, rtl }) => {
      // Each line of the notes starts on the side its own script is read from, and on a page read
      // from the right all of them start there.
      const [{ x, align }] = endsOf(sheet, rtl || sheet.isFromRight);
      return lineBlock(sheet, ink.line(text, sheet.small), 1.5, x, align);
    }),
    ...footer(sheet, closing),
  ];
  const pages = layOut(pdf, sheet, blocks, {
    height: PAPER.height,
    bottom: BOTTOM,
    // When the heading itself is the block that moves to a new page, only the page head is
    // repeated. Adding the heading as well would print it twice.
    again: ({ part }) => (part === 'heading' ? repeated : [...repeated, heading]),
    tooLong: 'Document row is too tall for the PDF page',
  });
  // Has to wait for the layout, because each number also names the total. The count covers this
  // document's pages only, even when the PDF holds others.
  for (const [at, page] of pages.entries()) {
    const number = ink.line(pageNumber(at + 1, pages.length), sheet.small);
    ink.put(page, number, sheet.end.x, PAPER.margin - 9, sheet.end.align);
  }
  // Copies the bytes into an array with an ArrayBuffer of its own, as the return type promises.
  return new Uint8Array(await pdf.save());
}

function headingBlock(sheet: Sheet, headings: readonly string[], columns: readonly Column[]): Block {
  const { ink, size, lead } = sheet;
  const cells = columns.map(({ left, right }, at) =>
    wrap(ink, headings[at] ?? '', size, right - left, { strong: true }),
  );
  // The cell with the most lines sets the height for all of them. The heading gets 2 points more
  // than a row.
  const height = Math.max(...cells.map((lines) => lines.length)) * lead + ROW_SPACE + 2;
  return {
    height,
    part: 'heading',
    draw(page, top) {
      drawBand(page, sheet, top, height);
      putCells(sheet, cells, columns, (line, x, down, align) => ink.put(page, line, x, top - down, align));
    },
  };
}

/**
 * Takes each row twice: as written for the reader, and as the model holds it, for figures that
 * don't fit in their written form.
 */
function rowBlock(sheet: Sheet, row: readonly string[], exact: readonly unknown[], columns: readonly Column[]): Block {
  const { ink, size, lead } = sheet;
  const cells = columns.map(({ left, right, isFigure }, at) => {
    const text = row[at] ?? '';
    // The largest amounts find room only without what keeps their thousands apart.
    const isTooWide = isFigure && ink.line(text, size).width > right - left;
    // A figure that is too wide falls back to the model's own text. The amount stays the same and
    // only its grouping is lost.
    return wrap(ink, isTooWide ? String(exact[at] ?? '') : text, size, right - left, { keepWords: isFigure });
  });
  const height = Math.max(...cells.map((lines) => lines.length)) * lead + ROW_SPACE;
  return {
    height,
    part: 'row',
    draw(page, top) {
      putCells(sheet, cells, columns, (line, x, down, align) => ink.put(page, line, x, top - down, align));
      // Drawn at the lower edge of the block, so the line lies between this row and the next.
      drawRule(page, sheet, top - height, 0.3);
    },
  };
}

type Put = (line: SetLine, x: number, down: number, align: 'left' | 'right') => void;

/** Figures end below one another. Texts begin where the paper is read from, in whatever language a name is. */
function putCells(
  { size, lead, isFromRight }: Sheet,
  cells: readonly (readonly SetLine[])[],
  columns: readonly Column[],
  put: Put,
): void {
  // Distances are counted down from the top of the block, and the caller subtracts them because
  // PDF heights grow upwards. At size 9 the first baseline lies 3 + 9 = 12 points down, and each
  // further line one lead lower.
  columns.forEach((column, at) => {
    const [{ x, align }] = endsOf(column, column.isFigure || isFromRight);
    cells[at]?.forEach((line, down) => {
      put(line, x, ROW_SPACE / 2 + size + down * lead, align);
    });
  });
}

/** Line by line as it was written. */
function wrap(
  ink: Ink,
  text: string,
  size: number,
  width: number,
  { strong = false, keepWords = false }: { readonly strong?: boolean; readonly keepWords?: boolean },
): SetLine[] {
  const measure = (part: string) => ink.line(part, size, strong).width;
  // Sets each wrapped piece with the same size and weight that measured it, so the widths still
  // hold. Fields present in both objects are taken from the wrapped line.
  return wrapText(text, { width, keepWords, measure }).map((line) => ({
    ...ink.line(line.text, size, strong),
    ...line,
  }));
}

/** Refuses what isn't whole or exact. */
export function checkModel(model: AccountingDocumentModel): void {
  // A missing model becomes an empty object, so it fails below as incomplete and not with a
  // TypeError here.
  const { kind, business, title, party, currency, columns, rows, amountColumns, totals } = model ?? {};
  const isComplete =
    KINDS.includes(kind) &&
    [business, title, party, currency].every((text) => typeof text === 'string' && text !== '') &&
    [columns, rows, amountColumns, totals].every(Array.isArray) &&
    columns.length >= 1 &&
    columns.length <= MOST_COLUMNS &&
    rows.length <= MOST_ROWS;
  if (!isComplete) throw new Error('Complete accounting document is unavailable');
  // Runs only after the first check, which has shown that these are arrays. Every row needs one
  // cell per column, every amount cell a signed decimal, and every total a pair of label and
  // amount. A document without rows passes.
  const isExact =
    rows.every((row) => Array.isArray(row) && row.length === columns.length) &&
    amountColumns.every((at) => Number.isInteger(at) && at >= 0 && at < columns.length) &&
    rows.every((row) => amountColumns.every((at) => isSignedDecimal(row[at]))) &&
    totals.every((total) => Array.isArray(total) && total.length === 2 && isSignedDecimal(total[1]));
  if (!isExact) throw new Error('Exact document amounts are unavailable');
}

/** Where each column stands. Its width leaves out the gap before the next one. */
function placeColumns(model: AccountingDocumentModel): Column[] {
  const { columns, columnWidths } = model;
  // A column without a given width gets an equal share: with four columns, 523 / 4 = 130.75
  // points.
  const widths = columns.map((_, at) => columnWidths?.[at] ?? BODY_WIDTH / columns.length);
  const total = widths.reduce((sum, width) => sum + width, 0);
  // Written as negated comparisons so that NaN is refused too. The sum may miss the body width by
  // one point, which leaves room for rounding.
  if (!widths.every((width) => width >= 35) || !(Math.abs(total - BODY_WIDTH) <= 1)) {
    throw new Error('Invalid PDF column widths');
  }
  const isFromRight = isReadFromRight();
  let before = 0;
  return widths.map((width, at) => {
    // Two equal columns of 261.5 points, read from the left, stand at 36 to 287.5 and 297.5 to
    // 559. Read from the right, the first stands at 307.5 to 559 and the second at 46 to 297.5, so
    // the gap lies on the left of each.
    const left = isFromRight ? BODY.right - before - width + GAP : BODY.left + before;
    before += width;
    // Read from the left, the last column has no neighbour to keep away from, so it runs to the
    // margin. This also absorbs the point of tolerance in the widths.
    const isLast = at === widths.length - 1 && !isFromRight;
    return { left, right: isLast ? BODY.right : left + width - GAP, isFigure: holdsFigures(model, at) };
  });
}

function refuseLetterhead(): never {
  throw new Error('Document letterhead is too long');
}
