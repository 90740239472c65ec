/*
 * Records expenses in the ledger and reads them back singly or as a list with category totals. A
 * new expense is checked for a replay first, then for its amounts, account, supplier and tax code,
 * and only then posted, either through the shared posting routine or, when that can't carry
 * everything, as a row and journal entry written here. What the row can't hold goes into separate
 * details under the same id. Reading joins both again and falls back to the row where a detail is
 * missing.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { ExpenseColumns, ExpenseToPost } from '../../../packages/database/posting/expense.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Whole } from '../../../packages/shared/whole.ts';
import type { ExpenseRow } from '../../../public/modules/expenses/expense-list.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { listOf } from '../../http/list.ts';
import { text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { needExpenseAccount } from '../accounts/accounts.ts';
import { accountByCode, postJournalEntry } from '../accounts/journal.ts';
import { moneyWriter } from '../amounts.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { type Posted, postExpense } from '../documents.ts';
import { type LedgerCall, publishChange, stamp } from '../feed.ts';
import { readParty } from '../parties.ts';
import { claimedTax, isUntaxedCode, needTaxed } from '../tax/claimed-tax.ts';
import { needTaxCode } from '../tax/tax-rates.ts';
import { askedBefore } from '../versions.ts';
import type { MoneyAccount } from './bank-accounts.ts';

/** Money spent, or owed to a supplier, for what is no stock. */
export interface Expense {
  readonly id: string;
  readonly date: string;
  readonly accountCode: string;
  /**
   * Without tax, in minor units, and above zero even where there is tax.
   */
  readonly netMinor: number;
  readonly taxMinor: number;
  /**
   * Checked only when there is tax; without tax it merely decides whether untaxed_as is kept.
   */
  readonly taxCode: string;
  /** The account that paid; none when it is owed to the supplier. */
  readonly paidFrom: Pick<MoneyAccount, 'id' | 'method' | 'is_usual'> | null;
  /**
   * Required when paidFrom is null, since the debt is then posted under this supplier.
   */
  readonly partyId?: string | undefined;
  readonly category?: string | undefined;
  readonly description?: string | undefined;
  readonly notes?: string | undefined;
}

/**
 * The expense row holds one amount with tax included, so the split and the supplier are kept here.
 */
interface Details {
  readonly net_minor: number;
  readonly tax_minor: number;
  /** Under which code it has no tax: a tax return states such expenses. Wages or a fee have none. */
  readonly untaxed_as?: string;
  /** What it has cost, where tax that can't be claimed back is part of that. */
  readonly cost_minor?: number;
  readonly party_id: string | null;
  readonly description: string | null;
  /**
   * The method of the paying account, or 'ap' where the expense is owed.
   */
  readonly payment_method: string;
}

/**
 * Put between single quotes in the SQL below, so it must not contain one itself.
 */
const NO_CATEGORY = 'other';
/**
 * Null, empty and blank categories all become the same one. Column, filter and grouping share this
 * expression, so a category picked from the totals finds the same rows in the list. It needs the
 * expenses table under the alias r.
 */
const CATEGORY = `COALESCE(NULLIF(TRIM(r.category), ''), '${NO_CATEGORY}')`;

export function recordExpense(call: LedgerCall, expense: Expense): Posted {
  const { id, date, accountCode, netMinor, taxMinor, taxCode, paidFrom, partyId, category, description, notes } =
    expense;
  // Comes before every check, so that a repeated request gets its answer even if the account or
  // tax code would be refused by now.
  if (askedBefore(call, id, expense)) return { id, replayed: true };
  const spentOn = checkExpense(call, expense);
  if (taxMinor > 0) checkTaxCode(call, expense.taxCode, date);

  // The engine knows only the notes, which mostly begin with what it was for.
  const isPlain =
    paidFrom && taxMinor === 0 && !partyId && paidFrom.is_usual && spentFor(expense) === (notes || undefined);
  // The short way is given a payment method but no account id, so it fits only the usual account
  // of that method. Tax and supplier have no place there either. A description is no obstacle if
  // the notes contain it: "Taxi" with the notes "Taxi to the airport" is plain, "Taxi" without
  // notes is not.
  const posted = isPlain
    ? postExpense(call, {
        id,
        expenseDate: date,
        amountMinor: netMinor,
        paymentMethod: paidFrom.method,
        expenseAccountCode: accountCode,
        category,
        notes,
      } satisfies Whole<ExpenseToPost, 'expenseAccountId' | 'cashAccountId' | 'currency'>)
    : postFullExpense(call, expense, String(spentOn.id));
  // A replay found while posting leaves the details of the first time untouched.
  if (!posted.replayed) {
    keepDetails(call, id, {
      net_minor: netMinor,
      tax_minor: taxMinor,
      ...(taxMinor === 0 && isUntaxedCode(call, taxCode, date) && { untaxed_as: taxCode }),
      party_id: partyId ?? null,
      description: description ?? null,
      payment_method: paidFrom?.method ?? 'ap',
    } satisfies Details);
  }
  return posted;
}

/** What it was for, as the ledger says it. */
const spentFor = ({ description = '', notes = '' }: Expense): string | undefined =>
  (notes.includes(description) ? notes : [description, notes].filter(Boolean).join(' · ')) || undefined;

/** Refuses what can't be posted on any day, and gives the account that it is spent on. */
export function checkExpense(
  call: LedgerCall,
  {
    accountCode,
    netMinor,
    taxMinor,
    paidFrom,
    partyId,
  }: Pick<Expense, 'accountCode' | 'netMinor' | 'taxMinor' | 'paidFrom' | 'partyId'>,
): SqlRow {
  // Tax may be zero, but net may not: 0 net with 500 tax is refused.
  if (netMinor <= 0 || taxMinor < 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
  const spentOn = needExpenseAccount(call, accountByCode(call, accountCode));
  if (partyId) readParty(call, partyId, 'supplier');
  if (!paidFrom && !partyId) refuse(422, 'SUPPLIER_REQUIRED', 'Choose the supplier to whom this is owed.');
  return spentOn;
}

/** The standard codes are there without having been set up. */
export function checkTaxCode(call: LedgerCall, code: string, date: string): void {
  if (code !== 'STD' && code !== 'STDP') needTaxCode(call, code);
  // Applies to the standard codes too, for the day of the expense.
  needTaxed(call, code, date);
}

/**
 * Relies on the replay check and the refusals in recordExpense having run: it takes a number and
 * inserts at once.
 */
function postFullExpense(call: LedgerCall, expense: Expense, spentOn: string): Posted {
  const { book, tenant, now } = call;
  const { id, date, netMinor, taxMinor, taxCode, paidFrom, partyId, category, notes } = expense;
  const number = nextNumber(call, 'EXP');
  // Stands in for the paying account, in the row and in the journal, when nothing has been paid
  // yet.
  const payable = accountByCode(call, AccountCode.AccountsPayable);
  insert(book, 'expenses', {
    id,
    tenant_id: tenant.id,
    expense_no: number,
    expense_date: date,
    expense_account_id: spentOn,
    paid_from_account_id: paidFrom?.id ?? payable,
    amount_minor: netMinor + taxMinor,
    currency: tenant.currency,
    category: category ?? null,
    notes: notes ?? null,
    hlc: stamp(call),
    sync_state: 'synced',
    created_at: now.toISOString(),
  } satisfies ExpenseColumns);
  publishChange(call, 'expense', 'CREATE', id);
  // Tax that can't be claimed is added to the cost. With 10000 net, 2000 tax and 1500 of it
  // claimable, the cost is 10500. The entry then debits 10500 to the expense account and 1500 to
  // tax receivable, against a credit of 12000, so it balances whatever part is claimable.
  const costMinor = netMinor + taxMinor - claimedTax(call, taxCode, date, taxMinor);
  // Kept only where it differs from net; readers take net_minor when it is missing.
  if (costMinor !== netMinor) keepDetails(call, id, { cost_minor: costMinor } satisfies Partial<Details>);
  postJournalEntry(call, {
    date,
    reference: number,
    memo: spentFor(expense),
    source: { type: 'expense', id },
    // Payments name an unpaid expense as a bill.
    ...(!paidFrom && { settles: { kind: 'bill', id } }),
    lines: [
      { account: spentOn, debit: costMinor },
      { account: AccountCode.TaxReceivable, debit: netMinor + taxMinor - costMinor },
      {
        account: paidFrom?.id ?? payable,
        party: paidFrom ? undefined : partyId,
        credit: netMinor + taxMinor,
      },
    ],
  });
  return { id, replayed: false };
}

/** Expenses, with those that were taken back. */
export const EXPENSES = listOf(
  'expenses',
  {
    columns: `r.*, ${CATEGORY} AS category, a.code AS account_code, a.name AS account_name,
      '${AccountCode.Cash}' IN (f.code, h.code) AS is_cash`,
    join: `LEFT JOIN accounts a ON a.id = r.expense_account_id
    LEFT JOIN accounts f ON f.id = r.paid_from_account_id LEFT JOIN accounts h ON h.id = f.parent_id
    LEFT JOIN server_document_details d ON d.id = r.id
    LEFT JOIN parties p ON p.id = d.details ->> 'party_id'`,
    search: ['r.expense_no', 'r.notes', "d.details ->> 'description'", 'p.display_name', 'a.name'],
    day: 'r.expense_date',
    filters: { category: [text(40), `${CATEGORY} = ?`] },
  },
  (call) => {
    const money = moneyWriter(call);
    return (row) => tellExpense(call, row, money);
  },
);

/** A page of them, with what all that count were spent on: the largest category first. Without a page, a plain list. */
export function listExpenses(call: ReadCall, asked: ReturnType<typeof EXPENSES.query>) {
  const list = EXPENSES.list(call, asked);
  if (Array.isArray(list)) return list;
  const money = moneyWriter(call);
  // Voided expenses add neither to count nor to cost, but still form groups, so a category with
  // nothing else comes back with count 0 and is dropped below.
  const categories = EXPENSES.groups(
    call,
    asked,
    `${CATEGORY} AS category`,
    `SUM(r.sync_state <> 'deleted') AS count, MAX(r.expense_date) AS last,
     SUM(iif(r.sync_state = 'deleted', 0,
       COALESCE(d.details ->> 'cost_minor', d.details ->> 'net_minor', r.amount_minor))) AS cost`,
  );
  // Sorted while cost is still a number and last is still there; at equal cost, the category used
  // more recently comes first.
  return {
    ...list,
    categories: categories
      .filter(({ count }) => Number(count) > 0)
      .sort((one, other) => Number(other.cost) - Number(one.cost) || (String(one.last) < String(other.last) ? 1 : -1))
      .map(({ category, count, cost }) => ({ category, count, total: money(cost) })),
  };
}

export function readExpense(call: LedgerCall, id: string) {
  const row = EXPENSES.find(call, id);
  if (!row) refuse(404, 'EXPENSE_NOT_FOUND', 'There is no such expense.');
  return tellExpense(call, row, moneyWriter(call));
}

function tellExpense(call: LedgerCall, row: SqlRow, money: (minor: unknown) => string) {
  // Any detail may be missing. A row of 12000 without details reads as amount 12000, tax 0, cost
  // 12000 and total 12000, and its payment method is derived from whether the paying account, or
  // its parent, is the cash account.
  const details = readDetails<Details>(call, String(row.id));
  const party = details.party_id ? readParty(call, details.party_id).display_name : null;
  // Amount is net, total includes tax, and cost is net plus unclaimable tax: 10000, 12000 and
  // 10500 in the example above.
  return {
    id: row.id,
    expense_no: row.expense_no,
    expense_date: row.expense_date,
    category: row.category,
    account_id: row.expense_account_id,
    account_code: row.account_code,
    account_name: row.account_name,
    description: details.description ?? row.notes,
    notes: row.notes,
    party_id: details.party_id ?? null,
    vendor: party,
    payment_method: details.payment_method ?? (row.is_cash === 1 ? 'cash' : 'bank'),
    cash_account_id: row.paid_from_account_id,
    currency: row.currency,
    amount: money(details.net_minor ?? row.amount_minor),
    tax_amount: money(details.tax_minor ?? 0),
    cost: money(details.cost_minor ?? details.net_minor ?? row.amount_minor),
    total: money(row.amount_minor),
    status: row.sync_state === 'deleted' ? 'void' : 'posted',
  } satisfies ReadAs<ExpenseRow>;
}
