import type { JournalToPost } from './journal.ts';
import { provisionalNo } from './posting.ts';
import { readPayload } from './read-payload.ts';

/** The terms of a journal that a device pushed. The device's provisional number isn't taken as the reference. */
export function journalFromPayload(payload: unknown): JournalToPost {
  const journal = readPayload(payload);
  const id = journal.text('id');
  const reference = journal.text('reference');
  return {
    id,
    entryDate: journal.day('entry_date'),
    reference: id && reference === provisionalNo('JV', id) ? undefined : reference,
    memo: journal.text('memo'),
    currency: journal.text('currency'),
    lines: journal.list('lines').map((line) => ({
      accountCode: line.text('account_code') ?? '',
      accountId: line.text('account_id'),
      debitMinor: line.whole('debit_minor'),
      creditMinor: line.whole('credit_minor'),
      partyId: line.text('party_id'),
      memo: line.text('memo'),
    })),
  };
}
