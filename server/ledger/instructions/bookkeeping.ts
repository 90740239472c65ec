/*
 * Prepares the bookkeeper's occasional work: closing or locking a period, opening stock,
 * reconciling a bank account, and moving prepaid or owed amounts to expense, once or on a
 * schedule. Each preparer turns names into ids through the preparation and returns a draft, or
 * undefined while something is open. Period and schedule are built by functions that take the one
 * difference between their two variants. findOther supplies the second account for the single
 * entry as well as for both schedules.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { ENTRY_FREQUENCIES } from '../../../public/shared/recurrence.ts';
import { balanceOf } from '../accounts/accounts.ts';
import { hasYears, listPeriods, openYears } from '../accounts/periods.ts';
import { minorOf, moneyText } from '../amounts.ts';
import { countedLines } from './goods.ts';
import { journalOf, prepaidAccounts } from './journals.ts';
import { loansAmong } from './loans.ts';
import { findNamed } from './names.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { accountsOf, findExpenseAccount, placesOf, sourcesOf } from './records.ts';

/** What the bookkeeper does once in a while: ends a period, brings the first stock in, spreads what was paid ahead. */
export const BOOKKEEPING = {
  'period.close': period('close'),
  'period.lock': period('lock'),

  'inventory.opening': {
    request: () => ['POST', '/opening-balances'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      const places = placesOf(preparation);
      const said = command.stock?.from_location_name;
      // The first location is the usual one, so a business with a single place needn't name it.
      const place = preparation.find({ key: 'from', kind: 'Location', said, rows: places, usual: places[0] });
      const lines = countedLines(preparation);
      // One cost for each line of the command, in the same order, because the items below pick
      // theirs by position. A missing cost stays in the list as undefined and stops the draft.
      const costs = command.lines.map(({ unit_price }) =>
        preparation.amount(unit_price, 'Say what one of each product cost, for example "20 rice at 60".'),
      );
      const accounts = accountsOf(preparation);
      // Accounts are found by code and not by name, since `secondary` holds the code. The order of
      // the two codes decides which one is which.
      const [inventory, equity] = [AccountCode.Inventory, AccountCode.OpeningBalanceEquity].map((code) =>
        accounts.find(({ secondary }) => secondary === code),
      );
      if (!inventory || !equity) return preparation.need('The accounts of the opening stock are missing.');
      if (!place || !lines || !costs.every((cost) => cost !== undefined)) return undefined;
      return {
        draft: {
          currency: call.tenant.currency,
          date,
          warehouse_id: place.id,
          memo: command.memo,
          inventory_account_id: inventory.id,
          equity_account_id: equity.id,
          items: lines.map(({ item, quantity }, at) => ({
            product_id: item.id,
            qty: quantity,
            unit_cost: costs[at] ?? '',
          })),
        },
      };
    },
  },

  'bank.reconcile': {
    request: () => ['GET', '/bank/reconciliation-summary'],
    prepare(preparation) {
      // The id of the account is replaced by the id of its bank record, which the draft needs as
      // bank_account_id. Cash and other sources without a bank record drop out.
      const banks = sourcesOf(preparation).flatMap(({ bank, ...source }) =>
        bank && source.method === 'bank' ? [{ ...source, id: bank.id }] : [],
      );
      const said = preparation.command.lines[0]?.account_name;
      const usual = banks.length === 1 ? banks[0] : undefined;
      const found = preparation.find({ key: 'line:0', kind: 'Cash or bank account', said, rows: banks, usual });
      return found && { draft: { bank_account_id: found.id, date: preparation.date } };
    },
  },

  'expense.recognize': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command, call } = preparation;
      const expense = findExpenseAccount(preparation, command.lines[0]?.account_name);
      const ahead = findOther(preparation, true);
      const amount = preparation.amount(command.total);
      if (!expense || !ahead || !amount) return undefined;
      // Taking more than is left brings a warning, and the draft is still made.
      const left = balanceOf(call, ahead.id);
      if (minorOf(call, amount) > left) {
        preparation.warnings.push(`Only ${moneyText(call, left)} is left on ${ahead.name}.`);
      }
      return journalOf(preparation, [
        { account_id: expense.id, debit: amount, credit: '0' },
        { account_id: ahead.id, debit: '0', credit: amount },
      ]);
    },
  },
  'expense.schedule': schedule(true),
  'liability.schedule': schedule(false),
} satisfies Partial<Record<Operation, Preparer>>;

function period(action: 'close' | 'lock'): Preparer {
  return {
    request: () => ['POST', `/fiscal-periods/-/${action}`],
    prepare(preparation) {
      const { call, command } = preparation;
      // Nobody sets up a year: it is there when its first day comes.
      if (!hasYears(call)) openYears(call);
      // Only open periods can be chosen, for closing and for locking alike.
      const rows = listPeriods(call)
        .filter(({ status }) => status === 'open')
        .map(({ id, name, start, end }) => ({ id, name, secondary: `${start} – ${end}` }));
      const said = command.administration?.period_name;
      // No period is given as the usual one, so none is suggested by default for a step like this.
      const found = preparation.find({ key: 'entity', kind: 'Period', said, rows });
      return found && { draft: { action, period_id: found.id } };
    },
  };
}

/** Entries that come a known number of times: an expense, against what was paid ahead or what is owed. */
function schedule(recognition: boolean): Preparer {
  return {
    request: () => ['POST', '/recurring'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      const expense = findExpenseAccount(preparation, command.lines[0]?.account_name);
      const other = findOther(preparation, recognition);
      const amount = preparation.amount(command.total, 'Say how much it is each time.');
      // Monthly applies where the frequency is left out; null or an unknown word leads to the
      // question.
      const { frequency: how = 'Monthly', occurrences } = command.recurrence ?? {};
      // The known spelling is what goes into the draft: "monthly" and " MONTHLY " both become the
      // entry from the list.
      const frequency = ENTRY_FREQUENCIES.find((known) => known.toLowerCase() === how?.trim().toLowerCase());
      if (!frequency) preparation.need('Write how often: Weekly, Monthly, Quarterly or Yearly.');
      const runs = Number(occurrences?.trim());
      if (!Number.isInteger(runs) || runs < 1) preparation.need('Say how many times, for example "for 12 months".');
      // The number of runs is covered by isComplete, since a bad one has already raised a
      // question.
      if (!expense || !other || !amount || !frequency || !preparation.isComplete) return undefined;
      const left = balanceOf(call, other.id);
      // The whole schedule is held against the balance, not one run: 12 runs of 1,000 minor units
      // need 12,000, so 10,000 left brings the note. This concerns prepaid amounts alone, because
      // a liability grows with each run.
      if (recognition && minorOf(call, amount) * runs > left) {
        preparation.told.settlement = [
          'Only {amount} is left on {account}, less than this schedule spreads out.',
          { amount: moneyText(call, left), account: other.name },
        ];
      }
      // The expense is debited and the other account credited in both variants: that lowers what
      // was prepaid, or raises what is owed.
      const terms = {
        title: expense.name,
        memo: command.memo ?? '',
        date,
        currency: call.tenant.currency,
        frequency,
        amount_minor: String(minorOf(call, amount)),
        max_runs: runs,
        debit_account_id: expense.id,
        credit_account_id: other.id,
      };
      // The two branches give `recognition` the literal type true or false, which a plain boolean
      // would lose.
      return { draft: recognition ? { ...terms, recognition } : { ...terms, recognition: false as const } };
    },
  };
}

/** Where the money still stands that was paid ahead, or what the loan is owed on. */
function findOther(preparation: Preparation, recognition: boolean) {
  // There are two lists: `rows` is what may be chosen, and `called` is the narrower one from which
  // the usual account comes. For liabilities the narrower list holds loans and accounts with
  // "accrued" or "interest" in their name.
  const liabilities = accountsOf(preparation, 'Liability');
  const loans = new Set(loansAmong(preparation.call, liabilities));
  const { rows, ahead: called } = recognition
    ? prepaidAccounts(preparation)
    : { rows: liabilities, ahead: liabilities.filter((one) => loans.has(one) || /accrued|interest/i.test(one.name)) };
  if (recognition && called.length === 0) return undefined;
  // The command's first line is the expense, the second the account that stands against it.
  const [expense, account] = preparation.command.lines;
  // A single likely account is the usual one. Among several, the name of the expense decides, if
  // it clearly means one of them.
  return preparation.find({
    key: 'line:1',
    kind: 'Account',
    said: account?.account_name,
    rows,
    // "Prepaid rent" is for the rent.
    usual: called.length === 1 ? called[0] : findNamed(expense?.account_name ?? '', called).meant,
  });
}
