import type { IncomingHttpHeaders } from 'node:http';
import { Readable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { suspect } from '../store/damaged-book.ts';
import type { People } from '../store/people.ts';
import type { Session } from '../store/sessions.ts';
import { ASKED_FIRST, readBodies } from './bodies.ts';
import { checkBeforeUpload, perform, type Services } from './call.ts';
import { compress, shrinks, takesGzip } from './compression.ts';
import { bearerOf, tokenOf } from './cookie.ts';
import { answerError, isDamage } from './errors.ts';
import { checkOrigin } from './origin.ts';
import { refuse } from './refusal.ts';
import { goesOn, type Route } from './route.ts';
import { registerServiceReads } from './service-access.ts';
import { readUploads, type Upload } from './uploads.ts';

declare module 'fastify' {
  interface FastifyRequest {
    session: Session | undefined;
    begunAt: number;
  }
}

/** A smaller answer fits into the first packets as it is. */
const COMPRESSED_FROM = 1024;
/** How much one request may bring, unless its route names a `bodyLimit`. */
const BODY_LIMIT = 2 * 1024 * 1024;
/** Between two steps of something long, for those who came meanwhile. */
const LETS_PASS_MS = 20;
const STRANGERS_BODY_LIMIT = 64 * 1024;

/** Puts all routes under `/api`. Whatever else is asked for there gets an answer in JSON too. */
export function registerRoutes(app: FastifyInstance, routes: readonly Route[], services: Services): void {
  app.register(
    async (api) => {
      readBodies(api);
      api.decorateRequest('session', undefined);
      api.decorateRequest('begunAt', 0);
      api.setErrorHandler((error, request, answer) => {
        answerError(error, request, answer);
        if (isDamage(error) && request.session) {
          const file = services.businesses.fileOf(request.session.tenantId);
          console.error(`The book ${file} may be damaged. It is read through before anybody goes on with it.`);
          suspect(file);
        }
      });
      api.addHook('onRequest', async (request) => {
        request.begunAt = performance.now();
      });
      api.addHook('onSend', async (request, answer) => {
        if (services.hasDoor) {
          // The door uses the line again. If it closed here, a refusal would be lost that comes before the whole body was read.
          answer.removeHeader('connection');
          answer.raw.once('finish', () => request.raw.unpipe().resume());
        }
        answer.headers({
          // Devices learn from it that their own clock is wrong.
          date: new Date(services.now()).toUTCString(),
          'cache-control': 'no-store',
          'x-content-type-options': 'nosniff',
          'server-timing': `app;dur=${(performance.now() - request.begunAt).toFixed(1)}`,
          // With every figure that the costs of sales change, pages say that these are still to come.
          ...(request.session && {
            'x-costs': services.later.isWaitedFor(request.session.tenantId) ? 'waiting' : 'known',
          }),
        });
      });

      api.addHook('onSend', async (request, answer, content) => {
        const isLong = (typeof content === 'string' || Buffer.isBuffer(content)) && content.length > COMPRESSED_FROM;
        if (!isLong || !takesGzip(request.headers['accept-encoding'])) return content;
        if (answer.hasHeader('content-encoding') || !shrinks(String(answer.getHeader('content-type')))) return content;
        answer.header('content-encoding', 'gzip').removeHeader('content-length');
        return compress(content);
      });

      const register = (place: FastifyInstance, route: Route) => {
        const bodyLimit = route.bodyLimit ?? (route.who === 'anyone' ? STRANGERS_BODY_LIMIT : BODY_LIMIT);
        place.route({
          // By itself, the library makes a second route for HEAD, and takes as long over it.
          method: route.method === 'GET' ? ['GET', 'HEAD'] : route.method,
          url: route.path,
          bodyLimit,
          // Before the body is read: without a session nobody uploads anything.
          onRequest: async (request, answer) => {
            admit(request, route, services);
            if (bodyLimit > BODY_LIMIT) checkBeforeUpload(route, request, services);
            // Whoever takes the body in asks first whether it is wanted, and how long it may be.
            if (request.headers[ASKED_FIRST]) return answer.header(ASKED_FIRST, String(bodyLimit)).send('');
          },
          handler: async (request, answer) => {
            // The door gives it up after some seconds.
            if (route.isBrief) answer.raw.writeProcessing();
            let reply = await perform(route, request, services).finally(() => {
              if (route.isUpload) (request.body as Upload).drop();
            });
            while (!services.hasDoor && goesOn(reply.headers) && !request.raw.socket.destroyed) {
              await wait(LETS_PASS_MS);
              reply = await perform(route, request, services);
            }
            const { status, headers, body } = reply;
            // An answer to HEAD has no body. Left open, a stream of events would go on for ever.
            const isLeftOut = request.method === 'HEAD' && body instanceof Readable;
            if (isLeftOut) body.destroy();
            return answer
              .code(status)
              .headers({ 'content-type': 'application/json; charset=utf-8', ...headers })
              .send(isLeftOut ? undefined : body);
          },
        });
      };
      for (const route of routes.filter(({ isUpload }) => !isUpload)) register(api, route);
      await api.register(async (files) => {
        readUploads(files, services.businesses.newPassingFile);
        for (const route of routes.filter(({ isUpload }) => isUpload)) register(files, route);
      });
      registerServiceReads(api, routes, services);
      api.all('/*', async (request, answer) => {
        const phoneAsks = request.method === 'OPTIONS' && answer.hasHeader('access-control-allow-origin');
        if (phoneAsks) return answer.code(204).send();
        refuse(404, 'ROUTE_NOT_FOUND', 'This server does not offer that.');
      });
    },
    { prefix: '/api' },
  );
}

/**
 * Who may not go on with the books on their device either: their session was ended from elsewhere, or they were shut out of the
 * business. A session that nobody knows, after its time or a restore of this server's files, says nothing against anybody.
 */
function endedFor(
  headers: IncomingHttpHeaders,
  token: string | undefined,
  { sessions, staff }: People,
): string | undefined {
  const [tenantId, personId] = ['tenant', 'user'].map(
    (name) => headers[`x-kept-${name}`] ?? headers[`x-expected-${name}`],
  );
  return staff.isShutOut(String(tenantId), String(personId)) ? String(personId) : sessions.endedFor(token ?? '');
}

/** Finds who is calling. Refuses foreign pages, a missing session, and calls meant for another person or business. */
function admit(request: FastifyRequest, route: Route, { people, now, phoneOrigins }: Services): void {
  const { headers } = request;
  const phone = headers.origin !== undefined && phoneOrigins.includes(headers.origin);
  checkOrigin(headers, phoneOrigins);
  const bearer = bearerOf(request.headers);
  const token = phone ? bearer : tokenOf(request.headers);
  const session = people.sessions.find(token ?? '', new Date(now()));
  if (session?.carrier === (bearer ? 'bearer' : 'cookie')) request.session = session;
  if (route.who === 'anyone') return;
  if (!request.session) {
    refuse(401, 'AUTH_REQUIRED', 'Your session has ended. Sign in again.', {
      ended_for: endedFor(headers, token, people),
    });
  }
  const { personId, tenantId } = request.session;
  if ((headers['x-expected-user'] ?? personId) !== personId) {
    refuse(409, 'PERSON_CHANGED', 'This browser is signed in as somebody else now.');
  }
  if (route.anyBusiness || (headers['x-expected-tenant'] ?? tenantId) === tenantId) return;
  refuse(409, 'TENANT_CHANGED', 'Another business is open in this browser now.');
}
