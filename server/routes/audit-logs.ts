import { auditMigration, auditNames, auditPrices } from '../business/audit.ts';
import { recordTrail, TRAIL, trailFacets } from '../business/audit-log.ts';
import { defineRoutes, get } from '../http/route.ts';

/** Who changed what, and when. */
export const migrations = [auditMigration, auditNames, auditPrices];

export default defineRoutes(
  get('/audit-logs', { query: TRAIL.query }, (call) => {
    const { page = 1, pageSize = 50, limit = pageSize, offset = (page - 1) * limit } = call.query;
    const { rows: logs, total } = TRAIL.page(call, { ...call.query, limit, offset });
    return { logs, pagination: { total, limit, offset } };
  }),
  get('/audit-logs/facets', trailFacets),
  get('/audit-logs/:entity/:id', (call) => recordTrail(call, call.params.entity, call.params.id)),
);
