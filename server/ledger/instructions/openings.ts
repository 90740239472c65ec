/*
 * Prepares opening balances for accounts, banks, customers and suppliers. Each preparer finds a
 * record and a side, and `opened` turns them into two lines: one for the record and an opposite
 * one on opening balance equity. `openedFor` works on the command itself and turns an account's
 * opening into a party's where the name fits a party and no account. Nothing is proposed while a
 * question is open or when the record already has an opening balance.
 */
import { AccountCode, DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import type { JournalDraft } from '../../../public/shared/instructions/drafts.ts';
import { title } from '../../../public/shared/instructions/words.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { accountByCode } from '../accounts/journal.ts';
import { datedOpenings } from '../accounts/posted-openings.ts';
import { moneyText } from '../amounts.ts';
import type { PartyType } from '../parties.ts';
import { showPage } from './assets.ts';
import { findNamed, type Named } from './names.ts';
import type { Preparation, Preparer, Proposal } from './preparation.ts';
import { accountsOf, findSource, isCash, partiesOf } from './records.ts';

type Side = 'debit' | 'credit';

/** Balances from before the book. Each is posted once: what stands there already is put right by a journal entry. */
export const OPENINGS = {
  'opening.account': {
    request: () => ['POST', '/opening-balances'],
    prepare(preparation) {
      const { command } = preparation;
      if (!command.administration) return showPage(preparation);
      const { account_name: said, side } = command.administration;
      if (said && STOCK.test(said)) return preparation.need(OF_STOCK);
      const account =
        said && isCash(said) ? findSource(preparation, 'line:0', said) : findAccount(preparation, said ?? null);
      // A side that was said wins over the one that follows from the account's type. With no
      // account found, `sideOf` gives credit, which has no effect because `opened` then returns
      // nothing.
      return opened(preparation, account, sideSaid(preparation, side) ?? sideOf(preparation, account));
    },
  },

  'opening.bank': {
    request: () => ['POST', '/opening-balances'],
    prepare(preparation) {
      const said = preparation.command.lines[0]?.account_name;
      return opened(preparation, findSource(preparation, 'line:0', said, 'bank'), 'debit');
    },
  },

  'opening.party': {
    request: () => ['POST', '/opening-balances'],
    prepare(preparation) {
      const { command, call } = preparation;
      const rows = everybody(preparation);
      const party = preparation.find({ key: 'entity', kind: 'Party', said: command.party_name, rows });
      // Where nothing else is said a customer owed the business, and the business its supplier.
      const side =
        sideSaid(preparation, command.administration?.side) ?? (party?.type === 'supplier' ? 'credit' : 'debit');
      // Without a party this picks the payables account, but the line below is then undefined and
      // the account is not used.
      const control = accountByCode(
        call,
        party?.type === 'customer' ? AccountCode.AccountsReceivable : AccountCode.AccountsPayable,
      );
      // The line stands on the control account and carries the party's id, while the check for an
      // earlier opening looks under the party's id and not under that of the control account.
      return opened(preparation, party, side, party && { account_id: control, party_id: party.id });
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** "Opening balance Bilal 12000": where no account is called so, he is a customer or supplier. */
export function openedFor(call: Preparation['call'], command: Command): Command {
  const { operation, administration: { account_name: said, side = null } = {} } = command;
  if (operation !== 'opening.account' || !said || isCash(said)) return command;
  const likely = (rows: readonly Named[]) => findNamed(said, rows).likely.length > 0;
  // One likely account is enough to keep the command as it is. A name that fits neither accounts
  // nor parties stays too, so that the question is about an account.
  if (likely(accountsOf({ call }, ...TYPES)) || !likely(everybody({ call }))) return command;
  return { ...command, operation: 'opening.party' satisfies Operation, party_name: said, administration: { side } };
}

/**
 * Income and expense accounts are left out, so they can neither be opened nor keep a name from
 * being read as a party's.
 */
const TYPES = ['Asset', 'Liability', 'Equity'];
/** The allowance for doubtful debts and accumulated depreciation: assets with a credit balance, which reduces another one. */
const STAND_IN_CREDIT: readonly unknown[] = [
  AccountCode.AllowanceForDoubtfulDebts,
  AccountCode.AccumulatedDepreciation,
];
/**
 * Fits the whole name only, in any case: "Maal" is turned away, while "goods in transit" is looked
 * up as an account.
 */
const STOCK = /^(?:stock|inventory|goods|maal)$/i;
const OF_STOCK = 'Opening stock is entered with its goods, for example "opening stock 20 rice at 60".';

/**
 * Customers and suppliers in one list, each with its type in `secondary`, so that somebody who is
 * both appears as two rows that can be told apart.
 */
const everybody = ({ call }: Pick<Preparation, 'call'>) =>
  (['customer', 'supplier'] as const).flatMap((type) =>
    partiesOf({ call }, type).map((row) => ({
      ...row,
      type: type as PartyType,
      secondary: [title(type), row.secondary].filter(Boolean).join(' · '),
    })),
  );

/** What customers and suppliers owe stands on their own names. */
const isOpenable = ({ secondary: code }: Named): boolean =>
  code !== AccountCode.OpeningBalanceEquity && !DEFAULT_CHART.some((one) => one.isControl && one.code === code);

const findAccount = (preparation: Preparation, said: string | null) =>
  preparation.find({
    key: 'line:0',
    kind: 'Account',
    said,
    rows: accountsOf(preparation, ...TYPES).filter(isOpenable),
    // Given as a function, so the list of parties is not built unless it is asked for.
    others: () => everybody(preparation),
  });

/**
 * Undefined where no side was said, which lets the caller's default apply. For any other word,
 * such as "left", a question is raised; `opened` holds the entry back until the preparation is
 * complete.
 */
function sideSaid(preparation: Preparation, said: string | null | undefined): Side | undefined {
  if (!said?.trim()) return undefined;
  const side = (['debit', 'credit'] as const).find((one) => one === said.trim().toLowerCase());
  return side ?? preparation.need('Write the side as debit or credit.');
}

/**
 * Assets open with a debit, all else with a credit. Accumulated depreciation is an asset but opens
 * with a credit; it is recognised by its code, which account rows carry in `secondary`.
 */
const sideOf = (preparation: Preparation, account: Named | undefined): Side =>
  accountsOf(preparation, 'Asset').some(({ id }) => id === account?.id) && !STAND_IN_CREDIT.includes(account?.secondary)
    ? 'debit'
    : 'credit';

/** The balance, against what balances everything that is brought in. */
function opened(
  preparation: Preparation,
  of: Named | undefined,
  side: Side,
  line: { account_id: string; party_id?: string } | undefined = of && { account_id: of.id },
): Proposal | undefined {
  const { call, command, date, told } = preparation;
  const amount = preparation.amount(command.total);
  const before = of && datedOpenings(call).get(of.id);
  // A net of zero counts as no opening balance, so such a record can be opened again. The net is
  // signed, hence the absolute amount in the message.
  if (of && before?.net) {
    const money = moneyText(call, Math.abs(before.net));
    told.settlement = ['{name}: {money} since {date}.', { name: of.name, money, date: before.date }];
    return preparation.need('This opening balance is in the book already. Put it right with a journal entry.');
  }
  if (!line || !amount || !preparation.isComplete) return undefined;
  // Both lines take the same amount on opposite sides, so the entry balances: 12000 owed to a
  // supplier credits payables and debits opening balance equity.
  const sides = (own: Side) => (own === 'debit' ? { debit: amount, credit: '0' } : { debit: '0', credit: amount });
  const lines: JournalDraft['lines'] = [
    { ...line, ...sides(side) },
    {
      account_id: accountByCode(call, AccountCode.OpeningBalanceEquity),
      ...sides(side === 'debit' ? 'credit' : 'debit'),
    },
  ];
  const terms = { reference: command.reference, memo: command.memo, lines };
  return {
    draft: { ...terms, date, posting_endpoint: '/opening-balances' },
    posting: { path: '/opening-balances', body: { ...terms, entry_date: date } },
  };
}
