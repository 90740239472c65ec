/*
 * Builds the app into a temporary folder and checks what lies there: pages, scripts, chunks and
 * total size. The folder first gets the remains of an earlier release, so the first build is
 * already an update. The tests share that folder and the release name from the setup, and one of
 * them builds into it again. The test of a refused write uses a folder of its own.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { list, writeTrees } from '../../tools/build/files.ts';
import { build } from '../../tools/build.ts';

/** What an earlier build left in the folder: a chunk of the last release, and one of the release before. */
const LAST_CHUNKS = { 'chunks/last.js': 'last()', 'chunks/older.js': 'older()' };

let outDir: string;
let release: string;
/**
 * outDir is looked up at each call and is set only in beforeAll, so this can be used inside tests
 * but not while the file loads.
 */
const read = (path: string) => readFile(join(outDir, 'public', path), 'utf8');

beforeAll(async () => {
  outDir = await mkdtemp(join(tmpdir(), 'zarlen-build-'));
  // The asset list names chunks/last.js and last.js but not chunks/older.js, which makes the older
  // chunk a leftover that the last release no longer used.
  const site = { 'sw-assets.json': '["/chunks/last.js","/last.js"]', 'last.js': '', ...LAST_CHUNKS };
  const files = new Map(Object.entries(site).map(([path, text]) => [path, Buffer.from(text)]));
  await writeTrees({ folder: join(outDir, 'public'), files });
  await writeFile(join(outDir, 'release.json'), '{"release":"last"}');
  ({ release } = await build({ outDir }));
});
afterAll(() => rm(outDir, { recursive: true }));

test('the same sources are the same release', async () => {
  expect(release).toMatch(/^[\w.-]{1,80}$/);
  // This is the second build into the folder. Of the three old scripts only the chunk on the last
  // release's list may be left: last.js was listed but is no chunk, and older.js was not listed.
  expect(await build({ outDir })).toMatchObject({ release, serverChanged: false });
  // A page that was open before the update goes on, also after one more start.
  const files = await list(join(outDir, 'public'), /(last|older)\.js$/);
  expect(files).toEqual(['chunks/last.js']);
});

test('a build that the disk refuses leaves the last one whole', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-last-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const laying = (text: string, ...paths: string[]) =>
    writeTrees({ folder, files: new Map(paths.map((path) => [path, Buffer.from(text)])) });
  // Here chunks is written as a plain file, which makes the path chunks/next.js impossible in the
  // next call.
  await laying('last', 'main.js', 'chunks');
  // There is a file where the folder should be.
  await expect(laying('next', 'main.js', 'chunks/next.js')).rejects.toThrow();
  // The list must be exactly as before, so the failed call may leave no half-written files behind.
  // The content of main.js shows that it was not replaced before the failure.
  expect(await list(folder)).toEqual(['chunks', 'main.js']);
  expect(await readFile(join(folder, 'main.js'), 'utf8')).toBe('last');
});

test('pages name only code that was built, each with the release', async () => {
  const files = await list(join(outDir, 'public'));
  const pages = await Promise.all(files.filter((path) => path.endsWith('.html')).map(read));
  // Captures what follows the first slash, query included, so src="/app.js?v=1" gives app.js?v=1.
  // An address without the right release therefore fails the comparison below.
  const addresses = [...pages.join('').matchAll(/(?:src|href)="\/([^"]+\.(?:js|css)[^"]*)"/g)].map(
    ([, address]) => address,
  );
  // Without this, a pattern that matches nothing would leave an empty list and the last check
  // would pass.
  expect(addresses.length).toBeGreaterThan(20);
  // The server writes the last from the operator's settings.
  const built = new Set([...files, 'site-config.js'].map((path) => `${path}?v=${release}`));
  expect(addresses.filter((address) => !built.has(`${address}`))).toEqual([]);
});

test('a start asks for its modules in a few pieces', async () => {
  const scripts = await Promise.all(['start.js', 'app.js'].map(read));
  // The set counts a chunk once, even when both scripts name it.
  const chunks = new Set(scripts.join('').match(/\bchunk-\w+\.js/g));
  expect(chunks.size).toBeGreaterThan(0);
  expect(chunks.size).toBeLessThan(8);
  // What these hold is in the one script that browsers keep compiled.
  const held = await Promise.all([...chunks].map((chunk) => read(`chunks/${chunk}`)));
  expect(held.filter((code) => !code.includes('=ZarlenUnits['))).toEqual([]);
});

test('the phone has the same page but for its delivery and its server', async () => {
  const [browser, phone] = await Promise.all([read('app.html'), read('index.html')]);
  // Lines are compared by position, so a line added or dropped in the phone's page would shift the
  // rest and show up as many differences.
  const differing = phone.split('\n').filter((line, index) => line !== browser.split('\n')[index]);
  expect(differing.map((line) => line.trim())).toEqual(['<meta name="zarlen-ui-delivery" content="apk" />']);
});

test('a release fits into the space that a device keeps for it', async () => {
  const files = await list(join(outDir, 'public'));
  const sizes = await Promise.all(files.map((path) => stat(join(outDir, 'public', path))));
  expect(files.length).toBeLessThan(2048);
  // The limit is 24 MiB, or 25,165,824 bytes, summed over the public folder.
  expect(sizes.reduce((total, { size }) => total + size, 0)).toBeLessThan(24 * 1024 * 1024);
});
