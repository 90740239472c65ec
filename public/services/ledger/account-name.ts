import { DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import type { AccountHead } from '../../shared/shell-records.ts';
import { PRODUCTION_ACCOUNTS } from './production-accounts.ts';

const STANDARD = new Map(
  [...DEFAULT_CHART, ...PRODUCTION_ACCOUNTS].flatMap(({ code, name }) => (name ? [[code, name]] : [])),
);

/** Lines of a balance sheet that are no accounts of the chart. */
const PRESENTED: readonly string[] = [
  'Customer credits / advances',
  'Supplier prepayments / debit balances',
  'Retained earnings brought forward',
];

const isOfSystem = (code: string, name: string) => STANDARD.get(code) === name || PRESENTED.includes(name);

/** An account's name for the screen: what the system created is translated, what the business named itself isn't. */
export const accountName = ({ c, n }: Pick<AccountHead, 'c' | 'n'>): string => (isOfSystem(c, n) ? say(n) : n);

/** How lists and choices write an account: "1000 · Cash in Hand". */
export const accountTitle = ({ code, name }: Account): string =>
  `${code} · ${accountName({ c: String(code), n: String(name) })}`;

type Account = { readonly code?: unknown; readonly name?: unknown };

/**
 * How a choice names an account: without its code, which reads like an amount of money beside "Cash in Hand". Only of several
 * that are called the same, the code tells which is meant.
 */
export const accountChoice = (account: Account, among: readonly Account[] = []): string =>
  among.some(({ code, name }) => name === account.name && code !== account.code)
    ? accountTitle(account)
    : accountName({ c: String(account.code), n: String(account.name) });

/** The same for markup, where it follows the person when the language is switched. */
export const accountNameMarkup = (code: string, name: string): TrustedMarkup =>
  isOfSystem(code, name) ? inMarkup(name) : ownText(name);
