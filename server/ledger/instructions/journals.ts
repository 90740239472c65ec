/*
 * Prepares journal entries that somebody dictates, and expenses paid ahead of their time. A
 * dictated entry needs at least two lines, an account for each and equal sides; a prepaid expense
 * moves money from a cash or bank source to an asset account. Both end in journalOf, which builds
 * the draft and the posting from the same terms. prepaidAccounts, byJournal and journalOf are
 * exported, so other instructions can build on the same rules.
 */
import { AccountCode, DEFAULT_CHART } from '../../../packages/accounting-core/chart.ts';
import type { JournalDraft } from '../../../public/shared/instructions/drafts.ts';
import { DRAWINGS } from '../../../public/shared/instructions/owner-command.ts';
import { type Operation, WORKFLOWS } from '../../../public/shared/instructions/workflows.ts';
import { minorOf } from '../amounts.ts';
import { findNamed } from './names.ts';
import type { Preparation, Preparer, Proposal } from './preparation.ts';
import { accountsOf, findSource, partiesOf, saidSource, sourcesOf, wayOf } from './records.ts';

/** Entries that somebody dictates side by side. */
export const JOURNALS = {
  'journal.create': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command, call } = preparation;
      const rows = accountsOf(preparation);
      const accounts = command.lines.map(({ account_name: said }, at) => {
        // Without an account of their own they lower the capital.
        const isCapital = said === DRAWINGS && findNamed(said, rows).likely.length === 0;
        return preparation.find({ key: `line:${at}`, kind: 'Account', said: isCapital ? 'capital' : said, rows });
      });
      // Customers and suppliers are searched together, since a journal line doesn't tell which of
      // them is meant.
      const party = command.party_name
        ? preparation.find({
            key: 'entity',
            kind: 'Party',
            said: command.party_name,
            rows: [...partiesOf(preparation, 'customer'), ...partiesOf(preparation, 'supplier')],
          })
        : undefined;
      const lines = command.lines.flatMap(({ debit, credit }, at) => {
        // The line's own figure goes before the total of the command. A line with neither takes
        // the total and stands on the credit side: a debit of 500 and a bare second line, with a
        // total of 500, balance.
        const amount = preparation.amount(debit ?? credit ?? command.total);
        const account = accounts[at];
        if (!amount || !account) return [];
        // The party is written only on lines of the receivable and payable accounts, told by the
        // account code in `secondary`. Cash or sales lines of the same entry stay without it.
        const isOwed = CONTROLS.includes(account.secondary ?? '');
        const sides = debit ? { debit: amount, credit: '0' } : { debit: '0', credit: amount };
        return [{ account_id: account.id, ...sides, ...(party && isOwed && { party_id: party.id }) }];
      });
      if (command.lines.length < 2) return preparation.need('Name the account to debit and the account to credit.');
      if (lines.length < command.lines.length) return undefined;
      // The sums are taken in minor units, so that fractions can't upset the comparison. A debit
      // of 500 against credits of 300 and 200 passes.
      const sum = (side: 'debit' | 'credit') => lines.reduce((total, line) => total + minorOf(call, line[side]), 0);
      if (sum('debit') !== sum('credit')) return preparation.need('Debits and credits must come to the same amount.');
      return byJournal(preparation, lines);
    },
  },

  /** An expense of later months stands among the assets until then. */
  'expense.prepaid': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command } = preparation;
      const { rows, ahead } = prepaidAccounts(preparation);
      // prepaidAccounts has already asked for the account by now and pointed to the page where it
      // is added.
      if (ahead.length === 0) return undefined;
      // What it is for is named before anybody asks for the account.
      const said = command.lines[0]?.account_name;
      // What was said may be the purpose, such as "rent", and not an account. It is searched for
      // only if an asset resembles it; otherwise it goes along as words, and a single prepaid
      // account is the default.
      const isCalled = said && findNamed(said, rows).likely.length > 0;
      const account = preparation.find({
        key: 'line:0',
        kind: 'Account',
        said: isCalled ? said : null,
        words: said,
        rows,
        usual: ahead.length === 1 ? ahead[0] : undefined,
      });
      const amount = preparation.amount(command.total);
      const source = findSource(preparation, 'payment', saidSource(command), wayOf(command));
      if (!account || !amount || !source) return undefined;
      // The expense accounts aren't touched: one asset grows by the amount and another shrinks by
      // it.
      return journalOf(preparation, [
        { account_id: account.id, debit: amount, credit: '0' },
        { account_id: source.id, debit: '0', credit: amount },
      ]);
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

const PREPAID = /prepa|advance|پیشگی/i;

/** Where money stands that was paid ahead: none of the accounts that the books keep by themselves. */
export function prepaidAccounts(preparation: Preparation) {
  const money = sourcesOf(preparation);
  // Cash, bank and the accounts of the system are taken out, because a prepaid expense there would
  // mix with balances kept for something else.
  const rows = accountsOf(preparation, 'Asset').filter(
    ({ id, secondary }) => !isPostedBySystem(secondary) && !money.some((one) => one.id === id),
  );
  // These are the accounts whose names speak of prepayment, and they supply the default. The wider
  // `rows` are returned as well, so another asset can still be chosen by name.
  const ahead = rows.filter(({ name }) => PREPAID.test(name));
  if (ahead.length === 0) {
    const { workflow } = preparation;
    preparation.workflow = { ...workflow, adapter: 'workflow', label: 'Chart of Accounts', route: '/accounts' };
    preparation.need('Add an account of the type Asset first, called "Prepaid expenses".');
  }
  return { rows, ahead };
}

/** Whether the books post to an account by themselves. */
export const isPostedBySystem = (code: unknown) => DEFAULT_CHART.some((one) => one.system && one.code === code);

/** The accounts on which customers and suppliers stand one by one. */
const CONTROLS: readonly string[] = [AccountCode.AccountsReceivable, AccountCode.AccountsPayable];

/** Leads to the form in which journal entries are written. */
export function byJournal(preparation: Preparation, lines: JournalDraft['lines']): Proposal {
  // The adapter and route are replaced by those of the journal form, while the other workflow
  // settings of the instruction stay as they were.
  const { adapter, route } = WORKFLOWS['journal.create'];
  preparation.workflow = { ...preparation.workflow, adapter, route };
  return journalOf(preparation, lines);
}

/**
 * The form and the request share one `terms` object, so what is shown and what is posted can't
 * differ.
 */
export function journalOf({ command, date }: Preparation, lines: JournalDraft['lines']): Proposal {
  const terms = { date, reference: command.reference, memo: command.memo, lines };
  return { draft: { ...terms, posting_endpoint: '/journal' }, posting: { path: '/journal', body: terms } };
}
