import type { AccountPostings } from '../../../packages/database/reads/account-postings.ts';
import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { lateList } from '../../../packages/shared/late-list.ts';
import { whole } from '../reports/book-accounts.ts';

/** A ledger in minor units, on the side on which its account grows. */
export interface LedgerStatement {
  readonly rows: readonly LedgerLine[];
  /** What was brought into the book. It is in the balances, and in no other figure. */
  readonly opening: bigint;
  readonly debits: bigint;
  readonly credits: bigint;
  readonly debitEntries: number;
  readonly creditEntries: number;
  readonly closing: bigint;
  /** The day of the last line; empty without one. */
  readonly lastDay: string;
}

export interface LedgerLine {
  readonly line: StatementRow;
  readonly isOpening: boolean;
  /** After this line. */
  readonly balance: bigint;
}

/** Fails at the first line that no ledger can have: then no figure of it is to be trusted. */
export function ledgerStatement(lines: readonly StatementRow[], isDebitNatured: boolean): LedgerStatement {
  let [opening, debits, credits, closing] = [0n, 0n, 0n, 0n];
  let [debitEntries, creditEntries] = [0, 0];
  const rows = lines.map((line) => {
    const [debit, credit] = [whole(line.debitMinor), whole(line.creditMinor)];
    if (debit < 0n || credit < 0n || (debit !== 0n && credit !== 0n)) {
      throw new Error('The canonical statement has an invalid journal side');
    }
    const movement = isDebitNatured ? debit - credit : credit - debit;
    closing += movement;
    const isOpening = line.sourceType === 'opening_balance';
    if (isOpening) {
      opening += movement;
    } else {
      debits += debit;
      credits += credit;
      if (debit !== 0n) debitEntries += 1;
      if (credit !== 0n) creditEntries += 1;
    }
    return { line, isOpening, balance: closing };
  });
  const lastDay = lines.at(-1)?.date ?? '';
  return { rows, opening, debits, credits, debitEntries, creditEntries, closing, lastDay };
}

/** The same for an account, which may have tens of thousands of lines: each is read when somebody looks at it. */
export function accountStatement(postings: AccountPostings, isDebitNatured: boolean): LedgerStatement {
  const { length, debits, credits, debitEntries, creditEntries, lastDay } = postings;
  const onItsSide = (net: bigint) => (isDebitNatured ? net : -net);
  const rows = lateList(length, (at): LedgerLine => {
    const line = postings.at(at);
    if (!line) throw new Error('This statement isn’t on this device yet');
    const isOpening = line.sourceType === 'opening_balance';
    return { line, isOpening, balance: onItsSide(BigInt(line.balanceMinor)) };
  });
  const opening = onItsSide(postings.opening);
  const closing = opening + onItsSide(debits - credits);
  return { rows, opening, debits, credits, debitEntries, creditEntries, closing, lastDay };
}
