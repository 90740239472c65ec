import { sum } from '../../../../packages/shared/decimal.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { Shell } from '../context.ts';

/** How the business stands, from the books on this device. Exact amounts in minor units. */
export interface HomeFigures {
  /** What was sold today. */
  readonly sales: bigint;
  /** In every till and bank account together. */
  readonly money: bigint;
  /** What customers owe, less what they have paid ahead. */
  readonly toReceive: bigint;
  readonly toPay: bigint;
  /** A download hasn't come to its end: there may be more. */
  readonly isPartial: boolean;
}

/** Who owes what stands on the first; what was paid ahead, or is to be given back, on the others. */
const RECEIVABLES = ['1100', '2150', '2170'];
const PAYABLES = ['2000', '1160'];

/** Fails while the book isn't there, whole and readable: nobody may take a missing figure for a zero. */
export function readHomeFigures(shell: Shell): HomeFigures {
  const reader = shell.canonicalRead();
  const book = reader.snapshotStatus();
  if (!book.ready) throw new Error(book.reason);
  const { whole } = documentMoney;
  const on = (codes: readonly string[]) => sum(codes.map((code) => whole(reader.accountBalanceByCode(code) ?? 0)));
  return {
    sales: whole(reader.salesOn(shell.isoToday())),
    money: on(shell.cashCodes()),
    toReceive: on(RECEIVABLES),
    toPay: -on(PAYABLES),
    isPartial: book.partial === true,
  };
}
