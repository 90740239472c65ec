/*
 * Exercises three browser-side helpers without a real browser: which failed writes count as
 * definitely refused, what ends a thing's life on the page, and how page events are sent and
 * heard. The event tests share a page made by fakePlatform and push what they hear into one array,
 * so a single comparison proves delivery and order together.
 */
import { expect, test } from 'vitest';
import { ApiError, definiteRefusal } from '../../public/shared/api-error.ts';
import { isUploaderNotice, listen, send, sendServerWrite } from '../../public/shared/events.ts';
import { onRelease } from '../../public/shared/release-events.ts';
import { fakePlatform } from '../fakes/platform.ts';

// The status alone doesn't decide: 409 counts as refused with DUPLICATE, but not with
// IDEMPOTENCY_IN_FLIGHT, where the write may still go through.
test.each<[status: number | undefined, code: string | undefined, refused: boolean]>([
  [400, undefined, true],
  [409, 'DUPLICATE', true],
  [422, 'REQUEST_REJECTED', true],
  [409, 'APPROVAL_REQUIRED', true],
  [408, undefined, false],
  [429, undefined, false],
  [409, 'IDEMPOTENCY_IN_FLIGHT', false],
  [409, 'IDEMPOTENCY_COMMITTED_NO_RESPONSE', false],
  [500, 'SERVER_ERROR', false],
  [0, 'API_TIMEOUT', false],
  [undefined, 'API_SESSION_CHANGED', false],
])('a write that failed with %s %s was refused: %s', (status, code, refused) => {
  expect(definiteRefusal(new ApiError('Not saved', { status, code }))).toBe(refused);
});

test('a failure of an unknown kind proves nothing', () => {
  // The last entry has a status but is no ApiError, so having the property isn't enough.
  expect([new TypeError('Failed to fetch'), null, 'no', { status: '4xx' }].map(definiteRefusal)).not.toContain(true);
});

test('each thing ends with its own events, until it stops listening', () => {
  const { page } = fakePlatform();
  const heard: string[] = [];
  const stops = (['identity', 'document', 'dialog', 'screen'] as const).map((what) =>
    onRelease(page, what, (event) => heard.push(`${what} ${event}`)),
  );
  page.window.dispatchEvent(new Event('hashchange'));
  send(page, 'zarlen:route-change');
  page.window.dispatchEvent(new Event('pagehide'));
  // The first stop is left out, so identity still listens; a stop that failed could show up as a
  // further entry after the reset.
  for (const stop of stops.slice(1)) stop();
  send(page, 'zarlen:tenant-reset');
  expect(heard).toEqual([
    'screen hashchange',
    'dialog zarlen:route-change',
    'screen zarlen:route-change',
    'document pagehide',
    'dialog pagehide',
    'screen pagehide',
    'identity zarlen:tenant-reset',
  ]);
});

test('events reach their own target, and the uploader can be told from the pages', () => {
  const { page, turn } = fakePlatform();
  const heard: unknown[] = [];
  listen(page, 'visibilitychange', () => heard.push(page.document.visibilityState));
  // Attached to the document without listen, which proves that send dispatches there and not on
  // the window.
  page.document.addEventListener('zarlen:access-painted', () => heard.push('painted'));
  listen(page, 'zarlen:undo-changed', ({ undo }) => heard.push(undo));
  listen(page, 'zarlen:server-write', (_, event) => heard.push(isUploaderNotice(event)));
  send(page, 'zarlen:access-painted');
  send(page, 'zarlen:undo-changed', { undo: 'Delete line', redo: null });
  sendServerWrite(page);
  sendServerWrite(page, 'uploader');
  // The listener reads the state when it is called, so turn has to change it before it fires the
  // event.
  turn('hidden');
  expect(heard).toEqual(['painted', 'Delete line', false, true, 'hidden']);
});
