/*
 * Carries out what the buttons of one item ask: archive, restore, duplicate and delete. Each one
 * sends its change, and only after the server has taken it shows a toast and calls `changed`; an
 * error goes on to the caller. Deleting can end in archiving when the server refuses, so both
 * share `setActive`. The one thing kept between presses is the map of keys for copies, which lives
 * as long as the object returned here.
 */
import type { Actions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { ApiError, definiteRefusal } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { barcodeQuestion } from './product-form.ts';

/** What the buttons of an item change at once. `changed` draws the list again. */
export function productChanges(page: Page, changed: () => unknown): Actions<{ readonly id: string }> {
  /** The keys of copies that nobody knows of whether they were made, by the item: the next press makes no second one. */
  const copies = new Map<string, string>();
  const pathOf = (id: string) => `/products/${encodeURIComponent(id)}`;

  async function setActive(id: string, active: boolean): Promise<void> {
    await page.patch(`${pathOf(id)}/status`, { active });
    page.toast(active ? 'Product restored' : 'Product archived');
    // Not awaited: the change is done, whatever drawing the list again takes.
    void changed();
  }

  return {
    archive: ({ id }) => setActive(id, false),
    async restore({ id }) {
      // Another item may have got its barcode meanwhile.
      const question = await barcodeQuestion(page, fieldsOf(await page.get(pathOf(id))), { id });
      // With no other item on that barcode there is nothing to ask, and the item is restored at
      // once. A no leaves it archived.
      if (!question || (await confirmReviewedAction(page.active, question))) await setActive(id, true);
    },

    async duplicate({ id }) {
      const isWanted = await confirmReviewedAction(page.active, {
        title: 'Duplicate product?',
        message: 'A copy will be created with zero stock.',
        confirmText: 'Duplicate',
      });
      if (!isWanted) return;
      const key = copies.get(id) ?? newRequestId();
      // Kept before the request goes out, so that it is still there if the answer gets lost.
      copies.set(id, key);
      try {
        await page.postOnce(`${pathOf(id)}/duplicate`, {}, key);
      } catch (error) {
        // A definite refusal means that no copy was made, so the next press starts with a new key.
        // After any other failure the key stays, and the next press repeats the same request.
        if (definiteRefusal(error)) copies.delete(id);
        throw error;
      }
      copies.delete(id);
      page.toast('Product duplicated');
      void changed();
    },

    async delete({ id }) {
      const isWanted = await confirmReviewedAction(page.active, {
        title: 'Delete product?',
        message: 'This permanently removes the product if it has no sales history.',
        confirmText: 'Delete',
        danger: true,
      });
      if (!isWanted) return;
      try {
        await page.del(pathOf(id));
      } catch (error) {
        // Only a conflict, status 409, leads to the offer to archive. Other failures go on as they
        // are.
        if (!(error instanceof ApiError && error.status === 409)) throw error;
        const message = ['{reason} Archive it instead?', { reason: reasonOf(error) }] as const;
        const question = { title: 'Cannot delete', message, confirmText: 'Archive' };
        if (await confirmReviewedAction(page.active, question)) return setActive(id, false);
        // Whoever declines to archive still gets the server's refusal, as nothing was deleted.
        throw error;
      }
      page.toast('Product deleted');
      void changed();
    },
  };
}
