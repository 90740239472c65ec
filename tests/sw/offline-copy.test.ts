/*
 * Runs the offline worker against the fake browser and checks which release of the app each tab
 * gets. The usual start is visited, which leaves tab "a" on r1; a test then changes the site, the
 * disk or the open tabs. Opening a page after a change of release makes the worker try to prepare
 * the new copy, so the order of these steps matters. The outcome is read from the text served, the
 * status a tab heard and the copies left in the caches.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { documentRelease } from '../../public/sw/release.ts';
import { fakeBrowser, origin } from './fake-browser.ts';

/**
 * The release is the fourth part of a cache name when split at the dashes, so a release with a
 * dash in it would be cut short here.
 */
const stored = async (caches: CacheStorage) =>
  (await caches.keys()).filter((name) => name.startsWith('riridarez-ui-v4-')).map((name) => name.split('-')[3]);

/** A browser that has visited the site: its worker is installed, and tab `a` runs on release `r1`. */
async function visited(files = {}) {
  // Installing comes first because it fills the cache; the page of tab "a" is then served by an
  // active worker.
  const browser = fakeBrowser(files);
  const worker = browser.worker();
  await worker.install();
  await worker.activate();
  await worker.open('a');
  // Calling another gives a second worker over the same caches and tabs, but with none of the
  // first one's memory.
  return { ...browser, worker, another: browser.worker };
}

describe('the release of a page', () => {
  const releaseOf = (html: string, release = 'r1') =>
    documentRelease(new Response(html, { headers: { 'X-Zarlen-Asset-Version': release } }), html, origin);

  // Only the site's own scripts and style sheets need the stamp. Icons, manifests, plain links and
  // scripts from elsewhere may go without.
  test.each([
    ['<script defer src="/a.js?v=r1"></script><link rel="stylesheet" href=\'/a.css?v=r1\'>'],
    ['<link rel="icon" href="/icon.png"><link rel="manifest" href="/m.webmanifest">'],
    ['<script src="https://other.test/a.js"></script>'],
    ['<a href="/a.js">no code</a>'],
  ])('is accepted: %s', (html) => expect(releaseOf(html)).toBe('r1'));

  // One unstamped or differently stamped file is enough. The rows also try reversed attributes, a
  // ">" inside quotes, capitals, line breaks and a second v in the address.
  test.each([
    ['<link href="/a.css" rel="stylesheet">'],
    ['<script title="a > b" src="/a.js?v=r2"></script>'],
    ['<SCRIPT\n type="module"\n SRC="/a.mjs?v=r1&v=r2&x"></SCRIPT><script src="/b.js?w=r1"></script>'],
  ])('is refused as mixed: %s', (html) => expect(() => releaseOf(html)).toThrow('unstamped or mixed release code'));

  // The name may not be empty, hold a slash or run to 81 characters.
  test.each([[''], ['a/b'], ['x'.repeat(81)]])('is no release: "%s"', (name) =>
    expect(() => releaseOf('', name)).toThrow('did not identify its UI release'),
  );
});

describe('without a connection', () => {
  test('pages open from the device, and say why they are not the newest', async () => {
    const { site, worker } = await visited();
    site.online = false;
    // The query doesn't keep the stored page from being found, while an address that was never
    // stored gets the fallback page.
    expect(await worker.open('b', '/app.html?offline=1')).toContain('/start.js?v=r1');
    expect(await worker.open('c', '/elsewhere.html')).toBe('offline page');
    expect(await (await worker.get('b', '/start.js?v=r1'))?.text()).toBe('start()');
    expect(await (await worker.get('b', '/'))?.text()).toBe('root page');
    expect(await worker.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({
      status: 'retained',
      message: expect.stringMatching(/^A UI update could not be prepared\. This page keeps its verified release\. ./),
    });
  });

  test('a device that has kept nothing says that too', async () => {
    const { site, caches, worker } = fakeBrowser();
    site.online = false;
    // Nothing was installed, so not even the fallback page is there and the worker has to write a
    // page of its own.
    expect(await worker().open('a')).toContain('Reconnect to prepare this app');
    await expect(worker().install()).rejects.toThrow('could not be reached');
    expect(await stored(caches)).toEqual([]);
  });

  test('only a call without an answer gets one from the worker', async () => {
    const { site, worker } = await visited();
    // A 500 is an answer and reaches the page unchanged. Only a request that fails outright is
    // turned into the 503 below.
    site.tamper = () => Response.json({ error: 'Broken' }, { status: 500 });
    expect((await worker.get('a', '/api/sales', 'POST'))?.status).toBe(500);
    site.online = false;
    const answer = await worker.get('a', '/api/sales', 'POST');
    expect(answer?.status).toBe(503);
    expect(await answer?.json()).toMatchObject({ code: 'SERVER_UNREACHABLE', offline: true });
  });

  test('a page that looks for an update is left in peace', async () => {
    const { site, worker } = await visited();
    site.online = false;
    // Undefined means that the tab has heard no message at all: a failed look for news isn't
    // reported.
    expect(await worker.say('a', 'ZARLEN_UI_RELEASE_CHECK')).toBeUndefined();
  });
});

test('an address without a page is no sign of a missing server', async () => {
  const { worker } = await visited();
  // The site's 404 goes through as it is, and the status stays "ready" rather than "retained", as
  // it would be without a server.
  expect(await worker.open('b', '/elsewhere.html')).toBe('Not found');
  expect(await worker.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({ status: 'ready' });
});

test('a browser that only asks whether its page is still good gets the page', async () => {
  const { site, worker } = await visited();
  // The tag matches the current page, so passing it on to the site would bring a 304 without a
  // body and leave the tab empty.
  const tag = site.answer('/app.html', null).headers.get('ETag');
  expect(await worker.open('b', '/app.html', { 'If-None-Match': tag })).toContain('/start.js?v=r1');
  expect(await worker.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({ status: 'ready' });
});

describe('an update', () => {
  test('goes to the next page, while open ones keep their release', async () => {
    const { site, worker } = await visited();
    expect(await worker.say('a', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({ status: 'ready', release: 'r1' });
    site.release = 'r2';
    site.files['/start.js'] = 'start(2)';
    // Tab "a" learns of the update but is still counted as running on r1.
    expect(await worker.say('a', 'ZARLEN_UI_RELEASE_CHECK')).toMatchObject({ status: 'update', release: 'r1' });

    expect(await worker.open('b')).toContain('/start.js?v=r2');
    // The address bears no release here, so the worker must choose by the tab that asks: the same
    // path gives two different texts.
    expect(await (await worker.get('b', '/start.js'))?.text()).toBe('start(2)');
    expect(await (await worker.get('a', '/start.js'))?.text()).toBe('start()');
    expect(await worker.say('a', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({
      status: 'update',
      message: 'A newer UI is ready. Finish or save current work before reloading.',
    });
  });

  test('brings the files that the running worker has never heard of', async () => {
    const { site, worker } = await visited({ '/chunks/old.js': 'old' });
    site.release = 'r2';
    delete site.files['/chunks/old.js'];
    site.files['/chunks/new.js'] = 'new';
    await worker.open('b');
    // Offline, these files can only come from the copies made before.
    site.online = false;
    expect(await (await worker.get('b', '/chunks/new.js'))?.text()).toBe('new');
    expect(await (await worker.get('a', '/chunks/old.js'))?.text()).toBe('old');
    // The copy of r1 never held this file. Serving it from r2 would mix releases, so the tab gets
    // a conflict.
    expect((await worker.get('a', '/chunks/new.js'))?.status).toBe(409);
  });

  test('downloads only what changed', async () => {
    const { site, worker } = await visited({ '/big.wasm': 'engine', '/look.css': 'old', '/chunks/a1.js': 'chart' });
    site.release = 'r2';
    site.files['/look.css'] = 'new';
    site.sent = [];
    const asked: string[] = [];
    // Used as an ear here: it notes each request that reached the site and changes nothing.
    site.tamper = (path, answer) => {
      asked.push(path);
      return answer;
    };
    await worker.open('b');
    // The page is sent again because its stamp changed. The script kept its text, so it is
    // answered with a 304 and is missing from this list.
    expect(site.sent.sort()).toEqual(['/app.html', '/look.css', '/sw-assets.json']);
    expect(asked).toContain('/big.wasm');
    // A file under /chunks/ that was already kept is taken over without asking the site, unlike
    // /big.wasm, which is asked for and found unchanged.
    expect(asked).not.toContain('/chunks/a1.js');
    site.online = false;
    for (const [path, content] of [
      ['/big.wasm?v=r2', 'engine'],
      ['/chunks/a1.js', 'chart'],
    ] as const) {
      const file = await worker.get('b', path);
      // Files taken over from r1 must bear the new release, though their bodies never travelled
      // again.
      expect([await file?.text(), file?.headers.get('X-Zarlen-Asset-Version')]).toEqual([content, 'r2']);
    }
  });

  test.each([
    ['another release', { 'X-Zarlen-Asset-Version': 'r1', ETag: '"engine"' }],
    ['another tag', { 'X-Zarlen-Asset-Version': 'r2', ETag: '"other"' }],
  ])('believes no "unchanged" that names %s', async (_, headers) => {
    const { site, worker } = await visited({ '/big.wasm': 'engine' });
    site.release = 'r2';
    site.sent = [];
    // Only the 304 answers are changed. One that doesn't name both the new release and the right
    // tag is not believed, and the file is then fetched in full.
    site.tamper = (_path, answer) => (answer.status === 304 ? new Response(null, { status: 304, headers }) : answer);
    await worker.open('b');
    expect(site.sent).toContain('/big.wasm');
  });

  // Each row spoils the answer for one script in its own way. The last body is one byte more than
  // 24 MiB.
  test.each([
    ['a file is missing', 'became unavailable', () => new Response('', { status: 404 })],
    [
      'the server changed meanwhile',
      'UI assets changed',
      (r: Response) => withHeader(r, 'X-Zarlen-Asset-Version', 'r3'),
    ],
    ['a script is a web page', 'incorrect content type', (r: Response) => withHeader(r, 'Content-Type', 'text/html')],
    ['it is too large', 'cache budget', (r: Response) => new Response(new Uint8Array(25_165_825), r)],
  ])('leaves the device as it was when %s', async (_, reason, spoil) => {
    const { site, worker, caches } = await visited();
    site.release = 'r2';
    site.files['/start.js'] = 'start(2)';
    site.tamper = (path, answer) => (path === '/start.js' ? spoil(answer) : answer);
    expect(await worker.open('b')).toContain('/start.js?v=r1');
    // The failed attempt must leave no half-filled cache of r2 behind.
    expect(await stored(caches)).toEqual(['r1']);
    const heard = await worker.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1');
    expect(heard).toMatchObject({ status: 'retained', message: expect.stringContaining(reason) });
  });

  test('that comes slowly holds no page up', async () => {
    const { site, worker } = await visited();
    // Only these two are faked, so that the test can pass 40 seconds at once while promises go on
    // as usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    site.release = 'r2';
    site.files['/start.js'] = 'two';
    site.tamper = (path, answer) => (path === '/start.js' ? letterByLetter('two', 10_000, answer) : answer);
    const page = worker.open('b');
    // Three letters and the end of the body take 10 seconds each, 40 in all. After 15 the page
    // must already be there, from the old release.
    await vi.advanceTimersByTimeAsync(15_000);
    expect(await page).toContain('/start.js?v=r1');
    await vi.advanceTimersByTimeAsync(25_000);
    site.online = false;
    // The download went on behind the page and ended at 40 seconds, so the next page starts on r2
    // even without a connection.
    expect(await worker.open('c')).toContain('/start.js?v=r2');
  });

  test('finds no room on a full device, whose pages open all the same', async () => {
    const { site, worker, disk } = await visited();
    disk.full = true;
    expect(await worker.open('b')).toContain('/start.js?v=r1');
    // A full disk alone is no reason to complain: r1 is still the newest and is fully kept.
    expect(await worker.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1')).toMatchObject({ status: 'ready' });
    site.release = 'r2';
    expect(await worker.open('c')).toContain('/start.js?v=r1');
    expect(await (await worker.get('c', '/start.js'))?.text()).toBe('start()');
    const heard = await worker.say('c', 'ZARLEN_UI_RELEASE_HELLO', 'r1');
    expect(heard).toMatchObject({ status: 'retained', message: expect.stringContaining('Quota exceeded.') });
  });

  test('that finds no room gets that of releases which nobody uses any more', async () => {
    const { site, worker, tabs, disk, caches } = await visited();
    tabs.delete('a');
    site.release = 'r2';
    await worker.open('b');
    site.release = 'r3';
    disk.full = true;
    // The fake disk stays full whatever is deleted, so r3 still fails and the page gets r2. What
    // counts is that r1, which no tab uses, is gone.
    expect(await worker.open('c')).toContain('/start.js?v=r2');
    expect(await stored(caches)).toEqual(['r2']);
  });

  test('leaves the books the room of releases which nobody uses any more', async () => {
    const { site, worker, tabs, caches } = await visited();
    site.release = 'r2';
    await worker.open('b');
    // Left behind by a worker that the browser stopped.
    await caches.open('riridarez-ui-v4-r3-half');
    await worker.say('b', 'ZARLEN_UI_ROOM_NEEDED');
    // The half-made copy goes at once, while r1 stays because tab "a" still runs on it.
    expect(await stored(caches)).toEqual(['r1', 'r2']);
    tabs.delete('a');
    expect(await worker.say('b', 'ZARLEN_UI_ROOM_NEEDED')).toEqual({ type: 'ZARLEN_UI_ROOM_MADE' });
    expect(await stored(caches)).toEqual(['r2']);
  });

  test('leaves a full device the release of an open page that it had no room to note', async () => {
    const { site, worker, another, tabs, disk, caches } = await visited();
    // The page opens, but the worker can't write down that tab "b" runs on r1.
    disk.full = true;
    await worker.open('b');
    disk.full = false;
    tabs.delete('a');
    site.release = 'r2';
    await worker.open('c');
    // The new worker remembers nothing of tab "b" and finds no note of it, so it has to ask before
    // it may remove r1.
    const restarted = another();
    // Not awaited yet: the worker is waiting for the answer of tab "b", which is sent two lines
    // further down.
    const room = restarted.say('c', 'ZARLEN_UI_ROOM_NEEDED');
    await expect.poll(() => tabs.get('b')).toEqual([{ type: 'ZARLEN_UI_RELEASE_ASKED' }]);
    await restarted.say('b', 'ZARLEN_UI_RELEASE_HELLO', 'r1');
    await room;
    expect(await stored(caches)).toEqual(['r1', 'r2']);
  });

  test('that the browser has damaged leaves the one before for a start without a connection', async () => {
    const { site, worker, tabs, caches } = await visited();
    site.release = 'r2';
    await worker.open('b');
    const name = (await caches.keys()).find((key) => key.includes('-ui-v4-r2')) ?? '';
    // One file is taken out of the copy of r2, as if the browser had lost it.
    await (await caches.open(name)).delete(`${origin}/start.js?v=r2`);
    tabs.delete('a');
    // No tab runs on r1 now, but r2 is incomplete. Making room must therefore spare r1, the only
    // copy that can still start a page.
    await worker.say('b', 'ZARLEN_UI_ROOM_NEEDED');
    site.online = false;
    expect(await worker.open('c')).toContain('/start.js?v=r1');
  });

  test('is prepared once, however many pages and workers want it', async () => {
    const { site, worker, another, caches } = await visited();
    site.release = 'r2';
    site.sent = [];
    // Two pages and a second worker want r2 at the same moment. The list of files must be fetched
    // once, so those that come later have to find the copy already made.
    await Promise.all([worker.open('b'), worker.open('c'), another().install()]);
    expect(site.sent.filter((path) => path === '/sw-assets.json')).toHaveLength(1);
    expect(await stored(caches)).toEqual(['r1', 'r2']);
  });

  test('never removes a release that an open page runs on', async () => {
    const { site, worker, caches, tabs } = await visited();
    // Each tab is named after the release it opens on, so r1, r2 and r3 are all in use afterwards.
    for (const release of ['r2', 'r3']) {
      site.release = release;
      await worker.open(release);
    }
    site.release = 'r4';
    // With three releases in use there is no place for a fourth: the page opens on r3 and is told
    // to close tabs.
    expect(await worker.open('d')).toContain('?v=r3');
    expect((await worker.say('d', 'ZARLEN_UI_RELEASE_HELLO', 'r3'))?.message).toContain('Close unused app tabs');
    expect(await stored(caches)).toEqual(['r1', 'r2', 'r3']);

    // Closing one tab frees its release, and the next page makes room for r4 by itself.
    tabs.delete('r2');
    expect(await worker.open('e')).toContain('?v=r4');
    expect(await stored(caches)).toEqual(['r1', 'r3', 'r4']);
  });

  test('replaces a copy that the browser has damaged', async () => {
    const { worker, caches } = await visited();
    const [name = ''] = (await caches.keys()).filter((key) => key.includes('-ui-v4-'));
    await (await caches.open(name)).delete(`${origin}/start.js?v=r1`);
    await worker.open('b');
    // The release is the same but the cache has a new name, so the repaired copy is made beside
    // the damaged one and not inside it.
    expect(await caches.keys()).not.toContain(name);
    expect(await (await worker.get('a', '/start.js'))?.text()).toBe('start()');
  });
});

describe('a page never mixes releases', () => {
  test('a file of another one is refused, and the page hears why', async () => {
    const { worker, tabs } = await visited();
    const answer = await worker.get('a', '/start.js?v=r2');
    const message = 'A module requested another UI release. Keep the current draft and reload after saving.';
    expect([answer?.status, await answer?.text()]).toEqual([409, message]);
    expect(tabs.get('a')).toEqual([{ type: 'ZARLEN_UI_RELEASE_STATUS', status: 'blocked', message }]);
    // The worker served this tab r1, so a page that claims r2 is blocked rather than believed.
    expect(await worker.say('a', 'ZARLEN_UI_RELEASE_HELLO', 'r2')).toMatchObject({ status: 'blocked' });
  });

  test('a page from before the worker waits until it has said its release', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { worker, tabs } = await visited();
    // These tabs never opened through the worker, so it can't know their release.
    tabs.set('early', []).set('silent', []);
    // Neither request is awaited yet. The first is held until its tab says hello, the second until
    // the worker gives up on it, within 5 seconds.
    const [early, silent] = [worker.get('early', '/start.js'), worker.get('silent', '/start.js')];
    await worker.say('early', 'ZARLEN_UI_RELEASE_HELLO', 'r1');
    expect(await (await early)?.text()).toBe('start()');
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await (await silent)?.text()).toContain('no verified UI release');
    vi.useRealTimers();
  });

  // Null means that the worker leaves the request to the browser. A script or font of this site
  // that the release doesn't hold gets 409 and isn't fetched.
  test.each([
    ['/sw.js', null],
    ['/downloads/zarlen.apk', null],
    ['/api/sync/events', null],
    ['/healthz', null],
    ['/site-config.js', null],
    ['/photo.png', null],
    ['https://other.test/a.js', null],
    ['/start.js', 200],
    ['/unknown.js', 409],
    ['/unknown.woff2', 409],
  ])('%s is answered with %s', async (path, status) => {
    const { worker } = await visited();
    expect((await worker.get('a', path))?.status ?? null).toBe(status);
  });

  test('128 pages are enough, until one is closed', async () => {
    const { worker, tabs } = await visited();
    // Tab "a" is the first, so counting from 2 to 128 makes 128 open pages, and "late" is one too
    // many.
    for (let count = 2; count <= 128; count += 1) await worker.open(`tab ${count}`);
    tabs.set('late', []);
    const hello = () => worker.say('late', 'ZARLEN_UI_RELEASE_HELLO', 'r1');
    expect(await hello()).toMatchObject({ message: 'Close unused app tabs before opening another.' });
    // The same hello succeeds once a tab has gone, so closed tabs must not be counted.
    tabs.delete('tab 7');
    expect(await hello()).toMatchObject({ status: 'ready' });
  });
});

/**
 * Sends one letter after each pause and closes after one pause more, so a text of three letters
 * takes four pauses.
 */
function letterByLetter(text: string, pause: number, { headers }: Response) {
  const letters = [...text];
  const body = new ReadableStream({
    async pull(controller) {
      await new Promise((resolve) => setTimeout(resolve, pause));
      const letter = letters.shift();
      if (letter) controller.enqueue(new TextEncoder().encode(letter));
      else controller.close();
    },
  });
  return new Response(body, { headers });
}

/**
 * The new answer takes over the body, so the old one can't be read afterwards, and its status is
 * 200 whatever it was before.
 */
function withHeader(answer: Response, name: string, value: string) {
  const headers = new Headers(answer.headers);
  headers.set(name, value);
  return new Response(answer.body, { headers });
}
