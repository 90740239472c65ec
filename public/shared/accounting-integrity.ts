/*
 * Runs SELECT queries over a business's books and returns the offending rows, so that an empty
 * list means a check has passed. The journal, tax, currency and fixed asset checks stand alone and
 * share no state but the database handle they are given. The check before a period closes builds
 * on the journal check and adds open documents and the suspense balance. One last method runs the
 * four, adds the closing check if a period is named, and folds the results into a single verdict.
 */
import { AccountCode } from '../../packages/accounting-core/chart.ts';
import type { BookAdapter } from '../../packages/database/open-book.ts';
import type { SqlRow, SqlValue } from '../../packages/database/sqlite-like.ts';
import { publish } from './publish.ts';

/** A SQL handle with prepared statements. */
type Statements = Pick<BookAdapter, 'prepare'>;
/**
 * Also the type of a fiscal period's id.
 */
type TenantId = string | number;

/**
 * Finds what makes reports disagree with the ledger. It reads and never mends; a business without an id is number 1.
 * For other pages and the phone application: nothing here calls it.
 */
export interface AccountingIntegrity {
  journalIntegrity(db: Statements, tenantId?: TenantId): JournalCheck;
  /** Says whether a fiscal period may be closed. */
  periodClosePrecheck(db: Statements, tenantId: TenantId | undefined, periodId: TenantId): PeriodCloseCheck;
  taxIntegrity(db: Statements, tenantId?: TenantId): TaxCheck;
  fxIntegrity(db: Statements, tenantId?: TenantId): FxCheck;
  fixedAssetIntegrity(db: Statements, tenantId?: TenantId): FixedAssetCheck;
  /** All of them; the closing of a period only where one is named. */
  runAll(db: Statements, tenantId?: TenantId, periodId?: TenantId | null): IntegrityReport;
}

/**
 * As in the other checks that list rows, `ok` is true exactly when every list is empty.
 */
export interface JournalCheck {
  ok: boolean;
  /** Fewer than two lines, or debits and credits that differ. */
  unbalanced_entries: SqlRow[];
  /** Lines without an entry, of all businesses: such a line names none. */
  orphan_lines: SqlRow[];
}

export interface TaxCheck {
  ok: boolean;
  invalid_rates: SqlRow[];
  orphan_rates: SqlRow[];
}

export interface FxCheck {
  ok: boolean;
  invalid_rates: SqlRow[];
}

export interface FixedAssetCheck {
  ok: boolean;
  invalid_assets: SqlRow[];
  /**
   * One row for an asset and period with their count `n`, not the runs themselves.
   */
  duplicate_depreciation_runs: SqlRow[];
}

export interface PeriodCloseCheck {
  period: SqlRow;
  journal_balanced: boolean;
  /** Null: these reconciliations are not tested here, so nothing is said of them. */
  ar_reconciled: null;
  ap_reconciled: null;
  bank_reconciled: null;
  inventory_reconciled: null;
  tax_reconciled: null;
  open_document_count: number;
  suspense_balance_minor: number;
  /**
   * Rests on the journal, the open documents and the suspense balance alone; the null fields
   * neither block nor allow it.
   */
  can_close: boolean;
}

export interface IntegrityReport {
  journal: JournalCheck;
  tax: TaxCheck;
  fx: FxCheck;
  fixed_assets: FixedAssetCheck;
  period_close?: PeriodCloseCheck;
  /**
   * Includes `can_close` when a period was named, so sound books with one draft sale still give
   * false.
   */
  ok: boolean;
}

declare global {
  var AccountingIntegrity: AccountingIntegrity | undefined;
}

const ONLY_BUSINESS = 1;

/**
 * The methods call each other through this constant and not through `this`, so each also works
 * when it is passed on by itself.
 */
export const accountingIntegrity: AccountingIntegrity = {
  journalIntegrity(db, tenantId = ONLY_BUSINESS) {
    // The LEFT JOIN keeps entries that have no lines: their sums are 0 and 0, which agree, and
    // only `line_count < 2` catches them. Two lines with 5000 debit and 4900 credit are caught by
    // the sums instead.
    const unbalanced = db
      .prepare(
        `SELECT * FROM (
           SELECT e.id, e.entry_date, e.reference, COALESCE(SUM(l.debit_minor), 0) AS debit_minor,
             COALESCE(SUM(l.credit_minor), 0) AS credit_minor, COUNT(l.id) AS line_count
           FROM journal_entries e LEFT JOIN journal_lines l ON l.journal_entry_id = e.id
           WHERE e.tenant_id = ? GROUP BY e.id
         ) WHERE line_count < 2 OR debit_minor <> credit_minor ORDER BY id`,
      )
      .all(tenantId);
    // Inside the subquery `id` is the entry's own. At most 100 rows come back, so a full list
    // means 100 or more. One such line makes `ok` false for whichever business is checked.
    const orphans = db
      .prepare(
        `SELECT id, journal_entry_id FROM journal_lines l
         WHERE NOT EXISTS (SELECT 1 FROM journal_entries WHERE id = l.journal_entry_id) LIMIT 100`,
      )
      .all();
    return { ok: none(unbalanced, orphans), unbalanced_entries: unbalanced, orphan_lines: orphans };
  },

  periodClosePrecheck(db, tenantId = ONLY_BUSINESS, periodId) {
    // Asks for the business too, so another business's period counts as not found.
    const period = db.prepare('SELECT * FROM fiscal_periods WHERE id = ? AND tenant_id = ?').get(periodId, tenantId);
    if (!period) throw new Error(`Fiscal period ${periodId} not found`);
    const { ok: isBalanced } = accountingIntegrity.journalIntegrity(db, tenantId);
    // The business is bound twice, for the entry and for the account. Debits count as positive,
    // and without matching lines the sum is NULL, which `finite` turns into 0.
    const suspense = db
      .prepare(
        `SELECT SUM(l.debit_minor - l.credit_minor) AS balance FROM journal_lines l
         JOIN journal_entries e ON e.id = l.journal_entry_id AND e.tenant_id = ?
         JOIN chart_of_accounts a ON a.id = l.account_id AND a.tenant_id = ?
         WHERE a.code = '${AccountCode.Suspense}' OR a.name LIKE '%suspense%'`,
      )
      .get(tenantId, tenantId);
    // UNION ALL matters: a plain UNION would merge equal pairs of business and status, and three
    // draft sales with two open purchases would count as 2 instead of 5.
    const open = db
      .prepare(
        `SELECT COUNT(*) AS count FROM (
           SELECT tenant_id, status FROM sales UNION ALL SELECT tenant_id, status FROM purchases
         ) WHERE tenant_id = ? AND status IN ('draft', 'open', 'pending')`,
      )
      .get(tenantId);
    const [openDocuments, suspenseBalance] = [finite(open?.count), finite(suspense?.balance)];
    return {
      period,
      journal_balanced: isBalanced,
      ar_reconciled: null,
      ap_reconciled: null,
      bank_reconciled: null,
      inventory_reconciled: null,
      tax_reconciled: null,
      open_document_count: openDocuments,
      suspense_balance_minor: suspenseBalance,
      can_close: isBalanced && openDocuments === 0 && suspenseBalance === 0,
    };
  },

  taxIntegrity(db, tenantId = ONLY_BUSINESS) {
    // Both bounds are allowed: 0 and 10000 pass, -1 and 10001 are listed.
    const invalid = db
      .prepare('SELECT id, code, rate_bps FROM tax_rates WHERE tenant_id = ? AND rate_bps NOT BETWEEN 0 AND 10000')
      .all(tenantId);
    const orphans = db
      .prepare(
        `SELECT id FROM tax_rates r
         WHERE tenant_id = ? AND NOT EXISTS (SELECT 1 FROM tax_codes WHERE id = r.tax_code_id)`,
      )
      .all(tenantId);
    return { ok: none(invalid, orphans), invalid_rates: invalid, orphan_rates: orphans };
  },

  fxIntegrity(db, tenantId = ONLY_BUSINESS) {
    // The CAST compares as whole numbers even where a part is held as text; '0.5' becomes 0 and is
    // listed.
    const invalid = db
      .prepare(
        `SELECT id, base_currency, quote_currency, rate_numerator, rate_denominator FROM fx_rates
         WHERE tenant_id = ? AND (base_currency = quote_currency
           OR CAST(rate_numerator AS INTEGER) <= 0 OR CAST(rate_denominator AS INTEGER) <= 0)`,
      )
      .all(tenantId);
    return { ok: none(invalid), invalid_rates: invalid };
  },

  fixedAssetIntegrity(db, tenantId = ONLY_BUSINESS) {
    // A residual equal to the cost passes; a cost of 100000 with a residual of 120000 is listed.
    const invalid = db
      .prepare(
        `SELECT id, asset_code, cost_minor, residual_minor, useful_life_months FROM fixed_assets
         WHERE tenant_id = ?
           AND (cost_minor < 0 OR residual_minor < 0 OR residual_minor > cost_minor OR useful_life_months <= 0)`,
      )
      .all(tenantId);
    const duplicates = db
      .prepare(
        `SELECT asset_id, period_id, COUNT(*) AS n FROM depreciation_runs
         WHERE tenant_id = ? GROUP BY asset_id, period_id HAVING COUNT(*) > 1`,
      )
      .all(tenantId);
    return { ok: none(invalid, duplicates), invalid_assets: invalid, duplicate_depreciation_runs: duplicates };
  },

  runAll(db, tenantId = ONLY_BUSINESS, periodId) {
    const checks = {
      journal: accountingIntegrity.journalIntegrity(db, tenantId),
      tax: accountingIntegrity.taxIntegrity(db, tenantId),
      fx: accountingIntegrity.fxIntegrity(db, tenantId),
      fixed_assets: accountingIntegrity.fixedAssetIntegrity(db, tenantId),
    };
    // Goes over whatever `checks` holds, so a check added there counts towards the verdict by
    // itself.
    const ok = Object.values(checks).every((check) => check.ok);
    // Compared with undefined and null rather than tested for truth, so a period numbered 0 is
    // still checked.
    if (periodId === undefined || periodId === null) return { ...checks, ok };
    // Throws for an unknown period, and then the caller gets no report at all, not even the four
    // finished checks.
    const close = accountingIntegrity.periodClosePrecheck(db, tenantId, periodId);
    return { ...checks, period_close: close, ok: ok && close.can_close };
  },
};

export const installAccountingIntegrity = () => publish('AccountingIntegrity', accountingIntegrity);

const none = (...findings: readonly SqlRow[][]) => findings.every((rows) => rows.length === 0);

/**
 * Takes undefined for a missing row and null for an empty sum, both as 0.
 */
const finite = (value: SqlValue | undefined): number => {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
};
