import { createHash } from 'node:crypto';
import { createWriteStream, rmSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { needBytes } from '../store/room.ts';
import { refuse } from './refusal.ts';

/** What somebody sent, in a file that lasts as long as the request. */
export interface Upload {
  readonly path: string;
  /** The digest by which the same content is known again. */
  readonly digest: string;
  /** Takes the file away. */
  drop(): void;
}

/** So many times the size of all uploads has to be free on the disk, for the work on them and for the other shops. */
const ROOM_LEFT = 6;
/** How many one business may send at once. One more ends the oldest, whose connection may have broken unnoticed. */
const MOST_OF_ONE = 3;

/** Takes content that is longer than a text can be, or than memory should hold. */
export function readUploads(api: FastifyInstance, newFile: () => string): void {
  /** The bytes of all uploads that are being sent or worked on. */
  let held = 0;
  const sending = new Map<string, Set<AbortController>>();

  api.removeAllContentTypeParsers();
  api.addContentTypeParser('application/json', async (request: FastifyRequest, payload: Readable): Promise<Upload> => {
    const path = newFile();
    const hash = createHash('sha256');
    const most = request.routeOptions.bodyLimit;
    let length = 0;
    const drop = () => {
      rmSync(path, { force: true });
      held -= length;
    };
    const business = request.session?.tenantId ?? '';
    const own = sending.get(business) ?? new Set();
    sending.set(business, own);
    const [oldest] = own;
    if (own.size === MOST_OF_ONE) oldest?.abort();
    const turn = new AbortController();
    own.add(turn);
    try {
      await pipeline(
        payload,
        async function* (pieces: AsyncIterable<Buffer>) {
          for await (const piece of pieces) {
            length += piece.length;
            held += piece.length;
            if (length > most) refuse(413, 'BODY_TOO_LARGE', 'This is too much for one request.');
            needBytes(path, ROOM_LEFT * held);
            hash.update(piece);
            yield piece;
          }
        },
        createWriteStream(path, { mode: 0o600 }),
        { signal: turn.signal },
      );
    } catch (error) {
      drop();
      if (turn.signal.aborted) refuse(429, 'TOO_MANY_UPLOADS', 'Other files were sent since. Send this one again.');
      throw error;
    } finally {
      own.delete(turn);
      if (own.size === 0) sending.delete(business);
    }
    return { path, digest: hash.digest('hex'), drop };
  });
}
