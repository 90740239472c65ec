import { createHash } from 'node:crypto';
import { createWriteStream, rmSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { FastifyInstance, FastifyRequest } from 'fastify';
import { needBytes, ROOM_LEFT } from '../store/room.ts';
import { TOO_LARGE } from './refusal.ts';

/** What somebody sent, in a file that lasts as long as the request. */
export interface Upload {
  readonly path: string;
  /** The digest by which the same content is known again. */
  readonly digest: string;
  /** Takes the file away. */
  drop(): void;
}

/** Takes content that is longer than a text can be, or than memory should hold. */
export function readUploads(api: FastifyInstance, newFile: () => string): void {
  api.removeAllContentTypeParsers();
  api.addContentTypeParser('application/json', async (request: FastifyRequest, payload: Readable): Promise<Upload> => {
    const path = newFile();
    const hash = createHash('sha256');
    const most = request.routeOptions.bodyLimit;
    const drop = () => rmSync(path, { force: true });
    let length = 0;
    try {
      await pipeline(
        // Whoever sends too much reads the answer to that, on the same line.
        payload.iterator({ destroyOnReturn: false }),
        async function* (pieces: AsyncIterable<Buffer>) {
          for await (const piece of pieces) {
            length += piece.length;
            if (length > most) throw TOO_LARGE;
            needBytes(path, ROOM_LEFT * length);
            hash.update(piece);
            yield piece;
          }
        },
        createWriteStream(path, { mode: 0o600 }),
      );
    } catch (error) {
      drop();
      throw error;
    }
    return { path, digest: hash.digest('hex'), drop };
  });
}
