import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import type { SubmissionResults } from '../../public/services/recovery/submission-results/confirm-result.ts';
import type { NamesIn } from '../../public/services/recovery/submission-results/proof.ts';
import type { ServerWarning } from '../../public/shared/events.ts';
import type { Held } from '../business/approvals.ts';
import type { Businesses, Tenant } from '../store/businesses.ts';
import type { Migration } from '../store/migrations.ts';
import type { People } from '../store/people.ts';
import type { Session } from '../store/sessions.ts';
import type { Submission } from './submissions.ts';
import type { Upload } from './uploads.ts';

/**
 * How a family of routes is written. A file in `server/routes/` is a family; being there registers it, under `/api`:
 *
 * ```ts
 * export const migrations = [{ id: '2026-12-26 customers', sql: 'CREATE TABLE …' }];
 *
 * export default defineRoutes(
 *   get('/customers', { query: CUSTOMERS.query }, (call) => CUSTOMERS.list(call, call.query)),
 *   get('/customers/:id', (call) => readCustomer(call, call.params.id)),
 *   post('/customers', { body: record({ name: text(120) }) }, ({ book, body, now }) => …),
 *   post('/tenant/reset', { stepUp: true, body: … }, (call) => …),
 * );
 * ```
 *
 * What the handler returns is the answer. `refuse(status, code, sentence)` declines. A write runs in one transaction of
 * the business's book: a refusal leaves nothing behind, and a repeat under the same `Idempotency-Key` gets the first
 * answer again.
 *
 * Each of these is written once: lists in `http/list.ts`, records that several people change and requests that come again in
 * `ledger/versions.ts`, corrections that wait for a manager in `business/approvals.ts`, what is billed as a sale in
 * `ledger/sales/billing.ts`.
 *
 * The pages refuse an answer that doesn't repeat what was sent, and a whole list for one bad row. `tests/server/proved.ts` and
 * `readable-answers.test.ts` check that with the pages' own code. A function that answers with a record returns `ReadAs<…>`
 * (`public/services/answers/answer-reading.ts`), so that no name that a page reads is forgotten.
 */
export const defineRoutes = (...routes: Route[]): readonly Route[] => routes;

/** Turns outside data into a value of the type it promises, or refuses it. */
export type Reader<T> = (value: unknown) => T;

export interface RouteOptions {
  /**
   * Who may call. Without it: whoever has the rights that the shared table of `business-capabilities` asks for this
   * method, path and body. `session`: everybody who is signed in. `person`: they too, but the business's book isn't
   * opened, so it may be damaged. `anyone`: no session needed.
   */
  who?: 'anyone' | 'person' | 'session';
  /** The call names its business itself, so the browser may have another one open than the page shows. */
  anyBusiness?: true;
  /** Reads the body; without it the handler sees none. */
  body?: Reader<unknown>;
  /** Reads what stands behind the question mark, as a record of texts; without it the handler sees none. */
  query?: Reader<unknown>;
  /** Wants the password to have been proved in the last minutes. */
  stepUp?: true;
  /**
   * The handler is not run in a transaction of the book, because it waits for something (a hash, another server) or
   * writes elsewhere. What it does write to the book it writes in one `call.write(() => …)`, whose value is the answer.
   */
  ownWrites?: true;
  /**
   * Reads what somebody typed or said. It is given up after some seconds, because people may write what takes a pattern for ever.
   */
  isBrief?: true;
  /** The body may be longer than memory should hold, so the handler gets it as a file: an `Upload`. */
  isUpload?: true;
  /** The largest body in bytes, where 2 MB are too few; strangers may send 64 KB. */
  bodyLimit?: number;
}

/** Long lists of records. */
export const LISTS = 8 * 1024 * 1024;

/** What every handler is given. */
export interface OpenCall {
  /** The moment of the call; the same for everything it writes. */
  readonly now: Date;
  readonly headers: CallHeaders;
  readonly people: People;
  readonly businesses: Businesses;
  /** Who is signed in, if anybody. */
  readonly session: Session | undefined;
}

interface PersonCall extends OpenCall {
  readonly session: Session;
}

/** What the handler of a signed-in call is given. */
export interface Call extends PersonCall {
  readonly tenant: Tenant;
  readonly role: Session['role'];
  /** The business's file. */
  readonly book: SqliteLike;
  /** The business day: the date of `now` in the business's time zone. */
  readonly today: string;
  /** What the person should know about a write that was accepted all the same. The answer carries it. */
  readonly warnings: ServerWarning[];
  /** A device has done this already and only reports it, so nobody can be asked to do it otherwise. */
  readonly isPushed?: true;
  /** It is taken back at once, so that people see what it posts: what earlier sales cost by it is left out. */
  readonly isRehearsal?: true;
  /** How many milliseconds the clock of the device that pushes is behind; less than 0 where it is ahead. */
  readonly clockBehind?: number;
  /** The day on which it was done, where it is posted under a later one: prices, taxes and shelf lives are those of that day. */
  readonly doneOn?: string | undefined;
  /** The one transaction of an `ownWrites` route; its value is the answer, also to a repeat. */
  write<T extends Finished>(work: () => T): T;
  /** Answers with a packed file. A passing one is deleted afterwards. */
  sendPacked(path: string, terms?: { readonly isPassing?: boolean }): Reply;
  /** What a repeat of this write is known by. */
  readonly submission: Submission | undefined;
}

/** What reading needs of a call. */
export type ReadCall = Pick<Call, 'now' | 'today' | 'role' | 'tenant' | 'book'>;

export interface CallHeaders {
  readonly requestId: string | undefined;
  readonly idempotencyKey: string | undefined;
  readonly commandReviewId: string | undefined;
  /** The far-future date that the person confirmed, YYYY-MM-DD. */
  readonly confirmedDate: string | undefined;
  /** The number of the last sale that this browser was told of as saved. */
  readonly lastInvoice: string | undefined;
  /** For how many milliseconds it waited on its device for the connection. */
  readonly waitedMs: number | undefined;
  /** The phone application's platform; absent in a browser. */
  readonly platform: string | undefined;
  /** The page came over an encrypted line. */
  readonly isEncrypted: boolean;
  /** The client can read Brotli. Browsers do so on encrypted connections. */
  readonly takesBrotli: boolean;
  /** Where the call came from, for limits on tries. */
  readonly address: string;
  /** What the browser was given at its last sign-in. It may have ended. */
  readonly browser: string | undefined;
}

/** An answer that is more than JSON with status 200. */
export class Reply {
  readonly body: unknown;
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;

  /** The body becomes JSON, unless it is text, bytes or a stream and `content-type` among the headers says which. */
  constructor(
    body: unknown,
    { status = 200, headers = {} }: { status?: number; headers?: Record<string, string> } = {},
  ) {
    this.body = body;
    this.status = status;
    this.headers = headers;
  }
}

/**
 * Answers instead of a handler that has done one step of something long and written down how far it is. The very request comes to it
 * again, after those who wait.
 */
export const GOES_ON = new Reply('', { status: 202, headers: { 'content-type': 'text/plain', 'x-goes-on': '1' } });
export const goesOn = (headers: Readonly<Record<string, unknown>>): boolean => headers['x-goes-on'] !== undefined;

export interface Route extends RouteOptions {
  readonly method: Method;
  readonly path: string;
  readonly handle: (call: never) => unknown;
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** A family as its file exports it. */
export interface Family {
  readonly default: readonly Route[];
  /** What the family needs in every business's file. */
  readonly migrations?: readonly Migration[];
  /** What it does by itself each business day, before the first answer that anybody gets. A second time it does nothing. */
  readonly daily?: DailyWork;
}

/** Work that is done once a day. Nobody has asked for it, so it has neither a session nor an answer. */
export type DailyWork = (call: Pick<Call, 'book' | 'tenant' | 'now' | 'today' | 'businesses'>) => unknown;

export const get = verb('GET');
export const post = verb<SubmissionResults>('POST');
export const put = verb('PUT');
export const patch = verb<SubmissionResults>('PATCH');
export const del = verb('DELETE');

interface Verb<Results = object> {
  <Path extends string>(path: Path, handle: Handler<Path, object, Results>): Route;
  <Path extends string, Options extends RouteOptions>(
    path: Path,
    options: Options,
    handle: Handler<Path, Options, Results>,
  ): Route;
}

type Handler<Path extends string, Options, Results> = (
  call: (Options extends { who: 'anyone' } ? OpenCall : Options extends { who: 'person' } ? PersonCall : Call) & {
    readonly params: Params<Path>;
    readonly body: Options extends { isUpload: true }
      ? Upload
      : Options extends { body: Reader<infer Body> }
        ? Body
        : undefined;
    readonly query: Options extends { query: Reader<infer Query> } ? Query : undefined;
  },
) => Options extends { ownWrites: true } ? unknown : Finished & Proving<Results, InBraces<Path>>;

/** An answer with all names by which pages know that a write was saved. */
type Proving<Results, Path> = [Path & keyof Results] extends [never]
  ? unknown
  : NamesIn<Results[Path & keyof Results]> | Held;

type Place = '{id}' | '{uuid}';

/** The path as the tables of the pages may have it: `/projects/{id}/bill`. */
type InBraces<Path extends string> = Path extends `${infer Before}:${string}/${infer Rest}`
  ? `${Before}${Place}/${InBraces<Rest>}`
  : Path extends `${infer Before}:${string}`
    ? `${Before}${Place}`
    : Path;

/** Anything but a promise: what runs in a transaction has finished when it returns. */
// biome-ignore lint/suspicious/noConfusingVoidType: a handler may return nothing
type Finished = string | number | boolean | null | undefined | void | (object & { then?: never });

type Params<Path extends string> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? { readonly [K in Name]: string } & Params<`/${Rest}`>
  : Path extends `${string}:${infer Name}`
    ? { readonly [K in Name]: string }
    : object;

function verb<Results = object>(method: Method): Verb<Results> {
  return (path: string, ...rest: [Route['handle']] | [RouteOptions, Route['handle']]): Route => {
    const [options, handle] = rest.length === 1 ? [{}, rest[0]] : rest;
    return { ...options, method, path, handle };
  };
}
