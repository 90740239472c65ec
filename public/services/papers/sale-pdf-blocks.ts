/*
 * Builds the blocks that stand around the items of a sale: the head of a roll or of a page, the
 * sums and the footer. Texts are wrapped and measured with the ink of the sheet while a block is
 * built, so its height is known before any page exists. Drawing waits in the closures until the
 * layout calls them with the top of their place, and y shrinks down the page. Lines that come from
 * wrapping may be parted by a page break, while those put into one pile move together.
 */
import type { PDFImage, PDFPage } from 'pdf-lib';
import { factLines } from './paper-source.ts';
import type { SaleDocument } from './sale-document.ts';
import { mustFit } from './sale-pdf-ink.ts';
import { type Block, centered, drawRule, endsOf, gap, lineBlock, pile, ruled, type Sheet } from './sale-pdf-sheet.ts';
import { writtenDay } from './written-document.ts';

export interface SaleLogo {
  readonly image: PDFImage;
  readonly width: number;
  readonly height: number;
}

/** What stands above the items on a roll. */
export function rollHead(sheet: Sheet, title: string, document: SaleDocument): Block[] {
  const { ink, start, end, inner, size, small, lead, words } = sheet;
  const number = ink.line(`${words.number} ${document.number}`, size);
  // Measured but never drawn: it is the least space that must stay between number and date.
  const space = ink.line('  ', size);
  const fits = ({ width }: typeof number) => number.width + space.width + width <= inner;
  // In order of preference, since the first day that fits beside the number is taken.
  const written = [document.soldOn, document.date].map((day) => ink.line(writtenDay(day), size));
  // Beside a long number only the day finds room, or its figures.
  const date = written.find(fits) ?? ink.line(document.date, size);
  // The plain date was not tested by `fits`, so a number too long even for that ends the call here
  // instead of overlapping.
  mustFit(inner, number, space, date);
  // The spread keeps the ratio of the sheet for other sizes: with size 10 and lead 14, a text of
  // size 9 gets 9 x 14 / 10 = 12.6 points.
  const plain = (text: string, textSize: number) =>
    ink.wrap(text, textSize, inner).map((line) => lineBlock(sheet, line, lead / size, start.x, start.align));
  return [
    ...centered(sheet, document.business, sheet.name, { strong: true, spread: 1.25 }),
    ...document.letterhead.lines.flatMap((line) => centered(sheet, line, small)),
    gap(4),
    ...centered(sheet, title, sheet.title, { strong: true, spread: 1.3 }),
    {
      height: lead,
      // Both share one baseline and start from opposite edges, which works only because their
      // widths were checked together above.
      draw(page, top) {
        ink.put(page, number, start.x, top - size, start.align);
        ink.put(page, date, end.x, top - size, end.align);
      },
    },
    ...plain(`${words.customer}: ${document.party}`, size),
    ...(document.method ? plain(`${words.payment}: ${document.method}`, size) : []),
    ...factLines(document.facts).flatMap((fact) => plain(fact, size)),
    ...plain(`${words.currency} ${document.currency}`, small),
    ruled(sheet, 5, 0.6),
  ];
}

/** What a page of any paper begins with. */
export interface PageHead {
  readonly business: string;
  /** Below its name. */
  readonly lines: readonly string[];
  readonly title: string;
  /** Below the title, such as number and day. */
  readonly facts: readonly string[];
  /** Such as "Bill to". */
  readonly partyLabel?: string;
  readonly party: string;
  /** Below their name. */
  readonly partyLines?: readonly string[];
  readonly currency: string;
}

/** The letterhead stands on the side from which the paper or its name is read, the title opposite. */
export function pageHead(sheet: Sheet, head: PageHead, logo: SaleLogo | null): Block[] {
  const { ink, left, right, inner, size, small, words } = sheet;
  // A business name read from the right turns the whole head around, even on a paper that is
  // otherwise read from the left. Use this value here, not the one of the sheet.
  const isFromRight = sheet.isFromRight || ink.rtl(head.business);
  const [start, end] = endsOf(sheet, isFromRight);
  // With an inner width of 500, the near side gets 290, the far side 200, and 10 stay free between
  // them.
  const width = inner * 0.58;
  const near = { ...start, width };
  const far = { ...end, width: inner - width - 10 };
  // Wraps to the width of its own side, so the two columns can't run into each other. The spread
  // is a multiple of the text's own size here.
  const lines = (side: typeof near | typeof far, text: string, textSize: number, spread: number, strong = false) =>
    ink.wrap(text, textSize, side.width, strong).map((line) => lineBlock(sheet, line, spread, side.x, side.align));

  const letterhead = pile([
    ...(logo ? [logoBlock(logo, isFromRight ? right - logo.width : left)] : []),
    ...lines(near, head.business, sheet.name, 1.25, true),
    ...head.lines.flatMap((line) => lines(near, line, small, 1.4)),
  ]);
  // A number that finds no room beside the name of its paper stands below it.
  const isLong = ink.line(head.title, sheet.title, true).width > far.width;
  // The separator is dropped: "A · B" becomes the lines "A" and "B". A long title without it stays
  // one part and is only wrapped.
  const title = isLong ? head.title.split(' · ') : [head.title];
  const name = pile([
    ...title.flatMap((part) => lines(far, part, sheet.title, 1.3, true)),
    ...head.facts.flatMap((fact) => lines(far, fact, size, 1.5)),
  ]);
  const party = pile([
    ...(head.partyLabel ? lines(near, head.partyLabel, small, 1.4) : []),
    ...lines(near, head.party, size + 1, 1.35, true),
    ...(head.partyLines ?? []).flatMap((line) => lines(near, line, small, 1.4)),
  ]);
  const currency = pile(lines(far, `${words.currency} ${head.currency}`, small, 1.4));
  // The rule follows the taller of the two piles, because `beside` takes the greater height.
  return [beside(letterhead, name), ruled(sheet, 14, 1), beside(party, currency), gap(10)];
}

/** What the items of a sale come to. */
export function totals(sheet: Sheet, taxClassification: string, all: readonly Sum[]): Block {
  const { ink, inner, small, words } = sheet;
  // Without a classification this stays empty, so its label is never printed alone.
  const classification = taxClassification && `${words.taxStatus} ${taxClassification}`;
  // One pile, so a page break can't part the total from the sums above it.
  return pile([
    gap(6),
    ...(classification ? ink.wrap(classification, small, inner) : []).map((line) =>
      lineBlock(sheet, line, 1.4, sheet.start.x, sheet.start.align),
    ),
    ...sums(sheet, all),
    gap(4),
  ]);
}

/**
 * The amount is finished text and is printed as given; any currency or separators must already be
 * in it.
 */
export interface Sum {
  readonly label: string;
  readonly amount: string;
  /** What all comes to: it stands larger, between two rules. */
  readonly isTotal?: boolean;
}

/** Amounts in a column of their own below those of the items, with their names beside them. */
export function sums(sheet: Sheet, all: readonly Sum[]): Block[] {
  const { ink, isPage, left, right, inner, size, lead, isFromRight } = sheet;
  const grand = size + (isPage ? 3 : 2);
  // Every sum is measured before one is placed, since the column is as wide as the widest of them.
  const set = all.map(({ label, amount, isTotal = false }) => {
    const textSize = isTotal ? grand : size;
    const [name, space, figure] = [label, '  ', amount].map((text) => ink.line(text, textSize, isTotal));
    // An empty text still gives a line object, so this tests that three lines were set, not that
    // they say something.
    if (!name || !space || !figure) throw new Error('A sum without its amount');
    mustFit(inner, name, space, figure);
    return { name, figure, isTotal, textSize, width: name.width + space.width + figure.width };
  });
  // On a page, with 500 inside the margins, sums up to 180 wide get a column of 250, and one of
  // 280 widens it to 280. The check above keeps each sum within the inner width, so the column
  // can't cross a margin.
  const width = isPage ? Math.max(Math.min(250, inner), ...set.map((one) => one.width)) : inner;
  const box = isFromRight ? { left, right: left + width } : { left: right - width, right };
  const [start] = endsOf(box, isFromRight);
  // Their points stand below one another, from whichever side the paper is read.
  const figuresEnd = isFromRight ? left + Math.max(...set.map(({ figure }) => figure.width)) : right;
  return set.map(({ name, figure, isTotal, textSize }) => {
    const write = (page: PDFPage, top: number) => {
      ink.put(page, name, start.x, top - textSize, start.align);
      ink.put(page, figure, figuresEnd, top - textSize, 'right');
    };
    if (!isTotal) return { height: lead, draw: write };
    return {
      height: grand * 1.9,
      // With a grand size of 13 the block is 24.7 high: the rules lie 2.6 and 22.1 below its top,
      // and the baseline 17.55.
      draw(page, top) {
        drawRule(page, box, top - grand * 0.2, 1);
        write(page, top - grand * 0.35);
        drawRule(page, box, top - grand * 1.7, 1);
      },
    };
  });
}

export function footer(sheet: Sheet, text: string): Block[] {
  // No blocks at all, so that an empty footer doesn't leave its gap behind.
  if (!text) return [];
  return [gap(sheet.isPage ? 14 : 6), ...centered(sheet, text, sheet.small)];
}

function logoBlock({ image, width, height }: SaleLogo, x: number): Block {
  // An image is placed by its lower left corner, hence the height taken off the top. The 6 points
  // more are space below it.
  return { height: height + 6, draw: (page, top) => page.drawImage(image, { x, y: top - height, width, height }) };
}

function beside(one: ReturnType<typeof pile>, other: ReturnType<typeof pile>): Block {
  return {
    height: Math.max(one.height, other.height),
    // Both start from the same top; the shorter one leaves its space empty below.
    draw(page, top) {
      one.draw(page, top);
      other.draw(page, top);
    },
  };
}
