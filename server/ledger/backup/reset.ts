import { recordChange } from '../../business/audit.ts';
import type { Call } from '../../http/route.ts';
import { missNothing } from '../sync/after-restore.ts';
import { raiseEpoch } from '../sync/epoch.ts';
import { outliveFilings } from '../tax/late-tax.ts';
import { bookTables, withoutGuards } from './book-tables.ts';

/** What a business goes on with after it has cleared its books: its accounts with their groups, its places, taxes and rules, and what it has to account for. */
const KEPT: ReadonlySet<string> = new Set([
  'accounts',
  'server_accounts',
  'server_bank_accounts',
  'cash_flow_categories',
  'accounting_dimensions',
  'warehouses',
  'units',
  'tax_codes',
  'tax_rates',
  'server_tax_locations',
  'server_tax_reviews',
  'server_replaced_taxes',
  'server_named_ends',
  'server_resumed_rates',
  'payroll_tax_rules',
  'server_leave_types',
  'server_production_settings',
  'server_withholding',
  'server_withholding_rules',
  'server_uk_tax_reference',
  'server_compliance_versions',
  'server_outlived_filings',
  'fx_rates',
  'server_field_stamps',
  'server_ledger',
]);

/** What a company declares of itself, and how it accounts for VAT, is no document either. */
const PARTLY_KEPT: Readonly<Record<string, string>> = {
  server_uk_evidence: "WHERE kind NOT IN ('company', 'profile')",
};

/** Removes every party, item, document and balance, and gives the number of rows that were removed. */
export function resetBooks(call: Call): { data_epoch: number; rows_removed: number } {
  const { book, tenant } = call;
  let removed = 0;
  withoutGuards(book, () => {
    for (const table of bookTables(book).filter((name) => !KEPT.has(name))) {
      const rows = `FROM ${table} ${PARTLY_KEPT[table] ?? ''}`;
      removed += Number(book.get(`SELECT COUNT(*) AS n ${rows}`)?.n);
      book.run(`DELETE ${rows}`);
    }
  });
  const filed = book.all("SELECT case_id FROM server_compliance_versions WHERE state = 'filed'");
  outliveFilings(
    book,
    filed.map(({ case_id }) => String(case_id)),
  );
  const data_epoch = raiseEpoch(call);
  missNothing(call);
  recordChange(call, { entity: 'books', id: tenant.id, action: 'erase', after: { rows: removed } });
  return { data_epoch, rows_removed: removed };
}
