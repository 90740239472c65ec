/*
 * Sums the journal lines of a business by account in one query, adds those sums up in minor units,
 * and turns them into decimal text only for the answer.
 */
import { majorText } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';

/** The sums of every account through a day, or of all there is. */
export function readTrialBalance(call: LedgerCall, asOf?: string) {
  const { book, tenant } = call;
  // Accounts without lines in the range are missing. The sums travel as text so that BigInt gets
  // every digit, even beyond what a number holds exactly.
  const accounts = book
    .all(
      `SELECT a.id, a.code, a.name, a.type, CAST(SUM(l.debit_minor) AS TEXT) AS debit, CAST(SUM(l.credit_minor) AS TEXT) AS credit
       FROM journal_lines l
       JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
       JOIN accounts a ON a.id = l.account_id
       WHERE l.tenant_id = ? AND (?2 IS NULL OR e.entry_date <= ?2) GROUP BY a.id ORDER BY a.code`,
      [tenant.id, asOf ?? null],
    )
    .map(({ id, code, name, type, debit, credit }) => ({
      account: { id, account_id: id, code, name, type },
      debit: BigInt(String(debit)),
      credit: BigInt(String(credit)),
    }));
  // With no lines at all both totals are 0n, which counts as balanced.
  const debits = accounts.reduce((total, { debit }) => total + debit, 0n);
  const credits = accounts.reduce((total, { credit }) => total + credit, 0n);
  const text = (minor: bigint) => majorText(call, minor);
  // Puts a balance on one side only: debit 500 and credit 800 give a net debit of zero and a net
  // credit of 300.
  const above = (minor: bigint) => text(minor > 0n ? minor : 0n);
  return {
    source: 'ledger',
    canonical: true,
    currency: tenant.currency,
    as_of: asOf ?? null,
    balanced: debits === credits,
    totD: text(debits),
    totC: text(credits),
    difference: text(debits > credits ? debits - credits : credits - debits),
    rows: accounts.map(({ account, debit, credit }) => ({
      ...account,
      d: text(debit),
      c: text(credit),
      net_debit: above(debit - credit),
      net_credit: above(credit - debit),
    })),
  };
}
