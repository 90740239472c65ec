/*
 * Answers questions about the audit trail: a page of entries, the facets to filter by, and the
 * history of one record.
 */
import { auditMigration, auditNames, auditPrices } from '../business/audit.ts';
import { recordTrail, TRAIL, trailFacets } from '../business/audit-log.ts';
import { defineRoutes, get } from '../http/route.ts';

/** Who changed what, and when. */
export const migrations = [auditMigration, auditNames, auditPrices];

export default defineRoutes(
  get('/audit-logs', { query: TRAIL.query }, (call) => {
    // The query is spread last, so a limit that was asked for replaces the 50.
    const { rows: logs, total, page, pageSize: limit } = TRAIL.page(call, { limit: 50, ...call.query });
    // Without an offset in the query it follows from the page: page 3 with a limit of 50 starts at
    // (3 - 1) * 50 = 100.
    const { offset = (page - 1) * limit } = call.query;
    return { logs, pagination: { total, limit, offset } };
  }),
  get('/audit-logs/facets', trailFacets),
  get('/audit-logs/:entity/:id', (call) => recordTrail(call, call.params.entity, call.params.id)),
);
