/*
 * Builds the SQL of triggers that make SQLite itself refuse changes to posted journal entries and
 * their lines, and refuse to post an entry that breaks the rules. Small helpers write the
 * conditions, and `createGuards` or `replaceGuards` wraps them into BEFORE triggers that abort the
 * statement. An entry is therefore written in a fixed order: first in a state other than `final`,
 * then its lines, then the change to `final`. `createGuards` skips a name that is already taken,
 * so `immutablePostedEntry`, which shares its name with a guard in `balancedPostedEntries`, takes
 * that one's place only through `replaceGuards`.
 */
import { createGuards, type Guard, replaceGuards } from './guard.ts';

/**
 * Becomes part of the trigger's text when the trigger is created, so a change here doesn't reach
 * triggers that a book already has.
 */
const REFUSED = 'Posted ledger is append-only:';

/**
 * Compares with IS NOT because `<>` yields NULL when either side is NULL, and the guard would then
 * let the change pass: a memo going from NULL to a text is caught only this way. A column left out
 * of the list can change unnoticed, and writing the same value again is allowed.
 */
const differs = (columns: string) =>
  columns
    .split(/,\s*/)
    .map((column) => `NEW.${column} IS NOT OLD.${column}`)
    .join(' OR ');

/**
 * An INSERT has only NEW and a DELETE only OLD, so the caller picks the row; for an UPDATE, OLD
 * asks about the entry the line belonged to before. Where that entry doesn't exist the result is
 * NULL, which counts as not posted.
 */
const lineIsPosted = (row: 'NEW' | 'OLD') =>
  `(SELECT state FROM journal_entries WHERE id = ${row}.journal_entry_id) = 'final'`;

/** A posted entry is corrected by a reversing one, never by a change or a deletion. */
export const appendOnlyLedger = createGuards([
  {
    name: 'journal_line_money_is_immutable',
    before: 'UPDATE ON journal_lines',
    refuse: [
      [
        `NEW.debit_minor <> OLD.debit_minor OR NEW.credit_minor <> OLD.credit_minor
      OR NEW.account_id <> OLD.account_id OR NEW.journal_entry_id <> OLD.journal_entry_id`,
        `${REFUSED} a journal line's amount, account or entry cannot be changed. Post a reversing entry.`,
      ],
    ],
  },
  {
    name: 'final_journal_entry_cannot_be_deleted',
    before: 'DELETE ON journal_entries',
    refuse: [["OLD.state = 'final'", `${REFUSED} a final journal entry cannot be deleted. Post a reversing entry.`]],
  },
  {
    name: 'final_journal_lines_cannot_be_deleted',
    before: 'DELETE ON journal_lines',
    refuse: [
      [lineIsPosted('OLD'), `${REFUSED} the lines of a final journal entry cannot be deleted. Post a reversing entry.`],
    ],
  },
]);

/** An entry balances before it is posted, and keeps its header and its lines from then on. */
export const balancedPostedEntries = createGuards([
  {
    name: 'final_journal_entry_is_immutable',
    before: 'UPDATE ON journal_entries',
    when: "OLD.state = 'final'",
    refuse: [
      [
        differs('entry_date, currency, reference, memo, source_type, source_id, state'),
        `${REFUSED} a final journal entry's date, currency, reference, source or state cannot be changed. Post a reversing entry.`,
      ],
    ],
  },
  {
    name: 'final_journal_entry_cannot_gain_lines',
    before: 'INSERT ON journal_lines',
    refuse: [
      [lineIsPosted('NEW'), `${REFUSED} a line cannot be added to a final journal entry. Post a reversing entry.`],
    ],
  },
  {
    name: 'a_final_entry_must_balance',
    before: 'UPDATE ON journal_entries',
    when: "NEW.state = 'final' AND OLD.state <> 'final'",
    refuse: [[unbalanced(), 'Refusing to post: debits do not equal credits for this entry.']],
  },
]);

/** Guards that keep posted lines as they are, with their memo and their order. */
export const immutablePostedLines = createGuards([
  {
    name: 'final_journal_line_is_immutable',
    before: 'UPDATE ON journal_lines',
    when: lineIsPosted('OLD'),
    refuse: [
      [
        differs(
          'id, tenant_id, journal_entry_id, line_no, account_id, party_id, debit_minor, credit_minor, currency, memo',
        ),
        `${REFUSED} no part of a final journal line can be changed -- not its amount, its account, the party it is owed by or to, its currency, its order or its memo. Post a reversing entry.`,
      ],
    ],
  },
]);

/** The guard that keeps a posted entry as it is, whole. */
export const immutablePostedEntry: Guard = {
  name: 'final_journal_entry_is_immutable',
  before: 'UPDATE ON journal_entries',
  when: "OLD.state = 'final'",
  refuse: [
    [
      differs(
        'id, tenant_id, entry_date, reference, memo, source_type, source_id, currency, state, superseded_by, hlc, server_seq, sync_state, created_at',
      ),
      `${REFUSED} no part of a final journal entry can change. Post a reversing entry.`,
    ],
  ],
};

/**
 * Used by guards on `journal_entries`, so NEW is the entry. The first test that holds gives the
 * message: a lone debit of 500 is refused for having fewer than two lines, not for its balance.
 * The count also catches an entry without lines, whose sums would pass as balanced. Both end days
 * of a fiscal period belong to it, and a date that lies in no period passes.
 */
const VALID_ENTRY: Guard['refuse'] = [
  [
    '(SELECT COUNT(*) FROM journal_lines WHERE journal_entry_id = NEW.id) < 2',
    'Refusing to post: a journal entry requires at least two lines.',
  ],
  [unbalanced(), 'Refusing to post: debits do not equal credits.'],
  [
    `EXISTS (SELECT 1 FROM journal_lines WHERE journal_entry_id = NEW.id
        AND (tenant_id <> NEW.tenant_id OR currency <> NEW.currency))`,
    'Refusing to post: journal lines have another tenant or currency.',
  ],
  [
    `EXISTS (SELECT 1 FROM fiscal_periods WHERE tenant_id = NEW.tenant_id
        AND NEW.entry_date BETWEEN start_date AND end_date AND status IN ('closed', 'locked'))`,
    'Refusing to post: the fiscal period is closed.',
  ],
];

/** Tested when an entry is promoted: so it is written as provisional, gets its lines and is made final last. */
export const validPostedEntries = `
DROP TRIGGER IF EXISTS a_final_entry_must_balance;
${replaceGuards([
  {
    name: 'a_final_entry_must_be_valid',
    before: 'UPDATE ON journal_entries',
    when: "NEW.state = 'final' AND OLD.state <> 'final'",
    refuse: VALID_ENTRY,
  },
  {
    // An entry that is replaced, or deleted and written again, finds the lines of its predecessor.
    name: 'a_final_entry_must_inherit_valid_lines',
    before: 'INSERT ON journal_entries',
    when: `NEW.state = 'final' AND EXISTS (SELECT 1 FROM journal_lines WHERE journal_entry_id = NEW.id)
  AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE id = NEW.id AND state = 'final')`,
    refuse: VALID_ENTRY,
  },
])}`;

/**
 * Has to stay a function declaration: constants above call it while the module loads, before a
 * `const` down here would have its value.
 */
function unbalanced(): string {
  // One debit of 1000 against credits of 400 and 600 gives 0, so the entry balances. Without lines
  // SUM is NULL, which COALESCE turns into 0. Currencies are added together here; `VALID_ENTRY`
  // tests them separately.
  return `(SELECT COALESCE(SUM(debit_minor) - SUM(credit_minor), 0) FROM journal_lines
      WHERE journal_entry_id = NEW.id) <> 0`;
}
