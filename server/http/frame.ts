/*
 * Mounts a table of routes on a Fastify instance, with the hooks, body parsing and error answers
 * they share. For each of them `admit` runs first and works from the headers alone; then the body
 * is unpacked and parsed, and `perform` works out the answer. The session that `admit` finds
 * travels on the request itself. A refusal at any of these steps ends the request through the
 * error handler.
 */
import { createGunzip } from 'node:zlib';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import type { Session } from '../store/sessions.ts';
import { perform, type Services } from './call.ts';
import { readCookie } from './cookie.ts';
import { answerError } from './errors.ts';
import { checkOrigin } from './origin.ts';
import { refuse } from './refusal.ts';
import type { Route } from './route.ts';

declare module 'fastify' {
  interface FastifyRequest {
    session: Session | undefined;
  }
}

/**
 * In bytes, for routes that set no limit of their own.
 */
const BODY_LIMIT = 8 * 1024 * 1024;
const STRANGERS_BODY_LIMIT = 64 * 1024;

/** Puts all routes under `/api`. Whatever else is asked for there gets an answer in JSON too. */
export function registerRoutes(app: FastifyInstance, routes: readonly Route[], services: Services): void {
  app.register(
    async (api) => {
      readBodies(api);
      // Declares the property before any request arrives, so that each request starts without a
      // session until `admit` sets one.
      api.decorateRequest('session', undefined);
      api.setErrorHandler(answerError);
      api.addHook('onSend', async (_request, answer) => {
        answer.headers({ 'cache-control': 'no-store', 'server-timing': `app;dur=${answer.elapsedTime.toFixed(1)}` });
      });

      for (const route of routes) {
        api.route({
          method: route.method,
          url: route.path,
          bodyLimit: route.bodyLimit ?? (route.who === 'anyone' ? STRANGERS_BODY_LIMIT : BODY_LIMIT),
          // Before the body is read: without a session nobody uploads anything.
          onRequest: async (request) => admit(request, route, services),
          handler: async (request, answer) => {
            const { status, headers, body } = await perform(route, request, services);
            return answer
              .code(status)
              .headers({ 'content-type': 'application/json; charset=utf-8', ...headers })
              .send(body);
          },
        });
      }
      // `admit` is bound to each route above, so it doesn't run here. A browser's preflight gets
      // its 204 only if the header that allows its origin has been set by now.
      api.all('/*', async (request, answer) => {
        const phoneAsks = request.method === 'OPTIONS' && answer.hasHeader('access-control-allow-origin');
        if (phoneAsks) return answer.code(204).send();
        refuse(404, 'ROUTE_NOT_FOUND', 'This server does not offer that.');
      });
    },
    { prefix: '/api' },
  );
}

/** Finds who is calling, and refuses whoever may not even ask. */
function admit(request: FastifyRequest, route: Route, { people, now, phoneOrigins }: Services): void {
  const { headers } = request;
  const phone = headers.origin !== undefined && phoneOrigins.includes(headers.origin);
  if (route.method !== 'GET') checkOrigin(headers, phoneOrigins);
  const bearer = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1];
  // A cookie counts only if the request has no bearer token and doesn't come from a phone origin.
  const cookie = phone || bearer ? undefined : readCookie(headers.cookie);
  const session = people.sessions.find(bearer ?? cookie ?? '', new Date(now()));
  // A session counts only by the way it was issued for: the token of a cookie session sent as a
  // bearer token leaves the request without one.
  if (session?.carrier === (bearer ? 'bearer' : 'cookie')) request.session = session;
  // Open routes stop here, after the lookup, so they still see the session of a caller who has
  // one.
  if (route.who === 'anyone') return;
  if (!request.session) refuse(401, 'AUTH_REQUIRED', 'Your session has ended. Sign in again.');
  const expected = headers['x-expected-tenant'];
  if (expected === undefined || expected === request.session.tenantId) return;
  refuse(409, 'TENANT_CHANGED', 'Another business is open in this browser. Reload the page to continue.');
}

/** JSON, plain or compressed. An empty body is none, whatever its content type says. */
function readBodies(api: FastifyInstance): void {
  const parse = api.getDefaultJsonParser('error', 'error');
  api.removeAllContentTypeParsers();
  api.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) =>
    body === '' ? done(null, undefined) : parse(request, String(body), done),
  );
  api.addHook('preParsing', async (request, _answer, payload) => {
    const encoding = request.headers['content-encoding'] ?? 'identity';
    if (encoding === 'identity') return payload;
    if (encoding !== 'gzip') refuse(415, 'UNSUPPORTED_CONTENT', 'This server reads plain and gzip content only.');
    // Fastify compares this count with Content-Length, which measures the compressed bytes: 1,000
    // bytes that unpack to 9,000 must count as 1,000 here.
    const plain = Object.assign(createGunzip(), { receivedEncodedLength: 0 });
    payload.on('data', (chunk: Buffer) => {
      plain.receivedEncodedLength += chunk.length;
    });
    // `pipe` doesn't pass errors on; without this, a broken upload would leave the reader of
    // `plain` waiting.
    payload.on('error', (error) => plain.destroy(error));
    return payload.pipe(plain);
  });
}
