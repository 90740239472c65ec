import { checkManualAccounts } from '../../../packages/database/offline/journal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { day, id, optional, record, text, whole } from '../../http/read.ts';
import { needParty } from '../accounts/control-parties.ts';
import { accountByCode } from '../accounts/journal.ts';
import { confirmDate } from '../accounts/periods.ts';
import { findDocument, postJournal } from '../documents.ts';
import { rowImport } from './row-import.ts';

/** An entry of two lines. */
const entry = record({
  /** Made of what the row says, so that it is posted once however often its file comes. */
  id: optional(id),
  date: day,
  reference: optional(text(200)),
  narration: optional(text(2000)),
  debit_account: text(20, { min: 1 }),
  credit_account: text(20, { min: 1 }),
  amount_minor: whole({ min: 1 }),
});

export const importJournal = rowImport(entry, (call) => (row) => {
  const { id: entryId = uuidv7(), date, reference, narration: memo, amount_minor: amount } = row;
  if (findDocument(call, 'journal_entry', entryId)) return 'skipped';
  confirmDate(call, date);
  const lineOn = (code: string) => {
    const account = accountByCode(call, code.trim());
    needParty(call, account, undefined);
    return { account, memo };
  };
  const [debited, credited] = [lineOn(row.debit_account), lineOn(row.credit_account)];
  checkManualAccounts([debited.account, credited.account]);
  postJournal(call, {
    id: entryId,
    date,
    reference: reference?.trim() || undefined,
    memo,
    lines: [
      { ...debited, debit: amount },
      { ...credited, credit: amount },
    ],
  });
  recordChange(call, { entity: 'journal_entry', id: entryId, action: 'post' });
  return 'created';
});
