/*
 * Prepares entries for loans and for costs that staff paid or that the business owes them. Loan
 * commands are borrowing, repaying or interest alone, and each becomes balanced lines on the loan
 * account, a source of money and, where there is interest, an expense account. Repayments first
 * pass through findParts, which separates principal from interest. Staff costs debit an expense
 * and credit either the business's money or a liability. Both instructions build their lines with
 * debit and credit and hand them to entry.
 */
import { DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import { isLoanAccount } from '../../../public/shared/account-classes.ts';
import type { JournalDraft } from '../../../public/shared/instructions/drafts.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import type { ReadCall } from '../../http/route.ts';
import { majorText, minorOf } from '../amounts.ts';
import { findNamed, type Named } from './names.ts';
import type { Preparation, Preparer, Proposal } from './preparation.ts';
import {
  accountsOf,
  findExpenseAccount,
  findSource,
  isBank,
  isCash,
  type Source,
  sourcesOf,
  staffOf,
} from './records.ts';

/** What the business owes to those who lent it money, and to staff who paid for it. */
export const DEBTS = {
  'liability.journal': {
    request: () => ['POST', '/loans/repayments'],
    prepare(preparation) {
      const { command } = preparation;
      const { kind, interest_account_name } = command.liability ?? {};
      if (kind !== 'borrow' && kind !== 'repay' && kind !== 'interest') {
        return preparation.need('Say whether it was borrowed or paid back, for example "borrowed 50000 from Bilal".');
      }
      const loan = findLoan(preparation);
      // Interest alone moves no money: it is added to what is owed on the loan, so no source is
      // looked for.
      const source = kind === 'interest' ? undefined : findLoanSource(preparation, kind);
      if (kind === 'borrow') {
        const amount = preparation.amount(command.total);
        if (!loan || !source || !amount) return undefined;
        // Borrowing 50000 debits the cash or bank account with 50000 and credits the loan with the
        // same.
        return entry(preparation, '/loans/repayments', [debit(source, amount), credit(loan, amount)]);
      }
      const paid = kind === 'repay' ? findParts(preparation) : interestAlone(preparation);
      // No expense account is needed when the interest is "0". Without a name for the account, the
      // word "interest" is searched for.
      const cost =
        paid?.interest === '0' ? undefined : findExpenseAccount(preparation, interest_account_name || 'interest');
      // The credit falls on the money if something was paid back, and on the loan itself if
      // interest is only added to it.
      const from = kind === 'repay' ? source : loan;
      if (!loan || !from || !paid || (paid.interest !== '0' && !cost)) return undefined;
      const { call } = preparation;
      // The parts are added in minor units and turned back into text, so the credit equals the
      // debits exactly.
      const total = majorText(call, minorOf(call, paid.principal) + minorOf(call, paid.interest));
      // Paying 20000 of the loan and 2000 of interest gives debits of 20000 and 2000 and a credit
      // of 22000. A part of "0" gets no line, so interest alone is one debit to the expense and
      // one credit to the loan.
      return entry(preparation, '/loans/repayments', [
        ...(paid.principal === '0' ? [] : [debit(loan, paid.principal)]),
        ...(cost ? [debit(cost, paid.interest)] : []),
        credit(from, total),
      ]);
    },
  },

  'expense.staff': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command } = preparation;
      // The first line names what the money was spent on, the second where the credit goes.
      const [cost, other] = command.lines;
      const spentOn = findExpenseAccount(preparation, cost?.account_name);
      const amount = preparation.amount(command.total);
      const name = findStaffName(preparation);
      const owed = findOwed(preparation, other?.account_name);
      if (!spentOn || !amount || !name || !owed) return undefined;
      const lines = [debit(spentOn, amount), credit(owed, amount)];
      // Staff have no balance of their own: the line says who it was.
      return entry(
        preparation,
        '/journal',
        lines.map((line) => ({ ...line, memo: name })),
      );
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

type Line = JournalDraft['lines'][number];
/**
 * The other side is written as "0" and not left out, so both fields of a line are filled.
 */
const debit = ({ id }: Named, amount: string): Line => ({ account_id: id, debit: amount, credit: '0' });
const credit = ({ id }: Named, amount: string): Line => ({ account_id: id, debit: '0', credit: amount });

function entry(
  { command, date }: Preparation,
  path: JournalDraft['posting_endpoint'],
  lines: readonly Line[],
): Proposal {
  // Draft and posting share these terms; the path stands in both, so the form posts to the same
  // endpoint.
  const terms = { date, reference: command.reference, memo: command.memo, lines };
  return { draft: { ...terms, posting_endpoint: path }, posting: { path, body: terms } };
}

// Loans

/** What the books write by themselves stands on the others. */
const ownLiabilities = (preparation: Preparation): Named[] =>
  accountsOf(preparation, 'Liability').filter(
    ({ secondary }) => !DEFAULT_CHART.some((one) => one.system && one.code === secondary),
  );

/** Whoever lent it, it may stand there. */
const FOR_ANY = /^(?:(?:bank|loans?|borrowings?|payable|short|long|term|other|qarz|from|others|and|-) ?)+$/i;

/** The accounts that were opened for loans. */
export function loansAmong<Row extends Named>({ book }: ReadCall, rows: readonly Row[]): Row[] {
  // The rows carry no sub-classification, so it is read from the accounts and joined by id.
  // Together with the name it decides what counts as a loan.
  const subs = new Map(
    book.all('SELECT id, sub_classification AS sub FROM server_accounts').map(({ id, sub }) => [id, sub]),
  );
  return rows.filter(({ id, name }) => isLoanAccount(subs.get(id), name));
}

/** The account on which the loan stands: that of the lender, or the one for all loans. */
function findLoan(preparation: Preparation): Named | undefined {
  const said = preparation.command.liability?.account_name;
  const rows = ownLiabilities(preparation);
  const loans = loansAmong(preparation.call, rows);
  // A lender's name counts as an account only if a liability resembles it. Such a liability is
  // accepted even if it wasn't opened as a loan, so the request for a new account comes only when
  // there is neither.
  const isCalled = said && findNamed(said, rows).likely.length > 0;
  if (loans.length === 0 && !isCalled) {
    const { workflow } = preparation;
    preparation.workflow = { ...workflow, adapter: 'workflow', label: 'Chart of Accounts', route: '/accounts' };
    return preparation.need(
      'Add an account for the loan first: a Liability, with "Long-term Loan" as its sub-classification.',
    );
  }
  // With a lender named, only loan accounts with general names may be the default. "Long-term
  // loan" fits anybody, while "Loan from Bilal" must not be proposed for another lender.
  const fitting = said ? loans.filter(({ name }) => FOR_ANY.test(name)) : loans;
  // Two fitting accounts give no default, so the person chooses.
  const usual = fitting.length === 1 ? fitting[0] : undefined;
  return preparation.find({ key: 'line:1', kind: 'Account', said: isCalled ? said : null, words: said, rows, usual });
}

/** What a bank lends comes through the bank. */
function findLoanSource(preparation: Preparation, kind: 'borrow' | 'repay'): Source | undefined {
  const { source_name: said, account_name: lender } = preparation.command.liability ?? {};
  // A source that was named settles it. A repayment doesn't follow the lender, since money paid
  // back to a bank may come from the cash box.
  if (said || kind === 'repay' || !lender) return findSource(preparation, 'payment', said);
  const banks = sourcesOf(preparation).filter(({ method }) => method === 'bank');
  // If the lender resembles one of the business's own bank accounts, the money is expected there.
  // Otherwise a lender called a bank still suggests the bank as the method, and any other lender
  // suggests nothing. The Urdu word has no \b around it, because that boundary knows only Latin
  // letters.
  const [own] = findNamed(lender, banks).likely;
  return findSource(preparation, 'payment', own?.name, own || /\bbank\b|بینک/i.test(lender) ? 'bank' : undefined);
}

interface Parts {
  readonly principal: string;
  readonly interest: string;
}

/** What was paid off, and the interest. "20000 with 2000 interest" may be 20000 or 22000 in all. */
function findParts(preparation: Preparation): Parts | undefined {
  const { command, call } = preparation;
  // The interest has to be known before the principal can be worked out. "0" is a valid answer, a
  // missing figure isn't.
  const interest = preparation.figure(command.liability?.interest);
  if (interest === null) return preparation.need('Say how much of it was interest; write 0 if there was none.');
  if (!command.total && command.paid) {
    const [paid, extra] = [command.paid, interest].map((amount) => minorOf(call, amount)) as [number, number];
    // The interest may come on top of what was paid or be contained in it. For 20000 with 2000
    // interest the principal is 20000 or 18000, offered as "22000 = 20000 + 2000" and "20000 =
    // 18000 + 2000". If nothing would be left for the principal, that reading is dropped.
    const ways = [paid, paid - extra].filter((principal) => principal > 0);
    // The id is the principal itself as text, so the chosen row can be written to the total and
    // read as a figure below.
    const rows = ways.map((principal) => ({
      id: majorText(call, principal),
      name: `${majorText(call, principal + extra)} = ${majorText(call, principal)} + ${majorText(call, extra)}`,
    }));
    const chosen = preparation.find({ key: 'paid', kind: 'Loan and interest', said: null, rows });
    if (!chosen) return undefined;
    // From now on it stands in its field.
    command.total = chosen.id;
  }
  const principal = preparation.figure(command.total);
  // A principal of "0" is allowed as long as there is interest: then the payment covers the
  // interest alone.
  if (!principal || (principal === '0' && interest === '0')) return preparation.need('Say the amount.');
  return { principal, interest };
}

function interestAlone(preparation: Preparation): Parts | undefined {
  // With interest alone the total of the command is the interest, and the loan isn't reduced.
  const interest = preparation.amount(preparation.command.total);
  return interest ? { principal: '0', interest } : undefined;
}

// Staff

/** Whoever isn't on the payroll is called as the person said. */
function findStaffName(preparation: Preparation): string | undefined {
  const said = preparation.command.party_name;
  const rows = staffOf(preparation);
  // With no staff on record there is nothing to choose from, so the name is taken as it was said,
  // and asked for if it is missing.
  if (rows.length === 0) return said || preparation.need('Say who of the staff it was.');
  return preparation.find({ key: 'entity', kind: 'Employee', said, rows })?.name;
}

/** The business's money, or what it owes them. */
function findOwed(preparation: Preparation, said: string | null | undefined): Named | undefined {
  // Words for cash or bank are looked up among the sources of money. It uses the same key as the
  // search below, so either way the answer belongs to the second line.
  if (said && (isCash(said) || isBank(said))) return findSource(preparation, 'line:1', said);
  const rows = [...sourcesOf(preparation), ...ownLiabilities(preparation)];
  const found = preparation.find({ key: 'line:1', kind: 'Account', said, rows });
  // This hint is added only if nothing was said; a name that didn't match is left to the search
  // itself.
  if (!found && !said)
    preparation.need('Choose cash or bank for money of the business, or what it owes for their own.');
  return found;
}
