import type { LedgerAmount } from '../../../packages/database/reads/ledger-lines.ts';
import { whole } from '../reports/book-accounts.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** A ledger in minor units, on the side on which its account grows. What was brought into the book is no movement. */
export interface LedgerStatement {
  readonly opening: bigint;
  readonly debits: bigint;
  readonly credits: bigint;
  readonly debitEntries: number;
  readonly creditEntries: number;
  readonly closing: bigint;
  /** After each line. */
  readonly balances: readonly bigint[];
}

/** Fails at the first line that no ledger can have: then no figure of it is to be trusted. */
export function ledgerStatement(lines: readonly LedgerAmount[], isDebitNatured: boolean): LedgerStatement {
  let [opening, debits, credits, closing] = [0n, 0n, 0n, 0n];
  let [debitEntries, creditEntries] = [0, 0];
  const balances = lines.map(({ debitMinor, creditMinor, isOpening }) => {
    const [debit, credit] = [whole(debitMinor), whole(creditMinor)];
    if (debit < 0n || credit < 0n || (debit !== 0n && credit !== 0n)) {
      throw new Error('The canonical statement has an invalid journal side');
    }
    const movement = isDebitNatured ? debit - credit : credit - debit;
    closing += movement;
    if (isOpening) {
      opening += movement;
    } else {
      debits += debit;
      credits += credit;
      if (debit !== 0n) debitEntries += 1;
      if (credit !== 0n) creditEntries += 1;
    }
    return closing;
  });
  return { opening, debits, credits, debitEntries, creditEntries, closing, balances };
}

/** A plain amount as ledgers have it: thousands in groups, and no zeros at the end. */
export const ledgerAmount = (major: string): string =>
  documentMoney.amount(major.includes('.') ? major.replace(/\.?0+$/, '') : major);
