/*
 * Turns the statement a tab has reported into a CSV or Excel download. exportStatement finds the
 * tab's entry in FILES; CSV is left whole to the exporter named there, while Excel takes its rows,
 * sheet and file name from the entry. Both work on the Report that is passed in.
 */
import { browserPlatform } from '../../platform/browser-platform.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import {
  exportAuditLogsCSV,
  exportBalanceSheetCSV,
  exportGLCSV,
  exportPLCSV,
  exportTrialBalanceCSV,
} from '../../services/files/csv-exporter.ts';
import type { ExportRow } from '../../services/files/export-file.ts';
import {
  auditLogCsvRows,
  balanceSheetCsvRows,
  generalLedgerCsvRows,
  profitLossCsvRows,
  trialBalanceCsvRows,
} from '../../services/files/statement-rows.ts';
import { downloadXLSX } from '../../services/files/xlsx-writer.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import type { Report } from './statement-tab.ts';

/** A statement as a file: the same rows either way. */
interface StatementFile {
  readonly csv: (shown: Report) => Promise<boolean>;
  readonly rows: (shown: Report) => readonly ExportRow[];
  readonly name: string;
  readonly sheet: string;
}

const one = ({ data }: Report): Fields => fieldsOf(data);
/**
 * For the audit tab, whose data is a list; anything else counts as no rows.
 */
const many = ({ data }: Report): readonly Fields[] => (Array.isArray(data) ? data : []);

/**
 * The keys are the tab names that callers pass to exportStatement.
 */
const FILES: Readonly<Record<string, StatementFile>> = {
  tb: {
    csv: (shown) => exportTrialBalanceCSV(one(shown)),
    rows: (shown) => trialBalanceCsvRows(one(shown)),
    name: 'Trial_Balance',
    sheet: 'Trial Balance',
  },
  pl: {
    csv: (shown) => exportPLCSV(one(shown), shown.range),
    rows: (shown) => profitLossCsvRows(one(shown)),
    name: 'Profit_and_Loss',
    sheet: 'Profit and Loss',
  },
  bs: {
    csv: (shown) => exportBalanceSheetCSV(one(shown)),
    rows: (shown) => balanceSheetCsvRows(one(shown)),
    name: 'Balance_Sheet',
    sheet: 'Balance Sheet',
  },
  gl: {
    csv: (shown) => exportGLCSV(one(shown), shown.range),
    rows: (shown) => generalLedgerCsvRows(one(shown)),
    name: 'General_Ledger',
    sheet: 'General Ledger',
  },
  audit: {
    csv: (shown) => exportAuditLogsCSV(many(shown)),
    rows: (shown) => auditLogCsvRows(many(shown)),
    name: 'Financial_Audit_Trail',
    sheet: 'Audit Trail',
  },
};

export async function exportStatement(tab: string, as: 'csv' | 'xlsx', shown: Report): Promise<boolean> {
  const file = FILES[tab];
  // Stands before the choice of format, so an unknown tab fails for CSV as well.
  if (!file) throw new Error('This report has no Excel export.');
  if (as === 'csv') return file.csv(shown);
  const today = fiscalToday(browserPlatform().clock.now());
  // The audit trail is named by today. Others take their range, as in 'Profit_and_Loss_2024-03-01
  // to 2024-03-31'; without one the as_of day serves, and if that is empty too, the word Report.
  const scope = tab === 'audit' ? today : (shown.range ?? (one(shown).as_of || 'Report'));
  return downloadXLSX(`${file.name}_${scope}`, file.rows(shown), file.sheet);
}
