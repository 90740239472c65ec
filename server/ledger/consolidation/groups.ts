/*
 * Keeps the groups of businesses that are reported together, in the book of the business that
 * makes them. `createGroup` checks the chart, the members and the mapping of their accounts before
 * it stores them all as one JSON text. Reading parses that text back and adds the currency of the
 * business that asks. The papers made for a group rely on these checks, above all on one currency
 * and on matching account types. A migration makes the tables for both groups and papers.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { askedBefore } from '../versions.ts';
import { chartOf, needEntities } from './members.ts';

/**
 * Businesses whose figures are added up. How each one's accounts stand in the group is settled when it is made and never
 * changes, so that papers of different months can be compared.
 */
export interface ConsolidationGroup extends GroupTerms {
  readonly id: string;
  /**
   * Not part of the stored terms: it is the currency of the business in the call, which
   * `checkTerms` makes the same for all members.
   */
  readonly currency: string;
  readonly created_by: string;
  readonly created_at: string;
}

/**
 * Stored and parsed back whole, so groups made earlier keep the shape they had. A field added here
 * is missing in them.
 */
export interface GroupTerms {
  readonly title: string;
  readonly policy: string;
  readonly ownership_basis: string;
  readonly chart: readonly GroupAccount[];
  readonly members: readonly GroupMember[];
}

interface GroupAccount {
  readonly code: string;
  readonly name: string;
  readonly type: string;
}

interface GroupMember {
  readonly tenant_id: string;
  readonly ownership_bps: number;
  /**
   * Several accounts of a business may point to one group code, but an account may be listed only
   * once.
   */
  readonly mappings: readonly { readonly account_id: string; readonly group_code: string }[];
}

export const consolidationMigration: Migration = {
  id: '2026-12-28 consolidation',
  sql: `
    CREATE TABLE server_consolidation_groups (
      id TEXT PRIMARY KEY,
      title TEXT NOT NULL,
      -- All that the group was made with.
      terms TEXT NOT NULL,
      created_by TEXT NOT NULL,
      created_at TEXT NOT NULL
    );
    CREATE TABLE server_consolidation_papers (
      id TEXT PRIMARY KEY,
      group_id TEXT NOT NULL REFERENCES server_consolidation_groups (id),
      from_date TEXT NOT NULL,
      to_date TEXT NOT NULL,
      reason TEXT NOT NULL,
      eliminations TEXT NOT NULL,
      -- As it was reviewed.
      report TEXT NOT NULL,
      created_by TEXT NOT NULL,
      created_at TEXT NOT NULL
    );
    CREATE INDEX server_papers_of_group ON server_consolidation_papers (group_id);`,
};

/**
 * The checks come before the insert, and the change is recorded only once the group is stored.
 */
export function createGroup(call: Call, id: string, terms: GroupTerms): void {
  // A request repeated with the same id ends here, so it neither stores nor records the group a
  // second time.
  if (askedBefore(call, id, terms)) return;
  checkTerms(call, terms);
  insert(call.book, 'server_consolidation_groups', {
    id,
    title: terms.title,
    terms: JSON.stringify(terms),
    created_by: call.session.personId,
    created_at: call.now.toISOString(),
  });
  recordChange(call, { entity: 'consolidation_group', id, action: 'create', reference: terms.title });
}

function checkTerms(call: Call, { chart, members }: GroupTerms): void {
  // Equal codes fall together in the map, which is how a smaller size betrays a code that stands
  // in the chart twice.
  const types = new Map(chart.map(({ code, type }) => [code, type]));
  const ids = members.map(({ tenant_id }) => tenant_id);
  if (types.size < chart.length) refuse(422, 'GROUP_CHART', 'An account stands in the chart of the group twice.');
  if (new Set(ids).size < ids.length) refuse(422, 'GROUP_MEMBERS', 'A business belongs to a group once.');
  // The business that keeps the group must be a member, since its currency is taken for the whole
  // group.
  if (!ids.includes(call.tenant.id)) refuse(422, 'GROUP_MEMBERS', 'Include the coordinator entity.');
  // `needEntities` answers in the order of `ids`, so `at` finds the same business in `members`. It
  // also refuses a business whose reports the person may not read.
  for (const [at, entity] of needEntities(call, ids).entries()) {
    const { name, currency } = entity.tenant;
    if (currency !== call.tenant.currency) {
      refuse(422, 'GROUP_CURRENCY', ['{business} keeps its books in another currency.', { business: name }]);
    }
    // Made anew for each member, because the mapping check uses it up.
    const own = new Map(chartOf(entity).map((account) => [account.id, account.type]));
    const mappings = members[at]?.mappings ?? [];
    // If account a is an Asset, a mapping to an Asset code passes and takes a out of `own`; a
    // second mapping of a then fails, as does one to an unknown code. An account left unmapped
    // isn't refused here, only in the group report once it has a balance.
    const isFit = mappings.every(({ account_id, group_code }) => {
      const type = own.get(account_id);
      // A second mapping of the account finds nothing.
      own.delete(account_id);
      return type !== undefined && type === types.get(group_code);
    });
    if (!isFit) {
      refuse(422, 'GROUP_MAPPING', [
        'Each account of {business} can stand for one account of the group, of the same type.',
        { business: name },
      ]);
    }
  }
}

/**
 * The rowid grows with each insert, so the newest group comes first.
 */
export const listGroups = (call: Call, { limit, offset }: { limit: number; offset: number }): ConsolidationGroup[] =>
  call.book
    .all('SELECT * FROM server_consolidation_groups ORDER BY rowid DESC LIMIT ? OFFSET ?', [limit, offset])
    .map((row) => groupOf(call, row));

export function readGroup(call: Call, id: string): ConsolidationGroup {
  const row = call.book.get('SELECT * FROM server_consolidation_groups WHERE id = ?', [id]);
  return row ? groupOf(call, row) : refuse(404, 'GROUP_NOT_FOUND', 'There is no such group.');
}

const groupOf = ({ tenant }: Call, { id, terms, created_by, created_at }: SqlRow): ConsolidationGroup => ({
  id: String(id),
  currency: tenant.currency,
  ...(JSON.parse(String(terms)) as GroupTerms),
  created_by: String(created_by),
  created_at: String(created_at),
});
