import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isOneOf, refuse } from '../answers/answer-reading.ts';

/** The financial statements of a period as the server computed them. Amounts are decimal text, or digits of minor units. */
export interface StatementsPackage {
  /** Stands for the state of the books from which all of it was computed. */
  readonly review_digest: string;
  readonly currency: string;
  readonly minor_exponent: number;
  readonly current: PeriodStatements;
  readonly comparative?: PeriodStatements | null;
}

export interface PeriodStatements {
  readonly from: string;
  readonly to: string;
  readonly balance_sheet: {
    readonly assets: readonly AccountLine[];
    readonly liabilities: readonly AccountLine[];
    readonly equity: readonly AccountLine[];
    readonly total_assets: string;
    readonly total_liabilities: string;
    /** The profit or loss of the period. */
    readonly retained_for_period: string;
    readonly total_equity: string;
  };
  readonly profit_and_loss: {
    readonly income: readonly AccountLine[];
    readonly expenses: readonly AccountLine[];
    readonly total_income: string;
    readonly total_expense: string;
    readonly net_profit: string;
  };
  readonly equity_changes: {
    readonly opening_minor: string;
    readonly net_profit_minor: string;
    /** What the owner brought in, less what the owner took out. */
    readonly direct_movement_minor: string;
    readonly closing_minor: string;
  };
  readonly cash_flow: {
    readonly opening_minor: string;
    readonly net_change_minor: string;
    readonly closing_minor: string;
    readonly operating: CashFlow;
    readonly investing: CashFlow;
    readonly financing: CashFlow;
  };
}

export interface AccountLine {
  readonly account_id: string;
  readonly code: string;
  readonly name: string;
  readonly amount: string;
}

export interface CashFlow {
  readonly inflowMinor: string;
  readonly outflowMinor: string;
}

/** The notes to the statements in the order in which they are numbered, and what they still lack. */
export interface NotesChecklist {
  readonly review_digest: string;
  readonly period: { readonly from: string; readonly to: string };
  readonly ready_for_review: boolean;
  readonly standard: { readonly name: string; readonly issuer: string; readonly confirmation: string };
  readonly issues: readonly string[];
  readonly notes: readonly StatementNote[];
}

export interface StatementNote {
  readonly key: string;
  readonly title: string;
  /** The paragraphs of the standard that ask for it. */
  readonly paragraphs: string;
  readonly state: 'generated' | 'entered' | 'not_applicable' | 'missing';
  readonly content?:
    | {
        readonly text: string;
        readonly lines?: readonly ScheduleLine[] | null | undefined;
        /** The accounts that it explains. */
        readonly accounts?: readonly string[];
      }
    | null
    | undefined;
  /** What somebody wrote. */
  readonly entry?:
    | { readonly body?: string | null | undefined; readonly reason?: string | null | undefined }
    | null
    | undefined;
  readonly issues?: readonly string[];
}

/** All lines of a schedule have the same fields. */
export type ScheduleLine = Readonly<Record<string, unknown>>;

const isExponent = isOneOf(0, 1, 2, 3, 4);

/** Digits of minor units as decimal text: "-12345" of two decimals is "-123.45". */
export function minorToMajor(minor: unknown, exponent: unknown): string {
  if (!isSignedDigits(minor)) refuse('A statement amount is unavailable.');
  if (!isExponent(exponent)) refuse('The currency’s minor unit is unavailable.');
  return writeDecimal(BigInt(minor), exponent);
}
