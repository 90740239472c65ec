import type { PriceMode } from '../../accounting-core/calculators/purchase-line.ts';
import type { WayToPay } from '../../accounting-core/ways-to-pay.ts';
import type { WholeRow } from '../../shared/whole.ts';
import type { Replaced } from './instead.ts';

/**
 * A sale as a screen or a pushed document states it. Amounts are whole minor units, rates parts per million.
 *
 * A further field begins here, and the compiler names what else it needs: where terms are read and sent, the row of the book, the
 * feed and its way into another device, and what papers show. Its column is a new step in `packages/database/migrations.ts`, with
 * `PULL_AGAIN`: devices of the last release have left it out.
 */
export interface SaleToPost {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  /** 2 for discounts on lines, price modes and reviewed tax rules; absent for the plain calculation. */
  calculationVersion?: 2 | null | undefined;
  /** A plain sale with discounts on its lines, which only the server writes: what devices push doesn't say it. */
  hasLineDiscounts?: boolean | undefined;
  currency?: string | null | undefined;
  saleDate?: string | null | undefined;
  /** Absent for a walk-in sale, which its tender pays in full. */
  customerId?: string | null | undefined;
  /** "cash" when absent. */
  paymentMethod?: WayToPay | null | undefined;
  /** The account for a walk-in customer's money; the usual one of the method when absent, or when it can't be used any more. */
  cashAccountId?: string | null | undefined;
  /** The default warehouse when absent. */
  warehouseId?: string | null | undefined;
  notes?: string | null | undefined;
  dueDate?: string | null | undefined;
  discountMinor?: number | null | undefined;
  /** The rule of the whole sale, where lines have none of their own. */
  taxRatePpm?: number | null | undefined;
  taxCode?: string | null | undefined;
  priceMode?: PriceMode | null | undefined;
  /** The tax itself, where no rate is stated; else a claim that must be right. */
  taxMinor?: number | null | undefined;
  /** The pharmacy rules that the device knew. They are only passed on to the server. */
  pharmacyPolicy?: Readonly<Record<string, unknown>> | null | undefined;
  /** Whether its goods had left when the stock was counted, as the person says; null where somebody enters it who can be asked. */
  keepsCount?: boolean | null | undefined;
  replaces?: Replaced | null | undefined;
  items?: readonly ProductLine[] | null | undefined;
  serviceLines?: readonly ServiceLine[] | null | undefined;
  /** Money received from the customer with the sale. */
  receipt?: SaleReceipt | null | undefined;
}

type NotInItsRow =
  | ('calculationVersion' | 'hasLineDiscounts' | 'pharmacyPolicy' | 'keepsCount' | 'replaces')
  | ('paymentMethod' | 'cashAccountId' | 'taxRatePpm' | 'taxCode' | 'priceMode')
  | ('items' | 'serviceLines' | 'receipt');

/** What the books keep of the terms themselves, as columns of `sales` and in all that tells of one. */
export type SaleColumns<Left extends keyof SaleToPost = never> = WholeRow<SaleToPost, NotInItsRow | Left>;

interface SaleLineTerms {
  /** The line's id in the document, where it has one already. */
  id?: string | null | undefined;
  qty: string | number;
  unitPriceMinor: number;
  discountMinor?: number | null | undefined;
  priceMode?: PriceMode | null | undefined;
  taxRatePpm?: number | null | undefined;
  taxCode?: string | null | undefined;
  /** A claim that must be right. */
  taxMinor?: number | null | undefined;
}

export interface ProductLine extends SaleLineTerms {
  productId: string;
}

export interface ServiceLine extends SaleLineTerms {
  serviceId: string;
  description?: string | null | undefined;
  revenueAccountId?: string | null | undefined;
}

export interface SaleReceipt {
  /** The id of the first source. */
  id: string;
  amountMinor: number;
  splits: readonly ReceiptSource[];
}

export interface ReceiptSource {
  id: string;
  amountMinor: number;
  method: WayToPay;
  cashAccountId: string;
}

/** All lines in the order in which they are priced and numbered. */
export const linesOf = ({ items, serviceLines }: SaleToPost): (ProductLine | ServiceLine)[] => [
  ...(items ?? []),
  ...(serviceLines ?? []),
];

export const isStated = <T>(value: T | null | undefined): value is T => value !== undefined && value !== null;

/** True when lines are taxed one by one. */
export const hasLineRates = (sale: SaleToPost) => linesOf(sale).some((line) => isStated(line.taxRatePpm));

/** The code that a line's tax is kept under. */
export const taxCodeOf = (sale: SaleToPost, line?: ProductLine | ServiceLine) => line?.taxCode || sale.taxCode || 'STD';
