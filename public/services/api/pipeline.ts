/*
 * Chooses the way of a request and handles the answers that need the person. A recoverable write
 * is first tracked by the dismissal guard, if there is one, then stored and sent; a sale made
 * while the device sells by itself skips the storing; the rest is sent directly. All of them end
 * in settle, which checks the owner, repeats after a confirmed date or a proved password, and
 * announces writes. Flags in the options tell a request that comes round again which steps are
 * behind it.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { PageTargets } from '../../shared/events.ts';
import { sendServerWrite } from '../../shared/events.ts';
import { dayAsked } from '../../shared/far-date.ts';
import type { RequestOptions } from '../../shared/http-client.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import type { SubmissionRequest } from '../recovery/submission-intents.ts';
import { recoverablePath } from '../recovery/submission-routes.ts';
import { isWrite } from './attempts.ts';
import { routeOf } from './call.ts';
import { captureOwner, type Exchange } from './exchange.ts';
import type { OfflineMode } from './offline-mode.ts';
import { refuseWhilePending } from './pending-first.ts';
import { repeatAfterStepUp } from './step-up.ts';

type Request = (path: string, options?: RequestOptions) => Promise<unknown>;

/**
 * The way of every request: financial writes are kept on the device until their outcome is known, and what the server
 * wants to hear from the person first is asked in between.
 */
export function createPipeline(page: PageTargets, mode: OfflineMode, exchange: Exchange): Request {
  const { requestOnce, endedSession } = exchange;

  async function request(path: string, options: RequestOptions = {}): Promise<unknown> {
    const isKept = !options.recoveryWrapped && recoverablePath(path, options);
    const guard = globalThis.ZarlenDismissal;
    // The guard calls back into request with navigationTracked set, which skips this branch;
    // without the flag the call would come back here endlessly.
    if (isKept && !options.navigationTracked && guard) {
      return guard.trackWrite(() => request(path, { ...options, navigationTracked: true }));
    }
    // This comes before isKept decides, so a sale for the device doesn't go through keepAndSend.
    // The recoveryWrapped flag also keeps a repeat of it from being admitted as a new offline
    // sale.
    if (isSaleForDevice(path, options)) {
      await admitOfflineSale();
      return settle(path, { ...options, recoveryWrapped: true, offlineSale: true });
    }
    return isKept ? keepAndSend(path, options) : settle(path, options);
  }

  const isSaleForDevice = (path: string, { method, serverOnly, recoveryWrapped }: RequestOptions) =>
    method === 'POST' && routeOf(path) === '/sales' && !serverOnly && !recoveryWrapped && mode.sellsOffline();

  async function admitOfflineSale(): Promise<void> {
    const verify = captureOwner();
    await globalThis.__ZarlenOfflineSales?.authorizeLocalSaleReferences();
    verify();
    await refuseWhilePending(
      '/sales',
      'An earlier sale may be saved already. Connect and check it under Pending submissions, then go on. This bill is kept.',
    );
  }

  /** The request is stored on the device first, and what is sent is the stored one. */
  function keepAndSend(path: string, options: RequestOptions): Promise<unknown> {
    const recovery = globalThis.ZarlenSubmissionRecovery;
    if (!recovery) {
      throw new ApiError(
        'This device has no room to save, so nothing was sent. Make room on it, or use another browser.',
        { code: 'RECOVERY_STORAGE_UNAVAILABLE' },
      );
    }
    const saved = recovery.recoveryOptions(options);
    const verify = captureOwner();
    // Gets the request as stored, whose fields win over those of `saved`. With recoveryWrapped
    // set, a repeat after a date confirmation, which goes through request again, isn't stored a
    // second time.
    const sendKept = async ({ path: to, ...kept }: SubmissionRequest) => {
      await options.beforePosting?.();
      verify();
      if (to === '/sales') globalThis.__PERF_LOGS__?.recordInvoiceStage('submission-intent-durable');
      return settle(to, { ...saved, ...kept, recoveryWrapped: true });
    };
    return recovery.durableSubmission(path, saved, sendKept, request);
  }

  /** Sends once, and once more when the server first wants to hear something from the person. */
  async function settle(path: string, options: RequestOptions): Promise<unknown> {
    const verify = captureOwner();
    const business = businessOwner();
    try {
      const answer = await requestOnce(path, options);
      verify();
      return answer;
    } catch (error) {
      checkOwner(error, verify, business);
      if (isRecord(error) && error.code === 'FUTURE_DATE_CONFIRMATION_REQUIRED') {
        return await repeatWithDate(error, path, options, verify);
      }
      // The owner is checked on both sides of the sending, because the password prompt may have
      // been open for a while before it and the answer takes time after it.
      const sendOwned = async (to: string, what: RequestOptions) => {
        verify();
        const answer = await requestOnce(to, what);
        verify();
        return answer;
      };
      return await repeatAfterStepUp(
        error,
        (to, body) => sendOwned(to, { method: 'POST', body }),
        () => sendOwned(path, options),
      );
    } finally {
      // A reader that started during the write may have seen the book as it was before.
      if (isWrite(path, options.method) && business.holds()) sendServerWrite(page);
    }
  }

  /** The end of the session has itself changed the owner, so it is told as what it is. */
  function checkOwner(error: unknown, verify: () => void, business: OwnerSnapshot): void {
    // For errors other than AUTH_REQUIRED the captured owner must still hold. For AUTH_REQUIRED no
    // check is made when endedSession accepts the error; otherwise it is the business that is
    // checked.
    if (!(error instanceof ApiError) || error.code !== 'AUTH_REQUIRED') verify();
    else if (!endedSession(error)) business.verify();
  }

  async function repeatWithDate(error: object, path: string, options: RequestOptions, verify: () => void) {
    const dates = globalThis.ZarlenFutureDate;
    // After one confirmation the date is null and the error is thrown on, so the person isn't
    // asked again for the same request. Before that, a date named by the error goes ahead of the
    // one in the body.
    const date = options.futureDateConfirmed ? null : (dayAsked(error) ?? dates?.dateOf(options.body));
    const message = error instanceof Error ? error.message : '';
    if (!date || !(await dates?.confirm(message, date))) throw error;
    verify();
    const headers = { ...options.headers, 'X-Confirm-Future-Date': date };
    return request(path, { ...options, headers, futureDateConfirmed: true });
  }

  return request;
}
