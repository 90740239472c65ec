// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { liveSaleReview } from '../../public/services/live-sale-review.ts';
import { ownedDialogWorkflow, ownedView, ownedViewWorkflow } from '../../public/services/view-workflow.ts';
import { send } from '../../public/shared/events.ts';
import { fakePlatform } from '../fakes/platform.ts';

const CHANGED = 'This view has changed; reopen the page';

test('a late answer is dropped once another request has taken the view over', async () => {
  const view = { isConnected: true };
  // Keeps the resolvers, so that the test decides when each request is answered.
  const answers: ((answer: string) => void)[] = [];
  const get = vi.fn(() => new Promise<unknown>((resolve) => answers.push(resolve)));
  const first = ownedViewWorkflow(view, () => [], { get });
  const late = first.get('/sales');
  // Creating a second workflow on the same view object is what takes it from the first; no call
  // has to release it.
  const second = ownedViewWorkflow(view, () => [], { get });
  answers[0]?.('sales');
  await expect(late).rejects.toThrow(CHANGED);
  await expect(first.get('/sales')).rejects.toThrow(CHANGED);
  // The second attempt of the first workflow was rejected before the transport, so nothing more
  // went out.
  expect(get).toHaveBeenCalledTimes(1);
  expect(second.active()).toBe(true);
});

test('a view is owned again when everything is as it was, but never once it left the page', () => {
  const view = { isConnected: true };
  // Read again at each check and compared by content: the array put back below is a new one and
  // still counts as the same.
  let identity: unknown[] = ['#/sales', 1];
  const owner = ownedView(view, () => identity);
  identity = ['#/sales'];
  expect(owner.active()).toBe(false);
  identity = ['#/sales', 1];
  expect(owner.active()).toBe(true);
  // The identity still matches here, so the missing connection alone makes the view unusable.
  view.isConnected = false;
  expect(() => owner.assertActive()).toThrow(CHANGED);
});

test('what the transport lacks is refused before anything is sent', async () => {
  // The view is disconnected as well, yet the message names the lacking method, so that check
  // comes before ownership.
  const flow = ownedViewWorkflow({ isConnected: false }, () => [], { get: vi.fn() });
  await expect(flow.patch('/jobs/1')).rejects.toThrow('This view cannot update records');
  await expect(flow.postOnce('/jobs', {}, 'job-1')).rejects.toThrow('This view cannot post this document');
  await expect(flow.del('/jobs/1')).rejects.toThrow('This view cannot delete records');
});

test.for(['hashchange', 'pagehide', 'zarlen:book-lock', 'zarlen:tenant-reset'])(
  'a dialog goes with %s, and its calls with it',
  async (event) => {
    const { page } = fakePlatform();
    const post = vi.fn(async () => 'posted');
    const dialog = ownedDialogWorkflow(() => [], { get: vi.fn(), post });
    const close = vi.fn();
    // The opener hands onClose to its close(), as a dialog does that reports its own closing.
    // Ownership has to end through that path.
    dialog.open(
      page,
      (_markup, { onClose }) => ({
        el: { remove: vi.fn() } as unknown as HTMLElement,
        close: close.mockImplementation(onClose),
      }),
      '',
    );
    expect(await dialog.flow.post('/sales')).toBe('posted');
    page.window.dispatchEvent(new Event(event));
    // The same event twice must not close the dialog again.
    page.window.dispatchEvent(new Event(event));
    expect(close).toHaveBeenCalledTimes(1);
    await expect(dialog.flow.post('/sales')).rejects.toThrow(CHANGED);
    // The count includes the one successful post; the rejected one never reached the transport.
    expect(post).toHaveBeenCalledTimes(1);
  },
);

test('a held submission outlives its dialog, its screen and a locked book, but not its business', () => {
  const { page } = fakePlatform();
  const owner = {};
  // Builds a new identity array on each call, so finding the same record depends on its contents,
  // not on the array.
  const record = () => liveSaleReview<string>(page, 'sale-reversal:1', [owner, 1]);
  const held = record();
  held.intent = 'request';
  page.window.dispatchEvent(new Event('hashchange'));
  page.window.dispatchEvent(new Event('zarlen:book-lock'));
  expect(record()).toBe(held);
  // Another key has a record of its own, with nothing held.
  expect(liveSaleReview(page, 'sale-reversal:2', [owner, 1]).intent).toBeNull();
  send(page, 'zarlen:tenant-reset');
  // The reset clears the object that a caller may still hold, not just the entry under its key.
  expect([held.intent, record().intent]).toEqual([null, null]);

  record().intent = 'request';
  // The key is the same but the identity differs in its last part, so the held request is not
  // handed over.
  expect(liveSaleReview(page, 'sale-reversal:1', [owner, 2]).intent).toBeNull();
});
