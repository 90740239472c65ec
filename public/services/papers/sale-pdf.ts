/*
 * Makes the bytes of a PDF from a saved sale. The steps depend on each other: the texts are
 * gathered first because the fonts are chosen for them, the ink then measures the blocks, and the
 * heights of the blocks decide how long a roll is and how many pages there are. Page numbers come
 * last, when the count is known.
 */
import { PDFDocument, type PDFPage, radians, rgb } from 'pdf-lib';
import { say } from '../../core/phrases.ts';
import { embedLogo } from './letterhead.ts';
import { pageNumber } from './page-number.ts';
import type { PdfTextOptions } from './pdf-text.ts';
import { SALE_PAPER, type SaleDocument } from './sale-document.ts';
import { footer, pageHead, rollHead, totals } from './sale-pdf-blocks.ts';
import { saleInk } from './sale-pdf-ink.ts';
import { type Block, heightOf, layOut, type Sheet, sheetOf } from './sale-pdf-sheet.ts';
import { itemTable } from './sale-pdf-table.ts';
import { type SaleWords, saleWords, withoutColon } from './sale-pdf-words.ts';
import { saleSums, saleTitle } from './sale-reading.ts';
import { writtenAmount, writtenDay } from './written-document.ts';

/** The tallest page, in points, that readers of PDFs take. */
export const MAX_PAGE = 14_400;

/** For the number of the page, above the lower margin. */
const NUMBER_SPACE = 16;
const FAINT = rgb(0.85, 0.85, 0.85);
const TILT = Math.PI / 6;

/** Draws a sale on its paper: an invoice on A4, a receipt on a roll. */
export async function renderSalePdf(
  document: SaleDocument,
  createPdf: () => Promise<PDFDocument> = () => PDFDocument.create(),
  options?: PdfTextOptions,
): Promise<Uint8Array<ArrayBuffer>> {
  // A missing document gets the error below too, instead of failing while it is taken apart.
  const { kind, lines: saved } = document ?? {};
  if (!(kind === 'invoice' || kind === 'receipt') || !Array.isArray(saved)) {
    throw new Error('Complete sale document is unavailable');
  }
  // With their thousands apart, but on the narrowest roll, which has no room for that.
  const write = (amount: string) => (document.paper === '58mm' ? amount : writtenAmount(amount, document));
  // Copies, so the saved document keeps its plain amounts; the sums below are read from it and
  // written separately.
  const lines = saved.map((line) => ({ ...line, rate: write(line.rate), amount: write(line.amount) }));
  const title = say(saleTitle(kind, document.isVoid)).toUpperCase();
  const words = saleWords();
  const pdf = await createPdf();
  const { business, number, party, method, letterhead, taxClassification } = document;
  const own = [business, number, party, method, ...document.partyLines, ...letterhead.lines, letterhead.footer];
  // Only the total carries the currency and is marked to stand larger between rules.
  const sums = saleSums(document).map(({ of, label, amount }) =>
    of === 'total'
      ? { label: words.total, amount: `${document.currency} ${write(amount)}`, isTotal: true }
      : { label: withoutColon(label), amount: write(amount) },
  );
  const facts = document.facts.map(([label, value]) => `${withoutColon(label)} ${value}`);
  const labels = [taxClassification, ...sums.map(({ label }) => label), ...facts, ...Object.values(words)];
  // What is printed should be listed here, since the fonts are set up from this list. One sample
  // stands for the page numbers, whose count isn't known yet.
  const written = [...own, title, pageNumber(1, 1), ...labels];
  const ink = await saleInk(pdf, [...written, ...lines.map(({ name }) => name)], options);
  // The paper decides between page and roll from here on, not the kind of the sale.
  const sheet = sheetOf(SALE_PAPER[document.paper], ink, words);
  const logo = sheet.isPage ? await embedLogo(pdf, letterhead.logo) : null;
  // The order here is the order on the paper.
  const blocks = [
    ...(sheet.isPage ? pageHead(sheet, headOf(document, title, words, facts), logo) : rollHead(sheet, title, document)),
    ...itemTable(sheet, lines),
    totals(sheet, taxClassification, sums),
    ...footer(sheet, letterhead.footer),
  ];
  drawPages(pdf, sheet, blocks, { name: `${title} ${number}`, isVoid: document.isVoid });
  return new Uint8Array(await pdf.save());
}

/**
 * The rest of the document is spread first so that the written facts replace its own pairs of
 * label and value.
 */
const headOf = (
  { number, date, letterhead, ...document }: SaleDocument,
  title: string,
  words: SaleWords,
  facts: readonly string[],
) => ({
  ...document,
  title,
  lines: letterhead.lines,
  facts: [`${words.number} ${number}`, `${words.date} ${writtenDay(date)}`, ...facts],
  partyLabel: words.billTo,
});

function drawPages(
  pdf: PDFDocument,
  sheet: Sheet,
  blocks: readonly Block[],
  { name, isVoid }: { name: string; isVoid: boolean },
) {
  const { left: margin, isPage } = sheet;
  // Rounded up so the blocks fit on one roll: 400.3 of content with margins of 10 gives 421.
  const length = Math.ceil(heightOf(blocks) + 2 * margin);
  // A roll longer than the limit is split like a document of pages, and then needs numbers and
  // room for them.
  const isNumbered = isPage || length > MAX_PAGE;
  const heading = blocks.filter(({ part }) => part === 'heading');
  const pages = layOut(pdf, sheet, blocks, {
    height: isPage ? SALE_PAPER.a4.height : Math.min(length, MAX_PAGE),
    // Sums of fractions miss whole points by a hair.
    bottom: margin + (isNumbered ? NUMBER_SPACE : 0) - 0.01,
    // Only a row brings the headings again; sums or a footer that move to a new page start it
    // without them.
    again: ({ part }) => (part === 'row' ? heading : []),
    // Drawn as the page begins, so what follows is written over it.
    begin: (page) => isVoid && stamp(page, sheet),
    tooLong: 'A document line is too long for one PDF page',
  });
  if (!isNumbered) return;
  // Done after the layout, because each number also names how many pages there are.
  for (const [at, page] of pages.entries()) numberPage(page, sheet, name, pageNumber(at + 1, pages.length));
}

function numberPage(page: PDFPage, { ink, left, start, end, small }: Sheet, name: string, number: string): void {
  // The baseline lies on the lower margin, in the space that was kept free of blocks.
  ink.put(page, ink.line(name, small), start.x, left, start.align);
  ink.put(page, ink.line(number, small), end.x, left, end.align);
}

/** Across the page, under everything that is written on it. */
function stamp(page: PDFPage, { ink, left, inner }: Sheet): void {
  // Width grows in step with size, so measuring at size 1 gives the size at which the word fills
  // 80% of the inner width.
  const size = (inner * 0.8) / ink.line('VOID', 1, true).width;
  const word = ink.line('VOID', size, true);
  const { width, height } = page.getSize();
  // Halves, since the word is moved back by half its length to centre it.
  const [along, up] = [Math.cos(TILT) / 2, Math.sin(TILT) / 2];
  const capital = size * 0.72;
  // Text turns around the start of its baseline, so that point is moved back by half the word and
  // half its capital height. The middle lies halfway down a page, but on a long roll only as far
  // down as the paper is wide: 164 points on one of 164 by 600.
  page.drawText(word.text, {
    x: left + inner / 2 - word.width * along + capital * up,
    y: height - Math.min(height / 2, width) - word.width * up - capital * along,
    size,
    font: word.latin,
    color: FAINT,
    rotate: radians(TILT),
  });
}
