/*
 * Brings the device's product classes up to date in two rounds. A request without products fetches
 * the pharmacy capability and its revision; the products without a current class under that
 * revision then go out in batches. Class answers are held back until every batch agrees on that
 * revision, and only then cached and stored. Calls made while the same owner's refresh is running
 * share its promise.
 */
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { isStored } from '../../local/unconfirmed-saves.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import {
  cacheOfflineStockPolicy,
  checkStockBook,
  MAX_CLASSIFIED,
  type OfflineStockPolicy,
  readStockPolicy,
  stockPolicyMissing,
  unclassifiedProducts,
} from './offline-stock-policy.ts';

/** The refresh under way. Another sign-in or another book never joins it. */
let flight: { owner: OwnerSnapshot; refresh: Promise<number> } | null = null;

/** Asks the server which new and changed products of the book need a connection; gives their number, 0 without a pharmacy. */
export function refreshOfflineStockPolicy(book: LocalBook, read: (path: string) => Promise<unknown>): Promise<number> {
  // A call that joins gets the running promise; its own `book` and `read` are not used.
  if (flight?.owner.holds()) return flight.refresh;
  const owner = businessOwner(() => [globalThis.__ZARLEN_V6_LOCAL__]);
  const refresh = classify(book, read, owner).finally(() => {
    // A refresh for another owner may have taken the slot meanwhile, and this one must not clear
    // it.
    if (flight?.owner === owner) flight = null;
  });
  flight = { owner, refresh };
  return refresh;
}

async function classify(
  book: LocalBook,
  read: (path: string) => Promise<unknown>,
  owner: OwnerSnapshot,
): Promise<number> {
  async function ask(ids: readonly string[]): Promise<OfflineStockPolicy> {
    const answer = await read(`/offline-stock-policy?product_ids=${encodeURIComponent(ids.join(','))}`);
    // The person or the book may have changed while the request was out, so both are checked
    // before the answer is read.
    owner.verify();
    checkStockBook(book);
    return readStockPolicy(answer, book);
  }

  async function store(policies: readonly OfflineStockPolicy[], what: string): Promise<void> {
    for (const policy of policies) cacheOfflineStockPolicy(policy, book);
    if (!(await isStored(book))) throw stockPolicyMissing(`${what} policy storage was not confirmed on this device.`);
    owner.verify();
  }

  checkStockBook(book);
  const selection = await ask([]);
  if (selection.products.length > 0) {
    throw stockPolicyMissing('The server did not return a capability-only snapshot.');
  }
  await store([selection], 'Capability');
  const { enabled, revision } = selection.capability;
  // Without the pharmacy the stored selection is enough: eligibility looks at product classes only
  // when it is enabled.
  if (!enabled) return 0;

  const ids = unclassifiedProducts(book, revision);
  const policies: OfflineStockPolicy[] = [];
  // With a limit of 100, 250 products go out as 100, 100 and 50.
  for (let at = 0; at < ids.length; at += MAX_CLASSIFIED) {
    const batch = ids.slice(at, at + MAX_CLASSIFIED);
    const policy = await ask(batch);
    // `readStockPolicy` has already refused duplicate ids, so equal length plus membership proves
    // that the answer covers exactly this batch.
    if (policy.products.length !== batch.length || !policy.products.every(({ id }) => batch.includes(id))) {
      throw stockPolicyMissing('The server did not classify every requested product.');
    }
    policies.push(policy);
  }
  if (!policies.every(({ capability }) => capability.enabled && capability.revision === revision)) {
    throw stockPolicyMissing('Pharmacy capability selection changed during synchronization.');
  }
  await store(policies, 'Product');
  return ids.length;
}
