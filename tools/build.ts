import { readFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import * as esbuild from 'esbuild';
import { version } from '../package.json';
import { familiesByName } from './build/families-by-name.ts';
import { digest, type Files, list, writeTrees } from './build/files.ts';
import { NOTICES, writeNotices } from './build/notices.ts';
import { type Pages, readPages, scriptsOf, stamp, withoutEmpty } from './build/pages.ts';
import { quickTexts } from './build/quick-texts.ts';
import { readyEncodings } from './build/ready-encodings.ts';
import { joinStart } from './build/start-script.ts';
import { namedWidths } from './build/widths.ts';
import { languageSample } from './site/language-sample.ts';
import { writeSite } from './site/site.ts';
import { builtInTexts, firstTexts, packsOf } from './texts/packs.ts';
import { readTable } from './texts/table.ts';

export interface BuildOptions {
  /** Gets `public/` (the web root), `server/` and `release.json`. */
  outDir?: string;
  /** The name of the release; without it, one derived from the content. */
  release?: string;
  /** Readable code, pages that reload on a change, and no offline copy in the way. */
  dev?: boolean;
}

const RELEASE = 'release.json';

/** Files of packages that pages fetch by their address. */
const vendored = {
  'vendor/sql-wasm-browser.wasm': 'node_modules/sql.js/dist/sql-wasm-browser.wasm',
  'vendor/zxing_reader.wasm': 'node_modules/zxing-wasm/dist/reader/zxing_reader.wasm',
};

/** No page here loads these modules. Other pages and the phone application rely on them. */
const unloaded = ['app-bootstrap', 'conflict-resolver', 'offline-storage', 'sync-manager', 'sync-service'].map(
  (name) => `services/${name}.ts`,
);

/** Served, but no part of what a device keeps for offline use: a till needs no pictures of itself. */
const notKept = /^downloads\/|^assets\/(screens\/|og-image)/;

/**
 * Builds what the server serves, and the server. A script is built because a page loads it: `/boot/x.js` comes from
 * `public/boot/x.ts`, whole in one file, or with `type="module"` in chunks that all modules share. The pages name
 * their scripts and styles with the release (`?v=`); chunks carry a digest of their content in their name instead, so
 * that a device fetches only those that changed.
 */
export async function build({ outDir = 'dist', release, dev = false }: BuildOptions = {}) {
  const site = writeSite();
  const pages = new Map([...(await readPages()), ...site.pages]);
  const scripts = scriptsOf(pages);
  const texts = readTable();
  const sheets = await list('public', /\.css$/);
  const readable = { minify: !dev };
  const look = { ...readable, external: ['/assets/*'], plugins: [namedWidths] };
  const documents = [...pages.keys(), NOTICES, ...(await list('public', /\.md$/))];
  const plugins = [sheetsAsText(look), recordsAsText, quickTexts, readyEncodings];
  const [modules, alone, classics, styles, server] = await Promise.all([
    bundle('public', scripts.modules, {
      ...readable,
      format: 'esm',
      splitting: true,
      // Devices keep chunks by their names. Without the "u" these are of releases that had the code of the start in chunks.
      chunkNames: 'chunks/[name]-u[hash]',
      define: {
        WEBSITE_DOCUMENTS: JSON.stringify(documents),
        // Browsers read long records several times faster as text, and every start reads this one.
        BUILT_IN_TEXTS: JSON.stringify(JSON.stringify(builtInTexts(texts))),
      },
      plugins: [...plugins, startInOnePiece(scripts.modules)],
    }),
    // Whole, so that the pages' own modules don't fall into more chunks for their sake.
    bundle('public', unloaded, { ...readable, format: 'esm', plugins }),
    bundle('public', scripts.classics, {
      ...readable,
      format: 'iife',
      define: {
        LANGUAGE_SAMPLE: JSON.stringify(languageSample(texts)),
        FIRST_TEXTS: JSON.stringify(JSON.stringify(firstTexts(texts))),
      },
      plugins,
    }),
    bundle('public', sheets, look),
    bundle('server', ['main.ts', 'clerk.ts'], {
      format: 'esm',
      splitting: true,
      packages: 'external',
      platform: 'node',
      plugins: [familiesByName],
    }),
  ]);
  refuseSecondAddress(modules.outputs);
  await joinStart(modules, scripts.modules, readable);

  const files: Files = new Map([...modules.files, ...alone.files, ...classics.files, ...styles.files, ...site.files]);
  for (const [path, script] of packsOf(texts)) files.set(path, Buffer.from(script));
  const sources = [modules, alone, classics].flatMap(({ inputs }) => Object.keys(inputs));
  files.set(NOTICES, Buffer.from(await writeNotices([...sources, ...Object.values(vendored)])));
  const shell = 'services/shell-assets.js';
  files.set(shell, putTogether(required(files, shell)));
  for (const path of await list('public', /(?<!\.ts|\.css|\.html)$/)) {
    if (!modules.inputs[`public/${path}`]) files.set(path, await readFile(`public/${path}`));
  }
  for (const [path, source] of Object.entries(vendored)) files.set(path, await readFile(source));
  for (const [path, html] of pages) pages.set(path, withoutEmpty(html, files));
  release ??= `${version}-${digest([...files, ...pages])}`;
  const kept = [...files.keys(), ...pages.keys(), ...(dev ? ['dev/reload.js'] : [])];
  for (const [path, content] of await buildWorker(kept, release)) files.set(path, content);
  if (dev) await addDevelopment(files, pages, release);
  for (const [path, html] of pages) files.set(path, Buffer.from(stamp(html, release)));
  const [serverChanged] = await writeTrees(
    { folder: join(outDir, 'server'), files: server.files },
    { folder: join(outDir, 'public'), files, keeps: await chunksInUse(outDir, release) },
    // Last: a running server takes up the new release when this file changes.
    { folder: outDir, files: new Map([[RELEASE, Buffer.from(`${JSON.stringify({ release })}\n`)]]), keeps: () => true },
  );
  return { release, outDir, serverChanged };
}

/**
 * Pages that were open before an update fetch further chunks of their own release. So those of the last one stay, also when
 * the same release is built again.
 */
async function chunksInUse(outDir: string, release: string): Promise<(path: string) => boolean> {
  const read = async (path: string) => JSON.parse(await readFile(join(outDir, path), 'utf8').catch(() => '{}'));
  const isAgain = (await read(RELEASE)).release === release;
  const last = new Set(isAgain ? [] : Object.values(await read('public/sw-assets.json')));
  return (path) => path.startsWith('chunks/') && (isAgain || last.has(`/${path}`));
}

export default async function main() {
  const started = performance.now();
  const { release, outDir } = await build();
  console.log(`Release ${release} stands in ${outDir}/ (${Math.round(performance.now() - started)} ms).`);
  await esbuild.stop();
}

async function bundle(folder: string, entryPoints: string[], options: esbuild.BuildOptions) {
  const { outputFiles, metafile } = await esbuild.build({
    entryPoints: entryPoints.map((path) => `${folder}/${path}`),
    outbase: folder,
    outdir: 'out',
    chunkNames: 'chunks/[name]-[hash]',
    bundle: true,
    write: false,
    metafile: true,
    target: 'es2022',
    // Half the size of escapes for Urdu and its neighbours. Everything is served as UTF-8.
    charset: 'utf8',
    logLevel: 'warning',
    ...options,
  });
  const webPath = (path: string) => relative(resolve('out'), path).replaceAll(sep, '/');
  const files: Files = new Map(outputFiles?.map(({ path, contents }) => [webPath(path), contents]));
  return { files, inputs: metafile?.inputs ?? {}, outputs: metafile?.outputs ?? {} };
}

/** A script that imports a style sheet gets its text, whole: the shell brings its looks along. */
function sheetsAsText(options: esbuild.BuildOptions): esbuild.Plugin {
  return {
    name: 'sheets-as-text',
    setup(build) {
      build.onLoad({ filter: /\.css$/ }, async ({ path }) => {
        const { files } = await bundle('public', [relative('public', path)], options);
        const [contents = ''] = files.values();
        return { contents, loader: 'text' };
      });
    },
  };
}

/** Browsers read long records several times faster as text, and every start reads them. */
const recordsAsText: esbuild.Plugin = {
  name: 'records-as-text',
  setup(build) {
    build.onLoad({ filter: /\.json$/ }, async ({ path }) => {
      // Left to esbuild, which takes only the few members of it that are used.
      if (path === resolve('package.json')) return undefined;
      const text = JSON.stringify(JSON.parse(await readFile(path, 'utf8')));
      return { contents: `export default /* @__PURE__ */ JSON.parse(${JSON.stringify(text)});` };
    });
  },
};

/** The shell's document is the same on every device, so it is put together here and not at each start. */
function putTogether(script: Uint8Array) {
  const page: { DodevaVhellAssets?: object } = createContext({ ZarlenProductIdentity: { version } });
  runInContext(Buffer.from(script).toString(), page);
  return Buffer.from(`globalThis.DodevaVhellAssets=Object.freeze(${JSON.stringify(page.DodevaVhellAssets)});\n`);
}

/**
 * Keeps what every start needs in a few chunks. esbuild makes a chunk of each set of modules that the same entries reach,
 * so the start would fall into dozens, for the sake of screens that share some of it. But these load when the start has
 * long run: let each of them reach all units that the pages' scripts import. To import a unit does nothing.
 */
function startInOnePiece(scripts: readonly string[]): esbuild.Plugin {
  return {
    name: 'start-in-one-piece',
    setup(build) {
      build.onResolve({ filter: /^\./ }, async ({ path, resolveDir, kind, pluginData }) => {
        if (kind !== 'dynamic-import' || pluginData === 'late') return undefined;
        const found = await build.resolve(path, { resolveDir, kind, pluginData: 'late' });
        return /\bnode_modules\b/.test(found.path) ? found : { path: found.path, namespace: 'late' };
      });
      const sources = Promise.all(scripts.map((path) => readFile(`public/${path}`, 'utf8')));
      build.onLoad({ filter: /./, namespace: 'late' }, async ({ path }) => {
        const units = (await sources).join('').matchAll(/^import .* from '(\..+)';$/gm);
        const start = Array.from(units, ([, unit = '']) => `import ${JSON.stringify(resolve('public', unit))};`);
        return { contents: `${start.join('')}export * from ${JSON.stringify(path)};`, resolveDir: dirname(path) };
      });
    },
  };
}

/** A page asks for its modules with the release, a chunk would ask without: the module would run twice. */
function refuseSecondAddress(outputs: esbuild.Metafile['outputs']) {
  for (const [path, { imports }] of Object.entries(outputs)) {
    const twice = imports.find((imported) => imported.path in outputs && !imported.path.includes('/chunks/'));
    if (twice)
      throw new Error(`${path} imports ${twice.path}, which a page loads: move what both need to a third file`);
  }
}

/**
 * The worker of the offline copy. It finds the addresses that a device keeps in the constant `OFFLINE_SALES_ASSETS`. The
 * same list is served, for a worker that is older than the release: chunks have other names in each.
 */
async function buildWorker(paths: string[], release: string): Promise<Files> {
  const assets = paths.filter((path) => !notKept.test(path)).map((path) => `/${path}`);
  const list = JSON.stringify(assets.sort());
  const { files } = await bundle('public', ['sw.ts'], {
    format: 'iife',
    minify: true,
    define: { OFFLINE_SALES_ASSETS: list },
    // Each release has another worker, so that browsers install it: then they compile the scripts.
    banner: { js: `/* ${release} */` },
  });
  return files.set('sw-assets.json', Buffer.from(list));
}

/** While developing, pages reload by themselves, and the worker steps aside so that they always get the new files. */
async function addDevelopment(files: Files, pages: Pages, release: string) {
  const development = await bundle('tools/dev', ['reload.ts', 'sw.ts'], { format: 'iife' });
  files.set('dev/release.txt', Buffer.from(release));
  files.set('dev/reload.js', required(development.files, 'reload.js'));
  files.set('sw.js', required(development.files, 'sw.js'));
  for (const [path, html] of pages) {
    pages.set(path, html.replace('</head>', '<script src="/dev/reload.js"></script></head>'));
  }
}

function required(files: Files, path: string) {
  const content = files.get(path);
  if (!content) throw new Error(`${path} was not built`);
  return content;
}
