import { asInTemplate, isTotal, likeTemplate, OPENINGS } from '../list-headings.ts';
import { accounts } from './accounts.ts';
import { items } from './items.ts';
import { journal } from './journal.ts';
import type { ImportKind } from './kind.ts';
import { bankaccounts, categories, dimensions, employees, services, taxcodes, taxrates } from './masters.ts';
import { customers, suppliers } from './parties.ts';

/** The lists that go through the ordinary import, by the name on their buttons. */
const IMPORT_KINDS = {
  customers,
  suppliers,
  items,
  journal,
  accounts,
  categories,
  dimensions,
  services,
  taxcodes,
  taxrates,
  bankaccounts,
  employees,
} satisfies Record<string, ImportKind>;

export const importKind = (name: string): ImportKind | undefined =>
  Object.hasOwn(IMPORT_KINDS, name) ? IMPORT_KINDS[name as keyof typeof IMPORT_KINDS] : undefined;

/** The rows of such a list from its headings on, which get our names. */
export function rowsOfKind(name: string, rows: string[][]): string[][] {
  const { headings, columns = [], usual } = importKind(name) ?? {};
  const known = name === 'opening' ? OPENINGS : headings;
  // In a journal, "Total" may be a filling station.
  const list = known ? rows.filter((row) => !isTotal(row)) : rows;
  return likeTemplate(list, known ?? asInTemplate(columns), usual);
}

/** Every template. Opening balances have an import of their own. */
export const TEMPLATES: Readonly<Record<string, Pick<ImportKind, 'file' | 'columns' | 'examples'>>> = {
  ...IMPORT_KINDS,
  opening: {
    file: 'opening-balances.csv',
    columns: ['type', 'code', 'name', 'opening_balance'],
    examples: [
      ['customer', 'CUST-001', 'Al-Madina Traders', '250000'],
      ['supplier', 'SUPP-001', 'Karachi Mills', '98000'],
      ['account', '1000', 'Cash in Hand', '50000'],
    ],
  },
};
