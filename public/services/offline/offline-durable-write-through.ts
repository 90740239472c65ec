/*
 * Takes a purchase or a payment to the local book and waits until it is stored. A purchase runs
 * through the durable documents, and its failures come back as an answer; a payment runs through
 * the journal recovery, which borrows the plain write-through for its posting, and its failures
 * are thrown. Both look again after waiting whether the caller's business is still the current
 * one.
 */
import type { Platform } from '../../platform/platform.ts';
import type { AuthorityResult } from '../../shared/authority-result.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { isDocumentId } from '../document-identity.ts';
import type { Body } from './offline-body-map-values.ts';
import type { DurableDocuments } from './offline-durable.ts';
import { authorizeOfflineSaleView } from './offline-sales-access.ts';
import { isBookLocked } from './offline-sales-book.ts';
import type { OfflineStockDrafts } from './offline-stock-policy-drafts.ts';
import { createWriteThrough, type WriteThrough } from './post-to-engine.ts';

/** The write-through as the shell has it: with a way to post that ends only when the device has stored the document. */
export interface DurableWriteThrough extends WriteThrough {
  /**
   * Takes purchases and payments. What the device refuses of a purchase is an answer; all else fails with a sentence for
   * the person.
   */
  writeThroughDurable(path: string, body: Body, options?: { current?: () => boolean }): Promise<AuthorityResult>;
}

declare global {
  var __ZarlenWriteThrough: DurableWriteThrough | undefined;
}

export function createDurableWriteThrough(
  platform: Pick<Platform, 'clock'>,
  drafts: OfflineStockDrafts,
  { createDurableOfflinePurchase }: Pick<DurableDocuments, 'createDurableOfflinePurchase'>,
): DurableWriteThrough {
  const plain = createWriteThrough(platform, drafts);

  async function postPurchase(path: string, body: Body, isCurrent: () => boolean): Promise<AuthorityResult> {
    try {
      const result = await createDurableOfflinePurchase(path, body);
      // Thrown inside the `try`, so a change of business during the save also reaches the caller
      // as an `ok: false` answer.
      if (!isCurrent()) throw new Error('The business changed before purchase acknowledgement.');
      return { ok: true, engaged: true, id: result.id, result };
    } catch (error) {
      const reason = messageOf(error);
      return { ok: false, engaged: true, id: String(body.id), reason, refusal: error };
    }
  }

  /** One reviewed payment at a time: an earlier one that may be unstored is posted again in place of a new one. */
  async function postPayment(path: string, body: Body & { id: string }, isCurrent: () => boolean) {
    // Taken before the first wait, so that later checks compare with the business in which the
    // payment was entered.
    const owner = businessOwner();
    const current = () => isCurrent() && owner.holds() && !isBookLocked();
    const verify = () => {
      if (!current()) throw new Error('The business changed before payment review.');
    };
    const currency = globalThis.ZarlenTenantSession?.context()?.currency ?? '';
    // A payment without a currency takes that of the session. In a EUR business one marked USD
    // stops here, before anything is read or posted.
    if ((body.currency ?? currency) !== currency) {
      throw new Error('Payment currency differs from this business. Review the original amount.');
    }
    await authorizeOfflineSaleView();
    verify();
    const recovery = globalThis.ZarlenLocalJournalRecovery;
    if (!recovery) throw new Error('The recovery of local payments did not start');
    const waiting = await recovery.pendingLocalJournal('payment');
    verify();

    // The id of a waiting payment wins over the body's own, and it is also the id that the caller
    // gets back.
    const payment = { ...body, currency, id: waiting?.spec.id ?? body.id };
    await recovery.submitLocalJournal(payment, {
      kind: 'payment',
      current,
      currency,
      post: (spec) => plain.writeThrough(path, spec),
      // Without a database this gives false, as a flush does that answers anything but true.
      flush: async () => (await globalThis.ZarlenDB?.db?.flush()) === true,
    });
    return { ok: true, engaged: true, id: payment.id };
  }

  return {
    ...plain,
    // Paths are compared exactly, and a payment without a valid document id ends in the error
    // below.
    async writeThroughDurable(path, body, { current = () => true } = {}) {
      if (path === '/purchases') return postPurchase(path, body, current);
      const { id } = body;
      if (path === '/payments' && isDocumentId(id)) return postPayment(path, { ...body, id }, current);
      throw new Error('Unsupported durable payment destination or identity');
    },
  };
}
