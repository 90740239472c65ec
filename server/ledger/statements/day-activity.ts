import { minorColumn } from '../../../packages/database/reads/ledger-columns.ts';
import { salesOn } from '../../../packages/database/reads/trade.ts';
import { findDocument } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { paidOf, SETTLEMENT } from '../money/settlements.ts';
import { soldLines } from '../sales/returnable.ts';
import { returnedGoods } from '../sales/returns.ts';
import { groupsOf } from './account-sums.ts';

/**
 * How a day went at the counter and in the till, in minor units. What came in is all accounted for: paid at the counter, later
 * on the same day, for older documents, or on account. Documents that were taken back count for nothing.
 */
export interface DayActivity {
  /** Sales as the journal has them: without tax, and less what came back. */
  readonly net_sales: bigint;
  readonly money_received: bigint;
  readonly counter_sales: bigint;
  readonly credit_sales: bigint;
  readonly credit_unpaid_at_close: bigint;
  readonly receipts_older_balances: bigint;
  readonly receipts_on_account: bigint;
  readonly returns: bigint;
}

/** Money of a customer that came in on the day; a return or a written-off debt brings none. */
const CAME_IN = `p.tenant_id = ?1 AND p.payment_date = ?2 AND p.direction = 'receipt'
  AND p.method <> '${SETTLEMENT}' AND p.sync_state <> 'deleted'`;

/** The sales and invoices of the day, with what was paid of them on it, and until it was over. */
const PAPERS = `
  SELECT customer_id AS party, total_minor AS total,
    (SELECT details ->> 'payment_method' FROM server_document_details WHERE id = s.id) <> 'credit' AS at_counter,
    ${paidOf('sale', 's.id', CAME_IN)} AS came_in, ${paidOf('sale', 's.id', 'p.payment_date <= ?2')} AS paid
  FROM sales s WHERE tenant_id = ?1 AND sale_date = ?2 AND status <> 'void' AND sync_state <> 'deleted'
  UNION ALL
  SELECT party_id, total_minor, 0,
    ${paidOf('invoice', 'd.id', CAME_IN)}, ${paidOf('invoice', 'd.id', 'p.payment_date <= ?2')}
  FROM server_documents d
  WHERE tenant_id = ?1 AND kind = 'invoice' AND document_date = ?2 AND status NOT IN ('void', 'draft')`;

const FOR_OLDER = `
  SELECT a.amount_minor AS amount FROM payments p JOIN payment_allocations a ON a.tenant_id = p.tenant_id AND a.payment_id = p.id
  JOIN sales s ON s.id = a.sale_id AND s.sale_date < ?2 WHERE ${CAME_IN}
  UNION ALL
  SELECT a.amount_minor FROM payments p JOIN payment_document_allocations a ON a.tenant_id = p.tenant_id AND a.payment_id = p.id
  JOIN server_documents d ON d.id = a.document_id AND d.document_date < ?2 WHERE ${CAME_IN}`;

const RETURNS = `
  SELECT total_minor AS amount FROM server_documents
  WHERE tenant_id = ?1 AND kind = 'return' AND document_date = ?2 AND status <> 'void'
    AND content ->> 'direction' = 'sales_return'`;

export function readDayActivity(call: LedgerCall, day: string): DayActivity {
  const { book, tenant } = call;
  const read = (question: string) => {
    const row = book.get(question, [tenant.id, day]) ?? {};
    return (name: string) => minorColumn(row[name]);
  };
  const totalOf = (rows: string) => read(`SELECT CAST(SUM(amount) AS TEXT) AS total FROM (${rows})`)('total');
  // Who isn't named has paid at once.
  const papers = read(
    `SELECT CAST(SUM(iif(party IS NULL, total, 0)) AS TEXT) AS unnamed, CAST(SUM(iif(party IS NULL, 0, total)) AS TEXT) AS named,
       CAST(SUM(iif(party IS NULL, 0, paid)) AS TEXT) AS paid, CAST(SUM(came_in) AS TEXT) AS came_in,
       CAST(SUM(iif(at_counter, came_in, 0)) AS TEXT) AS at_counter
     FROM (${PAPERS})`,
  );
  const received = totalOf(`SELECT p.amount_minor AS amount FROM payments p WHERE ${CAME_IN}`);
  const older = totalOf(FOR_OLDER);
  return {
    net_sales: salesOn(book, day, groupsOf(call)),
    money_received: papers('unnamed') + received,
    counter_sales: papers('unnamed') + papers('at_counter'),
    credit_sales: papers('named') - papers('at_counter'),
    credit_unpaid_at_close: papers('named') - papers('paid'),
    receipts_older_balances: older,
    receipts_on_account: received - papers('came_in') - older,
    returns: totalOf(RETURNS),
  };
}

/** A product or service, with what it brought on a day. */
export interface DaySeller {
  readonly id: string;
  readonly name: string;
  /** How much was sold, in ten-thousandths. */
  readonly quantity: bigint;
  readonly revenue: bigint;
}

/**
 * The sales and customers' returns that the journal has on a day, and how often each counts: what is taken back on the day
 * counts once less.
 */
const POSTED = `
  SELECT o.source_type AS kind, o.source_id AS id, SUM(iif(o.id = e.id, 1, -1)) AS times
  FROM journal_entries e
  JOIN journal_entries o ON o.id = iif(e.source_type = 'reversal', e.source_id, e.id) AND o.source_type IN ('sale', 'return')
  WHERE e.tenant_id = ?1 AND e.entry_date = ?2 AND e.state <> 'superseded' AND EXISTS (
    SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id AND lower(a.type) = 'income'
    WHERE l.journal_entry_id = e.id)
  GROUP BY 1, 2 HAVING times <> 0`;

/** What sold best on a day, by what it added to the day's revenue: after all discounts, without tax, and less what came back. */
export function bestSellers(call: LedgerCall, day: string, most: number): DaySeller[] {
  const sellers = new Map<string, DaySeller>();
  const add = (id: string, name: string, quantity: bigint, revenue: bigint) => {
    const before = sellers.get(id) ?? { quantity: 0n, revenue: 0n };
    sellers.set(id, { id, name, quantity: before.quantity + quantity, revenue: before.revenue + revenue });
  };
  for (const { kind, id, times } of call.book.all(POSTED, [call.tenant.id, day])) {
    const count = minorColumn(times);
    if (kind === 'sale') {
      for (const line of soldLines(call, findDocument(call, 'sale', String(id)) ?? {})) {
        add(line.productId || line.serviceId || line.name, line.name, count * line.qty, count * line.netMinor);
      }
    } else {
      for (const line of returnedGoods(call, String(id))) {
        add(line.productId, line.name, -count * line.qty, -count * line.netMinor);
      }
    }
  }
  return [...sellers.values()]
    .filter(({ revenue }) => revenue > 0n)
    .sort((one, other) => Number(other.revenue - one.revenue))
    .slice(0, most);
}
