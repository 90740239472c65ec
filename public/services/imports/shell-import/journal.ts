/*
 * Turns each row of a journal list into one request with a debit account, a credit account and an
 * amount for the server to post. Reading checks a row and collects its terms with a blank id. Once
 * all rows are in, `match` fills in the ids, and only then does `toRequest` give a complete row.
 */
import { type ImportFile, type ImportGround, type ImportKind, readAmount, refuseCell, refuseRow } from './kind.ts';
import { countRepeats, stableId } from './stable-id.ts';

/** Each row is an entry of two lines. Rows of one reference aren't joined: a wrong guess would unbalance the books. */
export const journal: ImportKind = {
  file: 'journal-entries.csv',
  columns: ['date', 'reference', 'narration', 'debit_account', 'credit_account', 'amount'],
  examples: [
    ['2026-08-01', 'JV-001', 'Owner introduced capital', '1000', '3000', '500000'],
    ['2026-08-02', 'JV-002', 'Paid August rent', '6000', '1000', '45000'],
  ],
  path: '/import/journal',
  bodyKey: 'rows',
  dates: 'date',
  isNameless: true,
  isWhole: true,
  further: {
    title: 'Did these happen once more?',
    message:
      'These rows say the same as entries from a file that you imported before, so they were left out. Tick those that happened once more: they are added, too.',
    all: 'All of them',
  },
  open: journalFile,
};

function journalFile(ground: ImportGround): ImportFile {
  const entries: { id: string; place: number; terms: Readonly<Record<string, string | number>> }[] = [];
  /** By all that it says, the file is known when it comes again. */
  let file = '';

  return {
    read(row) {
      const { number } = row;
      const [debit, credit] = [row.figure('debit_account'), row.figure('credit_account')];
      if (!debit || !credit) refuseRow(['row {number}: debit_account and credit_account are required', { number }]);
      const problem = ['row {number} amount must be a positive valid amount', { number }] as const;
      const amount = readAmount(ground, row.figure('amount'), problem);
      // A blank amount is read as 0, so it is refused here together with negative ones.
      if (amount <= 0) refuseCell(problem, row.figure('amount'), 'amount');
      const terms = {
        date: readDay(ground, row.figure('date'), number),
        reference: row.cell('reference'),
        narration: row.cell('narration'),
        debit_account: debit,
        credit_account: credit,
        amount_minor: amount,
      };
      const entry = { id: '', place: 0, terms };
      entries.push(entry);
      // The id, place and file are looked up when this is called, not when the row is read: before
      // `match` they would go out as '', 0 and ''.
      return { needsServer: true, toRequest: () => ({ ...terms, id: entry.id, place: entry.place, file }) };
    },

    async match() {
      const repeats = countRepeats();
      file = await stableId(entries.map(({ terms }) => Object.values(terms)));
      await Promise.all(
        entries.map(async (entry) => {
          // The order of the keys in `terms` feeds the ids: reordering them, or adding one, would
          // give known entries new ids.
          const terms = [ground.business, 'journal', ...Object.values(entry.terms)];
          // This runs before the first await of each callback, so places are counted in the order
          // of the rows.
          entry.place = repeats(...terms);
          entry.id = await stableId(...terms, entry.place);
        }),
      );
      // No record gets another name; null would mean that the person doesn't go on.
      return [];
    },
  };
}

/** The day in a cell; a blank cell stays blank. */
export function readDay({ days }: Pick<ImportGround, 'days'>, text: string, number: number): string {
  if (!text) return '';
  // `refuseRow` throws, so an unreadable day never comes back as a value.
  return days.read(text) ?? refuseRow(['row {number}: {text} is not a date such as 2026-08-01', { number, text }]);
}
