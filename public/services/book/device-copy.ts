import { type BookClaim, createBookClaims } from '../../local/book-claims.ts';
import { IMAGES } from '../../local/image-store-browser.ts';
import { indexedStore } from '../../platform/indexed-store.ts';
import { isMissing } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { businessKey, businessKeys, localKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';

/**
 * Gives up what this device keeps of a business and nobody can open any more. Nothing of it is read. The caller makes sure
 * that the person may do so and knows what is lost.
 */

type Owner = Readonly<Pick<TenantIdentity, 'tenantId' | 'userId'>>;

/** What else is sealed with the key of the books, under keys that begin with their business. */
const RECORDS = [
  ['zarlen-offline-commands', 'commands'],
  ['zarlen-offline-copies', 'copies'],
  ['zarlen-offline-storage', 'records'],
  ['zarlen-restaurant-queue', 'orders'],
] as const;

/** What was noted about the copy, and isn't true of the next one. */
const NOTES = [businessKeys.pullCursor, businessKeys.cleared, businessKeys.quarantineIndex, businessKeys.rebuild];

const OLDER_BOOK = 'riridarez';
const deviceBook = (tenantId: string) => `${OLDER_BOOK}-${encodeURIComponent(tenantId)}`;

/** All that the PIN guards, and then the PIN. A step that fails leaves the PIN, so that the person can try again. */
export async function discardDeviceCopy(platform: Platform, owner: Owner): Promise<void> {
  const { tenantId } = owner;
  const book = businessKey(businessKeys.book, tenantId);
  await whileClosed(platform, owner, [deviceBook(tenantId), book], async () => {
    await deleteImages(platform, tenantId);
    for (const [database, store] of RECORDS) await deleteKeys(platform, database, store, `${tenantId}|`);
    const { local } = platform.storage;
    for (const key of [book, ...keptRecords(platform, tenantId)]) await deleteFromVault(key);
    for (const note of NOTES) local.remove(businessKey(note, tenantId));
    await globalThis.ZarlenBookLock?.discardPin(tenantId);
  });
}

/** The device book alone, when the PIN that sealed it has gone already. */
export const discardDeviceBook = (platform: Platform, owner: Owner): Promise<void> =>
  whileClosed(platform, owner, [deviceBook(owner.tenantId)], () => deleteImages(platform, owner.tenantId));

/** A tab that has the books open would write them back. Fails when there is one. */
async function whileClosed(platform: Platform, { userId }: Owner, books: string[], work: () => Promise<void>) {
  const claims = createBookClaims(platform);
  const claimed: BookClaim[] = [];
  try {
    for (const name of books) claimed.push(await claims.claim(name, userId));
    await work();
  } finally {
    for (const claim of claimed) claim.release(null);
  }
}

async function deleteImages(platform: Platform, tenantId: string): Promise<void> {
  const older = platform.storage.local.readJson(localKeys.olderDeviceIdentity) as Partial<Owner> | null | undefined;
  const names = [deviceBook(tenantId), ...(older?.tenantId === tenantId ? [OLDER_BOOK] : [])];
  const files = platform.phone?.files;
  for (const name of names) {
    if (!files) {
      await deleteKeys(platform, 'dodevav-canonical', IMAGES, `${name}.`);
      continue;
    }
    for (const file of await files.list('DATA', '')) {
      if (!file.startsWith(`${name}.`)) continue;
      await files.delete('DATA', file).catch((error: unknown) => {
        if (!isMissing(error)) throw error;
      });
    }
  }
}

/** Also keys that are lists, by how their first part begins. */
const deleteKeys = ({ timers }: Platform, name: string, store: string, start: string) =>
  indexedStore(timers, { name, stores: { [store]: {} } }).transact(store, 'readwrite', (transaction) => {
    const records = transaction.objectStore(store);
    records.delete(IDBKeyRange.bound(start, `${start}\uffff`));
    records.delete(IDBKeyRange.bound([start], [`${start}\uffff`]));
  });

/** Old records that a rebuild of the device had kept. */
function keptRecords({ storage }: Platform, tenantId: string): string[] {
  const index = storage.local.readJson(businessKey(businessKeys.quarantineIndex, tenantId));
  return Array.isArray(index) ? index.map(({ key }) => String(key)) : [];
}

/** The vault never says that it couldn't delete. */
async function deleteFromVault(key: string): Promise<void> {
  const vault = globalThis.ZarlenVault;
  await vault?.remove(key);
  const left = await vault?.load(key);
  if (left && (left.found || left.locked || left.unanswered)) {
    throw new Error('The books could not be deleted from this device. Try again.');
  }
}
