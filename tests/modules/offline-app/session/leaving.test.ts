// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installLeaving } from '../../../../public/modules/offline-app/session/leaving.ts';
import { send } from '../../../../public/shared/events.ts';
import { openShell } from '../shell.ts';

afterEach(() => void vi.unstubAllGlobals());

test('what was entered without a connection and waits in the page is asked about, also after the session ended', () => {
  vi.stubGlobal('ZarlenOfflineCommands', { keptByPage: () => 1 });
  const shell = openShell('', [installLeaving]);
  // dispatchEvent returns false when a listener has called preventDefault on a cancelable event,
  // which is how a page asks the browser for the leaving question. The negation therefore gives
  // true when the person is asked.
  const asks = () => !shell.platform.page.window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(asks()).toBe(true);
  shell.leaveUnasked();
  expect(asks()).toBe(false);
});

// The consent given by leaveUnasked lasts until the next book is ready. Unsent work that appears
// under the old consent raises no question, and the second book-ready event makes the same work
// ask again.
test('who agreed to lose unsent work of one business is still asked about that of another', () => {
  let isKept = false;
  vi.stubGlobal('ZarlenDB', { keepsUnsentWork: () => isKept });
  const shell = openShell('', [installLeaving]);
  const { page } = shell.platform;
  const asks = () => !page.window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  send(page, 'zarlen:book-ready');
  shell.leaveUnasked();
  isKept = true;
  expect(asks()).toBe(false);
  send(page, 'zarlen:book-ready');
  expect(asks()).toBe(true);
});
