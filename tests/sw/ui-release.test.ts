/*
 * Drives the page side of the offline copy through fakes: a hand-turned clock, a container of
 * workers and a worker that records what it is told. Each test opens a page of its own, sends
 * window events or worker messages into it, and reads the results from the register mock, the
 * recorded messages and the notes. The last test stands apart and checks which registrations are
 * removed.
 */
import { expect, test, vi } from 'vitest';
import { createUiRelease, retireWebsiteWorker } from '../../public/services/frame/ui-release.ts';
import { fakePlatform } from '../fakes/platform.ts';

/** A page on its way to the offline copy. `said` is what it told the worker, `notes` what it showed the person. */
function openPage({ release = 'r1' as string | null, controlled = false } = {}) {
  const platform = fakePlatform();
  const said: string[] = [];
  const notes: (string | null)[] = [];
  const worker = { postMessage: ({ type }: { type: string }) => said.push(type.replace('ZARLEN_UI_RELEASE_', '')) };
  // Each registration hands out this same object, so a state set on it still holds at the next
  // attempt.
  const installing = Object.assign(new EventTarget(), { state: 'installing' });
  const register = vi.fn(async () => ({ update: async () => {}, installing, active: null }));
  // The ready promise stays pending, so nothing tested here may depend on it being settled.
  const workers = Object.assign(new EventTarget(), {
    controller: controlled ? worker : null,
    ready: new Promise<void>(() => {}),
    register,
  });
  const ui = createUiRelease(platform, workers as unknown as ServiceWorkerContainer, release, (note) =>
    notes.push(note),
  );
  return {
    platform,
    said,
    notes,
    register,
    installing,
    ui,
    worker,
    // The source defaults to the page's own worker; an explicit null stays null, which lets a test
    // send a message from nobody.
    hear: (data: object, source: unknown = worker) =>
      workers.dispatchEvent(Object.assign(new Event('message'), { source, data })),
    happen: (name: string) => platform.page.window.dispatchEvent(new Event(name)),
  };
}

const status = { type: 'ZARLEN_UI_RELEASE_STATUS', status: 'update', message: 'x'.repeat(2_000) };

test.each([
  ['6 seconds', 'signed in', { userId: 'u' }, 6_000],
  ['half a minute', 'signing in', null, 30_000],
])('a first visit prepares the offline copy after %s for whoever is %s', async (_, _who, person, afterMs) => {
  vi.stubGlobal('ZarlenTenantSession', { context: () => person });
  const { happen, platform, register } = openPage();
  happen('load');
  // One millisecond short of the delay proves the wait itself, and the next millisecond proves its
  // end.
  await platform.advance(afterMs - 1);
  expect(register).not.toHaveBeenCalled();
  await platform.advance(1);
  expect(register).toHaveBeenCalledExactlyOnceWith('/sw.js', { scope: '/' });
});

test('a first visit prepares the offline copy once the dashboard is done', async () => {
  const dashboard = openPage();
  dashboard.happen('load');
  dashboard.happen('zarlen:workspace-ready');
  expect(dashboard.register).toHaveBeenCalledOnce();
  // The timer started by load would be due now; the count stays at one because the finished
  // dashboard has already caused the registration.
  await dashboard.platform.advance(6_000);
  expect(dashboard.register).toHaveBeenCalledOnce();
});

test('a person hears when the files could not be kept', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { happen, installing, notes, register, ui } = openPage();
  happen('load');
  happen('zarlen:workspace-ready');
  // Registering is asynchronous, so the page needs a turn to get hold of the installing worker
  // before its state changes.
  await Promise.resolve();
  installing.state = 'redundant';
  installing.dispatchEvent(new Event('statechange'));
  expect(notes.at(-1)).not.toContain('failed');
  // The line had only broken.
  happen('zarlen:server-reached');
  // The second signal comes while an attempt is under way and adds none: one from the start plus
  // one retry makes two.
  happen('zarlen:server-reached');
  expect(register).toHaveBeenCalledTimes(2);
  await Promise.resolve();
  // The state is still redundant from the first round, so the event alone reports a second
  // failure, and this one blocks.
  installing.dispatchEvent(new Event('statechange'));
  expect([ui.status, notes.at(-1)]).toEqual(['blocked', expect.stringContaining('Offline UI preparation failed.')]);
  happen('zarlen:server-reached');
  expect(register).toHaveBeenCalledTimes(3);
});

test('a page with a worker says its release, and asks for news at most once a minute', async () => {
  const { said, hear, happen, platform, register } = openPage({ controlled: true });
  happen('load');
  expect(register).toHaveBeenCalledOnce();
  // A set is compared because the number of greetings is left open; what matters is that nothing
  // else was said.
  expect(new Set(said)).toEqual(new Set(['HELLO']));
  said.length = 0;
  happen('focus');
  // At 30 seconds the second focus is too early; at 60 seconds the next one may ask again.
  await platform.advance(30_000);
  happen('focus');
  expect(said).toEqual(['CHECK']);
  await platform.advance(30_000);
  happen('focus');
  expect(said).toEqual(['CHECK', 'CHECK']);
  hear({ type: 'ZARLEN_UI_RELEASE_ASKED' });
  expect(said.at(-1)).toBe('HELLO');
});

test('a page without a release never says hello', () => {
  const { said, happen } = openPage({ controlled: true, release: null });
  happen('load');
  expect(said).toEqual([]);
});

test('only its own worker tells the page where it stands', () => {
  const { hear, notes, ui } = openPage({ controlled: true });
  hear(status, {});
  hear(status, null);
  hear({ ...status, type: 'OTHER' });
  // This would leave the status as it is even if it were accepted, so the empty list of notes is
  // what shows the refusal.
  hear({ ...status, status: 'preparing' });
  hear({ ...status, message: 7 });
  expect([ui.status, notes]).toEqual(['preparing', []]);
  hear(status);
  // The message of 2,000 characters is cut to 600 before it is shown.
  expect([ui.status, notes]).toEqual(['update', ['x'.repeat(600)]]);
  hear({ ...status, status: 'ready' });
  expect(notes.at(-1)).toBeNull();
});

test('the phone application sends away the worker of the website, and no other', async () => {
  const registration = (scriptURL: string) => ({ active: null, waiting: { scriptURL }, unregister: vi.fn() });
  // Both scripts are called sw.js and sit in the waiting slot, so the full address has to decide,
  // and looking at the active worker alone would find neither.
  const [website, other] = [registration('https://shop.test/sw.js'), registration('https://shop.test/push/sw.js')];
  const workers = { getRegistrations: async () => [website, other] } as unknown as ServiceWorkerContainer;
  await retireWebsiteWorker(workers, 'https://shop.test');
  expect(website.unregister).toHaveBeenCalledOnce();
  expect(other.unregister).not.toHaveBeenCalled();
});
