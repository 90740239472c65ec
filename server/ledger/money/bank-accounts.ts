import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import type { RegisterRow } from '../../../public/services/bank-account-contract.ts';
import { receiptNumberIn } from '../../../public/shared/receipt-number.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { clearings } from '../banking/clearing.ts';
import type { LedgerCall } from '../feed.ts';
import { createMaster, editMaster } from '../masters.ts';
import { wake } from '../sync/listeners.ts';

/**
 * What can happen to one account alone, with the account on which the other side stands. The second word says whether the
 * account itself gains.
 */
export const MOVEMENTS = {
  deposit: [AccountCode.Cash, true],
  withdrawal: [AccountCode.Cash, false],
  charge: [AccountCode.BankCharges, false],
  interest: [AccountCode.BankInterestIncome, true],
} as const;

type BookRead = Pick<ReadCall, 'book' | 'tenant'>;

/** An account of the chart that holds money. */
export interface MoneyAccount {
  /** The account's id in the chart. */
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly currency: string;
  readonly method: WayToPay;
  /** Whether a form means it that names only cash or bank: of the banks it is the one that the business made its main one. */
  readonly is_usual: boolean;
  /** What people know it by, where they gave it a name. */
  readonly bank: {
    readonly id: string;
    readonly name: string;
    readonly institution: string;
    readonly is_main: boolean;
  } | null;
}

/** Every account that holds money and is in use, by its code. */
export const moneyAccounts = (call: BookRead): MoneyAccount[] => findMoneyAccounts(call, 'a.active = 1');

/** Accounts that held money and were made inactive. What is left in them is still the business's. */
export const closedMoneyAccounts = (call: BookRead): MoneyAccount[] => findMoneyAccounts(call, 'a.active = 0');

/** Where money may ever have gone: what a document was doesn't change when its account closes. */
export const moneyAccountsEver = (call: BookRead): MoneyAccount[] => [
  ...moneyAccounts(call),
  ...closedMoneyAccounts(call),
];

function findMoneyAccounts({ book, tenant }: BookRead, which: 'a.active = 1' | 'a.active = 0'): MoneyAccount[] {
  const rows = book.all(
    `SELECT a.id, a.code, a.name, a.currency, a.active, CASE WHEN ?2 IN (a.code, h.code) THEN 'cash' ELSE 'bank' END AS method,
       b.id AS bank_id, b.name AS bank_name, b.institution, b.is_main
     FROM accounts a
     LEFT JOIN accounts h ON h.id = a.parent_id
     LEFT JOIN server_bank_accounts b ON b.account_id = a.id
     WHERE a.tenant_id = ?1 AND a.type = 'Asset' AND ${which} AND a.is_control = 0 AND a.sync_state <> 'deleted'
       AND (a.code IN (?2, ?3) OR h.code IN (?2, ?3) OR b.id IS NOT NULL)
     ORDER BY a.code`,
    [tenant.id, AccountCode.Cash, AccountCode.Bank],
  );
  const isBank = ({ method, currency, active }: SqlRow) =>
    method === 'bank' && active === 1 && (currency ?? tenant.currency) === tenant.currency;
  const main = rows.find((row) => row.is_main === 1 && isBank(row))?.code ?? AccountCode.Bank;
  return rows.map((row) => ({
    id: String(row.id),
    code: String(row.code),
    name: String(row.name),
    currency: String(row.currency ?? tenant.currency),
    method: row.method === 'cash' ? 'cash' : 'bank',
    is_usual: row.code === AccountCode.Cash || row.code === main,
    bank:
      row.bank_id === null
        ? null
        : {
            id: String(row.bank_id),
            name: String(row.bank_name),
            institution: String(row.institution),
            is_main: row.is_main === 1,
          },
  }));
}

/** A money account that has a name of its own. */
export type BankAccount = MoneyAccount & { readonly bank: NonNullable<MoneyAccount['bank']> };

/** The main one first. */
export const bankAccounts = (call: BookRead): BankAccount[] =>
  mainFirst(moneyAccounts(call).filter((account): account is BankAccount => account.bank !== null));

export const mainFirst = <Account extends MoneyAccount>(accounts: readonly Account[]): Account[] =>
  accounts.toSorted((one, other) => Number(other.bank?.is_main ?? false) - Number(one.bank?.is_main ?? false));

export const findBankAccount = (call: BookRead, id: string): BankAccount =>
  bankAccounts(call).find(({ bank }) => bank.id === id) ??
  refuse(404, 'BANK_ACCOUNT_NOT_FOUND', 'There is no such cash or bank account.');

/** Gives an account of the chart a name that people know it by. The first one is the main one. */
export function linkBankAccount(
  call: LedgerCall,
  accountId: string,
  { name, institution }: { name: string; institution: string },
): string {
  const head = liveAccount(call, accountId);
  const account = moneyAccounts(call).find(({ id }) => id === accountId);
  if (!account) refuse(422, 'NOT_A_MONEY_ACCOUNT', ['{name} is no cash or bank account.', { name: String(head.name) }]);
  if (account.bank)
    refuse(409, 'BANK_ACCOUNT_EXISTS', [
      '{name} is listed as {other} already.',
      { name: String(head.name), other: account.bank.name },
    ]);
  const id = uuidv7();
  const isFirst = bankAccounts(call).length === 0;
  createMaster(call, 'bank_account', id, { account_id: accountId, name, institution, is_main: 0 });
  if (isFirst) setMainBankAccount(call, id);
  return id;
}

/** Makes this the main account, and no other: also one that is out of use now may come back. */
export function setMainBankAccount(call: LedgerCall, id: string): void {
  const wrong = call.book.all('SELECT id, is_main FROM server_bank_accounts WHERE is_main <> (id = ?)', [id]);
  for (const bank of wrong) editMaster(call, 'bank_account', String(bank.id), { is_main: bank.is_main === 1 ? 0 : 1 });
  // A till must know where the next payment goes before it loses the connection.
  if (wrong.length > 0) wake(call.tenant.id, 'tax');
}

export const bankParent = ({ book, tenant }: LedgerCall): string =>
  String(book.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [tenant.id, AccountCode.Bank])?.id);

/** The kinds of documents that are entered at the counter. */
const AT_COUNTER = ['sale', 'payment', 'return', 'refund'];

/** Which lines of a register are wanted: those of some days, or the latest ones. */
export interface RegisterPart {
  readonly from?: string | undefined;
  readonly to?: string | undefined;
  readonly limit?: number | undefined;
  /** For a cashier: of entries made elsewhere, such as a salary, the reference and the note are left out. */
  readonly forCounter?: boolean;
}

/**
 * What came into an account and went out of it, all of it or a part, with the balance after each line: that of the ledger at the
 * end of every day. A statement is matched with whole entries, so every line says what of its entry no statement has shown yet.
 */
export function readRegister(
  call: BookRead,
  account: MoneyAccount,
  { from = '', to = '~', limit = ALL, forCounter = false }: RegisterPart = {},
) {
  const lines = call.book
    .all(
      `SELECT l.id, l.journal_entry_id, e.entry_date, e.reference, e.source_type, COALESCE(l.memo, e.memo) AS memo,
         (SELECT s.notes FROM sales s WHERE s.id = e.source_id) AS sale_notes,
         CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
       ${LINES} AND e.entry_date >= ? ORDER BY e.entry_date DESC, e.created_at DESC, e.rowid DESC, l.line_no DESC LIMIT ?`,
      [account.id, to, from, limit],
    )
    .reverse();
  const sum = call.book.get(`SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net ${LINES}`, [
    account.id,
    to,
  ]);
  const opening = lines.reduce(
    (before, { debit, credit }) => before - BigInt(String(debit)) + BigInt(String(credit)),
    BigInt(String(sum?.net ?? 0)),
  );
  const atBank = clearings(call, account);
  const amount = (minor: bigint | string) => writeDecimal(BigInt(minor), exponentOf(account.currency));
  let balance = opening;
  const rows = lines.map((line) => {
    const [debit, credit] = [String(line.debit), String(line.credit)];
    const { clearedOn = null, left = 0n, isPresumed = false } = atBank.get(String(line.journal_entry_id)) ?? {};
    balance += BigInt(debit) - BigInt(credit);
    const isTold = !forCounter || AT_COUNTER.includes(String(line.source_type));
    return {
      line_id: line.id,
      entry_id: line.journal_entry_id,
      entry_date: line.entry_date,
      // The number on the customer's receipt, where there is one: whoever counts the drawer compares it with the paper.
      ref: isTold ? (receiptNumberIn(line.sale_notes) ?? line.reference) : null,
      memo: isTold ? line.memo : null,
      in: amount(debit),
      out: amount(credit),
      balance: amount(balance),
      cleared: clearedOn ? 1 : 0,
      cleared_on: clearedOn,
      is_presumed: isPresumed,
      match_remaining_minor: String(left),
    } satisfies ReadAs<RegisterRow>;
  });
  return { opening_balance: amount(opening), closing_balance: amount(balance), rows };
}

const ALL = -1;

const LINES = `FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
  WHERE l.account_id = ? AND e.entry_date <= ?`;
