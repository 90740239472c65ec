import { promisify } from 'node:util';
import { gzip } from 'node:zlib';

/** Packs content beside whatever else this process does. */
export const compress: (content: string | Buffer) => Promise<Buffer> = promisify(gzip);

/** Whether to pack a type. Pictures and archives hardly shrink, and a stream of events can't wait for its end. */
export const shrinks = (type: string): boolean => /^text\/(?!event-stream)|json|xml|wasm|ttf/.test(type);

export const takesGzip = (accepted: string | string[] = ''): boolean =>
  /\bgzip\b(?!\s*;\s*q=0(?:\.0*)?\s*(?:,|$))/.test(String(accepted));
