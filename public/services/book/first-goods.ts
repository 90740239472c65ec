import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { businessKey, businessKeys, ownedKeys } from '../../shared/storage-keys.ts';
import { type FirstGoods, readFirstGoods } from './pull-book/first-goods.ts';

/** Undefined where the server has none to give. */
export type GoodsRequest = () => Promise<FirstGoods | undefined>;

const DEADLINE_MS = 60_000;

/**
 * Gives what asks the server for all goods, once for each call. On a device that has nothing of a business yet, the question
 * goes out with the sign-in: the answer is on its way while the books open.
 */
export function createGoodsRequest({ page, storage }: Pick<Platform, 'page' | 'storage'>): GoodsRequest {
  const { local } = storage;
  let asked: { readonly owner: OwnerSnapshot; readonly answer: Promise<FirstGoods | undefined> } | undefined;

  async function ask(tenantId: string): Promise<FirstGoods | undefined> {
    const place = local.read(ownedKeys.tillLocation(tenantId));
    const path = `/sync/goods${place ? `?location=${encodeURIComponent(place)}` : ''}`;
    return readFirstGoods(await globalThis.ZarlenUploader?.get(path, { timeoutMs: DEADLINE_MS }), tenantId);
  }

  listen(page, 'zarlen:tenant-active', ({ tenantId, role }) => {
    asked = undefined;
    const isNew = !Number(local.read(businessKey(businessKeys.pullCursor, tenantId)));
    if (!isNew || !fullBookAllowed(role) || !globalThis.ZarlenUploader?.isAuthenticated()) return;
    asked = { owner: businessOwner(), answer: ask(tenantId) };
    // Whoever takes it hears of its failure.
    asked.answer.catch(() => {});
  });

  return async () => {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const early = asked?.owner.holds() ? asked.answer : undefined;
    asked = undefined;
    return early ?? (tenantId ? ask(tenantId) : undefined);
  };
}
