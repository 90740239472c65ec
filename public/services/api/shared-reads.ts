import type { PageTargets } from '../../shared/events.ts';
import { listen } from '../../shared/events.ts';
import type { RequestOptions } from '../../shared/http-client.ts';
import { cancelled } from './attempts.ts';
import type { ReadSources } from './call.ts';

/** Asked for by several screens at the same moment when a business opens. */
const SHARED_SERVER_READS: ReadonlySet<string> = new Set([
  '/tax/location',
  '/tax/codes',
  '/tax/rates',
  '/tax/countries',
  '/settings',
  '/fiscal-periods',
]);

/** After these, an answer that is still on its way is no longer the one to ask for. */
const OUTDATED_BY = [
  'zarlen:server-write',
  'zarlen:tenant-reset',
  'zarlen:session-cleared',
  'zarlen:tenant-active',
] as const;

type Read = (path: string, options?: RequestOptions) => Promise<unknown>;

/** Reads from the server itself. Equal plain reads under way go out once; nothing is kept once it has arrived. */
export function createServerReads(page: PageTargets, sources: ReadSources, request: Read): Read {
  const underWay = new Map<string, Promise<unknown>>();
  for (const event of OUTDATED_BY) listen(page, event, () => underWay.clear());

  const ask = (path: string, options: RequestOptions = {}) =>
    request(path, { ...options, serverOnly: true, cache: 'no-store' });

  function shared(path: string): Promise<unknown> {
    const joined = underWay.get(path);
    if (joined) return joined;
    const read = ask(path).finally(() => {
      if (underWay.get(path) === read) underWay.delete(path);
    });
    underWay.set(path, read);
    return read;
  }

  return async (path, options = {}) => {
    const isPlain = Object.keys(options).every((name) => name === 'signal');
    if (!isPlain || !SHARED_SERVER_READS.has(path)) return ask(path, options);
    if (options.signal?.aborted) throw cancelled();
    const answer = await unlessCancelled(shared(path), options.signal);
    return sources.tag(structuredClone(answer), sources.sourceOf(answer));
  };
}

/** The read itself goes on for the others. */
function unlessCancelled<Value>(read: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return read;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(cancelled());
    signal.addEventListener('abort', cancel, { once: true });
    read.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
