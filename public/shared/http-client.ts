/** Where an answer came from. "unverified": the client doesn't know the value. */
export type ReadSource = 'server' | 'device' | 'offline-copy' | 'unverified';

/** One call. What isn't named here goes to the browser's `fetch` as it is. */
export interface RequestOptions extends Omit<RequestInit, 'method' | 'body' | 'headers' | 'signal'> {
  /** `GET` when there is none. */
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal;
  /** Never answered from the device book. */
  serverOnly?: boolean;
  /** The write isn't tied to the open screen, or the guard of that screen knows of it already. */
  navigationTracked?: boolean;
  /** The write is kept on the device until its outcome is known, so it isn't kept again. */
  recoveryWrapped?: boolean;
  /** The device book takes this sale. */
  offlineSale?: boolean;
  /** The person has said that the far-future date is right. */
  futureDateConfirmed?: boolean;
  /** Runs when a write is kept on the device, before it is sent: from then on it may be in the books, and is lost with no page. */
  beforePosting?: (() => Promise<unknown> | undefined) | undefined;
}

/** The calls of a form or dialog, whatever stands between it and the server. */
export interface Transport {
  get(path: string, options?: RequestOptions): Promise<unknown>;
  post(path: string, body?: unknown): Promise<unknown>;
  /** The server answers a repeat under the same key with its first answer. */
  postOnce(path: string, body: unknown, key: string): Promise<unknown>;
  put(path: string, body?: unknown, options?: RequestOptions): Promise<unknown>;
  patch(path: string, body?: unknown, options?: RequestOptions): Promise<unknown>;
  del(path: string): Promise<unknown>;
}

export interface CommandReviewOptions extends Pick<RequestOptions, 'beforePosting'> {
  /** What the instruction does, so that edited terms can be reviewed anew. */
  operation?: string | undefined;
  /** Where the instruction came from. */
  source?: string;
}

/**
 * The road of the screens to the book server, and to the device book while that stands in for it. Paths are written
 * without `/api`. Every failure is an `ApiError`; `definiteRefusal` tells whether a failed write may have happened.
 */
export interface HttpClient extends Transport {
  /** Like every call here, it copes with a far-future date, a password that is asked again and a lost answer. */
  get(path: string, options?: RequestOptions): Promise<unknown>;
  /** Asked for by several screens at once, settings and tax reads go out once; each gets its own copy. */
  getFromServer(path: string, options?: RequestOptions): Promise<unknown>;
  /** A financial document gets its id here, in the given body, and is created on the device when that must be. */
  post(path: string, body?: unknown): Promise<unknown>;
  postToServer(path: string, body?: unknown, options?: RequestOptions): Promise<unknown>;
  postOnceToServer(path: string, body: unknown, key: string, options?: RequestOptions): Promise<unknown>;
  putOnceToServer(path: string, body: unknown, key: string, options?: RequestOptions): Promise<unknown>;
  patchOnceToServer(path: string, body: unknown, key: string, options?: RequestOptions): Promise<unknown>;
  /** Sends a kept financial request again under the key with which it was kept. */
  recoverOriginalSubmission(path: string, options: RequestOptions): Promise<unknown>;
  /** Has the server read an instruction. Nothing is posted. */
  prepareCommand(path: string, body: unknown, options?: { signal?: AbortSignal; requestId?: string }): Promise<unknown>;
  /** Every write of this transport is shown to the server as a review, confirmed there, and then sent once. */
  commandReviewTransport(reviewId?: string | null, options?: CommandReviewOptions): Transport;
  /** Tells the screen what the server advises about a write that it accepted, and gives the answer back. */
  announceWarnings<Answer>(answer: Answer): Answer;

  /** The bearer of a phone's sign-in; null signs this client out. */
  setApiToken(token: string | null): void;
  referenceReadSource(answer: unknown): ReadSource;
  /** Sales go into the device book now. */
  isOfflineSalesSession(): boolean;
  /** The device book made this answer to a sale or a purchase. */
  isOfflineSaleResult(answer: unknown): boolean;
}

declare global {
  var ZarlenHttpClient: HttpClient | undefined;
}
