/*
 * Makes buttons that fetch a retained export of a case, check its text against the digest sent
 * with it, and then share it natively or download it. The work area can become inactive during
 * each wait, so that is asked again before the file is handed over and before anything is said.
 * Failures along the way are thrown and end up as one message in the button's handler.
 */
import { shareFile } from '../../core/save-file.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { ExportFormat, ExportScope } from '../../shared/uk/preparation-steps.ts';
import { fieldsOf, isText } from '../answers/answer-reading.ts';
import { type DocumentPlatform, documentPlatform } from '../document-delivery.ts';
import type { UKFrame } from './workspace-frame.ts';

/** A copy of a working, as people may hand it on. */
export interface ExportCopy {
  readonly label: string;
  readonly format: ExportFormat;
  /**
   * Sent to the server and also named in the share title and the closing message.
   */
  readonly scope: ExportScope;
  /** An earlier revision. */
  readonly revision?: number;
}

export function exportButton(frame: UKFrame, casePath: string, copy: ExportCopy): HTMLButtonElement {
  const button = frame.button(copy.label, async () => {
    if (button.disabled) return;
    // Disabled during the export so that a second press can't start another; freed again after
    // success and failure alike.
    button.disabled = true;
    try {
      await exportWorking(frame, casePath, copy);
    } catch (error) {
      if (frame.active()) frame.say('Export unavailable.', reasonOf(error));
    }
    button.disabled = false;
  });
  return button;
}

/** The copies of an earlier revision. */
export const historicalExports = (frame: UKFrame, casePath: string, revision: number): HTMLButtonElement[] =>
  (['json', 'html'] as const).map((format) => {
    const label = `Download historical ${format.toUpperCase()} revision ${revision}`;
    return exportButton(frame, casePath, { label, format, scope: 'members', revision });
  });

/** Hands on the very bytes that the server retained, and nothing else. */
async function exportWorking(frame: UKFrame, casePath: string, { format, scope, revision }: ExportCopy): Promise<void> {
  const { platform } = frame;
  // The revision is left out when undefined, while 0 would still be sent. Revision 3 as JSON asks
  // for format=json&scope=members&revision=3.
  const asked = new URLSearchParams({ format, scope, ...(revision !== undefined && { revision: String(revision) }) });
  const { content, sha256, media_type, filename, historical } = fieldsOf(
    await frame.get(`${casePath}/export?${asked}`),
  );
  // The type checks come first so that only text is hashed. The comparison is exact, so the digest
  // must be in lower-case hexadecimal digits.
  if (!isText(content) || !isText(filename) || (await digestOf(content)) !== sha256) {
    throw new Error('The export bytes do not match their retained digest.');
  }
  if (!frame.active()) return;
  // A Blob stores text as UTF-8, the same encoding that was hashed, so the file holds the bytes
  // that were checked.
  const file = new Blob([content], { type: String(media_type) });
  const delivery = deliveryOn(platform);
  if (delivery.native) {
    await shareFile(delivery, file, {
      kind: 'uk-review',
      name: filename,
      unprepared: NO_SHARING,
      dialogTitle: `UK ${scope} review working`,
      // Handed over as a callback, so it tests the frame at the moment it is called rather than
      // now.
      verify() {
        if (!frame.active()) throw new Error('The business changed.');
      },
    });
  } else {
    delivery.download(file, filename);
  }
  if (!frame.active()) return;
  frame.say(
    historical === true
      ? 'Historical revision exported; current validity was not asserted.'
      : `${scope} current review export generated.`,
    'Exact bytes verified. Delivery, statutory compliance and government acceptance are not claimed.',
  );
}

const NO_SHARING = 'Native file sharing is unavailable; the retained working remains online.';

/**
 * Any failure to get the delivery is reported with the same words; the original error stays
 * attached as the cause.
 */
function deliveryOn(platform: UKFrame['platform']): DocumentPlatform {
  try {
    return documentPlatform(platform);
  } catch (error) {
    throw new Error(NO_SHARING, { cause: error });
  }
}

async function digestOf(content: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(content));
  // Each byte needs two digits: 10 becomes "0a". Without the padding, a digest with a small byte
  // would come out short and never match.
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
