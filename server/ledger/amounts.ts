import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { exponentOf } from '../../packages/shared/currency.ts';
import { decimalParts, writeDecimal } from '../../packages/shared/decimal.ts';
import { largestTyped } from '../../packages/shared/largest-amount.ts';
import { MoneyValue } from '../../packages/shared/money.ts';
import { groupThousands } from '../../public/shared/group-thousands.ts';
import { Misfit } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Reader } from '../http/route.ts';
import type { LedgerCall } from './feed.ts';

/** Minor units as the screens read amounts: exact decimal text, "1250.00". */
export const majorText = ({ tenant }: Pick<LedgerCall, 'tenant'>, minor: bigint | number | string): string =>
  writeDecimal(BigInt(minor), exponentOf(tenant.currency));

/** For sentences that people read: "PKR 1,500.00". */
export const moneyText = (call: Pick<LedgerCall, 'tenant'>, minor: bigint | number | string): string =>
  `${call.tenant.currency} ${groupThousands(majorText(call, minor))}`;

/** Writes the amounts of long lists as `majorText` does, and asks for the decimals of the currency once. */
export function moneyWriter({ tenant }: Pick<LedgerCall, 'tenant'>): (minor: unknown) => string {
  const decimals = exponentOf(tenant.currency);
  return (minor) => writeDecimal(BigInt(String(minor)), decimals);
}

/** What a sale or a purchase comes to, and what of that is paid and still due, for answers. */
export function tellTotals(row: SqlRow, money: (minor: unknown) => string) {
  const [total, paid] = [money(row.total_minor), money(row.paid_minor)];
  const balance = money(BigInt(Number(row.total_minor)) - BigInt(Number(row.paid_minor)));
  return {
    total_exact: total,
    total,
    paid_exact: paid,
    paid,
    balance,
    ...(row.status !== 'void' && { amount_paid_exact: paid, amount_due_exact: balance }),
  };
}

/** An amount as a screen sends it: decimal text, or a number as older forms do. */
export const amount: Reader<string> = (value) => {
  const text = typeof value === 'number' ? String(value) : value;
  if (typeof text !== 'string' || !/^-?\d{1,15}(\.\d{1,10})?$/.test(text.trim())) throw new Misfit('must be an amount');
  return text.trim();
};

/** The minor units of an amount. More decimals than the currency has are refused, never rounded away. */
export function minorOf({ tenant }: Pick<LedgerCall, 'tenant'>, text: string): number {
  const decimals = exponentOf(tenant.currency);
  if (/[1-9]/.test(decimalParts(text).fraction.slice(decimals))) {
    refuse(422, 'INVALID_AMOUNT', [
      '{amount} has more decimals than {currency} knows.',
      { amount: text, currency: tenant.currency },
    ]);
  }
  const minor = Number(MoneyValue.parse(text, tenant.currency).amount);
  if (Math.abs(minor) > largestTyped(decimals))
    refuse(422, 'INVALID_AMOUNT', ['{amount} is too large an amount.', { amount: text }]);
  return minor;
}

/** Reads an amount that can't be below zero into minor units. */
export function priceOf(call: Pick<LedgerCall, 'tenant'>, text: string): number {
  const minor = minorOf(call, text);
  return minor >= 0 ? minor : refuse(422, 'INVALID_AMOUNT', 'Enter an amount of zero or more.');
}
