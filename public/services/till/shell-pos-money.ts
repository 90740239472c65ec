import type { CountryMoney } from '../../../packages/shared/countries.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { say } from '../../core/phrases.ts';
import type { ExactMoney } from '../../shared/money.ts';
import { publish } from '../../shared/publish.ts';
import { overLimitAtCounter } from '../../shared/roles.ts';
import type { Party } from '../../shared/shell-records.ts';
import { documentMoney } from '../values/shell-document-money.ts';

/** What a customer owes, and would owe after this bill. Minor units. */
export interface Credit {
  balance: bigint;
  limit: bigint;
  available: bigint;
  after: bigint;
  over: boolean;
  /** How much of the limit is used, in whole percent. */
  meter: number;
}

/** The counter's money beside the bill itself: credit, round notes, change. */
export interface PosMoney {
  minor(value: unknown): bigint;
  /** Fails with a sentence while the customer's balance or limit isn't known. */
  credit(customer: Party | undefined, total: bigint, book: { partyBalance(partyId: string): unknown }): Credit;
  /** Why the bill can't go on the account. A manager may go over a limit, but not without one. The server: `checkCounterCredit`. */
  refusal(credit: Credit, isCounterRole: boolean): string | null;
  /** What people hand over for this total, as plain decimals: the total, and the round amounts above it. */
  tenders(total: bigint, money: Pick<ExactMoney, 'currencyExponent' | 'format'>, currency: string): string[];
  /** What goes back over the counter, or how much is missing. A tender that can't be read is short of everything. */
  change(total: bigint, tender: bigint | null, show: (minor: bigint) => string): string;
}

declare global {
  var DodevaVhellPosMoney: PosMoney | undefined;
}

/** What people have in their purse, in whole units of the currency. */
const NOTES: Readonly<Record<CountryMoney, readonly bigint[]> & Record<string, readonly bigint[]>> = {
  PKR: [500n, 1000n, 5000n],
  GBP: [5n, 10n, 20n, 50n],
  EUR: [5n, 10n, 20n, 50n],
  USD: [5n, 10n, 20n, 50n],
  AED: [10n, 50n, 100n, 500n],
  SAR: [10n, 50n, 100n, 500n],
  QAR: [10n, 50n, 100n, 500n],
  BHD: [5n, 10n, 20n],
  KWD: [5n, 10n, 20n],
  OMR: [5n, 10n, 20n, 50n],
};

export const UNKNOWN_BALANCE = 'Customer balance unavailable until this customer has synced';
const NO_LIMIT = 'This customer has no credit limit set. Set one on the customer to sell on account, or take payment.';

export const posMoney: PosMoney = {
  minor(value) {
    try {
      return documentMoney.whole(value);
    } catch {
      throw new Error('An exact money amount is unavailable');
    }
  },

  credit(customer, total, book) {
    if (!customer) throw new Error('Select a customer before selling on account');
    const { uid, clm } = customer;
    if (!uid) throw new Error(UNKNOWN_BALANCE);
    if (clm === undefined) throw new Error('Credit limit unavailable; sync or edit the customer first');
    refuseNegative(total);
    const balance = posMoney.minor(book.partyBalance(uid));
    const limit = posMoney.minor(clm ?? 0);
    if (limit < 0n) throw new Error('Credit limit cannot be negative');
    const after = balance + total;
    return { balance, limit, available: limit - balance, after, over: after > limit, meter: used(after, limit) };
  },

  refusal({ over, limit }, isCounterRole) {
    if (!over) return null;
    if (isCounterRole) return overLimitAtCounter(limit);
    return limit === 0n ? NO_LIMIT : null;
  },

  tenders(total, money, currency) {
    refuseNegative(total);
    const unit = 10n ** BigInt(money.currencyExponent(currency));
    const amounts = [total, ...(NOTES[currency] ?? NOTES.PKR).map((amount) => roundUp(total, amount * unit))];
    return [...new Set(amounts)].filter((amount) => amount > 0n).map((amount) => money.format(amount, currency));
  },

  change(total, tender, show) {
    const change = (tender ?? 0n) - total;
    return change >= 0n ? show(change) : say(['short by {amount}', { amount: show(-change) }]);
  },
};

export const installPosMoney = () => publish('DodevaVhellPosMoney', posMoney);

function refuseNegative(total: bigint): void {
  if (total < 0n) throw new Error('Sale total cannot be negative');
}

function used(after: bigint, limit: bigint): number {
  if (limit === 0n || after <= 0n) return 0;
  return after >= limit ? 100 : Number(divRound(after * 100n, limit));
}

const roundUp = (amount: bigint, step: bigint): bigint => ((amount + step - 1n) / step) * step;
