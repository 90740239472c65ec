import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { ReadCall } from '../../http/route.ts';
import { SETTLEMENT } from '../money/settlements.ts';
import type { Settled } from './vat-debts.ts';

export interface OwedExpenses {
  /** What was paid of each, by its id. A payment that was taken back is subtracted on that day. */
  readonly paid: ReadonlyMap<string, readonly Settled[]>;
  /** The payments that were used up by such expenses. */
  readonly payments: ReadonlySet<string>;
  /** The payments that were used up, but in part by what was owed when the book was opened. */
  readonly openings: ReadonlySet<string>;
}

/** A payment, or a claim that one may have paid, with the part that isn't matched yet. */
interface Open {
  readonly id: string;
  /**
   * Of a claim: an expense on account; a refund, which is what had been paid for nothing; or what the supplier was owed when the
   * book was opened, of which nobody knows the VAT.
   */
  readonly kind: unknown;
  left: bigint;
}

interface Match {
  readonly claim: Open;
  readonly payment: Open;
  readonly amount: bigint;
}

interface Supplier {
  claims: Open[];
  payments: Open[];
  matches: Match[];
}

/**
 * Matches payments to suppliers that name no document with those expenses that no payment names, the oldest first: for a long
 * time payments couldn't name any. What is taken back still counts until that day, as it was reported.
 */
export function owedExpenses({ book, tenant }: Pick<ReadCall, 'book' | 'tenant'>): OwedExpenses {
  const suppliers = new Map<unknown, Supplier>();
  const paid = new Map<string, Settled[]>();

  function count({ claim }: Match, day: string, amount: bigint): void {
    if (claim.kind !== 'expense') return;
    const of = paid.get(claim.id) ?? [];
    paid.set(claim.id, of);
    of.push({ day, amount, by: 'money' });
  }

  function takeBack(supplier: Supplier, id: string, day: string): void {
    const isGone = ({ claim, payment }: Match) => claim.id === id || payment.id === id;
    for (const match of supplier.matches.filter(isGone)) {
      match.claim.left += match.amount;
      match.payment.left += match.amount;
      count(match, day, -match.amount);
    }
    supplier.matches = supplier.matches.filter((match) => !isGone(match));
    supplier.claims = supplier.claims.filter((claim) => claim.id !== id);
    supplier.payments = supplier.payments.filter((payment) => payment.id !== id);
  }

  function match({ claims, payments, matches }: Supplier, day: string): void {
    for (;;) {
      const claim = claims.find(({ left }) => left > 0n);
      const payment = payments.find(({ left }) => left > 0n);
      if (!claim || !payment) return;
      const isEnough = payment.left >= claim.left;
      const amount = isEnough ? claim.left : payment.left;
      claim.left -= amount;
      payment.left -= amount;
      const found = { claim, payment, amount };
      matches.push(found);
      count(found, day, amount);
    }
  }

  for (const { event, party_id, id, day, amount, kind } of book.all(EVENTS, [tenant.id, SETTLEMENT])) {
    const supplier = suppliers.get(party_id) ?? { claims: [], payments: [], matches: [] };
    suppliers.set(party_id, supplier);
    const open = { id: String(id), kind, left: BigInt(String(amount)) };
    if (event === 'owed') supplier.claims.push(open);
    else if (event === 'paid') supplier.payments.push(open);
    else takeBack(supplier, open.id, String(day));
    match(supplier, String(day));
    // The rest of a refund was for goods that went back, and takes nothing of what is paid later.
    if (kind === 'refund') open.left = 0n;
  }

  const payments = new Set<string>();
  const openings = new Set<string>();
  for (const { payments: own, matches } of suppliers.values()) {
    const unknown = new Set(
      matches.filter(({ claim }) => claim.kind === 'opening_balance').map(({ payment }) => payment),
    );
    for (const payment of own) if (payment.left === 0n) (unknown.has(payment) ? openings : payments).add(payment.id);
  }
  return { paid, payments, openings };
}

/** Where a payment was taken back with what it had paid, only its entry still tells of that. */
const EVENTS = `
  WITH taken AS MATERIALIZED (
    SELECT source_id AS id, entry_date AS day FROM journal_entries WHERE tenant_id = ?1 AND source_type = 'reversal'
  ), owed AS (
    SELECT l.party_id, iif(e.source_type = 'expense', e.source_id, e.id) AS id, e.entry_date AS day, e.rowid AS place,
      SUM(l.credit_minor - l.debit_minor)
        - (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_document_allocations WHERE document_id = e.source_id) AS amount,
      e.source_type AS kind, t.day AS gone_on
    FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.party_id IS NOT NULL
      JOIN accounts a ON a.id = l.account_id AND a.code = '${AccountCode.AccountsPayable}' LEFT JOIN taken t ON t.id = e.id
    WHERE e.tenant_id = ?1 AND e.source_type IN ('expense', 'opening_balance', 'refund') AND e.state <> 'superseded'
    GROUP BY e.id, l.party_id HAVING SUM(l.credit_minor - l.debit_minor) > 0
  ), loose AS (
    SELECT p.party_id, p.id, p.payment_date AS day, p.rowid AS place, t.day AS gone_on, p.amount_minor
      - (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_allocations WHERE payment_id = p.id)
      - (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_document_allocations WHERE payment_id = p.id)
      - iif(t.day IS NULL, 0, (SELECT COALESCE(SUM(target.value ->> 'amount'), 0)
          FROM journal_aging_context c, json_each(c.context, '$.targets') target WHERE c.entry_id = e.id
            AND NOT EXISTS (SELECT 1 FROM payment_allocations WHERE payment_id = p.id
              AND COALESCE(sale_id, purchase_id) = target.value ->> 'id')
            AND NOT EXISTS (SELECT 1 FROM payment_document_allocations WHERE payment_id = p.id
              AND document_id = target.value ->> 'id'))) AS amount
    FROM payments p LEFT JOIN server_document_details d ON d.id = p.id
      LEFT JOIN journal_entries e ON e.tenant_id = ?1 AND e.source_type = 'payment' AND e.source_id = p.id
      LEFT JOIN taken t ON t.id = e.id
    WHERE p.tenant_id = ?1 AND p.direction = 'disbursement' AND (p.sync_state <> 'deleted' OR t.day IS NOT NULL)
      AND p.method <> ?2 AND d.details ->> 'is_advance' IS NOT 1 AND p.party_id IS NOT NULL
  )
  SELECT iif(kind = 'refund', 3, 1) AS step, 'owed' AS event, party_id, id, day, amount, kind, place FROM owed WHERE amount > 0
  -- Once the payment that named it is taken back, other money may pay it.
  UNION ALL SELECT 1, 'owed', o.party_id, o.id, t.day, a.amount_minor, o.kind, o.place FROM owed o
    JOIN payment_document_allocations a ON a.document_id = o.id
    JOIN journal_entries e ON e.tenant_id = ?1 AND e.source_type = 'payment' AND e.source_id = a.payment_id JOIN taken t ON t.id = e.id
  UNION ALL SELECT 2, 'paid', party_id, id, day, amount, NULL, place FROM loose WHERE amount > 0
  UNION ALL SELECT 4, 'gone', party_id, id, gone_on, 0, NULL, place FROM owed WHERE gone_on IS NOT NULL
  UNION ALL SELECT 5, 'gone', party_id, id, gone_on, 0, NULL, place FROM loose WHERE gone_on IS NOT NULL
  ORDER BY day, step, place`;
