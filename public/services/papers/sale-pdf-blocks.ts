import type { PDFImage } from 'pdf-lib';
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
  const space = ink.line('  ', size);
  const written = ink.line(writtenDay(document.date), size);
  // Beside a long number only the figures of the day find room.
  const date = number.width + space.width + written.width <= inner ? written : ink.line(document.date, size);
  mustFit(inner, number, space, date);
  const plain = (text: string, textSize: number) =>
    ink.wrap(text, textSize, inner).map((line) => lineBlock(sheet, line, lead / size, start.x, start.align));
  return [
    ...centered(sheet, document.business, sheet.name, { strong: true, spread: 1.25 }),
    ...document.letterhead.lines.flatMap((line) => centered(sheet, line, small)),
    gap(4),
    ...centered(sheet, title, sheet.title, { strong: true, spread: 1.3 }),
    {
      height: lead,
      draw(page, top) {
        ink.put(page, number, start.x, top - size, start.align);
        ink.put(page, date, end.x, top - size, end.align);
      },
    },
    ...plain(`${words.customer}: ${document.party}`, size),
    ...plain(`${words.currency} ${document.currency}`, small),
    ruled(sheet, 5, 0.6),
  ];
}

/** What stands above the items on A4: the letterhead on the side from which the paper or its name is read, the title opposite. */
export function pageHead(sheet: Sheet, title: string, document: SaleDocument, logo: SaleLogo | null): Block[] {
  const { ink, left, right, inner, size, small, words } = sheet;
  const isFromRight = sheet.isFromRight || ink.rtl(document.business);
  const [start, end] = endsOf(sheet, isFromRight);
  const width = inner * 0.58;
  const near = { ...start, width };
  const far = { ...end, width: inner - width - 10 };
  const lines = (side: typeof near | typeof far, text: string, textSize: number, spread: number, strong = false) =>
    ink.wrap(text, textSize, side.width, strong).map((line) => lineBlock(sheet, line, spread, side.x, side.align));

  const letterhead = pile([
    ...(logo ? [logoBlock(logo, isFromRight ? right - logo.width : left)] : []),
    ...lines(near, document.business, sheet.name, 1.25, true),
    ...document.letterhead.lines.flatMap((line) => lines(near, line, small, 1.4)),
  ]);
  const name = pile([
    ...lines(far, title, sheet.title, 1.3, true),
    ...lines(far, `${words.number} ${document.number}`, size, 1.5),
    ...lines(far, `${words.date} ${writtenDay(document.date)}`, size, 1.5),
    ...(document.due ? lines(far, `${words.due} ${writtenDay(document.due)}`, size, 1.5) : []),
  ]);
  const party = pile([...lines(near, words.billTo, small, 1.4), ...lines(near, document.party, size + 1, 1.35, true)]);
  const currency = pile(lines(far, `${words.currency} ${document.currency}`, small, 1.4));
  return [beside(letterhead, name), ruled(sheet, 14, 1), beside(party, currency), gap(10)];
}

/** What the items come to. */
export function totals(sheet: Sheet, document: SaleDocument): Block {
  const { ink, isPage, left, right, inner, size, small, lead, isFromRight, words } = sheet;
  const width = isPage ? Math.min(250, inner) : inner;
  const box = isFromRight ? { left, right: left + width } : { left: right - width, right };
  const [start, end] = endsOf(box, isFromRight);
  const row = (label: string, value: string, textSize = size, strong = false): Block => {
    const [name, amount] = [ink.line(label, textSize, strong), ink.line(value, textSize, strong)];
    mustFit(width, name, ink.line('  ', textSize, strong), amount);
    return {
      height: lead,
      draw(page, top) {
        ink.put(page, name, start.x, top - textSize, start.align);
        ink.put(page, amount, end.x, top - textSize, end.align);
      },
    };
  };
  const grand = size + (isPage ? 3 : 2);
  const total = row(words.total, `${document.currency} ${document.total}`, grand, true);
  const classification = document.taxClassification && `${words.taxStatus} ${document.taxClassification}`;
  return pile([
    gap(6),
    ...(classification ? ink.wrap(classification, small, inner) : []).map((line) =>
      lineBlock(sheet, line, 1.4, sheet.start.x, sheet.start.align),
    ),
    row(document.holdsTax ? words.beforeTax : words.subtotal, document.subtotal),
    ...(/[1-9]/.test(document.discount) ? [row(words.discount, `-${document.discount}`)] : []),
    row(words.tax, document.tax),
    {
      height: grand * 1.9,
      draw(page, top) {
        drawRule(page, box, top - grand * 0.2, 1);
        total.draw?.(page, top - grand * 0.35);
        drawRule(page, box, top - grand * 1.7, 1);
      },
    },
    row(words.paid, document.paid),
    ...(document.credited ? [row(words.credited, document.credited)] : []),
    // Nobody owes what was taken back.
    ...(document.isVoid ? [] : [row(words.balance, document.balance)]),
    gap(4),
  ]);
}

export function footer(sheet: Sheet, { letterhead }: SaleDocument): Block[] {
  if (!letterhead.footer) return [];
  return [gap(sheet.isPage ? 14 : 6), ...centered(sheet, letterhead.footer, sheet.small)];
}

function logoBlock({ image, width, height }: SaleLogo, x: number): Block {
  return { height: height + 6, draw: (page, top) => page.drawImage(image, { x, y: top - height, width, height }) };
}

function beside(one: ReturnType<typeof pile>, other: ReturnType<typeof pile>): Block {
  return {
    height: Math.max(one.height, other.height),
    draw(page, top) {
      one.draw(page, top);
      other.draw(page, top);
    },
  };
}
