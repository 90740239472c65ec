import { entriesOf } from '../texts/packs.ts';
import type { Area, Code } from '../texts/table.ts';

/** The application's own words, by which the home page shows how it reads in each language. */
export const SAMPLE = [
  'Cash',
  'Ledger',
  'Trial Balance',
  'Profit & Loss',
  'Balance Sheet',
  'customers',
  'suppliers',
  'Offline',
] as const;

const LANGUAGES: readonly Code[] = ['ur', 'sd', 'pa', 'ps', 'ar'];

export function languageSample(table: readonly Area[]): Readonly<Record<string, Readonly<Record<string, string>>>> {
  const sampleIn = (code: Code) => {
    const entries = entriesOf(code, table);
    return Object.fromEntries(SAMPLE.map((key) => [key, entries[key] ?? key]));
  };
  return Object.fromEntries(LANGUAGES.map((code) => [code, sampleIn(code)]));
}
