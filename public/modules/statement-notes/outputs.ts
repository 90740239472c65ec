/*
 * Takes two things out of the business: the statements on paper with their notes, and the journal
 * lines of a period as a file. Both are handed to issueDocument in three steps: authorize asks for
 * permission, prepare reads and checks, and issue prints or writes what prepare gave. The caller
 * gets back something to show, either the notes that were printed or a phrase about the export.
 */
import type { Page } from '../../components/page.ts';
import type { Phrase } from '../../core/phrases.ts';
import { isList, refuse } from '../../services/answers/answer-reading.ts';
import { downloadCSV } from '../../services/files/csv-exporter.ts';
import {
  type JournalFormat,
  journalExportCsvRows,
  journalExportFileNameFor,
  journalExportXeroRows,
} from '../../services/files/journal-export.ts';
import { downloadXLSX } from '../../services/files/xlsx-writer.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { issueDocument } from '../../services/papers/issue-document.ts';
import { preparePrintArea, printArea } from '../../services/papers/print-area.ts';
import { reviewedDocumentIdentity } from '../../services/papers/reviewed-letterhead.ts';
import { buildStatementDocument } from '../../services/papers/statement-document.ts';
import type { StatementsPackage } from '../../services/papers/statement-package.ts';
import { authorizeReportAction, type DocumentAction } from '../../services/report-document-access.ts';
import { validators } from '../../services/response-validators.ts';
import { type Checklist, readChecklist } from './checklist.ts';

/** Who may take the statements out of the business may take their notes and the journal behind them. */
const mayTake = (page: Page, actions: readonly DocumentAction[]) =>
  authorizeReportAction(['/reports/financial-statements'], actions, { isCurrent: page.active });

/** Prints the statements of a period with their notes, both read now: they must be of one state of the books. Gives the notes. */
export function printStatements(page: Page, query: string): Promise<Checklist> {
  return issueDocument({
    as: 'print',
    authorize: (actions) => mayTake(page, actions),
    async prepare() {
      // The three are asked for at the same time, and if one fails there is no paper at all.
      const [statements, notes, { identity }] = await Promise.all([
        page.get(`/reports/financial-statements?${query}`),
        page.get(`/reports/statement-notes?${query}`).then(readChecklist),
        reviewedDocumentIdentity({ isCurrent: page.active, getSettings: () => page.get('/settings') }),
      ]);
      // The statements have no reader of their own here, unlike the notes, so these fields are
      // required by name before the document is built.
      const fields = ['current', 'review_digest', 'currency', 'minor_exponent'];
      const checked = validators.requiredObject(statements, 'GET /reports/financial-statements', fields);
      const paper = buildStatementDocument(document, {
        statements: checked as unknown as StatementsPackage,
        notes,
        identity,
      });
      paper.classList.add('printed-statement');
      return { paper, notes };
    },
    issue({ paper, notes }) {
      // Replaces whatever stood in the print area, so an earlier document isn't printed along with
      // this one.
      preparePrintArea().replaceChildren(paper);
      // Both elements must carry the mark before printArea is called, so that styles depending on
      // it are in force on the printed page.
      for (const marked of [document.body, document.documentElement]) marked.setAttribute('data-print-statement', '');
      printArea();
      return notes;
    },
  });
}

/** Writes every journal line of a period to a file for the accountant's own program. Gives what to say of it. */
export function exportJournals(
  page: Page,
  { from, to }: { readonly from: string; readonly to: string },
  format: JournalFormat,
): Promise<Phrase> {
  return issueDocument({
    as: 'file',
    authorize: (actions) => mayTake(page, actions),
    async prepare() {
      // Only a name for the validator to use; the request itself carries the period as well.
      const path = 'GET /reports/journal-lines';
      const answer = await page.get(`/reports/journal-lines?${new URLSearchParams({ from, to })}`);
      const journal = validators.requiredObject(answer, path, ['total_debit', 'total_credit', 'currency', 'lines']);
      // Compared as amounts in the journal's currency and not as they are written: as text, 100.5
      // and 100.50 would differ.
      const [debits, credits] = [journal.total_debit, journal.total_credit].map((total) =>
        amountMinor(total, journal.currency, to),
      );
      // Comes before the rows are made, so an unbalanced period never reaches a file. A period
      // without entries has equal totals and goes on to issue, which has a sentence for it.
      if (debits !== credits) refuse('The journals in this period do not balance; nothing was exported.');
      // QuickBooks and Excel share the same rows and part ways only when the file is written.
      const rows = format === 'xero' ? journalExportXeroRows(journal) : journalExportCsvRows(journal);
      return { journal, rows };
    },
    async issue({ journal, rows }) {
      // An empty period is an ordinary outcome and not an error, so it is told in a sentence and
      // no file is offered.
      if (!isList(rows) || rows.length === 0) return 'There are no journal lines in this period.';
      const name = journalExportFileNameFor(journal, format);
      const isTaken = await (format === 'excel' ? downloadXLSX(name, rows, 'Journal lines') : downloadCSV(name, rows));
      if (!isTaken) return 'Nothing was exported.';
      // The only outcome given as a sentence with values. The page relies on that: it marks this
      // one as a success and leaves the plain strings above without a tone.
      return [
        '{journals} journals, {lines} lines exported (debits {debits} = credits {credits} {currency}).',
        {
          journals: String(journal.journals),
          lines: rows.length,
          debits: String(journal.total_debit),
          credits: String(journal.total_credit),
          currency: String(journal.currency),
        },
      ];
    },
  });
}
