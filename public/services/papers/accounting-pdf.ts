import { PDFDocument, type PDFImage, type PDFPage, rgb } from 'pdf-lib';
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { isReadFromRight, say } from '../../core/phrases.ts';
import { type AccountingDocumentModel, holdsFigures } from '../../shared/accounting-document.ts';
import { embedLogo } from './letterhead.ts';
import { pageNumber } from './page-number.ts';
import { type PdfTextFonts, type PdfTextOptions, pdfTextFonts } from './pdf-text.ts';
import { type TextLine, wrapText } from './pdf-text-wrap.ts';
import { writtenAmount, writtenCell, writtenDay } from './written-document.ts';

/** How lines of one kind are set, in points. */
interface Setting {
  readonly size: number;
  /** From one baseline to the next. */
  readonly step: number;
  readonly after: number;
}

/** From where to where a line may reach. */
interface Span {
  readonly left: number;
  readonly right: number;
}

interface Column extends Span {
  readonly heading: readonly TextLine[];
  readonly isFigure: boolean;
}

interface Logo {
  readonly image: PDFImage;
  readonly width: number;
  readonly height: number;
}

/** What stands above the rows. The letterhead and the logo are on the first page only. */
interface Head {
  readonly logo: Logo | null;
  readonly logoLeft: number;
  /** Beside the logo. */
  readonly firstSpan: Span;
  readonly firstBusiness: readonly TextLine[];
  readonly letterhead: readonly TextLine[];
  readonly business: readonly TextLine[];
  readonly title: readonly TextLine[];
  readonly party: readonly TextLine[];
  readonly scope: readonly TextLine[];
}

const KINDS = ['statement', 'invoice', 'bill', 'voucher', 'purchase order', 'quotation', 'report'];
const MOST_COLUMNS = 6;
const MOST_ROWS = 10_000;

const PAGE = { width: 595, height: 842 };
const MARGIN = 36;
const BODY: Span = { left: MARGIN, right: PAGE.width - MARGIN };
const BODY_WIDTH = BODY.right - BODY.left;
const TOP = PAGE.height - MARGIN;
/** Below it stands the number of the page. */
const BOTTOM = MARGIN + 45;
const GAP = 10;
const BLACK = rgb(0, 0, 0);

const BUSINESS: Setting = { size: 14, step: 18, after: 8 };
const LETTERHEAD: Setting = { size: 8, step: 11, after: 8 };
const TITLE: Setting = { size: 12, step: 14, after: 8 };
const PARTY: Setting = { size: 10, step: 12, after: 6 };
const SCOPE: Setting = { size: 9, step: 12, after: 20 };
const HEADING: Setting = { size: 9, step: 12, after: 24 };
const CELL: Setting = { size: 9, step: 14, after: 6 };
const TOTAL: Setting = { size: 9, step: 17, after: 0 };
const NOTES: Setting = { size: 8, step: 14, after: 0 };
const FOOTER: Setting = { size: 8, step: 11, after: 0 };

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
  checkModel(model);
  const { business, title, party, currency, date = '', notes = '', identity } = model;
  const lines = (identity?.lines ?? []).map(String).filter(Boolean);
  const footer = identity?.footer ?? '';
  if (lines.length > 8 || lines.some((line) => line.length > 500) || footer.length > 500) refuseLetterhead();

  const scope = `${writtenDay(date)}  ${currency}`;
  const rows = model.rows.map((row) => row.map((cell, at) => writtenCell(cell, at, model)));
  const headings = model.columns.map(say);
  const totals = model.totals.map(([label, amount]) => `${say(label)}  ${currency} ${writtenAmount(amount, model)}`);
  const texts = [
    business,
    title,
    party,
    scope,
    notes,
    ...lines,
    footer,
    ...headings,
    ...rows.flat(),
    ...totals,
    pageNumber(1, 1),
  ];
  const pdf = await createPdf();
  const fonts = await pdfTextFonts(pdf, texts, options);
  const wrap = (text: string, { size }: Setting, width = BODY_WIDTH, keepWords = false) =>
    wrapText(text, { width, keepWords, measure: (part) => fonts.width(part, size) });

  const columns = placeColumns(model).map((column, at) => ({
    ...column,
    heading: wrap(headings[at] ?? '', HEADING, column.right - column.left),
  }));
  const logo = await embedLogo(pdf, identity?.logo ?? '');
  const isFromRight = isReadFromRight() || fonts.rtl(business);
  const firstSpan = besideLogo(logo, isFromRight);
  const firstWidth = firstSpan.right - firstSpan.left;
  const letterhead = lines.flatMap((line) => wrap(line, LETTERHEAD, firstWidth));
  if (letterhead.length > 12) refuseLetterhead();
  const head: Head = {
    logo,
    logoLeft: isFromRight ? BODY.left : BODY.right - (logo?.width ?? 0),
    firstSpan,
    firstBusiness: wrap(business, BUSINESS, firstWidth),
    letterhead,
    business: wrap(business, BUSINESS),
    title: wrap(title, TITLE),
    party: wrap(party, PARTY),
    scope: wrap(scope, SCOPE),
  };
  const headingLines = Math.max(...columns.map(({ heading }) => heading.length));
  if (head.business.length > 6 || head.title.length > 6 || head.party.length > 10 || headingLines > 10) {
    throw new Error('Document header is too tall for the PDF page');
  }

  const sheets = new Sheets(pdf, fonts, head, columns);
  rows.forEach((row, down) => {
    sheets.writeRow(
      row.map((cell, at) => {
        const { left, right, isFigure } = columns[at] ?? { ...BODY, isFigure: false };
        // The largest amounts find room only without what keeps their thousands apart.
        const isTooWide = isFigure && fonts.width(cell, CELL.size) > right - left;
        return wrap(isTooWide ? String(model.rows[down]?.[at] ?? '') : cell, CELL, right - left, isFigure);
      }),
    );
  });
  for (const total of totals) sheets.writeBelow(wrap(total, TOTAL, BODY_WIDTH, true), TOTAL);
  if (notes) sheets.writeBelow(wrap(notes, NOTES), NOTES);
  if (footer) sheets.writeBelow(wrap(footer, FOOTER), FOOTER);
  sheets.number();
  return new Uint8Array(await pdf.save());
}

/** The pages of one document, written from the top down. */
class Sheets {
  private readonly pages: PDFPage[] = [];
  private page: PDFPage;
  /** The baseline of what comes next. */
  private y = TOP;
  private readonly isFromRight = isReadFromRight();

  constructor(
    private readonly pdf: PDFDocument,
    private readonly fonts: PdfTextFonts,
    private readonly head: Head,
    private readonly columns: readonly Column[],
  ) {
    this.page = this.startPage();
  }

  writeRow(cells: readonly (readonly TextLine[])[]): void {
    const height = Math.max(...cells.map((lines) => lines.length)) * CELL.step + CELL.after;
    if (this.y - height < BOTTOM) this.startPage();
    if (this.y - height < BOTTOM) throw new Error('Document row is too tall for the PDF page');
    this.writeCells(cells, CELL);
    this.y -= height;
  }

  /** What follows the rows, line by line over as many pages as it takes. */
  writeBelow(lines: readonly TextLine[], setting: Setting): void {
    for (const line of lines) {
      if (this.y < BOTTOM) this.startPage();
      this.write([line], setting);
    }
  }

  number(): void {
    this.pages.forEach((page, at) => {
      this.fonts.draw(page, pageNumber(at + 1, this.pages.length), { x: BODY.right - 65, y: MARGIN - 9, size: 8 });
    });
  }

  private startPage(): PDFPage {
    const { head } = this;
    this.page = this.pdf.addPage([PAGE.width, PAGE.height]);
    this.y = TOP;
    if (this.pages.push(this.page) === 1) this.writeLetterhead(head);
    else this.write(head.business, BUSINESS);
    this.write(head.title, TITLE);
    this.write(head.party, PARTY);
    this.write(head.scope, SCOPE);
    this.writeHeadings();
    return this.page;
  }

  private writeLetterhead({ logo, logoLeft, firstSpan, firstBusiness, letterhead }: Head): void {
    this.write(firstBusiness, BUSINESS, firstSpan);
    if (letterhead.length > 0) {
      this.y += BUSINESS.after;
      this.write(letterhead, LETTERHEAD, firstSpan);
    }
    if (!logo) return;
    const { image, width, height } = logo;
    this.page.drawImage(image, { x: logoLeft, y: TOP + 12 - height, width, height });
    this.y = Math.min(this.y, TOP - height - 6);
  }

  private writeHeadings(): void {
    const headings = this.columns.map(({ heading }) => heading);
    this.writeCells(headings, HEADING);
    const lowest = this.y - (Math.max(...headings.map((lines) => lines.length)) - 1) * HEADING.step;
    const [start, end] = [BODY.left, BODY.right].map((x) => ({ x, y: lowest - 6 }));
    if (start && end) this.page.drawLine({ start, end, thickness: 0.7, color: BLACK });
    this.y = lowest - HEADING.after;
    if (this.y < BOTTOM + 20) throw new Error('Document header leaves no room for PDF content');
  }

  private write(lines: readonly TextLine[], { size, step, after }: Setting, span = BODY): void {
    for (const line of lines) {
      this.put(line, this.y, size, span, line.rtl);
      this.y -= step;
    }
    this.y -= after;
  }

  private writeCells(cells: readonly (readonly TextLine[])[], { size, step }: Setting): void {
    this.columns.forEach((column, at) => {
      cells[at]?.forEach((line, down) => {
        this.put(line, this.y - down * step, size, column, column.isFigure || line.rtl);
      });
    });
  }

  private put({ text, rtl }: TextLine, y: number, size: number, { left, right }: Span, isAtRight: boolean): void {
    const x = isAtRight || this.isFromRight ? right - this.fonts.width(text, size) : left;
    this.fonts.draw(this.page, text, { x, y, size, rtl });
  }
}

/** Refuses what isn't whole or exact. */
export function checkModel(model: AccountingDocumentModel): void {
  const { kind, business, title, party, currency, columns, rows, amountColumns, totals } = model ?? {};
  const isComplete =
    KINDS.includes(kind) &&
    [business, title, party, currency].every((text) => typeof text === 'string' && text !== '') &&
    [columns, rows, amountColumns, totals].every(Array.isArray) &&
    columns.length >= 1 &&
    columns.length <= MOST_COLUMNS &&
    rows.length <= MOST_ROWS;
  if (!isComplete) throw new Error('Complete accounting document is unavailable');
  const isExact =
    rows.every((row) => Array.isArray(row) && row.length === columns.length) &&
    amountColumns.every((at) => Number.isInteger(at) && at >= 0 && at < columns.length) &&
    rows.every((row) => amountColumns.every((at) => isSignedDecimal(row[at]))) &&
    totals.every((total) => Array.isArray(total) && total.length === 2 && isSignedDecimal(total[1]));
  if (!isExact) throw new Error('Exact document amounts are unavailable');
}

/** The columns without the gap at their right. */
function placeColumns(model: AccountingDocumentModel) {
  const { columns, columnWidths } = model;
  const widths = columns.map((_, at) => columnWidths?.[at] ?? BODY_WIDTH / columns.length);
  const total = widths.reduce((sum, width) => sum + width, 0);
  if (!widths.every((width) => width >= 35) || !(Math.abs(total - BODY_WIDTH) <= 1)) {
    throw new Error('Invalid PDF column widths');
  }
  const isFromRight = isReadFromRight();
  let before = 0;
  return widths.map((width, at) => {
    const left = isFromRight ? BODY.right - before - width + GAP : BODY.left + before;
    before += width;
    return { left, right: left + width - GAP, isFigure: holdsFigures(model, at) };
  });
}

function besideLogo(logo: Logo | null, isLogoLeft: boolean): Span {
  if (!logo) return BODY;
  const taken = logo.width + GAP;
  return isLogoLeft ? { ...BODY, left: BODY.left + taken } : { ...BODY, right: BODY.right - taken };
}

function refuseLetterhead(): never {
  throw new Error('Document letterhead is too long');
}
