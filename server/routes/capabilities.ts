/*
 * Tells pages what a person may do, and lets those who manage settings change which features and
 * role rights are switched off. The access route answers for anybody with a session, while the
 * other two first pass through configures. A change is compared with the present policy before it
 * is saved, and then recorded with both states.
 */
import {
  BUSINESS_FEATURES,
  CAPABILITY_ACTIONS,
  type CapabilityPolicy,
} from '../../public/shared/business-capabilities.ts';
import { ROLES } from '../../public/shared/roles.ts';
import { allowedKeys, checkKeys, policyMigration, policyOf, readPolicy, savePolicy } from '../business/access.ts';
import { recordChange } from '../business/audit.ts';
import { enabledModules } from '../business/modules.ts';
import { CATALOGUE_KEYS, KNOWN_KEYS, roleHolds } from '../business/rights.ts';
import { needPermission, permissionsOf } from '../business/roles.ts';
import { optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, put } from '../http/route.ts';

export const migrations = [policyMigration];

const configures = (role: string) =>
  needPermission(role, 'settings.manage', 'Only the owner or an administrator can change features and roles.');

const oneAction = record({ feature: optional(text(100)), action: optional(text(20)) });

export default defineRoutes(
  // What the person may do here; or, for a document about to be printed or exported, whether this one action is allowed.
  get('/capabilities/access', { who: 'session', query: oneAction }, ({ tenant, role, query }) => {
    // Sending either half asks about one action. If the other half is missing, the key ends or
    // begins with "undefined", which isn't a known key, so the answer is 422 and not the whole
    // list.
    const { feature, action } = query;
    if (feature !== undefined || action !== undefined) {
      const key = `${feature}.${action}`;
      if (!KNOWN_KEYS.includes(key)) refuse(422, 'CAPABILITY_UNKNOWN', 'There is no such feature or action.');
      // Refusal happens inside checkKeys, so the line after it is reached only for an allowed
      // action.
      checkKeys(tenant, role, [key]);
      return { allowed: true };
    }
    return { allowed: allowedKeys(tenant, role), policy: policyOf(tenant), permissions: permissionsOf(role), role };
  }),

  get('/capabilities', { who: 'session' }, ({ tenant, book, role }) => {
    configures(role);
    return {
      catalogue: BUSINESS_FEATURES.map(({ paths: _, ...feature }) => ({ ...feature, actions: CAPABILITY_ACTIONS })),
      policy: policyOf(tenant),
      role_compatibility: Object.fromEntries(
        ROLES.map((one) => [one, CATALOGUE_KEYS.filter((key) => roleHolds(one, key))]),
      ),
      modules: enabledModules(book),
    };
  }),

  put('/capabilities', { who: 'session', stepUp: true, body: readPolicy }, (call) => {
    configures(call.role);
    // Read before saving, because both the owner check and the audit record need the policy as it
    // was.
    const before = policyOf(call.tenant);
    needOwner(call, before);
    const policy = savePolicy(call.tenant, call.body);
    // Both states go through this function, so the record compares like with like: lists and
    // objects become plain text.
    const told = ({ disabled, role_denied }: typeof policy) => ({
      disabled: disabled.join(', '),
      role_denied: JSON.stringify(role_denied),
    });
    const { id } = call.tenant;
    recordChange(call, { entity: 'access', id, action: 'update', before: told(before), after: told(policy) });
    return { policy };
  }),
);

/** Refuses administrators who would give themselves back a right that the owner has taken from them. */
function needOwner({ role, body }: Call & { readonly body: CapabilityPolicy }, present: CapabilityPolicy): void {
  // Compares what is denied to the sender's own role, now and in the new policy. If A and B are
  // denied now, sending only A would give B back and is refused; sending A, B and C passes, since
  // it takes more away. Keys outside the catalogue don't count, and a role without an entry has
  // nothing denied.
  const [kept, taken] = [body, present].map(({ role_denied }) => role_denied[role] ?? []);
  if (role === 'owner' || taken?.every((key) => kept?.includes(key) || !CATALOGUE_KEYS.includes(key))) return;
  refuse(403, 'OWNER_REQUIRED', 'Only an owner can give administrators a right back.');
}
