import { FEW } from './list.ts';
import { get, type ReadCall, type Reader, Reply, type Route } from './route.ts';

interface Size {
  readonly limit?: number | undefined;
  readonly pageSize?: number | undefined;
}

const isShort = ({ limit = Number.POSITIVE_INFINITY, pageSize = limit }: Size): boolean => pageSize <= FEW;

/** A list whose short pages are read at once. Longer ones are read in another thread, so that they don't hold up the tills. */
export const longList = <Query extends Size>(
  path: string,
  query: Reader<Query>,
  list: (call: ReadCall & { readonly query: Query }) => unknown,
  isFew: (query: Query) => boolean = isShort,
): Route[] => [
  get(path, { query, ownWrites: true }, async (call) => {
    if (isFew(call.query)) return list(call);
    const records = await call.readApart(`${path}/list`);
    return new Reply(records, { headers: { 'content-type': 'application/json; charset=utf-8' } });
  }),
  get(`${path}/list`, { query, apart: true }, list),
];
