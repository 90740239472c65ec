/*
 * Serves small builds from a temporary folder and checks status, headers and bodies of the
 * answers, using injected requests instead of an open port. Each test starts with a fresh folder,
 * a build named r1 and a server on it. Some then write another build into the same folder, to see
 * what a running server makes of it.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import fastify from 'fastify';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { registerStatic } from '../../server/http/static.ts';

let folder: string;
let app: ReturnType<typeof fastify>;
/**
 * Goes on counting across tests and becomes the modification time of release.json, in seconds. Two
 * builds written within the same instant thus still differ in time.
 */
let builds = 0;

/** Writes a build as the build does: the release last. */
function build(release: string, files: Record<string, string>) {
  // The folders may exist already: a second build overwrites the files it names and leaves the
  // others in place.
  for (const name of ['styles', 'chunks']) mkdirSync(join(folder, 'public', name), { recursive: true });
  for (const [path, content] of Object.entries(files)) writeFileSync(join(folder, 'public', path), content);
  writeFileSync(join(folder, 'release.json'), JSON.stringify({ release }));
  builds += 1;
  utimesSync(join(folder, 'release.json'), builds, builds);
}

const get = (url: string, headers = {}, method: 'GET' | 'HEAD' = 'GET') => app.inject({ url, method, headers });

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zarlen-static-'));
  build('r1', {
    'app.html':
      '<link rel="stylesheet" href="/styles/app.css?v=r1"><script type="module" src="/start.js?v=r1"></script>',
    'home.html': 'home',
    '404.html': 'not here',
    'start.js': 'start()',
    'chunks/a1.js': 'chart()',
    'styles/app.css': 'body{}',
    'icon.png': 'png',
  });
  app = fastify();
  registerStatic(app, join(folder, 'public'), {});
});

afterEach(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

// Long keeping is allowed only where an address can never mean other content: a file asked for
// with the current release, or a chunk. A stale v=r0 has to be checked again each time, and a page
// asked for with a release is not stored at all.
test.each([
  ['/', 'text/html; charset=utf-8', 'no-cache'],
  ['/app.html?v=r1', 'text/html; charset=utf-8', 'no-store'],
  ['/start.js', 'text/javascript; charset=utf-8', 'no-cache'],
  ['/start.js?v=r0', 'text/javascript; charset=utf-8', 'no-cache'],
  ['/start.js?v=r1', 'text/javascript; charset=utf-8', 'public, max-age=31536000, immutable'],
  ['/styles/app.css?v=r1', 'text/css; charset=utf-8', 'public, max-age=31536000, immutable'],
  ['/chunks/a1.js', 'text/javascript; charset=utf-8', 'public, max-age=31536000, immutable'],
])('%s is %s, kept by browsers: %s', async (url, type, cacheControl) => {
  const answer = await get(url);
  expect(answer.statusCode).toBe(200);
  expect(answer.headers).toMatchObject({
    'content-type': type,
    'cache-control': cacheControl,
    'x-zarlen-asset-version': 'r1',
    'x-content-type-options': 'nosniff',
  });
});

test('a tag names exactly the bytes that were sent, and saves sending them again', async () => {
  const plain = await get('/start.js');
  const packed = await get('/start.js', { 'accept-encoding': 'br, gzip' });
  expect(gunzipSync(packed.rawPayload).toString()).toBe('start()');
  expect(packed.headers.etag).not.toBe(plain.headers.etag);
  // A quality of 0 refuses gzip outright, so the bytes must come unpacked even though the word
  // gzip is in the header.
  expect((await get('/start.js', { 'accept-encoding': 'gzip;q=0, br' })).body).toBe('start()');

  for (const [encoding, { etag }] of [
    ['identity', plain.headers],
    ['gzip', packed.headers],
  ] as const) {
    // The tag was given out for the address without a release and holds for this one too, as long
    // as the encoding is the same.
    const again = await get('/start.js?v=r1', { 'accept-encoding': encoding, 'if-none-match': String(etag) });
    expect([again.statusCode, again.body]).toEqual([304, '']);
    expect(again.headers).toMatchObject({ etag, 'x-zarlen-asset-version': 'r1' });
  }
  const head = await get('/app.html', {}, 'HEAD');
  expect([head.statusCode, head.body, head.headers['x-zarlen-asset-version']]).toEqual([200, '', 'r1']);
});

// release.json lies beside the public folder, so these addresses try to climb out of it, plainly
// or encoded. Folders count as having no file either.
test.each([
  ['/release.json'],
  ['/../release.json'],
  ['/%2e%2e/release.json'],
  ['/..%2frelease.json'],
  ['//release.json'],
  ['/styles'],
  ['/styles/'],
  ['/nothing.js'],
])('%s has no file', async (url) => {
  const answer = await get(url);
  expect([answer.statusCode, answer.headers['x-zarlen-asset-version']]).toEqual([404, 'r1']);
});

test('a page names what it loads before the browser has read it', async () => {
  // app.html is still the one from the first build, hence v=r1 in the links. Static imports of the
  // start script are followed, while import() is left out because it loads later. b2.js is listed
  // although no such file was written: the names come from the script's text.
  build('r2', { 'start.js': 'import "./chunks/a1.js";import{b}from"./chunks/b2.js";import("./chunks/later.js")' });
  expect((await get('/app.html')).headers.link?.toString().split(', ')).toEqual([
    '</styles/app.css?v=r1>; rel=preload; as=style',
    '</start.js?v=r1>; rel=modulepreload',
    '</chunks/a1.js>; rel=modulepreload',
    '</chunks/b2.js>; rel=modulepreload',
  ]);
});

test('the root is the home page, and an address without a page gets the one that helps on', async () => {
  expect((await get('/')).body).toBe('home');
  // The star matches any tag, but a missing page must still answer 404 with its body, not 304.
  expect(await get('/gone.html', { 'if-none-match': '*' })).toMatchObject({ statusCode: 404, body: 'not here' });
});

test('a new build is served as soon as it is complete, and open pages still get the files of theirs', async () => {
  // These changes on disk stay unseen while release.json is untouched, so a half-written build is
  // not served.
  writeFileSync(join(folder, 'public/start.js'), 'start(2)');
  rmSync(join(folder, 'public/chunks/a1.js'));
  expect((await get('/start.js')).body).toBe('start()');
  build('r2', {});
  const served = async (url: string) => {
    const { body, headers } = await get(url);
    return [body, headers['x-zarlen-asset-version']];
  };
  expect(await served('/start.js')).toEqual(['start(2)', 'r2']);
  expect(await served('/start.js?v=r1')).toEqual(['start()', 'r1']);
  // The chunk is gone from disk and its address names no release, so it has to come from what the
  // server kept of r1.
  expect(await served('/chunks/a1.js')).toEqual(['chart()', 'r1']);
  // Pages are the exception: even when asked for with the old release, they come from the new
  // build.
  expect((await served('/app.html?v=r1'))[1]).toBe('r2');
});

test('another price is another release, so that devices keep no old one for the time without a connection', async () => {
  build('r1', {
    'terms.html': '<script src="/menu.js?v=r1"></script><!--price: <b>{{price}}</b>-->Nothing to pay<!--/price-->',
    'sitemap.xml': '{{site}}/terms.html',
  });
  const seen = [];
  // Without a price the page shows the text between the two comments; with one it shows the
  // template inside the first comment, with the price escaped for HTML.
  for (const price of [undefined, 'Rs 500 <a month>', 'Rs 600']) {
    const server = fastify();
    registerStatic(server, join(folder, 'public'), { site: 'https://shop.example', ...(price && { price }) });
    const { body, headers } = await server.inject('/terms.html');
    const release = String(headers['x-zarlen-asset-version']);
    const [script, text] = body.split('</script>');
    // The r1 written in the page is replaced by the release being served, or its scripts would be
    // asked for under another name.
    expect(script).toBe(`<script src="/menu.js?v=${release}">`);
    seen.push([text, release, headers.etag]);
    expect((await server.inject('/sitemap.xml')).body).toBe('https://shop.example/terms.html');
    await server.close();
  }
  expect(seen.map(([text]) => text)).toEqual(['Nothing to pay', '<b>Rs 500 &lt;a month&gt;</b>', '<b>Rs 600</b>']);
  // Three texts, three releases and three tags make 9 values; fewer would mean that two prices
  // share one of them.
  expect(new Set(seen.flat()).size).toBe(9);
});
