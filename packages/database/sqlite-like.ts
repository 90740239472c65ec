/** What SQLite takes and gives. Whole numbers beyond 2^53 are exact only as text or BigInt. */
export type SqlValue = string | number | bigint | Uint8Array | null;
export type SqlRow = Record<string, SqlValue>;

/** Statements over one open SQLite database. Every call has finished when it returns. */
export interface SqlStatements {
  /** Runs a text of one or more statements; rows are discarded. */
  exec(sql: string): void;
  run(sql: string, params?: readonly SqlValue[]): void;
  get(sql: string, params?: readonly SqlValue[]): SqlRow | undefined;
  all(sql: string, params?: readonly SqlValue[]): SqlRow[];
  close(): void;
}

/** The synchronous SQL handle that the book class writes through: a transaction runs inside the call. */
export interface SqliteLike extends SqlStatements {
  /** Runs the body in one transaction and gives back its value; a call inside a body becomes a savepoint. */
  transaction<T>(body: () => T): T;
}
