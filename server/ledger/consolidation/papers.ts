/*
 * Makes the consolidated figures of a group and keeps them as working papers. `consolidate` reads
 * the members' books one after another, turns the eliminations into minor units and hands both to
 * `groupReport`. `savePaper` does the same again and stores the result only if it has the digests
 * that the caller expects. A stored paper is read back as it was, not reckoned anew. Saving a new
 * paper, listing and reading all require that the person may read every member's reports at that
 * time.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { inOneLook } from '../../sqlite.ts';
import { priceOf } from '../amounts.ts';
import { dayText } from '../day-text.ts';
import { askedBefore } from '../versions.ts';
import { type GroupReport, groupReport, type MemberFigures } from './group-report.ts';
import { type ConsolidationGroup, readGroup } from './groups.ts';
import { readMemberBook } from './member-book.ts';
import { needEntities } from './members.ts';

/** What a group's figures are asked for with. Amounts are decimal text in its currency. */
export interface PaperTerms {
  readonly from: string;
  readonly to: string;
  readonly eliminations: readonly {
    readonly title: string;
    readonly reason: string;
    readonly lines: readonly { readonly group_code: string; readonly debit: string; readonly credit: string }[];
  }[];
}

export interface NewPaper extends PaperTerms {
  readonly id: string;
  /**
   * The two digests come from the preview that was reviewed; saving compares them with a fresh
   * reading.
   */
  readonly expected_source_digest: string;
  readonly expected_report_digest: string;
  readonly reason: string;
}

/** Reads every book of the group, and adds them up. */
export function consolidate(
  call: Call,
  group: ConsolidationGroup,
  { from, to, eliminations }: PaperTerms,
): GroupReport {
  // The businesses come back in the order of `group.members`, so `at` pairs each one with its own
  // mappings.
  const members = needEntitiesOf(call, group).map(({ tenant, role }, at): MemberFigures => {
    const { book, name, timezone } = tenant;
    const { tenant_id = '', mappings = [] } = group.members[at] ?? {};
    // The moment is the same for all members, but the day is each business's own: around midnight
    // two time zones can have different ones.
    const own = { now: call.now, today: businessDay(call.now, timezone), tenant, role, book };
    // The statements of a book are read in one look, so a posting made meanwhile can't be in one
    // and missing in another. This holds within one book, not across the group.
    return { tenant_id, mappings, name, book: inOneLook(book, () => readMemberBook(own, { from, to })) };
  });
  // The amounts are read in the currency of the business in the call, which is right for all since
  // a group has only one. The reason of an elimination is kept with the paper but plays no part in
  // the figures.
  const exact = eliminations.map(({ title, lines }) => ({
    title,
    lines: lines.map(({ group_code, debit, credit }) => ({
      group_code,
      debitMinor: priceOf(call, debit),
      creditMinor: priceOf(call, credit),
    })),
  }));
  return groupReport(group, members, exact, { from, to });
}

/** Keeps the figures as somebody has reviewed them. When a book has changed since, they are reviewed anew. */
export function savePaper(call: Call, groupId: string, paper: NewPaper) {
  // What is left in `terms` is the period, the eliminations and the reason. The id and the
  // expected digests aren't stored as part of them.
  const { id, expected_source_digest, expected_report_digest, ...terms } = paper;
  // A repeated request skips the reckoning, so it still gets its answer when the books have
  // changed after the first one was saved.
  if (!askedBefore(call, id, { ...paper, group_id: groupId })) {
    const group = readGroup(call, groupId);
    const report = consolidate(call, group, terms);
    // If 100 moves between two accounts behind the same code, the rows of the group stay equal,
    // but the source digest changes. Other eliminations or another period show in the report
    // digest.
    if (report.source_digest !== expected_source_digest || report.report_digest !== expected_report_digest) {
      refuse(409, 'CONSOLIDATION_CHANGED', 'The books of this group have changed since the preview. Preview it again.');
    }
    insert(call.book, 'server_consolidation_papers', {
      id,
      group_id: groupId,
      from_date: terms.from,
      to_date: terms.to,
      reason: terms.reason,
      eliminations: JSON.stringify(terms.eliminations),
      report: JSON.stringify(report),
      created_by: call.session.personId,
      created_at: call.now.toISOString(),
    });
    const reference = `${group.title} ${dayText(terms.from)} – ${dayText(terms.to)}`;
    recordChange(call, { entity: 'consolidation_paper', id, action: 'create', reference });
  }
  // A new paper and a repeated request both end here, so both get the same answer, and the right
  // to read the group is checked for the repeated one too.
  return readPaper(call, groupId, id).paper;
}

export function listPapers(call: Call, groupId: string, { limit, offset }: { limit: number; offset: number }) {
  // Nothing is taken from the result: the call is there to refuse whoever may not read every
  // member.
  needEntitiesOf(call, readGroup(call, groupId));
  return call.book.all(
    `SELECT id, from_date, to_date, reason, created_by, created_at FROM server_consolidation_papers
     WHERE group_id = ? ORDER BY rowid DESC LIMIT ? OFFSET ?`,
    [groupId, limit, offset],
  );
}

export function readPaper(call: Call, groupId: string, id: string) {
  // Checked against the roles of today and before the paper is looked up, so somebody without the
  // right doesn't learn whether the paper exists.
  needEntitiesOf(call, readGroup(call, groupId));
  const row = findPaper(call, groupId, id) ?? refuse(404, 'PAPER_NOT_FOUND', 'There is no such working paper.');
  // Parsed from what was saved, so later postings in the members' books don't change it.
  const report = JSON.parse(String(row.report)) as GroupReport;
  return {
    paper: {
      id,
      group_id: groupId,
      from: row.from_date,
      to: row.to_date,
      reason: row.reason,
      eliminations: JSON.parse(String(row.eliminations)) as PaperTerms['eliminations'],
      source_digest: report.source_digest,
      report_digest: report.report_digest,
      statutory_approval: false,
      created_by: row.created_by,
      created_at: row.created_at,
    },
    report,
  };
}

/**
 * Looks for both ids, because the right to read was checked for this group only. A paper of
 * another group counts as not found.
 */
const findPaper = ({ book }: Call, groupId: string, id: string): SqlRow | undefined =>
  book.get('SELECT * FROM server_consolidation_papers WHERE group_id = ? AND id = ?', [groupId, id]);

const needEntitiesOf = (call: Call, { members }: ConsolidationGroup) =>
  needEntities(
    call,
    members.map(({ tenant_id }) => tenant_id),
  );
