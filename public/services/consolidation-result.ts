/*
 * Checks the server's answers about consolidated groups before they are used. A saved group or
 * working paper is held against the request by rules kept per path, while a report is held against
 * the group it belongs to. The report is checked for shape and coverage first and added up second,
 * because BigInt throws on text that isn't a number. Amounts stay text and are added as BigInt, so
 * large ones lose no precision.
 */
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { fieldsOf, isDigest, sameId, sameJson } from './answers/answer-reading.ts';
import {
  all,
  type Check,
  digest,
  is,
  judge,
  pathId,
  type ResultRules,
  sent,
  sentId,
  shows,
  text,
  uuid,
} from './recovery/submission-results/proof.ts';

/** What a group was saved with, as far as its report is checked against it. */
export interface ConsolidationGroup {
  id: string;
  currency: string;
  members: readonly { tenant_id: string }[];
  chart: readonly { code: string; type: string }[];
}

const ROW_AMOUNTS = [
  'source_debit_minor',
  'source_credit_minor',
  'elimination_debit_minor',
  'elimination_credit_minor',
  'group_debit_minor',
  'group_credit_minor',
] as const;

/**
 * Unlike the amounts of a row, these may be negative, as equity is after losses.
 */
const TOTALS = ['debit_minor', 'credit_minor', 'assets_minor', 'liabilities_minor', 'equity_minor'] as const;

type Minors<Name extends string> = Readonly<Record<Name, string>>;

/** The trial balance of a group, in minor units of its currency. */
export interface ConsolidationReport {
  readonly source_digest: string;
  readonly report_digest: string;
  readonly sources: readonly ConsolidationSource[];
  readonly rows: readonly ConsolidationRow[];
  readonly totals: Minors<(typeof TOTALS)[number]> & Readonly<Record<string, string>>;
}

export interface ConsolidationSource extends Minors<'tenant_id' | 'digest' | 'debit_minor' | 'credit_minor'> {
  /**
   * Not checked when the report is read, hence `unknown`: test it before use.
   */
  readonly name?: unknown;
  readonly snapshot_at?: unknown;
  /** What thousands of its sales have cost was still being worked out. */
  readonly costs_wait?: unknown;
}

export interface ConsolidationRow extends Minors<'code' | 'type' | (typeof ROW_AMOUNTS)[number]> {
  readonly name?: unknown;
}

/**
 * For lists, which come back as new objects and so can't be compared by identity.
 */
const sentDeep: Check = (value, { body }, name) => sameJson(value, body[name]);

const saved = { id: sentId(), created_by: uuid, created_at: text };

export const CONSOLIDATION_RESULTS = {
  '/consolidation/groups': shows({
    ...saved,
    title: sent(),
    policy: sent(),
    ownership_basis: sent(),
    chart: sentDeep,
    members: sentDeep,
  }),
  '/consolidation/groups/{id}/papers': shows({
    ...saved,
    group_id: pathId(),
    from: sent(),
    to: sent(),
    source_digest: all(digest, sent('expected_source_digest')),
    report_digest: all(digest, sent('expected_report_digest')),
    eliminations: sentDeep,
    reason: sent(),
    statutory_approval: is(false),
  }),
} satisfies ResultRules;

/** True when the answer proves that this very group or working paper was saved. */
export function consolidationResultMatches(path: string, body: unknown, result: unknown): boolean {
  return judge(CONSOLIDATION_RESULTS, { path, body, answer: result, user: () => '' });
}

/** Refuses a report that lacks a member or an account, or that doesn't add up, so that no partial totals are shown. */
export function readConsolidationReport(report: unknown, group: ConsolidationGroup): ConsolidationReport {
  if (!isComplete(report, group)) {
    throw new Error(
      'The complete reconciled consolidation report is unavailable. No partial group totals were accepted.',
    );
  }
  const { rows, totals } = report;
  // Gives "0" without rows. The result has no leading zeros, so a total sent as "01500" doesn't
  // match a sum of 1500.
  const total = (name: 'group_debit_minor' | 'group_credit_minor') =>
    String(rows.reduce((sum, row) => sum + BigInt(row[name]), 0n));
  // Rows with debits of 1200 and 300 need a debit total of "1500", and their credits the same,
  // since the totals were found equal before. An account may stand on one side only, or on neither
  // with zeros.
  if (
    total('group_debit_minor') !== totals.debit_minor ||
    total('group_credit_minor') !== totals.credit_minor ||
    rows.some((row) => BigInt(row.group_debit_minor) > 0n && BigInt(row.group_credit_minor) > 0n)
  ) {
    throw new Error('Group trial balance rows do not reconcile to the reported totals.');
  }
  return report;
}

/**
 * The flags are compared strictly, so a missing one refuses the report just as a wrong one does.
 */
function isComplete(report: unknown, group: ConsolidationGroup): report is ConsolidationReport {
  return (
    isRecord(report) &&
    sameId(report.group_id, group.id) &&
    report.currency === group.currency &&
    isDigest(report.source_digest) &&
    isDigest(report.report_digest) &&
    report.consistency === 'per-entity-snapshot' &&
    report.reconciled === true &&
    report.statutory_approval === false &&
    coversOnce(report.sources, group.members, isSource, ({ tenant_id: id }) => String(id).toLowerCase()) &&
    coversOnce(report.rows, group.chart, isRow, ({ code }) => code) &&
    isBalanced(report.totals)
  );
}

/** One entry for each member or account, and none twice. */
function coversOnce<Expected>(
  entries: unknown,
  expected: readonly Expected[],
  isEntryOf: (entry: Record<string, unknown>, one: Expected) => boolean,
  identity: (entry: Record<string, unknown>) => unknown,
): boolean {
  // Equal length, a match for each entry and no repeated identity together leave nobody out. For
  // members A and B, the sources A and A have the right length and both match, but yield one
  // identity instead of two. An expected list that itself repeats an identity can't be covered.
  return (
    Array.isArray(entries) &&
    entries.length === expected.length &&
    entries.every((entry) => isRecord(entry) && expected.some((one) => isEntryOf(entry, one))) &&
    new Set(entries.map(identity)).size === entries.length
  );
}

/**
 * Each member's own books must balance too. The credit needs no check of its digits, being the
 * same text as the debit.
 */
function isSource(source: Record<string, unknown>, member: ConsolidationGroup['members'][number]): boolean {
  return (
    sameId(source.tenant_id, member.tenant_id) &&
    isDigest(source.digest) &&
    isUnsigned(source.debit_minor) &&
    source.credit_minor === source.debit_minor
  );
}

function isRow(row: Record<string, unknown>, account: ConsolidationGroup['chart'][number]): boolean {
  return row.code === account.code && row.type === account.type && ROW_AMOUNTS.every((name) => isUnsigned(row[name]));
}

function isBalanced(value: unknown): boolean {
  const totals = fieldsOf(value);
  const { debit_minor: debit, credit_minor: credit } = totals;
  // Both tests come before any BigInt. The first sees only totals that are there, so the second
  // looks for missing ones; without it, an absent debit and credit would count as equal.
  if (!Object.values(totals).every(isSignedDigits) || !TOTALS.every((name) => name in totals)) return false;
  const minor = (name: (typeof TOTALS)[number]) => BigInt(String(totals[name]));
  // Assets of 900 fit liabilities of 1200 and equity of -300.
  return debit === credit && minor('assets_minor') === minor('liabilities_minor') + minor('equity_minor');
}

function isUnsigned(value: unknown): boolean {
  // Zero passes. The digits are tested first, so BigInt never gets text it would throw on.
  return isSignedDigits(value) && BigInt(value) >= 0n;
}
