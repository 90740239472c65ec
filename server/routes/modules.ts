/*
 * Lists the modules of a business and switches them on and off. Any session may look, but both
 * changes go through switches first, which needs the permission to manage settings. The modules
 * themselves are chosen and dropped in the business layer.
 */
import { BUSINESS_TYPES } from '../business/business-types.ts';
import {
  chooseModules,
  dropModule,
  enabledModules,
  listModules,
  moduleId,
  modulesMigration,
} from '../business/modules.ts';
import { needPermission, permissionsOf } from '../business/roles.ts';
import { list, record } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';

export const migrations = [modulesMigration];

const switches = (role: string) =>
  needPermission(role, 'settings.manage', 'Only the owner or an administrator can switch modules.');

// Which modules there are is no secret to anybody in the business: the menus are drawn from it.
export default defineRoutes(
  get('/modules', { who: 'session' }, ({ book, role }) =>
    listModules(book, permissionsOf(role).includes('settings.manage')),
  ),
  get('/modules/available', { who: 'session' }, () => ({ business_types: BUSINESS_TYPES })),

  post(
    '/modules/enable',
    { who: 'session', body: record({ modules: list(moduleId, { min: 1, max: 50 }) }) },
    (call) => {
      const { book, role, body } = call;
      switches(role);
      // Must be read before chooseModules runs, for the answer compares the two states. The
      // modules already on are passed along, so that enabling one doesn't drop the rest. With A
      // on, B asked for and A, B and C as the result, also_enabled is C.
      const before = enabledModules(book);
      const enabled = chooseModules(call, [...before, ...body.modules]);
      return { enabled, also_enabled: enabled.filter((id) => !before.includes(id) && !body.modules.includes(id)) };
    },
  ),
  post('/modules/:id/disable', { who: 'session' }, (call) => {
    switches(call.role);
    return { enabled: dropModule(call, call.params.id) };
  }),
);
