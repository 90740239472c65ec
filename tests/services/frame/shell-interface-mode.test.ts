/*
 * Checks the choice between the simple and the professional layout: what a person chose, what the
 * width of the screen lets through, and who is told. Sign-in, storage and display are fakes;
 * choices live in the platform's storage by user id, so opening the mode again on the same
 * platform acts like loading the page again. Every test starts with a new platform and with karim
 * signed in.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createInterfaceMode } from '../../../public/services/frame/shell-interface-mode.ts';
import { listen, send } from '../../../public/shared/events.ts';
import { localKeys } from '../../../public/shared/storage-keys.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

let platform: FakePlatform;
/** Every layout that the page was told of. */
let announced: string[];

beforeEach(() => {
  platform = fakePlatform();
  announced = [];
  // Listening starts before any mode is opened, so no announcement is missed.
  listen(platform.page, 'zarlen:interface-mode-change', ({ mode }) => announced.push(mode));
  signIn('karim');
});
afterEach(() => vi.unstubAllGlobals());

function signIn(userId: string | null) {
  vi.stubGlobal('ZarlenTenantSession', { context: () => userId && { userId } });
  // The session is replaced first, because a mode that is already open reads it again on this
  // event.
  send(platform.page, 'zarlen:tenant-reset');
}

function open({ width = 360 } = {}) {
  let resized = () => {};
  const display = {
    show: vi.fn(),
    isPhone: () => width <= 640,
    onChange(callback: () => void) {
      resized = callback;
    },
  };
  const mode = createInterfaceMode(platform, display);
  const resize = (to: number) => {
    // isPhone reads the width when asked, so it must change before the callback runs.
    width = to;
    resized();
  };
  return { mode, display, resize };
}

test('the simple layout shows on a phone only, and each change is told once', () => {
  const { mode, display, resize } = open({ width: 800 });
  // True means that the choice was stored, not that it shows: at 800 the professional layout
  // remains.
  expect(mode.set('simple')).toBe(true);
  expect([mode.get(), mode.effective()]).toEqual(['simple', 'professional']);

  // 640 still counts as a phone, so this step changes the layout and the one to 360 doesn't, which
  // leaves two announcements.
  resize(640);
  resize(360);
  expect(mode.effective()).toBe('simple');
  expect(display.show).toHaveBeenLastCalledWith('simple', true);
  expect(announced).toEqual(['professional', 'simple']);
});

test('each person of a device keeps a choice of their own', () => {
  const { mode } = open();
  mode.set('simple');
  signIn('asma');
  expect(mode.effective()).toBe('professional');
  signIn(null);
  expect(() => mode.set('simple')).toThrow('Sign in to choose an interface');
  signIn('karim');
  // A newly opened mode has only the storage to go by, so this shows that karim's choice was kept
  // under his id.
  expect(open().mode.effective()).toBe('simple');
  expect(announced.at(-1)).toBe('simple');
});

test('only somebody who has never chosen is started in the simple layout', () => {
  const { mode } = open();
  mode.set('professional');
  expect(mode.initialiseNewUser('karim')).toBe(false);
  expect(mode.initialiseNewUser('')).toBe(false);
  // The start is stored for the id given, here before asma signs in.
  expect(mode.initialiseNewUser('asma')).toBe(true);
  signIn('asma');
  expect(mode.effective()).toBe('simple');
});

test('a choice that the storage refuses holds until the page is loaded again', () => {
  const { mode } = open();
  platform.storage.local.refuses = 'writes';
  // False tells that nothing was stored, though the choice holds in this mode. The one opened
  // below knows nothing of it.
  expect(mode.set('simple')).toBe(false);
  expect(mode.effective()).toBe('simple');
  expect(open().mode.effective()).toBe('professional');
});

test.for(['[]', '"simple"', '{', '{"karim":"compact"}'])('%s in the storage is no choice', (text) => {
  platform.storage.local.write(localKeys.interfaceModes, text);
  const { mode } = open();
  expect(mode.get()).toBe('professional');
  // Damaged text and an unknown layout count as never having chosen, so the person can still be
  // started in the simple layout.
  expect(mode.initialiseNewUser('karim')).toBe(true);
});

test('what is no layout is refused, and a listener that fails stops nobody', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { mode } = open();
  expect(() => mode.set('compact' as 'simple')).toThrow('Unknown interface mode');
  const heard = vi.fn();
  // The broken listener subscribes first, so the next one hears only if the failure is caught.
  mode.subscribe(() => {
    throw new Error('broken');
  });
  const stop = mode.subscribe(heard);
  mode.set('simple');
  stop();
  mode.set('professional');
  expect(heard.mock.calls).toEqual([['simple']]);
  expect(announced).toEqual(['simple', 'professional']);
});
