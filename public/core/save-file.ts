import { browserPlatform } from '../platform/browser-platform.ts';
import type { AppFiles, ShareSheet } from '../platform/phone-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import { toBase64 } from '../shared/base64.ts';
import { type StagedFiles, stagedFiles } from './staged-files.ts';

/** What became of a file that the person asked for. */
export interface DeliveryResult {
  status: 'download_started' | 'opened_share_sheet' | 'canceled';
}

/** The services with which a phone hands a file on. */
export interface PhoneDelivery {
  readonly filesystem: AppFiles;
  readonly share: ShareSheet;
  readonly cache: StagedFiles;
  randomId(): string;
}

const KEPT_FOR_DOWNLOAD_MS = 30_000;

/** Hands a file to the person: as a download in a browser, through the share sheet on a phone. */
export async function saveFile(
  file: Blob,
  name: string,
  platform: Platform = browserPlatform(),
): Promise<DeliveryResult> {
  if (!(file instanceof Blob) || !/^[^/\\]+$/.test(name)) {
    throw new Error('A file and a plain file name are required');
  }
  const phone = phoneDelivery(platform);
  if (phone) {
    const unprepared = 'The file could not be prepared for sharing';
    return shareFile(phone, file, { kind: 'file', name, dialogTitle: `Save or send ${name}`, unprepared });
  }
  startDownload(file, name);
  return { status: 'download_started' };
}

/** Null in a browser. A phone without these services can't hand on anything. */
export function phoneDelivery(platform: Platform): PhoneDelivery | null {
  if (!platform.phone) return null;
  const { files, share } = platform.phone;
  if (!files || !share) throw new Error('PDF sharing is unavailable on this device');
  return { filesystem: files, share, cache: stagedFiles(platform, files), randomId: platform.random.uuid };
}

export function startDownload(file: Blob, name: string): void {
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

export interface SharedFile {
  /** The first word of the file's name in the cache. */
  kind: string;
  name: string;
  dialogTitle?: string;
  /** Said when the phone gives the file no address. */
  unprepared: string;
  /** Called after every step; fails when the file must not go on. */
  verify?: () => void;
}

/** Hands a file on through the share sheet, by way of the phone's cache. */
export async function shareFile(
  { filesystem, share, cache, randomId }: PhoneDelivery,
  file: Blob,
  { kind, name, dialogTitle, unprepared, verify = () => {} }: SharedFile,
): Promise<DeliveryResult> {
  const path = `${kind}-${randomId()}-${name.replace(/[^\w.-]/g, '_')}`;
  cache.stage(path);
  try {
    await filesystem.write('CACHE', path, await base64Of(file), 'base64');
    verify();
    const address = await filesystem.uri('CACHE', path);
    verify();
    if (!address) throw new Error(unprepared);
    const opened = share.share({ title: name, files: [address], ...(dialogTitle && { dialogTitle }) });
    const result = await outcomeOf(opened, isDismissal);
    verify();
    return result;
  } finally {
    cache.release(path);
  }
}

/** What became of an opened share sheet. One that the person dismissed is no failure. */
export async function outcomeOf(
  opened: Promise<void>,
  isCancel: (error: unknown) => boolean = isAbort,
): Promise<DeliveryResult> {
  try {
    await opened;
    return { status: 'opened_share_sheet' };
  } catch (error) {
    if (isCancel(error)) return { status: 'canceled' };
    throw error;
  }
}

const isAbort = (error: unknown) => error instanceof Error && error.name === 'AbortError';

/** Whether the share sheet was closed. Phones say so only in the error's message. */
export const isDismissal = (error: unknown) =>
  isAbort(error) || (error instanceof Error && /cancel|abort|dismiss/i.test(error.message));

const base64Of = async (file: Blob) => toBase64(new Uint8Array(await file.arrayBuffer()));
