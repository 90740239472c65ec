import { isDeepStrictEqual } from 'node:util';
import { BY_ID, CORE } from '../../packages/accounting-core/modules.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import {
  BUSINESS_FEATURES,
  type CapabilityPolicy,
  capabilityRefusal,
  EMPTY_CAPABILITY_POLICY,
  featureOfKey,
  GROUNDS,
  requestCapabilityKeys,
} from '../../public/shared/business-capabilities.ts';
import type { Reason } from '../../public/shared/fill-message.ts';
import { ROLES } from '../../public/shared/roles.ts';
import { Misfit } from '../http/read.ts';
import { Refusal, refuse } from '../http/refusal.ts';
import type { Tenant } from '../store/businesses.ts';
import type { Migration } from '../store/migrations.ts';
import { enabledModules } from './modules.ts';
import { CATALOGUE_KEYS, KNOWN_KEYS, roleHolds, routePermission } from './rights.ts';
import { needPermission, notAllowed } from './roles.ts';

/** What the business switched off and denied to its roles. */
export function policyOf({ book }: { book: SqliteLike }): CapabilityPolicy {
  const row = book.get('SELECT policy FROM server_policy');
  return row ? (JSON.parse(String(row.policy)) as CapabilityPolicy) : EMPTY_CAPABILITY_POLICY;
}

/** Refuses a request that the role, the business's policy or its choice of modules doesn't allow. */
export function checkAccess(tenant: Tenant, role: string, method: string, path: string, body: unknown): void {
  const keys = requestCapabilityKeys(method, path, body);
  if (method === 'GET' && GROUNDS.test(path)) needHeld(role, keys);
  else checkKeys(tenant, role, keys);
  if (method !== 'GET') checkPolicy(tenant, role, keys.flatMap(keyInCatalogue));
  const permission = routePermission(method, path);
  if (permission) needPermission(role, permission);
  const modules = enabledModules(tenant.book);
  const shut = keys.find((key) => !moduleOpens(modules, key, path));
  if (shut)
    refuseOff([
      'The {name} module is not enabled for this business.',
      { name: [String(BY_ID.get(moduleOf(shut))?.name)] },
    ]);
}

interface Caller {
  readonly tenant: Tenant;
  readonly role: string;
}

/** Whether the caller may read what this path shows. */
export const mayRead = ({ tenant, role }: Caller, path: string): boolean =>
  passes(() => checkAccess(tenant, role, 'GET', path, undefined));

/** Whether the caller may do what these keys stand for. */
export const mayDo = ({ tenant, role }: Caller, ...keys: readonly string[]): boolean =>
  passes(() => checkKeys(tenant, role, keys));

function passes(check: () => void): boolean {
  try {
    check();
    return true;
  } catch (error) {
    if (error instanceof Refusal) return false;
    throw error;
  }
}

/** Refuses keys that the role doesn't hold or the policy withholds. */
export function checkKeys(tenant: Tenant, role: string, keys: readonly string[]): void {
  needHeld(role, keys);
  checkPolicy(tenant, role, keys);
}

function needHeld(role: string, keys: readonly string[]): void {
  if (!keys.every((key) => roleHolds(role, key))) refuse(403, 'FORBIDDEN', notAllowed(role));
}

/** Refuses keys that the business has switched off or denied to the role. */
export function checkPolicy(tenant: Tenant, role: string, keys: readonly string[]): void {
  const policy = policyOf(tenant);
  // To the owner nothing is denied: what the policy refuses even them is switched off.
  const off = keys.find((key) => capabilityRefusal(policy, 'owner', [key]));
  if (off) {
    const feature = BUSINESS_FEATURES.find(({ id }) => id === featureOfKey(off));
    refuseOff(['{name}: switched off for this business. What was recorded stays.', { name: [feature?.label ?? off] }]);
  }
  if (!capabilityRefusal(policy, role, keys)) return;
  const others = keys.filter((key) => !FIELD_RIGHTS[key]);
  const field = capabilityRefusal(policy, role, others) ? undefined : keys.find((key) => FIELD_RIGHTS[key]);
  refuse(403, 'FORBIDDEN', (field && FIELD_RIGHTS[field]) || notAllowed(role));
}

export const ENTER_OPENINGS = 'accounting.opening.create';

/** Rights to one field of a form: without its name nobody would know what else to enter. */
const FIELD_RIGHTS: Readonly<Record<string, string>> = {
  'sales.discounts.create':
    'Your role may not give discounts. Take the discount off, or ask the owner or an administrator.',
  [ENTER_OPENINGS]:
    'Your role may not enter opening balances. Leave the opening balance out, or ask the owner or an administrator.',
};

/** Whether the role may look at what this path shows, or is kept from it by the business's policy. */
export function mayView(tenant: Tenant, role: string, path: string, record: unknown): boolean {
  const keys = requestCapabilityKeys('GET', path, record);
  return (
    role === 'owner' || (keys.every((key) => roleHolds(role, key)) && !capabilityRefusal(policyOf(tenant), role, keys))
  );
}

/**
 * The answer for what the business doesn't use. Not a 403: the device takes that for a lost right and ends its offline
 * work. The screens know by this code that they can go on without.
 */
function refuseOff(reason: Reason): never {
  refuse(409, 'MODULE_NOT_ENABLED', reason);
}

/** Every capability key that the role may use. Modules don't count: a page asks before it offers to switch one on. */
export function allowedKeys(tenant: Tenant, role: string): string[] {
  const policy = policyOf(tenant);
  const neededFor = (key: string) => (/\.(view|print|export)$/.test(key) ? [key] : [key, ...keyInCatalogue(key)]);
  return KNOWN_KEYS.filter((key) => roleHolds(role, key) && !capabilityRefusal(policy, role, neededFor(key)));
}

/** Keeps a new policy. What rests on a feature that is off is off too. */
export function savePolicy(tenant: Tenant, wanted: CapabilityPolicy): CapabilityPolicy {
  const current = policyOf(tenant);
  const off = new Set(wanted.disabled);
  for (const { id, label, mandatory, requires } of BUSINESS_FEATURES) {
    if (mandatory && off.has(id)) refuse(422, 'FEATURE_REQUIRED', ["{label} can't be turned off.", { label }]);
    if (requires.some((one) => wanted.disabled.includes(one))) off.add(id);
  }
  const policy: CapabilityPolicy = {
    version: 1,
    revision: wanted.revision + 1,
    disabled: BUSINESS_FEATURES.map(({ id }) => id).filter((id) => off.has(id)),
    role_denied: Object.fromEntries(
      ROLES.filter((role) => role !== 'owner').flatMap((role) => {
        const denied = CATALOGUE_KEYS.filter((key) => wanted.role_denied[role]?.includes(key));
        return denied.length > 0 ? [[role, denied]] : [];
      }),
    ),
  };
  // It was saved before, and its answer got lost.
  if (isDeepStrictEqual(policy, current)) return current;
  if (wanted.revision !== current.revision) {
    refuse(409, 'POLICY_REVISION_CONFLICT', 'Somebody else changed these selections meanwhile.');
  }
  tenant.book.run('INSERT INTO server_policy VALUES (1, ?) ON CONFLICT DO UPDATE SET policy = excluded.policy', [
    JSON.stringify(policy),
  ]);
  return policy;
}

/** Reads a policy that a screen sends back. */
export function readPolicy(value: unknown): CapabilityPolicy {
  if (typeof value !== 'object' || value === null) throw new Misfit('must be a policy');
  const { revision, disabled, role_denied: denied } = value as Record<string, unknown>;
  if (!Number.isSafeInteger(revision)) throw new Misfit('must be a whole number', ['revision']);
  if (!isTexts(disabled)) throw new Misfit('must be a list of features', ['disabled']);
  if (typeof denied !== 'object' || denied === null || !Object.values(denied).every(isTexts)) {
    throw new Misfit('must be lists of rights by role', ['role_denied']);
  }
  return { version: 1, revision: Number(revision), disabled, role_denied: denied as CapabilityPolicy['role_denied'] };
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');

/** The modules behind the requests that no feature of the catalogue covers. */
const TOOL_MODULES: Readonly<Record<string, string>> = {
  'tools.boms': 'manufacturing',
  'tools.budget-plans': 'advanced-accounting',
  'tools.calendar': 'appointments',
  'tools.delivery-notes': 'purchasing',
  'tools.production-completions': 'manufacturing',
  'tools.reorder': 'inventory',
  'tools.work-centers': 'manufacturing',
};

/** What people switch and narrow under another name than that of its path. */
const IN_CATALOGUE: Readonly<Record<string, string>> = {
  'reports.statement-notes': 'accounting.statementNotes',
  'tools.boms': 'manufacturing.bom',
  'tools.budget-plans': 'accounting.budgets',
  'tools.credit-notes': 'sales.returns',
  'tools.production-completions': 'operations.manufacturing',
  'tools.recurring-bills': 'accounting.recurring',
  'tools.recurring-invoices': 'accounting.recurring',
  'tools.work-centers': 'operations.manufacturing',
};

function keyInCatalogue(key: string): string[] {
  const feature = IN_CATALOGUE[featureOfKey(key)];
  return feature ? [feature + key.slice(key.lastIndexOf('.'))] : [];
}

const MODULE_OF = new Map([
  ...BUSINESS_FEATURES.map(({ id, module }) => [id, module] as const),
  ...Object.entries(TOOL_MODULES),
]);
const moduleOf = (key: string) => MODULE_OF.get(featureOfKey(key)) ?? CORE.id;

/** Requests that another module opens as well. */
const SIDE_DOORS: readonly { module: string; key: RegExp; path?: RegExp }[] = [
  // Every document form reads these, also where no stock is kept.
  { module: 'core', key: /^(catalog\.(products|categories|units)|inventory\.visibility)\.view$/ },
  { module: 'core', key: /^purchases\./, path: /^\/((recurring-)?bills|suppliers)(\/|$)/ },
  // Every business may enter what it owns and whom it employs; the modules do more with them.
  { module: 'core', key: /^(accounting\.assets|payroll\.employees)\.create$/, path: /^\/(fixed-assets|employees)$/ },
  // Who makes goods begins here, and switches the module on.
  { module: 'core', key: /^operations\.manufacturing\./, path: /^\/manufacturing\/(settings|enable)$/ },
  { module: 'services', key: /^operations\.workshop\./, path: /^\/jobs(\/|$)/ },
];

const moduleOpens = (modules: readonly string[], key: string, path: string) =>
  modules.includes(moduleOf(key)) ||
  SIDE_DOORS.some((door) => modules.includes(door.module) && door.key.test(key) && (door.path?.test(path) ?? true));

export const policyMigration: Migration = {
  id: '2026-12-26 policy',
  sql: 'CREATE TABLE server_policy (only_row INTEGER PRIMARY KEY CHECK (only_row = 1), policy TEXT NOT NULL)',
};
