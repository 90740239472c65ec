import { AccountCode, DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import { localAccountBalance } from '../../../packages/database/reads/balances.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { CTContext, CTDraft } from '../../../public/shared/uk/ct-data.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { openAccount } from '../accounts/accounts.ts';
import { shift } from '../accounts/periods.ts';
import { periodSums, resultOf } from '../statements/account-sums.ts';
import { pounds } from './accounts-books.ts';
import type { DayRange } from './ct-tax.ts';
import type { CasePosting } from './preparation-kind.ts';

/** The kind of document that a tax provision or settlement is in the journal. */
export const TAX_ENTRY = 'corporation_tax';

/** What the books earned on some days. The tax on it is no cost of it. */
export interface Profit {
  readonly net: bigint;
  readonly tax: bigint;
  readonly beforeTax: bigint;
}

export function profitOf(call: ReadCall, { start, end }: DayRange, taxExpenseId: string): Profit {
  const accounts = periodSums(call, { from: start, to: end });
  const net = resultOf(accounts);
  const tax = accounts.find(({ account }) => account.id === taxExpenseId)?.period ?? 0n;
  return { net, tax, beforeTax: net + tax };
}

/** A line of a journal that evidence names. Debits are above zero. */
export interface NamedLine {
  readonly id: string;
  readonly date: string;
  readonly accountId: string;
  readonly accountType: string;
  readonly isControl: boolean;
  readonly amount: bigint;
  /** The day on which the whole entry was taken back. */
  readonly reversedOn: string | null;
}

export function findLine({ book, tenant }: ReadCall, entryId: string, lineId: string): NamedLine | undefined {
  const row = book.get(
    `SELECT l.id, l.account_id, e.entry_date, a.type, a.is_control, CAST(l.debit_minor - l.credit_minor AS TEXT) AS amount,
       (SELECT MIN(entry_date) FROM journal_entries r
         WHERE r.tenant_id = e.tenant_id AND r.source_type = 'reversal' AND r.source_id = e.id) AS reversed_on
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id JOIN accounts a ON a.id = l.account_id
     WHERE e.id = ? AND l.id = ? AND e.tenant_id = ? AND e.state = 'final'`,
    [entryId.toLowerCase(), lineId.toLowerCase(), tenant.id],
  );
  return (
    row && {
      id: String(row.id),
      date: String(row.entry_date),
      accountId: String(row.account_id),
      accountType: String(row.type),
      isControl: row.is_control === 1,
      amount: BigInt(String(row.amount)),
      reversedOn: row.reversed_on === null ? null : String(row.reversed_on),
    }
  );
}

const MOST_ASSETS = 500;

/** The latest journals that recorded things which the business uses for years, each with their lines. */
export function assetJournals({ book, tenant }: ReadCall): CTContext['source_entries'] {
  const rows = book.all(
    `SELECT e.id AS entry, e.entry_date, e.reference, e.memo, l.id, a.code, a.name, CAST(l.debit_minor AS TEXT) AS cost
     FROM accounts a JOIN journal_lines l ON l.account_id = a.id JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE a.tenant_id = ?1 AND a.type = 'Asset' AND l.debit_minor > 0 AND e.state = 'final'
       AND e.source_type <> 'reversal'
       AND (a.code = '${AccountCode.FixedAssets}'
         OR a.parent_id = (SELECT id FROM accounts WHERE tenant_id = ?1 AND code = '${AccountCode.FixedAssets}')
         OR a.id IN (SELECT asset_account_id FROM fixed_assets WHERE tenant_id = ?1))
     ORDER BY e.entry_date DESC, e.rowid DESC, l.line_no LIMIT ${MOST_ASSETS}`,
    [tenant.id],
  );
  const entries = new Map(rows.map((row) => [String(row.entry), row]));
  return [...entries].map(([id, { entry_date, reference, memo }]) => ({
    id,
    label: [entry_date, reference, memo].filter(Boolean).join(' · '),
    lines: rows
      .filter(({ entry }) => entry === id)
      .map((line) => ({
        id: String(line.id),
        label: `${line.code} ${line.name} · ${pounds(BigInt(String(line.cost)))}`,
      })),
  }));
}

/** The two accounts that hold nothing but Corporation Tax. */
export interface TaxAccounts {
  readonly expense: string;
  readonly payable: string;
}

export const taxAccountsOf = (draft: CTDraft): TaxAccounts => ({
  expense: draft.tax_expense_account_id,
  payable: draft.ct_payable_account_id,
});

/** What keeps these accounts from being the company's own for Corporation Tax, if anything. */
export function accountProblems(call: ReadCall, { expense, payable }: TaxAccounts): string[] {
  const dedicated = dedicatedAccounts(call);
  return [
    ...(dedicated.expense.includes(expense) ? [] : ['tax_expense_account_is_not_dedicated']),
    ...(dedicated.payable.includes(payable) ? [] : ['tax_payable_account_is_not_dedicated']),
  ];
}

/** The accounts that can hold nothing but Corporation Tax: the standard ones have their own use, others are used already. */
export function dedicatedAccounts({ book, tenant }: ReadCall): CTContext['dedicated_accounts'] {
  const accounts = book.all(
    `SELECT id, code, type FROM accounts a
     WHERE tenant_id = ?1 AND type IN ('Expense', 'Liability') AND active = 1 AND is_control = 0
       AND sync_state <> 'deleted'
       AND NOT EXISTS (SELECT 1 FROM tax_codes WHERE a.id IN (payable_account_id, receivable_account_id))
       AND NOT EXISTS (SELECT 1 FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
         WHERE l.account_id = a.id
           AND e.source_type NOT IN ('${TAX_ENTRY}', 'manual', 'opening_balance', 'reversal')
           AND NOT EXISTS (SELECT 1 FROM journal_entries r
             WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.source_id = e.id))`,
    [tenant.id],
  );
  const of = (wanted: string) =>
    accounts
      .filter(({ code, type }) => type === wanted && !DEFAULT_CHART.some((one) => one.code === code))
      .map(({ id }) => String(id));
  return { expense: of('Expense'), payable: of('Liability') };
}

const USUAL = [
  { code: '2400', name: 'Corporation Tax Payable', type: 'Liability' },
  { code: '6950', name: 'Corporation Tax', type: 'Expense' },
] as const;

/** Opens the accounts that a company needs for its tax, unless it has had such ones. */
export function openTaxAccounts(call: Call): void {
  for (const account of USUAL) {
    const known = call.book.get(
      `SELECT 1 FROM accounts WHERE tenant_id = ? AND (code = ? OR (type = ? AND name LIKE '%corporation tax%'))`,
      [call.tenant.id, account.code, account.type],
    );
    if (!known) openAccount(call, uuidv7(), account);
  }
}

/** The tax of one period as its own entries stand in the books; what was taken back doesn't. */
export interface Posted {
  readonly provided: bigint;
  readonly paid: bigint;
  /** The entries that charged it. */
  readonly provisions: readonly string[];
  /** What was posted stands on other accounts than these. */
  readonly isElsewhere: boolean;
}

export function postedTax(
  { book, tenant }: ReadCall,
  { payable, expense }: TaxAccounts,
  entries: readonly CasePosting[],
): Posted {
  const standing = entries.flatMap(({ entry_id, kind }) => {
    const lines = book.all(
      `SELECT l.account_id, CAST(l.credit_minor - l.debit_minor AS TEXT) AS amount
       FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
       WHERE e.tenant_id = ?1 AND e.id = ?2
         AND NOT EXISTS (SELECT 1 FROM journal_entries r
           WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.source_id = ?2)`,
      [tenant.id, entry_id],
    );
    if (lines.length === 0) return [];
    const on = (account: string) => lines.filter(({ account_id }) => account_id === account);
    const owed = on(payable).reduce((total, { amount }) => total + BigInt(String(amount)), 0n);
    const isHere = on(payable).length > 0 && (kind === 'settlement' || on(expense).length > 0);
    return [{ entry_id, kind, owed, isHere }];
  });
  const of = (kind: CasePosting['kind']) => standing.filter((entry) => entry.kind === kind);
  const owed = (kind: CasePosting['kind']) => of(kind).reduce((total, entry) => total + entry.owed, 0n);
  return {
    provided: owed('provision'),
    paid: -owed('settlement'),
    provisions: of('provision').map(({ entry_id }) => entry_id),
    isElsewhere: standing.some(({ isHere }) => !isHere),
  };
}

/**
 * Tax that people charged by journals on this account until the tax of the period is due. The case doesn't know of it, and would
 * charge it again. Until the tax of the year before was due, such a journal mostly charged that one.
 */
export function chargedByHand({ book, tenant }: ReadCall, { expense }: TaxAccounts, { start, end }: DayRange): bigint {
  const lastDue = shift(start, { months: 9, days: 1 });
  const row = book.get(
    `SELECT CAST(COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS TEXT) AS charged
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE l.account_id = ?1 AND e.tenant_id = ?2 AND e.state <> 'superseded' AND e.entry_date BETWEEN ?3 AND ?4
       AND e.source_type NOT IN ('${TAX_ENTRY}', 'opening_balance', 'reversal')
       AND NOT EXISTS (SELECT 1 FROM journal_entries r
         WHERE r.tenant_id = ?2 AND r.source_type = 'reversal' AND r.source_id = e.id)`,
    [expense, tenant.id, lastDue < end ? lastDue : end, shift(end, { months: 9, days: 1 })],
  );
  return BigInt(String(row?.charged));
}

/** Whether anything that was charged or paid for this period still stands in the books. */
export const hasPostedTax = ({ book, tenant }: ReadCall, periodId: string): boolean =>
  book.get(
    `SELECT 1 FROM journal_entries e WHERE e.tenant_id = ?1 AND e.source_type = '${TAX_ENTRY}' AND e.source_id = ?2
       AND NOT EXISTS (SELECT 1 FROM journal_entries r
         WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.source_id = e.id)`,
    [tenant.id, periodId],
  ) !== undefined;

/** What is owed in all on the payable account, whatever period it is for. */
export const owedInAll = ({ book }: ReadCall, { payable }: TaxAccounts): string =>
  String(-localAccountBalance(book, payable));
