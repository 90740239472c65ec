/*
 * Lists the units in use among the goods that aren't deleted, each once and by name; goods without
 * a unit count under `USUAL_UNIT`.
 */
import { USUAL_UNIT } from '../../packages/shared/item-fields.ts';
import { defineRoutes, get } from '../http/route.ts';

export default defineRoutes(
  /** What the goods are counted in. */
  get('/units', ({ book, tenant }) =>
    book
      .all(
        `SELECT DISTINCT COALESCE(s.unit, '${USUAL_UNIT}') AS name FROM products p LEFT JOIN server_products s ON s.id = p.id
         WHERE p.tenant_id = ? AND p.sync_state <> 'deleted' ORDER BY name`,
        [tenant.id],
      )
      .map(({ name }) => ({ code: name, name })),
  ),
);
