import { DEFAULT_CHART, SystemAccount } from '../../../../packages/accounting-core/chart.ts';
import { cashSources } from '../../../services/ledger/cash-sources.ts';
import { jvControlKind } from '../../../services/ledger/shell-journal-voucher.ts';
import { enabledModules } from '../../../services/session/enabled-modules.ts';
import type { AccountHead } from '../../../shared/shell-records.ts';
import type { SpokenAccount } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';
import type { Movement } from './money-movements.ts';

/** What a form needs to know of an account. */
export type Account = Pick<AccountHead, 'c' | 'n' | 'uid'>;

/** Accounts that people pay or earn by hand although the system posts to them, too. */
const PAID_BY_HAND: readonly string[] = [
  SystemAccount.SalesRevenue,
  SystemAccount.SalariesExpense,
  SystemAccount.BankCharges,
  SystemAccount.BankInterestIncome,
  SystemAccount.TaxPayable,
];
const SELDOM_PAID = codesOf((role) => !PAID_BY_HAND.includes(role));

const ADVANCES = codesOf((role) => role === SystemAccount.EmployeeAdvances);

/** The cash and bank accounts. None where the device book isn't open to the person: then nothing can be posted either. */
export function moneyAccounts(): (SpokenAccount & Account)[] {
  try {
    return cashSources().map(({ id, code, name, moneyKind, isUsual }) => {
      return { uid: id, c: code, n: name, k: 'asset', s: 'Bank & Cash', m: moneyKind, u: isUsual };
    });
  } catch {
    return [];
  }
}

/** What may stand against the money of a movement, the usual accounts first. */
export function accountsAgainst({ uniqueAccounts }: Shell, { against }: Movement): readonly Account[] {
  const money = moneyAccounts();
  if (against.length === 0) return money;
  const isMoney = ({ c }: Account) => money.some((account) => account.c === c);
  // Advances to staff belong to payroll, where it is in use. It knows nothing of money that is entered here: what was lent would
  // never be taken off the wages, and what was paid back would be taken off once more.
  const isOfPayroll = ({ c }: Account) => ADVANCES.has(c) && enabledModules()?.includes('payroll');
  const heads = uniqueAccounts().filter(
    (head) => against.includes(head.k) && !isMoney(head) && !isMovedByDocuments(head) && !isOfPayroll(head),
  );
  const rank = ({ c, k }: AccountHead) => (k === against[0] ? 0 : 2) + (SELDOM_PAID.has(c) ? 1 : 0);
  return heads.sort((one, other) => rank(one) - rank(other));
}

/** The chart for the reader of sentences. Only verified accounts may pass for the cash or bank that somebody named. */
export function spokenAccounts({ uniqueAccounts }: Shell): SpokenAccount[] {
  const money = new Map(moneyAccounts().map((account) => [account.c, account]));
  return uniqueAccounts().map((head) => money.get(head.c) ?? { ...head, m: 'unverified' });
}

/** Whether bills, payments and stock documents move the account, never a person by hand. */
const isMovedByDocuments = (head: AccountHead) =>
  ['Bank & Cash', 'Inventory'].includes(head.s) || jvControlKind(head) !== null;

function codesOf(isMeant: (role: string) => boolean): ReadonlySet<string> {
  return new Set(DEFAULT_CHART.filter(({ role }) => role && isMeant(role)).map(({ code }) => code));
}
