import type { ReadCall } from '../../http/route.ts';
import { SETTLEMENT } from '../money/settlements.ts';
import type { Settled } from './vat-debts.ts';

export interface OwedExpenses {
  /** What was paid of each, by its id. */
  readonly paid: ReadonlyMap<string, readonly Settled[]>;
  /** The payments that went into them whole. */
  readonly payments: ReadonlySet<string>;
}

interface Claim {
  /** Nothing for what the supplier was owed when the book was opened: nobody knows its VAT. */
  readonly expense: string | null;
  readonly day: string;
  left: bigint;
}

/**
 * Nobody can set a payment against an expense on account. So what a supplier was paid, and is set against nothing, has paid their
 * expenses, the oldest first.
 */
export function owedExpenses({ book, tenant }: Pick<ReadCall, 'book' | 'tenant'>): OwedExpenses {
  const claims = new Map<unknown, Claim[]>();
  const paid = new Map<string, Settled[]>();
  const payments = new Set<string>();
  for (const { party_id, expense, day, amount } of book.all(OWED, [tenant.id])) {
    const ofParty = claims.get(party_id) ?? [];
    claims.set(party_id, ofParty);
    ofParty.push({
      ...{ expense: expense === null ? null : String(expense), day: String(day) },
      left: BigInt(String(amount)),
    });
  }
  for (const { id, party_id, day, amount } of book.all(LOOSE, [tenant.id, SETTLEMENT])) {
    let rest = BigInt(String(amount));
    let isKnown = true;
    for (const claim of claims.get(party_id) ?? []) {
      const isEnough = rest <= claim.left;
      const part = isEnough ? rest : claim.left;
      if (part <= 0n) continue;
      rest -= part;
      claim.left -= part;
      if (claim.expense === null) isKnown = false;
      else {
        const of = paid.get(claim.expense) ?? [];
        paid.set(claim.expense, of);
        // What was paid ahead counts once there is something to pay.
        const isAhead = String(day) < claim.day;
        of.push({ day: isAhead ? claim.day : String(day), amount: part, by: 'money' });
      }
    }
    if (isKnown && rest === 0n) payments.add(String(id));
  }
  return { paid, payments };
}

const OWED = `
  SELECT l.party_id, iif(e.source_type = 'expense', e.source_id, NULL) AS expense, e.entry_date AS day,
    SUM(l.credit_minor - l.debit_minor) AS amount
  FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.party_id IS NOT NULL
    JOIN accounts a ON a.id = l.account_id AND a.code = '2000'
  WHERE e.tenant_id = ?1 AND e.source_type IN ('expense', 'opening_balance') AND e.state <> 'superseded'
    AND NOT EXISTS (SELECT 1 FROM journal_entries r WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.source_id = e.id)
  GROUP BY e.id, l.party_id HAVING amount > 0 ORDER BY e.entry_date, e.rowid`;

const LOOSE = `
  SELECT p.id, p.party_id, p.payment_date AS day, p.amount_minor
    - (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_allocations WHERE payment_id = p.id)
    - (SELECT COALESCE(SUM(amount_minor), 0) FROM payment_document_allocations WHERE payment_id = p.id) AS amount
  FROM payments p LEFT JOIN server_document_details d ON d.id = p.id
  WHERE p.tenant_id = ?1 AND p.direction = 'disbursement' AND p.sync_state <> 'deleted' AND p.method <> ?2
    AND d.details ->> 'is_advance' IS NOT 1 AND p.party_id IS NOT NULL
  ORDER BY p.payment_date, p.rowid`;
