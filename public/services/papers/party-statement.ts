import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { sayNote } from '../../core/entry-note.ts';
import { say } from '../../core/phrases.ts';
import type { EntryNote } from '../../shared/entry-notes.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';

export const STATEMENT_WORDS = {
  // The customer reads it: what the shop is still to receive is what they have left to pay.
  customer: { title: 'Customer statement', column: 'Balance', balance: 'Balance due', ahead: 'We owe you' },
  supplier: { title: 'Supplier statement', column: 'Payable', balance: 'Payable balance', ahead: 'You owe us' },
} as const;

/** What a customer owes after a posting, or what the business owes a supplier. The book has debits less credits. */
export const owedAfter = (isSupplier: boolean, balanceMinor: number): number =>
  isSupplier && balanceMinor !== 0 ? -balanceMinor : balanceMinor;

/** The file's name says whose statement it is, in any script, and of which day. */
export const statementFile = (party: string, day: string): string =>
  `statement-${party.replace(/[^\p{L}\p{M}\p{N}]+/gu, '-').replace(/^-|-$/g, '')}-${day}.pdf`;

/** What posted a line. An opening balance has words for a number. */
export const statementReference = (reference: string | null | undefined): string =>
  reference === 'Opening balance' ? say(reference) : (reference ?? '');

/** Why a debt that had been given up stands there again. No other line needs more than its reference and its side. */
export const writtenOffNote = (memo: unknown): string =>
  WRITTEN_OFF.some((note) => note === memo) ? sayNote(memo) : '';

const WRITTEN_OFF: readonly EntryNote[] = ['Had been written off', 'Paid after it was written off'];

export const closingOf = (isSupplier: boolean, lines: readonly Pick<StatementRow, 'balanceMinor'>[]): number =>
  owedAfter(isSupplier, lines.at(-1)?.balanceMinor ?? 0);

/** What is left in the end. Whoever has paid ahead reads so, and no "balance due" with a minus. */
export function closingSum(
  isSupplier: boolean,
  lines: Parameters<typeof closingOf>[1],
): [words: string, minor: number] {
  const { balance, ahead } = STATEMENT_WORDS[isSupplier ? 'supplier' : 'customer'];
  const closing = closingOf(isSupplier, lines);
  return closing < 0 ? [ahead, -closing] : [balance, closing];
}

/** Every posting of a customer or supplier with what was owed after it, as a paper. `amount` writes minor units. */
export function partyStatementContent(
  lines: readonly (Omit<StatementRow, 'entryId' | 'memo' | 'sourceType'> & { readonly memo: unknown })[],
  {
    isSupplier,
    amount,
    notes = '',
    ...head
  }: Pick<DocumentContent, 'party' | 'currency' | 'date'> & {
    readonly isSupplier: boolean;
    readonly amount: (minor: number) => string;
    readonly notes?: string;
  },
): DocumentContent {
  const words = STATEMENT_WORDS[isSupplier ? 'supplier' : 'customer'];
  const [balance, left] = closingSum(isSupplier, lines);
  return {
    ...head,
    kind: 'statement',
    title: say(words.title),
    columns: ['Date', 'Reference', 'Debit', 'Credit', words.column],
    columnWidths: [72, 160, 95, 95, 101],
    amountColumns: [2, 3, 4],
    rows: lines.map(({ date, reference, memo, debitMinor, creditMinor, balanceMinor }) => [
      date,
      [statementReference(reference), writtenOffNote(memo)].filter(Boolean).join(' · '),
      amount(debitMinor),
      amount(creditMinor),
      amount(owedAfter(isSupplier, balanceMinor)),
    ]),
    totals: [[balance, amount(left)]],
    notes: say(notes),
  };
}
