import { isRecord } from '../../../packages/shared/record.ts';
import type { Network } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { signedInHeaders } from '../../shared/expected-owner.ts';
import { isOfflineAnswer } from './attempts.ts';

/**
 * Sends one plain request to the book server, as who is signed in: for what keeps its own queue and repeats by itself, such as the
 * sync of the device book. Nothing is shared, repeated or told to the person. Screens ask through `api.ts`, which does all that.
 */
export async function callServer(network: Network, path: string, init: RequestInit = {}): Promise<Response> {
  const headers = new Headers({ 'Content-Type': 'application/json', ...signedInHeaders() });
  new Headers(init.headers).forEach((value, name) => void headers.set(name, value));
  const answer = await network.fetch(`/api${path}`, { ...init, headers, credentials: 'include' });
  const isWorkers =
    answer.status === 503 &&
    isOfflineAnswer(
      answer,
      await answer
        .clone()
        .json()
        .catch(() => null),
    );
  if (isWorkers) throw new TypeError('The server could not be reached.');
  return answer;
}

const MAX_DETAIL = 120;

/** The failure for an answer that is none, such as "Pull failed: HTTP 503 — Maintenance". */
export async function callFailure(what: string, answer: Response): Promise<ApiError> {
  const { status } = answer;
  const detail = detailOf(await answer.text().catch(() => ''));
  return new ApiError(`${what}: HTTP ${status}${detail && ` — ${detail}`}`, { status });
}

function detailOf(text: string): string {
  try {
    const body: unknown = JSON.parse(text);
    return isRecord(body) ? String(body.error || body.message || '') : '';
  } catch {
    return text.slice(0, MAX_DETAIL);
  }
}
