import type { AccountHead } from './shell-records.ts';

/** What the register of cash and bank accounts takes from the shell. */
export interface CashRegisterNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  /** The chart without duplicate codes. */
  heads(): AccountHead[];
  /** The reader of the device book; fails while there is none. */
  read(): { available(): boolean; accountBalances?(): unknown };
  /** Brings the lists' own figures up to date first. */
  project(): void;
  minor(value: unknown): bigint;
  /** An amount in the business's currency. */
  format(minor: bigint): string;
  escape(value: unknown): string;
}

/** Draws the register into its table, and says there why it can't. */
export interface CashRegister {
  render(needs: CashRegisterNeeds): void;
}

/** Exact amounts as ledgers show them: grouped, without trailing zeros. */
export interface LedgerAmounts {
  minor(value: unknown): bigint;
  format(money: typeof globalThis.Money, minor: bigint, currency: string): string;
}

declare global {
  var DodevaVhellCashbook: CashRegister | undefined;
  var DodevaVhellLedger: LedgerAmounts | undefined;
}
