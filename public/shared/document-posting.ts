import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import type { AuthorityResult } from './authority-result.ts';
import type {
  BookPayment,
  FiscalPeriod,
  MinorText,
  Party,
  PurchaseBill,
  SalesInvoice,
  ShellSettings,
  StockItem,
  SyncMarks,
} from './shell-records.ts';

/** A sale as the counter hands it over: the record that it will keep, and what only the posting needs. */
export interface SaleDraft extends SalesInvoice {
  discountMinor?: MinorText;
  calculationVersion?: 1 | 2;
  /** How a till was paid, if it wasn't cash. */
  way?: WayToPay;
}

export interface PurchaseDraft extends PurchaseBill {
  /** The declared tax rate of the whole bill. */
  taxRatePpm?: number | null;
  priceMode?: 'exclusive' | 'inclusive';
  /** The code of the tax that the supplier charges; the standard one when absent. */
  taxCode?: string;
  /** The tax that the supplier claims. */
  taxMinor?: MinorText | number | bigint;
  /** Whether its goods were there when the stock was counted, once somebody was asked. */
  keepsCount?: boolean | undefined;
  /** The answer waits until the device has stored the purchase. */
  durable?: boolean;
}

export interface PaymentDraft extends BookPayment {
  /** The cash or bank account. */
  sourceId?: string;
  reference?: string;
  saleId?: string;
  purchaseId?: string;
}

/** The offline engine's side, as far as it has loaded: `__ZarlenWriteThrough`. */
export interface PostingAuthority {
  writeThrough?(path: string, body: object): AuthorityResult;
  /** Ends when the device has stored the document. */
  writeThroughDurable?(path: string, body: object, options?: { current?: () => boolean }): Promise<AuthorityResult>;
  /** Null when the entry isn't balanced and exact. */
  journalBody?(spec: object): object | null;
  isWriteThroughEnabled?(): boolean;
}

export interface PostingDependencies {
  authority: PostingAuthority | undefined;
}

/** What the shell knows at the moment of a posting. */
export interface DocumentDependencies extends PostingDependencies {
  item(code: string | undefined): StockItem | undefined;
  toMinor(value: unknown): number | null;
  ratePpm(percent: unknown): number | null;
  rateFor(item: Pick<StockItem, 't'>): number;
  ensureUid(record: SyncMarks): string;
  wireMethod(mode: string | undefined): string;
  S: ShellSettings;
  /** The business has its zero-rated tax code, and is registered. */
  zeroTaxCode: boolean;
  tillLocation(): string | null;
  isoToday(): string;
  closedPeriodFor(day: string | undefined): FiscalPeriod | null;
}

/** The one way of the shell's documents into the device book. It builds the request and refuses what isn't exact. */
export interface DocumentPosting {
  create(deps: PostingDependencies, path: string, body: object): AuthorityResult;
  journal(deps: PostingDependencies, spec: object): AuthorityResult;
  sale(deps: DocumentDependencies, sale: SaleDraft, customer: Party | null): AuthorityResult;
  purchase(
    deps: DocumentDependencies,
    bill: PurchaseDraft,
    supplier: Party | null,
  ): AuthorityResult | Promise<AuthorityResult>;
  payment(deps: DocumentDependencies, payment: PaymentDraft, party: Party | null): AuthorityResult;
  paymentDurable(
    deps: DocumentDependencies,
    payment: PaymentDraft,
    party: Party | null,
    owns?: () => boolean,
  ): Promise<AuthorityResult>;
}

declare global {
  var DodevaVhellPosting: DocumentPosting | undefined;
}
