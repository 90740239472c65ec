import { BY_ID, CORE, MODULES, type ModuleRecord } from '../../packages/accounting-core/modules.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { ModuleRow } from '../../public/shared/module-row.ts';
import { Misfit } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call, Reader } from '../http/route.ts';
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
  if (before.includes(PHARMACY) && !after.includes(PHARMACY) && sellsMedicines(book)) {
    refuse(409, 'MODULE_NEEDED', HAS_MEDICINES);
  }
  book.run('DELETE FROM server_modules');
  for (const id of after) book.run('INSERT INTO server_modules VALUES (?)', [id]);
  if (before.join() !== after.join()) {
    const told = (modules: string[]) => ({ modules: modules.join(', ') });
    recordChange(call, { entity: 'module', id: tenant.id, action: 'update', before: told(before), after: told(after) });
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
  if (module.id === PHARMACY && sellsMedicines(book)) return HAS_MEDICINES;
  const users = MODULES.filter(({ id, dependencies }) => enabled.includes(id) && dependencies.includes(module.id));
  return users.length > 0 ? `Needed by ${users.map(({ name }) => name).join(', ')}. Turn that off first.` : '';
}

const PHARMACY = 'pharmacy';
const HAS_MEDICINES = 'Medicines are registered. Archive them first.';

/**
 * Whether the business has medicines on its list. Without the module devices would sell them past their lots, and the server
 * could take none of these sales.
 */
const sellsMedicines = (book: SqliteLike): boolean =>
  book.get(
    'SELECT 1 FROM server_regulated_products r JOIN products p ON p.id = r.product_id WHERE p.active = 1 LIMIT 1',
  ) !== undefined;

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
