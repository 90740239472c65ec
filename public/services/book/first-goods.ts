import type { Platform } from '../../platform/platform.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { publish } from '../../shared/publish.ts';
import { type FirstGoods, readFirstGoods } from '../../shared/pull-book/first-goods.ts';
import { businessKey, businessKeys, ownedKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';

/** All goods of the business, for a device whose first download has only begun. */
export interface FirstGoodsRequest {
  /**
   * Somebody has signed in. Where this device has nothing of their business, the question goes out at once, and the answer is
   * on its way while the books open.
   */
  askEarly(person: Pick<TenantIdentity, 'tenantId' | 'userId' | 'role'>): void;
  /** The answer to it, or else to a new one; undefined where the server has none to give. */
  take(): Promise<FirstGoods | undefined>;
  /** Call it once the till shows the first of them. */
  show(): void;
  /** Call it once the goods that were taken are in the lists, or when none came. */
  finish(): void;
  /**
   * Whether the till shows the first of them before the device book opens, which takes a slow phone long: where there are many,
   * or the answer takes long. Undefined where nothing was asked early.
   */
  comeFirst(): Promise<boolean> | undefined;
  /** Ends with `show` or `finish`, or after a while without them. */
  shown(): Promise<void> | undefined;
  /** As `shown`, but undefined as long as the answer isn't here. */
  arriving(): Promise<void> | undefined;
  /** Ends with `finish`, or after a while without it. Undefined where nothing was asked early. */
  underWay(): Promise<void> | undefined;
}

declare global {
  var ZarlenFirstGoods: FirstGoodsRequest | undefined;
}

const DEADLINE_MS = 60_000;
/** What waits for the first goods, such as the saving of the book, waits no longer than this. */
const LONGEST_WAIT_MS = 10_000;
/** On a slow line, the device book opens before they are there. A slow phone shows them first, however long it takes. */
const LONGEST_UNSHOWN_MS = 3_000;
/** The few goods of a small shop are here in this time. */
const SHORT_ANSWER_MS = 250;
const MANY_BYTES = 2 ** 20;

export function createFirstGoodsRequest({
  storage: { local },
  timers,
}: Pick<Platform, 'storage' | 'timers'>): FirstGoodsRequest {
  let early: { readonly of: string; readonly answer: Promise<FirstGoods | undefined> } | undefined;
  let underWay: Promise<void> | undefined;
  let finish = () => {};
  let comeFirst: Promise<boolean> | undefined;
  let shown: Promise<void> | undefined;
  let show = () => {};
  let arriving: Promise<void> | undefined;

  async function ask(tenantId: string): Promise<FirstGoods | undefined> {
    const place = local.read(ownedKeys.tillLocation(tenantId));
    const path = `/sync/goods${place ? `?location=${encodeURIComponent(place)}` : ''}`;
    // Behind an answer that never comes, the download would wait for nothing.
    const deadlines = { timeoutMs: DEADLINE_MS, beginsWithinMs: LONGEST_WAIT_MS };
    const answer = await globalThis.ZarlenUploader?.get(path, { ...deadlines, asFile: true });
    return readFirstGoods(answer, tenantId);
  }

  return {
    askEarly({ tenantId, userId, role }) {
      early = undefined;
      finish();
      const isNew = !hasGoods() && !Number(local.read(businessKey(businessKeys.pullCursor, tenantId)));
      if (!isNew || !fullBookAllowed(role)) return;
      const answer = ask(tenantId);
      early = { of: ownerOf({ tenantId, userId }), answer };
      comeFirst = Promise.race([
        answer.then((goods) => (goods?.size ?? 0) >= MANY_BYTES).catch(() => false),
        timers.wait(SHORT_ANSWER_MS).then(() => true),
      ]);
      shown = new Promise((resolve) => {
        show = resolve;
      });
      const stopWaiting = timers.after(LONGEST_UNSHOWN_MS, show);
      const own = shown;
      const come = (goods?: FirstGoods) => {
        if (!goods || shown !== own) return;
        arriving = own;
        stopWaiting();
      };
      // `take` tells of a failure. Without this, the browser would report it as unhandled before that.
      answer.then(come).catch(() => {});
      underWay = new Promise((resolve) => {
        const stop = timers.after(LONGEST_WAIT_MS, () => finish());
        finish = () => {
          stop();
          underWay = undefined;
          comeFirst = shown = arriving = undefined;
          finish = () => {};
          show();
          resolve();
        };
      });
    },
    async take() {
      const person = globalThis.ZarlenTenantSession?.context();
      const asked = early;
      early = undefined;
      if (!person) return undefined;
      // It may have waited while the lists went on, and would take back what has happened since.
      const isCurrent = asked?.of === ownerOf(person) && !hasGoods();
      // A busy server is worth a second question: without the goods all that the shop ever did comes change by change.
      const again = () => ask(person.tenantId);
      const goods = await (isCurrent ? asked.answer.catch(again) : again());
      // Restored books are taken over only by a device that holds nothing, before it has goods in its lists. Whether it does, its
      // device book knows, which otherwise waits for the till.
      if (goods?.epoch) finish();
      return goods?.epoch === (await globalThis.ZarlenUploader?.deviceEpoch()) ? goods : undefined;
    },
    show: () => show(),
    finish: () => finish(),
    comeFirst: () => comeFirst,
    shown: () => shown,
    arriving: () => arriving,
    underWay: () => underWay,
  };
}

const hasGoods = () => Boolean(globalThis.ZarlenOpeningBooks?.book().D.items.length);

const ownerOf = ({ tenantId, userId }: Pick<TenantIdentity, 'tenantId' | 'userId'>) => `${tenantId} ${userId}`;

export const installFirstGoods = (platform: Platform) => publish('ZarlenFirstGoods', createFirstGoodsRequest(platform));
