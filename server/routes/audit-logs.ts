import { readTrail, recordTrail, trailFacets } from '../business/audit-log.ts';
import { day, digits, optional, record, text } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';

const word = optional(text(100));

const query = record({
  entity_type: word,
  action: word,
  user_id: word,
  q: word,
  start_date: optional(day),
  end_date: optional(day),
  limit: optional(digits({ min: 1, max: 500 })),
  offset: optional(digits()),
});

/** Who changed what, and when. */
export default defineRoutes(
  get('/audit-logs', { query }, (call) => {
    const { limit = 50, offset = 0, ...filter } = call.query;
    return readTrail(call, filter, { limit, offset });
  }),
  get('/audit-logs/facets', trailFacets),
  get('/audit-logs/:entity/:id', (call) => recordTrail(call, call.params.entity, call.params.id)),
);
