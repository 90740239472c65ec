import { asciiText } from '../byte-text.ts';

/** How much is read at once: to take over four megabytes holds up a phone for a quarter of a second. */
const READ_AT_ONCE = 2 ** 19;
const DECODED_AT_ONCE = 128 * 1024;

/**
 * The lines of a file, up to an empty one. Fails if that is missing: a download that was cut off may look like a whole file,
 * and records would be missing for good.
 */
export async function* linesOf(file: Blob): AsyncGenerator<string, undefined> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const bytes of piecesOf(file)) {
    for (let from = 0; from < bytes.length; from += DECODED_AT_ONCE) {
      const part = bytes.subarray(from, from + DECODED_AT_ONCE);
      // A letter that the last part has cut through goes on with bytes that aren't ASCII.
      const text = asciiText(part) ?? decoder.decode(part, { stream: true });
      const lines = (rest + text).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) {
        if (!line) return;
        yield line;
      }
    }
  }
  throw new Error('The lists ended too early');
}

/** Each read waits for the browser's other work, so the next one is on its way while a piece is worked with. */
async function* piecesOf(file: Blob): AsyncGenerator<Uint8Array, void> {
  const read = (at: number) => file.slice(at, at + READ_AT_ONCE).arrayBuffer();
  let next = read(0);
  for (let at = 0; at < file.size; at += READ_AT_ONCE) {
    const piece = await next;
    next = read(at + READ_AT_ONCE);
    // If the caller stops reading, a failure of this read must not count as unhandled.
    next.catch(() => {});
    yield new Uint8Array(piece);
  }
}

/** The members in one line of a JSON list that the server has written in several lines. */
export const membersIn = (line: string): unknown[] => JSON.parse(`[${line.replace(/^,/, '')}]`);
