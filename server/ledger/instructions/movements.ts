/*
 * Prepares movements of money between the business's own accounts, along with bank charges and
 * interest. A preparer takes the amount and accounts from the command and returns a proposal, or
 * nothing while one of them is open. Accounts with a bank record go to the cashbook endpoints;
 * what those cannot express becomes a journal entry by way of `byJournal`. The exported helpers
 * work on a command or a spoken name instead, and decide whether it means a customer or supplier
 * rather than an account.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { title } from '../../../public/shared/instructions/words.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { accountByCode } from '../accounts/journal.ts';
import { majorText, minorOf } from '../amounts.ts';
import { MOVEMENTS } from '../money/bank-accounts.ts';
import { partyBalances } from '../parties.ts';
import { byJournal } from './journals.ts';
import { findNamed, type Named } from './names.ts';
import type { Preparation, Preparer, Proposal } from './preparation.ts';
import { findSource, isBank, isCash, isPartyCalled, partiesCalled, type Source, sourcesOf } from './records.ts';

type Movement = keyof typeof MOVEMENTS;

/** "Transfer 7000 from bank to Kamrel" pays him, where he is a supplier or customer and no account is called so. */
export function paidOut(call: Preparation['call'], command: Command): Command {
  const { operation, lines, total } = command;
  if (operation !== 'bank.transfer') return command;
  // Money leaves the credited account, so `from` is read from the first line with a credit and
  // `to` from the first with a debit, in whatever order they were said. A missing line or name
  // becomes an empty text, which leaves the command unchanged below.
  const [from, to] = (['credit', 'debit'] as const).map((side) => lines.find((line) => line[side])?.account_name ?? '');
  const pays = isParty(call, to);
  // Exactly one end has to be a party. Bank to cash has none and supplier to customer has two;
  // both give equal flags and remain a transfer.
  if (!from || !to || pays === isParty(call, from)) return command;
  const [party, source] = pays ? [to, from] : [from, to];
  const method = isCash(source) ? 'cash' : 'bank';
  // The lines go because one of them named the party as an account. The other end lives on in
  // `settlement`, by name only where it is more than plain cash or bank.
  return {
    ...command,
    total,
    lines: [],
    party_name: title(party),
    payment_method: method,
    operation: (pays ? 'payment.create' : 'receipt.create') satisfies Operation,
    settlement: { method, source_name: isCash(source) || isBank(source) ? null : source },
  };
}

/** "Consultation fee 500 from Bilal": a cost isn't paid from a customer's or supplier's money. */
export const isPaidByParty = (call: Preparation['call'], { operation, settlement }: Command): boolean =>
  operation === 'expense.create' && isParty(call, settlement?.source_name ?? undefined);

function isParty(call: Preparation['call'], said = ''): boolean {
  // Own accounts come first: as soon as one cash or bank source is likely, the name is not taken
  // for a party, even if several sources fit and none is certain.
  if (!said || isCash(said) || isBank(said) || findNamed(said, sourcesOf({ call })).likely.length > 0) return false;
  return isPartyCalled(call, said);
}

/** Whether all who may be called so are suppliers to whom nothing is owed: what they get for a cost pays no debt. */
export function isPaidUp(call: Preparation['call'], said: string): boolean {
  const owed = partyBalances(call, 'supplier');
  // A supplier without a balance counts as owed nothing, and so does one with a negative balance.
  // `every` also holds for an empty list, so a name that fits nobody gives true.
  const isPaid = ({ id }: Named) => (owed.get(id) ?? 0n) <= 0n;
  return partiesCalled(call, 'customer', said).length === 0 && partiesCalled(call, 'supplier', said).every(isPaid);
}

export const isOwnBank = (call: Preparation['call'], said: string): boolean =>
  findNamed(said, sourcesOf({ call })).meant?.method === 'bank' && !isPartyCalled(call, said);

/** Money between the business's own accounts, and what banks charge and pay. */
export const OWN_MONEY = {
  'bank.transfer': {
    request: () => ['POST', '/cashbook/move'],
    prepare(preparation) {
      const { lines, total, bank } = preparation.command;
      const amount = preparation.amount(total);
      // The side that loses the money is credited, whichever was named first.
      const [given, taken] = lines[0]?.debit || lines[1]?.credit ? [1, 0] : [0, 1];
      const find = (at: number, side: 'from' | 'to') =>
        findSource(preparation, `line:${at}`, lines[at]?.account_name, undefined, { side });
      const [from, to] = [find(given, 'from'), find(taken, 'to')];
      // Any digit but zero makes a fee: "0.50" is one, "0.00" is not. The text '0' is truthy, so a
      // transfer without a fee still passes the check at the end.
      const hasFee = /[1-9]/.test(bank?.transfer_fee ?? '');
      const fee = hasFee ? preparation.amount(bank?.transfer_fee) : '0';
      if (from && from.id === to?.id) return preparation.need('Choose two different accounts.');
      return amount && from && to && fee ? moved(preparation, { amount, from, to, fee }) : undefined;
    },
  },
  'bank.deposit': own('deposit'),
  'bank.withdrawal': own('withdrawal'),
  'bank.charge': own('charge'),
  'bank.interest': own('interest'),
} satisfies Partial<Record<Operation, Preparer>>;

/**
 * A transfer whose accounts are found. `fee` is exactly '0' where there is none, since `moved`
 * compares it with that text.
 */
interface Move {
  readonly amount: string;
  readonly from: Source;
  readonly to: Source;
  readonly fee: string;
}

/** The form for transfers knows accounts by the names that people gave them; others are booked by a journal entry. */
function moved(preparation: Preparation, { amount, from, to, fee }: Move): Proposal {
  const { command, date, call } = preparation;
  if (from.bank && to.bank) {
    const terms = { from: from.bank.id, to: to.bank.id, amount, transfer_fee: fee, date, memo: command.memo };
    return { draft: { ...terms, currency: call.tenant.currency }, posting: { path: '/cashbook/move', body: terms } };
  }
  // The cash ledger is the other side of every deposit and withdrawal.
  if (to.bank && from.code === AccountCode.Cash && fee === '0')
    return alone(preparation, 'deposit', to.bank.id, amount);
  if (from.bank && to.code === AccountCode.Cash && fee === '0')
    return alone(preparation, 'withdrawal', from.bank.id, amount);
  // The sender bears the fee. Moving 7000 with a fee of 50 debits 7000 and 50 and credits 7050,
  // added in minor units so that both sides agree.
  const charges = accountByCode(call, MOVEMENTS.charge[0]);
  return byJournal(preparation, [
    { account_id: to.id, debit: amount, credit: '0' },
    ...(fee === '0' ? [] : [{ account_id: charges, debit: fee, credit: '0' }]),
    { account_id: from.id, debit: '0', credit: majorText(call, minorOf(call, amount) + minorOf(call, fee)) },
  ]);
}

/** What happens to one account alone. */
function alone({ command, date, call }: Preparation, type: Movement, bankId: string, amount: string): Proposal {
  // `bankId` is the id of the bank record, not that of the ledger account which a `Source` carries
  // as its own `id`.
  const terms = { type, bank_account_id: bankId, amount, date, memo: command.memo };
  return {
    draft: { ...terms, currency: call.tenant.currency },
    posting: { path: '/cashbook/transaction', body: terms },
  };
}

function own(type: Movement): Preparer {
  const [code, gains] = MOVEMENTS[type];
  return {
    request: () => ['POST', '/cashbook/transaction'],
    prepare(preparation) {
      const { lines, total, settlement } = preparation.command;
      const amount = preparation.amount(total);
      // Cash is skipped because it is the other side of the movement: of "cash" and a bank's name,
      // the bank's is looked up.
      const said = lines.map(({ account_name: name }) => name).find((name) => name && !isCash(name));
      const account = findSource(preparation, 'line:0', said ?? settlement?.source_name, 'bank');
      if (!account || !amount) return undefined;
      if (account.bank) return alone(preparation, type, account.bank.id, amount);
      const other = accountByCode(preparation.call, code);
      // Where the movement gains, the account found is debited and the movement's own account
      // credited; otherwise the two change places.
      const [debit, credit] = gains ? [account.id, other] : [other, account.id];
      return byJournal(preparation, [
        { account_id: debit, debit: amount, credit: '0' },
        { account_id: credit, debit: '0', credit: amount },
      ]);
    },
  };
}
