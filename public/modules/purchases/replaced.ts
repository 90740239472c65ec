import { sum } from '../../../packages/shared/decimal.ts';
import type { Dialog } from '../../components/page.ts';
import { fmt } from '../../core/fmt.ts';
import type { Phrase } from '../../core/phrases.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { isOfflineSalesSession } from '../../services/api.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import type { EnteredField } from '../../services/reviews/entered-fields.ts';
import { needPosted, reversalDay } from '../../services/reviews/reversal-day.ts';
import { pageMoney } from '../../shared/money.ts';
import { lineTotal, type PurchaseLine } from './purchase-line.ts';

/** A purchase that was entered wrongly, as its form begins with it. What is saved takes its place. */
export interface ReplacedPurchase {
  readonly lines: readonly PurchaseLine[];
  readonly fields: readonly EnteredField[];
  readonly told: readonly Phrase[];
  /** What the request says of it. What was paid for it pays for the right one. */
  readonly named: Fields;
  /** The device answered, which posts the right one, too. */
  readonly isFromDevice: boolean;
  /** Those that the device knows, where it has answered. */
  readonly taxCodes: unknown;
}

/** What belongs to the bill, and is changed by itself: goods often come before it. */
export const PAPERS = ['due_date', 'supplier_bill_no', 'notes'] as const;

/** The papers as somebody has changed them. What is left out stays as it is by then: a device doesn't know it. */
export const changedPapers = ({ fields }: ReplacedPurchase, typed: (name: string) => string): Fields =>
  Object.fromEntries(
    PAPERS.map((name) => {
      const before = fields.find((field) => field.name === name)?.value;
      return [name, typed(name) === before ? undefined : typed(name)];
    }),
  );

const TOLD =
  'In place of {number} of {date}, which came to {amount}. It is taken back when you save this one, and what was paid for it counts here.';

const PAPERS_STAY = 'The due date, the notes and the supplier’s number stay as they are.';

export async function readReplaced(dialog: Dialog, id: string, currency: string): Promise<ReplacedPurchase> {
  // Without a connection the book of the device knows it.
  const readHere = isOfflineSalesSession() && globalThis.__ZarlenOfflineSales?.localSaleReferenceReader();
  const get = readHere || dialog.get;
  const purchase = fieldsOf(await get(`/purchases/${encodeURIComponent(id)}`));
  needPosted(purchase);
  const { supplier_id, purchase_date, stands_alone } = purchase;
  if (purchase.id !== id || purchase.currency !== currency || stands_alone !== true || !supplier_id) {
    throw new Error('This purchase was not made with this form. Take it back, then enter it again where it came from.');
  }
  const day = String(purchase_date);
  const lines = isList(purchase.items) ? purchase.items.map(fieldsOf).map(lineOf) : [];
  const typed = {
    ...{ supplier_id, warehouse_id: purchase.warehouse_id, tax_code: purchase.tax_code, notes: purchase.notes },
    ...{ due_date: purchase.due_date, supplier_bill_no: purchase.supplier_bill_no },
    ...termsOf(purchase, lines, { currency, day }),
    day: await reversalDay({ get }, { day, id }),
  };
  return {
    lines,
    fields: Object.entries(typed).map(([name, value]) => ({ name, value: String(value ?? ''), label: undefined })),
    told: [
      [TOLD, { number: String(purchase.bill_no), date: day, amount: fmt.money(String(purchase.total), currency, day) }],
      ...(readHere ? [PAPERS_STAY] : []),
    ],
    named: { replaces: id },
    isFromDevice: Boolean(readHere),
    taxCodes: purchase.tax_codes,
  };
}

function lineOf({
  product_id,
  service_id,
  product_name,
  qty_exact,
  unit_cost,
  expense_account_id,
}: Fields): PurchaseLine {
  const price = String(unit_cost);
  const line = { name: String(product_name), qty: String(qty_exact), unit_price: price, unit_cost: price };
  return product_id
    ? { ...line, line_type: 'product', product_id: String(product_id), expense_account_id: '' }
    : { ...line, line_type: 'service', service_id: String(service_id), expense_account_id: String(expense_account_id) };
}

/** Where the supplier's prices had their tax in them, the discount had it, too. */
function termsOf(
  { total, tax_amount, discount }: Fields,
  lines: readonly PurchaseLine[],
  { currency, day }: { readonly currency: string; readonly day: string },
) {
  const [totalMinor, taxMinor, discountMinor] = [total, tax_amount, discount].map((one) =>
    amountMinor(one, currency, day),
  );
  const quoted = sum(lines.map((line) => lineTotal(line, currency, day)));
  const isOnTop = quoted - (discountMinor ?? 0n) + (taxMinor ?? 0n) === totalMinor;
  if (isOnTop) return { price_mode: 'exclusive', discount };
  return { price_mode: 'inclusive', discount: pageMoney().format(quoted - (totalMinor ?? 0n), currency, day) };
}
