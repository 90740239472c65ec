/*
 * Compares a device clock set by hand with the server time in the Date header of an answer, and
 * reads the warning from the paragraph of a dialog. Each test gets a new document before it
 * starts, so a dialog of one cannot be seen by the next. The clock moves only when a test advances
 * it, which lets a warning be followed over several days.
 */
import { Window } from 'happy-dom';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeviceDate } from '../../../public/services/values/device-date.ts';
import { send } from '../../../public/shared/events.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const HOUR = 60 * 60_000;
/**
 * Only the header carries the time; the body is empty JSON. The content type can be changed
 * because an HTML answer must not be used for the comparison.
 */
const answer = (date: string, type = 'application/json') =>
  new Response('{}', { headers: { date: new Date(date).toUTCString(), 'content-type': type } });
const told = () => document.querySelector('dialog p')?.textContent;

beforeEach(() => void vi.stubGlobal('document', new Window().document));
afterEach(() => void vi.unstubAllGlobals());

const start = (now: string): FakePlatform => fakePlatform({ now });

// Both the distance and the date count. At 20:00 against 16:00 the day is the same and nothing is
// said; 20:00 against 00:30 is four and a half hours and another day, so it is. Twenty minutes
// across midnight stay silent.
test.each([
  ['2026-12-30T16:00Z', '2026-12-29T16:00Z', /is 2026-12-30, but it is 2026-12-29/],
  ['2018-01-01T00:05Z', '2026-12-29T16:00Z', /is 2018-01-01, but it is 2026-12-29/],
  // Some hours or minutes matter only where they make another day.
  ['2026-12-29T20:00Z', '2026-12-29T16:00Z', undefined],
  ['2026-12-29T20:00Z', '2026-12-30T00:30Z', /is 2026-12-29/],
  ['2026-12-29T23:50Z', '2026-12-30T00:10Z', undefined],
])('at %s on the device and %s on the server the person reads %s', (device, server, text) => {
  createDeviceDate(start(device)).noteAnswer(answer(server));
  if (text) expect(told()).toMatch(text);
  else expect(told()).toBeUndefined();
});

test('it is said once, and no longer once the clock is right', async () => {
  const platform = start('2026-12-28T16:00Z');
  const date = createDeviceDate(platform);
  // Years away from the device, but HTML, so its date is ignored.
  date.noteAnswer(answer('2020-01-01T00:00Z', 'text/html'));
  expect(told()).toBeUndefined();
  date.noteAnswer(answer('2026-12-29T16:00Z'));
  document.querySelector('dialog')?.close();
  await platform.settle();
  // The device is still a day behind, yet the dialog was closed and must not come back for the
  // same error.
  date.noteAnswer(answer('2026-12-29T16:01Z'));
  expect(told()).toBeUndefined();
  // Now the device stands at 29 December and agrees with the server, which ends the first warning.
  // A day later it is ahead, and that new error is told again.
  await platform.advance(24 * HOUR);
  date.noteAnswer(answer('2026-12-29T16:02Z'));
  await platform.advance(24 * HOUR);
  date.noteAnswer(answer('2026-12-29T16:03Z'));
  expect(told()).toMatch(/is 2026-12-30/);
});

test('a device that begins years ago after a power cut says so without a connection', () => {
  const platform = start('2026-12-29T16:00Z');
  createDeviceDate(platform).noteAnswer(answer('2026-12-29T16:00Z'));
  // The rest of the platform is carried over and the clock alone is replaced, so what the first
  // run noted is still there.
  const restarted = { ...platform, clock: start('2018-01-01T00:05Z').clock };
  createDeviceDate(restarted);
  // No answer is noted after the restart; the date remembered earlier is enough for the warning.
  send(restarted.page, 'zarlen:book-ready');
  expect(told()).toMatch(/is 2018-01-01, but it has been 2026-12-29 already/);
});
