import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import type { DeliveryResult } from '../../core/save-file.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { isFilledList, isIdentityText, must, refuse } from '../answers/answer-reading.ts';
import { currentGeneration, deliverPdf, documentPlatform } from '../document-delivery.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import { documentIdentity, type LetterheadSettings, pdfIdentityLines } from './letterhead.ts';
import { readSale, type SaleDocumentKind, type SaleReading, type SavedSale } from './sale-reading.ts';

/** A saved sale as its PDF shows it. */
export interface SaleDocument extends SaleReading {
  readonly kind: SaleDocumentKind;
  readonly paper: SalePaperName;
  readonly number: string;
  readonly date: string;
  /** What a receipt says: the hour too, where it is known, and how it was paid. */
  readonly soldOn: string;
  readonly method: string;
  readonly currency: string;
  readonly business: string;
  readonly party: string;
  readonly letterhead: { readonly logo: string; readonly lines: readonly string[]; readonly footer: string };
  readonly taxClassification: string;
}

/** Sizes in points. A roll is as long as what is on it. */
export const SALE_PAPER = {
  a4: { width: 595.28, height: 841.89, margin: 40, size: 9.5, lead: 13, title: 20, name: 15 },
  '80mm': { width: 226.77, height: undefined, margin: 10, size: 8.5, lead: 11, title: 11, name: 12 },
  '58mm': { width: 164.41, height: undefined, margin: 7, size: 7.5, lead: 9.5, title: 10, name: 10.5 },
} as const;

export type SalePaperName = keyof typeof SALE_PAPER;

/**
 * What people choose to print on. For a further roll there is a row here and its size above; how wide it prints from a browser says
 * `.sale-paper--thermal58` in `sale-print.css` for this one. `salePaper` names them all.
 */
const CHOICES = {
  a4: { kind: 'invoice', paper: 'a4', name: 'A4 invoice' },
  thermal: { kind: 'receipt', paper: '80mm', name: '80 mm thermal' },
  thermal58: { kind: 'receipt', paper: '58mm', name: '58 mm thermal' },
} as const satisfies Readonly<Record<string, { kind: SaleDocumentKind; paper: SalePaperName; name: string }>>;

export type PaperChoice = keyof typeof CHOICES;
export const PAPER_CHOICES = Object.entries(CHOICES).map(
  ([choice, { name }]) => [choice as PaperChoice, name] as const,
);

/** The papers of a document; the first is the usual one. */
const papersOf = (kind: SaleDocumentKind): readonly SalePaperName[] =>
  Object.values(CHOICES).flatMap((choice) => (choice.kind === kind ? [choice.paper] : []));

/** What a choice of paper on the screen prints. */
export function salePaper(choice: string): { kind: SaleDocumentKind; paper: SalePaperName } {
  if (!Object.hasOwn(CHOICES, choice)) throw new Error('Choose A4, 80 mm or 58 mm paper');
  const { kind, paper } = CHOICES[choice as PaperChoice];
  return { kind, paper };
}

export function saleDocument(
  sale: SavedSale,
  settings: LetterheadSettings,
  kind: SaleDocumentKind,
  paper: SalePaperName | undefined = papersOf(kind)[0],
): SaleDocument {
  const papers = papersOf(kind);
  if (papers.length === 0) throw new Error('Unsupported sale document');
  if (!paper || !papers.includes(paper)) throw new Error('Unsupported paper for this document');
  const date = financialDate(sale.sale_date);
  const { invoice_no: number, currency, items, customer_id, customer_name: customer } = sale;
  const { business_name: business } = settings;
  const isNamed = isIdentityText(number) && isIdentityText(business);
  if (!date || !isNamed || !isIdentityText(currency) || !isFilledList(items)) {
    throw new Error('Complete sale document is unavailable');
  }
  if (customer_id && !isIdentityText(customer)) throw new Error('Customer identity is unavailable');

  const exactText = must(isSignedDecimal, 'Canonical document amount is unavailable');
  const read = readSale(sale, kind, {
    minor(value) {
      const amount = amountMinor(exactText(value), currency, date);
      return amount < 0n ? refuse('Canonical document amount is invalid') : amount;
    },
    name: (value) => must(isIdentityText, 'Document line name is unavailable')(value).trim(),
    quantity: (value) => saleQuantity(exactText(value)),
  });
  const identity = documentIdentity(settings);
  return {
    ...read,
    kind,
    paper,
    number,
    date,
    soldOn: String(sale.sale_date),
    method: sale.payment_method ? say(String(sale.payment_method)) : '',
    currency,
    business,
    party: isIdentityText(customer) ? customer : say('Walk-in customer'),
    letterhead: {
      logo: kind === 'invoice' ? identity.logo : '',
      lines: pdfIdentityLines(identity),
      footer: identity.footer,
    },
    taxClassification: [read.taxStatus, say(read.words.note)].filter(Boolean).join(' · '),
  };
}

/** True where the person can hand a PDF to another application. */
export function supportsPdfShare({ phone }: Pick<Platform, 'phone'> = browserPlatform()): boolean {
  return phone !== null || (typeof navigator.share === 'function' && typeof navigator.canShare === 'function');
}

/**
 * Reads a saved sale, draws it and hands the PDF to the person. `assertCurrent` throws once the view that asked for it
 * has changed.
 */
export async function exportSavedSalePdf(
  getSale: () => Promise<SavedSale>,
  settings: LetterheadSettings,
  choice: SaleDocumentKind | { readonly kind: SaleDocumentKind; readonly paper: SalePaperName },
  action: 'share' | 'download',
  page: Platform = browserPlatform(),
  render: (document: SaleDocument) => Promise<Uint8Array<ArrayBuffer>> = renderWhenNeeded,
  assertCurrent: () => void = () => {},
): Promise<DeliveryResult> {
  const { kind, paper } = typeof choice === 'string' ? { kind: choice, paper: undefined } : choice;
  const generation = currentGeneration();
  assertCurrent();
  const platform = documentPlatform(page);
  const sale = await getSale();
  assertCurrent();
  if (currentGeneration() !== generation) throw new Error('Business changed during export');
  const document = saleDocument(sale, settings, kind, paper);
  const bytes = await render(document);
  assertCurrent();
  const isCurrent = () => {
    assertCurrent();
    return true;
  };
  return deliverPdf(bytes, fileName(document), { platform, generation, isCurrent, action });
}

/** The numbers of a business may have slashes. */
const fileName = ({ number }: SaleDocument) => `${number.replace(/[/\\]/g, '_')}.pdf`;

const renderWhenNeeded = async (document: SaleDocument) => (await import('./sale-pdf.ts')).renderSalePdf(document);
