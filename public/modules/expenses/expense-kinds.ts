import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { WAY_CHOICES } from '../../../packages/accounting-core/ways-to-pay.ts';

/** What people spend money on, with the colour that stands for it. */
export const CATEGORIES = [
  ['rent', 'Rent', '#0d6b57'],
  ['utilities', 'Utilities', '#2f9e84'],
  ['salaries', 'Salaries', '#e39a2d'],
  ['supplies', 'Supplies', '#3b82c4'],
  ['marketing', 'Marketing', '#9b5de5'],
  ['transport', 'Transport', '#1c7f4f'],
  ['repairs', 'Repairs', '#c4472e'],
  ['other', 'Other', '#5f6f64'],
] as const;

/** For a list of choices. */
export const CATEGORY_NAMES = CATEGORIES.map(([key, label]) => [key, label] as const);

/** A category that came from elsewhere is called by its key. */
export function categoryOf(key: string): { readonly label: string; readonly colour: string } {
  const [, label = key, colour = '#5f6f64'] = CATEGORIES.find(([known]) => known === key) ?? [];
  return { label, colour };
}

/** The accounts that every chart begins with. Their names may have changed since. */
const OWN_ACCOUNTS: Readonly<Record<string, string>> = {
  rent: AccountCode.Rent,
  salaries: AccountCode.SalariesExpense,
  utilities: AccountCode.Utilities,
  transport: AccountCode.Transport,
};

interface Head {
  readonly name: string;
  readonly code?: unknown;
}

/** The expense account that is called like the category, such as the business's own "Marketing". */
export const headOf = <One extends Head>(category: string, heads: readonly One[]): One | undefined =>
  heads.find(({ name }) => name.startsWith(categoryOf(category).label)) ??
  heads.find(({ code }) => code === (OWN_ACCOUNTS[category] ?? AccountCode.OtherExpenses));

export const categoryAt = (head: Head | undefined): string =>
  CATEGORIES.find(([, label]) => head?.name.startsWith(label))?.[0] ??
  Object.keys(OWN_ACCOUNTS).find((category) => OWN_ACCOUNTS[category] === head?.code) ??
  'other';

/** How an expense is settled. */
export const SETTLEMENTS = [...WAY_CHOICES, ['ap', 'Accounts Payable']] as const;

export const settlementOf = (method: string): string => SETTLEMENTS.find(([key]) => key === method)?.[1] ?? method;
