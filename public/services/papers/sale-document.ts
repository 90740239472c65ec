import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { say } from '../../core/phrases.ts';
import type { DeliveryResult } from '../../core/save-file.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { pageMoney } from '../../shared/money.ts';
import { isFilledList, isIdentityText } from '../answers/answer-reading.ts';
import { currentGeneration, deliverPdf, documentPlatform } from '../document-delivery.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import { savedTaxLabel, type TaxSnapshot } from '../tax-review-policy.ts';
import { type Buyer, buyerLines } from './buyer-lines.ts';
import { documentIdentity, type LetterheadSettings, pdfIdentityLines } from './letterhead.ts';
import { receiptBalanceExact, receivedOf } from './receipt-share.ts';
import { taxByRate, taxedLine, taxInPrices, taxLabel, withRates } from './tax-in-prices.ts';

/** A saved sale as it is printed. All amounts are the saved texts, never below zero. */
export interface SaleDocument {
  readonly kind: SaleDocumentKind;
  readonly paper: SalePaperName;
  readonly number: string;
  readonly date: string;
  /** What a receipt says: the hour too, where it is known, and how it was paid. */
  readonly soldOn: string;
  readonly method: string;
  /** Until when an invoice has to be paid; empty where nobody said. */
  readonly due: string;
  /** The sale was taken back: nobody may take its papers for valid ones. */
  readonly isVoid: boolean;
  readonly currency: string;
  readonly business: string;
  readonly party: string;
  /** Where the customer is, and his tax number: he needs them on an invoice to claim the tax. */
  readonly partyLines: readonly string[];
  readonly letterhead: { readonly logo: string; readonly lines: readonly string[]; readonly footer: string };
  readonly taxClassification: string;
  /** The prices of its lines have their tax in them. */
  readonly holdsTax: boolean;
  readonly lines: readonly SaleDocumentLine[];
  readonly subtotal: string;
  readonly discount: string;
  /** The tax, apart for each rate. */
  readonly taxes: readonly { readonly label: string; readonly amount: string }[];
  readonly total: string;
  readonly paid: string;
  /** What went back of it over the counter; empty for most sales, as is the next. */
  readonly change: string;
  /** What returns and credits took off. */
  readonly credited: string;
  readonly balance: string;
}

export interface SaleDocumentLine {
  readonly name: string;
  readonly qty: string;
  /** Without zeros at the end. */
  readonly shownQty: string;
  readonly rate: string;
  readonly amount: string;
}

export type SaleDocumentKind = 'invoice' | 'receipt';
export type SalePaperName = 'a4' | '80mm' | '58mm';

/** A sale as the server saved it. */
export interface SavedSale extends Buyer {
  readonly invoice_no?: unknown;
  readonly status?: unknown;
  /** With its hour, as in 2026-03-10T19:27, or without. */
  readonly sale_date?: unknown;
  /** In words. */
  readonly payment_method?: unknown;
  readonly change?: unknown;
  readonly due_date?: unknown;
  readonly currency?: unknown;
  readonly customer_id?: unknown;
  readonly customer_name?: unknown;
  readonly items?: unknown;
  readonly subtotal_exact?: unknown;
  readonly discount_exact?: unknown;
  readonly tax_amount_exact?: unknown;
  readonly total_exact?: unknown;
  readonly paid_exact?: unknown;
  readonly credited_exact?: unknown;
  readonly tax_snapshot?: TaxSnapshot | null;
}

/** The papers of each document; the first is the usual one. */
export const SALE_PAPERS: Readonly<Record<SaleDocumentKind, readonly [SalePaperName, ...SalePaperName[]]>> = {
  invoice: ['a4'],
  receipt: ['80mm', '58mm'],
};

/** Sizes in points. A roll is as long as what is on it. */
export const SALE_PAPER = {
  a4: { width: 595.28, height: 841.89, margin: 40, size: 9.5, lead: 13, title: 20, name: 15 },
  '80mm': { width: 226.77, height: undefined, margin: 10, size: 8.5, lead: 11, title: 11, name: 12 },
  '58mm': { width: 164.41, height: undefined, margin: 7, size: 7.5, lead: 9.5, title: 10, name: 10.5 },
} as const;

const CHOICES = {
  a4: { kind: 'invoice', paper: 'a4' },
  thermal: { kind: 'receipt', paper: '80mm' },
  thermal58: { kind: 'receipt', paper: '58mm' },
} as const;

const TITLES = {
  invoice: ['Invoice', 'Void invoice'],
  receipt: ['Receipt', 'Void receipt'],
} as const;

/** What heads the papers of a sale. Nobody may take those of one that was taken back for valid ones. */
export const saleTitle = (kind: SaleDocumentKind, isVoid: boolean) => TITLES[kind][isVoid ? 1 : 0];

/** What a choice of paper on the screen prints. */
export function salePaper(choice: string): { kind: SaleDocumentKind; paper: SalePaperName } {
  if (!Object.hasOwn(CHOICES, choice)) throw new Error('Choose A4, 80 mm or 58 mm paper');
  return CHOICES[choice as keyof typeof CHOICES];
}

export function saleDocument(
  sale: SavedSale,
  settings: LetterheadSettings,
  kind: SaleDocumentKind,
  paper: SalePaperName | undefined = SALE_PAPERS[kind]?.[0],
): SaleDocument {
  if (!Object.hasOwn(SALE_PAPERS, kind)) throw new Error('Unsupported sale document');
  if (!paper || !SALE_PAPERS[kind].includes(paper)) throw new Error('Unsupported paper for this document');
  const date = financialDate(sale.sale_date);
  const { invoice_no: number, currency, items, customer_id, customer_name: customer } = sale;
  const { business_name: business } = settings;
  const isNamed = isIdentityText(number) && isIdentityText(business);
  if (!date || !isNamed || !isIdentityText(currency) || !isFilledList(items)) {
    throw new Error('Complete sale document is unavailable');
  }
  if (customer_id && !isIdentityText(customer)) throw new Error('Customer identity is unavailable');

  const exact = (value: unknown): string => {
    const text = exactText(value);
    if (text.startsWith('-')) throw new Error('Canonical document amount is invalid');
    amountMinor(text, currency, date);
    return text;
  };
  const minor = (text: string) => amountMinor(text, currency, date);
  const taxed = items.map((item) => taxedLine(item, minor));
  const read = items.map((item) => documentLine(item as SavedItem, exact));
  const names = withRates(read.map(({ name }, at) => ({ name, percent: taxed[at]?.percent })));
  const lines = read.map((line, at) => ({ ...line, name: names[at] ?? line.name }));
  const [subtotal, tax] = [exact(sale.subtotal_exact), exact(sale.tax_amount_exact)];
  const words = taxInPrices(
    lines.map(({ amount }) => minor(amount)),
    minor(subtotal),
    minor(tax),
  );
  const identity = documentIdentity(settings);
  const { paid, credited = '', change = '' } = receivedOf(sale);
  return {
    kind,
    paper,
    number,
    date,
    soldOn: String(sale.sale_date),
    method: sale.payment_method ? say(String(sale.payment_method)) : '',
    due: (kind === 'invoice' && financialDate(sale.due_date)) || '',
    isVoid: sale.status === 'void',
    currency,
    business,
    party: isIdentityText(customer) ? customer : say('Walk-in customer'),
    partyLines: kind === 'invoice' ? buyerLines(sale) : [],
    letterhead: {
      logo: kind === 'invoice' ? identity.logo : '',
      lines: pdfIdentityLines(identity),
      footer: identity.footer,
    },
    taxClassification: [...savedTaxLabel(sale.tax_snapshot).split(' · '), words.note]
      .filter(Boolean)
      .map(say)
      .join(' · '),
    holdsTax: words.note !== '',
    lines,
    subtotal,
    discount: exact(sale.discount_exact),
    taxes: taxByRate(taxed, minor(tax)).map(({ percent, tax: amount }) => ({
      label: say(taxLabel(percent)).replace(/:$/, ''),
      amount: percent ? pageMoney().format(amount, currency, date) : tax,
    })),
    total: exact(sale.total_exact),
    paid: exact(paid),
    change: change && exact(change),
    credited: credited && exact(credited),
    balance: receiptBalanceExact(sale),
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

interface SavedItem {
  readonly product_name?: unknown;
  readonly service_name?: unknown;
  readonly qty_exact?: unknown;
  readonly rate_exact?: unknown;
  readonly amount_exact?: unknown;
}

function documentLine(item: SavedItem | null, exact: (value: unknown) => string): SaleDocumentLine {
  const name = item?.product_name || item?.service_name;
  if (!isIdentityText(name)) throw new Error('Document line name is unavailable');
  const qty = exactText(item?.qty_exact);
  return {
    name: name.trim(),
    qty,
    shownQty: saleQuantity(qty),
    rate: exact(item?.rate_exact),
    amount: exact(item?.amount_exact),
  };
}

function exactText(value: unknown): string {
  if (isSignedDecimal(value)) return value;
  throw new Error('Canonical document amount is unavailable');
}
