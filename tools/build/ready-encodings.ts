import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inflateSync } from 'node:zlib';
import type { Plugin } from 'esbuild';

const PACKED = 'decompressJson(AllEncodingsCompressed)';

/** The PDF writer unpacks its tables of letters as soon as it loads, for which a phone stops: here it is done once. */
export const readyEncodings: Plugin = {
  name: 'ready-encodings',
  setup(build) {
    build.onLoad({ filter: /\bstandard-fonts\/es\/Encoding\.js$/ }, async ({ path }) => {
      const source = await readFile(path, 'utf8');
      if (!source.includes(PACKED)) return { errors: [{ text: `Found no ${PACKED}`, location: { file: path } }] };
      const packed = JSON.parse(await readFile(join(dirname(path), 'all-encodings.compressed.json'), 'utf8'));
      const text = inflateSync(Buffer.from(packed, 'base64')).toString('latin1');
      return { contents: source.replace(PACKED, () => JSON.stringify(text)) };
    });
  },
};
