/*
 * Delivers a file in one of two ways, chosen by whether the platform has a phone bridge. A browser
 * gets a temporary link that is clicked from code, and the result says only that the download
 * started. A phone gets the file written to its cache as base64 and then handed to the share sheet
 * by address. Both ways clean up after themselves: the link by a timer, the cached file's staging
 * when sharing ends.
 */
import { browserPlatform } from '../platform/browser-platform.ts';
import type { PhoneBridge, ShareRequest, ShareSheet } from '../platform/phone-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import { stagedFiles } from './staged-files.ts';

/** What became of a file that the person asked for. */
export interface DeliveryResult {
  status: 'download_started' | 'opened_share_sheet' | 'canceled';
}

const KEPT_FOR_DOWNLOAD_MS = 30_000;
/**
 * Bytes are spread into call arguments, whose number engines limit, so a large file has to go in
 * pieces.
 */
const BYTES_AT_ONCE = 8_192;

/** Hands a file to the person: as a download in a browser, through the share sheet on a phone. */
export async function saveFile(
  file: Blob,
  name: string,
  platform: Platform = browserPlatform(),
): Promise<DeliveryResult> {
  if (!(file instanceof Blob) || !/^[^/\\]+$/.test(name)) {
    throw new Error('A file and a plain file name are required');
  }
  if (platform.phone) return shareFile(file, name, platform, platform.phone);
  startDownload(file, name);
  return { status: 'download_started' };
}

function startDownload(file: Blob, name: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = name;
  link.hidden = true;
  const forget = () => {
    URL.revokeObjectURL(link.href);
    link.remove();
  };
  try {
    document.body.append(link);
    link.click();
  } catch (error) {
    forget();
    throw error;
  }
  setTimeout(forget, KEPT_FOR_DOWNLOAD_MS);
}

async function shareFile(file: Blob, name: string, platform: Platform, phone: PhoneBridge): Promise<DeliveryResult> {
  const { files, share } = phone;
  if (!files || !share) throw new Error('PDF sharing is unavailable on this device');
  const staged = stagedFiles(platform, files);
  // The UUID keeps files of the same name apart, and the name is reduced to plain characters:
  // `Invoice 7.pdf` ends as `Invoice_7.pdf`.
  const path = `file-${platform.random.uuid()}-${name.replace(/[^\w.-]/g, '_')}`;
  staged.stage(path);
  try {
    await files.write('CACHE', path, await base64Of(file), 'base64');
    const address = await files.uri('CACHE', path);
    if (!address) throw new Error('The file could not be prepared for sharing');
    // Awaited here so that `finally` releases the file only after the share sheet has settled.
    return await openShareSheet(share, { title: name, files: [address], dialogTitle: `Save or send ${name}` });
  } finally {
    staged.release(path);
  }
}

async function openShareSheet(sheet: ShareSheet, request: ShareRequest): Promise<DeliveryResult> {
  try {
    await sheet.share(request);
    return { status: 'opened_share_sheet' };
  } catch (error) {
    if (isCancel(error)) return { status: 'canceled' };
    throw error;
  }
}

function isCancel(error: unknown): boolean {
  return error instanceof Error && (error.name === 'AbortError' || /cancel|abort|dismiss/i.test(error.message));
}

async function base64Of(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let binary = '';
  for (let at = 0; at < bytes.length; at += BYTES_AT_ONCE) {
    // A file of 20,000 bytes goes in as 8,192, 8,192 and 3,616. The pieces are encoded together at
    // the end, since 8,192 isn't divisible by 3 and separate encoding would put padding in the
    // middle.
    binary += String.fromCharCode(...bytes.subarray(at, at + BYTES_AT_ONCE));
  }
  return btoa(binary);
}
