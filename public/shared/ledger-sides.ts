/** The side of the ledger on which an amount stands. */
export type Side = 'debit' | 'credit';

/** How banks and other programs call the two sides. The letter D is one side here, and beside a K the same one. */
const WORDS: readonly Readonly<Record<Side, RegExp>>[] = [
  {
    debit:
      /^(d|dr|debits?|withdrawal|receivables?|to(receive|get|collect)|you(ll|will)(get|receive)|len[aei]y?(hai|hain)?|بنام|لین[اےی](ہے|ہیں)?)$/,
    credit:
      /^(c|cr|credits?|deposit|payables?|to(pay|give)|you(ll|will)(give|pay)|den[aei]y?(hai|hain)?|jama|جمع|دین[اےی](ہے|ہیں)?)$/,
  },
  { debit: /^(d|debet)$/, credit: /^(k|kredit)$/ },
  { debit: /^(s|soll)$/, credit: /^(h|haben)$/ },
];

export type SideReader = (text?: string) => Side | undefined;

const READERS = WORDS.map(
  ({ debit, credit }): SideReader =>
    (text = '') => {
      const word = text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
      return debit.test(word) ? 'debit' : credit.test(word) ? 'credit' : undefined;
    },
);

/** What reads a column that holds nothing but sides; undefined for any other. */
export const sideReader = (texts: readonly (string | undefined)[]): SideReader | undefined =>
  texts.length > 0 ? READERS.find((sideOf) => texts.every(sideOf)) : undefined;

/** Finds the column that tells the side of each amount: that of a balance stands behind it. */
export function sideColumn(
  headings: readonly string[],
  amount: number,
  textsOf: (column: number, heading: string) => readonly (string | undefined)[],
) {
  const telling = headings.flatMap((heading, at) => {
    const sideOf = sideReader(textsOf(at, heading));
    return sideOf ? [{ at, sideOf }] : [];
  });
  return telling.find(({ at }) => at > amount) ?? telling[0];
}
