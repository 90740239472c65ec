/*
 * Drives watchInactivity with a fake clock to see when a signed-in person is signed out. Each tab
 * from openTab supplies the isSignedIn and expire callbacks and counts how often expiry is asked
 * for. Movement and server writes push the deadline back, movement in one tab counts for another,
 * and an expire that answers false is asked again later.
 */
import { expect, test } from 'vitest';
import { watchInactivity } from '../../../public/services/session/inactivity.ts';
import { send } from '../../../public/shared/events.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

const MINUTE = 60_000;

/** A tab with somebody signed in, and what became of that. */
function openTab(platform: FakePlatform, mayExpire = () => true) {
  const tab = {
    isSignedIn: true,
    asked: 0,
    touch: () => platform.page.window.dispatchEvent(new Event('mousemove')),
  };
  watchInactivity(platform, {
    isSignedIn: () => tab.isSignedIn,
    async expire() {
      tab.asked += 1;
      if (mayExpire()) tab.isSignedIn = false;
      return !tab.isSignedIn;
    },
  });
  return tab;
}

test('who signs in and walks away is signed out after 15 minutes, on every tab', async () => {
  const platform = fakePlatform();
  const idle = openTab(platform);
  const used = openTab(platform.otherTab());
  // The used tab moves at 10, 20, 30 and 40 minutes, so the idle one is still signed in at 40
  // though nobody touched it.
  for (let minute = 0; minute < 40; minute += 10) {
    await platform.advance(10 * MINUTE);
    used.touch();
  }
  expect([idle.isSignedIn, used.isSignedIn]).toEqual([true, true]);
  await platform.advance(15 * MINUTE - 1);
  expect([idle.isSignedIn, used.isSignedIn]).toEqual([true, true]);
  await platform.advance(1);
  expect([idle.isSignedIn, used.isSignedIn]).toEqual([false, false]);
});

test('the movement that wakes a device does not keep the person signed in', async () => {
  const platform = fakePlatform();
  const tab = openTab(platform);
  const { clock } = platform;
  // Bound before the clock is overwritten, so the replacement can call the old now without calling
  // itself.
  const now = clock.now.bind(clock);
  // Its timers slept as well.
  Object.assign(clock, { now: () => now() + 60 * MINUTE });
  // No timer has run over the skipped hour, so the movement itself has to find the deadline passed
  // before it counts as activity.
  tab.touch();
  expect(tab.isSignedIn).toBe(false);
});

test('a write counts as life, and what must be kept is asked about again', async () => {
  const platform = fakePlatform();
  let holdsWork = true;
  const tab = openTab(platform, () => !holdsWork);
  await platform.advance(14 * MINUTE);
  send(platform.page, 'zarlen:server-write');
  await platform.advance(14 * MINUTE);
  expect(tab.asked).toBe(0);
  // The write is 17 minutes old now, two past the limit, and more than one question in that time
  // shows that a refusal is retried.
  await platform.advance(3 * MINUTE);
  expect([tab.asked > 1, tab.isSignedIn]).toEqual([true, true]);
  holdsWork = false;
  await platform.advance(MINUTE);
  expect(tab.isSignedIn).toBe(false);
});
