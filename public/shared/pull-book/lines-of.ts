const READ_AT_ONCE = 128 * 1024;

/**
 * The lines of a file, up to an empty one. Fails without it: what a bad line has cut off may end like a whole file, and records
 * would be missing for good.
 */
export async function* linesOf(file: Blob): AsyncGenerator<string, undefined> {
  const decoder = new TextDecoder();
  let rest = '';
  for (let at = 0; at < file.size; at += READ_AT_ONCE) {
    const bytes = await file.slice(at, at + READ_AT_ONCE).arrayBuffer();
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      if (!line) return;
      yield line;
    }
  }
  throw new Error('The lists ended too early');
}

/** What a line of a long list holds, of one that the server has written in lines. */
export const membersIn = (line: string): unknown[] => JSON.parse(`[${line.replace(/^,/, '')}]`);
