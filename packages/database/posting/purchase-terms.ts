import type { PriceMode } from '../../accounting-core/calculators/purchase-line.ts';
import type { WholeRow } from '../../shared/whole.ts';
import type { Replaced } from './instead.ts';

/**
 * A purchase as a screen or a pushed document states it. Amounts are whole minor units, rates parts per million. What a further
 * field needs, the compiler names: see `sale-terms.ts`.
 */
export interface PurchaseToPost {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  /** Absent for a purchase that is paid at once, in cash. */
  supplierId?: string | null | undefined;
  /** The default warehouse when absent. */
  warehouseId?: string | null | undefined;
  purchaseDate?: string | null | undefined;
  currency?: string | null | undefined;
  /** The tax code of the purchase, or of the lines that name none where each is taxed by itself; "STD" when absent. */
  taxCode?: string | null | undefined;
  /** The rate of the whole purchase; then no line has a rate or a code of its own. */
  taxRatePpm?: number | null | undefined;
  priceMode?: PriceMode | null | undefined;
  /** The tax on the supplier's bill, which must be the calculated one. */
  taxMinor?: number | null | undefined;
  /** The pharmacy rules that the device knew. They are only passed on to the server. */
  pharmacyPolicy?: Readonly<Record<string, unknown>> | null | undefined;
  /** Whether its goods were there when the stock was counted, as the person says; null where somebody enters it who can be asked. */
  keepsCount?: boolean | null | undefined;
  replaces?: Replaced | null | undefined;
  items: readonly PurchaseItem[];
}

/** What the books keep of the terms themselves, as columns of `purchases` and in all that tells of one. */
export type PurchaseColumns<Left extends keyof PurchaseToPost = never> = WholeRow<
  PurchaseToPost,
  'taxCode' | 'taxRatePpm' | 'priceMode' | 'pharmacyPolicy' | 'keepsCount' | 'replaces' | 'items' | Left
>;

export interface PurchaseItem {
  /** The line's id in the document, where it has one already. */
  id?: string | null | undefined;
  productId: string;
  qty: string | number;
  /** The price of one, as the bill has it. */
  unitCostMinor: number;
  taxRatePpm?: number | null | undefined;
  taxCode?: string | null | undefined;
  priceMode?: PriceMode | null | undefined;
  /** The supplier's tax of this line, which must be the calculated one. */
  taxMinor?: number | null | undefined;
}
