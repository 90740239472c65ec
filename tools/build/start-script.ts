import * as esbuild from 'esbuild';
import type { Files } from './files.ts';

/** The start page loads it right before its modules. */
const START_SCRIPT = 'units.js';

/**
 * Browsers keep what they have compiled of a plain script; modules they compile anew at each start, which takes a cheap phone seconds.
 * So the chunks with which the pages start become one plain script, and in their places stand modules that hand on what it holds.
 * They do so once: nothing that is exported may change its value later, as `tools/exports.grit` sees to.
 */
export async function joinStart(
  { files, outputs }: { files: Files; outputs: esbuild.Metafile['outputs'] },
  entries: readonly string[],
  options: esbuild.BuildOptions,
): Promise<void> {
  const chunks = chunksOf(outputs, entries).map((path, chunk) => {
    const names = outputs[`out/${path}`]?.exports ?? [];
    return { path, units: names.map((name, at) => ({ name, unit: `u${chunk}_${at}` })) };
  });
  const record = (units: (typeof chunks)[number]['units']) => `{${units.map(({ name, unit }) => `${name}:${unit}`)}}`;
  const imports = chunks.map(
    ({ path, units }) => `import{${units.map(({ name, unit }) => `${name} as ${unit}`)}}from'${path}';`,
  );
  const held = chunks.map(({ path, units }) => `'${path}':${record(units)}`);
  const { outputFiles } = await esbuild.build({
    ...options,
    stdin: { contents: `${imports.join('')}globalThis.ZarlenUnits={${held}};` },
    plugins: [builtChunks(files)],
    bundle: true,
    write: false,
    format: 'iife',
    // As in the modules that it was.
    banner: { js: '"use strict";' },
    target: 'es2022',
    charset: 'utf8',
  });
  for (const { path, units } of chunks) {
    const exports = units.map(({ name, unit }) => `${unit} as ${name}`);
    files.set(path, Buffer.from(`const${record(units)}=ZarlenUnits['${path}'];export{${exports}};`));
  }
  for (const { contents } of outputFiles) files.set(START_SCRIPT, contents);
}

/** The chunks that the entries import, and those that these import, each behind what it needs. */
function chunksOf(outputs: esbuild.Metafile['outputs'], entries: readonly string[]): string[] {
  const found = new Set<string>();
  const reach = (path: string) => {
    for (const { path: next, kind } of outputs[path]?.imports ?? []) {
      if (kind !== 'import-statement' || found.has(next)) continue;
      reach(next);
      found.add(next);
    }
  };
  for (const path of entries) reach(`out/${path.replace(/ts$/, 'js')}`);
  return [...found].map((path) => path.slice('out/'.length));
}

/** What loads later stays a module, found from where the plain script lies. */
const builtChunks = (files: Files): esbuild.Plugin => ({
  name: 'built-chunks',
  setup(build) {
    build.onResolve({ filter: /./ }, ({ path, kind }) => {
      const chunk = `chunks/${path.split('/').pop()}`;
      return kind === 'dynamic-import' ? { path: `./${chunk}`, external: true } : { path: chunk, namespace: 'chunk' };
    });
    build.onLoad({ filter: /./, namespace: 'chunk' }, ({ path }) => ({ contents: files.get(path) ?? '' }));
  },
});
