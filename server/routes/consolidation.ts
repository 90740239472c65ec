/*
 * Adds up the reports of several businesses. A group names its chart, its members and how their
 * accounts map to that chart; a preview consolidates it for a period with eliminations, and a
 * paper saves such a result. Preview and paper share the same terms, so what was previewed can be
 * sent again for saving with the digests that are expected.
 */
import { SHORTEST_BASIS } from '../../public/shared/written-reasons.ts';
import { checkAccess } from '../business/access.ts';
import { day, digits, id, list, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, LISTS, post, type Reader } from '../http/route.ts';
import { amount } from '../ledger/amounts.ts';
import { consolidationMigration, createGroup, listGroups, readGroup } from '../ledger/consolidation/groups.ts';
import { chartOf, entitiesOf, tellEntity } from '../ledger/consolidation/members.ts';
import { consolidate, listPapers, readPaper, savePaper } from '../ledger/consolidation/papers.ts';

/** The figures of several businesses, added up for those who may read the reports of all of them. Nothing is posted. */

export const migrations = [consolidationMigration];

/** Why something is as it is, in a sentence. */
const basis = text(2000, { min: SHORTEST_BASIS });
const title = text(200, { min: 1 });
const code = text(60, { min: 1 });
/**
 * Exactly 64 hexadecimal digits in lower case, the written form of a SHA-256. Capitals are
 * refused, since digests are compared as text.
 */
const digest: Reader<string> = (value) => {
  if (!/^[0-9a-f]{64}$/.test(String(value))) throw new Misfit('must be a digest');
  return String(value);
};

/**
 * Limits the chart of the group and, separately, the mappings of each member.
 */
const ACCOUNTS = 5000;
/**
 * A group needs at least two members and takes up to twenty. The least and the greatest
 * `ownership_bps` are both 10,000, which is 100 %, so a business that is owned in part can't be a
 * member; this matches the one policy on offer.
 */
const group = record({
  id,
  title,
  policy: oneOf('wholly_owned_same_currency'),
  ownership_basis: basis,
  chart: list(record({ code, name: text(200), type: oneOf('Asset', 'Liability', 'Equity', 'Income', 'Expense') }), {
    min: 1,
    max: ACCOUNTS,
  }),
  members: list(
    record({
      tenant_id: id,
      ownership_bps: whole({ min: 10_000, max: 10_000 }),
      mappings: list(record({ account_id: id, group_code: code }), { max: ACCOUNTS }),
    }),
    { min: 2, max: 20 },
  ),
});

/**
 * A plain object and not yet a reader, so that the preview can use it alone and the paper can add
 * its own fields. An elimination has at least two lines, as one line can't balance.
 */
const terms = {
  from: day,
  to: day,
  eliminations: list(
    record({
      title,
      reason: basis,
      lines: list(record({ group_code: code, debit: amount, credit: amount }), { min: 2, max: 100 }),
    }),
    { max: 100 },
  ),
};
const paper = record({ ...terms, id, expected_source_digest: digest, expected_report_digest: digest, reason: basis });

const pages = record({ limit: optional(digits({ min: 1, max: 100 })), offset: optional(digits()) });
/**
 * Without any query this gives the first 20 from offset 0; `limit=50` alone gives 50 from the same
 * start.
 */
const pageOf = ({ limit = 20, offset = 0 }: ReturnType<typeof pages>) => ({ limit, offset });

export default defineRoutes(
  get('/consolidation/entities', (call) => entitiesOf(call).map(tellEntity)),
  get('/consolidation/entities/:id/chart', (call) => {
    // Looked up among the businesses that `entitiesOf` gives for this caller, so one outside that
    // list is answered as if it didn't exist.
    const entity = entitiesOf(call).find(({ tenant }) => tenant.id === call.params.id);
    if (!entity) refuse(404, 'ENTITY_NOT_FOUND', 'There is no such business in which you may read reports.');
    return { ...tellEntity(entity), accounts: chartOf(entity) };
  }),

  get('/consolidation/groups', { query: pages }, (call) => listGroups(call, pageOf(call.query))),
  get('/consolidation/groups/:id', (call) => readGroup(call, call.params.id)),
  post('/consolidation/groups', { body: group, bodyLimit: LISTS }, (call) => {
    // The id travels apart from the rest of the group, and is used again to read back what was
    // created.
    const { id: groupId, ...made } = call.body;
    createGroup(call, groupId, made);
    return readGroup(call, groupId);
  }),

  post('/consolidation/groups/:id/preview', { who: 'session', ownWrites: true, body: record(terms) }, (call) => {
    // Nothing is written, so the right to read the groups is enough.
    checkAccess(call.tenant, call.role, 'GET', '/consolidation/groups', undefined);
    // The group is read afresh for each preview; from the body come just the period and the
    // eliminations.
    return consolidate(call, readGroup(call, call.params.id), call.body);
  }),
  get('/consolidation/groups/:id/papers', { query: pages }, (call) =>
    listPapers(call, call.params.id, pageOf(call.query)),
  ),
  get('/consolidation/groups/:id/papers/:paper', (call) => readPaper(call, call.params.id, call.params.paper)),
  post('/consolidation/groups/:id/papers', { body: paper }, (call) => savePaper(call, call.params.id, call.body)),
);
