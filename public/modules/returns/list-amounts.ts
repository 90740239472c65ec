import {
  type Fields,
  fieldsOf,
  isFilledText,
  isIdentityText,
  isOneOf,
  readRows,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { needTodaysDecimals, sumOf } from '../../services/papers/paper-source.ts';
import { pageMoney } from '../../shared/money.ts';

export const PAGE_SIZE = '30';

const LISTS = {
  /** Of returns. */
  total: {
    day: 'return_date',
    counted: 'posted',
    isWhole: ({ status, type, return_no }: Fields) =>
      isOneOf('posted', 'void')(status) && isOneOf('customer', 'supplier')(type) && isFilledText(return_no),
    refusal: 'Return identity or status is unavailable',
  },
  /** Of credit notes. */
  balance: {
    day: 'issued_at',
    counted: 'open',
    isWhole: ({ status, credit_no, balance }: Fields) =>
      isOneOf('open', 'redeemed', 'void')(status) &&
      isIdentityText(credit_no) &&
      (status === 'open' || !/[1-9]/.test(String(balance))),
    refusal: 'Credit note identity, balance or status is unavailable',
  },
};

/**
 * What the returns in a list were worth, or what is left of the credit notes in it. One row that can't be trusted fails the
 * whole list: nobody may take a part of it for all.
 */
export function listAmounts(
  rows: readonly unknown[],
  key: keyof typeof LISTS,
  currency = summaryCurrency() ?? '',
): string {
  const { day, counted, isWhole, refusal } = LISTS[key];
  const amounts = readRows(rows, (value, isNew) => {
    const row = fieldsOf(value);
    if (!isFilledText(row.id) || !isNew(row.id) || row.currency !== currency) {
      refuse('Financial list identity or currency is unavailable');
    }
    const amount = amountMinor(row[key], currency);
    if (amount < 0n) refuse('Return amount is invalid');
    const undated = 'This currency had other decimals on that date. This return can’t be saved here';
    needTodaysDecimals(currency, financialDate(row[day]) ?? refuse(undated), undated);
    if (!isWhole(row)) refuse(refusal);
    return row.status === counted ? amount : 0n;
  });
  return pageMoney().format(sumOf(amounts), currency);
}
