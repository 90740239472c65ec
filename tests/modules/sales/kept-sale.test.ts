/*
 * Plays two visits to the new-sale page over one draft storage that answers late. An earlier draft
 * is saved, the page opens before storage has answered, and a new cart is begun meanwhile. Keeping
 * that cart must leave the stored draft as it was, and the second visit must bring it back.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { TillPage, TillReview } from '../../../public/modules/pos/page.ts';
import type { OpenTicket } from '../../../public/modules/pos/ticket.ts';
import { keepSale } from '../../../public/modules/sales/new-sale/draft.ts';
import {
  createSaleFormDraft,
  type SaleFormSnapshot,
  saleDraftFields,
} from '../../../public/services/sale-form-draft.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { lateDrafts } from '../late-drafts.ts';

afterEach(() => {
  vi.unstubAllGlobals();
});

test('an invoice begun before a slow storage answered never takes the place of the one from the last visit', async () => {
  const platform = fakePlatform();
  const drafts = lateDrafts(platform, 1_500);
  const fields = Object.fromEntries(saleDraftFields.map((name) => [name, ''])) as SaleFormSnapshot['fields'];
  const id = '0198a1b2-0000-7000-8000-000000000001';
  const earlier = {
    version: 1,
    id,
    currency: 'PKR',
    cart: [{ name: 'Rice' }],
    method: 'Cash',
    receipts: [],
    fields,
  } as const;
  const forms = createSaleFormDraft(drafts);
  await forms.saveSaleFormDraft(earlier);

  const review: TillReview = { identity: [], intent: null, busy: false, refresh: null };
  const { signal } = new AbortController();
  const page = { review, signal, root: { dataset: {} }, toast: vi.fn(), redraw: vi.fn() };
  const tell = vi.fn();
  const open = () => keepSale(page as unknown as TillPage, platform, tell);

  const opening = open();
  // Still 500 ms short of the storage delay, yet keepSale has to resolve here, or the await below
  // would hang.
  await platform.advance(1_000);
  const late = await opening;
  let cart = [{ name: 'Bread' }];
  // Reads the cart variable at each call, so emptying it later is enough to finish this sale.
  review.openTicket = () => ({ cart }) as unknown as OpenTicket;
  await platform.advance(500);
  await late.followUp();
  // The keep hook must not write: the stored draft is compared with the earlier one just below.
  await review.keep?.();
  expect(page.redraw).not.toHaveBeenCalled();
  expect(tell).toHaveBeenLastCalledWith(false);
  expect(await forms.loadSaleFormDraft()).toEqual(earlier);

  // Once that one is done, the next visit finds the earlier one.
  cart = [];
  await open();
  expect(review.openTicket().cart).toEqual(earlier.cart);
});
