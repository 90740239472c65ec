import { OutboxError } from '../../packages/database/outbox-error.ts';
import { type Book, finalPosting, type Posting } from '../../packages/database/posting/posting.ts';
import {
  type PurchaseTaxRule,
  purchaseTaxRuleOn,
  unclaimed,
} from '../../packages/database/posting/purchase-tax-rules.ts';
import { refuse } from '../http/refusal.ts';
import { nextInvoice, nextNumber } from './document-numbers.ts';
import { type LedgerCall, stamp } from './feed.ts';
import { moneyAccounts } from './money/bank-accounts.ts';
import { costOfNext } from './stock/stock-cost.ts';
import { isUnregistered } from './tax/tax-locations.ts';

/** The book as the engine's writers post to it for good, with the server's own numbers. */
export const postingOf = (call: LedgerCall, hlc: string = stamp(call)): Posting =>
  finalPosting({
    db: call.book,
    identity: bookOf(call).identity,
    today: call.today,
    hlc,
    numberFor: (prefix) => (prefix === 'INV' ? nextInvoice(call) : nextNumber(call, prefix)),
    costOfNext: (productId, placeId, qty) => costOfNext(call, { productId, placeId }, qty),
    mainBank: () => moneyAccounts(call).find(({ method, is_usual }) => method === 'bank' && is_usual)?.id,
  });

/** The book as the engine's readers need it. */
export const bookOf = ({ book, tenant, session }: LedgerCall): Book => ({
  identity: {
    tenantId: tenant.id,
    functionalCurrency: tenant.currency,
    deviceId: 'server',
    userId: session?.personId ?? '',
  },
  raw: () => book,
});

/**
 * How purchases are taxed under a code on a day; nothing for a code that the business doesn't have. What suppliers charge at the
 * standard rate goes by that of sales until it has a rate of its own. Whether tax is claimed back goes by the day of the
 * purchase, also where a device still had the rates of an earlier one.
 */
export function purchaseRuleOn(
  call: LedgerCall,
  code: string,
  date: string,
  purchaseDate = date,
): PurchaseTaxRule | undefined {
  try {
    const rule = purchaseTaxRuleOn(bookOf(call), code, date);
    return rule && isUnregistered(call, purchaseDate) ? unclaimed(rule) : rule;
  } catch (error) {
    if (!(error instanceof OutboxError) || error.code !== NO_PURCHASE_RATE) throw error;
    return code === 'STDP' ? purchaseRuleOn(call, 'STD', date, purchaseDate) : refusePurchaseRate(code, date);
  }
}

const NO_PURCHASE_RATE = 'TAX_RULE_UNAVAILABLE';

export const refusePurchaseRate = (code: string, date: string): never =>
  refuse(422, NO_PURCHASE_RATE, [
    'The tax {code} has no rate on {date}. The owner sets it up under Settings → Accounting & Taxes.',
    { code, date },
  ]);
