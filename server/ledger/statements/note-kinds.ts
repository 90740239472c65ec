/*
 * Holds the notes as plain data and ties each to the function that draws its schedule.
 * `readChecklist` walks `NOTES` in order and calls `content` with the books of the period; where
 * that is absent or gives nothing, the entry of a person decides the state. `writeNote` looks up
 * the same list to see whether a note may be written or set aside. The functions are stored here
 * without being called, except `expensesOf`, which takes its role at once and returns the function
 * to store. Its role must be the same as `scheduleFrom`, or the accountant would designate
 * accounts that the schedule doesn't read.
 */
import type { DesignationRole } from './designations.ts';
import type { NoteBooks } from './note-books.ts';
import {
  assets,
  equity,
  expensesOf,
  income,
  inventories,
  provisions,
  relatedParties,
  type Schedule,
} from './note-schedules.ts';

/** A note that the standard asks for. */
export interface NoteKind {
  /**
   * Stored as `note_key` with each wording and used in the id of the audit record. If a key were
   * changed here, the wordings under the old one would stay in the table, but the checklist would
   * no longer match them and their history would be refused as unknown. No two kinds may share a
   * key, because the lookup stops at the first.
   */
  readonly key: string;
  /**
   * Read from here each time and not stored with the wordings, so a new title also stands over the
   * old revisions in the history. Audit records keep the title they were written with.
   */
  readonly title: string;
  /** Where the standard asks for it: by number where we are sure of it, otherwise by subject. */
  readonly paragraphs: string;
  /** `generated`: the books write it whole. To `books` a person may add a commentary; `written` is a person's alone. */
  readonly source: 'generated' | 'books' | 'written';
  /** What to write. */
  readonly prompt: string | null;
  /**
   * Left out where the note can't be set aside: `writeNote` then refuses `not_applicable`, and the
   * checklist tells `false`. The rule is applied only at writing. An entry that is already stored
   * as `not_applicable` would keep that state in the checklist even if the flag were taken away
   * here.
   */
  readonly mayNotApply?: true;
  /** What the accountant designates for the schedule. */
  readonly scheduleFrom?: DesignationRole;
  /** What the books say; nothing when they can't say it. */
  readonly content?: (books: NoteBooks) => Schedule | undefined;
}

/** The notes in the order in which they are numbered. */
export const NOTES: readonly NoteKind[] = [
  {
    key: 'business',
    title: 'The business and what it does',
    paragraphs: 'on the notes to the financial statements',
    source: 'written',
    prompt: 'Say what the business does, its legal form, and where it is registered and works.',
  },
  {
    key: 'basis',
    title: 'Basis of preparation',
    paragraphs: 'on the notes to the financial statements',
    source: 'written',
    prompt: 'Say that the statements follow the standard, and how what they hold is measured.',
  },
  {
    key: 'policies',
    title: 'Significant accounting policies',
    paragraphs: 'on accounting policies, estimates and errors',
    source: 'written',
    prompt: 'Say how revenue, assets and debts are recognised, and which estimates matter.',
  },
  {
    key: 'property_plant_equipment',
    title: 'Property, plant and equipment',
    paragraphs: 'on property, plant and equipment',
    source: 'books',
    prompt: null,
    content: assets,
  },
  {
    key: 'inventories',
    title: 'Inventories',
    paragraphs: 'on inventories',
    source: 'books',
    prompt: null,
    content: inventories,
  },
  {
    key: 'provisions',
    title: 'Provisions',
    paragraphs: 'on provisions and contingencies',
    source: 'books',
    prompt: 'Choose the accounts that hold provisions, or say why there are none.',
    mayNotApply: true,
    scheduleFrom: 'provision',
    content: provisions,
  },
  {
    key: 'contingencies',
    title: 'Contingencies and commitments',
    paragraphs: 'on provisions and contingencies',
    source: 'written',
    prompt: 'Name claims, guarantees and contracts that may cost the business money.',
    mayNotApply: true,
  },
  {
    key: 'equity_movement',
    title: 'Movements in equity',
    paragraphs: 'on equity',
    source: 'generated',
    prompt: null,
    content: equity,
  },
  {
    key: 'revenue_by_category',
    title: 'Income by category',
    paragraphs: 'on revenue',
    source: 'generated',
    prompt: null,
    content: income,
  },
  {
    key: 'finance_cost',
    title: 'Finance cost',
    paragraphs: 'on borrowing costs',
    source: 'books',
    prompt: 'Choose the accounts that hold interest and other finance cost, or say why there are none.',
    mayNotApply: true,
    scheduleFrom: 'finance_cost',
    content: expensesOf('finance_cost'),
  },
  {
    key: 'defined_contribution',
    title: 'Contributions to retirement plans',
    paragraphs: 'on employee benefits',
    source: 'books',
    prompt: 'Choose the accounts that hold the contributions to plans for staff, or say why there are none.',
    mayNotApply: true,
    scheduleFrom: 'defined_contribution',
    content: expensesOf('defined_contribution'),
  },
  {
    key: 'income_tax',
    title: 'Income tax',
    paragraphs: 'on income taxes',
    source: 'written',
    prompt: 'Say how the tax of the period was worked out, and what is still open with the tax office.',
    mayNotApply: true,
  },
  {
    key: 'related_parties',
    title: 'Related parties',
    paragraphs: '20.1',
    source: 'books',
    prompt: 'Choose the related parties and say how they are related, or say why there are none.',
    mayNotApply: true,
    scheduleFrom: 'related_party',
    content: relatedParties,
  },
  {
    key: 'later_events',
    title: 'Events after the end of the period',
    paragraphs: 'on events after the end of the reporting period',
    source: 'written',
    prompt: 'Name what has happened since that a reader of the statements must know.',
    mayNotApply: true,
  },
  {
    key: 'approval',
    title: 'Approval of the statements',
    paragraphs: 'on events after the end of the reporting period',
    source: 'written',
    prompt: 'Say when the statements were approved for issue, and by whom.',
  },
];
