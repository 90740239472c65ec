import { isRecord } from '../../../packages/shared/record.ts';
import type { Network } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { signedInHeaders } from '../../shared/expected-owner.ts';
import { isOfflineAnswer } from './attempts.ts';

/** Asks the book server once, as who is signed in, for clients with an exchange of their own. */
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

/** What went wrong, the status, which newer connections give without words, and the server's reason where it has one. */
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
