// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { loginPage, signupPage } from '../../public/modules/auth.ts';

const none = new URLSearchParams();

test('the sign-in is handed to the shell, unless it was asked for this and did not start', async () => {
  // The mock keeps the test on its page and records where it would have gone.
  const replace = vi.spyOn(location, 'replace').mockImplementation(() => {});
  const place = document.createElement('main');
  document.body.append(place);
  const notices = () => document.querySelectorAll('#shellUnavailable').length;

  history.replaceState(null, '', '/app.html?auth=signup#/login');
  await loginPage(place, none);
  expect(replace).toHaveBeenLastCalledWith('/app.html?auth=login');
  expect(place.querySelector('a')?.getAttribute('href')).toBe('/app.html?auth=login');
  expect(notices()).toBe(0);

  // The address already asks for signup and no shell has started, so going there again could
  // repeat without end. A notice with a reload button is shown instead, and drawing the page twice
  // must not show it twice.
  await signupPage(place, none);
  await signupPage(place, none);
  expect(notices()).toBe(1);
  expect(document.activeElement?.hasAttribute('data-reload')).toBe(true);
  expect(replace).toHaveBeenCalledTimes(1);

  // Who signed in there and whose session ends later is asked to sign in again.
  vi.stubGlobal('__dodevaVhellStarted', true);
  await signupPage(place, none);
  expect(replace).toHaveBeenLastCalledWith('/app.html?auth=signup');
  vi.unstubAllGlobals();
});
