import { BY_ID, CORE, MODULES, type ModuleRecord } from '../../packages/accounting-core/modules.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { ModuleRow } from '../../public/shared/module-row.ts';
import { Misfit } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call, Reader } from '../http/route.ts';
import { wake } from '../ledger/sync/listeners.ts';
import type { Migration } from '../store/migrations.ts';
import { recordChange } from './audit.ts';
import { BUSINESS_TYPES, USUAL_TYPE } from './business-types.ts';
import { storedSetting } from './settings.ts';

/** The ids of the modules that a business runs. Until somebody chooses, they follow what kind of business it is. */
export function enabledModules(book: SqliteLike): string[] {
  const chosen = book.all('SELECT id FROM server_modules').map(({ id }) => String(id));
  // A later release may have made one of them need others, which nobody has chosen.
  if (chosen.length > 0) return withDependencies(chosen);
  const type = storedSetting(book, 'business_type') ?? USUAL_TYPE;
  return withDependencies(BUSINESS_TYPES.find(({ id }) => id === type)?.recommends ?? []);
}

/** Makes these the business's modules, with all that they rest on, and gives the whole list. */
export function chooseModules(call: Call, ids: readonly string[]): string[] {
  const { book, tenant } = call;
  const before = enabledModules(book);
  const after = withDependencies(ids);
  for (const id of before) {
    const reason = !after.includes(id) && whyInUse(book, id);
    if (reason) refuse(409, 'MODULE_NEEDED', reason);
  }
  book.run('DELETE FROM server_modules');
  for (const id of after) book.run('INSERT INTO server_modules VALUES (?)', [id]);
  if (before.join() !== after.join()) {
    const told = (modules: string[]) => ({ modules: modules.join(', ') });
    recordChange(call, { entity: 'module', id: tenant.id, action: 'update', before: told(before), after: told(after) });
    wake(tenant.id, 'rights');
  }
  return after;
}

/** Switches a module off, unless another one rests on it. Its records stay. */
export function dropModule(call: Call, id: string): string[] {
  const enabled = enabledModules(call.book);
  const module = BY_ID.get(id) ?? refuse(404, 'MODULE_UNKNOWN', 'There is no such module.');
  const reason = whyNotOff(call.book, module, enabled);
  if (reason) refuse(409, 'MODULE_NEEDED', reason);
  return chooseModules(
    call,
    enabled.filter((other) => other !== id),
  );
}

/** Reads the name of a module that there is. */
export const moduleId: Reader<string> = (value) => {
  if (typeof value === 'string' && BY_ID.has(value)) return value;
  throw new Misfit('must be a module of this application');
};

/** All modules, for a person who may or may not switch them. */
export function listModules(book: SqliteLike, maySwitch: boolean): ModuleRow[] {
  const enabled = enabledModules(book);
  return MODULES.map((module) => {
    const enableReason = maySwitch ? '' : 'Ask the owner or an administrator to turn it on.';
    const disableReason =
      whyNotOff(book, module, enabled) || (maySwitch ? '' : 'Ask the owner or an administrator to turn it off.');
    return {
      id: module.id,
      name: module.name,
      description: module.description,
      core: module === CORE,
      enabled: enabled.includes(module.id),
      can_enable: !enableReason,
      can_disable: !disableReason,
      enable_reason: enableReason,
      disable_reason: disableReason,
      dependencies: module.dependencies,
    };
  });
}

function whyNotOff(book: SqliteLike, module: ModuleRecord, enabled: readonly string[]): string {
  if (module === CORE) return 'Every business needs it.';
  const inUse = whyInUse(book, module.id);
  if (inUse) return inUse;
  const users = MODULES.filter(({ id, dependencies }) => enabled.includes(id) && dependencies.includes(module.id));
  return users.length > 0 ? `Needed by ${users.map(({ name }) => name).join(', ')}. Turn that off first.` : '';
}

/** What must be settled before a module goes: nobody would find it any more. */
const IN_USE: Readonly<Record<string, readonly [query: string, reason: string]>> = {
  // Without the module devices would sell medicines past their lots, and the server could take none of these sales.
  pharmacy: [
    'SELECT 1 FROM server_regulated_products r JOIN products p ON p.id = r.product_id WHERE p.active = 1 LIMIT 1',
    'Medicines are registered. Archive them first.',
  ],
  restaurant: [
    "SELECT 1 FROM server_restaurant_orders WHERE status NOT IN ('settled', 'cancelled') LIMIT 1",
    'Guests have orders that are still open. Take their payment, or cancel them first.',
  ],
};

function whyInUse(book: SqliteLike, id: string): string {
  const [query, reason] = IN_USE[id] ?? [];
  return query && reason && book.get(query) ? reason : '';
}

function withDependencies(ids: readonly string[]): string[] {
  const all = new Set([CORE.id, ...ids]);
  for (const id of all) for (const needed of BY_ID.get(id)?.dependencies ?? []) all.add(needed);
  return inOrder([...all]);
}

const inOrder = (ids: readonly string[]) => MODULES.map(({ id }) => id).filter((id) => ids.includes(id));

export const modulesMigration: Migration = {
  id: '2026-12-26 modules',
  sql: 'CREATE TABLE server_modules (id TEXT PRIMARY KEY) WITHOUT ROWID',
};
