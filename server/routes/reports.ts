/*
 * Answers the reports on trade, statements, journal lines and what customers and suppliers owe or
 * are owed, and takes the two things written for them: notes and designations. A query is read as
 * a range of days, an optional closing day or the key of a note, then handed to a reader of the
 * ledger. Nothing is calculated here, so a wrong figure is to be looked for in those readers.
 */
import { day, flag, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { DESIGNATION_ROLES, designate, tellDesignations } from '../ledger/statements/designations.ts';
import { readFinancialStatements } from '../ledger/statements/financial-statements.ts';
import { readJournalLines } from '../ledger/statements/journal-lines.ts';
import { noteHistory, notesMigration, writeNote } from '../ledger/statements/note-entries.ts';
import { readPartyAgeing, settledBefore } from '../ledger/statements/party-ageing.ts';
import { readChecklist } from '../ledger/statements/statement-notes.ts';
import {
  readCustomerSales,
  readExpenseTotals,
  readProductSales,
  readTradingSummary,
  readTrend,
} from '../ledger/statements/trading-reports.ts';

/** How the business went, and what accountants take with them: whole sets of statements with their notes, and the journal itself. */

const period = { from: day, to: day };
/**
 * The range itself is required and the one to compare with is optional. Its two days are read
 * independently of each other.
 */
const periods = record({ ...period, compare_from: optional(day), compare_to: optional(day) });
/**
 * Without a date the ageing reader gets undefined, and no day is filled in here.
 */
const closing = record({ as_of_date: optional(day) });
/**
 * A note is addressed by its period and its key together. The history query and the body of a new
 * wording share these fields, so that both mean the same note.
 */
const note = { ...period, note_key: text(60, { min: 1 }) };

/**
 * body and reason may be missing in either state, because this reader doesn't tie them to it.
 */
const wording = record({
  ...note,
  expected_revision: whole(),
  state: oneOf('entered', 'not_applicable'),
  body: optional(text(20_000)),
  reason: optional(text(1000)),
});

/**
 * The roles come from the ledger's own list, so one added there is accepted here without a change.
 * Account and party are both optional to this reader.
 */
const designation = record({
  role: oneOf(...DESIGNATION_ROLES),
  account_id: optional(id),
  party_id: optional(id),
  designated: flag,
  expected_revision: whole(),
  relationship: optional(text(500)),
});

export const migrations = [notesMigration, settledBefore];

export default defineRoutes(
  get('/reports/summary', { query: record(period) }, (call) => readTradingSummary(call, call.query)),
  get('/reports/trend', { query: record({ ...period, g: oneOf('day', 'month') }) }, (call) =>
    readTrend(call, call.query),
  ),
  get('/reports/products', { query: record(period) }, (call) => readProductSales(call, call.query)),
  get('/reports/customers', { query: record(period) }, (call) => readCustomerSales(call, call.query)),
  get('/reports/expenses', { query: record(period) }, (call) => readExpenseTotals(call, call.query)),

  get('/reports/financial-statements', { query: periods }, (call) => readFinancialStatements(call, call.query)),
  get('/reports/journal-lines', { query: record(period) }, (call) => readJournalLines(call, call.query)),

  get('/reports/customer-aging', { query: closing }, (call) =>
    readPartyAgeing(call, 'customer', call.query.as_of_date),
  ),
  get('/reports/supplier-aging', { query: closing }, (call) =>
    readPartyAgeing(call, 'supplier', call.query.as_of_date),
  ),

  get('/reports/statement-notes', { query: periods }, (call) => readChecklist(call, call.query)),
  get('/reports/statement-notes/history', { query: record(note) }, (call) => noteHistory(call, call.query)),
  post('/reports/statement-notes', { body: wording }, (call) => writeNote(call, call.body)),
  get('/reports/statement-designations', tellDesignations),
  post('/reports/statement-designations', { body: designation }, (call) => designate(call, call.body)),
);
