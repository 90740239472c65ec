import {
  type DeliveryResult,
  outcomeOf,
  type PhoneDelivery,
  phoneDelivery,
  shareFile,
  startDownload,
} from '../core/save-file.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import type { Platform } from '../platform/platform.ts';
import type { PageTargets } from '../shared/events.ts';
import { onRelease } from '../shared/release-events.ts';

/** True while a document still is the one that the person saw, in the same business and session. */
export type DocumentLease = () => boolean;

/** How this page hands on files, with a lease that began when it was asked for. */
export type DocumentPlatform =
  | ({ readonly native: true; readonly isCurrent: DocumentLease } & PhoneDelivery)
  | {
      readonly native: false;
      readonly isCurrent: DocumentLease;
      download(file: Blob, name: string): void;
      /** Undefined where the browser shares no files. */
      readonly canShare: ((data: ShareData) => boolean) | undefined;
      readonly shareFiles: ((data: ShareData) => Promise<void>) | undefined;
    };

export interface PdfDelivery {
  platform: DocumentPlatform;
  /** The tenant session's generation when the caller began; that of now when absent. */
  generation?: number | undefined;
  /** The caller's own test. */
  isCurrent?: () => boolean;
  action?: 'share' | 'download';
}

/** Counts what ended the documents of a page. */
const releases = new WeakMap<EventTarget, { count: number }>();

/**
 * Takes a lease on what is about to be shown, printed or posted; ask it after every wait. The end of a session, another
 * business, a locked book and leaving the page end it for good. Another screen of the same page doesn't.
 */
export function documentLease(page: PageTargets = window): DocumentLease {
  const released = releasesOf(page);
  const state = () => {
    const session = globalThis.ZarlenTenantSession;
    return [released.count, session, session?.generation(), session?.context()?.tenantId, isHosted()];
  };
  const taken = state();
  return () => state().every((value, at) => value === taken[at]) && !shellLocked();
}

/** True while the shell owns the page and shows its sign-in. Staff who work against the server never unlock it. */
export function shellLocked(): boolean {
  return !isHosted() && document.getElementById('dodevaVhell')?.classList.contains('locked') === true;
}

export function documentPlatform(platform: Platform = browserPlatform()): DocumentPlatform {
  const isCurrent = documentLease(platform.page);
  const phone = phoneDelivery(platform);
  if (phone) return { native: true, isCurrent, ...phone };
  return {
    native: false,
    isCurrent,
    download: startDownload,
    canShare: navigator.canShare?.bind(navigator),
    shareFiles: navigator.share?.bind(navigator),
  };
}

/** How a PDF for somebody else leaves: as a download where the browser hands no files to other applications. */
export function shareOrDownload(platform: DocumentPlatform): 'share' | 'download' {
  if (platform.native) return 'share';
  const file = new File([], 'document.pdf', { type: 'application/pdf' });
  return platform.shareFiles && platform.canShare?.({ files: [file] }) ? 'share' : 'download';
}

export const currentGeneration = (): number => globalThis.ZarlenTenantSession?.generation() ?? 0;

/** Hands a finished PDF to the person, unless its business or its document has changed on the way. */
export async function deliverPdf(
  bytes: Uint8Array<ArrayBuffer>,
  name: string,
  { platform, generation = currentGeneration(), isCurrent = () => true, action = 'share' }: PdfDelivery,
): Promise<DeliveryResult> {
  const verify = () => {
    if (currentGeneration() !== generation) throw new Error('Business changed during export');
    if (isCurrent() && platform.isCurrent()) return;
    throw new Error('Document is no longer current; review it again before sharing.');
  };

  verify();
  if (!isPdf(bytes) || !/^[^/\\]+\.pdf$/i.test(name)) throw new Error('Valid PDF file is unavailable');
  const file = new File([bytes], name, { type: 'application/pdf' });

  if (platform.native) {
    if (action !== 'share') throw new Error('PDF sharing is unavailable on this device');
    return shareFile(platform, file, { kind: 'sale', name, unprepared: 'PDF cache URI is unavailable', verify });
  }
  if (action === 'download') {
    platform.download(file, name);
    return { status: 'download_started' };
  }
  const { canShare, shareFiles } = platform;
  if (!shareFiles || !canShare?.({ files: [file] })) throw new Error('PDF file sharing is unavailable in this browser');
  try {
    const result = await outcomeOf(shareFiles({ files: [file], title: name }));
    verify();
    return result;
  } catch (error) {
    if (!isTooLate(error)) throw error;
    verify();
    platform.download(file, name);
    return { status: 'download_started' };
  }
}

function releasesOf(page: PageTargets): { count: number } {
  const known = releases.get(page.window);
  if (known) return known;
  const released = { count: 0 };
  releases.set(page.window, released);
  onRelease(page, 'document', () => {
    released.count += 1;
  });
  return released;
}

/** Staff who work against the server have taken the page over from the shell. */
const isHosted = () => globalThis.DodevaVhell?.owns === false;

/** Browsers open the share sheet only some seconds after a tap. On a slow line the document takes longer. */
const isTooLate = (error: unknown) => error instanceof Error && error.name === 'NotAllowedError';

const isPdf = (bytes: unknown) =>
  bytes instanceof Uint8Array && String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-';
