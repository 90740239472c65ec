import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import {
  amountIn,
  asSent,
  type Check,
  dayOr,
  type Fields,
  type FieldsRead,
  isCurrencyCode,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  readFields,
  readRows,
  refuse,
} from './answers/answer-reading.ts';
import { isDocumentId } from './document-identity.ts';
import { amountMinor, financialDate, sumAmounts } from './financial-summary.ts';

export type BankAccount = ReturnType<typeof readBank>;

/** What came in and went out of an account. Amounts are texts as sent. */
export interface BankRegister {
  opening: string;
  closing: string;
  rows: RegisterRow[];
}

export type RegisterRow = ReturnType<typeof readRegisterRow>;

export type LedgerHead = FieldsRead<typeof LEDGER_HEAD>;

const record = must(isRecord, 'Bank data is unavailable');
const identity = must(isIdentityText, 'Bank identity is unavailable');
const bankId: Check<string> = (value) => must(isDocumentId, 'Bank identity is invalid')(identity(value));
const optionalText: Check<string> = (value) => optional(must(isText, 'Bank text is invalid'))(value) ?? '';

/** Also said of a statement's lines. */
export const INEXACT = 'Bank evidence contains an unavailable or inexact amount';

const entryDay = dayOr('Bank entry date is unavailable');

const BANK = {
  /** The ledger account behind it. */
  account_id: bankId,
  name: identity,
  /** Empty when the server names none. */
  institution: optionalText,
  account_code: identity,
  /** Of a till or drawer it is `cash`: no bank sends a statement of it. The account has a name of its own in the ledger. */
  ...asSent('type', 'account_name'),
};
const LEDGER_HEAD = { id: bankId, code: identity, name: identity, currency: identity };

export function readBanks(answer: unknown): BankAccount[] {
  return readRows(must(isList, 'Bank accounts are unavailable')(answer), readBank);
}

function readBank(row: unknown, isNew: (id: string) => boolean) {
  const bank = record(row);
  const { id, currency } = readFields(bank, { id: bankId, currency: identity });
  if (!isNew(id) || !isCurrencyCode(currency)) return refuse('Bank accounts are invalid');
  const isMain = must(isOneOf(true, false, 1, 0), 'Primary bank status is unavailable')(bank.is_main);
  return { id, currency, is_main: Boolean(isMain), ...readFields(bank, BANK) };
}

/** Refuses the register of any other account, also one that changed its currency or code meanwhile. */
export function readRegister(
  answer: unknown,
  bank: Pick<BankAccount, 'id' | 'currency' | 'account_code'>,
): BankRegister {
  const register = record(answer);
  const account = record(register.ba);
  if (account.id !== bank.id || account.currency !== bank.currency || account.account_code !== bank.account_code) {
    refuse('Bank register belongs to another account or currency');
  }
  const balance = amountIn(bank.currency);
  const { opening_balance: opening } = readFields(account, { opening_balance: balance });
  const { closing_balance: closing } = readFields(register, { closing_balance: balance });
  const rows = must(isList, 'Bank register rows are unavailable')(register.rows);
  return {
    opening,
    closing,
    rows: readRows(rows, (row, isNew) => readRegisterRow(record(row), bank.currency, isNew)),
  };
}

/** A typed amount with exactly the decimals of its currency. */
export function bankAmount(value: unknown, currency: string, date: string, positive = false): string {
  if (!date || financialDate(date) !== date) refuse('Choose an actual accounting date');
  const minor = amountMinor(value, currency, date);
  if (positive && minor <= 0n) refuse('Enter an amount above zero.');
  if (minor < 0n) refuse('Enter a nonnegative amount');
  return sumAmounts([value], currency, date);
}

/** The cash and bank heads of the ledger, and the accounts right below them, that no bank account stands for yet. */
export function linkableLedgerAccounts(
  answer: unknown,
  banks: readonly Pick<BankAccount, 'account_id'>[],
): LedgerHead[] {
  const assets = readRows(must(isList, 'Ledger accounts are unavailable')(answer), record).filter(
    ({ type, active }) => type === 'Asset' && (active === true || active === 1),
  );
  const heads = assets.filter(({ role }) => role === 'cash' || role === 'bank').map(({ id }) => bankId(id));
  const linked = banks.map((bank) => bank.account_id);
  return assets
    .filter(({ id: value, parent_id: parent }) => {
      const id = bankId(value);
      return (heads.includes(id) || (isText(parent) && heads.includes(parent))) && !linked.includes(id);
    })
    .map((head) => readFields(head, LEDGER_HEAD))
    .sort((one, other) => one.code.localeCompare(other.code));
}

const ENTRY = {
  entry_id: bankId,
  ref: optionalText,
  memo: optionalText,
  /** No line says whether it had reached the bank: the server goes by what fits the first statement. */
  ...asSent('is_presumed'),
};

function readRegisterRow(row: Fields, currency: string, isNew: (id: string) => boolean) {
  const { line_id } = readFields(row, { line_id: bankId });
  if (!isNew(line_id)) refuse('Bank register repeats a line');
  const { entry_date } = readFields(row, { entry_date: entryDay });
  const amount = amountIn(currency, entry_date);
  const amounts = readFields(row, { in: amount, out: amount, balance: amount });
  const isNegative = [amounts.in, amounts.out].some((text) => amountMinor(text, currency, entry_date) < 0n);
  if (isNegative || !isOneOf(0, 1)(row.cleared)) refuse('Bank register line is invalid');
  return {
    line_id,
    entry_date,
    ...amounts,
    cleared: row.cleared === 1,
    /** The day of the statement by which it had cleared, where the server tells it. */
    cleared_on: optional(entryDay)(row.cleared_on) ?? undefined,
    /** What of its entry no statement has shown yet: signed, in minor units. */
    match_remaining_minor: optional(must(isSignedDigits, INEXACT))(row.match_remaining_minor) ?? undefined,
    ...readFields(row, ENTRY),
  };
}
