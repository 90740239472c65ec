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
export const accountTitle = ({ code, name }: { readonly code?: unknown; readonly name?: unknown }): string =>
  `${code} · ${accountName({ c: String(code), n: String(name) })}`;

/** How a choice names an account that money comes from or goes to, and whether that is cash or a bank. */
export const moneySourceName = ({ name, code, method }: { name?: unknown; code?: unknown; method?: unknown }): string =>
  `${accountName({ c: String(code), n: String(name) })} (${code}) · ${say(String(method))}`;

/** The same for markup, where it follows the person when the language is switched. */
export const accountNameMarkup = (code: string, name: string): TrustedMarkup =>
  isOfSystem(code, name) ? inMarkup(name) : ownText(name);
