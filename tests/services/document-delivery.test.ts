// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type DocumentPlatform,
  deliverPdf,
  documentLease,
  documentPlatform,
  shareOrDownload,
} from '../../public/services/document-delivery.ts';
import { fakePhone } from '../fakes/phone.ts';
import { memoryDisk } from '../fakes/phone-disk.ts';
import { fakePlatform } from '../fakes/platform.ts';

const pdf = new TextEncoder().encode('%PDF-1.7');
/**
 * The functions read the variable below when they are called, so a test changes the business
 * simply by raising it.
 */
const session = { generation: () => generation, context: () => ({ tenantId: 'shop' }) };
let generation = 1;

beforeEach(() => {
  generation = 1;
  document.body.innerHTML = '<div id="dodevaVhell"></div>';
  vi.stubGlobal('ZarlenTenantSession', session);
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The generation is fixed at 1, as if the export had begun before any change. Whatever is passed
 * in the last argument overrides these settings.
 */
const deliver = (platform: DocumentPlatform, name = 'INV 7 (#1).pdf', more = {}) =>
  deliverPdf(pdf, name, { platform, generation: 1, ...more });

test('a lease ends for good with its business, its session or its book, not with the screen', () => {
  const { page } = fakePlatform();
  const ended = [
    'zarlen:session-cleared',
    'zarlen:tenant-reset',
    'zarlen:tenant-active',
    'zarlen:book-lock',
    'pagehide',
  ];
  for (const event of ended) {
    // An ended lease never comes back, so each event gets a fresh one.
    const lease = documentLease(page);
    // Moving to another screen must leave the lease alive, or a document would be lost to mere
    // navigation.
    page.window.dispatchEvent(new Event('hashchange'));
    page.window.dispatchEvent(new Event('zarlen:route-change'));
    expect(lease(), event).toBe(true);
    page.window.dispatchEvent(new Event(event));
    expect(lease(), event).toBe(false);
  }
  // No event is sent this time: the changed generation alone has to end the lease.
  const lease = documentLease(page);
  generation += 1;
  expect(lease()).toBe(false);
});

test('a locked shell shows no document, except to staff who never unlock it', () => {
  const { page } = fakePlatform();
  const owner = documentLease(page);
  document.getElementById('dodevaVhell')?.classList.add('locked');
  expect(owner()).toBe(false);
  vi.stubGlobal('DodevaVhell', { owns: false });
  // The owner's lease stays ended even after the shell belongs to staff, whereas one taken now
  // ignores the lock.
  expect([owner(), documentLease(page)()]).toEqual([false, true]);
});

test('a PDF leaves the phone through its share sheet, unless the business changes on the way', async () => {
  const { bridge, controls } = fakePhone({ disk: memoryDisk() });
  const platform = documentPlatform(fakePlatform({ phone: bridge }));
  expect(await deliver(platform)).toEqual({ status: 'opened_share_sheet' });
  // The sheet shows the name as given, and the contents travel as base64.
  expect(controls.shared).toMatchObject([{ title: 'INV 7 (#1).pdf', contents: [btoa('%PDF-1.7')] }]);
  // In the file's own name each character that may trouble a path becomes an underscore: the
  // blank, the bracket and the hash before the 1 make three in a row.
  expect(controls.shared[0]?.files?.[0]).toMatch(/sale-[\w-]+-INV_7___1_\.pdf$/);

  await controls.fail('share cancelled');
  expect(await deliver(platform)).toEqual({ status: 'canceled' });
  // The delivery is under way but not awaited when the generation rises, so the check has to come
  // again before the sheet opens. The count of one share proves that it never did.
  const late = deliver(platform);
  generation += 1;
  await expect(late).rejects.toThrow('Business changed during export');
  expect(controls.shared).toHaveLength(1);
});

test('a browser shares or downloads the file, and says which it can’t', async () => {
  const shareFiles = vi.fn(async () => {});
  const download = vi.fn();
  const browser = { native: false, isCurrent: () => true, download, canShare: () => true, shareFiles } as const;
  expect(await deliver(browser)).toEqual({ status: 'opened_share_sheet' });
  // A closed sheet is recognised by the name of the error, not by its words: "cancelled by policy"
  // below is a real failure and is passed on.
  shareFiles.mockRejectedValueOnce(new DOMException('', 'AbortError'));
  expect(await deliver(browser)).toEqual({ status: 'canceled' });
  shareFiles.mockRejectedValueOnce(new Error('cancelled by policy'));
  await expect(deliver(browser)).rejects.toThrow('cancelled by policy');
  // Browsers open the sheet only shortly after a tap. When preparing the file took too long, it is
  // downloaded instead.
  shareFiles.mockRejectedValueOnce(new DOMException('The tap is too long ago', 'NotAllowedError'));
  expect(await deliver(browser)).toEqual({ status: 'download_started' });
  expect(await deliver(browser, 'a.PDF', { action: 'download' })).toEqual({ status: 'download_started' });
  expect(download).toHaveBeenCalledWith(expect.any(File), 'a.PDF');

  expect([browser, { ...browser, canShare: () => false }].map(shareOrDownload)).toEqual(['share', 'download']);
  // A browser that can't say whether it shares files gets an error here, not a silent download,
  // because no action was chosen.
  await expect(deliver({ ...browser, canShare: undefined })).rejects.toThrow(
    'PDF file sharing is unavailable in this browser',
  );
  // A slash would make the name a path, so it is refused, unlike the blanks and brackets of the
  // default name.
  await expect(deliver(browser, 'INV/7.pdf')).rejects.toThrow('Valid PDF file is unavailable');
  await expect(deliver(browser, 'a.pdf', { isCurrent: () => false })).rejects.toThrow('Document is no longer current');
});
