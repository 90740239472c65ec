import { AccountCode } from '../../../packages/accounting-core/chart.ts';

/** What people call the expense accounts that every business has: the first line that fits tells the account. */
const USUAL_EXPENSES: readonly (readonly [words: RegExp, code: string, name: string])[] = [
  // "Chai pani" is no water bill.
  [/\btea\b/i, AccountCode.OtherExpenses, 'Other Expenses'],
  [/\b(?:rent|kiraya)\b|کرایہ/i, AccountCode.Rent, 'Rent'],
  [
    /\b(?:salar(?:y|ies)|wages?|pay|tankhwah?|mazdoor[a-z]*|diha[rd]i|labou?r)\b|تنخواہ|مزدور/i,
    AccountCode.SalariesExpense,
    'Salaries',
  ],
  [
    /\b(?:electric(?:ity)?|bijli|gas|water|pani|internet|wifi|phone|mobile|utilit(?:y|ies))\b|بجلی|گیس|پانی/i,
    AccountCode.Utilities,
    'Utilities',
  ],
  [
    /\b(?:petrol|diesel|fuel|transport|fare|freight|delivery|rickshaw|taxi)\b|پٹرول|پیٹرول|ڈیزل/i,
    AccountCode.Transport,
    'Transport',
  ],
];

export function usualExpense(words: string): { code: string; name: string } | undefined {
  const [, code, name] = USUAL_EXPENSES.find(([said]) => said.test(words)) ?? [];
  return code && name ? { code, name } : undefined;
}

const VEHICLE =
  'gaa?ri|r[ai]c?ks?h[aewy]+|ch?ingchi|truck|taxi|bus|van|suzuki|loader|رکشے|رکشہ|رکشا|ٹیکسی|گاڑی|ٹرک|بس|سوزوکی|لوڈر';
const RENT = 'kiray[ae]|کرای[ہے]|کرائے';
const FARES = [
  `(?:${VEHICLE})(?: (?:k[aei]|ko|کا|کے|کو))?( (?:rs )?\\d\\S*)? (?:${RENT})`,
  `(?:${RENT})( (?:rs )?\\d\\S*)? (?:${VEHICLE})(?: (?:ka|کا))?`,
].map((words) => new RegExp(`(?<=^|\\s)${words}(?=$|\\s)`));

const OF_CARRIER = new RegExp(`(?<=transport\\S*(?: (?:ka|ko|ki|کا|کو))?(?: (?:rs )?\\d\\S*)? )(?:${RENT})(?=$|\\s)`);

/** "Kiraya" is rent or a fare: for a rickshaw it is the fare, and what a carrier gets is one, too. */
export const withFares = (text: string): string =>
  FARES.reduce((said, words) => said.replace(words, 'fare$1'), text).replace(OF_CARRIER, 'fare');
