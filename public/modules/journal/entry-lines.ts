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
  /** What is wrong, or still missing. */
  readonly label: Phrase;
  /** Between the sides, as plain text; absent while a figure can't be read. */
  readonly difference?: string;
  /** How much of the larger side the smaller one makes up: 0 to 100. */
  readonly share: number;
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
  if (isUnreadable) return stopped('Check the amounts');
  for (const line of lines) {
    const sides = jvSides(line, readAmount);
    const isEmpty = !line.ac && !line.dr.trim() && !line.cr.trim();
    if (!isEmpty && (!line.ac || (sides.debit && sides.credit))) {
      return stopped('Choose an account and one debit or credit for every line.');
    }
    if (roleOf(line.ac) === SystemAccount.Inventory) return stopped(NO_STOCK_BY_HAND);
  }

  const [smaller, larger] = debit < credit ? [debit, credit] : [credit, debit];
  const state = {
    isReady: false,
    difference: pageMoney().format(larger - smaller, currency, day),
    share: larger === 0n ? 0 : Number((smaller * 100n) / larger),
  };
  if (larger === 0n) return { ...state, label: 'Enter debits and credits' };
  if (debit !== credit) return { ...state, label: 'Unbalanced' };
  for (const [at, { ac, pt, ...sides }] of lines.entries()) {
    const owner = partyKindOf(roleOf(ac));
    if (!owner || pt || !hasAmount(sides)) continue;
    return { ...state, label: [`Line {number} needs the ${owner} it belongs to`, { number: at + 1 }] };
  }
  return { ...state, isReady: true, label: 'Balanced — ready to post' };
}

const stopped = (label: string): Weighed => ({ isReady: false, label, share: 0 });

const hasAmount = ({ dr, cr }: Pick<EntryLine, 'dr' | 'cr'>) => isPositiveDecimal(dr) || isPositiveDecimal(cr);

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
