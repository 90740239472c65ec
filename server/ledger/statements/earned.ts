import { isBroughtIn } from '../../../packages/database/brought-in.ts';
import { ENTRIES_WITH_LINES } from '../../../packages/database/reads/ledger-totals.ts';
import type { ReadCall } from '../../http/route.ts';
import type { AccountSums } from './account-sums.ts';

/** What the entries of a period brought, and how many sales they were: by the ledger, so that a closed month never changes. */

/** The accounts that earned, as a question takes them. */
export const idsOf = (earned: readonly (readonly [AccountSums, bigint])[]): string =>
  JSON.stringify(earned.map(([{ account }]) => account.id));

/** An entry is one sale or invoice, or takes one back: that comes off on its own day. */
export const SALES = `(e.source_type IN ('sale', 'invoice')) - (e.source_type = 'reversal' AND EXISTS (
  SELECT 1 FROM journal_entries o WHERE o.id = e.source_id AND o.source_type IN ('sale', 'invoice')))`;

/** Each entry of the period that posted to the revenue, with what it brought. What the business began its book with isn't earned. */
export const EARNED = `
  SELECT e.id, e.entry_date AS day, SUM(l.credit_minor - l.debit_minor) AS revenue, ${SALES} AS sales
  FROM ${ENTRIES_WITH_LINES}
  WHERE +e.tenant_id = ?1 AND e.entry_date BETWEEN ?2 AND ?3 AND NOT ${isBroughtIn('e')}
    AND +l.account_id IN (SELECT value FROM json_each(?4))
  GROUP BY e.id`;

/** How many sales and invoices brought the revenue of these days, which stands on the accounts `income`. */
export function countSold(
  call: ReadCall,
  income: Parameters<typeof idsOf>[0],
  { from, to }: { readonly from: string; readonly to: string },
): number {
  const found = call.book.get(`SELECT SUM(sales) AS sales FROM (${EARNED})`, [call.tenant.id, from, to, idsOf(income)]);
  return Math.max(0, Number(found?.sales ?? 0));
}
