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

/** The accounts of the chart that are called like a category. */
const OWN_ACCOUNTS: Readonly<Record<string, string>> = {
  rent: '6000',
  salaries: '6100',
  utilities: '6200',
  transport: '6300',
};
const OTHER_EXPENSES = '6900';

export const accountCodeOf = (category: string): string => OWN_ACCOUNTS[category] ?? OTHER_EXPENSES;

export const categoryAt = (accountCode: string): string =>
  Object.keys(OWN_ACCOUNTS).find((category) => OWN_ACCOUNTS[category] === accountCode) ?? 'other';

/** How an expense is settled, and the account of the chart that is credited unless another is named. */
export const SETTLEMENTS = [
  ['cash', 'Cash', '1000'],
  ['bank', 'Bank', '1010'],
  ['ap', 'Accounts Payable', '2000'],
] as const;

export const settlementOf = (method: string): string => SETTLEMENTS.find(([key]) => key === method)?.[1] ?? method;
