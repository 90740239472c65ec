import { checkManualAccounts } from '../../../packages/database/posting/journal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { day, flag, id, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { bodyDigest } from '../../http/submissions.ts';
import type { Migration } from '../../store/migrations.ts';
import { isOnControl, needParty } from '../accounts/control-parties.ts';
import { accountByCode, isStanding } from '../accounts/journal.ts';
import { confirmDate } from '../accounts/periods.ts';
import { findDocument, postJournal } from '../documents.ts';
import { rowImport, type Taken } from './row-import.ts';

/** Which file has brought an entry, by what its row says. `place` counts the rows of a file that say the same. */
export const importedEntriesMigration: Migration = {
  id: '2026-12-31 imported entries',
  sql: `
    CREATE TABLE server_imported_entries (
      content TEXT NOT NULL,
      file TEXT NOT NULL,
      place INTEGER NOT NULL,
      entry_id TEXT NOT NULL,
      PRIMARY KEY (content, file, place)
    ) WITHOUT ROWID;`,
};

/** An entry of two lines. */
const entry = record({
  /** Made of what the row says. */
  id: optional(id),
  /** Made of all that the file says. */
  file: optional(id),
  place: optional(whole()),
  /** The person said that it happened once more, though another file has brought an entry that says the same. */
  is_further: optional(flag),
  date: day,
  reference: optional(text(200)),
  narration: optional(text(2000)),
  debit_account: text(20, { min: 1 }),
  credit_account: text(20, { min: 1 }),
  amount_minor: whole({ min: 1 }),
});

type EntryRow = ReturnType<typeof entry>;

export const importJournal = rowImport(entry, (call) => {
  const broughtBefore = entriesBefore(call);
  return (row) => importEntry(call, row, broughtBefore(row));
});

function importEntry(call: Call, row: EntryRow, known: Taken | undefined): Taken {
  const { date, reference, narration: memo, amount_minor: amount } = row;
  if (known) return known;
  confirmDate(call, date);
  const lineOn = (code: string) => {
    const account = accountByCode(call, code.trim());
    if (isOnControl(call, account)) refuse(422, 'PARTY_REQUIRED', [NO_PARTIES, { code: code.trim() }]);
    needParty(call, account, undefined);
    return { account, memo };
  };
  const [debited, credited] = [lineOn(row.debit_account), lineOn(row.credit_account)];
  checkManualAccounts([debited.account, credited.account]);
  const entryId = row.id && !findDocument(call, 'journal_entry', row.id) ? row.id : uuidv7();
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
  const { content, file, place } = originOf(row);
  if (file) {
    call.book.run('INSERT OR REPLACE INTO server_imported_entries VALUES (?, ?, ?, ?)', [
      ...[content, file, place, entryId],
    ]);
  }
  recordChange(call, { entity: 'journal_entry', id: entryId, action: 'post' });
  return 'created';
}

const NO_PARTIES =
  'This list can’t say which customer or supplier an amount on {code} concerns. Write that entry by hand in the journal; what was owed at the start comes with the list of customers or suppliers.';

/** Requests that name no file know an entry by the id of its row alone. */
const originOf = ({ id, file = id, place = 0, ...row }: EntryRow) => ({
  content: bodyDigest([
    row.date,
    row.reference?.trim() ?? '',
    row.narration?.trim() ?? '',
    row.debit_account.trim(),
    row.credit_account.trim(),
    row.amount_minor,
  ]),
  file,
  place,
});

/**
 * Tells `skipped` where this very row has brought its entry before, `alike` where another file has brought one that says the same:
 * part of a list that was split, or of one that was mended? Only the person knows. What was taken back isn't there.
 */
function entriesBefore(call: Call): (row: EntryRow) => 'skipped' | 'alike' | undefined {
  const { book } = call;
  /** How many entries of other files say the same. */
  const others = new Map<string, number>();
  const countOthers = (content: string, file: string) =>
    book
      .all('SELECT entry_id FROM server_imported_entries WHERE content = ? AND file <> ?', [content, file])
      .filter(({ entry_id }) => isStanding(call, String(entry_id))).length;

  return (row) => {
    const { content, file = '', place } = originOf(row);
    const own = book.get('SELECT entry_id FROM server_imported_entries WHERE content = ? AND file = ? AND place = ?', [
      ...[content, file, place],
    ]);
    if (own) return isStanding(call, String(own.entry_id)) ? 'skipped' : undefined;
    const isOld = row.id !== undefined && isFromOldRelease(call, content, row.id);
    if (!row.file) return isOld ? 'skipped' : undefined;
    if (row.is_further) return undefined;
    if (isOld) return 'alike';
    const count = others.get(content) ?? countOthers(content, file);
    others.set(content, count);
    if (count === 0) return undefined;
    const before = book.get(
      'SELECT COUNT(*) AS count FROM server_imported_entries WHERE content = ? AND file = ? AND place < ?',
      [content, file, place],
    );
    return place - Number(before?.count) < count ? 'alike' : undefined;
  };
}

/** Earlier releases kept no more of a row than its entry. */
const isFromOldRelease = (call: Call, content: string, id: string): boolean =>
  findDocument(call, 'journal_entry', id) !== undefined &&
  !call.book.get('SELECT 1 FROM server_imported_entries WHERE content = ? AND entry_id = ?', [content, id]) &&
  isStanding(call, id);
