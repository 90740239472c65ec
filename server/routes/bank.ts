/*
 * Takes in bank statements, matches their lines with journal entries and reports how an account
 * reconciles. Most handlers pass checked fields straight to the banking modules of the ledger. The
 * import does more itself: it makes bytes of what was sent, has textOf decode them, and gives the
 * same set of values either to the preview or to the real import.
 */
import { DATE_FORMATS } from '../../public/shared/statement-dates.ts';
import { SHORTEST_EXPLANATION } from '../../public/shared/written-reasons.ts';
import { day, digits, flag, id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, del, get, LISTS, post, type Reader } from '../http/route.ts';
import { bankingMigration } from '../ledger/banking/banking-migration.ts';
import { allocate, listStatements, statementLines, suggestMatches, unmatch } from '../ledger/banking/matches.ts';
import { listOnTheirWay, onTheirWay, sayOnTheirWay } from '../ledger/banking/on-their-way.ts';
import { reconciliationSummary } from '../ledger/banking/reconciliations.ts';
import { COLUMNS } from '../ledger/banking/statement-file.ts';
import { importStatement, previewStatement, removeStatement } from '../ledger/banking/statements.ts';
import { minor } from '../ledger/read-amounts.ts';

/** The statements of banks, and which postings their lines stand for. Nothing here posts to the books. */

export const migrations = [bankingMigration, onTheirWay];

const heading = optional(text(500));
/**
 * Both content fields are optional here, and the import handler chooses between them. The mapping
 * has one optional heading for each of COLUMNS, so a column added there is accepted here without a
 * change.
 */
const statement = record({
  bank_account_id: id,
  date_format: oneOf(...DATE_FORMATS),
  decimal_separator: oneOf('.', ','),
  dry_run: flag,
  content: optional(text(LISTS)),
  content_base64: optional(text(LISTS)),
  encoding: optional(oneOf('utf-8', 'windows-1252')),
  mapping: optional(record(Object.fromEntries(COLUMNS.map((column) => [column, heading])))),
  opening_balance_minor: minor,
  closing_balance_minor: minor,
  preview_token: optional(text(100)),
  expected_row_count: optional(whole()),
  expected_net_minor: optional(minor),
});

/**
 * Matching and unmatching share this reader, so both ask for an explanation of the same length.
 * The minimum comes from a module that lies with the browser's code.
 */
const reason: Reader<string> = (value) => text(500, { min: SHORTEST_EXPLANATION })(value).trim();

/**
 * The sender chooses the id of each allocation. One request carries from 1 to 20 of them under a
 * single reason.
 */
const matches = record({
  reason,
  allocations: list(
    record({ id, bank_account_id: id, statement_line_id: id, journal_entry_id: id, amount_minor: minor }),
    { min: 1, max: 20 },
  ),
});

/**
 * Suggestions use a window of 5 days when none is asked for, and 366 is the most that can be
 * asked.
 */
export default defineRoutes(
  get('/bank/on-their-way', { query: record({ bank_account_id: id }) }, (call) =>
    listOnTheirWay(call, call.query.bank_account_id),
  ),
  post('/bank/on-their-way', { body: record({ bank_account_id: id, entry_ids: list(id, { max: 500 }) }) }, (call) =>
    sayOnTheirWay(call, call.body.bank_account_id, call.body.entry_ids),
  ),

  get('/bank/statements', { query: record({ bank_account_id: id }) }, (call) =>
    listStatements(call, call.query.bank_account_id),
  ),
  get('/bank/statements/:id/lines', (call) => statementLines(call, call.params.id)),
  get(
    '/bank/statements/:id/suggestions',
    { query: record({ date_window_days: optional(digits({ max: 366 })) }) },
    (call) => suggestMatches(call, call.params.id, call.query.date_window_days ?? 5),
  ),

  post('/bank/statements/import', { body: statement, bodyLimit: LISTS }, (call) => {
    const { body } = call;
    // Base64 keeps the file's own bytes, so its encoding is still open. Plain content is text
    // already and becomes valid UTF-8 here, which means that the chosen encoding matters for
    // base64 alone. If both are sent, base64 wins.
    const bytes = Buffer.from(body.content_base64 ?? body.content ?? '', body.content_base64 ? 'base64' : 'utf8');
    const asked = {
      accountId: body.bank_account_id,
      bytes,
      text: textOf(bytes, body.encoding),
      dateFormat: body.date_format,
      decimalSeparator: body.decimal_separator,
      mapping: body.mapping,
      opening: body.opening_balance_minor,
      closing: body.closing_balance_minor,
    };
    // A dry run ends here, so the token and the expected figures are passed on only for a real
    // import.
    if (body.dry_run) return previewStatement(call, asked);
    const { preview_token: token, expected_row_count: rows, expected_net_minor: net } = body;
    return importStatement(call, asked, { token, rows, net });
  }),

  del('/bank/statements/:id', (call) => removeStatement(call, call.params.id)),

  post('/bank/match-allocations', { body: matches }, (call) => {
    const { reason, allocations } = call.body;
    allocate(call, reason, allocations);
    return { allocations: allocations.map(({ id }) => ({ id })) };
  }),
  post('/bank/statement-lines/:id/unmatch', { body: record({ reason }) }, (call) =>
    unmatch(call, call.params.id, call.body.reason),
  ),

  get('/bank/reconciliation-summary', { query: record({ bank_account_id: id, as_of: day }) }, (call) =>
    reconciliationSummary(call, call.query.bank_account_id, call.query.as_of),
  ),
);

/** Tries UTF-8 even if another encoding was chosen: older exports are hardly ever valid UTF-8, newer ones often taken for old. */
function textOf(bytes: Uint8Array, encoding = 'utf-8'): string {
  // Spreadsheets save Urdu as "Unicode text", which begins with this mark.
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  // With fatal set, invalid bytes throw instead of turning into replacement marks, and that is
  // what leads to the other encoding. An "é" saved as windows-1252 is the byte 0xE9; with a comma
  // after it, this isn't UTF-8, so the catch decodes the whole file again. Plain ASCII reads the
  // same either way.
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // Falls back only to an encoding that somebody chose. With UTF-8 chosen, or nothing, the file
    // is refused rather than guessed at, since wrong letters would end up in the descriptions.
    if (encoding !== 'utf-8') return new TextDecoder(encoding).decode(bytes);
    return refuse(
      422,
      'STATEMENT_ENCODING',
      'The letters of this file are not UTF-8. Choose the other file encoding and preview again.',
    );
  }
}
