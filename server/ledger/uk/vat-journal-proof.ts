import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import { moneyAccountsEver } from '../money/bank-accounts.ts';
import { POSTED_TAX_ACCOUNTS } from '../tax/tax-accounts.ts';
import { TAX_ENTRY } from './ct-books.ts';
import type { PostedRow, Side } from './vat-posted-source.ts';

/** What the accounts of a journal prove about it: that it is no supply, that it only adjusts VAT, or what was supplied with it. */
export interface JournalFacts {
  readonly sourceType: string;
  readonly lines: readonly JournalLine[];
  /** What it added to the VAT that is owed, and to that which is claimed back. */
  readonly moved: Readonly<Record<Side, bigint>>;
  /** By how much returns before it were below zero on a side. */
  belowZero?(side: Side): bigint;
}

export interface JournalLine {
  readonly account_id: string;
  readonly debit_minor: string;
  readonly credit_minor: string;
  readonly type: string;
  readonly code: string;
  /** The account as people know it. */
  readonly label: string;
  /** The side of VAT that the account holds. */
  readonly control: Side | null;
  /** The account holds cash, or money in a bank. */
  readonly isMoney: boolean;
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

/** The accounts that hold VAT: what is owed of it, and what can be claimed back. Levies and other taxes are none of it. */
export function vatControls({ book, tenant }: Reading): Readonly<Record<Side, ReadonlySet<string>>> {
  const idsOf = (side: Side) => {
    const column = side === 'output' ? 'payable_account_id' : 'receivable_account_id';
    const ofOtherTaxes = `SELECT ${column} FROM tax_codes WHERE tenant_id = ?1 GROUP BY ${column} HAVING MIN(tax_type = 'other')
      EXCEPT SELECT id FROM accounts WHERE tenant_id = ?1 AND code IN ('${AccountCode.TaxPayable}', '${AccountCode.TaxReceivable}')`;
    const ids = `SELECT id FROM (${POSTED_TAX_ACCOUNTS[side]}) EXCEPT SELECT * FROM (${ofOtherTaxes})`;
    return new Set(book.all(ids, [tenant.id]).map(({ id }) => String(id)));
  };
  return { output: idsOf('output'), input: idsOf('input') };
}

export function journalLines(call: Reading, entryId: string): JournalLine[] {
  const controls = vatControls(call);
  const money = new Set(moneyAccountsEver(call).map(({ id }) => id));
  return call.book
    .all(
      `SELECT l.account_id, CAST(l.debit_minor AS TEXT) AS debit_minor, CAST(l.credit_minor AS TEXT) AS credit_minor, a.type, a.code, a.name
       FROM journal_lines l JOIN accounts a ON a.id = l.account_id WHERE l.journal_entry_id = ? ORDER BY l.line_no`,
      [entryId],
    )
    .map((row): JournalLine => {
      const account_id = String(row.account_id);
      return {
        account_id,
        debit_minor: String(row.debit_minor),
        credit_minor: String(row.credit_minor),
        type: String(row.type),
        code: String(row.code),
        label: `${row.code} ${row.name}`,
        control: controls.output.has(account_id) ? 'output' : controls.input.has(account_id) ? 'input' : null,
        isMoney: money.has(account_id),
      };
    });
}

export const debitOf = ({ debit_minor, credit_minor }: JournalLine): bigint =>
  BigInt(debit_minor) - BigInt(credit_minor);

export function movedBy(lines: readonly JournalLine[]): Readonly<Record<Side, bigint>> {
  const debited = (side: Side) => sum(lines.filter(({ control }) => control === side).map(debitOf));
  return { output: -debited('output'), input: debited('input') };
}

/** What the system posts by itself is no supply: its document is another entry, or there is none. */
const NON_SUPPLIES: Readonly<Record<string, string>> = {
  payment: 'payment_of_documents',
  advance_applied: 'payment_of_documents',
  refund: 'payment_of_documents',
  cashbook: 'transfer_between_own_accounts',
  write_off: 'written_off_debt',
  opening_balance: 'opening_balance',
  depreciation: 'depreciation',
  asset_disposal: 'scrapped_asset',
  rental_deposit: 'returnable_deposit',
  [TAX_ENTRY]: 'corporation_tax',
  payroll_run: 'wages',
  payroll_payment: 'wages',
  payroll_tax: 'wages',
  employee_advance: 'wages',
  employee_advance_write_off: 'wages',
  employee_advance_repayment: 'wages',
  stock_cost: 'movement_of_stock',
  stock_adjustment: 'movement_of_stock',
  delivery_challan: 'movement_of_stock',
  production_issue: 'movement_of_stock',
  production_labor: 'movement_of_stock',
  production_overhead: 'movement_of_stock',
  production_completion: 'movement_of_stock',
};

/** Of any document, what its goods had cost stands in entries of their own. */
const nonSupplyOf = (sourceType: string): string | undefined =>
  sourceType.endsWith('_cogs') ? 'movement_of_stock' : NON_SUPPLIES[sourceType];

/** Entries of these kinds need no evidence, unless they moved VAT. */
export const isPlacedBySystem = (sourceType: string): boolean => nonSupplyOf(sourceType) !== undefined;

/** A journal that was written by hand is such an entry, too, if it uses only these accounts and those that hold money. */
const BY_ACCOUNTS: Readonly<Record<string, readonly string[]>> = {
  // The last one holds what production counted as wages, until payroll has paid them.
  wages: [
    AccountCode.SalariesExpense,
    AccountCode.EmployerPayrollTaxExpense,
    AccountCode.EmployeeTaxPayable,
    AccountCode.EmployerTaxPayable,
    AccountCode.EmployeeDeductionsPayable,
    AccountCode.NetPayClearing,
    AccountCode.EmployeeAdvances,
    '2210',
  ],
  depreciation: [AccountCode.DepreciationExpense, AccountCode.AccumulatedDepreciation],
  written_off_debt: [
    AccountCode.BadDebtsExpense,
    AccountCode.AllowanceForDoubtfulDebts,
    AccountCode.AccountsReceivable,
  ],
  payment_of_documents: [AccountCode.AccountsReceivable, AccountCode.AccountsPayable],
};

/** Assets on which no costs wait for another month, as prepaid ones do. */
const OTHER_ASSETS: readonly string[] = [
  AccountCode.AccountsReceivable,
  AccountCode.EmployeeAdvances,
  AccountCode.SupplierAdvances,
  AccountCode.AllowanceForDoubtfulDebts,
  AccountCode.Inventory,
  AccountCode.TaxReceivable,
  AccountCode.WithholdingTaxReceivable,
  AccountCode.FixedAssets,
  AccountCode.AccumulatedDepreciation,
];

/** Debts that are no loans: some wait for a supply, and wages and taxes have policies of their own. */
const OTHER_DEBTS: readonly string[] = [
  AccountCode.AccountsPayable,
  AccountCode.EmployeeTaxPayable,
  AccountCode.EmployerTaxPayable,
  AccountCode.EmployeeDeductionsPayable,
  AccountCode.NetPayClearing,
  AccountCode.CustomerCredits,
  AccountCode.WithholdingTaxPayable,
  AccountCode.CustomerAdvances,
  AccountCode.AccruedExpenses,
];

/** Why a journal is proved to be no supply: by where it comes from and by the accounts on which it stands. */
export function exclusionPolicies({ sourceType, lines, moved, belowZero }: JournalFacts): string[] {
  const movesVat = lines.some(({ control }) => control !== null);
  const known = nonSupplyOf(sourceType);
  if (known) return !movesVat || sourceType === 'opening_balance' ? [known] : [];

  const others = lines.filter(({ isMoney }) => !isMoney);
  const hasMoney = others.length < lines.length;
  const areAll = (fits: (line: JournalLine) => boolean) => others.length > 0 && others.every(fits);
  // Paying a return, or being paid for one, brings both accounts towards zero. VAT that is paid to claim it back does not.
  const settlesReturn =
    movesVat &&
    areAll(({ code, control }) => control !== null || PAYE.includes(code)) &&
    SIDES.every((side) => moved[side] <= 0n || moved[side] <= (belowZero?.(side) ?? 0n));
  const isTiming = areAll(
    ({ type, code, control }) =>
      control === null &&
      (type === 'Expense' ||
        code === AccountCode.AccruedExpenses ||
        (type === 'Asset' && !OTHER_ASSETS.includes(code))),
  );
  const movesCosts = others.some(({ type }) => type === 'Expense') && others.some(({ type }) => type !== 'Expense');
  return [
    ...(others.length === 0 ? ['transfer_between_own_accounts'] : []),
    ...(hasMoney && areAll(({ type }) => type === 'Equity') ? ['capital_and_drawings'] : []),
    ...(hasMoney && areAll(isLoan) ? ['loan_or_repayment'] : []),
    ...(settlesReturn ? ['settlement_of_vat_return'] : []),
    ...Object.entries(BY_ACCOUNTS).flatMap(([policy, codes]) =>
      areAll(({ code }) => codes.includes(code)) ? [policy] : [],
    ),
    ...(areAll(isPlainDebt) ? ['movement_of_debts_and_equity'] : []),
    ...(!hasMoney && areAll(({ code }) => STOCK.includes(code)) ? ['movement_of_stock'] : []),
    ...(!hasMoney && isTiming && movesCosts ? ['accrual_or_prepayment'] : []),
    ...(!hasMoney && areAll(({ type }) => type === 'Expense') ? ['reclassification_of_costs'] : []),
    ...(!hasMoney && areAll(({ type }) => type === 'Income') ? ['reclassification_of_income'] : []),
  ];
}

const SIDES = ['output', 'input'] as const;

/** What HMRC gets for employees: many pay it together with their VAT. */
const PAYE: readonly string[] = [AccountCode.EmployeeTaxPayable, AccountCode.EmployerTaxPayable];

const STOCK: readonly string[] = [AccountCode.Inventory, AccountCode.CostOfGoodsSold, AccountCode.InventoryAdjustment];

/** Accounts for what was paid ahead or accrued, whose supply is still to come. */
const WAITING: readonly string[] = [
  AccountCode.SupplierAdvances,
  AccountCode.CustomerAdvances,
  AccountCode.AccruedExpenses,
];
const RECEIVABLE: readonly string[] = [
  AccountCode.AccountsReceivable,
  AccountCode.EmployeeAdvances,
  AccountCode.AllowanceForDoubtfulDebts,
  AccountCode.WithholdingTaxReceivable,
];

const isPlainDebt = ({ type, code, control }: JournalLine): boolean =>
  control === null &&
  (type === 'Equity' || RECEIVABLE.includes(code) || (type === 'Liability' && !WAITING.includes(code)));

const isLoan = ({ type, code, control }: JournalLine): boolean =>
  type === 'Liability' && control === null && !OTHER_DEBTS.includes(code);

export interface Adjustment {
  /** The VAT that it moves, and whether it adds to it or takes off it; both ways without a sign. */
  readonly moves: Side;
  readonly sign?: 1n | -1n;
  /** The kinds of accounts that take the other leg. Money is none of them, unless it says so. */
  readonly against: readonly string[];
  readonly isPaid?: true;
}

const COST = ['Expense', 'Asset'];

export const ADJUSTMENTS: Readonly<Record<string, Adjustment>> = {
  partial_exemption: { moves: 'input', sign: -1n, against: COST },
  flat_rate: { moves: 'output', against: ['Income'] },
  flat_rate_input_cost: { moves: 'input', sign: -1n, against: COST },
  capital_goods_adjustment: { moves: 'input', against: COST },
  // HMRC charges it at the border. An agent who paid it for the business may have charged duty and a fee with it.
  import_vat: { moves: 'input', sign: 1n, against: ['Expense', 'Asset', 'Liability'], isPaid: true },
  fuel_scale_charge: { moves: 'output', sign: 1n, against: ['Expense'] },
  // What was bought before the business was registered, and is still there.
  stock_at_registration: { moves: 'input', sign: 1n, against: COST },
  bad_debt_relief: { moves: 'input', sign: 1n, against: ['Expense'] },
  bad_debt_relief_repayment: { moves: 'output', sign: 1n, against: ['Expense'] },
  unpaid_supplier_repayment: { moves: 'input', sign: -1n, against: COST },
  unpaid_supplier_reclaim: { moves: 'input', sign: 1n, against: COST },
};

/** The policies whose accounts a journal stands on. */
export function adjustmentPolicies({ lines, moved }: JournalFacts): string[] {
  const controls = lines.filter(({ control }) => control !== null);
  const others = lines.filter(({ control }) => control === null);
  const isOneSided = new Set(controls.map(({ control }) => control)).size === 1;
  // VAT that a supplier charged is at most a fifth of what it was charged for.
  const costs = sum(others.filter(({ type, isMoney }) => COST.includes(type) && !isMoney).map(debitOf));
  const isPayment =
    others.some(({ type, isMoney }) => isMoney || type === 'Liability') && moved.input * 5n > costs + 25n;
  const fitting = Object.entries(ADJUSTMENTS).filter(
    ([, { moves, sign, against, isPaid = false }]) =>
      isOneSided &&
      controls[0]?.control === moves &&
      moved[moves] !== 0n &&
      (!sign || moved[moves] > 0n === sign > 0n) &&
      isPaid === isPayment &&
      others.every(({ type, isMoney }) => against.includes(type) && (isPaid || !isMoney)),
  );
  const isAmongControls = others.length === 0;
  return [
    ...fitting.map(([policy]) => policy),
    ...(isAmongControls && isOneSided && moved.input === 0n && moved.output === 0n ? ['control_reclassification'] : []),
    ...(isAmongControls && moved.input > 0n && moved.input === moved.output ? ['reverse_charge'] : []),
  ];
}

/** Supplied, or bought, with a journal: what isn't proved to be something else. */
export type JournalRow = Pick<PostedRow, 'is_capital'> & {
  readonly side: Side;
  readonly net: bigint;
  readonly tax: bigint;
  /** The accounts, as people know them. */
  readonly accounts: string;
};

/**
 * What was paid for with a journal, or on its account, as people have to classify it: each cost and income, the things that were
 * bought or sold, and what was paid ahead. VAT that only went to HMRC or came from there belongs to none of them.
 */
export function suppliedBy(journal: JournalFacts): readonly JournalRow[] {
  if (exclusionPolicies(journal).length > 0 || adjustmentPolicies(journal).length > 0) return [];
  const open = journal.lines.filter(({ isMoney, control }) => !isMoney && control === null);
  const things = open.filter(
    ({ type, code }) => type === 'Asset' && !RECEIVABLE.includes(code) && !WAITING.includes(code),
  );
  // What a thing was sold for is what is left of its cost, its depreciation and its gain.
  const ofThings =
    things.length > 0 ? open.filter((line) => things.includes(line) || line.code === AccountCode.AssetDisposal) : [];
  const row = (side: Side, lines: readonly JournalLine[], is_capital = false): JournalRow => {
    const debit = sum(lines.map(debitOf));
    const accounts = lines.map(({ label }) => label).join(', ');
    return { side, is_capital, accounts, tax: 0n, net: side === 'input' ? debit : -debit };
  };
  const sideOf = (lines: readonly JournalLine[]): Side => (sum(lines.map(debitOf)) > 0n ? 'input' : 'output');
  const results = open
    .filter((line) => (line.type === 'Expense' || line.type === 'Income') && !ofThings.includes(line))
    .map((line) => row(line.type === 'Expense' ? 'input' : 'output', [line]));
  const isKept = sum(ofThings.map(debitOf)) === 0n;
  const rows = [...results, ...(isKept ? [] : [row(sideOf(ofThings), ofThings, true)])];
  const ahead = open.filter(({ code }) => WAITING.includes(code));
  const supplied = rows.length > 0 ? rows : ahead.map((line) => row(sideOf([line]), [line]));
  const sides = SIDES.map((side) =>
    withVat(
      supplied.filter((one) => one.side === side),
      { side, tax: journal.moved[side] },
    ),
  );
  return sides.every((own) => own !== undefined) ? sides.flat() : [];
}

/**
 * The lines of a journal with its VAT. Nobody knows to which one that belongs, so all of its side count as one. Nothing where
 * it fits none.
 */
function withVat(
  rows: readonly JournalRow[],
  { side, tax }: Pick<JournalRow, 'side' | 'tax'>,
): readonly JournalRow[] | undefined {
  if (tax === 0n) return rows;
  const net = sum(rows.map((row) => row.net));
  const isIts = net !== 0n && net > 0n === tax > 0n && magnitude(tax) * 5n <= magnitude(net) + 25n;
  if (isIts) {
    const accounts = rows.map((row) => row.accounts).join(', ');
    return [{ side, net, tax, accounts, is_capital: rows.every((row) => row.is_capital) }];
  }
  return tax < 0n ? rows : undefined;
}
