import { readFile } from 'node:fs/promises';
import type { Plugin } from 'esbuild';

/** How SQLite's package goes through a text that it hands over. */
const WALK = /for\(var (\w=0,)?(\w)=0;\2<(\w)\.length;\+\+\2\)\{var (\w)=\3\.codePointAt\(\2\)/g;
const QUICK_WALK = 'for(var $1$2=0,size=$3.length;$2<size;++$2){var $4=codePointAt.call($3,$2)';
/** One finds out how many bytes the text takes, the other writes them. */
const WALKS = 2;

/** With which it reads the texts of the database. */
const DECODER = /\bnew TextDecoder\b(?!\()/g;

/**
 * Reads short texts letter by letter into the page's own memory, in a quarter of the time. Those of a `TextDecoder` lie outside of
 * it, and to clear away the hundred thousands of a large book holds up a phone for seconds. Runs in the page, as text.
 */
function quickDecoder() {
  const decoder = new TextDecoder();
  /** Each byte is an argument of one call, and the number of arguments is limited. */
  const MOST_BYTES = 8_192;
  return {
    decode(bytes: Uint8Array): string {
      const { length } = bytes;
      let bits = 0;
      for (let at = 0; at < length; at += 1) bits |= bytes[at] as number;
      const isAscii = bits < 0x80;
      return isAscii && length <= MOST_BYTES ? String.fromCharCode.apply(null, bytes as never) : decoder.decode(bytes);
    },
  };
}

/**
 * Browsers keep texts in several forms: pieces of others, put together, in Urdu. Once a page has handed more than four of
 * them to SQLite, they look up anew what `length` and `codePointAt` are at each character, which takes five times as long.
 */
export const quickTexts: Plugin = {
  name: 'quick-texts',
  setup(build) {
    build.onLoad({ filter: /\bsql-wasm-browser\.js$/ }, async ({ path }) => {
      const source = await readFile(path, 'utf8');
      const walks = source.match(WALK)?.length;
      if (walks !== WALKS)
        return { errors: [{ text: `Found ${walks ?? 0} walks through texts`, location: { file: path } }] };
      const decoders = source.match(DECODER)?.length;
      if (decoders !== 1)
        return { errors: [{ text: `Found ${decoders ?? 0} decoders of texts`, location: { file: path } }] };
      const quick = source.replace(WALK, QUICK_WALK).replace(DECODER, () => `(${quickDecoder})()`);
      return { contents: `const { codePointAt } = String.prototype;${quick}` };
    });
  },
};
