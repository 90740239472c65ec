import { Transform } from 'node:stream';
import { createGunzip } from 'node:zlib';
import type { FastifyInstance } from 'fastify';
import { isTooDeep } from './json.ts';
import { Refusal, refuse, TOO_LARGE } from './refusal.ts';

/** Marks a question that comes without its body, and in the answer how many bytes that may have. */
export const ASKED_FIRST = 'x-asked-first';

/** A short body may shrink as it likes. */
const SMALL_BODY = 256 * 1024;
/** Long lists of like rows shrink to a fiftieth. What shrinks much further was made to fill the server's memory. */
const MOST_SHRUNK = 200;

/** Takes JSON, plain or compressed. */
export function readBodies(api: FastifyInstance): void {
  const parse = api.getDefaultJsonParser('error', 'error');
  api.removeAllContentTypeParsers();
  api.addContentTypeParser('application/json', { parseAs: 'string' }, (request, text: string, done) => {
    // An empty body is none, whatever its content type says.
    if (text === '') return done(null, undefined);
    parse(request, text, (error, content) => done(error ?? (isTooDeep(content) ? TOO_DEEP : null), content));
  });
  api.addHook('preParsing', async (request, _answer, payload) => {
    const encoding = request.headers['content-encoding'] ?? 'identity';
    if (encoding === 'identity') return payload;
    if (encoding !== 'gzip') refuse(415, 'UNSUPPORTED_CONTENT', 'This server reads plain and gzip content only.');
    let length = 0;
    const unpacked = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        length += chunk.length;
        const isBomb = length > SMALL_BODY + MOST_SHRUNK * plain.receivedEncodedLength;
        done(isBomb ? TOO_LARGE : null, chunk);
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

const TOO_DEEP = new Refusal(400, 'UNREADABLE_REQUEST', 'The server could not read this request.');
