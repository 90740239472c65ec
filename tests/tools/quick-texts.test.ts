/*
 * Bundles sql.js in memory with the `quickTexts` plugin, starts the result with the real engine,
 * and sends texts through a query and back.
 */
import { readFile } from 'node:fs/promises';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { quickTexts } from '../../tools/build/quick-texts.ts';

test('SQLite gives back the texts that it was given, as the pages have it', async () => {
  const { outputFiles } = await build({
    stdin: { contents: "export { default } from 'sql.js'", resolveDir: '.' },
    bundle: true,
    format: 'esm',
    plugins: [quickTexts],
    write: false,
  });
  // Nothing is written to disk, so the bundle is imported from a `data:` address.
  const script = Buffer.from(outputFiles[0]?.contents ?? []).toString('base64');
  const { default: start } = await import(`data:text/javascript;base64,${script}`);
  const { Database } = await start({ wasmBinary: await readFile('node_modules/sql.js/dist/sql-wasm-browser.wasm') });
  // Empty, with a NUL inside, beyond ASCII, a surrogate pair, and 45,000 characters.
  const texts = ['', 'Tea', 'Tea \0 and milk', 'چائے', 'Café', '🫖', 'long '.repeat(9_000)];
  const places = texts.map(() => '?').join(', ');
  expect(new Database().exec(`SELECT ${places}`, texts)[0].values[0]).toEqual(texts);
});
