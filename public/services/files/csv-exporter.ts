/*
 * Turns financial statements and audit logs into CSV files for the person. Each export builds its
 * rows and a file name, and downloadCSV makes the text and hands it over. The promise gives false
 * when the person cancels or saving fails, but an empty list of rows throws at once, before there
 * is a promise.
 */
import { browserPlatform } from '../../platform/browser-platform.ts';
import { BYTE_ORDER_MARK, toCSV } from '../../shared/csv-cell.ts';
import type { Fields } from '../answers/answer-reading.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { type ExportRow, handOverExport } from './export-file.ts';
import {
  auditLogCsvRows,
  balanceSheetCsvRows,
  generalLedgerCsvRows,
  profitLossCsvRows,
  trialBalanceCsvRows,
} from './statement-rows.ts';

/** Rows under the names of the first one's cells, as a file for the person. */
export function downloadCSV(filename: string, rows: readonly ExportRow[]): Promise<boolean> {
  const [first] = rows;
  if (!first) throw new Error('No data to export');
  const header = Object.keys(first);
  // Cells are picked by heading, so a later row may hold its names in another order; a name that
  // the first row lacks is left out.
  const cells = rows.map((row) => header.map((name) => row[name]));
  // An ending already there goes first: "Ledger.CSV" becomes "Ledger.csv", not "Ledger.CSV.csv".
  const name = `${filename.replace(/\.csv$/i, '')}.csv`;
  // The mark in front tells spreadsheets that the text is UTF-8.
  return handOverExport(BYTE_ORDER_MARK + toCSV(header, cells), 'text/csv;charset=utf-8', name);
}

// A statement that can't be exported exactly fails before any file is written.

export const exportTrialBalanceCSV = (statement: Fields, day?: string) =>
  downloadCSV(
    named('Trial_Balance', day || statement.as_of),
    trialBalanceCsvRows({ ...statement, as_of: statement.as_of || day }),
  );

export const exportPLCSV = (statement: Fields, range?: string) =>
  downloadCSV(named('Profit_and_Loss', range), profitLossCsvRows(statement));

export const exportGLCSV = (statement: Fields, range?: string) =>
  downloadCSV(named('General_Ledger', range), generalLedgerCsvRows(statement));

export const exportBalanceSheetCSV = (statement: Fields) =>
  downloadCSV(named('Balance_Sheet', statement.as_of), balanceSheetCsvRows(statement));

export const exportAuditLogsCSV = (logs: readonly Fields[] | null | undefined, { clock } = browserPlatform()) =>
  downloadCSV(named('Financial_Audit_Trail', fiscalToday(clock.now())), auditLogCsvRows(logs));

/**
 * Without a scope, "General_Ledger" becomes "General_Ledger_Report".
 */
const named = (report: string, scope: unknown) => `${report}_${scope || 'Report'}`;
