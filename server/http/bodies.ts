import { Transform } from 'node:stream';
import { createGunzip } from 'node:zlib';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { openLines } from './apart.ts';
import { readJson } from './json.ts';
import { Refusal, refuse } from './refusal.ts';
import { takeTurns } from './turns.ts';

declare module 'fastify' {
  interface FastifyRequest {
    /** Reads a piece of JSON, or throws. */
    parseJson(text: string): unknown;
  }
}

/** What is read in one go. */
const SMALL_BODY = 256 * 1024;
/** Long lists of like rows shrink to a fiftieth. What shrinks much further was made to fill the server's memory. */
const MOST_SHRUNK = 200;

/** After so long without a byte the connection counts as broken. A second try may have to wait for its place. */
const SILENT_MS = 30_000;

/** Takes JSON, plain or compressed, as text. It is read by `withBody`. */
export function readBodies(api: FastifyInstance): void {
  const parse = api.getDefaultJsonParser('error', 'error');
  api.decorateRequest('parseJson', function (text) {
    let [problem, value]: [Error | null, unknown] = [null, undefined];
    parse(this, text, (error, content) => {
      [problem, value] = [error, content];
    });
    if (problem) throw problem;
    return value;
  });
  api.removeAllContentTypeParsers();
  api.addContentTypeParser(
    'application/json',
    { parseAs: 'string' },
    async (_request: FastifyRequest, body: string) => body,
  );
  api.addHook('preParsing', async (request, _answer, payload) => {
    if (lengthIn(request.headers) > 0) {
      request.raw.setTimeout(SILENT_MS);
      payload.once('end', () => request.raw.setTimeout(0));
    }
    const encoding = request.headers['content-encoding'] ?? 'identity';
    if (encoding === 'identity') return payload;
    if (encoding !== 'gzip') refuse(415, 'UNSUPPORTED_CONTENT', 'This server reads plain and gzip content only.');
    let length = 0;
    const unpacked = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        length += chunk.length;
        const isBomb = length > SMALL_BODY + MOST_SHRUNK * plain.receivedEncodedLength;
        done(isBomb ? new Refusal(413, 'BODY_TOO_LARGE', 'This is too much for one request.') : null, chunk);
      },
    });
    const plain = Object.assign(unpacked, { receivedEncodedLength: 0 });
    // Once the request is refused nobody else listens, and an error that nobody hears ends the server.
    plain.on('error', () => {});
    payload.on('data', (chunk: Buffer) => {
      plain.receivedEncodedLength += chunk.length;
    });
    const unpack = createGunzip();
    for (const source of [payload, unpack]) source.on('error', (error) => plain.destroy(error));
    return payload.pipe(unpack).pipe(plain);
  });
}

const lengthIn = (headers: FastifyRequest['headers']): number =>
  headers['transfer-encoding'] ? Number.POSITIVE_INFINITY : Number(headers['content-length'] ?? 0);

/** How many large bodies are read at once: each takes a multiple of its length in memory. */
const [ofOne, ofAll] = [openLines(1), openLines(3)];

/**
 * Reads the body of a request, then does the work, in the turn that `wait` gives. Large bodies are read with pauses, one of each
 * business at a time. Those of routes with another `limit` have a line of their own.
 */
export async function withBody<T>(
  request: FastifyRequest,
  { limit, who, wait }: { readonly limit: number; readonly who: string; wait(): Promise<void> },
  work: () => Promise<T>,
): Promise<T> {
  const text = typeof request.body === 'string' ? request.body : '';
  if (text.length <= SMALL_BODY) {
    await wait();
    await readBody(request, text, () => undefined);
    return work();
  }
  const run = async () => {
    await readBody(request, text, takeTurns());
    await wait();
    return work();
  };
  return ofOne(`${limit} ${who}`, () => ofAll(String(limit), run));
}

async function readBody(request: FastifyRequest, text: string, letOthers: ReturnType<typeof takeTurns>): Promise<void> {
  try {
    // An empty body is none, whatever its content type says.
    request.body = text === '' ? undefined : await readJson(text, (piece) => request.parseJson(piece), letOthers);
  } catch {
    refuse(400, 'UNREADABLE_REQUEST', 'The server could not read this request.');
  }
}
