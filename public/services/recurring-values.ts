/*
 * Checks the server's answers about recurring entries and works out what the active schedules come
 * to in a month. readSchedules tests the listing as a whole, while recurringCommitments takes
 * schedules of unknown shape and tests amount, currency, frequency and status itself before it
 * adds anything up. Arithmetic runs in bigint minor units through the Money that the caller hands
 * in. One unusable schedule refuses the whole result instead of being skipped, so a sum never
 * silently lacks an entry.
 */
import { decimalsIn, isDecimal } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import type { ExactMoney } from '../shared/money.ts';
import { ENTRY_FREQUENCIES, type EntryFrequency } from '../shared/recurrence.ts';
import {
  checkFields,
  checkRows,
  type Fields,
  isCount,
  isCurrencyCode,
  isFilledText,
  isList,
  isOneOf,
  must,
  readRows,
  refuse,
} from './answers/answer-reading.ts';

type Money = Pick<ExactMoney, 'currencyExponent' | 'toMinorExact' | 'timesQtyExact' | 'divideByQtyExact'>;

/** What an amount comes to in a month. */
const MONTHLY = {
  // A month counts as 4.33 weeks, so 100.00 a week (10000 minor units) becomes 43300, slightly
  // less than 52/12 would give.
  Weekly: (amount: bigint, money: Money) => money.timesQtyExact(amount, '4.33'),
  Monthly: (amount: bigint) => amount,
  Quarterly: (amount: bigint, money: Money) => money.divideByQtyExact(amount, 3),
  Yearly: (amount: bigint, money: Money) => money.divideByQtyExact(amount, 12),
} satisfies Record<EntryFrequency, (amount: bigint, money: Money) => bigint>;

const isFrequency = isOneOf(...ENTRY_FREQUENCIES);

/** An entry that comes again, as the server lists it. */
export interface Schedule extends Fields {
  readonly id: string;
  readonly title: string;
  readonly memo?: string | null;
  readonly frequency: EntryFrequency;
  /**
   * Decimal text in whole units of the currency; readAmount turns it into minor units.
   */
  readonly amount: string;
  readonly currency: string;
  readonly debit_account_id: string;
  readonly credit_account_id: string;
  readonly next_run_date: string;
  readonly last_run_date?: string | null;
  readonly status: 'active' | 'paused';
  readonly max_runs?: number | null;
  readonly run_count: number;
  /** Why it is still due. */
  readonly problem?: string | null;
}

/** The schedules, and how many entries the server posted while it answered. */
export function readSchedules(answer: unknown): { rows: readonly Schedule[]; executed: number } {
  const { rows, executed } = must(isRecord, 'GET /recurring returned an invalid response')(answer);
  // Both lists have to be there, even though only the length of the second is handed on.
  if (!isList(rows) || !isList(executed)) return refuse('Recurring schedule evidence is incomplete');
  checkRows(rows, (row) => {
    const schedule = must(isRecord, 'A recurring schedule is unavailable')(row);
    checkFields(schedule, SCHEDULE);
    // SCHEDULE covers ids, title, next run and run count. Frequency, amount, currency and status
    // are tested in recurringCommitments, so a new use of those fields needs its own check.
    return schedule as unknown as Schedule;
  });
  return { rows: rows as Schedule[], executed: executed.length };
}

const filled = must(isFilledText, 'A recurring schedule is unavailable');
const SCHEDULE = {
  id: filled,
  title: filled,
  next_run_date: filled,
  debit_account_id: filled,
  credit_account_id: filled,
  run_count: must(isCount, 'A recurring schedule is unavailable'),
};

/** What the active schedules come to in a month, in minor units of each currency. Paused ones are checked as well. */
export function recurringCommitments(schedules: unknown, money: Money): Map<string, bigint> {
  // Keyed by currency, because amounts in different currencies can't be added.
  const commitments = new Map<string, bigint>();
  readRows(must(isList, 'Recurring schedules are unavailable')(schedules), (row) => {
    const schedule = must(isRecord, 'A recurring schedule is unavailable')(row);
    const { currency, amount } = readAmount(schedule, money);
    const frequency = must(isFrequency, 'A recurring schedule frequency is unavailable')(schedule.frequency);
    const status = must(isOneOf('active', 'paused'), 'A recurring schedule status is unavailable')(schedule.status);
    // A currency that has only paused schedules gets no key at all, not a zero.
    if (status === 'paused') return;
    // With 50.00 monthly and 1200.00 yearly in one currency, the key goes from 5000 to 5000 +
    // 10000 = 15000.
    commitments.set(currency, (commitments.get(currency) ?? 0n) + MONTHLY[frequency](amount, money));
  });
  return commitments;
}

/** Proves that "Run Now" posted an entry. */
export function recurringPostingResult(answer: unknown): Fields & { readonly entry_id: string } {
  const unconfirmed = 'The server did not confirm a posted recurring entry';
  const posted = must(isRecord, unconfirmed)(answer);
  checkFields(posted, { entry_id: must(isFilledText, unconfirmed) });
  return posted;
}

function readAmount({ currency, amount }: Fields, money: Money): { currency: string; amount: bigint } {
  // More decimals than the currency has are refused, not rounded: 10.505 fails where the exponent
  // is 2.
  if (!isCurrencyCode(currency) || !isDecimal(amount) || decimalsIn(amount) > money.currencyExponent(currency)) {
    return refuse('A recurring schedule amount or currency is unavailable');
  }
  const minor = money.toMinorExact(amount, currency);
  if (minor === 0n) refuse('A recurring schedule requires a positive amount');
  return { currency, amount: minor };
}
