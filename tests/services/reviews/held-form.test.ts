// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { OfflineCommand } from '../../../public/services/offline/offline-commands.ts';
import { type FormPlace, heldRecord, openHeldForm } from '../../../public/services/reviews/held-form.ts';
import { correctOffline } from '../../../public/services/reviews/kept-form.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

test('a corrected change is posted once, though the refused one can’t be dropped and somebody presses again', async () => {
  const list = vi.fn(() => Promise.reject(new Error('The device is full')));
  vi.stubGlobal('ZarlenOfflineCommands', { list });
  vi.stubGlobal('networkManager', { isOnline: true });
  const refused: Partial<OfflineCommand> = { local_id: 'c1', entry: { form: '"New entry"', fields: [], lines: [] } };
  correctOffline(refused as OfflineCommand);
  const post = vi.fn(async (_path: string, body: unknown) => body);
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
  openHeldForm(place, heldRecord('test-entry'), {
    title: 'New entry',
    texts: { send: 'Post entry', retry: 'Retry same entry', unconfirmed: 'Unconfirmed.' },
    waits: () => ({ label: 'Entry', notice: 'Waits' }),
    request() {
      made += 1;
      return { path: '/journal', body: { id: `entry-${made}` }, key: `key-${made}` };
    },
    accepts: () => true,
    saved: () => ({ text: 'Entry posted' }),
  });
  const form = document.querySelector('form');
  const press = () => form?.dispatchEvent(new Event('submit', { cancelable: true }));
  press();
  await vi.waitFor(() => expect(list).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  press();
  await new Promise((resolve) => setTimeout(resolve));
  expect(form?.querySelector('[data-review-status]')?.textContent).toBe('Entry posted');
  expect(post).toHaveBeenCalledTimes(1);
});
