// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { OfflineCommand } from '../../../public/services/offline-commands.ts';
import { type FormPlace, heldRecord, openHeldForm } from '../../../public/services/reviews/held-form.ts';
import { correctOffline } from '../../../public/services/reviews/kept-form.ts';
import { ApiError } from '../../../public/shared/api-error.ts';

// Tests here share one document and look their form up by selector, so a form left behind could be
// found in place of the next one.
afterEach(() => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

const DOCUMENT = '0190a1b2-0000-7000-8000-000000000001';
const REFUSED = {
  local_id: 'c1',
  body: { id: DOCUMENT },
  entry: { form: '"New entry"', fields: [], lines: [] },
} as unknown as OfflineCommand;

/** A form that corrects what the server refused. Gives what presses its button, and its status. */
function openCorrection(kind: string, post: (path: string, body: unknown) => Promise<unknown>, path = '/journal') {
  vi.stubGlobal('networkManager', { isOnline: true });
  // Has to come before the form is opened, which then takes up this refused change and sends its
  // document id.
  correctOffline(REFUSED);
  const place = {
    active: () => true,
    post,
    postOnce: post,
    open(markup: string) {
      document.body.innerHTML = markup;
      return { el: document.body, close: vi.fn() };
    },
  } as Partial<FormPlace> as FormPlace;
  let made = 0;
  openHeldForm(place, heldRecord(kind), {
    title: 'New entry',
    texts: { send: 'Post entry', retry: 'Retry same entry', unconfirmed: 'Unconfirmed.' },
    waits: () => ({ label: 'Entry', notice: 'Waits' }),
    request() {
      // Every request built gets an id and key of its own, so a body that carries DOCUMENT must
      // have taken it from the refused change.
      made += 1;
      return { path, body: { id: `entry-${made}` }, key: `key-${made}` };
    },
    accepts: () => true,
    saved: () => ({ text: 'Entry posted' }),
  });
  const form = document.querySelector('form');
  return {
    status: () => form?.querySelector('[data-review-status]')?.textContent,
    async press() {
      form?.dispatchEvent(new Event('submit', { cancelable: true }));
      // A timer runs after the promises that are already settled, which lets the whole submission
      // finish before the test looks.
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

test('a corrected change is posted once, though the refused one can’t be dropped and somebody presses again', async () => {
  // Listing the refused changes fails, so the old one can't be removed. The form must still count
  // as posted, or the second press would send the entry again.
  vi.stubGlobal('ZarlenOfflineCommands', { list: () => Promise.reject(new Error('The device is full')) });
  const post = vi.fn(async (_path: string, body: unknown) => body);
  const form = openCorrection('full-device', post);
  await form.press();
  await form.press();
  expect(form.status()).toBe('Entry posted');
  expect(post).toHaveBeenCalledTimes(1);
  // Another tab may send the refused one, too: the server posts one document of an id.
  expect(post.mock.calls[0]?.[1]).toMatchObject({ id: DOCUMENT });
});

test('a correction that waits for the connection isn’t dropped with the refused change whose place it takes', async () => {
  const forget = vi.fn();
  const keep = vi.fn(async () => REFUSED);
  vi.stubGlobal('ZarlenOfflineCommands', { list: async () => [REFUSED], forget, keep });
  const form = openCorrection('offline', vi.fn());
  // The connection goes only after the form was opened, so the correction is kept on the device
  // under the same document id. Forgetting the refused change afterwards would delete the
  // correction with it.
  vi.stubGlobal('networkManager', { isOnline: false });
  await form.press();
  expect(keep).toHaveBeenCalledWith(expect.objectContaining({ body: { id: DOCUMENT } }));
  expect(forget).not.toHaveBeenCalled();
});

// Without a status it is unknown whether the server saved the correction. The path then decides:
// the refused change is dropped for /journal but kept for /services/1. With a 422 it is kept and
// marked with the new reason.
test.each([
  ['is gone once its correction stands under Pending submissions', undefined, '/journal', 1],
  ['stays when nothing else lists its correction, which may be saved', undefined, '/services/1', 0],
  ['stays when its correction is refused', 422, '/journal', 0],
])('a refused change %s', async (what, status, path, dropped) => {
  const forget = vi.fn(async () => undefined);
  const correct = vi.fn(async () => undefined);
  vi.stubGlobal('ZarlenOfflineCommands', { list: async () => [REFUSED], forget, correct });
  const form = openCorrection(
    what,
    () => {
      // Checked inside the request, because the correction must be stored on the refused change
      // before it is sent. If the page closed in between, what was typed would be lost.
      expect(correct, 'the page may go before the answer comes').toHaveBeenCalledOnce();
      return Promise.reject(new ApiError('No', { status }));
    },
    path,
  );
  await form.press();
  expect(forget).toHaveBeenCalledTimes(dropped);
  if (status) expect(correct).toHaveBeenLastCalledWith('c1', expect.anything(), 'No');
});

test('who has to look under Pending submissions first gets there from the form', async () => {
  vi.stubGlobal('ZarlenOfflineCommands', { list: async () => [REFUSED], forget: vi.fn(), correct: vi.fn() });
  const message = 'It isn’t known whether an earlier entry was saved. Look under Pending submissions first.';
  const post = async () => Promise.reject(new ApiError(message, { code: 'SUBMISSION_PENDING' }));
  const form = openCorrection('pending', post);
  const open = vi.fn();
  const topBar = document.createElement('button');
  topBar.id = 'pendingSubmissions';
  topBar.addEventListener('click', open);
  // Added after the form was opened, since opening replaces the whole body. The form's button
  // works by pressing this one, found by its id.
  document.body.append(topBar);
  // The first button among the form's actions stays hidden until a post fails with the code
  // SUBMISSION_PENDING.
  const [button] = [...document.querySelectorAll<HTMLElement>('form .dialog__actions button')];
  expect(button?.hidden).toBe(true);
  await form.press();
  expect([form.status(), button?.hidden]).toEqual([message, false]);
  button?.click();
  expect(open).toHaveBeenCalledOnce();
});
