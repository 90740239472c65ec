/*
 * Adds up the movements of a bank register exactly, in minor units held as bigint, and gives the
 * results back as text in the currency's format. The exported functions first get a reader and a
 * writer from `exactly`, so a missing currency or money authority is refused before any amount is
 * read. Rows go through `sidesOf` before they are summed, so that an incomplete row ends the sum
 * instead of counting as zero. Nothing is kept between calls.
 */
import { sum } from '../../packages/shared/decimal.ts';
import { decimalsIn, isSignedDecimal } from '../../packages/shared/exact-text.ts';
import type { ExactMoney } from '../shared/money.ts';
import { isPresent, isText, refuse } from './answers/answer-reading.ts';

/** An amount of a register: exact text, or whole units of its currency as a number. */
export type BankMoney = string | number;

/** As much of a register's row as is added up. A row that lacks a side refuses the sum. */
export interface BankMovement {
  in?: BankMoney | null;
  out?: BankMoney | null;
}

type Authority = Pick<ExactMoney, 'toMinorExact' | 'format' | 'currencyExponent'> | undefined;

export interface RegisterSummary {
  /** The opening balance with what the person has ticked. */
  balance: string;
  /** What the statement says beyond that. */
  difference: string;
  balanced: boolean;
}

export function registerSummary(
  rows: readonly BankMovement[],
  selected: Iterable<number>,
  opening: BankMoney,
  statement: BankMoney,
  currency: string,
  money: Authority = globalThis.Money,
): RegisterSummary {
  const { read, write } = exactly(currency, money);
  let balance = read(opening);
  for (const index of selected) {
    // An index outside `rows` gives undefined, which `sidesOf` refuses; one that comes twice is
    // counted twice. With an opening of 100.00, a ticked row of 25.00 in and 0.00 out makes the
    // balance 125.00, and a statement of 120.00 then leaves a difference of -5.00.
    const row = sidesOf(rows[index]);
    balance += read(row.in) - read(row.out);
  }
  const difference = read(statement) - balance;
  return { balance: write(balance), difference: write(difference), balanced: difference === 0n };
}

export function registerTotals(
  rows: readonly BankMovement[],
  currency: string,
  money: Authority = globalThis.Money,
): { in: string; out: string } {
  const { read, write } = exactly(currency, money);
  const sides = rows.map(sidesOf);
  const total = (side: 'in' | 'out') => write(sum(sides.map((row) => read(row[side]))));
  return { in: total('in'), out: total('out') };
}

export function bankDifference(
  incoming: BankMoney,
  outgoing: BankMoney,
  currency: string,
  money: Authority = globalThis.Money,
): string {
  const { read, write } = exactly(currency, money);
  return write(read(incoming) - read(outgoing));
}

function exactly(currency: string, money: Authority) {
  if (!currency || !money?.toMinorExact || !money.format) return refuse('Bank currency or exact money is unavailable');
  return {
    read(value: BankMoney): bigint {
      // A number is taken only as a safe integer, because a binary fraction such as 0.1 isn't
      // exact: 12 is read as the text 12, but 12.5 has to arrive as text.
      const text = isText(value) || Number.isSafeInteger(value) ? String(value).trim() : '';
      if (!isSignedDecimal(text)) return refuse('Bank money must be exact decimal text');
      if (decimalsIn(text) > money.currencyExponent(currency))
        refuse('Bank amount has more decimals than its currency');
      return money.toMinorExact(text, currency);
    },
    write: (minor: bigint) => money.format(minor, currency),
  };
}

function sidesOf(row: BankMovement | undefined): { in: BankMoney; out: BankMoney } {
  if (!isPresent(row?.in) || !isPresent(row.out)) return refuse('The bank register is incomplete. Fetch it again.');
  return { in: row.in, out: row.out };
}
