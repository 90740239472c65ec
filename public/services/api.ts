/*
 * Passes the calls of screens on to `globalThis.ZarlenHttpClient` and gives back what it returns.
 * The client is looked up at the time of a call, not when the module loads, so the page must
 * install it before the first call but not before the import. No state is kept here, and the
 * re-exported types and error helpers spare screens a second import.
 */
import type { HttpClient, Transport } from '../shared/http-client.ts';

export { approvalRequired, definiteRefusal } from '../shared/api-error.ts';
export type {
  CommandReviewOptions,
  HttpClient,
  ReadSource,
  RequestOptions,
  Transport,
} from '../shared/http-client.ts';

/**
 * The book server for screens: `import { get, post } from './api.ts'`. Every call goes to the one client that
 * the page has installed, which explains them (`HttpClient`).
 */
function client(): HttpClient {
  const installed = globalThis.ZarlenHttpClient;
  // Without this check a call would end in a bare TypeError instead of words that the person can
  // act on.
  if (!installed) throw new Error('This page did not start completely. Reload it.');
  return installed;
}

/**
 * `async` turns a missing client into a rejected promise, so a caller's `catch` meets it like a
 * failed request.
 */
export const get: HttpClient['get'] = async (...call) => client().get(...call);
export const getFromServer: HttpClient['getFromServer'] = async (...call) => client().getFromServer(...call);
export const post: HttpClient['post'] = async (...call) => client().post(...call);
export const postToServer: HttpClient['postToServer'] = async (...call) => client().postToServer(...call);
export const postOnce: HttpClient['postOnce'] = async (...call) => client().postOnce(...call);
export const postOnceToServer: HttpClient['postOnceToServer'] = async (...call) => client().postOnceToServer(...call);
export const putOnceToServer: HttpClient['putOnceToServer'] = async (...call) => client().putOnceToServer(...call);
export const patchOnceToServer: HttpClient['patchOnceToServer'] = async (...call) =>
  client().patchOnceToServer(...call);
export const put: HttpClient['put'] = async (...call) => client().put(...call);
export const patch: HttpClient['patch'] = async (...call) => client().patch(...call);
export const del: HttpClient['del'] = async (...call) => client().del(...call);
export const recoverOriginalSubmission: HttpClient['recoverOriginalSubmission'] = async (...call) =>
  client().recoverOriginalSubmission(...call);
export const prepareCommand: HttpClient['prepareCommand'] = async (...call) => client().prepareCommand(...call);
/**
 * Not `async`, because the caller needs the transport itself and not a promise. A missing client
 * is therefore thrown at once, here and in the functions below.
 */
export const commandReviewTransport: HttpClient['commandReviewTransport'] = (...call): Transport =>
  client().commandReviewTransport(...call);
export const announceWarnings: HttpClient['announceWarnings'] = (answer) => client().announceWarnings(answer);
export const setApiToken: HttpClient['setApiToken'] = (token) => client().setApiToken(token);
export const referenceReadSource: HttpClient['referenceReadSource'] = (answer) => client().referenceReadSource(answer);
export const isOfflineSalesSession: HttpClient['isOfflineSalesSession'] = () => client().isOfflineSalesSession();
export const isOfflineSaleResult: HttpClient['isOfflineSaleResult'] = (answer) => client().isOfflineSaleResult(answer);
