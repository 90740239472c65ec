/*
 * Runs the accounting checks on a small set of books built in SQL, in which no check finds a
 * fault. A test appends statements that break something and then looks for the broken rows by id,
 * so a finding can be traced to the added text. The ids passed on are tenant 1 and period 3. Rows
 * of tenant 2 are mixed in to show that one tenant's faults stay out of another's report.
 */
import { expect, test } from 'vitest';
import { accountingIntegrity } from '../../public/shared/accounting-integrity.ts';
import { openStatements } from './prepared-statements.ts';

/**
 * Several rows sit right on a limit that must still pass: a tax rate of 10000, a residual value
 * equal to the cost of 900, and an entry whose one debit of 500 meets two credits of 200 and 300.
 * The two suspense accounts exist but have no lines, so they don't block the close until a line is
 * moved there.
 */
const TABLES = `
CREATE TABLE journal_entries (id, tenant_id, entry_date, reference);
CREATE TABLE journal_lines (id, journal_entry_id, account_id, debit_minor, credit_minor);
CREATE TABLE chart_of_accounts (id, tenant_id, code, name);
CREATE TABLE fiscal_periods (id, tenant_id, name);
CREATE TABLE sales (tenant_id, status);
CREATE TABLE purchases (tenant_id, status);
CREATE TABLE tax_codes (id);
CREATE TABLE tax_rates (id, tenant_id, code, rate_bps, tax_code_id);
CREATE TABLE fx_rates (id, tenant_id, base_currency, quote_currency, rate_numerator TEXT, rate_denominator TEXT);
CREATE TABLE fixed_assets (id, tenant_id, asset_code, cost_minor, residual_minor, useful_life_months);
CREATE TABLE depreciation_runs (tenant_id, asset_id, period_id);
INSERT INTO fiscal_periods VALUES (3, 1, 'March');
INSERT INTO chart_of_accounts VALUES (1, 1, '1000', 'Cash'), (2, 1, '2999', 'Suspense clearing'), (9, 1, '9999', 'Other');
INSERT INTO journal_entries VALUES (1, 1, '2026-03-01', 'A');
INSERT INTO journal_lines VALUES (1, 1, 1, 500, 0), (2, 1, 1, 0, 200), (3, 1, 1, 0, 300);
INSERT INTO tax_codes VALUES (1);
INSERT INTO tax_rates VALUES (1, 1, 'STD', 10000, 1);
INSERT INTO fx_rates VALUES (1, 1, 'USD', 'PKR', '28000', '100');
INSERT INTO fixed_assets VALUES (1, 1, 'VAN', 900, 900, 60);
INSERT INTO depreciation_runs VALUES (1, 1, 3);
`;

/** What every check says of sound books, with something added to them. */
const check = (added = '') => accountingIntegrity.runAll(openStatements(TABLES + added), 1, 3);
const ids = (rows: { id?: unknown }[]) => rows.map(({ id }) => id);

test('sound books pass, and nothing is claimed that was not tested', () => {
  expect(check()).toMatchObject({ ok: true, period_close: { period: { name: 'March' }, can_close: true } });
  // A reconciliation that was not carried out is reported as null, not as true or false, and null
  // does not stop can_close from being true.
  const untested = { ar_reconciled: null, ap_reconciled: null, bank_reconciled: null, tax_reconciled: null };
  expect(check().period_close).toMatchObject({ ...untested, inventory_reconciled: null });
  expect(accountingIntegrity.runAll(openStatements(TABLES))).not.toHaveProperty('period_close');
  // Period 3 exists but belongs to tenant 1, so for tenant 2 it counts as not found.
  expect(() => accountingIntegrity.periodClosePrecheck(openStatements(TABLES), 2, 3)).toThrow(
    'Fiscal period 3 not found',
  );
});

test('entries with one line or none, unequal sides and lost lines are found', () => {
  const { journal, ok } = check(`
    INSERT INTO journal_entries VALUES (2, 1, '', 'one line'), (3, 1, '', 'no line'), (4, 1, '', ''), (5, 2, '', '');
    INSERT INTO journal_lines VALUES (4, 2, 1, 100, 0), (5, 4, 1, 100, 0), (6, 4, 1, 0, 99), (7, 44, 1, 1, 0);`);
  expect(ok).toBe(false);
  // Entry 2 has a single line, 3 has none and 4 is out by one unit, 100 against 99. Entry 5 has no
  // lines either, but it is tenant 2's.
  expect(ids(journal.unbalanced_entries)).toEqual([2, 3, 4]);
  expect(journal.unbalanced_entries[1]).toEqual({
    id: 3,
    entry_date: '',
    reference: 'no line',
    debit_minor: 0,
    credit_minor: 0,
    line_count: 0,
  });
  expect(journal.orphan_lines).toEqual([{ id: 7, journal_entry_id: 44 }]);
});

test('impossible rates and assets are found', () => {
  const { tax, fx, fixed_assets } = check(`
    INSERT INTO tax_rates VALUES (2, 1, 'A', 10001, 1), (3, 1, 'B', -1, 1), (4, 1, 'C', 0, 5), (5, 2, 'D', -1, 5);
    INSERT INTO fx_rates VALUES (2, 1, 'PKR', 'PKR', '1', '1'), (3, 1, 'USD', 'PKR', '1', '0');
    INSERT INTO fixed_assets VALUES (2, 1, 'A', 900, 901, 60), (3, 1, 'B', 900, 0, 0), (4, 1, 'C', -1, -1, 1);
    INSERT INTO depreciation_runs VALUES (1, 1, 3), (2, 2, 3), (2, 2, 3);`);
  expect([ids(tax.invalid_rates), ids(tax.orphan_rates)]).toEqual([[2, 3], [4]]);
  expect([ids(fx.invalid_rates), ids(fixed_assets.invalid_assets)]).toEqual([
    [2, 3],
    [2, 3, 4],
  ]);
  // The added run repeats the one in the base books, hence n is 2. The doubled run of asset 2
  // belongs to tenant 2 and is left out.
  expect(fixed_assets.duplicate_depreciation_runs).toEqual([{ asset_id: 1, period_id: 3, n: 2 }]);
});

test.each([
  ['an open sale', "INSERT INTO sales VALUES (1, 'draft'), (2, 'draft')", { open_document_count: 1 }],
  ['an open purchase', "INSERT INTO purchases VALUES (1, 'pending'), (1, 'posted')", { open_document_count: 1 }],
  ['suspense by its name', 'UPDATE journal_lines SET account_id = 2 WHERE id = 2', { suspense_balance_minor: -200 }],
  ['suspense by its code', 'UPDATE journal_lines SET account_id = 9 WHERE id = 1', { suspense_balance_minor: 500 }],
])('%s keeps the period open', (_, added, found) => {
  expect(check(added)).toMatchObject({ ok: false, period_close: { ...found, can_close: false } });
});
