import { say } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import { type Check, fieldsOf, isFilledText, refuse } from '../answers/answer-reading.ts';
import { amountMinor } from '../financial-summary.ts';
import { writtenDay } from './written-document.ts';

/** How the amounts of one paper are read and written. None of them may be below zero. */
export interface PaperAmounts {
  readonly minor: Check<bigint>;
  /** With all the decimals that the currency had on that day. */
  write(minor: bigint): string;
  /** A saved amount as it is printed. */
  readonly text: Check<string>;
}

export function paperAmounts(currency: string, day: string, negative: string): PaperAmounts {
  const minor = (value: unknown) => {
    const amount = amountMinor(value, currency, day);
    return amount < 0n ? refuse(negative) : amount;
  };
  const write = (amount: bigint) => pageMoney().format(amount, currency, day);
  return { minor, write, text: (value) => write(minor(value)) };
}

/** Something that a paper says beside what all of them have, such as "Due:" and the day. */
export type PaperFact = readonly [label: string, value: string];

/**
 * What a document says beside its number, its day, its party and its sums. The table has the label of each further column, or
 * undefined for what no customer or supplier reads, and `satisfies` the document's columns: one that it lacks doesn't compile.
 */
export const factsOf = (document: unknown, labels: Readonly<Record<string, string | undefined>>): PaperFact[] =>
  Object.entries(labels).flatMap(([column, label]) => {
    const value = fieldsOf(document)[column];
    return label && isFilledText(value) ? [[label, writtenDay(value)] as const] : [];
  });

export const factLines = (facts: readonly PaperFact[]): string[] =>
  facts.map(([label, value]) => `${say(label)} ${value}`);

/** Figures that the server keeps at today's decimals say something else on a day when the currency had others. */
export function needTodaysDecimals(currency: string, day: string, sentence: string): void {
  const money = pageMoney();
  if (money.currencyExponent(currency, day) !== money.currencyExponent(currency)) refuse(sentence);
}

/** Nobody may take a paper for valid whose record is a draft or was taken back: its title says so. */
export const paperTitle = (title: string, status: unknown): string =>
  status === 'draft' || status === 'void' ? `${title} (${say(status).toUpperCase()})` : title;

export const sumOf = (amounts: readonly bigint[]): bigint => amounts.reduce((sum, amount) => sum + amount, 0n);
