import { DEFAULT_CHART, SystemAccount } from '../../../packages/accounting-core/chart.ts';
import type { Phrase } from '../../core/phrases.ts';
import { isOnServer } from '../../shared/on-server.ts';
import type { AccountHead, Party } from '../../shared/shell-records.ts';
import type { JournalSpecLine } from '../offline/post-to-engine.ts';

/** A line of the voucher as it is typed: both amounts are text. */
export interface VoucherLine {
  /** Account code. */
  ac: string;
  dr: string;
  cr: string;
  /** Code of the customer or supplier whose balance the line moves. */
  pt: string;
}

export type PartyKind = 'customer' | 'supplier';

export interface VoucherTotals {
  debit: bigint;
  credit: bigint;
  /** Something typed is no amount, and counts in neither sum. */
  isUnreadable: boolean;
}

/** What the rules ask of the book. */
export interface VoucherGround {
  acctOf(code: string): AccountHead | null;
  /** Minor units of a typed amount; null when it is none. */
  readAmount(text: string): bigint | null;
  partyByCode(kind: PartyKind, code: string): Party | undefined;
  /** Plain decimal text. */
  majorOf(minor: bigint): string;
}

export const jvBlankLine = (): VoucherLine => ({ ac: '', dr: '', cr: '', pt: '' });

/** By what the books need a head for. Credits and advances are part of what a party owes or is owed. */
const CONTROL_KINDS: ReadonlyMap<unknown, PartyKind> = new Map([
  [SystemAccount.AccountsReceivable, 'customer'],
  [SystemAccount.CustomerCredits, 'customer'],
  [SystemAccount.CustomerAdvances, 'customer'],
  [SystemAccount.AccountsPayable, 'supplier'],
  [SystemAccount.SupplierAdvances, 'supplier'],
]);

const ROLES: ReadonlyMap<string | undefined, unknown> = new Map(DEFAULT_CHART.map(({ code, role }) => [code, role]));

/**
 * Whose balances the head sums up, if it does: its lines must name the party. The shell's heads have no role, only a code.
 * Their group doesn't tell: it holds heads that people opened, such as the deposits of tenants.
 */
export const jvControlKind = (head: { readonly c?: string; readonly role?: unknown } | null): PartyKind | null =>
  CONTROL_KINDS.get(head?.role ?? ROLES.get(head?.c)) ?? null;

/** Both sides of a line in minor units; one that is left empty is zero, and null is no amount. */
export const jvSides = ({ dr, cr }: Pick<VoucherLine, 'dr' | 'cr'>, readAmount: VoucherGround['readAmount']) => ({
  debit: dr.trim() ? readAmount(dr) : 0n,
  credit: cr.trim() ? readAmount(cr) : 0n,
});

export function jvTotals(
  lines: readonly Pick<VoucherLine, 'dr' | 'cr'>[],
  { readAmount }: Pick<VoucherGround, 'readAmount'>,
): VoucherTotals {
  const totals: VoucherTotals = { debit: 0n, credit: 0n, isUnreadable: false };
  for (const line of lines) {
    const { debit, credit } = jvSides(line, readAmount);
    totals.isUnreadable ||= debit === null || credit === null;
    totals.debit += debit ?? 0n;
    totals.credit += credit ?? 0n;
  }
  return totals;
}

/** The lines for the poster, or the first reason why the entry can't be posted. */
export function jvBuildLines(
  voucher: readonly VoucherLine[],
  ground: VoucherGround,
): { lines: JournalSpecLine[] } | { error: Phrase } {
  const lines: JournalSpecLine[] = [];
  for (const typed of voucher) {
    const line = readLine(typed, ground);
    if (line && 'error' in line) return line;
    if (line) lines.push(line);
  }
  if (lines.length < 2) return { error: 'A journal entry needs at least two lines' };
  const total = (side: 'debitMinor' | 'creditMinor') => lines.reduce((sum, line) => sum + BigInt(line[side] ?? 0), 0n);
  const difference = total('debitMinor') - total('creditMinor');
  if (total('debitMinor') === 0n) return { error: 'Enter the amounts for this entry' };
  if (difference === 0n) return { lines };
  const amount = ground.majorOf(difference < 0n ? -difference : difference);
  return { error: ['Out of balance by {amount} — debits must equal credits', { amount }] };
}

export const NO_STOCK_BY_HAND =
  'Inventory cannot be posted by hand — record a purchase, opening stock or a stock adjustment instead';

/** Null for a line without an amount: the voucher opens with two of them. */
function readLine(
  { ac, dr, cr, pt }: VoucherLine,
  { acctOf, readAmount, partyByCode }: VoucherGround,
): JournalSpecLine | { error: Phrase } | null {
  if (!ac && !dr.trim() && !cr.trim()) return null;
  if (!ac) return { error: 'Every line with an amount needs an account' };
  const { debit, credit } = jvSides({ dr, cr }, readAmount);
  if (debit === null || credit === null) {
    return { error: 'A line has an amount that is not a figure' };
  }
  if (debit > 0n && credit > 0n) return { error: 'A line is either a debit or a credit, not both' };
  if (debit === 0n && credit === 0n) return null;

  const head = acctOf(ac);
  if (head?.s === 'Inventory') {
    return { error: NO_STOCK_BY_HAND };
  }
  const line = { accountCode: ac, debitMinor: Number(debit), creditMinor: Number(credit) };
  const kind = jvControlKind(head);
  if (!kind) return line;
  if (!pt) return { error: [`The {account} line must name the ${kind} it belongs to`, { account: head?.n ?? ac }] };
  const party = partyByCode(kind, pt);
  if (!isOnServer(party)) return { error: `That ${kind} has not uploaded yet — sync first, then post this entry` };
  return { ...line, partyId: party.uid };
}
