import type { Phrase } from '../../core/phrases.ts';
import { isOnServer } from '../../shared/on-server.ts';
import type { AccountHead, Party } from '../../shared/shell-records.ts';
import type { JournalSpecLine } from '../offline/write-through.ts';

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

/** Whose balances the head sums up, if it does: its lines must name the party. */
export function jvControlKind(head: Pick<AccountHead, 's'> | null): PartyKind | null {
  if (head?.s === 'Accounts Receivable') return 'customer';
  return head?.s === 'Accounts Payable' ? 'supplier' : null;
}

export function jvTotals(lines: readonly VoucherLine[], { readAmount }: VoucherGround): VoucherTotals {
  const totals: VoucherTotals = { debit: 0n, credit: 0n, isUnreadable: false };
  for (const line of lines) {
    for (const [side, text] of [
      ['debit', line.dr],
      ['credit', line.cr],
    ] as const) {
      const minor = text.trim() ? readAmount(text) : 0n;
      if (minor === null) totals.isUnreadable = true;
      else totals[side] += minor;
    }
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

/** Null for a line without an amount: the voucher opens with two of them. */
function readLine(
  { ac, dr, cr, pt }: VoucherLine,
  { acctOf, readAmount, partyByCode }: VoucherGround,
): JournalSpecLine | { error: Phrase } | null {
  if (!ac && !dr.trim() && !cr.trim()) return null;
  if (!ac) return { error: 'Every line with an amount needs an account' };
  const [debit, credit] = [dr, cr].map((text) => (text.trim() ? readAmount(text) : 0n));
  if (typeof debit !== 'bigint' || typeof credit !== 'bigint') {
    return { error: 'A line has an amount that is not a figure' };
  }
  if (debit > 0n && credit > 0n) return { error: 'A line is either a debit or a credit, not both' };
  if (debit === 0n && credit === 0n) return null;

  const head = acctOf(ac);
  if (head?.s === 'Inventory') {
    return {
      error: 'Inventory cannot be posted by hand — record a purchase, opening stock or a stock adjustment instead',
    };
  }
  const line = { accountCode: ac, debitMinor: Number(debit), creditMinor: Number(credit) };
  const kind = jvControlKind(head);
  if (!kind) return line;
  if (!pt) return { error: [`The {account} line must name the ${kind} it belongs to`, { account: head?.n ?? ac }] };
  const party = partyByCode(kind, pt);
  if (!isOnServer(party)) return { error: `That ${kind} has not uploaded yet — sync first, then post this entry` };
  return { ...line, partyId: party.uid };
}
