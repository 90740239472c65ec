import { promisify } from 'node:util';
import { gzip } from 'node:zlib';

/** Beside the thread that posts. */
export const compress: (content: string | Buffer) => Promise<Buffer> = promisify(gzip);

/** Pictures, archives and what is sealed have no air in them; a line of events must not wait for its end. */
export const shrinks = (type: string): boolean => /^text\/(?!event-stream)|json|xml|wasm|ttf/.test(type);

export const takesGzip = (accepted: string | string[] = ''): boolean =>
  /\bgzip\b(?!\s*;\s*q=0(?:\.0*)?\s*(?:,|$))/.test(String(accepted));
