import type { Phrase } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../../services/document-identity.ts';
import { heldIntent } from '../../../services/live-sale-review.ts';
import { reversalKind } from '../../../services/reviews/document-reversal.ts';
import { openPaymentReversalReview } from '../../../services/reviews/payment-reversal-review.ts';
import { openPurchaseReversalReview } from '../../../services/reviews/purchase-reversal-review.ts';
import { openSaleReversalReview } from '../../../services/reviews/sale-reversal-review.ts';
import { businessOwner, signedIn } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { worksAtCounter } from '../../../shared/roles.ts';
import type { BookDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Documents are never edited or deleted: the server posts the opposite, and they stay in their register as reversed. */
export interface ReversalFunctions {
  /** Opens the review in which the person gives a reason. Tells them everything. */
  reverseDocument(type: string, id: string, element?: Element): Promise<void>;
  canReverseDoc(type: ReversedType, row: ReversibleRow): boolean;
  /** Why a document was to be reversed whose reversal has no known outcome yet. */
  openReversal(type: ReversedType, row: ReversibleRow): string | undefined;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReversalFunctions {}
}

const TYPES = {
  sales: { noun: 'sale', list: 'invoices', number: 'invoice_no', review: openSaleReversalReview },
  purchases: { noun: 'purchase', list: 'bills', number: 'bill_no', review: openPurchaseReversalReview },
  payments: { noun: 'payment', list: 'payments', number: 'payment_no', review: openPaymentReversalReview },
} as const;
export type ReversedType = keyof typeof TYPES;

type ReversibleRow = BookDocument & { readonly res?: string; readonly src?: string };

/** What the device can do by itself, and where. */
const RIGHTLY: Readonly<Record<string, string>> = { sales: '#/sales/new', purchases: '#/purchases' };
const OFFLINE = {
  title: 'Was only something in it wrong?',
  message: 'To take back all of it, connect to the internet.',
  confirmText: 'Enter it rightly',
  danger: false,
};

export function installReversals(shell: Shell): ReversalFunctions {
  const { D, S } = shell;
  /** Documents whose reversal is being opened: two quick taps would open two. */
  const opening = new Set<string>();

  function openReversal(type: ReversedType, { uid = '' }: ReversibleRow): string | undefined {
    const held = fieldsOf(heldIntent(window, reversalKind(TYPES[type].noun, uid), signedIn()));
    return held.body ? String(fieldsOf(held.body).reason ?? '') : undefined;
  }

  function canReverseDoc(type: ReversedType, row: ReversibleRow): boolean {
    const { uid, res, src, st, dt = '' } = row;
    if (!uid || (type !== 'payments' && res !== TYPES[type].noun)) return false;
    if (globalThis.ZarlenBusinessAccess?.may('POST', `/${type}/:id/reverse`) === false) return false;
    if (worksAtCounter(shell.dailyRole())) {
      if (type === 'purchases' || src !== 'pos' || dt.slice(0, 10) !== shell.isoToday()) return false;
    }
    return st !== 'void' || openReversal(type, row) !== undefined;
  }

  /** The next download brings the entries; until then the registers say what is known. */
  function showReversed(type: ReversedType, id: string): void {
    for (const row of D[TYPES[type].list]) if (row.uid === id) row.st = 'void';
    shell.persist();
    shell.callIfThere('forgetSaleDone', id);
    void shell.pullNow().then(() => shell.refreshCounterStock());
  }

  async function reverseDocument(type: string, id: string): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    if (!Object.hasOwn(TYPES, type) || !isDocumentId(id) || shell.bookLocked() || opening.has(id)) return;
    if (!S.online || !uploader) {
      const form = RIGHTLY[type];
      if (!form) shell.toast('Connect to the internet to reverse a posted document');
      else if (await confirm(OFFLINE)) location.assign(`${form}?replaces=${encodeURIComponent(id)}`);
      return;
    }
    const kind = type as ReversedType;
    const { list, number, review } = TYPES[kind];
    const owner = businessOwner();
    opening.add(id);
    try {
      if (!(await shell.documentsForTap())) return;
      const row = D[list].find(({ uid }) => uid === id);
      // The till offers it as soon as the sale is complete.
      const isKnown = !row || !isUnsent(row) || (await shell.sendDocument(row));
      if (!owner.holds()) return;
      if (!isKnown) return shell.toast(notSent(row));
      // Its number here may still be this device's own.
      const document = fieldsOf(await uploader.get(`/${kind}/${id}`));
      if (!owner.holds()) return;
      if (document.status === 'void') {
        // Another device was first, and this one hasn't heard of it yet.
        showReversed(kind, id);
        shell.redrawPage(list);
      }
      const terms = { action: 'reverse', date: shell.isoToday(), currency: S.cur };
      await review(
        { source_id: id, source_reference: String(document[number]), ...terms },
        { after: () => showReversed(kind, id), closed: () => shell.redrawPage(list) },
      );
    } catch (error) {
      if (owner.holds()) shell.toast(reasonOf(error));
    } finally {
      opening.delete(id);
    }
  }

  return { reverseDocument, canReverseDoc, openReversal };
}

/** Whether the document hasn't come back from the server yet. It may not have it at all, or give it another number. */
export const isUnsent = ({ v6, sy }: BookDocument): boolean => Boolean(v6 && !sy);

/** Only the server takes a document back, whole or in part. */
export const notSent = ({ no }: BookDocument): Phrase => [
  '{number} can’t be taken back yet: it has not reached the server. Sync & Backup says why.',
  { number: no },
];
