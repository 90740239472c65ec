import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { ReadCall } from '../../http/route.ts';
import type { Settled } from './vat-debts.ts';

export type Moved = Pick<Settled, 'day' | 'amount'>;

/** What a customer or supplier was credited with for returned goods. */
export interface ReturnedCredit {
  readonly total: bigint;
  /** What of it was set against their own document, because that was unpaid. */
  readonly unpaid: bigint;
  /** The rest had been paid: when it went back, and when that was taken back. */
  readonly wentBack: readonly Moved[];
  /** The day on which the return was taken back: the goods stayed sold after all. */
  readonly takenBackOn: string | undefined;
}

interface Open extends ReturnedCredit {
  readonly wentBack: Moved[];
  left: bigint;
  takenBackOn: string | undefined;
}

/** What became of the money for each return. Nobody says what a refund is for, so it pays out the oldest return first. */
export function returnedCredits({ book, tenant }: Pick<ReadCall, 'book' | 'tenant'>): Map<string, ReturnedCredit> {
  const credits = new Map<string, Open>();
  const ofParties = new Map<unknown, Open[]>();
  const refunds = new Map<unknown, { readonly credit: Open; readonly amount: bigint }[]>();
  for (const { event, id, party_id, ...row } of book.all(EVENTS, [tenant.id])) {
    const [day, amount] = [String(row.day), BigInt(String(row.amount))];
    const ofParty = ofParties.get(party_id) ?? [];
    ofParties.set(party_id, ofParty);
    const known = credits.get(String(id));
    if (event === 'return') {
      const unpaid = BigInt(String(row.unpaid));
      const credit = { total: amount, unpaid, wentBack: [], left: amount - unpaid, takenBackOn: undefined };
      credits.set(String(id), credit);
      ofParty.push(credit);
    } else if (event === 'kept' && known) {
      known.left = 0n;
      known.takenBackOn = day;
    } else if (event === 'refund') {
      let rest = amount;
      const parts = ofParty.flatMap((credit) => {
        const isEnough = rest <= credit.left;
        const part = isEnough ? rest : credit.left;
        if (part <= 0n || credit.takenBackOn) return [];
        rest -= part;
        return { credit, amount: part };
      });
      refunds.set(id, parts);
      for (const part of parts) move(part.credit, day, part.amount);
    } else if (event === 'refund_undone') {
      for (const part of refunds.get(id) ?? []) move(part.credit, day, -part.amount);
    }
  }
  return credits;
}

function move(credit: Open, day: string, amount: bigint): void {
  credit.left -= amount;
  credit.wentBack.push({ day, amount });
}

/**
 * What came back and was paid out, as it happened. Of a refund only what was owed on the account counts, not what had been
 * paid ahead.
 */
const EVENTS = `
  WITH taken AS (SELECT source_id AS id, entry_date AS day FROM journal_entries WHERE tenant_id = ?1 AND source_type = 'reversal'),
  returns AS (
    SELECT r.id, r.party_id, r.document_date, r.total_minor, r.content, t.day AS kept_on FROM server_documents r
      LEFT JOIN journal_entries e ON e.tenant_id = ?1 AND e.source_type = 'return' AND e.source_id = r.id
      LEFT JOIN taken t ON t.id = e.id
    WHERE r.kind = 'return' AND r.party_id IS NOT NULL AND COALESCE(r.content ->> 'given_back', 'account') = 'account'
  ), refunds AS (
    SELECT e.id, l.party_id, e.entry_date, abs(SUM(l.debit_minor - l.credit_minor)) AS amount, t.day AS undone_on
    FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.party_id IS NOT NULL
      JOIN accounts a ON a.id = l.account_id AND a.code IN ('${AccountCode.AccountsReceivable}', '${AccountCode.AccountsPayable}')
      LEFT JOIN taken t ON t.id = e.id
    WHERE e.tenant_id = ?1 AND e.source_type = 'refund' GROUP BY e.id
  )
  SELECT 1 AS step, 'return' AS event, id, party_id, document_date AS day, total_minor AS amount,
    COALESCE((SELECT amount_minor FROM payments WHERE id = content ->> 'settlement_id'), 0)
      + COALESCE((SELECT SUM(value ->> 'amount_minor') FROM json_each(content, '$.written_off')), 0) AS unpaid FROM returns
  UNION ALL SELECT 2, 'refund', id, party_id, entry_date, amount, 0 FROM refunds
  UNION ALL SELECT 3, 'refund_undone', id, party_id, undone_on, amount, 0 FROM refunds WHERE undone_on IS NOT NULL
  UNION ALL SELECT 4, 'kept', id, party_id, kept_on, 0, 0 FROM returns WHERE kept_on IS NOT NULL
  ORDER BY day, step, id`;
