/*
 * Holds the fixed wordings for automatic notes and turns one of them into the text for an entry.
 * The list is the single source: the type of permitted notes is derived from it, and `entryNote`
 * accepts nothing else before it hands the wording and its values to `fillMessage`. Names in
 * braces, such as {from} and {to}, mark where values belong.
 */
import { fillMessage, type MessageValues } from './fill-message.ts';

/**
 * The notes of entries that nobody wrote by hand. They are stored in English, and pages show them in the person's language
 * (`core/entry-note.ts`).
 */
export const ENTRY_NOTES = [
  'Cost of goods sold',
  'Provisional cost of goods sold — recomputed on sync',
  'Cost of goods that were sold before their document was taken back',
  'Cost of goods that were sold before they came',
  'Cost of goods, put right later',
  'Entered after it was counted',
  'Taken back after it was counted',
  'Came back damaged: {number}',
  'Paid after it was written off',
  'Had been written off',
  'Reversal of {reference}',
  'Opening balance',
  'Opening balance of {name}',
  'Opening stock',
  'Opening Balance Equity moved to Owner Capital',
  'Cash deposited to bank',
  'Cash withdrawn from bank',
  'Bank charge',
  'Interest received',
  'Transfer between accounts',
  'Transfer fee',
  'Advance applied',
  'Advance to {name}',
  'Advance paid back by {name}',
  'Depreciation of {name} for {month}',
  'Disposal of {name}',
  'Wages from {from} to {to}',
  'Salaries paid from {account}',
  'Tax withheld from wages, passed on',
  'Material for {order}',
  'Labour on {order}',
  'Overhead of {order}',
  'Finished goods of {order}',
  'Owner contribution',
  'Owner withdrawal',
  'Other income',
  'Other payment',
  'Asset purchase',
  'Defective / damaged',
  'Wrong item sent',
  'Customer changed mind',
  'Expired',
  'Other',
] as const;

/**
 * The union of the exact texts above, which `as const` keeps from widening to `string`; a misspelt
 * literal note therefore fails to compile. Placeholders aren't checked: 'Opening balance of
 * {name}' compiles without a `name`.
 */
export type EntryNote = (typeof ENTRY_NOTES)[number];

/** The note as it is stored. */
export const entryNote = (note: EntryNote, values: MessageValues = {}): string => fillMessage(note, note, values);
