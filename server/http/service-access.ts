import type { FastifyInstance, FastifyRequest } from 'fastify';
import { checkPolicy } from '../business/access.ts';
import { perform, type Services } from './call.ts';
import { refuse } from './refusal.ts';
import type { Route } from './route.ts';

/** What other software may read with a key, by the scopes of the key. Beyond that, it sees no more than the role it works for. */
export const SERVICE_SCOPES: Readonly<Record<string, readonly string[]>> = {
  'reports.read': ['/ledger/trial-balance', '/ledger/balance-sheet', '/ledger/pl', '/ledger/gl/:id'],
  'products.read': ['/products', '/products/:id'],
  'parties.read': ['/parties', '/parties/:id'],
  'webhooks.read': ['/webhooks', '/webhooks/deliveries'],
};

const MINUTE_MS = 60_000;
const limitOf = (path: string) => (path.startsWith('/ledger/') ? 60 : 600);

/** Answers software that sends a service key, under `/v1`. It reads these paths, and nothing else is there for it. */
export function registerServiceReads(api: FastifyInstance, routes: readonly Route[], services: Services): void {
  const count = countRequests();

  const keyHolder = (request: FastifyRequest) => {
    const now = new Date(services.now());
    const key = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? '')?.[1];
    const holder = key && services.people.serviceKeys.find(key, now);
    if (!holder) refuse(401, 'SERVICE_KEY_INVALID', 'Send a service key that is neither expired nor revoked.');
    // With the integrations switched off no key reads anything, not even an owner's.
    checkPolicy(services.businesses.openBusiness(holder.session.tenantId), 'owner', ['data.integrations.view']);
    return holder;
  };

  api.register(
    async (reads) => {
      for (const [scope, paths] of Object.entries(SERVICE_SCOPES)) {
        for (const path of paths) {
          const route = routes.find((one) => one.method === 'GET' && one.path === path);
          if (!route) throw new Error(`A service key reads ${path}, which no family answers`);
          reads.get(path, async (request, answer) => {
            const { session, scopes } = keyHolder(request);
            if (!scopes.includes(scope)) refuseScope();
            count(session.id, limitOf(path), services.now());
            request.session = session;
            const { status, headers, body } = await perform(route, request, services);
            return answer
              .code(status)
              .headers({ 'content-type': 'application/json; charset=utf-8', ...headers })
              .send(body);
          });
        }
      }
      reads.all('/*', async (request) => {
        keyHolder(request);
        refuseScope();
      });
    },
    { prefix: '/v1' },
  );
}

function refuseScope(): never {
  refuse(403, 'INTEGRATION_SCOPE_DENIED', 'This service key may not do that.');
}

/** Refuses a key that asks more often than it may in a minute, for reports and for all else. */
function countRequests() {
  const asked = new Map<string, { count: number; readonly until: number }>();
  return (keyId: string, limit: number, now: number): void => {
    const subject = `${keyId} ${limit}`;
    const known = asked.get(subject);
    const window =
      known && Math.abs(known.until - now) <= MINUTE_MS && known.until > now
        ? known
        : { count: 0, until: now + MINUTE_MS };
    if (window.count >= limit) {
      const retry_after = Math.ceil((window.until - now) / 1000);
      refuse(429, 'RATE_LIMITED', 'This service key asks too often. Wait as long as Retry-After says.', {
        retry_after,
      });
    }
    window.count += 1;
    asked.set(subject, window);
  };
}
