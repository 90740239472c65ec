import type { ReadSource, RequestOptions } from '../../shared/http-client.ts';

/** One request on its way. */
export interface Call {
  readonly path: string;
  readonly method: string;
  readonly options: RequestOptions;
  /** Call it after every wait: it fails once the person, the business or the sign-in is another one. */
  verify(): void;
  /** Notes how long the answer took. */
  timed(status: number, headers?: Headers): void;
}

/** The path as the tables of routes have it: without `/api`, without the query. */
export const routeOf = (path: string): string => `/${path}`.replace(/^\/+(?:api\/)?/, '/').replace(/\?.*$/s, '');

export interface ReadSources {
  /** Remembers where the answer came from, and gives it back. */
  tag<Answer>(answer: Answer, source: ReadSource): Answer;
  sourceOf(answer: unknown): ReadSource;
}

export function createReadSources(): ReadSources {
  const sources = new WeakMap<object, ReadSource>();
  return {
    tag(answer, source) {
      if (isObject(answer)) sources.set(answer, source);
      return answer;
    },
    sourceOf: (answer) => (isObject(answer) && sources.get(answer)) || 'unverified',
  };
}

export const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;
