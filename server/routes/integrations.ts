/*
 * Offers and withdraws service keys: the routes tell which scopes exist, list a tenant's keys,
 * issue and revoke them, and sum up how keys and webhooks stand. Issuing and revoking both leave
 * an audit entry through note. The stored keys feed two views: tellKey renames their times for the
 * list, and countKeys sorts them for the health route. The secret token leaves only in the answer
 * to the issue.
 */
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { ServiceCredential } from '../../public/services/integration-management-contract.ts';
import { KEY_DAYS, type ToldKeyDays } from '../../public/shared/service-key.ts';
import { recordChange } from '../business/audit.ts';
import { id, instant, list, oneOf, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { SERVICE_SCOPES } from '../http/service-access.ts';
import { isServed } from '../integrations/deliver-webhooks.ts';
import type { ServiceKey } from '../store/service-keys.ts';

/** The keys by which other software reads the business, and how it goes with them. */

const DAY_MS = 86_400_000;
/** A key may last this much longer than the limit, because the clock of the device may be ahead. */
const CLOCKS_DIFFER_MS = 5 * 60_000;

const scopes = list(oneOf(...Object.keys(SERVICE_SCOPES)), { min: 1, max: 4 });

export default defineRoutes(
  get('/integrations/credential-scopes', () => ({
    read_only: true,
    maximum_lifetime_days: KEY_DAYS,
    scopes: SERVICE_SCOPES,
  })),
  get('/integrations/credentials', ({ people, tenant }) => people.serviceKeys.list(tenant.id).map(tellKey)),

  // The answer holds the key, so it isn't kept for a repeat as others are.
  post(
    '/integrations/credentials',
    { ownWrites: true, body: record({ id, name: text(100, { min: 1 }), scopes, expires_at: instant }) },
    (call) => {
      const { people, session, now, body, book } = call;
      const wait = Date.parse(body.expires_at) - now.getTime();
      // An expiry that is now or past is refused, and so is one beyond the limit plus the clock
      // allowance. With KEY_DAYS at 90 that is 7,776,000,000 + 300,000 ms, so 90 days and 4
      // minutes passes and 90 days and 6 minutes doesn't.
      if (wait <= 0 || wait > KEY_DAYS * DAY_MS + CLOCKS_DIFFER_MS) {
        refuse(422, 'INVALID_EXPIRY', 'A service key expires within 90 days.' satisfies ToldKeyDays);
      }
      const { expires_at: expiresAt, ...asked } = body;
      // The key and its audit entry belong to one transaction. The entry gets the scopes and the
      // expiry, but not the token.
      const token = book.transaction(() => {
        const key = people.serviceKeys.issue({ ...asked, expiresAt }, session, now);
        note(call, body, 'create', { scopes: body.scopes.join(' '), expires_at: expiresAt });
        return key;
      });
      return { ...body, token };
    },
  ),

  post('/integrations/credentials/:id/revoke', { body: record({ reason: text(500, { min: 1 }) }) }, (call) => {
    const { people, tenant, params, body, now } = call;
    // The search covers the caller's own tenant alone, so the id of another tenant's key gets the
    // same 404 as an unknown one.
    const known = people.serviceKeys.list(tenant.id).find((key) => key.id === params.id);
    if (!known) refuse(404, 'SERVICE_KEY_NOT_FOUND', 'There is no such service key.');
    // Noted only while the key is still unrevoked, hence before the call of revoke. A repeat adds
    // no second entry.
    if (!known.revokedAt) note(call, known, 'update', { revoked: true, reason: body.reason });
    return { id: known.id, revoked_at: people.serviceKeys.revoke(tenant.id, known.id, now)?.revokedAt };
  }),

  get('/integrations/health', ({ people, tenant, now }) => {
    const served = people.webhooks.list(tenant.id).filter((webhook) => isServed(people, tenant, webhook));
    return {
      schema_version: 1,
      webhooks: {
        active_endpoints: served.length,
        active_full_payload_endpoints: served.filter(({ payloadMode }) => payloadMode === 'full').length,
        ...people.webhooks.health(tenant.id, now),
      },
      credentials: countKeys(people.serviceKeys.list(tenant.id), now.getTime()),
    };
  }),
);

function note(call: Call, { id, name }: Pick<ServiceKey, 'id' | 'name'>, action: 'create' | 'update', after: object) {
  recordChange(call, { entity: 'service_key', id, action, reference: name, after: { ...after } });
}

const tellKey = ({ createdAt, expiresAt, revokedAt, ...key }: ServiceKey): ReadAs<ServiceCredential> => ({
  ...key,
  created_at: createdAt,
  expires_at: expiresAt,
  revoked_at: revokedAt,
});

/**
 * Unexpired, expired and revoked add up to the number of keys; a revoked key counts as revoked
 * even if it has expired too. Of five keys with one revoked, one past its expiry and one ending in
 * three days, the counts are 3 unexpired, 1 of them within seven days, 1 expired and 1 revoked.
 */
function countKeys(keys: readonly ServiceKey[], now: number) {
  const usable = keys.filter(({ revokedAt }) => !revokedAt);
  const left = usable.map(({ expiresAt }) => Date.parse(expiresAt) - now).filter((time) => time > 0);
  return {
    unrevoked_unexpired: left.length,
    expires_within_7_days: left.filter((time) => time <= 7 * DAY_MS).length,
    expired: usable.length - left.length,
    revoked: keys.length - usable.length,
  };
}
