import { sum, writeDecimal } from '../../../packages/shared/decimal.ts';
import { decimalsIn, decimalUnits, isDecimal } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { BUSINESS_FEATURES, featureForPath } from '../../shared/business-capabilities.ts';

export interface Summarized {
  readonly path: string;
  readonly body?: unknown;
  readonly created?: string | undefined;
}

/** A piece of a summary: a word of ours, which is translated, or something that the business wrote. */
export interface SummaryText {
  readonly text: string;
  readonly isWord: boolean;
}

const KINDS: readonly (readonly [RegExp, string])[] = [
  [/^\/sales$/, 'Sale'],
  [/^\/payments$|\/settle$/, 'Payment'],
  [/^\/returns$/, 'Customer return'],
  [/^\/purchase-returns$/, 'Supplier return'],
  [/\/reverse$/, 'Reversal'],
  [/^\/payments/, 'Payment'],
  [/\/refund$/, 'Refund'],
  [/\/deliver$|^\/delivery-challans/, 'Delivery Challan'],
  [/^\/invoices|\/invoice$/, 'Invoice'],
  [/^\/(customer-pos|sales-orders|orders)(\/|$)/, 'Order'],
  [/^\/bills/, 'Bill'],
  [/^\/purchase-orders$/, 'Purchase order'],
  [/^\/purchases/, 'Purchase'],
  [/^\/expenses/, 'Expense'],
  [/^\/journal/, 'Journal entry'],
  [/^\/credit-notes/, 'Credit note'],
];
const AMOUNTS = ['total', 'amount', 'amount_paid', 'amount_received', 'tendered'];

/**
 * A request in one line: what it is, its title or name, its amount, its items, its id and when it was stored, as far as it has them.
 * For other pages and the phone application: nothing here calls it.
 */
export const pendingSummary = (request: Summarized): string =>
  summaryOf(request)
    .map((part) => part.map(({ text }) => text).join(' '))
    .join(' · ');

/** The parts of that line, for a screen that speaks other languages. */
export function summaryOf({ path, body, created }: Summarized): SummaryText[][] {
  const fields = isRecord(body) ? body : {};
  const amount = AMOUNTS.map((name) => fields[name]).find(isDecimal) ?? debited(fields.lines);
  const items = Array.isArray(fields.items) ? fields.items.length : 0;
  const text = (name: string) => (typeof fields[name] === 'string' ? fields[name] : '');
  const id = text('id');
  const title = text('title') || text('name') || text('memo');
  return [
    [word(kindOf(path))],
    title ? [value(title)] : [],
    amount ? [value(fields.currency ? `${fields.currency} ${amount}` : amount)] : [],
    items > 0 ? [value(String(items)), word(items === 1 ? 'item' : 'items')] : [],
    id ? [word('ID'), value(`${id.slice(0, 8)}…`)] : [],
    created ? [word('saved'), value(created)] : [],
  ].filter((part) => part.length > 0);
}

/** What an entry of the journal comes to. */
function debited(lines: unknown): string | undefined {
  const debits = (Array.isArray(lines) ? lines : []).map((line) => Object(line).debit).filter(isDecimal);
  const decimals = Math.max(0, ...debits.map(decimalsIn));
  const total = sum(debits.map((debit) => decimalUnits(debit, decimals) ?? 0n));
  return total > 0n ? writeDecimal(total, decimals) : undefined;
}

/** Whatever has no word of its own goes by the part of the business that it belongs to. */
function kindOf(path: string): string {
  const [, kind] = KINDS.find(([pattern]) => pattern.test(path)) ?? [];
  if (kind) return kind;
  const feature = featureForPath(path);
  return BUSINESS_FEATURES.find(({ id }) => id === feature)?.label ?? 'Request';
}

const word = (text: string): SummaryText => ({ text, isWord: true });
const value = (text: string): SummaryText => ({ text, isWord: false });
