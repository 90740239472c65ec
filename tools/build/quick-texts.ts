import { readFile } from 'node:fs/promises';
import type { Plugin } from 'esbuild';

/** How SQLite's package goes through a text that it hands over. */
const WALK = /for\(var (\w=0,)?(\w)=0;\2<(\w)\.length;\+\+\2\)\{var (\w)=\3\.codePointAt\(\2\)/g;
const QUICK_WALK = 'for(var $1$2=0,size=$3.length;$2<size;++$2){var $4=codePointAt.call($3,$2)';
/** One finds out how many bytes the text takes, the other writes them. */
const WALKS = 2;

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
      return { contents: `const { codePointAt } = String.prototype;${source.replace(WALK, QUICK_WALK)}` };
    });
  },
};
