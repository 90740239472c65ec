/*
 * Delivers a support report as a file, through the share sheet on a native platform and as a
 * download elsewhere. The text is checked before either path, and the check on person and business
 * is repeated after each wait, because both can change meanwhile. Failures reject; a finished
 * delivery resolves with its status.
 */
import { say } from '../../core/phrases.ts';
import { type DeliveryResult, isDismissal, outcomeOf, type PhoneDelivery } from '../../core/save-file.ts';
import type { DocumentLease, DocumentPlatform } from '../document-delivery.ts';
import { isSupportReport } from './support-report.ts';

interface SupportDelivery {
  platform: DocumentPlatform;
  /** True while the person who read the report is still signed in to the same business. */
  isCurrent: DocumentLease;
}

const LONGEST_REPORT = 65_536;

/** Hands on the very text that the person has read, and only if it is a support report. */
export async function deliverSupportReport(
  text: string,
  { platform, isCurrent }: SupportDelivery,
): Promise<DeliveryResult> {
  const verify = () => {
    if (isCurrent() && platform.isCurrent()) return;
    throw new Error('Review support details again in the current business.');
  };

  verify();
  // The length is tested before parsing, so an overlong text is never parsed. Text that isn't JSON
  // rejects with the parser's own error.
  if (typeof text !== 'string' || text.length > LONGEST_REPORT || !isSupportReport(JSON.parse(text))) {
    throw new Error('Support details are unavailable.');
  }
  if (platform.native) return share(text, platform, verify);
  if (!platform.download) throw new Error('Support download is unavailable.');
  platform.download(new File([text], 'zarlen-support.json', { type: 'application/json' }), 'zarlen-support.json');
  verify();
  return { status: 'download_started' };
}

async function share(text: string, phone: PhoneDelivery, verify: () => void): Promise<DeliveryResult> {
  const { filesystem, share: sheet, cache, randomId } = phone;
  if (!filesystem?.write || !filesystem.uri || !sheet?.share || !cache?.stage || !cache.release || !randomId) {
    throw new Error('Support file sharing is unavailable on this device.');
  }
  const path = `support-${randomId()}.json`;
  // Staged before the write and released in the finally, so the path is given back even when
  // writing or sharing fails.
  cache.stage(path);
  try {
    await filesystem.write('CACHE', path, text, 'utf8');
    verify();
    const address = await filesystem.uri('CACHE', path);
    verify();
    if (!address) throw new Error('Support file is unavailable.');
    const opened = sheet.share({ title: say('Zarlen support details'), files: [address] });
    // Waits for the sheet to end without failing here, so the check below comes first. outcomeOf
    // then reads the same promise, rejection included.
    await opened.catch(() => {});
    verify();
    return await outcomeOf(opened, isDismissal);
  } finally {
    cache.release(path);
  }
}
