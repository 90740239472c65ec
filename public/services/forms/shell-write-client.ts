/*
 * Sends one write as a JSON POST and hands back the server's answer as an object. An uploader,
 * when there is one, carries the write; otherwise it goes out by fetch with the session's cookies
 * and the expected owner's headers. Either answer passes through `announce`, while a failed write
 * rejects before that.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { expectedOwner } from '../../shared/expected-owner.ts';
import { publish } from '../../shared/publish.ts';

export interface WriteClientNeeds {
  uploader: { post(path: string, body?: object | null): Promise<unknown> } | undefined;
  context(): { tenantId: string; userId?: string } | null | undefined;
  url(path: string): string;
  fetch: typeof fetch;
  /** Passes on what the server advises about the write. */
  announce(answer: object): object;
}

/** The road of the shell's direct writes. It never retries: whoever calls decides what a failure means. */
export interface WriteClient {
  post(needs: WriteClientNeeds, path: string, body: object): Promise<object>;
}

declare global {
  var DodevaVhellWriteClient: WriteClient | undefined;
}

export const writeClient: WriteClient = {
  async post(needs, path, body) {
    const answer = needs.uploader ? await needs.uploader.post(path, body) : await postDirectly(needs, path, body);
    // An empty body or a bare JSON value such as `5` becomes `{}`, so `announce` gets an object.
    return needs.announce(isRecord(answer) || Array.isArray(answer) ? answer : {});
  },
};

export const installWriteClient = () => publish('DodevaVhellWriteClient', writeClient);

/**
 * `fetch` is unpacked because the browser's own one throws when called as a method of another
 * object.
 */
async function postDirectly({ fetch, url, context }: WriteClientNeeds, path: string, body: object): Promise<unknown> {
  const response = await fetch(url(path), {
    method: 'POST',
    credentials: 'include',
    headers: { 'Content-Type': 'application/json', ...expectedOwner(context()) },
    body: JSON.stringify(body),
  });
  const answer = readAnswer(await response.text());
  if (response.ok) return answer;
  // A 500 with an empty body gives "HTTP 500"; one with plain text "Busy" gives "Busy", by way of
  // `readAnswer`.
  const sentence = isRecord(answer) && typeof answer.error === 'string' ? answer.error : '';
  throw new ApiError(sentence || `HTTP ${response.status}`, { status: response.status, body: answer });
}

function readAnswer(text: string): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return { error: text };
  }
}
