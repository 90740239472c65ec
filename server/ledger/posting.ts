import { OutboxError } from '../../packages/database/outbox-error.ts';
import { type Book, finalPosting, type NumberPrefix, type Posting } from '../../packages/database/posting/posting.ts';
import {
  type PurchaseTaxRule,
  purchaseTaxRuleOn,
  unclaimed,
} from '../../packages/database/posting/purchase-tax-rules.ts';
import { storedSetting } from '../business/settings.ts';
import { refuse } from '../http/refusal.ts';
import { type LedgerCall, stamp } from './feed.ts';
import { moneyAccounts } from './money/bank-accounts.ts';
import { costOfNext } from './stock/stock-cost.ts';
import { missesNothing } from './sync/after-restore.ts';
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

/** Sales are numbered as the owner has chosen, each choice in a series of its own. */
function salesPrefix({ book }: LedgerCall): string {
  const chosen = storedSetting(book, 'invoice_prefix')?.replace(/-+$/, '');
  return chosen || 'INV';
}

/** How many sales others may have saved on the days that are gone. */
const GONE_TOO = 1_000;

/**
 * A till that knows a later number than the books shows that they were put back to an earlier day. Its customers have papers with the
 * numbers of the days that are gone, and so have those of the other tills: none of them comes again.
 */
function nextInvoice(call: LedgerCall): string {
  const series = salesPrefix(call);
  const [, known, digits] = /^(.+)-(\d{6,9})$/.exec(call.headers?.lastInvoice ?? '') ?? [];
  const isAhead = known === series && Number(digits) > (lastNumbers(call)[series] ?? 0);
  if (isAhead) goOnBehind(call, { [series]: Number(digits) + GONE_TOO });
  return nextNumber(call, series);
}

/** The next number of a series, such as INV-000042. A refused document gives its number back. */
export function nextNumber({ book }: Pick<LedgerCall, 'book'>, prefix: NumberPrefix | (string & {})): string {
  const row = book.get(
    `INSERT INTO server_numbers (prefix, last) VALUES (?, 1)
     ON CONFLICT (prefix) DO UPDATE SET last = last + 1 RETURNING last`,
    [prefix],
  );
  return `${prefix}-${String(row?.last).padStart(6, '0')}`;
}

/** The last number of each series. */
export const lastNumbers = ({ book }: Pick<LedgerCall, 'book'>): Record<string, number> =>
  Object.fromEntries(
    book.all('SELECT prefix, last FROM server_numbers').map(({ prefix, last }) => [String(prefix), Number(last)]),
  );

/** How many documents of a kind may be gone. Entries that came from another program may look like one with a far higher number. */
const BELIEVED = 100_000;

/**
 * When the books were put back to an earlier day, devices still know what came after it, and tell the highest numbers that they have
 * seen.
 */
export function goOnBehind(call: Pick<LedgerCall, 'book'>, numbers: Readonly<Record<string, number>>): void {
  if (missesNothing(call)) return;
  const known = lastNumbers(call);
  const told = Object.entries(numbers).filter(([series, last]) => last < (known[series] ?? 0) + BELIEVED);
  raiseNumbers(call, Object.fromEntries(told));
}

/** Papers with these numbers are in people's hands; no new document gets one of them. */
export function raiseNumbers({ book }: Pick<LedgerCall, 'book'>, numbers: Readonly<Record<string, number>>): void {
  const raise = 'INSERT INTO server_numbers VALUES (?, ?) ON CONFLICT DO UPDATE SET last = MAX(last, excluded.last)';
  for (const [series, last] of Object.entries(numbers)) book.run(raise, [series, last]);
}
