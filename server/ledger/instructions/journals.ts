import type { JournalDraft } from '../../../public/shared/instructions/drafts.ts';
import { type Operation, WORKFLOWS } from '../../../public/shared/instructions/workflows.ts';
import { minorOf } from '../amounts.ts';
import type { Preparation, Preparer, Proposal } from './preparation.ts';
import { accountsOf, partiesOf } from './records.ts';

/** Entries that somebody dictates side by side. */
export const JOURNALS = {
  'journal.create': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command, call } = preparation;
      const rows = accountsOf(preparation);
      const accounts = command.lines.map(({ account_name: said }, at) =>
        preparation.find({ key: `line:${at}`, kind: 'Account', said, rows }),
      );
      const party = command.party_name
        ? preparation.find({
            ...{ key: 'entity', kind: 'Party', said: command.party_name },
            rows: [...partiesOf(preparation, 'customer'), ...partiesOf(preparation, 'supplier')],
          })
        : undefined;
      const lines = command.lines.flatMap(({ debit, credit }, at) => {
        const amount = preparation.amount(debit ?? credit ?? command.total);
        const account = accounts[at];
        if (!amount || !account) return [];
        const isOwed = CONTROLS.includes(account.secondary ?? '');
        const sides = debit ? { debit: amount, credit: '0' } : { debit: '0', credit: amount };
        return [{ account_id: account.id, ...sides, ...(party && isOwed && { party_id: party.id }) }];
      });
      if (command.lines.length < 2) return preparation.need('Name the account to debit and the account to credit.');
      if (lines.length < command.lines.length) return undefined;
      const sum = (side: 'debit' | 'credit') => lines.reduce((total, line) => total + minorOf(call, line[side]), 0);
      if (sum('debit') !== sum('credit')) return preparation.need('Debits and credits must come to the same amount.');
      return byJournal(preparation, lines);
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** The accounts on which customers and suppliers stand one by one. */
const CONTROLS: readonly string[] = ['1100', '2000'];

/** Leads to the form in which journal entries are written. */
export function byJournal(preparation: Preparation, lines: JournalDraft['lines']): Proposal {
  const { command, date, workflow } = preparation;
  const { adapter, route } = WORKFLOWS['journal.create'];
  preparation.workflow = { ...workflow, adapter, route };
  const terms = { date, reference: command.reference, memo: command.memo, lines };
  return { draft: { ...terms, posting_endpoint: '/journal' }, posting: { path: '/journal', body: terms } };
}
