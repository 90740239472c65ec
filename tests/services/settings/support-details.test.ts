// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deliverSupportReport } from '../../../public/services/settings/support-delivery.ts';
import { mountSupportDetails } from '../../../public/services/settings/support-details.ts';
import { buildSupportReport } from '../../../public/services/settings/support-report.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';

/**
 * The session stub reads this variable at each call, so raising it in a test plays a change of
 * business under an open dialog.
 */
let generation: number;

beforeEach(() => {
  generation = 1;
  document.body.innerHTML = '<section id="host"></section><div id="overlay-root"></div>';
  // The context is one object for the whole test, so comparing it by identity finds no change
  // until the generation moves.
  const context = { tenantId: 'shop' };
  vi.stubGlobal('ZarlenTenantSession', { generation: () => generation, context: () => context });
});
afterEach(() => {
  vi.unstubAllGlobals();
  Reflect.deleteProperty(globalThis, '__PERF_LOGS__');
});

/**
 * Mounts twice to show that a second mount adds no second section, then opens the dialog. The
 * returned text is the one on display, against which the shared file is compared.
 */
function review(platform: FakePlatform) {
  const host = document.getElementById('host');
  mountSupportDetails(host, platform);
  mountSupportDetails(host, platform);
  expect(host?.querySelectorAll('h3')).toHaveLength(1);
  host?.querySelector('button')?.click();
  const dialog = document.querySelector('[role="dialog"]');
  const button = dialog?.querySelector<HTMLButtonElement>('[data-deliver]');
  return {
    button,
    text: dialog?.querySelector('pre')?.textContent,
    status: () => dialog?.querySelector('[data-outcome]'),
  };
}

test('the phone shares the very text that was read, once, and leaves no file behind', async () => {
  const { bridge, controls } = fakePhone();
  const platform = fakePlatform({ phone: bridge });
  const { button, text, status } = review(platform);
  expect([button?.textContent, status()?.textContent]).toEqual([
    'Share JSON',
    'No recent request timings are available. App details can still be downloaded offline.',
  ]);
  button?.click();
  // The second click comes while the first share is under way and must be ignored, so that one
  // entry is recorded.
  button?.click();
  await vi.waitFor(() => expect(status()?.textContent).toBe('Share sheet opened. Choose where to share the file.'));
  expect(controls.shared).toMatchObject([{ title: 'Zarlen support details', contents: [text] }]);
  // Taking off the folder prefix leaves the bare file name, which the read at the end of the test
  // needs.
  const address = controls.shared[0]?.files?.[0]?.replace('phone://CACHE/', '') ?? '';
  expect(address).toMatch(/^support-[\da-f-]{36}\.json$/);

  // A share that was cancelled gets a calm message, while another failure is shown as an alert.
  // The button works again after both.
  await controls.fail('share cancelled');
  button?.click();
  await vi.waitFor(() => expect(status()?.textContent).toBe('Sharing canceled. Preview remains available.'));
  await controls.fail('storage full');
  button?.click();
  await vi.waitFor(() => expect(status()?.getAttribute('role')).toBe('alert'));
  expect(button?.disabled).toBe(false);

  await controls.heal();
  platform.page.window.dispatchEvent(new Event('zarlen:tenant-reset'));
  // The reset has to remove the cached file. Removal takes its time, so the read is repeated until
  // it fails.
  await vi.waitFor(() => expect(bridge.files?.read('CACHE', address)).rejects.toThrow());
});

test('nothing is delivered for a business that has gone', async () => {
  const { bridge, controls } = fakePhone();
  const { button } = review(fakePlatform({ phone: bridge }));
  // The dialog was drawn for the earlier generation. The click must notice that, close the dialog
  // and share nothing.
  generation += 1;
  button?.click();
  expect(document.querySelector('.overlay:not([data-dialog-closed])')).toBeNull();
  expect(controls.shared).toEqual([]);
});

test('only a support report leaves, and a switch while the share sheet is open is no cancelling', async () => {
  const text = JSON.stringify(buildSupportReport({}));
  const download = vi.fn();
  const browser = {
    native: false,
    isCurrent: () => true,
    download,
    canShare: undefined,
    shareFiles: undefined,
  } as const;
  const deliver = (report: string) => deliverSupportReport(report, { platform: browser, isCurrent: () => true });
  expect(await deliver(text)).toEqual({ status: 'download_started' });
  expect(download).toHaveBeenCalledExactlyOnceWith(expect.any(File), 'zarlen-support.json');
  // The first text is padded with spaces to 65,537 characters; it still parses as JSON, so its
  // form is no excuse to let it pass. The second has one extra member, put in after the first
  // brace.
  for (const other of [`${text}${' '.repeat(65_537 - text.length)}`, text.replace('{', '{"tenant":"x",')]) {
    await expect(deliver(other)).rejects.toThrow('Support details are unavailable.');
  }

  // The business changes while the sheet is open, and the sheet then reports a cancel. The change
  // must win, so the caller gets an error and not the outcome of a cancelled share.
  let isCurrent = true;
  const cache = { stage: vi.fn(), release: vi.fn() };
  const share = async () => {
    isCurrent = false;
    throw new Error('Share canceled');
  };
  const { files } = fakePhone().bridge;
  // Files are optional on the bridge, so this narrows the type and stops the test early if they
  // are absent.
  if (!files) throw new Error('The phone has no files');
  const sheet = { share, canShare: async () => true };
  const phone = {
    native: true,
    isCurrent: () => true,
    filesystem: files,
    share: sheet,
    cache,
    randomId: () => '1',
  } as const;
  await expect(deliverSupportReport(text, { platform: phone, isCurrent: () => isCurrent })).rejects.toThrow(
    'Review support details again in the current business.',
  );
  // The staged file is released although the delivery failed. Its name comes from randomId, which
  // gives 1 here.
  expect(cache.release).toHaveBeenCalledExactlyOnceWith('support-1.json');
});
