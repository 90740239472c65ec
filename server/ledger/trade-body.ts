import { scaleDecimal } from '../../packages/shared/decimal.ts';
import { day, emptyOr, id, list, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import type { Reader } from '../http/route.ts';
import { amount, priceOf } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import type { TradeDraft, TradeKind } from './trade-documents.ts';

/** A percentage of at most so many decimals, from 0 to 100, in units of the last of them. */
export const percent =
  (decimals: number): Reader<bigint> =>
  (value) => {
    const given = String(value);
    if (!new RegExp(`^\\d{1,3}(\\.\\d{1,${decimals}})?$`).test(given) || Number(given) > 100) {
      throw new Misfit(['must be a percentage with at most {decimals} decimals', { decimals }]);
    }
    return scaleDecimal(given, 10n ** BigInt(decimals));
  };

const line = record({
  description: text(500, { min: 1 }),
  quantity: text(40, { min: 1 }),
  unit_price: amount,
  discount_percent: optional(percent(2)),
  tax_percent: optional(percent(4)),
  tax_code: optional(text(32)),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
  account_id: id,
});

/** An invoice or a bill as its editor states it. */
export const tradeBody = {
  currency: optional(text(3)),
  party_id: id,
  issue_date: day,
  due_date: emptyOr(day),
  notes: emptyOr(text(5000)),
  po_reference: emptyOr(text(200)),
  items: list(line, { min: 1, max: 200 }),
};

/** The revision of the draft that was edited, as it was read. */
export const revision: Reader<number> = (value) => whole({ min: 1 })(typeof value === 'string' ? Number(value) : value);

type TradeBody = ReturnType<ReturnType<typeof record<typeof tradeBody>>>;

export const draftOf = (call: LedgerCall, kind: TradeKind, body: TradeBody): TradeDraft => ({
  partyId: body.party_id,
  date: body.issue_date,
  // Customers are told by when to pay.
  dueDate: body.due_date ?? (kind === 'invoice' ? body.issue_date : null),
  notes: body.notes ?? null,
  poReference: body.po_reference ?? null,
  lines: body.items.map((item) => ({
    description: item.description,
    quantity: item.quantity,
    unitPriceMinor: priceOf(call, item.unit_price),
    discountBps: item.discount_percent ?? 0n,
    taxPpm: item.tax_percent ?? 0n,
    taxCode: item.tax_code ?? (kind === 'invoice' ? 'STD' : 'STDP'),
    priceMode: item.price_mode ?? 'exclusive',
    accountId: item.account_id,
  })),
});
