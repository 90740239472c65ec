import type { ChildProcess } from 'node:child_process';
import { statSync } from 'node:fs';
import {
  Agent,
  request as ask,
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type RequestListener,
} from 'node:http';
import type { Socket } from 'node:net';
import { join } from 'node:path';
import { finished, pipeline, Readable } from 'node:stream';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import fastify, { type FastifyRequest } from 'fastify';
import { addressOf, networkOf } from '../http/address.ts';
import { ASKED_FIRST } from '../http/bodies.ts';
import { readCookie, tokenOf } from '../http/cookie.ts';
import { answerError } from '../http/errors.ts';
import { HTTP_TERMS, listenAt } from '../http/listen.ts';
import { phoneAccess } from '../http/origin.ts';
import { Refusal, refuse } from '../http/refusal.ts';
import { goesOn, LISTS } from '../http/route.ts';
import { registerSupport, type SiteFacts } from '../http/site-facts.ts';
import { registerVisits } from '../http/site-visits.ts';
import { registerStatic } from '../http/static.ts';
import { openEvents } from '../ledger/sync/events.ts';
import { type News, wake } from '../ledger/sync/listeners.ts';
import { openDataFolder } from '../store/data-folder.ts';
import { createPeople, type People } from '../store/people.ts';
import { clearAfter, workplaceOf } from '../store/workplace.ts';
import { type ClerksErrand, openClerks } from './clerks.ts';
import { type Held, openHold } from './hold.ts';
import { GUESTS, isStranger, STRANGERS } from './lines.ts';

export interface DoorOptions {
  readonly dataDir: string;
  readonly webRoot: string;
  readonly port: number;
  readonly phoneOrigins: readonly string[];
  readonly site: SiteFacts;
  /** Starts a clerk: a process of its own that runs the book server (`startServer`) under this name. */
  readonly startClerk: (name: string) => ChildProcess;
}

/** They last for as long as a page is open, so no clerk has them in hand. */
const EVENTS = '/api/sync/events';
/** How long somebody may take to send a request: the books of years need it on a slow line. */
const UPLOAD_MS = 15 * 60_000;
/** After so long without a byte the connection counts as broken. */
const SILENT_MS = 30_000;
/** A proxy closes a line sooner that nobody uses. One that is closed here could be the one on which a sale is just coming. */
const IDLE_MS = 72_000;
/** Nobody has more requests on one line that wait for an answer. A browser has one. */
const MOST_ON_LINE = 100;
/** A clerk says how long a body may be that is longer than this, before it is taken in. */
const SHORT_BODY = 64 * 1024;
/** To post so much, or to go through such a book, takes about a quarter of a second. */
const MUCH = 256 * 1024;
const LARGE_BOOK = 16 * 1024 ** 2;

/**
 * The process that people reach. It takes requests in, has clerks do them one at a time, and gives out the answers; it opens no
 * book. So it is there for all, whatever happens to a clerk. `hold.ts` keeps what is sent until it is whole, `lines.ts` settles whose
 * turn it is, `clerks.ts` has the processes that do it.
 */
export async function openDoor({ dataDir, webRoot, port, phoneOrigins, site, startClerk }: DoorOptions) {
  const folder = openDataFolder(dataDir);
  const people = createPeople(folder.people, folder.secrets);
  const hold = openHold(workplaceOf(folder.businesses, 'door'));
  const clerks = openClerks({
    start: startClerk,
    clearAfter: (name, isSuspect) => clearAfter(folder.businesses, name, isSuspect),
    hear(message) {
      const { tenantId, news } = message as { tenantId: string; news: News };
      wake(tenantId, news);
    },
  });
  // Nobody here waits for what a clerk writes, nor for the disk: it only counts visits.
  folder.people.exec('PRAGMA busy_timeout = 0; PRAGMA synchronous = NORMAL');
  const agent = new Agent({ keepAlive: true });
  const app = fastify({
    ...HTTP_TERMS,
    serverFactory: (answer) =>
      createServer({ requestTimeout: UPLOAD_MS, keepAliveTimeout: IDLE_MS }, cutOffFloods(answer)),
  });
  app.addHook('onRequest', async (request, answer) => {
    answer.headers(phoneAccess(request.headers, phoneOrigins));
  });
  app.get('/healthz', async () => ({ status: 'ok' }));
  registerSupport(app, site);
  registerVisits(app, { file: folder.people, hasPage: registerStatic(app, webRoot, site), now: Date.now });

  app.register(async (api) => {
    api.setErrorHandler(answerError);
    api.removeAllContentTypeParsers();
    // It is taken in below, once it is known how long it may be.
    api.addContentTypeParser('*', (_request, content, done) => done(null, content));
    api.get<{ Querystring: { ticket?: string } }>(EVENTS, { exposeHeadRoute: false }, async ({ query }, answer) => {
      const events = openEvents(String(query.ticket), new Date(), people);
      if (!events) refuse(403, 'TICKET_EXPIRED', 'Ask for a new ticket.');
      return answer
        .headers({ 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-store' })
        .send(events);
    });
    api.all('/api/*', async (request, answer) => {
      answer.headers({ 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' });
      const caller = whoAsks(request, people);
      // What isn't taken in below goes nowhere, and the line is free for the next request.
      answer.raw.once('finish', () => request.raw.resume());
      const give = ({ status, headers, held }: Told) => {
        finished(answer.raw, held.drop);
        answer.raw.setTimeout(SILENT_MS);
        return answer.code(status).headers(headers).send(held.content());
      };
      if (!request.body) return give(await pass(request, caller, await sizeOf(request, caller)));

      let most = SHORT_BODY;
      if (lengthIn(request.headers) > SHORT_BODY) {
        const told = await pass(request, caller, undefined, 'first');
        if (!told.headers[ASKED_FIRST]) return give(told);
        most = Number(told.headers[ASKED_FIRST]);
        told.held.drop();
      }
      request.raw.setTimeout(SILENT_MS);
      const { socket } = request.raw;
      const taken = hold.take(request.body as Readable, caller.person, most, () => socket.destroy());
      const body = await taken.catch((error) => Promise.reject(socket.destroyed ? GONE : error));
      request.raw.setTimeout(0);
      try {
        const size = await sizeOf(request, caller, body);
        let told: Told | undefined;
        do {
          told?.held.drop();
          told = await pass(request, caller, size, body);
        } while (goesOn(told.headers));
        return give(told);
      } finally {
        body.drop();
      }
    });
  });

  /** What tells how long a request may take before anybody has done it. */
  async function sizeOf({ headers }: FastifyRequest, { business }: Caller, body?: Held): Promise<ClerksErrand['size']> {
    // Of what may be longer than a list, there are only whole books.
    if (body && body.length > LISTS) return 'whole books';
    if (body && (body.length > MUCH || (headers['content-encoding'] === 'gzip' && (await isMuch(body))))) return 'much';
    const book = statSync(join(folder.businesses, `${business}.sqlite`), { throwIfNoEntry: false });
    return book && book.size > LARGE_BOOK ? 'large book' : undefined;
  }

  /** Has a clerk answer once it is this request's turn. */
  function pass({ raw, params }: FastifyRequest, caller: Caller, size: ClerksErrand['size'], body?: Held | 'first') {
    const { method = '', url = '' } = raw;
    const giveUp = () => raw.socket.destroy();
    // As the router reads the address: written otherwise, it is still the same.
    const path = (params as { '*': string })['*'].slice(0, 200).replace(/[\da-f-]{36}|\d+/g, '*');
    const what = `${body === 'first' ? body : method} ${path} of ${caller.business}`;
    const isWrite = body !== 'first' && !['GET', 'HEAD', 'OPTIONS'].includes(method);
    return new Promise<Told>((resolve, reject) => {
      const errand: ClerksErrand = {
        ...{ ...caller, isWrite, what, size, since: performance.now() },
        isGone: () => raw.socket.destroyed,
        begin(port) {
          const headers = headersFor(raw, body);
          const question = ask({ port, agent, method, path: url, headers }, async (told) => {
            try {
              const held = await hold.take(told, caller.person, Number.POSITIVE_INFINITY, giveUp);
              // Refused before all of it was sent, the rest would lie in its open file.
              if (!question.writableFinished) question.destroy();
              clerks.done(errand);
              resolve({ status: told.statusCode ?? 500, headers: withoutLine(told.headers), held });
            } catch (error) {
              // Otherwise it is here that the answer has no room, and the clerk did its part.
              if (told.destroyed && !told.complete) return clerks.end(errand);
              told.destroy();
              clerks.done(errand);
              reject(error);
            }
          });
          question.on('information', () => clerks.keepBrief(errand));
          question.on('error', () => clerks.end(errand));
          const content = typeof body === 'object' ? body.content() : undefined;
          if (content instanceof Readable) pipeline(content, question, () => {});
          else question.end(content);
        },
        fail(isTooMuch) {
          const refusal = isTooMuch ? tooMuch(503) : brokenOff(isWrite && !isStranger(errand));
          reject(raw.socket.destroyed ? GONE : refusal);
        },
      };
      if (!clerks.send(errand)) reject(tooMuch(429));
    });
  }

  const close = async () => {
    await app.close();
    await clerks.close();
    folder.close();
  };
  try {
    return { url: await listenAt(app, port), close };
  } catch (error) {
    await close();
    throw error;
  }
}

const tooMuch = (status: number) =>
  new Refusal(status, 'TOO_MUCH_AT_ONCE', 'This takes more than the server can give. Try it with less at once.');
const PERHAPS_SAVED = 'It isn’t known whether this was saved. Save the very same again: nothing is saved twice.';
const brokenOff = (isSaving: boolean) =>
  new Refusal(503, 'BROKEN_OFF', isSaving ? PERHAPS_SAVED : 'The server could not complete the request.');
/** Nobody hears this. */
const GONE = new Refusal(408, 'ASKER_GONE', '');

/** Before anything else looks at them: the system hands over a thousand short requests in one go. */
function cutOffFloods(answer: RequestListener): RequestListener {
  const unanswered = new WeakMap<Socket, number>();
  return (request, response) => {
    const { socket } = request;
    const count = (more: number) => unanswered.set(socket, (unanswered.get(socket) ?? 0) + more);
    if (Number(count(1).get(socket)) > MOST_ON_LINE) return void socket.destroy();
    response.once('finish', () => count(-1));
    answer(request, response);
  };
}

interface Told {
  readonly status: number;
  readonly headers: IncomingHttpHeaders;
  readonly held: Held;
}

type Caller = Pick<ClerksErrand, 'business' | 'person'>;

/** Packed, a hundred entries of a thousand lines are as short as a sale. */
const isMuch = (packed: Held): Promise<boolean> =>
  promisify(gunzip)(packed.content() as Buffer, { maxOutputLength: MUCH }).then(
    () => false,
    () => true,
  );

/** Whoever has no session is known by their network. */
function whoAsks({ headers, raw }: FastifyRequest, { sessions, tries }: People): Caller {
  const token = tokenOf(headers);
  const signedIn = token && sessions.whose(token);
  if (signedIn) return signedIn;
  const address = addressOf(raw);
  const isKnownPlace = tries.isKnownPlace({ address, browser: readCookie(headers.cookie) }, new Date());
  return { business: isKnownPlace ? GUESTS : STRANGERS, person: networkOf(address) };
}

const lengthIn = (headers: IncomingHttpHeaders): number =>
  headers['transfer-encoding'] ? Number.POSITIVE_INFINITY : Number(headers['content-length']);

/** What holds between two machines only. */
const OF_LINE = ['connection', 'keep-alive', 'transfer-encoding', 'expect', 'te', 'trailer', 'upgrade'];
const withoutLine = (headers: IncomingHttpHeaders): IncomingHttpHeaders =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !OF_LINE.includes(name)));

function headersFor(request: IncomingMessage, body?: Held | 'first'): IncomingHttpHeaders {
  const { 'content-length': _, [ASKED_FIRST]: __, ...headers } = withoutLine(request.headers);
  return {
    ...headers,
    'x-forwarded-for': addressOf(request),
    ...(body === 'first' ? { [ASKED_FIRST]: '1' } : body && { 'content-length': String(body.length) }),
  };
}
