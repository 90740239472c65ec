/*
 * Posts deposits, withdrawals, bank charges, interest and transfers as journal entries, lists them
 * and takes them back. The two posting routes work out which account is debited and which
 * credited, then leave the rest to postOnce, which deals with repeats, checks the amount and date,
 * and writes the entries. The source type "cashbook" that it sets is what the list filters by and
 * what a reversal insists on.
 */
import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { type EntryNote, entryNote } from '../../public/shared/entry-notes.ts';
import { recordChange } from '../business/audit.ts';
import { needPermission } from '../business/roles.ts';
import { day, id, oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { type NewLine, postJournalEntry, reverseJournalEntry } from '../ledger/accounts/journal.ts';
import { JOURNAL } from '../ledger/accounts/journal-list.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDayOf } from '../ledger/accounts/reversal-day.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { findDocument } from '../ledger/documents.ts';
import { MOVEMENTS } from '../ledger/money/bank-accounts.ts';
import { moneySource } from '../ledger/money/money-source.ts';
import { reverseFees } from '../ledger/reversals.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Money between the business's own accounts, and what banks charge and pay. */

const common = { id: optional(id), amount, date: optional(day), memo: optional(text(2000)) };

const transaction = record({
  ...common,
  type: oneOf('deposit', 'withdrawal', 'charge', 'interest'),
  bank_account_id: id,
});

const transfer = record({ ...common, from: id, to: id, transfer_fee: optional(amount) });

const reversal = record({ id: optional(id), reason: optional(text(1000)), expected_reversal_date: optional(day) });

export default defineRoutes(
  get('/cashbook', { query: JOURNAL.query }, (call) => {
    needPermission(call.role, 'report.view');
    return JOURNAL.list(call, { ...call.query, source_type: 'cashbook' });
  }),

  post('/cashbook/transaction', { body: transaction }, (call) => {
    const { type, bank_account_id, amount: sent } = call.body;
    const { id: account, code } = moneySource(call, { bank_account_id });
    const [other, gains] = MOVEMENTS[type];
    // Otherwise one account would be debited and credited with the same sum, and the entry would
    // move nothing.
    if (code === other) refuse(422, 'SAME_ACCOUNT', 'Cash is deposited into a bank account, or withdrawn from one.');
    // When gains is true, the money account is debited and the other credited; when it is false,
    // the sides change places.
    const [debit, credit] = gains ? [account, other] : [other, account];
    const size = minorOf(call, sent);
    const entry = postOnce(call, NOTES[type], [
      { account: debit, debit: size },
      { account: credit, credit: size },
    ]);
    return { ...entry, type, amount: sent };
  }),

  post('/cashbook/move', { body: transfer }, (call) => {
    const { from, to, amount: moved, transfer_fee: fee = '0' } = call.body;
    // The comparison is between accounts of the chart, not the ids that were sent, so two ids that
    // lead to the same account are refused as well.
    const [source, target] = [from, to].map((bank_account_id) => moneySource(call, { bank_account_id }).id);
    if (!source || !target || source === target) refuse(422, 'SAME_ACCOUNT', 'Choose two different accounts.');
    const [size, charge] = [minorOf(call, moved), minorOf(call, fee)];
    // A fee of 0 is fine and leads to no entry. The amount itself is checked in postOnce.
    if (charge < 0) refuse(422, 'INVALID_AMOUNT', 'A fee is zero or more.');
    // Moving 1000 with a fee of 25 debits the target with 1000 and takes 1025 from the source, in
    // two entries: 1000 for the transfer and 25 against bank charges.
    const entry = postOnce(
      call,
      'Transfer between accounts',
      [
        { account: target, debit: size },
        { account: source, credit: size },
      ],
      [
        { account: AccountCode.BankCharges, debit: charge },
        { account: source, credit: charge },
      ],
    );
    return { ...entry, moved, fee };
  }),

  post('/cashbook/:id/reverse', { body: reversal }, (call) => {
    const { id: entryId } = call.params;
    const movement = findDocument(call, 'journal_entry', entryId);
    // An unknown id and an entry from elsewhere in the books get the same answer, so this route
    // reverses nothing but cash book entries.
    if (movement?.source_type !== 'cashbook') {
      refuse(404, 'ENTRY_NOT_FOUND', 'There is no such movement in the cash book.');
    }
    const { id: askedId, reason: memo, expected_reversal_date: expected } = call.body;
    // Comes before the reversal, so a page that expects another day can be stopped while nothing
    // is posted yet.
    needReversalDay(reversalDayOf(call, entryId, String(movement.entry_date)), expected);
    const reversal = reverseJournalEntry(call, entryId, { id: askedId, memo });
    // The page asked for a reversal with its own id, and has to know that none was posted.
    if (askedId && reversal.id !== askedId) {
      refuse(409, 'ALREADY_REVERSED', 'This movement was taken back before. Nothing was posted again.');
    }
    // The fee is a separate entry and has to be reversed separately. A replayed reversal skips
    // this, and so neither asks for the fee's reversal again nor records the change twice.
    if (!reversal.replayed) {
      reverseFees(call, entryId, { memo });
      recordChange(call, { entity: 'journal_entry', id: entryId, action: 'reverse' });
    }
    return {
      id: reversal.id,
      original_id: entryId,
      replayed: reversal.replayed,
    };
  }),
);

/** The memo of a movement for which nobody wrote one. */
const NOTES = {
  deposit: 'Cash deposited to bank',
  withdrawal: 'Cash withdrawn from bank',
  charge: 'Bank charge',
  interest: 'Interest received',
} as const;

/**
 * A movement is its journal entry, under the id that the form gave it. Its fee is an entry of its own: money that only
 * changes its place and money that is spent are told apart in reports.
 */
function postOnce(
  call: Call & {
    readonly body: { id?: string | undefined; date?: string | undefined; memo?: string | undefined; amount: string };
  },
  note: EntryNote,
  lines: NewLine[],
  fee: NewLine[] = [],
) {
  const { id: entryId = uuidv7(), date = call.today, memo } = call.body;
  // Repeats are answered before the checks below, so a retry still succeeds if its date could no
  // longer be confirmed. The lines and fee are part of what is compared, not just the id.
  if (askedBefore(call, entryId, { date, memo, lines, fee })) return { id: entryId, entry_id: entryId, replayed: true };
  if (minorOf(call, call.body.amount) <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
  confirmDate(call, date);
  // Both entries carry the movement's id as their source, which ties the fee to its transfer.
  const movement = { date, source: { type: 'cashbook', id: entryId } };
  // A memo of blanks becomes empty here, and the || below then puts the standard note in its
  // place; with ?? it would stay empty.
  const written = memo?.trim();
  postJournalEntry(call, { ...movement, id: entryId, memo: written || entryNote(note), lines });
  // Skips the fee entry when the charge is 0, and for transactions, which pass no fee lines at
  // all.
  if (fee.some(({ debit }) => debit)) {
    postJournalEntry(call, { ...movement, memo: written || entryNote('Transfer fee'), lines: fee });
  }
  // One record covers the movement together with its fee.
  recordChange(call, { entity: 'journal_entry', id: entryId, action: 'post' });
  return { id: entryId, entry_id: entryId, replayed: false };
}
