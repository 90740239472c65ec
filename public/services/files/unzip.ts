/*
 * Opens a ZIP archive held in memory and unpacks single files from it as text. The directory at
 * the end is read at once into a map, and read then looks up a name there, finds its data and
 * inflates it piece by piece. All reads of one archive draw on the same allowance of unpacked
 * bytes.
 */
import { CodedError } from '../../../packages/shared/coded-error.ts';

export interface Unzipper {
  /**
   * Backslashes in names are already turned into slashes; read expects that form.
   */
  readonly names: ReadonlySet<string>;
  /** The text of a file. */
  read(name: string): Promise<string>;
}

interface Entry {
  readonly method: number;
  /**
   * The packed size, as the directory gives it.
   */
  readonly size: number;
  /**
   * Where the file's local header begins, counted from the start of the archive.
   */
  readonly header: number;
}

const DEFLATED = 8;
/** All that is unpacked of one archive. A small file can be made to fill any memory. */
const MOST_BYTES = 60_000_000;
/** A comment may stand behind the end of the directory. */
const LONGEST_END = 65_557;

/** Reads the files of a ZIP archive by its directory, as other programs do. */
export function unzipper(bytes: ArrayBuffer): Unzipper {
  const view = new DataView(bytes);
  const entries = new Map<string, Entry>();
  // Never refilled: reading the same file twice counts twice.
  let left = MOST_BYTES;
  try {
    const end = endOf(view);
    let at = view.getUint32(end + 16, true);
    for (let count = view.getUint16(end + 10, true); count > 0; count -= 1) {
      const nameLength = view.getUint16(at + 28, true);
      const name = new TextDecoder().decode(new Uint8Array(bytes, at + 46, nameLength));
      const entry = { method: view.getUint16(at + 10, true), size: view.getUint32(at + 20, true) };
      entries.set(name.replaceAll('\\', '/'), { ...entry, header: view.getUint32(at + 42, true) });
      // An entry has 46 fixed bytes, then name, extra field and comment. With a name of 15 bytes
      // and nothing else, the next one begins 61 bytes on.
      at += 46 + nameLength + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
    }
  } catch {
    refuseDamaged();
  }

  async function read(name: string): Promise<string> {
    const { method, size, header } = entries.get(name) ?? refuseDamaged();
    let stream: ReadableStream<Uint8Array>;
    try {
      // The lengths are read again from the local header, since its extra field may differ from
      // the one in the directory.
      const start = header + 30 + view.getUint16(header + 26, true) + view.getUint16(header + 28, true);
      stream = new Blob([new Uint8Array(bytes, start, size)]).stream();
    } catch {
      return refuseDamaged();
    }
    if (method === DEFLATED) {
      if (!globalThis.DecompressionStream) throw new CodedError('WORKBOOK_UNREADABLE', TOO_OLD);
      stream = stream.pipeThrough(new DecompressionStream('deflate-raw') as ReadableWritablePair<Uint8Array>);
    } else if (method !== 0) refuseDamaged();
    const reader = stream.getReader();
    const decoder = new TextDecoder();
    let text = '';
    for (;;) {
      const { value, done } = await reader.read().catch(refuseDamaged);
      if (done) return text + decoder.decode();
      // Counts what really comes out, so a false size in the archive can't get past the limit.
      left -= value.length;
      if (left < 0) {
        void reader.cancel().catch(() => undefined);
        throw new CodedError('WORKBOOK_TOO_LARGE', TOO_LARGE);
      }
      // A character may be split between two pieces; streaming holds its first bytes back until
      // the rest arrives.
      text += decoder.decode(value, { stream: true });
    }
  }

  return { names: new Set(entries.keys()), read };
}

function endOf(view: DataView): number {
  const last = view.byteLength - 22;
  // Searches backwards from the last place where an end record of 22 bytes fits. A shorter file
  // makes the start negative, so the loop is skipped and the file refused.
  for (let at = last; at >= Math.max(0, last - LONGEST_END); at -= 1) {
    if (view.getUint32(at, true) === 0x06054b50) return at;
  }
  return refuseDamaged();
}

const TOO_OLD = 'This browser cannot open a workbook. Save it in the spreadsheet as "CSV UTF-8".';
export const TOO_LARGE = 'This workbook is too large. Copy the list into a new one, and choose that.';

export function refuseDamaged(): never {
  throw new CodedError(
    'WORKBOOK_UNREADABLE',
    'This workbook is damaged. Open it in the spreadsheet, save it again, and choose the new file.',
  );
}
