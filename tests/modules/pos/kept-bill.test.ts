/*
 * Checks that an unfinished bill outlives a visit even when the storage is slow. `openTill` opens
 * the till while the storage is still silent, `ring` puts a cart on the screen and keeps it, and
 * `answer` lets the storage reply and runs the follow-up that opening returned. The order of
 * `ring` and `answer` decides whether the earlier bill is taken up or merely left in the storage.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { keepBill } from '../../../public/modules/pos/kept-bill.ts';
import type { TillPage, TillReview } from '../../../public/modules/pos/page.ts';
import type { OpenTicket } from '../../../public/modules/pos/ticket.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { lateDrafts } from '../late-drafts.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

const terms = { customerId: '', discount: '0', method: 'Cash', tender: '0' };
const chosen = { date: '2026-02-27', dueDate: '2026-03-05' };
const earlier = { ...terms, ...chosen, lines: [{ product_id: 'rice', name: 'Rice', qty: '2' }] };
const bread = { product_id: 'bread', name: 'Bread', qty: '1' };

/** The till has opened before the storage answered. */
async function openTill(left?: typeof earlier) {
  const platform = fakePlatform();
  const drafts = lateDrafts(platform, 1_500, 'cashier');
  if (left) await drafts.saveCommandState('till-open-bill', left);
  const review: TillReview = { identity: [], intent: null, busy: false, refresh: null };
  const get = async () => ({ id: 'rice', name: 'Rice', unit: 'kg', selling_price: '300', current_stock: '9' });
  const { signal } = new AbortController();
  const page = { review, signal, root: { dataset: {} }, toast: vi.fn(), get };
  const open = () => keepBill(page as unknown as TillPage, platform);
  const opening = open();
  // The clock stops at 1,000, short of the 1,500 given to `lateDrafts`. `answer` adds the missing
  // 500.
  await platform.advance(1_000);
  const followUp = await opening;
  // Stands in for the screen: whatever ticket was shown last is what `keep` finds through
  // `openTicket`.
  const show = (ticket: unknown) => {
    review.openTicket = () => ticket as OpenTicket;
  };
  show({ ...terms, cart: [] });
  return {
    review,
    open,
    toast: page.toast,
    stored: () => drafts.loadCommandState('till-open-bill'),
    async ring(...cart: (typeof bread)[]) {
      show({ ...terms, cart });
      await review.keep?.();
    },
    async answer() {
      await platform.advance(500);
      await followUp({ takeUp: show });
    },
  };
}

test('a bill begun before a slow storage answered never takes the place of the one from the last visit', async () => {
  const { review, open, toast, stored, ring, answer } = await openTill(earlier);
  await ring(bread);
  // The earlier bill turns up with bread already on the screen. It is not taken up, and the bread
  // is not written over it.
  await answer();
  await ring(bread, bread);
  expect(toast).toHaveBeenCalledOnce();
  // Nor does it at the next visit.
  await open();
  await ring(bread);
  expect(await stored()).toEqual(earlier);

  // An empty cart leaves the earlier bill in the storage, and the next opening takes it up. The
  // stored line has no price; the 300 comes from the product that `get` returns.
  await ring();
  await open();
  expect(review.openTicket?.()).toMatchObject({ cart: [{ name: 'Rice', qty: '2', unit_price: '300' }] });
  // Now the bill on the screen is the stored one, so emptying it clears the storage as well.
  await ring();
  expect(await stored()).toBeUndefined();
});

test('a storage that answers late still brings back the bill of the last visit, and keeps the next one', async () => {
  const { review, stored, ring, answer } = await openTill(earlier);
  await answer();
  expect(review.openTicket?.()).toMatchObject({ ...chosen, cart: [{ name: 'Rice', qty: '2', unit_price: '300' }] });
  await ring(bread);
  expect(await stored()).toMatchObject({ ...terms, lines: [bread] });
});
