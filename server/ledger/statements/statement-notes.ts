/*
 * Builds the checklist of notes for a period. `readStatements` gives the periods and the digest,
 * `openBooks` prepares the ledger once for all notes, and `latestEntries` brings what people
 * wrote. Each kind is then joined with its schedule and its entry, `stateOf` settles its state,
 * and the summary counts the results. Entries are read for the current period alone, so a wording
 * of an earlier one doesn't carry over.
 */
import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { isUnderUKLaw } from '../../../packages/shared/countries.ts';
import type { LedgerCall } from '../feed.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { readStatements, type StatementPeriods } from './financial-statements.ts';
import { openBooks } from './note-books.ts';
import { latestEntries, type NoteEntry } from './note-entries.ts';
import { NOTES } from './note-kinds.ts';
import { issuesOf } from './note-schedules.ts';

const STANDARD = {
  name: 'Accounting and Financial Reporting Standard for Small-Sized Entities',
  issuer: 'Institute of Chartered Accountants of Pakistan',
  confirmation:
    'The reviewing accountant confirms that this standard applies to the business and that its latest edition was followed.',
};

/**
 * Takes the place of the confirmation only; the name and the issuer of the standard stay.
 */
const BRITISH =
  'This standard is Pakistan’s. The accounts of a company in the United Kingdom, with their notes, are prepared in the tax settings, under UK accounts.';

type State = 'generated' | 'entered' | 'not_applicable' | 'missing';

/**
 * Which notes belong to the statements of a period, and what they still lack. What the books know they write themselves; the rest
 * is written by people, who can also say why a note doesn't apply.
 */
export function readChecklist(call: LedgerCall, asked: StatementPeriods) {
  const { digest, current, comparative } = readStatements(call, asked);
  const books = openBooks(call, current, comparative);
  const entries = latestEntries(call, current);
  const notes = NOTES.map((kind) => {
    const entry = entries.get(kind.key);
    // Undefined for two reasons: the kind has no schedule at all, or nothing is designated for it.
    // Both leave the state to the entry.
    const content = kind.content?.(books);
    const { issues = [], ...shown } = content ?? {};
    return {
      key: kind.key,
      title: kind.title,
      paragraphs: kind.paragraphs,
      source: kind.source,
      state: stateOf(content, entry),
      issues,
      content: content ? shown : null,
      entry: entry ? tellEntry(entry) : null,
      revision: entry?.revision ?? 0,
      prompt: kind.prompt,
      may_be_not_applicable: kind.mayNotApply ?? false,
      schedule_from: kind.scheduleFrom ?? null,
    };
  });
  // Each note has exactly one state, so the four counts add up to `required`. `with_issues` cuts
  // across them: a generated note with an issue is counted in both.
  const count = (state: State) => notes.filter((note) => note.state === state).length;
  const summary = {
    required: notes.length,
    generated: count('generated'),
    entered: count('entered'),
    not_applicable: count('not_applicable'),
    missing: count('missing'),
    with_issues: notes.filter(({ issues }) => issues.length > 0).length,
  };
  const issues = issuesOf(books);
  const { from, to } = current;
  // The last day of the period decides which country's law is looked at, not the day of the call.
  const isBritish = isUnderUKLaw(taxLocationOn(taxLocations(call), to));
  return {
    review_digest: digest,
    period: { from, to },
    comparative_period: comparative ? { from: comparative.from, to: comparative.to } : null,
    standard: isBritish ? { ...STANDARD, confirmation: BRITISH } : STANDARD,
    ready_for_review: summary.missing + summary.with_issues + issues.length === 0,
    summary,
    issues,
    notes,
  };
}

/** What the books say stands, and what somebody wrote to it is a commentary. */
function stateOf(content: unknown, entry: NoteEntry | undefined): State {
  // Content goes before the entry. If provisions were marked as not applicable and an account is
  // designated later, the note counts as generated, though the old reason is still told as its
  // entry.
  return content ? 'generated' : (entry?.state ?? 'missing');
}

/**
 * The revision is told on the note itself, where it can be 0 when there is no entry.
 */
const tellEntry = ({ revision: _, ...entry }: NoteEntry) => entry;
