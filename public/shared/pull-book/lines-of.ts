/** How much is read at once: each read waits for the browser's other work. */
const READ_AT_ONCE = 4 * 2 ** 20;
const DECODED_AT_ONCE = 128 * 1024;

/**
 * The lines of a file, up to an empty one. Fails without it: what a bad line has cut off may end like a whole file, and records
 * would be missing for good.
 */
export async function* linesOf(file: Blob): AsyncGenerator<string, undefined> {
  const decoder = new TextDecoder();
  let rest = '';
  for (let at = 0; at < file.size; at += READ_AT_ONCE) {
    const bytes = new Uint8Array(await file.slice(at, at + READ_AT_ONCE).arrayBuffer());
    for (let from = 0; from < bytes.length; from += DECODED_AT_ONCE) {
      const text = decoder.decode(bytes.subarray(from, from + DECODED_AT_ONCE), { stream: true });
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

/** What a line of a long list holds, of one that the server has written in lines. */
export const membersIn = (line: string): unknown[] => JSON.parse(`[${line.replace(/^,/, '')}]`);
