import { SystemAccount } from '../../../packages/accounting-core/chart.ts';
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import type { Phrase } from '../../core/phrases.ts';
import { isPositiveDecimal, moneyString } from '../../services/exact-input.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import {
  jvBlankLine,
  jvControlKind,
  jvSides,
  jvTotals,
  NO_STOCK_BY_HAND,
  type PartyKind,
  type VoucherLine,
} from '../../services/ledger/shell-journal-voucher.ts';
import { pageMoney } from '../../shared/money.ts';

/** A line as it is typed: `ac` holds the id of the account, `pt` that of the party. */
export interface EntryLine extends VoucherLine {
  memo: string;
}

export const blankLine = (): EntryLine => ({ ...jvBlankLine(), memo: '' });

export interface EntryGround {
  /** What the books need the account for. */
  roleOf(account: string): unknown;
  readonly currency: string;
  readonly day: string;
}

/** How far the entry is, for the meter above its lines. */
export interface Weighed {
  readonly isReady: boolean;
  readonly label: Phrase;
  /** Between the sides, as plain text; absent while a figure can't be read. */
  readonly difference?: string;
  /** How much of the larger side the smaller one makes up: 0 to 100. */
  readonly share: number;
  /** What is wrong with one of the lines. */
  readonly problem?: string;
}

export const partyKindOf = (role: unknown): PartyKind | null => jvControlKind({ role });

/** An entry can be posted once its sides are equal and every balance that it moves has an owner. */
export function weigh(lines: readonly EntryLine[], { roleOf, currency, day }: EntryGround): Weighed {
  if (!isCalendarDay(day)) return stopped('A valid accounting date is required');
  const readAmount = (text: string) => {
    try {
      return amountMinor(moneyString(text, { currency }), currency, day);
    } catch {
      return null;
    }
  };
  const { debit, credit, isUnreadable } = jvTotals(lines, { readAmount });
  if (isUnreadable) return { isReady: false, label: 'Check the amounts', share: 0 };
  for (const line of lines) {
    const sides = jvSides(line, readAmount);
    const isEmpty = !line.ac && !line.dr.trim() && !line.cr.trim();
    if (!isEmpty && (!line.ac || (sides.debit && sides.credit))) {
      return stopped('Choose an account and one debit or credit for every line.');
    }
    if (roleOf(line.ac) === SystemAccount.Inventory) return stopped(NO_STOCK_BY_HAND);
  }

  const isBalanced = debit === credit && debit > 0n;
  const partyless = lines.findIndex((line) => partyKindOf(roleOf(line.ac)) && !line.pt && hasAmount(line));
  const [smaller, larger] = debit < credit ? [debit, credit] : [credit, debit];
  const isReady = isBalanced && partyless < 0;
  return {
    isReady,
    label: isReady
      ? 'Balanced — ready to post'
      : isBalanced
        ? [
            `Line {number} needs the ${partyKindOf(roleOf(lines[partyless]?.ac ?? ''))} it belongs to`,
            { number: partyless + 1 },
          ]
        : larger === 0n
          ? 'Enter debits and credits'
          : 'Unbalanced',
    difference: pageMoney().format(larger - smaller, currency, day),
    share: larger === 0n ? 0 : Number((smaller * 100n) / larger),
  };
}

const stopped = (problem: string): Weighed => ({ isReady: false, label: 'Unbalanced', share: 0, problem });

const hasAmount = ({ dr, cr }: EntryLine) => isPositiveDecimal(dr) || isPositiveDecimal(cr);

/** The lines as the server gets them; those without an amount stay behind. */
export const postingLines = (lines: readonly EntryLine[]) =>
  lines
    .filter((line) => line.ac && hasAmount(line))
    .map(({ ac, pt, dr, cr, memo }) => ({
      account_id: ac,
      ...(pt && { party_id: pt }),
      debit: dr.trim() || '0',
      credit: cr.trim() || '0',
      ...(memo.trim() && { memo: memo.trim() }),
    }));
