import { signedInHeaders } from '../shared/expected-owner.ts';
import { refusalText } from './refusal-text.ts';
import { type DeliveryResult, saveFile } from './save-file.ts';

/** Fetches a file from the server in the name of who is signed in, and hands it to the person. */
export async function downloadFile(name: string, address: string): Promise<DeliveryResult> {
  // Only the book server may get the person's sign-in.
  const answer = await fetch(address, { headers: address.startsWith('/api/') ? signedInHeaders() : {} });
  if (!answer.ok) {
    // The answer may say why, for example that the person lacks the right.
    const reason = refusalText(await answer.json().catch(() => undefined));
    throw new Error([reason, `Download failed (HTTP ${answer.status})`].filter(Boolean).join(' '));
  }
  if (/text\/html/i.test(answer.headers.get('content-type') ?? '')) {
    throw new Error('Download unavailable: server returned a webpage');
  }
  const file = await answer.blob();
  if (file.size === 0) throw new Error('Download unavailable: empty file');
  return saveFile(file, name);
}
