/*
 * Checks how a bank statement is previewed and then imported: what request goes out, which answers
 * count as a preview, and which answer proves that the lines are stored. The fixtures build on one
 * another: importBody makes the body, which joins the token and the totals in the kept preview
 * that commitBody and importSucceeded take. The lists of wrong answers spoil a sound one in a
 * single field at a time, so that nothing else can cause the refusal.
 */
import { expect, test } from 'vitest';
import {
  commitBody,
  exactMinorText,
  importBody,
  importSucceeded,
  type KeptPreview,
  validateBankPreview,
} from '../../../public/services/imports/bank-import-contract.ts';

/**
 * The figures agree with one another: 2 new lines and 1 repeat make 3 valid rows, and 0 in less
 * 500 out is -500. One count is text, and the preview must pass with it.
 */
const totals = {
  source_row_count: 3,
  valid_row_count: 3,
  new_line_count: '2',
  provider_repeat_count: 1,
  source_net_minor: '-500',
  inflow_minor: '0',
  outflow_minor: '500',
  new_net_minor: '-500',
};
const token = 'a1'.repeat(32);
const lists = { headers: ['Date'], errors: [], possible_duplicates: [], preview: [] };
const answer = { dry_run: true, preview_token: token, currency: 'PKR', error_count: 0, ...totals, ...lists };

const dryRun = { bankAccountId: 'b1', dryRun: true, openingMinor: '0', closingMinor: '-500' };
const { dry_run: _, ...body } = importBody({ ...dryRun, text: 'Date,Amount' });
const kept: KeptPreview = { body, token, totals };

test('a file goes before pasted text, and only columns that the person named are sent', () => {
  const settings = { bank_account_id: 'b1', date_format: 'YYYY-MM-DD', decimal_separator: '.', dry_run: true };
  const balances = { opening_balance_minor: '0', closing_balance_minor: '-500' };
  // The expected row count 'x' is no number, yet a dry run neither refuses it nor sends it.
  expect(
    importBody({ ...dryRun, file: 'QQ==', text: 'x', mapping: { date: 'Day', amount: '' }, expectedRows: 'x' }),
  ).toEqual({
    ...settings,
    ...balances,
    content_base64: 'QQ==',
    encoding: 'utf-8',
    mapping: { date: 'Day' },
  });
  // A mapping that names no column is dropped whole, and without a file or text the content goes
  // out empty.
  expect(importBody({ ...dryRun, mapping: { date: '' } })).toEqual({ ...settings, ...balances, content: '' });
  expect(() => importBody({ ...dryRun, closingMinor: '' })).toThrow('Write both balances');
});

test('what is stored is the very request that the person saw, with the figures of the paper statement', () => {
  expect(commitBody(kept, { expectedRows: '012', expectedNet: '' })).toEqual({
    ...body,
    dry_run: false,
    preview_token: token,
    preview_totals: totals,
    expected_row_count: 12,
  });
  // The last one is 2 to the power of 53, one above Number.MAX_SAFE_INTEGER.
  for (const count of ['-1', '1.5', '1e3', '9007199254740992']) {
    expect(() => commitBody(kept, { expectedRows: count })).toThrow(
      'Row count requires a safe non-negative whole number',
    );
  }
  expect(() => commitBody(kept, { expectedRows: 1.5 })).toThrow('Row count requires a whole number');
  expect(() => commitBody(kept, { expectedNet: '5.00' })).toThrow('Net movement requires exact whole minor units');
  for (const unseen of [null, { ...kept, token: token.toUpperCase() }]) {
    expect(() => commitBody(unseen)).toThrow('Preview the statement before importing it');
  }
  expect([exactMinorText(-5n), exactMinorText(7)]).toEqual(['-5', '7']);
});

test('an answer is a preview only when an import can be bound to it', () => {
  expect(validateBankPreview(answer)).toBe(answer);
  // 4 new lines are more than the 3 valid rows, and 3 valid rows can't come from 2 source rows.
  const refusals: [object, string][] = [
    [{ dry_run: false }, 'The server did not return a usable preview'],
    [{ preview_token: token.toUpperCase() }, 'The server did not return a usable preview'],
    [{ currency: 'Rs' }, 'The statement currency is unavailable'],
    [{ error_count: null }, 'Row count requires a whole number'],
    [{ inflow_minor: '1.00' }, 'Net movement requires exact whole minor units'],
    [{ headers: null }, 'The preview is missing headers'],
    [{ new_line_count: 4 }, 'The preview row counts disagree'],
    [{ source_row_count: 2 }, 'The preview row counts disagree'],
  ];
  for (const [wrong, refusal] of refusals) expect(() => validateBankPreview({ ...answer, ...wrong })).toThrow(refusal);
  expect(() => validateBankPreview([])).toThrow('The statement preview is unavailable');
});

test('only the figures that the person saw confirm that the lines are stored', () => {
  const stored = { statement_id: 's1', line_count: 2, stored_net_minor: '-500' };
  expect(importSucceeded(stored, kept)).toBe(true);
  // The preview had its count as the text '2', but a stored count must be a number.
  const doubts = [
    { line_count: 3 },
    { line_count: '2' },
    { stored_net_minor: '-501' },
    { dry_run: true },
    { statement_id: '' },
  ];
  for (const doubt of doubts) expect(importSucceeded({ ...stored, ...doubt }, kept)).toBe(false);
  expect(importSucceeded(null, kept)).toBe(false);
});
