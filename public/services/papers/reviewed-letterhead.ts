import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { gotNoAnswer } from '../../shared/api-error.ts';
import { documentLease } from '../document-delivery.ts';
import {
  createIdentityCache,
  type DocumentIdentity,
  documentIdentity,
  type IdentityCache,
  type LetterheadSettings,
  safeLogo,
} from './letterhead.ts';
import { loadLogo } from './loaded-logo.ts';

export interface LetterheadReview {
  /** The caller's own test. */
  isCurrent?: () => boolean;
  /** Asks the server for the business's settings. */
  getSettings: () => Promise<unknown>;
  offline?: boolean;
  platform?: Pick<Platform, 'page' | 'storage'>;
}

/** The letterhead, with what the document has to say about it. */
export interface ReviewedIdentity {
  identity: DocumentIdentity;
  /** Empty when the server has just confirmed it. */
  note: string;
}

/**
 * The letterhead of the business as the server has it now or, without a connection, as this device kept it. Fails rather than
 * issue a document under another name.
 */
export async function reviewedDocumentIdentity({
  isCurrent = () => true,
  getSettings,
  offline = false,
  platform = browserPlatform(),
}: LetterheadReview): Promise<ReviewedIdentity> {
  const lease = documentLease(platform.page);
  const verify = () => {
    if (!isCurrent() || !lease()) throw new Error('The document has changed; review it again before printing.');
  };
  verify();
  const cache = keptLetterhead(platform.storage.local);

  const kept = cache?.read();
  let isKept = offline;
  let settings: unknown = kept;
  if (!offline) {
    globalThis.ZarlenUploader?.forgetKeptReads();
    try {
      settings = await getSettings();
    } catch (error) {
      // The device has a network, and it leads nowhere. The customer waits for the receipt all the same.
      if (!kept || !gotNoAnswer(error)) throw error;
      isKept = true;
    }
  }
  if (isKept && !kept) {
    throw new Error('This business has no saved letterhead on this device. Reconnect before printing.');
  }
  const logo = isRecord(settings) ? safeLogo(settings.logo) : '';
  await loadLogo(logo);
  verify();
  if (!isNamed(settings)) throw new Error('Business identity is unavailable; financial figures remain on screen.');
  if (!isKept) cache?.save(settings);
  return { identity: documentIdentity(settings), note: isKept ? 'Offline · last saved business letterhead' : '' };
}

/** The letterhead that this device keeps of the business that is signed in. */
export function keptLetterhead(storage: Platform['storage']['local']): IdentityCache | undefined {
  const session = globalThis.ZarlenTenantSession;
  const tenantId = session?.context()?.tenantId;
  return session && tenantId ? createIdentityCache(storage, session.key, tenantId) : undefined;
}

const isNamed = (settings: unknown): settings is LetterheadSettings =>
  isRecord(settings) && typeof settings.business_name === 'string' && settings.business_name.trim() !== '';
