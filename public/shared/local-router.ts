/** Answers requests inside the page, by handlers that units have registered for their paths. */
export interface LocalRouter {
  hasRoutes(): boolean;
  /** `path` begins with `/api`. */
  dispatch(method: string, path: string, body: unknown, query: Record<string, string>): Promise<RouterAnswer>;
}

export interface RouterAnswer {
  status?: number;
  json?: unknown;
  /** A file instead of a record. */
  raw?: string;
  headers?: Record<string, string>;
  error?: string;
}
